/*
 * Runs random edits of an owner list against a plain vector as the model, then lets owners remove
 * themselves and their neighbours while they are told. The seed is fixed, so a failure repeats.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <string>
#include <vector>

#include "support/objects/OwnedObject.h"

namespace krSupport {
namespace {

const krString::IString kType = u"Sample";

struct Owned : SynchronizableOwnedObject {
  const krString::IString& getOwnedObjectType() const override { return kType; }
};

struct Caller : Owner {
  const krString::IString& getOwnerType() const override { return kType; }
  void onOwnedObjectDirty(OwnedObject*) override { onDirty(); }
  std::function<void()> onDirty;
};

TEST(OwnedObject, KeepsOwnersInOrderThroughRandomEdits) {
  std::mt19937 random(1);
  std::vector<Caller> owners(80);
  std::vector<Owner*> expected;
  Owned owned;
  for (int step = 0; step < 5000; ++step) {
    // Every fiftieth step uses null, which counts as an owner too.
    Owner* owner = step % 50 ? &owners[random() % owners.size()] : nullptr;
    const bool there = std::ranges::count(expected, owner);
    ASSERT_EQ(owned.hasOwner(owner), there);
    // Phases of 500 steps alternate between about 80% and 10% additions, so the list grows long
    // and shrinks again.
    if (random() % 10 < (step / 500 % 2 ? 1u : 8u)) {
      ASSERT_EQ(owned.addOwner(owner), !there);
      if (!there) expected.push_back(owner);
    } else {
      ASSERT_EQ(owned.removeOwner(owner), there);
      std::erase(expected, owner);
    }
    if (step % 97) continue;
    // Asking for places closes the gaps, so a copy is asked and the edited list keeps its own.
    const Owned copy = owned;
    ASSERT_EQ(copy.getOwnerCount(), std::ssize(expected));
    for (int i = 0; i < std::ssize(expected); ++i) ASSERT_EQ(copy.getOwner(i), expected[i]);
    EXPECT_FALSE(copy.getOwner(-1) || copy.getOwner(copy.getOwnerCount()));
  }
}

TEST(OwnedObject, OwnersMayLeaveWhileTheyAreTold) {
  // Three owners are found by searching, 41 through the hash table.
  for (const int count : {3, 41}) {
    Owned owned;
    std::vector<Caller> owners(count);
    std::vector<int> calls, expected;
    for (int i = 0; i < count; ++i) {
      owners[i].onDirty = [&, i] {
        calls.push_back(i);
        owned.removeOwner(&owners[i]);
        // Owner 0 takes 1 along, so of three only 0 and 2 are called.
        if (i + 1 < count) owned.removeOwner(&owners[i + 1]);
      };
      owned.addOwner(&owners[i]);
      if (i % 2 == 0) expected.push_back(i);
    }
    owned.setDirtyOwners(false);
    owned.dirtyOwners();
    owned.setDirtyOwners(true);
    owned.dirtyOwners();
    EXPECT_EQ(calls, expected);
  }
}

}  // namespace
}  // namespace krSupport
