#include <gtest/gtest.h>

#include "drawbridge/mirror/RenderLists.h"
#include "drawbridge/nodes/ChangePackets.h"

namespace krDrawBridge {
namespace {

TEST(ChangePackets, MergedLevelChangesGiveWhatTheyWouldOneByOne) {
  const AutoPtr<LodNode> node = new LodNode;
  StandardObjectManager manager(new SimpleRenderList);
  const kr::Reference<SharedGeomList> lists[] = {new SharedGeomList, new SharedGeomList,
                                                 new SharedGeomList};
  const auto post = [&](auto fill) {
    auto* packet = queryAs<LodNodeChangePacket>(node->NewChangePacket());
    fill(*packet);
    manager.ChangeNode(packet);
  };
  post([&](auto& packet) { packet.queueDetail(1, lists[1]); });
  post([&](auto& packet) { packet.setSize(3); });
  for (const int level : {0, 2, -1, 3})
    post([&](auto& packet) { packet.queueDetail(level, lists[level == 2 ? 2 : 0]); });
  manager.SyncChanges();

  ASSERT_EQ(node->DetailCount(), 3);
  EXPECT_FALSE(node->IsLoaded(1));
  for (const auto& [asked, given] : {std::pair{-4, 0}, {1, 0}, {2, 2}, {9, 2}})
    EXPECT_EQ(node->GetClosestDetail(asked), lists[given]) << asked;
}

}  // namespace
}  // namespace krDrawBridge
