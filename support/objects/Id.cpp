/*
 * Splits identifiers of the form {stage}namespace::base[copy] into their parts and puts them
 * together again. An Id holds the whole text and three positions in it, which the getters use to
 * cut out a part without searching. Assigning a text finds the positions by parsing, whereas the
 * part setters read the other parts, and composeFullId writes a new text and its positions
 * together. Text and positions must therefore change together. An identifier without a base is
 * left unchanged by the part setters.
 */
#include "support/objects/Id.h"

#include <algorithm>
#include <string_view>

namespace krSupport {

using krString::IString;

namespace {

constexpr std::u16string_view kSeparator = u"::";

// Where the last `open` stands, if the text ends in it, something and `close`.
unsigned findEnclosedEnding(const IString& text, char16_t open, char16_t close) {
  const unsigned length = text.length();
  if (length < 3 || text[length - 1] != close) return IString::npos;
  const unsigned start = text.rfind(open);
  // Something must stand between the marks: a[1] gives 1, while a[] gives npos. A missing opening
  // mark fails the same comparison, because npos is larger than any position.
  return start < length - 2 ? start : IString::npos;
}

IString enclosedEnding(const IString& text, unsigned start) {
  return text.substr(start + 1, text.length() - start - 2);
}

IString nextNumber(IString digits) {
  // Counting on the text itself has no overflow, however long the number is. Leading zeros go
  // first, so 007 gives 8. A 9 turns to 0 and carries to the left: 199 gives 200. If the digits
  // run out, as for 99 or a plain 0, a 1 goes in front, giving 100 and 1.
  digits.strip(u'0');
  for (unsigned i = digits.length(); i-- > 0;) {
    if (digits[i] != u'9') {
      ++digits[i];
      return digits;
    }
    digits[i] = u'0';
  }
  return digits.prepend(u'1');
}

}  // namespace

const IString Id::theNamespaceSeparator = u"::";

Id& Id::operator=(const IString& text) {
  m_text = text;
  refreshIndices();
  return *this;
}

IString Id::getStageId() const {
  // The stored end lies just behind the closing brace, so 2 is taken off for the braces: in
  // {ab}n::b it is 4, and 2 characters are read from position 1.
  return m_stageEnd == kNone ? IString() : m_text.substr(1, m_stageEnd - 2);
}

IString Id::getNamespaceId() const {
  if (m_namespaceEnd == kNone) return {};
  const unsigned start = m_stageEnd == kNone ? 0 : m_stageEnd;
  return m_text.substr(start, m_namespaceEnd - start);
}

IString Id::getBaseId() const {
  unsigned start = m_stageEnd == kNone ? 0 : m_stageEnd;
  // A namespace overrides the start given by the stage, since it stands behind it.
  if (m_namespaceEnd != kNone) start = m_namespaceEnd + kSeparator.size();
  const unsigned end = m_copyStart == kNone ? m_text.length() : m_copyStart;
  return m_text.substr(start, end - start);
}

IString Id::getCopyId() const {
  return m_copyStart == kNone ? IString() : enclosedEnding(m_text, m_copyStart);
}

bool Id::setStageId(const IString& stage) {
  const IString base = getBaseId();
  if (base.isEmpty()) return false;
  composeFullId(base, getCopyId(), getNamespaceId(), stage);
  return true;
}

bool Id::setNamespaceId(const IString& nameSpace) {
  const IString base = getBaseId();
  if (base.isEmpty()) return false;
  composeFullId(base, getCopyId(), nameSpace, getStageId());
  return true;
}

bool Id::setBaseId(const IString& base) {
  if (base.isEmpty()) return false;
  composeFullId(base, getCopyId(), getNamespaceId(), getStageId());
  return true;
}

bool Id::setCopyId(const IString& copy) {
  const IString base = getBaseId();
  // An empty copy removes the suffix. Anything but digits is refused, because parsing the text
  // again would count such a suffix as part of the base.
  if (base.isEmpty() || !(copy.isEmpty() || isNumeric(copy))) return false;
  composeFullId(base, copy, getNamespaceId(), getStageId());
  return true;
}

IString Id::getFormattedId(int flags) const {
  const IString base = getBaseId();
  if (base.isEmpty()) return {};
  // Composing in a separate Id leaves this one as it is; the flags replace a part with an empty
  // one, which is left out along with its marks.
  Id formatted;
  formatted.composeFullId(base, flags & kWithoutCopy ? IString() : getCopyId(),
                          flags & kWithoutNamespace ? IString() : getNamespaceId(),
                          flags & kWithoutStage ? IString() : getStageId());
  return formatted.m_text;
}

Id Id::incrementCopyId(const Id& id) {
  const IString copy = id.getCopyId();
  Id next = id;
  // The first copy of b is b[0], then comes b[1], and b[9] is followed by b[10]. Without a base
  // setCopyId refuses, and the result equals the argument.
  next.setCopyId(copy.isEmpty() ? u"0" : nextNumber(copy));
  return next;
}

void Id::composeFullId(const IString& base, const IString& copy, const IString& nameSpace,
                       const IString& stage) {
  IString text;  // an argument may be m_text
  m_stageEnd = m_namespaceEnd = m_copyStart = kNone;
  // The positions are taken from the length while the text grows. For {s}ns::b[1] they become 3, 5
  // and 8.
  if (!stage.isEmpty()) m_stageEnd = text.append(u'{').append(stage).append(u'}').length();
  if (!nameSpace.isEmpty()) {
    m_namespaceEnd = text.append(nameSpace).length();
    text.append(kSeparator);
  }
  text.append(base);
  if (!copy.isEmpty()) {
    m_copyStart = text.length();
    text.append(u'[').append(copy).append(u']');
  }
  m_text = std::move(text);
}

void Id::refreshIndices() {
  m_stageEnd = getStageIdEndIndex(m_text);
  m_namespaceEnd = getNamespaceIdEndIndex(m_text);
  m_copyStart = getCopyIdStartIndex(m_text);
}

unsigned Id::getStageIdEndIndex(const IString& text) {
  if (text.length() < 3 || text[0] != u'{') return kNone;
  const unsigned brace = text.rfind(u'}');
  // The last brace has to end before the separator, with at least one character of namespace
  // between them. Without a separator the position to compare with is the largest, so {s}b has a
  // stage too.
  return brace != kNone && brace + 1 < getNamespaceIdEndIndex(text) ? brace + 1 : kNone;
}

// The first separator counts: a::b::c has the namespace a and the base b::c.
unsigned Id::getNamespaceIdEndIndex(const IString& text) { return text.find(kSeparator); }

unsigned Id::getCopyIdStartIndex(const IString& text) {
  const unsigned start = findEnclosedEnding(text, u'[', u']');
  if (start == kNone) return kNone;
  const auto copy = krString::View<char16_t>(text).substr(start + 1, text.length() - start - 2);
  // A suffix with other characters belongs to the base, so b[1x] has no copy.
  return std::ranges::all_of(copy, krString::isDigit) ? start : kNone;
}

bool Id::isNumeric(const IString& text) {
  return !text.isEmpty() && std::ranges::all_of(krString::View<char16_t>(text), krString::isDigit);
}

// Splits a text such as "Wood {1.2}" into the name "Wood" and the number "1.2". Without a braced
// ending of digits and dots it returns false and empties both results.
bool parseName(const IString& text, IString& number, IString& name) {
  const unsigned start = findEnclosedEnding(text, u'{', u'}');
  const IString version = start == IString::npos ? IString() : enclosedEnding(text, start);
  const bool found =
      !version.isEmpty() && std::ranges::all_of(krString::View<char16_t>(version), [](char16_t c) {
        return krString::isDigit(c) || c == u'.';
      });
  name = found ? text.substr(0, start).stripSpaces().rstripSpaces() : IString();
  // Written last and from its own copy, so that the caller may pass the same string as text and
  // number.
  number = found ? version : IString();
  return found;
}

}  // namespace krSupport
