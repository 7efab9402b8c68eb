/*
 * Checks on the shared test device how changes of state are made and taken back. In the first test
 * two setters work on one device: outer changes culling and blending, inner adds a named state and
 * wire frame, and Restore of outer alone must then bring back what was there before both. The
 * second test pushes and pops depth states more often than the stack has room for and expects the
 * first values again.
 */
#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

TEST(States, SettersBringBackWhatWasThere) {
  AVirtualDevice& device = *QVR::Test::device();
  StateSetter outer(&device), inner(&device);
  outer.CullMode(kCullFront);
  outer.BlendEnable(true, 0);
  outer.Commit();
  EXPECT_TRUE(inner.RenderState(Intern(u"ZOff")));
  EXPECT_FALSE(inner.RenderState(Intern(u"no such state")));
  inner.FillMode(kFillWireFrame);
  EXPECT_FALSE(inner.Reapply(true));  // nothing was committed
  inner.Commit();
  EXPECT_EQ(device.RasterizerState()->CullMode(), kCullFront);  // only what it names changes
  EXPECT_EQ(device.RasterizerState()->FillMode(), kFillWireFrame);
  EXPECT_FALSE(device.DepthStencilState()->DepthEnable());

  outer.Restore();  // all at once, also the other's
  EXPECT_EQ(device.RasterizerState()->FillMode(), kFillSolid);
  EXPECT_EQ(device.RasterizerState()->CullMode(), kCullNone);
  EXPECT_TRUE(device.DepthStencilState()->DepthEnable());
  EXPECT_FALSE(device.BlendState()->BlendEnable(0));

  outer.Commit();  // the same changes again
  EXPECT_EQ(device.RasterizerState()->CullMode(), kCullFront);
  outer.Restore();
  EXPECT_EQ(device.RasterizerState()->CullMode(), kCullNone);
}

TEST(States, PushAndPop) {
  AVirtualDevice& device = *QVR::Test::device();
  // Holding the object keeps it for the comparison at the end, whatever state the device has in
  // the meantime.
  const AutoPtr<ADepthStencilState> before(device.DepthStencilState());
  device.PopDepthStencilState();                                // without a push: nothing
  for (int i = 0; i < 20; ++i) device.PushDepthStencilState();  // more than there is room for
  device.DepthStencilState(static_cast<ADepthStencilState*>(
      device.Caches()->RenderStates()->Acquire(Intern(u"ZAlways"))));
  for (int i = 0; i < 20; ++i) device.PopDepthStencilState();
  EXPECT_EQ(device.DepthStencilState()->Values(), before->Values());
}

}  // namespace
}  // namespace QVR::Devices
