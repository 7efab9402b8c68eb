/*
 * Allocates a string only when the first non-empty text arrives; later assignments reuse it, and
 * an empty one doesn't free it.
 */
#include "support/objects/OptionalText.h"

namespace krSupport {

using krString::IString;

OptionalText& OptionalText::operator=(const IString& text) {
  if (m_text)
    *m_text = text;
  else if (!text.isEmpty())
    m_text = std::make_unique<IString>(text);
  return *this;
}

const IString& OptionalText::emptyText() {
  static const IString& kEmpty = *new IString;
  return kEmpty;
}

}  // namespace krSupport
