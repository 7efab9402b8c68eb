#pragma once

namespace krModelDefn {

// For loops over the children of a tree that is larger than the cache, where waiting for a child
// takes longer than the visit: has the next one fetched meanwhile. Nothing for the last.
template <class Children>
void fetch_next(const Children& children, int i) {
  if (i + 1 >= children.size()) return;
  constexpr int kFarPart = 128;  // with the children's own children or, of entities, the base
  const char* const next = reinterpret_cast<const char*>(&*children[i + 1]);
  __builtin_prefetch(next);
  __builtin_prefetch(next + kFarPart);
}

}  // namespace krModelDefn
