#pragma once

#include <memory>

#include "krString/IString.h"

namespace krSupport {

// A text that most objects of a kind don't have: without it, it takes the room of a pointer.
class OptionalText {
 public:
  OptionalText() = default;
  OptionalText(const OptionalText& other) { *this = other.get(); }
  OptionalText& operator=(const OptionalText& other) { return *this = other.get(); }
  OptionalText& operator=(const krString::IString& text);

  const krString::IString& get() const { return m_text ? *m_text : emptyText(); }
  bool isEmpty() const { return get().isEmpty(); }

  static const krString::IString& emptyText();  // for ever, as objects may outlive static ones

 private:
  std::unique_ptr<krString::IString> m_text;
};

}  // namespace krSupport
