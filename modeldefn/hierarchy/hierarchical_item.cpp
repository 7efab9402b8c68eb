/*
 * Carries changes through the tree in both directions. A climbing change fires the item's own
 * signal first and then goes to its groups, from the newest to the oldest. A descending one fires
 * the signal and goes on through passDown, which is empty unless a subclass overrides it. The
 * parent list holds plain pointers, which hierarchical_group can edit as a friend.
 */
#include "modeldefn/hierarchy/hierarchical_item.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/enclosing_modification.h"
#include "modelbase/entity/shared_string.h"
#include "modeldefn/hierarchy/hierarchical_group.h"

namespace krModelDefn {

// Searches from the back: trees are taken apart in the reverse order of their building.
int hierarchical_item::findParent(const hierarchical_group* group) const {
  int i = m_parents.size() - 1;
  while (i >= 0 && m_parents[i].group != group) --i;
  return i;
}

// Fires the signal directly, since sendMessage would climb back to the group the change came from.
void hierarchical_item::handleParentValue(value_modification& cause) {
  enclosing_modification change(this, cause, value_changed);
  valueSignal.send(change);
  passDown(change);
}

// In both, a listener may take the item out of its groups meanwhile.
void hierarchical_item::sendMessageUp(value_modification& change) const {
  valueSignal.send(change);
  // If three groups hold the item and the call for place 2 takes it out of two of them, place 1
  // fails the check and place 0 is still told.
  for (int i = getNumParents() - 1; i >= 0; --i)
    if (i < getNumParents()) getParent(i)->handleChildValue(change);
}

void hierarchical_item::sendMessage(appearance_modification& change) const {
  appearanceSignal.send(change);
  for (int i = getNumParents() - 1; i >= 0; --i)
    if (i < getNumParents()) getParent(i)->handleChildAppearance(change);
}

void hierarchical_item::resendMessage(value_modification& cause) const {
  value_modification change(this, cause, value_changed);
  sendMessage(change);
}

void hierarchical_item::resendMessage(appearance_modification& cause) const {
  appearance_modification change(this, cause, part_appearance_changed);
  sendMessage(change);
}

bool hierarchical_item::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  file.printf("%s  num_parents = %d\n", file.spaces(level + 1), getNumParents());
  for (int i = 0; i < getNumParents(); ++i) {
    const label* const parentName = getParent(i)->getName();
    file.printf("%s  parent[%d] = 0x%p (%s)\n", file.spaces(level + 2), i, getParent(i),
                parentName ? parentName->asMultibyte() : "-no name-");
  }
  return true;
}

}  // namespace krModelDefn
