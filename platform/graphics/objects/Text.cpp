// The strings of QVR/Objects.h. Equal interned ones are one object.
#include "krPicture/Text.h"

#include <atomic>
#include <mutex>
#include <unordered_map>

#include "QVR/Objects.h"

namespace QVR {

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

UString* Intern(const char* text) {
  return text ? Intern(krPicture::toUtf16(text).c_str()) : nullptr;
}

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
    const std::u16string name = base + (u"_" + krPicture::toUtf16(std::to_string(++sNumber)));
    bool isNew;
    UString* interned = InternTable<char16_t>::instance().find(name, &isNew);
    if (isNew) return interned;
  }
}

}  // namespace Objects
}  // namespace QVR
