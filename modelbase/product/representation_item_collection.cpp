/*
 * Keeps items in order in a list of slots, with a map from each item to its slot. The map finds an
 * item without a search, and its size is the number of items, while the list also counts holes.
 */
#include "modelbase/product/representation_item_collection.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

void representation_item_collection::addItem(const kr::Reference<representation_item>& item) {
  // With three slots a new item gets index 3, even if one of them is a hole. An item already there
  // keeps its slot.
  if (m_indices.insert(item.get(), m_slots.size()).second) m_slots.append(*this, item);
  sendMembership(item.get(), true);
}

void representation_item_collection::removeItem(const kr::Reference<representation_item>& item) {
  // Announced while the item is still in. The search comes afterwards, so a listener that changes
  // the map can't spoil its result.
  sendMembership(item.get(), false);
  const auto found = m_indices.find(item.get());
  if (found == m_indices.end()) return;
  const int slot = found.value();
  m_indices.erase(found);
  m_slots[slot].hold(nullptr);
}

bool representation_item_collection::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  if (getNumItems() == 0)
    file.printf("%s  <empty>\n", indent);
  else
    file.printf("%s  items (%d items) =\n", indent, getNumItems());
  for (const auto& slot : m_slots) file.dumpPart(slot.get(), level + 2);
  file.printf("%s  end of representation item collection\n", indent);
  return true;
}

void representation_item_collection::traverse_container(traversal_base& traversal) {
  for (int i = 0; i < m_slots.size(); ++i) {
    const kr::Reference item = m_slots[i].get();  // a listener may take it out meanwhile
    traversal.traverse(item.get());
  }
}

void representation_item_collection_iterator::reset(
    const representation_item_collection* collection) {
  m_collection = collection;
  // Starts before the first slot so that next also skips holes at the front: with a hole in slot
  // 0, it stops at 1.
  m_index = -1;
  next();
}

void representation_item_collection_iterator::next() {
  do ++m_index;
  while (valid() && !getItem());
}

}  // namespace krModelDefn
