#pragma once

#include <cstdarg>

#include "krString/String.h"

namespace krString {

// 8-bit text, UTF-8 unless told otherwise.
class CString : public Text<CString, char> {
 public:
  using Text::Text;
  CString() = default;
  CString(const CString&) = default;
  CString(CString&&) noexcept = default;
  CString& operator=(const CString& other) { return assign(other); }
  CString& operator=(CString&& other) noexcept {
    swap(other);
    return *this;
  }
  CString& operator=(const char* text) { return assign(View<char>(text)); }
  CString& operator=(char c) { return assign(c); }
  void swap(CString& other) noexcept { swapText(other); }

  const char* asChar() const { return data(); }
  const char* asMultibyte() const { return data(); }

  using Text::format;
  template <class... Arguments>
  int format(unsigned /*size*/, const char* format, const Arguments&... arguments) {
    return this->format(format, arguments...);
  }
  int vformat(const char* format, std::va_list arguments);

 private:
  friend Text;
  void changed() {}
  void mayChange() {}
};

extern template class Text<CString, char>;

inline bool equal(View<char> a, View<char> b) { return a == b; }
inline bool notEqual(View<char> a, View<char> b) { return a != b; }
inline bool less(View<char> a, View<char> b) { return a < b; }
inline CString plus(const CString& a, const CString& b) { return a + b; }
inline CString& plusEqual(CString& a, const CString& b) { return a += b; }
unsigned hashfunction(View<char> text);

const char* int64ToAscii(std::int64_t value, int buffer = 0);  // 8 buffers for each thread

}  // namespace krString

namespace kr {

template <>
inline constexpr bool relocatable<krString::CString> = true;

template <>
struct hash<krString::CString> {
  unsigned operator()(const krString::CString& text) const { return krString::hashfunction(text); }
};

}  // namespace kr
