#pragma once

#include "modelbase/product/representation_context.h"
#include "modelbase/product/representation_item_collection.h"

namespace krModelDefn {

// Items in a context. It announces items that come and go, but doesn't pass their changes on.
class representation : public entity {
 public:
  // Only the name may be null.
  representation(const kr::Reference<label>& name,
                 const kr::Reference<representation_context>& context);
  ~representation() override;

  const label* getName() const override { return m_name.get(); }
  void setName(const kr::Reference<label>& name);
  representation_context* getContextOfItems() const { return m_context.get(); }

  int getNumItems() const { return m_items->getNumItems(); }
  bool isItemPresent(const representation_item* item) const { return m_items->isItemPresent(item); }
  // True in any case. A part whose last instance goes stays a product of the model, and is then
  // shown by itself at the origin, until model_product::removeProductShape takes it out as well.
  bool removeItem(const kr::Reference<representation_item>& item);

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;

 protected:
  void addItem(representation_item* item);  // nothing if it is there

 private:
  friend class representation_iterator;

  part<label, forwarding::appearance> m_name;
  const kr::Reference<representation_context> m_context;
  const kr::Reference<representation_item_collection> m_items = new representation_item_collection;
};

class representation_iterator {
 public:
  explicit representation_iterator(const representation* of) { reset(of); }
  virtual ~representation_iterator() = default;

  void reset(const representation* of) { m_position.reset(of->m_items.get()); }
  bool valid() const { return m_position.valid(); }
  void next() { m_position.next(); }
  representation_item* getItem() { return m_position.getItem(); }
  const representation_item* getItem() const { return m_position.getItem(); }

 private:
  representation_item_collection_iterator m_position;
};

}  // namespace krModelDefn
