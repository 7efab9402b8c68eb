/*
 * Keeps a set of entities by address without owning them, and lets it be dumped and walked. For
 * each item the map holds the connection to its destroySignal, through which a dying item takes
 * itself out. An entry and its connection must therefore come and go together. The named variant
 * adds a label, whose appearance changes it passes on as its own.
 */
#include "modelbase/entity/entity_ptr_collection.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

entity_ptr_collection::~entity_ptr_collection() {
  // Otherwise an item that dies later would call into a collection that is gone.
  for (const auto& [item, connection] : m_items) item->destroySignal.disconnect(connection);
}

void entity_ptr_collection::addItemToCollection(const entity* item) {
  if (!item || !isItemValid(item)) return;
  // A duplicate must not connect again: the map has room for one connection, and the earlier one
  // could no longer be ended.
  if (!isItemPresentInCollection(item))
    m_items[item] = item->destroySignal.addCallback(
        new krRTB::MemberFunction(this, &entity_ptr_collection::itemDestroyed));
  sendMembership(item, true);
}

void entity_ptr_collection::removeItemFromCollection(const entity* item) {
  // Sent while the item is still inside, whereas adding sends afterwards, so receivers find a
  // stored item present in both cases. An item that isn't inside is announced too, but extract
  // then yields nothing to disconnect.
  sendMembership(item, false);
  if (const auto removed = m_items.extract(item)) item->destroySignal.disconnect(removed.mapped());
}

bool entity_ptr_collection::dump_entity_ptr_collection_head(dump_file& file, int level,
                                                            const char* name) const {
  return entity::dump(file, level, name);
}

void entity_ptr_collection::dump_entity_ptr_collection_items(dump_file& file, int level) const {
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  start of items for 0x%08p\n", indent, this);
  if (m_items.empty())
    file.printf("%s  <empty>\n", indent);
  else
    file.printf("%s  items (%d items) =\n", indent, getNumItems());
  for (const auto& [item, connection] : m_items) file.dumpPart(item, level + 2);
  file.printf("%s  end of items for 0x%08p\n", indent, this);
}

bool entity_ptr_collection::dump(dump_file& file, int level, const char* name) const {
  if (!dump_entity_ptr_collection_head(file, level, name)) return false;
  dump_entity_ptr_collection_items(file, level);
  return true;
}

named_entity_ptr_collection::named_entity_ptr_collection(const kr::Reference<label>& name)
    : m_name(*this, name, &named_entity_ptr_collection::appearanceModified) {}

void named_entity_ptr_collection::setName(const kr::Reference<label>& name) {
  // The slot has to be given with each new label, as in the constructor.
  m_name.set(*this, name, &named_entity_ptr_collection::appearanceModified);
  sendChange(name_changed);
}

bool named_entity_ptr_collection::dump_named_entity_ptr_collection_head(dump_file& file, int level,
                                                                        const char* name) const {
  // When the collection is listed already, neither the name nor the items may follow the heading.
  if (!dump_entity_ptr_collection_head(file, level, name)) return false;
  file.dumpPart(m_name.get(), level + 1, "name");
  return true;
}

bool named_entity_ptr_collection::dump(dump_file& file, int level, const char* name) const {
  if (!dump_named_entity_ptr_collection_head(file, level, name)) return false;
  dump_named_entity_ptr_collection_items(file, level);
  return true;
}

void entity_ptr_collection_iterator::reset(const entity_ptr_collection* collection) {
  m_collection = collection;
  // Starts at the lowest address; null or an empty collection leaves the iterator invalid.
  m_item =
      collection && !collection->m_items.empty() ? collection->m_items.begin()->first : nullptr;
}

void entity_ptr_collection_iterator::next() {
  if (!valid()) return;
  // Searches by address and never looks into the item, which may be dead. With items at 10, 20 and
  // 30, removing 20 while it is at hand still leads on to 30. An item added meanwhile at a lower
  // address isn't visited.
  const auto following = m_collection->m_items.upper_bound(m_item);
  m_item = following == m_collection->m_items.end() ? nullptr : following->first;
}

}  // namespace krModelDefn
