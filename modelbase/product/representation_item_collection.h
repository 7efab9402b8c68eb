#pragma once

#include "kr/unordered_map.h"
#include "modelbase/entity/entity_ptr_collection.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// Holds items in the order in which they came, each once, and passes their changes on. Adding,
// finding and removing take constant time: a removed item leaves a hole, so iterators stay good.
class representation_item_collection : public entity {
 public:
  int getNumItems() const { return m_indices.size(); }
  bool isItemPresent(const representation_item* item) const { return m_indices.contains(item); }

  // Both announce the change even if there is none. Items are never null.
  void addItem(const kr::Reference<representation_item>& item);
  void removeItem(const kr::Reference<representation_item>& item);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;

 private:
  friend class representation_item_collection_iterator;

  kr::unordered_map<const representation_item*, int> m_indices;
  part_list<representation_item> m_slots;
};

// Keeps its collection alive, and also meets the items that are added meanwhile.
class representation_item_collection_iterator {
 public:
  virtual ~representation_item_collection_iterator() = default;

  void reset(const representation_item_collection* collection);
  bool valid() const { return m_collection && m_index < m_collection->m_slots.size(); }
  void next();
  representation_item* getItem() { return m_collection->m_slots[m_index].get(); }
  const representation_item* getItem() const { return m_collection->m_slots[m_index].get(); }

 private:
  kr::Reference<const representation_item_collection> m_collection;
  int m_index = 0;
};

// A named set of items that it doesn't keep alive.
class representation_item_ptr_collection : public named_entity_ptr_collection {
 public:
  representation_item_ptr_collection() = default;
  explicit representation_item_ptr_collection(const kr::Reference<label>& name)
      : named_entity_ptr_collection(name) {}

  void addRepresentationItem(representation_item* item) { addItemToCollection(item); }

 protected:
  bool isItemValid(const entity* item) const override {
    return dynamic_cast<const representation_item*>(item);
  }

  bool dump_representation_item_ptr_collection_head(dump_file& file, int level,
                                                    const char* name) const {
    return dump_named_entity_ptr_collection_head(file, level, name);
  }
  void dump_representation_item_ptr_collection_items(dump_file& file, int level) const {
    dump_named_entity_ptr_collection_items(file, level);
  }
};

class representation_item_ptr_collection_iterator : public named_entity_ptr_collection_iterator {
 public:
  explicit representation_item_ptr_collection_iterator(
      const representation_item_ptr_collection* collection)
      : named_entity_ptr_collection_iterator(collection) {}

  representation_item* getRepresentationItem() {
    return dynamic_cast<representation_item*>(getItem());
  }
  const representation_item* getRepresentationItem() const {
    return dynamic_cast<const representation_item*>(getItem());
  }
};

}  // namespace krModelDefn
