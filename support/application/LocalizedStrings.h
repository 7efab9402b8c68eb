#pragma once

#include <array>

#include "krString/IString.h"
#include "support/objects/Singleton.h"

namespace krSupport {

// The few texts that the libraries show, which the host fills in the user's language at its start.
// Indices outside the table read as empty text and can't be set.
class LocalizedStrings : public Singleton<LocalizedStrings> {
 public:
  static constexpr int kCount = 11;

  void setString(int index, const krString::IString& text) {
    if (isIndex(index)) m_texts[index] = text;
  }
  const krString::IString& getString(int index) const {
    return m_texts[isIndex(index) ? index : kCount];
  }

 private:
  friend Singleton;

  LocalizedStrings() = default;
  ~LocalizedStrings() = default;

  static bool isIndex(int index) { return index >= 0 && index < kCount; }

  std::array<krString::IString, kCount + 1> m_texts;  // the last one stays empty
};

}  // namespace krSupport
