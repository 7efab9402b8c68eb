// Short lists are searched. Long ones get a hash table of slots; there a removal only leaves a gap,
// and the gaps are closed when they are the majority or the order is asked for.
#include "support/objects/OwnerList.h"

#include <algorithm>
#include <bit>

#include "kr/functional.h"
#include "kr/vector.h"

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

// Each owner's slot stands at the place of its hash or, where others came first, behind it. The
// entries of gaps stay, so that what lies behind them is found.
struct OwnerList::Index {
  static constexpr int kNone = -1;

  int next(int place) const { return (place + 1) & (slots.size() - 1); }
  int placeOf(Owner* owner) const {
    const unsigned hash = kr::combineHashes(kr::hash<Owner*>()(owner), 0);
    return static_cast<int>(hash >> (32 - std::countr_zero(unsigned(slots.size()))));
  }
  void enter(Owner* owner, int slot) {
    int place = placeOf(owner);
    while (slots[place] != kNone) place = next(place);
    slots[place] = slot;
  }

  // Nobody was entered behind the last. Gaps of owners that come and go, one after the other at the
  // same address, would all stand in the way of the next.
  void forgetLast(Owner* owner, int slot) {
    int place = placeOf(owner);
    while (slots[place] != slot) place = next(place);
    slots[place] = kNone;
  }

  kr::vector<int> slots;  // a power of two, at most half of them used
  int gaps = 0;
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

int OwnerList::size() const { return m_slots.size() - (m_index ? m_index->gaps : 0); }

int OwnerList::slotOf(Owner* owner) const {
  if (!m_index) {
    const auto found = std::find(m_slots.begin(), m_slots.end(), owner);
    return found == m_slots.end() ? -1 : static_cast<int>(found - m_slots.begin());
  }
  int place = m_index->placeOf(owner), slot;
  while ((slot = m_index->slots[place]) != Index::kNone && m_slots[slot] != owner)
    place = m_index->next(place);
  return slot;
}

bool OwnerList::contains(Owner* owner) const { return slotOf(owner) >= 0; }

bool OwnerList::contains(Owner* owner, int formerPlace) const {
  return (formerPlace < m_slots.size() && m_slots[formerPlace] == owner) || contains(owner);
}

bool OwnerList::add(Owner* owner) {
  if (contains(owner)) return false;
  m_slots.append(owner);
  if (m_index && 2 * m_slots.size() <= m_index->slots.size())
    m_index->enter(owner, m_slots.size() - 1);
  else if (m_slots.size() > kLongList)
    reindex();
  return true;
}

bool OwnerList::remove(Owner* owner) {
  const int slot = slotOf(owner);
  if (slot < 0) return false;
  if (!m_index) {
    m_slots.erase(m_slots.begin() + slot);
    return true;
  }
  if (slot == m_slots.size() - 1) {
    m_index->forgetLast(owner, slot);
    m_slots.eraseBack();
    return true;
  }
  m_slots[slot] = gap();
  ++m_index->gaps;
  if (2 * size() < m_slots.size()) reindex();
  return true;
}

std::span<Owner* const> OwnerList::inOrder() const {
  if (size() < m_slots.size()) reindex();
  return {m_slots.begin(), m_slots.end()};
}

// Closes the gaps, and leaves room for twice as many owners.
void OwnerList::reindex() const {
  const auto end = std::remove(m_slots.begin(), m_slots.end(), gap());
  while (m_slots.end() != end) m_slots.eraseBack();
  m_index.reset();
  if (m_slots.size() <= kLongList / 2) return;
  m_index = std::make_unique<Index>();
  m_index->slots.setSize(static_cast<int>(std::bit_ceil(4u * m_slots.size())), Index::kNone);
  for (int i = 0; i < m_slots.size(); ++i) m_index->enter(m_slots[i], i);
}

}  // namespace krSupport
