#pragma once

#include "krString/CString.h"
#include "krString/IString.h"

// Pictures of 8 bits a channel as uncompressed RGB files. In memory the channels of a pixel lie
// side by side, and the rows in the order of the file.

namespace krModelDefn {

// For 1, 3 or 4 channels and at most 65535 pixels each way. The name is cut to 79 bytes.
bool writeRGB(const krString::IString& path, const krString::CString& name,
              const unsigned char* data, int width, int height, int channels);

// The caller frees `data` with delete[]. After a failure only the sizes may have changed.
bool readRGB(const krString::IString& path, krString::CString& name, unsigned char*& data,
             int& width, int& height, int& channels);

}  // namespace krModelDefn
