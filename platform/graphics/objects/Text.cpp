#include "platform/graphics/objects/Text.h"

#include <atomic>
#include <mutex>
#include <unordered_map>

#include "QVR/Objects.h"

namespace QVR {

std::string toUtf8(std::u16string_view text) {
  std::string out;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    if (c >= 0xD800 && c < 0xE000) {
      const bool pair = c < 0xDC00 && i + 1 < text.size() && (text[i + 1] & 0xFC00) == 0xDC00;
      c = pair ? 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF) : 0xFFFD;
    }
    if (c < 0x80) {
      out += char(c);
      continue;
    }
    const int more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    out += char((0xFF00 >> (more + 1) & 0xFF) | c >> 6 * more);
    for (int k = more - 1; k >= 0; --k) out += char(0x80 | (c >> 6 * k & 0x3F));
  }
  return out;
}

std::u16string fromUtf8(std::string_view text) {
  std::u16string out;
  for (std::size_t i = 0; i < text.size();) {
    const unsigned char first = text[i++];
    const int more = first < 0x80 ? 0 : first < 0xC0 ? -1 : first < 0xE0 ? 1 : first < 0xF0 ? 2 : 3;
    char32_t c = more <= 0 ? first : first & (0x3F >> more);
    int read = 0;
    for (; read < more && i < text.size() && (text[i] & 0xC0) == 0x80; ++read)
      c = c << 6 | (text[i++] & 0x3F);
    static constexpr char32_t kLeast[] = {0, 0x80, 0x800, 0x10000};
    if (more < 0 || read < more || c < kLeast[more] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000))
      c = 0xFFFD;
    if (c < 0x10000) {
      out += char16_t(c);
    } else {
      out += char16_t(0xD7C0 + (c >> 10));
      out += char16_t(0xDC00 + (c & 0x3FF));
    }
  }
  return out;
}

namespace Objects {

// Never destroyed, so that static objects can use it while the process ends.
template <class Char>
class InternTable {
 public:
  static InternTable& instance() {
    static InternTable* const table = new InternTable;
    return *table;
  }
  BasicUString<Char>* find(std::basic_string_view<Char> text, bool* isNew = nullptr) {
    std::lock_guard lock(mMutex);
    const auto found = mTexts.find(text);
    if (isNew) *isNew = found == mTexts.end();
    if (found != mTexts.end()) return found->second;
    auto* made = new BasicUString<Char>(std::basic_string<Char>(text));
    mTexts.emplace(made->mText, made);
    return made;
  }

 private:
  std::mutex mMutex;
  std::unordered_map<std::basic_string_view<Char>, BasicUString<Char>*> mTexts;
};

UString* Intern(const char16_t* text) {
  return text ? InternTable<char16_t>::instance().find(text) : nullptr;
}

UString* Intern(const char* text) { return text ? Intern(fromUtf8(text).c_str()) : nullptr; }

UStringA* InternA(const char* text) {
  return text ? InternTable<char>::instance().find(text) : nullptr;
}

bool KString::IsEnglishString() const {
  for (char16_t c : mText)
    if (c >= 128) return false;
  return true;
}

UString* UniqueStringTable::CreateUniqueName(const char16_t* base) {
  static std::atomic<unsigned> sNumber{0};
  for (;;) {
    const std::u16string name = base + (u"_" + fromUtf8(std::to_string(++sNumber)));
    bool isNew;
    UString* interned = InternTable<char16_t>::instance().find(name, &isNew);
    if (isNew) return interned;
  }
}

}  // namespace Objects
}  // namespace QVR
