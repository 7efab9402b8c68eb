// Short lists are searched. Long ones get a hash table from owner to slot; there a removal only
// leaves a gap, and the gaps are closed when they are the majority or the order is asked for.
#include "support/objects/OwnerList.h"

#include <algorithm>
#include <unordered_map>

namespace krSupport {
namespace {

// Up to here a search through two cache lines beats hashing.
constexpr int kLongList = 16;

// Null is an owner like any other, so gaps hold an address that no owner has.
Owner* gap() {
  static void* unused;
  return reinterpret_cast<Owner*>(&unused);
}

}  // namespace

struct OwnerList::Index {
  std::unordered_map<Owner*, int> slotOf;
};

OwnerList::OwnerList() = default;
OwnerList::OwnerList(const OwnerList& other) { *this = other; }
OwnerList::~OwnerList() = default;

OwnerList& OwnerList::operator=(const OwnerList& other) {
  if (this == &other) return *this;
  m_slots = other.m_slots;
  m_index = other.m_index ? std::make_unique<Index>(*other.m_index) : nullptr;
  return *this;
}

int OwnerList::size() const {
  return m_index ? static_cast<int>(m_index->slotOf.size()) : m_slots.size();
}

bool OwnerList::contains(Owner* owner) const {
  if (m_index) return m_index->slotOf.contains(owner);
  return std::ranges::find(m_slots, owner) != m_slots.end();
}

bool OwnerList::contains(Owner* owner, int formerPlace) const {
  return (formerPlace < m_slots.size() && m_slots[formerPlace] == owner) || contains(owner);
}

bool OwnerList::add(Owner* owner) {
  if (contains(owner)) return false;
  if (!m_index && m_slots.size() == kLongList) {
    m_index = std::make_unique<Index>();
    for (int i = 0; i < m_slots.size(); ++i) m_index->slotOf[m_slots[i]] = i;
  }
  if (m_index) m_index->slotOf[owner] = m_slots.size();
  m_slots.reserve(3);  // most lists never get a second, and growing begins with eight
  m_slots.append(owner);
  return true;
}

bool OwnerList::remove(Owner* owner) {
  if (!m_index) {
    const auto slot = std::ranges::find(m_slots, owner);
    if (slot == m_slots.end()) return false;
    m_slots.erase(slot);
    return true;
  }
  const auto entry = m_index->slotOf.find(owner);
  if (entry == m_index->slotOf.end()) return false;
  m_slots[entry->second] = gap();
  m_index->slotOf.erase(entry);
  if (2 * size() < m_slots.size()) closeGaps();
  return true;
}

const kr::vector<Owner*>& OwnerList::inOrder() const {
  if (size() < m_slots.size()) closeGaps();
  return m_slots;
}

void OwnerList::closeGaps() const {
  int count = 0;
  for (Owner* owner : m_slots) {
    if (owner == gap()) continue;
    m_index->slotOf[owner] = count;
    m_slots[count++] = owner;
  }
  m_slots.setSize(count);
}

}  // namespace krSupport
