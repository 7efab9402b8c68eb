#pragma once

namespace krModelDefn {

class tpf_read_interface;
class tpf_write_interface;

// True, false or unknown. What is unknown is neither true nor, by `!`, false.
class logical {
 public:
  enum state : int { kTrue = 0, kFalse = 1, kUnknown = 2 };

  constexpr logical(state value = kUnknown) : m_state(value) {}
  constexpr logical(bool value) : m_state(value ? kTrue : kFalse) {}

  constexpr bool isTrue() const { return m_state == kTrue; }
  constexpr bool isFalse() const { return m_state == kFalse; }
  constexpr bool isUnknown() const { return !isTrue() && !isFalse(); }
  constexpr state getState() const { return m_state; }
  constexpr explicit operator bool() const { return isTrue(); }
  constexpr bool operator!() const { return isFalse(); }
  friend constexpr bool operator==(logical, logical) = default;

  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);  // false, and unknown, for a code of no state

 private:
  state m_state;
};

}  // namespace krModelDefn
