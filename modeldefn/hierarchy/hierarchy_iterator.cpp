/*
 * Steps through a tree in preorder, holding the path from the start item down to the item at hand
 * instead of recursing. next() lengthens, changes or shortens that path, and the queries about
 * parent and siblings read its last two steps.
 */
#include "modeldefn/hierarchy/hierarchy_iterator.h"

namespace krModelDefn {

void hierarchy_iterator::reset(hierarchical_item* start, bool) {
  const Step first{start, -1};  // the old path may be all that holds it
  m_path.clear();
  if (start) m_path.append(first);
  m_descend = true;
}

hierarchical_group* hierarchy_iterator::get_item_parent() const {
  if (m_path.size() < 2) return nullptr;
  return static_cast<hierarchical_group*>(m_path[m_path.size() - 2].item.get());
}

hierarchical_group* hierarchy_iterator::get_item_parent(int& index) const {
  hierarchical_group* const parent = get_item_parent();
  index = parent ? m_path.back().index : -1;
  // The group may have been edited since the item was entered.
  if (parent && (index >= parent->getNumItems() || parent->getItem(index) != get_item()))
    index = parent->findItem(get_item());
  return parent;
}

hierarchical_item* hierarchy_iterator::sibling(int offset) const {
  int index;
  const hierarchical_group* const parent = get_item_parent(index);
  // A negative index also covers the start item, where parent is null, so this test must come
  // first.
  if (index < 0 || index + offset < 0 || index + offset >= parent->getNumItems()) return nullptr;
  return parent->getItem(index + offset);
}

void hierarchy_iterator::next() {
  if (!valid()) return;
  const auto* const group = dynamic_cast<hierarchical_group*>(get_item());
  // The flag goes back to true even on a leaf, so a prune() holds for one step.
  if (std::exchange(m_descend, true) && group && group->getNumItems() > 0) {
    m_path.append({group->getItem(0), 0});
    return;
  }
  // Climbs until a step has a next sibling. The start item has none, so reaching it empties the
  // path and ends the walk.
  for (; valid(); m_path.eraseBack()) {
    int index;
    const hierarchical_group* const parent = get_item_parent(index);
    if (index >= 0 && index + 1 < parent->getNumItems()) {
      m_path.back() = {parent->getItem(index + 1), index + 1};
      return;
    }
  }
}

}  // namespace krModelDefn
