/*
 * Runs each operation type together with an align shot for fifty frames and expects the allocation
 * count not to move meanwhile.
 */
#include <gtest/gtest.h>

#include "viewing/TestAllocations.h"
#include "viewing/orbitor/testing/TestHost.h"

namespace Orbitor {
namespace {

TEST(CameraOperations, AFrameAllocatesNothing) {
  using krViewing::sAllocations;
  startCountingAllocations();
  TestHost host;
  const int atFirst = sAllocations;
  for (int type = 0; type < kOperationTypeCount; ++type) {
    host.BeginOperation(OperationType{type}, 0, 0);
    host.BeginShot(ViewAlignShotParameters{{true}, 9});
    // Beginning the operation and the shot may allocate, so the count is taken after both.
    const int before = sAllocations;
    for (int x = 0; x < 50; ++x) {
      host.UpdateOperationParams(x, x / 2, OperationType{type});
      host.Frame();
    }
    EXPECT_EQ(sAllocations - before, 0) << type;
    host.EndOperation(OperationType{type});
  }
  EXPECT_GT(sAllocations, atFirst);  // they are counted
}

}  // namespace
}  // namespace Orbitor
