#pragma once

#include "support/images/HdrFile.h"

namespace krSupport {

// Makes small pictures of ".hdr" files for the user interface.
class PreviewCreator {
 public:
  // Writes a TIFF file of the source's proportions that just fits the box. False for any other kind
  // of source, and with a warning for a missing one.
  bool createPreview(const krString::IString& source, const krString::IString& target,
                     unsigned maximumWidth, unsigned maximumHeight) const;
};

// Files hold the top row first, and these images the bottom row.
bool loadHDR(const krString::IString& path, HdrImage& image);  // a failure leaves it as it was
bool saveHDRIasTiff(const HdrImage& image, const krString::IString& path);  // 0 to 1, in 8 bits

bool hasHdrSuffix(const krString::IString& path);  // in any case

}  // namespace krSupport
