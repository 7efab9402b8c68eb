#pragma once

#include "modelbase/entity/modification.h"

namespace krModelDefn {

// What a model says when it has a new record of an entity's meshes or texture. The scene graph has
// these made for its nodes, so while it is being built they are no edits.
class record_modification : public value_modification {
 public:
  explicit record_modification(const entity* owner) : value_modification(owner, value_changed) {}
};

}  // namespace krModelDefn
