#pragma once

#include "kr/functional.h"
#include "krString/CString.h"

class ioReadContext;
class ioWriteContext;

namespace krOS {

// An identifier of four words, null at first.
class Uuid {
 public:
  Uuid() = default;
  Uuid(unsigned w0, unsigned w1, unsigned w2, unsigned w3) : m_words{w0, w1, w2, w3} {}

  bool generate();  // a random one; null when the system has none
  bool valid() const { return m_words[0] || m_words[1] || m_words[2] || m_words[3]; }
  bool set(const unsigned* words);  // false for a null pointer
  const unsigned* get() const { return m_words; }

  int compare(const Uuid& other) const;  // word by word: negative, 0 or positive
  friend bool operator==(const Uuid& a, const Uuid& b) { return a.compare(b) == 0; }
  friend bool operator<(const Uuid& a, const Uuid& b) { return a.compare(b) < 0; }

  krString::CString asString() const;  // four groups of eight digits

 private:
  unsigned m_words[4] = {};
};

void writeUuid(ioWriteContext& context, const Uuid& uuid);
void readUuid(ioReadContext& context, Uuid& uuid);

}  // namespace krOS

template <>
struct kr::hash<krOS::Uuid> {
  unsigned operator()(const krOS::Uuid& uuid) const {
    const unsigned* const words = uuid.get();
    return combineHashes(combineHashes(words[0], words[1]), combineHashes(words[2], words[3]));
  }
};
