#pragma once

#include "modelbase/entity/modification.h"

namespace krModelDefn {

// What the members of a group hear, at any depth, when the group itself changes, by being moved for
// instance. They are as they were.
class enclosing_modification : public value_modification {
 public:
  using value_modification::value_modification;
};

}  // namespace krModelDefn
