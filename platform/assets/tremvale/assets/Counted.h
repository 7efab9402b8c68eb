#pragma once

#include "kr/ReferenceCount.h"

namespace tremvale::platform::assets {

// A function that returns a plain pointer to a counted object hands over one count, unless the
// pointer is const. The caller gives it back with release(), or leaves that to adopt().
class Counted : public kr::ReferenceCount {
 public:
  void release() const { unref(); }
};

template <class T>
kr::Reference<T> adopt(T* object) {
  kr::Reference<T> held(object);
  if (object) object->release();
  return held;
}

// The reverse of adopt().
template <class T>
T* handOver(const kr::Reference<T>& object) {
  if (object) object->ref();
  return object.get();
}

}  // namespace tremvale::platform::assets
