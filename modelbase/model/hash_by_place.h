#pragma once

#include <cstdint>

namespace krModelDefn {

// For tables of many objects that are asked for one after the other: what lies side by side in
// memory does so in the table, too. Good for objects of at least half the step.
struct hash_by_place {
  unsigned operator()(const void* object) const {
    constexpr int kStep = 64;
    return static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(object) / kStep);
  }
};

}  // namespace krModelDefn
