#pragma once

#include <type_traits>
#include <utility>

namespace msf {

// Gives a field of a header another value until the end of the scope.
template <class T>
class ScopedValue {
 public:
  ScopedValue(T& field, std::type_identity_t<T> value)
      : m_field(field), m_before(std::exchange(field, value)) {}
  ScopedValue(const ScopedValue&) = delete;
  ScopedValue& operator=(const ScopedValue&) = delete;
  ~ScopedValue() { m_field = m_before; }

 private:
  T& m_field;
  T m_before;
};

}  // namespace msf
