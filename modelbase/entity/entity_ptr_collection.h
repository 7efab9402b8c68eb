#pragma once

#include <map>

#include "modelbase/entity/part.h"
#include "modelbase/entity/shared_string.h"

namespace krModelDefn {

// A set of entities that it doesn't keep alive: one that dies leaves without a message. They are
// ordered by address, so the order differs from run to run.
class entity_ptr_collection : public entity {
 public:
  int getNumItems() const { return static_cast<int>(m_items.size()); }
  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  entity_ptr_collection() = default;
  ~entity_ptr_collection() override;

  virtual bool isItemValid(const entity*) const { return true; }

  bool isItemPresentInCollection(const entity* item) const { return m_items.contains(item); }
  // Both announce the change even if there is none. Null is never added.
  void addItemToCollection(const entity* item);
  void removeItemFromCollection(const entity* item);

  bool dump_entity_ptr_collection_head(dump_file& file, int level, const char* name) const;
  void dump_entity_ptr_collection_items(dump_file& file, int level) const;

 private:
  friend class entity_ptr_collection_iterator;
  using item_map = std::map<const entity*, krRTB::Connection*>;  // to the item's end

  void itemDestroyed(entity* item) { m_items.erase(item); }

  item_map m_items;
};

class named_entity_ptr_collection : public entity_ptr_collection {
 public:
  const label* getName() const override { return m_name.get(); }
  void setName(const kr::Reference<label>& name);
  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  named_entity_ptr_collection() = default;
  explicit named_entity_ptr_collection(const kr::Reference<label>& name);

  void appearanceModified(appearance_modification& change) { resendMessage(change); }

  bool dump_named_entity_ptr_collection_head(dump_file& file, int level, const char* name) const;
  void dump_named_entity_ptr_collection_items(dump_file& file, int level) const {
    dump_entity_ptr_collection_items(file, level);
  }

 private:
  part<label, forwarding::none> m_name;
};

// The collection must outlive it. The item at hand may be removed, or die, before next().
class entity_ptr_collection_iterator {
 public:
  explicit entity_ptr_collection_iterator(const entity_ptr_collection* collection) {
    reset(collection);
  }
  virtual ~entity_ptr_collection_iterator() = default;

  void reset(const entity_ptr_collection* collection);
  bool valid() const { return m_item; }
  void next();
  entity* getItem() { return const_cast<entity*>(m_item); }
  const entity* getItem() const { return m_item; }

 private:
  const entity_ptr_collection* m_collection = nullptr;
  const entity* m_item = nullptr;
};

class named_entity_ptr_collection_iterator : public entity_ptr_collection_iterator {
 public:
  explicit named_entity_ptr_collection_iterator(const named_entity_ptr_collection* collection)
      : entity_ptr_collection_iterator(collection) {}
};

}  // namespace krModelDefn
