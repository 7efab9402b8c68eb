/*
 * Checks the total of live objects around a scope, and the class name found at run time.
 */
#include <gtest/gtest.h>

#include "support/objects/Thing.h"

namespace krSupport {

struct SampleThing : kr::Thing {};

TEST(Thing, CountsLiveObjectsAndNamesTheirClass) {
  const int before = kr::Thing::getNumberOfActiveThings();
  {
    const kr::Reference<SampleThing> held = new SampleThing;
    SampleThing copy = *held;
    copy = *held;
    // One object is held and one is its copy; the assignment adds none.
    EXPECT_EQ(kr::Thing::getNumberOfActiveThings(), before + 2);
    EXPECT_EQ(copy.refs(), 0);
    krString::CString name;
    copy.getTypeName(name);
    EXPECT_EQ(name, "krSupport::SampleThing");
  }
  EXPECT_EQ(kr::Thing::getNumberOfActiveThings(), before);
}

}  // namespace krSupport
