/*
 * Moves texts between strings and packet contexts, narrow text through its C string and IString
 * text through a conversion to UTF-8 and back.
 */
#include "krString/packets.h"

#include "io/ReadContext.h"
#include "io/WriteContext.h"

namespace krString {

void writeCString(ioWriteContext& context, const CString& text) {
  context.writeString(text.asChar());
}
void readCString(ioReadContext& context, CString& text) { text.assign(context.readString()); }
void writeIString(ioWriteContext& context, const IString& text) {
  context.writeString(text.asUTF8());
}
// With kUTF8 a bad sequence becomes U+FFFD, so its bytes are not kept.
void readIString(ioReadContext& context, IString& text) {
  text.assign(context.readString(), kUTF8);
}

}  // namespace krString
