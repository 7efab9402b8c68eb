#include <gtest/gtest.h>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

TEST(Scene, DrawsChangedNodes) {
  const AutoPtr<AWorld> world(new LODConsolidatedWorld);
  StandardObjectManager manager(world);
  const AutoPtr<SimpleMesh> shape(box());
  std::vector<AutoPtr<EffectInstance>> colors;
  for (int i = 0; i < 10; ++i)
    colors.emplace_back(solid(0.1f * i, 0.5f + 0.05f * (i % 5), 1 - 0.1f * i));
  std::vector<AutoPtr<GeometryNode>> nodes;
  for (int i = 0; i < 1000; ++i) {
    const vec3<float> place{float(i % 10), float(i / 10 % 10), float(i / 100)};
    nodes.emplace_back(node(shape, colors[(i + i / 10 + i / 100) % 10], place * 0.3f - vec3<float>{1.35f, 1.35f, 1.35f}, 0.2f));
    manager.AddNode(nodes.back());
  }
  // The top corner that is nearest to the eye moves out, its neighbour disappears.
  auto* moved = nodes[909]->NewChangePacket();
  static_cast<ChangePacket*>(moved)->NewMatrix(
      new SharedMatrix(ADevMatrix(mat4<float>{{0.3f, 0, 0, 0, 0, 0.3f, 0, 0, 0, 0, 0.3f, 0, 1.8f,
                                               -1.8f, 1.8f, 1}})));
  moved->Changes(kChangeMatrix);
  manager.ChangeNode(moved);
  manager.ChangeNode(new ChangePacket(nodes[908], kChangeHide));
  EXPECT_EQ(manager.ChangePacketCount(), 2);
  manager.SyncChanges();

  Canvas canvas(kFormatBGRA8, 4);
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({5, -4, 4}));
  view->Activate(*context);
  const AutoPtr<ScriptPipeRenderer> renderer(
      new ScriptPipeRenderer(u"DrawFilterAgent,RealizeBoxAgent,FrustumAgent,SwapAgent,DrawAgent"));
  renderer->Render(*context, world);
  expectPicture(*canvas.color, "boxes");
}

}  // namespace
}  // namespace QVR::Graphics
