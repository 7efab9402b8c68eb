/*
 * Splits wide and narrow text with one shared template and escapes markup characters. The four
 * split overloads differ only in text type and in how they recognise a separator; a single
 * character is wrapped in a lambda. Narrow text is examined byte by byte, with unitOf turning each
 * byte into the unit that the separator test sees.
 */
#include "krUtil/text.h"

namespace krUtil {
namespace {

using krString::CString;
using krString::IString;

char16_t unitOf(char16_t c) { return c; }
char16_t unitOf(char c) {  // the bytes of a longer character are no separators
  // The byte 0xC3, negative as a signed char, becomes 0xDCC3, a lone low surrogate, and so isn't
  // mistaken for U+00C3.
  return c < 0 ? 0xDC00 + static_cast<unsigned char>(c) : c;
}

template <class T, class IsSeparator>
kr::vector<T> splitText(const T& text, IsSeparator isSeparator, bool skipEmpty,
                        bool keepSeparators) {
  kr::vector<T> pieces;
  unsigned start = 0;
  for (unsigned i = 0; i < text.length(); ++i) {
    const auto c = text[i];
    if (!isSeparator(unitOf(c))) continue;
    // At a separator, i == start means an empty piece, as between the two bars of "b||c".
    if (!skipEmpty || i > start) pieces.append(text.substr(start, i - start));
    if (keepSeparators) pieces.append(T(1, c));
    start = i + 1;
  }
  if (start < text.length()) pieces.append(text.substr(start));
  return pieces;
}

}  // namespace

kr::vector<IString> split(const IString& text, char16_t separator, bool skip, bool keep) {
  return splitText(
      text, [=](char16_t c) { return c == separator; }, skip, keep);
}
kr::vector<IString> split(const IString& text, bool (*separator)(char16_t), bool skip, bool keep) {
  return splitText(text, separator, skip, keep);
}
kr::vector<CString> split(const CString& text, char16_t separator, bool skip, bool keep) {
  return splitText(
      text, [=](char16_t c) { return c == separator; }, skip, keep);
}
kr::vector<CString> split(const CString& text, bool (*separator)(char16_t), bool skip, bool keep) {
  return splitText(text, separator, skip, keep);
}

IString escapeMarkupText(const IString& text) {
  IString escaped;
  for (unsigned i = 0; i < text.length(); ++i) {
    const char16_t c = text[i];
    if (c == '{' || c == '}' || c == '\\') escaped.append(u'\\');
    escaped.append(c);
  }
  return escaped;
}

}  // namespace krUtil
