#include <semaphore>
#include <thread>

#include "scene/TestScene.h"
#include "scene/geometry/LineGeometry.h"
#include "support/paging/GeometryDataManager.h"

namespace krScene::test {
namespace {

using krSupport::GeometryData;
using krSupport::GeometryDataManager;

struct TriangleLoader : krSupport::GeometryDataLoader {
  bool loadGeometry(Ref<GeometryData> data) override { return addTriangle(*data, 3), true; }
  bool loadSpline(Ref<krSupport::SurfaceData>) override { return false; }
};

class NodePaging : public testing::Test {
 protected:
  NodePaging() { manager.addGeometryDataLoader(new TriangleLoader); }
  ~NodePaging() override {
    GeometryDataManager::destruct();
    Node::setPagedDataCallback(nullptr);
    Node::announcePagedData();
  }

  GeometryDataManager& manager = GeometryDataManager::instance();
};

TEST_F(NodePaging, NodesLearnOfALoadOnlyOnTheirOwnThread) {
  const auto mesh = make<MeshGeometry>();
  const auto root = groupOf({mesh, makeMesh(1)});
  EXPECT_EQ(root->updateBoundingBox(true).max.x, 1);
  clean(*root);
  std::binary_semaphore woken(0);
  Node::setPagedDataCallback([&] { woken.release(); });
  manager.requestLoad(mesh->getGeometryData(), nullptr, false);
  woken.acquire();
  manager.stop();
  EXPECT_FALSE(root->isDirty());
  Node::announcePagedData();
  EXPECT_TRUE(root->isDirty(Node::kDirtyStructure));
  EXPECT_EQ(root->updateBoundingBox(true).max.x, 3);
}

// For the thread sanitizer above all.
TEST_F(NodePaging, TheGraphIsEditedWhileDataComesAndGoes) {
  const auto root = groupOf({});
  const Ref<GeometryData> shared[] = {new GeometryData, new GeometryData, new GeometryData};
  const auto ownThread = std::this_thread::get_id();
  OnDirty listener([&](Node*) { EXPECT_EQ(std::this_thread::get_id(), ownThread); });
  listener.monitorDirty(*root);
  for (int step = 0; step < 3000; ++step) {
    const Ref<MeshGeometry> mesh = step % 2 ? new MeshGeometry : new LineGeometry;
    mesh->setGeometryData(shared[step % 3]);
    root->insertChild(mesh);
    if (root->childCount() > 5) root->removeChild(root->getChild(0));
    manager.requestLoad(shared[step % 3], nullptr, step % 50 == 0);
    manager.requestUnload(shared[(step + 1) % 3], nullptr, false);
    EXPECT_FALSE(mesh->isDegenerate());
    Node::announcePagedData();
    root->updateBoundingBox(true);
    clean(*root);
  }
}

}  // namespace
}  // namespace krScene::test
