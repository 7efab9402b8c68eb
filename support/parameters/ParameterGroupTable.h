#pragma once

#include "kr/map.h"
#include "krString/IString.h"
#include "support/objects/Thing.h"

namespace krSupport {

// Parameter groups of the kind T by name, shared as a whole: a host's palette of materials.
template <class T>
class ParameterGroupTable : public kr::Thing, public kr::map<krString::IString, kr::Reference<T>> {
 public:
  ParameterGroupTable() = default;

 protected:
  ~ParameterGroupTable() override = default;
};

}  // namespace krSupport
