#pragma once

#include "krString/CString.h"
#include "krString/utf8.h"

namespace krString {

// UTF-16 text. `ok` tells whether a conversion lost nothing; there is text in any case.
class IString : public Text<IString, char16_t> {
 public:
  using Text::Text;
  IString() = default;
  IString(const char* text, Encoding encoding, bool* ok = nullptr) { assign(text, encoding, ok); }
  IString(const CString& text, Encoding encoding, bool* ok = nullptr) {
    assign(text, encoding, ok);
  }
  IString(const IString& other) : Text(other) {}
  IString(IString&& other) noexcept { swap(other); }
  ~IString() { changed(); }
  IString& operator=(const IString& other) { return assign(View<char16_t>(other)); }
  IString& operator=(IString&& other) noexcept {
    swap(other);
    return *this;
  }
  IString& operator=(const char16_t* text) { return assign(View<char16_t>(text)); }
  IString& operator=(char16_t c) { return assign(c); }
  void swap(IString& other) noexcept {
    swapText(other);
    std::swap(m_narrow, other.m_narrow);
  }

  using Text::assign;
  IString& assign(const char* text, Encoding encoding, bool* ok = nullptr) {
    return decodeFrom(text, encoding, ok);
  }
  IString& assign(const CString& text, Encoding encoding, bool* ok = nullptr) {
    return decodeFrom(text, encoding, ok);
  }

  using Text::format;
  template <class... Arguments>
  int format(const IString& format, const Arguments&... arguments) {
    return this->format(format.asWChar(), arguments...);
  }
  template <class... Arguments>
  int format(const char* format, const Arguments&... arguments) {
    return this->format(IString(format, kMultibyte), arguments...);
  }
  template <class... Arguments>
  int format(unsigned /*size*/, const char* format, const Arguments&... arguments) {
    return this->format(format, arguments...);
  }

  const char16_t* asWChar() const { return data(); }
  // Narrow text is converted on first use and kept until the text changes. Several threads may
  // ask for it at once.
  const char* asUTF8(bool* ok = nullptr) const { return asMultibyte(kUTF8, ok); }
  const char* asMultibyte(Encoding encoding = kMultibyte, bool* ok = nullptr) const;
  int asUTF8StoreSize() const;  // with the terminator
  void convertToCString(CString& out) const { out.assign(asUTF8()); }

  bool isAscii() const { return asciiPrefix(data(), m_length) == m_length; }
  bool isNull() const { return isEmpty(); }

 private:
  struct Narrow;

  friend Text;
  void changed() {
    if (m_narrow) forgetNarrow();
  }
  void mayChange() {
    if (m_narrow) doubtNarrow();
  }
  IString& decodeFrom(View<char> text, Encoding encoding, bool* ok);
  const Narrow& narrow() const;
  void forgetNarrow();
  void doubtNarrow();

  mutable Narrow* m_narrow = nullptr;
};

extern template class Text<IString, char16_t>;

inline bool equal(View<char16_t> a, View<char16_t> b) { return a == b; }
inline bool notEqual(View<char16_t> a, View<char16_t> b) { return a != b; }
inline bool less(View<char16_t> a, View<char16_t> b) { return a < b; }
inline IString plus(const IString& a, const IString& b) { return a + b; }
inline IString& plusEqual(IString& a, const IString& b) { return a += b; }
unsigned hashfunction(View<char16_t> text);

bool isDigit(char16_t c);  // 0 to 9
bool isSpace(char16_t c);

char16_t* IStringToTCHARCopy(const IString& text);  // the caller frees it with free()

}  // namespace krString

namespace kr {

template <>
inline constexpr bool relocatable<krString::IString> = true;

template <>
struct hash<krString::IString> {
  unsigned operator()(const krString::IString& text) const { return krString::hashfunction(text); }
};

}  // namespace kr
