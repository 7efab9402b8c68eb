#pragma once

#include "kr/fetch.h"

namespace krModelDefn {

// For walks through a tree that is larger than the cache, where waiting for a child takes longer
// than the visit: has the child after the i-th fetched meanwhile. Nothing for the last. With -1 it
// is the first child, which a parent asks for before all else.
template <class Children>
[[gnu::always_inline]] inline void fetch_next(const Children& children, int i) {
  if (i + 1 >= children.size()) return;
  constexpr int kFarPart = 128;  // with the children's own children or, of entities, the base
  const char* const next = reinterpret_cast<const char*>(&*children[i + 1]);
  kr::fetch(next);
  kr::fetch(next + kFarPart);
}

}  // namespace krModelDefn
