/*
 * Keeps a named set of items in a context and tells listeners when it changes. The items are in a
 * collection of their own, which sends its announcements besides those made here.
 */
#include "modelbase/product/representation.h"

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

representation::representation(const kr::Reference<label>& name,
                               const kr::Reference<representation_context>& context)
    : m_name(*this, name), m_context(context) {
  // The context keeps a plain pointer, so the destructor must take it out again.
  m_context->associateRepresentation(this);
}

representation::~representation() { m_context->removeRepresentation(this); }

void representation::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void representation::addItem(representation_item* item) {
  // Needed because the collection announces an item even if it has it already.
  if (isItemPresent(item)) return;
  m_items->addItem(item);
  sendMembership(item, true);
}

bool representation::removeItem(const kr::Reference<representation_item>& item) {
  // The caller's reference keeps the item alive for the announcement that follows.
  m_items->removeItem(item);
  sendMembership(item.get(), false);
  return true;
}

bool representation::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.dumpPart(m_name.get(), level + 1);
  file.dumpPart(m_context.get(), level + 1);
  file.dumpPart(m_items.get(), level + 1);
  return true;
}

void representation::traverse_container(traversal_base& traversal) {
  // Goes straight to the items, without presenting the collection itself to the traversal.
  m_items->traverse_container(traversal);
}

}  // namespace krModelDefn
