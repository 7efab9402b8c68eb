#pragma once

#include <vector>

#include "kr/ReferenceCount.h"
#include "support/objects/OwnedObject.h"

namespace krScene {

// Holds an object while it calls out to code that may drop the last reference to it. Null for one
// that nobody holds, such as one under construction or destruction: letting go would delete it.
template <class T>
kr::Reference<T> keepAlive(T* object) {
  return object && object->refs() > 0 ? object : nullptr;
}

// Those owners of a material, a light's attributes or the like that are of one class.
template <class T>
std::vector<kr::Reference<T>> ownersOf(const krSupport::OwnedObject& object) {
  std::vector<kr::Reference<T>> owners;
  for (int i = 0; i < object.getOwnerCount(); ++i)
    if (auto owner = keepAlive(dynamic_cast<T*>(object.getOwner(i)))) owners.push_back(owner);
  return owners;
}

}  // namespace krScene
