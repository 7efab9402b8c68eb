#pragma once

#include "kr/ReferenceCount.h"

namespace krScene {

// Holds an object while it calls out to code that may drop the last reference to it. Null for one
// that nobody holds, such as one under construction or destruction: letting go would delete it.
template <class T>
kr::Reference<T> keepAlive(T* object) {
  return object && object->refs() > 0 ? object : nullptr;
}

}  // namespace krScene
