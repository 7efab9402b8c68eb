#pragma once

#include <memory>
#include <span>

#include "kr/small_vector.h"

namespace krSupport {

class Owner;

// Distinct pointers in the order of adding. Adding, finding and removing take constant time on
// average, also for a material that a whole scene shares. One thread at a time, even for reading.
class OwnerList {
 public:
  OwnerList();
  OwnerList(const OwnerList& other);
  OwnerList& operator=(const OwnerList& other);
  ~OwnerList();

  int size() const;
  bool contains(Owner* owner) const;
  // The same, without a search if the owner still has that place.
  bool contains(Owner* owner, int formerPlace) const;
  bool add(Owner* owner);     // false if it is there
  bool remove(Owner* owner);  // false if it isn't
  std::span<Owner* const> inOrder() const;  // good until the next change

 private:
  struct Index;

  int slotOf(Owner* owner) const;  // negative for none
  void reindex() const;

  mutable kr::small_vector<Owner*> m_slots;
  mutable std::unique_ptr<Index> m_index;  // only for long lists
};

}  // namespace krSupport
