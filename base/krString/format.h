#pragma once

#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "krString/View.h"

namespace krString {

class CString;
class IString;

// A value to format, with its type. Texts given as C strings are borrowed.
class Argument {
 public:
  enum Kind : unsigned char { kInteger, kChar, kWideChar, kReal, kPointer, kText, kWideText };
  static constexpr std::size_t kTerminated = -1;

  template <class T>
  requires(std::is_arithmetic_v<T> || std::is_enum_v<T>) Argument(T value)
      : kind(kindOf<T>()), bytes(sizeof(T)) {
    if constexpr (std::is_floating_point_v<T>)
      real = static_cast<double>(value);
    else
      integer = static_cast<std::int64_t>(value);
  }
  Argument(const void* p) : kind(kPointer), bytes(sizeof(p)), pointer(p) {}
  Argument(std::nullptr_t) : Argument(static_cast<const void*>(nullptr)) {}
  Argument(const char* p) : kind(kText), bytes(sizeof(p)), pointer(p) {}
  Argument(const char16_t* p) : kind(kWideText), bytes(sizeof(p)), pointer(p) {}
  Argument(View<char> text) : Argument(text.data()) { length = text.size(); }
  Argument(View<char16_t> text) : Argument(text.data()) { length = text.size(); }

  Kind kind;
  unsigned char bytes;  // size of the number
  std::size_t length = kTerminated;
  union {
    std::int64_t integer;
    double real;
    const void* pointer;
  };

 private:
  template <class T>
  static constexpr Kind kindOf() {
    if (std::is_floating_point_v<T>) return kReal;
    if (std::is_same_v<T, char>) return kChar;
    return std::is_same_v<T, char16_t> || std::is_same_v<T, wchar_t> ? kWideChar : kInteger;
  }
};

// Replaces `out` by the formatted text and returns its length. Like printf, except that
//  - "%s" and "%c" take narrow text and "%S" and "%C" wide text, whatever the format's own width;
//    C strings of the other width are printed properly, but checked builds abort;
//  - the sizes h, l, ll, I64 and z are ignored, since the arguments know theirs;
//  - "%p" prints 16 upper-case digits without a prefix, numbers always have a decimal point;
//  - what has no fitting argument is printed as it stands, so no format can do harm.
int formatTo(CString& out, const char* format, const Argument* arguments, int count);
int formatTo(IString& out, const char16_t* format, const Argument* arguments, int count);

// The number that the text begins with, after white space, as strtod reads it in the C locale.
// `end` becomes the place after the number, or `text` when there is none.
double toDouble(const char* text, const char** end = nullptr);
double toDouble(const char16_t* text, const char16_t** end = nullptr);

}  // namespace krString
