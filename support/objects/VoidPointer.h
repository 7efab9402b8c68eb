#pragma once

#include <cstdint>

namespace krSupport {

// Carries a handle through interfaces that must not know its type. Owns nothing.
class VoidPointer {
 public:
  VoidPointer(void* pointer = nullptr) : m_pointer(pointer) {}
  VoidPointer(const VoidPointer&) = default;
  VoidPointer& operator=(const VoidPointer&) = default;
  virtual ~VoidPointer() = default;

  void setPointer(void* pointer) { m_pointer = pointer; }
  void setPointerFromIntType(std::uint64_t value) { m_pointer = reinterpret_cast<void*>(value); }
  void* getPointer() const { return m_pointer; }

 private:
  void* m_pointer;
};

}  // namespace krSupport
