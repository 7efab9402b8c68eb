/*
 * Walks a chain of change records from the outermost record inwards, by way of each cause, until
 * one has no cause.
 */
#include "modelbase/entity/modification.h"

namespace krModelDefn {

bool modification::entityPresent(const entity* wanted) const {
  for (const modification* record = this; record; record = record->m_cause)
    if (record->m_entity == wanted) return true;
  return false;
}

const modification* modification::getRootCause() const {
  const modification* root = this;
  while (root->m_cause) root = root->m_cause;
  return root;
}

}  // namespace krModelDefn
