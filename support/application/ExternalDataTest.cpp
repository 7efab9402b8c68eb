/*
 * Tests that data stays marked through a failure or a change made during synchronizing, and that
 * unknown names and numbers have defined results.
 */
#include <gtest/gtest.h>

#include "support/application/ExternalData.h"

namespace krSupport {
namespace {

struct Shots : ListExternalData<int> {
  Shots() : ListExternalData(true) {}
  bool onSynchronize() override {
    m_elements.append(getCount());
    if (getCount() == 2) markUnsynchronized();  // the host changes it meanwhile
    return getCount() > 1;
  }
};

TEST(ExternalData, StaysMarkedUntilItIsUpToDate) {
  ExternalDataAccess& access = ExternalDataAccess::instance();
  const kr::Reference shots(new Shots), other(new Shots);
  EXPECT_TRUE(access.registerAccess(ExternalDataAccess::kShots, *shots));
  EXPECT_FALSE(access.registerAccess(ExternalDataAccess::kShots, *other));
  shots->markUnsynchronized();
  // The first run leaves one element and fails, so the mark returns. The second succeeds but marks
  // itself while running, and that mark must survive. The third succeeds and leaves it unmarked,
  // so the call after the loop does nothing and the count stays 3.
  for (const bool succeeds : {false, true, true}) {
    EXPECT_TRUE(access.hasUnsynchronizedData());
    EXPECT_EQ(access.getData(ExternalDataAccess::kShots)->synchronize(), succeeds);
  }
  EXPECT_FALSE(shots->synchronize());
  EXPECT_EQ(shots->getCount(), 3);
  ExternalDataAccess::destruct();
}

TEST(ExternalDataAccess, TranslatesNames) {
  using Access = ExternalDataAccess;
  EXPECT_EQ(Access::getTypeFromName(u"shots"), 4);
  EXPECT_EQ(Access::getTypeFromName(u""), 2);
  EXPECT_EQ(Access::getTypeName(Access::DataType(7)), u"");
  EXPECT_EQ(Access::getParameterName(Access::Parameter(21)), u"compensation");
  // A negative number, an unused column of the recent files, and a row past the last type.
  for (const int unknown : {-1, 13, 50})
    EXPECT_EQ(Access::getParameterName(Access::Parameter(unknown)), u"");
}

}  // namespace
}  // namespace krSupport
