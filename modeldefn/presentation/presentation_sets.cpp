/*
 * Walks a style set once and notes the first style found for each entity, so that later questions
 * take one look-up and no scan.
 */
#include "modeldefn/presentation/presentation_sets.h"

namespace krModelDefn {

style_index::style_index(const style_set* styles) {
  for (int i = 0; styles && i < styles->getNumStyledItems(); ++i) {
    const styled_item& styled = *styles->getItem(i);
    if (!styled.getItem()) continue;
    // The entry is made even if the item has no styles: isStyled() is then true while firstStyle()
    // gives null.
    const presentation_style_assignment*& first = m_first[styled.getItem()];
    if (!first && styled.getNumStyles() > 0) first = styled.getStyle(0);
  }
}

const presentation_style_assignment* style_index::firstStyle(const entity* asked) const {
  const auto found = m_first.find(asked);
  return found == m_first.end() ? nullptr : found.value();
}

}  // namespace krModelDefn
