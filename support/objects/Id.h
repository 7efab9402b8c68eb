#pragma once

#include "krString/IString.h"

namespace krSupport {

// The name of a node, a model or a parameter group: "{stage}namespace::base[copy]", where all but
// the base may be missing and the copy is a number. Ids compare by their full texts. A value;
// several threads may read one at once.
class Id {
 public:
  enum FormatFlags { kWithoutStage = 1, kWithoutNamespace = 2, kWithoutCopy = 4 };

  Id() = default;
  Id(const krString::IString& text) : m_text(text) { refreshIndices(); }
  Id& operator=(const krString::IString& text);
  void clear() { *this = Id(); }

  const krString::IString& getFullId() const { return m_text; }
  operator const krString::IString&() const { return m_text; }
  const char* asUTF8() const { return m_text.asUTF8(); }
  const char16_t* asWChar() const { return m_text.asWChar(); }
  bool isEmpty() const { return m_text.isEmpty(); }

  bool operator==(const Id& other) const { return m_text == other.m_text; }
  bool operator==(const krString::IString& text) const { return m_text == text; }
  bool operator<(const Id& other) const { return m_text < other.m_text; }

  // The parts without braces, separator and brackets; empty when missing.
  krString::IString getStageId() const;
  krString::IString getNamespaceId() const;
  krString::IString getBaseId() const;
  krString::IString getCopyId() const;

  // Empty text removes a part. False, and no change, if there would be no base or the copy is no
  // number. Parts stay as they were set, even if they hold braces, brackets or the separator.
  bool setStageId(const krString::IString& stage);
  bool setNamespaceId(const krString::IString& nameSpace);
  bool setBaseId(const krString::IString& base);
  bool setCopyId(const krString::IString& copy);

  krString::IString getFormattedId(int flags) const;  // of FormatFlags; empty without a base

  // "a" gives "a[0]", "a[9]" gives "a[10]", at any length. An id without base comes back as it is.
  static Id incrementCopyId(const Id& id);

  static const krString::IString theNamespaceSeparator;
  static const krString::IString& getNamespaceSeparator() { return theNamespaceSeparator; }

 protected:
  void composeFullId(const krString::IString& base, const krString::IString& copy,
                     const krString::IString& nameSpace, const krString::IString& stage);
  void refreshIndices();
  static unsigned getStageIdEndIndex(const krString::IString& text);
  static unsigned getNamespaceIdEndIndex(const krString::IString& text);
  static unsigned getCopyIdStartIndex(const krString::IString& text);
  static bool isNumeric(const krString::IString& text);

 private:
  static constexpr unsigned kNone = krString::IString::npos;

  krString::IString m_text;
  unsigned m_stageEnd = kNone;      // behind the "}"
  unsigned m_namespaceEnd = kNone;  // at the "::"
  unsigned m_copyStart = kNone;     // at the "["
};

// Splits "Paint {2.1}" into "2.1" and "Paint". False, and both empty, without such a version.
bool parseName(const krString::IString& text, krString::IString& number, krString::IString& name);

}  // namespace krSupport

namespace kr {

template <>
inline constexpr bool relocatable<krSupport::Id> = true;

template <>
struct hash<krSupport::Id> {
  unsigned operator()(const krSupport::Id& id) const {
    return krString::hashfunction(id.getFullId());
  }
};

}  // namespace kr
