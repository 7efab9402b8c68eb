#include "krUtil/text.h"

namespace krUtil {
namespace {

using krString::CString;
using krString::IString;

template <class T, class IsSeparator>
kr::vector<T> splitText(const T& text, IsSeparator isSeparator, bool skipEmpty,
                        bool keepSeparators) {
  kr::vector<T> pieces;
  unsigned start = 0;
  for (unsigned i = 0; i < text.length(); ++i) {
    const auto c = text[i];
    if (!isSeparator(static_cast<std::make_unsigned_t<decltype(+c)>>(c))) continue;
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
