/*
 * Makes, compares, prints and stores identifiers of four words. In a stream the words stand in a
 * subpacket of their own, which reading has to open and close just as writing did.
 */
#include "krOS/Uuid.h"

#include <sys/random.h>

#include <algorithm>

#include "io/ReadContext.h"
#include "io/WriteContext.h"

namespace krOS {

bool Uuid::generate() {
  if (getrandom(m_words, sizeof m_words, 0) != sizeof m_words) {
    *this = Uuid();
    return false;
  }
  // Sets the version to 4, so 0x12345678 becomes 0x12344678. The next line makes the top two bits
  // 10. A generated identifier is therefore never null.
  m_words[1] = (m_words[1] & 0xFFFF0FFFu) | 0x4000u;  // the marks of a random identifier
  m_words[2] = (m_words[2] & 0x3FFFFFFFu) | 0x80000000u;
  return true;
}

// A null pointer leaves the old words in place.
bool Uuid::set(const unsigned* words) {
  if (words) std::copy_n(words, 4, m_words);
  return words;
}

int Uuid::compare(const Uuid& other) const {
  for (int i = 0; i < 4; ++i)
    if (m_words[i] != other.m_words[i]) return m_words[i] < other.m_words[i] ? -1 : 1;
  return 0;
}

krString::CString Uuid::asString() const {
  krString::CString text;
  text.format("%08x-%08x-%08x-%08x", m_words[0], m_words[1], m_words[2], m_words[3]);
  return text;
}

void writeUuid(ioWriteContext& context, const Uuid& uuid) {
  context.startSubPacket();
  context.writeUInts(uuid.get(), 4);
  context.endSubPacket();
}

void readUuid(ioReadContext& context, Uuid& uuid) {
  unsigned words[4];
  context.startSubPacket();
  context.readUInts(words, 4);
  context.endSubPacket();
  uuid.set(words);
}

}  // namespace krOS
