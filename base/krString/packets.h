#pragma once

#include "krString/IString.h"

class ioReadContext;
class ioWriteContext;

// Texts in packet files are UTF-8 strings without a group around them.
namespace krString {

void writeCString(ioWriteContext& context, const CString& text);
void readCString(ioReadContext& context, CString& text);
void writeIString(ioWriteContext& context, const IString& text);
void readIString(ioReadContext& context, IString& text);

}  // namespace krString
