#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>
#include <set>
#include <string>
#include <vector>

namespace Orbitor {

// The children of a Story or a Sequence. An entry may be null or stand twice; each child is deleted
// once. What is not there is answered with null, false or kAbsent.
template <class Child>
class OwningList {
 public:
  static constexpr std::size_t kAbsent = std::numeric_limits<std::size_t>::max();

  OwningList() = default;
  OwningList(const OwningList&) = delete;
  void operator=(const OwningList&) = delete;
  ~OwningList() {
    for (Child* child : std::set(m_entries.begin(), m_entries.end())) delete child;
  }

  std::size_t Count() const { return m_entries.size(); }
  Child* At(std::size_t index) const { return index < Count() ? m_entries[index] : nullptr; }
  std::size_t IndexOf(const Child* child) const {
    const auto found = std::ranges::find(m_entries, child);
    return found == m_entries.end() ? kAbsent : found - m_entries.begin();
  }
  bool Contains(const Child* child) const { return IndexOf(child) != kAbsent; }
  Child* Find(const std::u16string& name) const {
    for (Child* child : m_entries)
      if (child && child->GetName() == name) return child;
    return nullptr;
  }

  // Appends for an index past the end. Answers where the child stands.
  std::size_t Insert(std::size_t index, Child* child) {
    index = std::min(index, Count());
    m_entries.insert(m_entries.begin() + index, child);
    return index;
  }
  // The caller becomes its owner.
  Child* Remove(Child* child) { return Erase(child) ? child : nullptr; }
  bool Delete(Child* child) {
    if (!Erase(child)) return false;
    if (!Contains(child)) delete child;
    return true;
  }
  // Moves the child before another one, or to the end when `before` is null. It stays when `before`
  // is no other child.
  void Move(Child* child, Child* before) {
    if (before && (before == child || !Contains(before))) return;
    Erase(child);
    Insert(before ? IndexOf(before) : Count(), child);
  }

 private:
  bool Erase(const Child* child) {
    const std::size_t index = IndexOf(child);
    if (index != kAbsent) m_entries.erase(m_entries.begin() + index);
    return index != kAbsent;
  }

  std::vector<Child*> m_entries;
};

}  // namespace Orbitor
