#pragma once

#include <array>
#include <cstddef>
#include <type_traits>
#include <vector>

#include "viewing/orbitor/camera/ApplicationParameters.h"

namespace Orbitor {

// Parameters that tools and widgets change for the length of a drag. Exactly those are put back, so
// that what the host has set meanwhile stays, and in whatever order overlapping drags end.
class ParameterOverrides {
 public:
  explicit ParameterOverrides(ApplicationParameters& parameters) : m_parameters(parameters) {}

  // `user` is any address that stands for the caller: its `this`.
  template <class Value>
  void Set(const void* user, Value ApplicationParameters::*parameter,
           const std::type_identity_t<Value>& value) {
    static_assert(std::is_trivially_copyable_v<Value> && sizeof(Value) <= sizeof(Entry::before));
    Remember(user, &(m_parameters.*parameter), sizeof(Value));
    m_parameters.*parameter = value;
  }
  void Restore(const void* user);
  bool IsEmpty() const { return m_entries.empty(); }

 private:
  struct Entry {
    const void* user;
    void* parameter;
    std::size_t size;
    std::array<std::byte, sizeof(Vector3)> before;
  };
  void Remember(const void* user, void* parameter, std::size_t size);

  ApplicationParameters& m_parameters;
  std::vector<Entry> m_entries;  // oldest first
};

}  // namespace Orbitor
