/*
 * Packs 32 flags into one word, which is compared, copied and cleared as a whole.
 */
#pragma once

#include <cstdint>

namespace krSupport {

// 32 flags. Indices count modulo 32.
class PropertyHolder {
 public:
  PropertyHolder() = default;
  PropertyHolder(const PropertyHolder&) = default;
  PropertyHolder& operator=(const PropertyHolder&) = default;

  bool hasProperty(int index) const { return m_flags & bit(index); }
  // Whether the flag changed.
  bool setProperty(int index, bool value) {
    if (hasProperty(index) == value) return false;
    // The flag is known to differ here, so flipping it gives the wanted value.
    m_flags ^= bit(index);
    return true;
  }
  void clearProperties() { m_flags = 0; }

  bool isEqual(const PropertyHolder& other) const { return m_flags == other.m_flags; }
  void setProperties(const PropertyHolder& other) { m_flags = other.m_flags; }
  const PropertyHolder& getProperties() const { return *this; }

 protected:
  virtual ~PropertyHolder() = default;

 private:
  // The mask keeps the shift within 0 to 31: index 33 gives bit 1, and -1 gives bit 31.
  static std::uint32_t bit(int index) { return 1u << (index & 31); }

  std::uint32_t m_flags = 0;
};

}  // namespace krSupport
