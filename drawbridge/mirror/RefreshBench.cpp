// Following the edits of 100,000 leaves below 100 x 100 groups, and merging 10,000 meshes, against
// OpenSceneGraph. The peer has no mirror to keep: it only renews its matrices and bounds.
#include <osg/Geometry>
#include <osg/MatrixTransform>
#include <osgUtil/Optimizer>
#include <span>
#include <vector>

#include "drawbridge/mirror/TestMirror.h"
#include "qvr/WorldWalk.h"
#include "tools/Compare.h"

namespace {

using namespace krDrawBridge;
using namespace krDrawBridge::test;
using krScene::Group;
using krScene::Node;

constexpr int kFanOuts[] = {100, 100, 10};

// Seven by seven cells: 98 triangles.
struct Grid {
  Grid() {
    for (int i = 0; i < 64; ++i) points.insert(points.end(), {i % 8 / 8.0, i / 8 / 8.0, 0});
    for (int i = 0; i < 56; ++i)
      if (i % 8 != 7) corners.insert(corners.end(), {i, i + 1, i + 9, i, i + 9, i + 8});
  }

  Ref<krSupport::GeometryData> ours() const {
    const Ref<krSupport::GeometryData> data = new krSupport::GeometryData;
    data->createMesh(points.data(), 64);
    data->compactMeshes().back()->copyTriangles(98, corners.data());
    data->setLoadState(krSupport::GeometryData::kLoaded);
    return data;
  }

  osg::Geometry* peer() const {
    auto* vertices = new osg::Vec3Array;
    for (int i = 0; i < 64; ++i)
      vertices->push_back(osg::Vec3(points[3 * i], points[3 * i + 1], 0));
    auto* normals = new osg::Vec3Array(64);
    std::fill(normals->begin(), normals->end(), osg::Vec3(0, 0, 1));
    auto* geometry = new osg::Geometry;
    geometry->setVertexArray(vertices);
    geometry->setNormalArray(normals, osg::Array::BIND_PER_VERTEX);
    geometry->addPrimitiveSet(
        new osg::DrawElementsUInt(GL_TRIANGLES, corners.begin(), corners.end()));
    return geometry;
  }

  std::vector<double> points;
  std::vector<int> corners;
};

Ref<Node> ourTree(std::span<const int> fanOuts, const Ref<krSupport::GeometryData>& data) {
  if (fanOuts.empty()) {
    const Ref<krScene::MeshGeometry> mesh = new krScene::MeshGeometry;
    mesh->setGeometryData(data);
    return mesh;
  }
  const Ref<Group> group = new Group;
  for (int i = 0; i < fanOuts[0]; ++i) {
    const Ref<Node> child = ourTree(fanOuts.subspan(1), data);
    child->setMatrix(fanOuts.size() % 2 ? shift(i) : shift(0, i));
    group->insertChild(child);
  }
  return group;
}

template <class MakeLeaf>
osg::MatrixTransform* peerTree(std::span<const int> fanOuts, const MakeLeaf& makeLeaf) {
  auto* group = new osg::MatrixTransform;
  if (fanOuts.empty()) group->addChild(makeLeaf());
  for (int i = 0; !fanOuts.empty() && i < fanOuts[0]; ++i) {
    osg::MatrixTransform* child = peerTree(fanOuts.subspan(1), makeLeaf);
    child->setMatrix(fanOuts.size() % 2 ? osg::Matrix::translate(i, 0, 0)
                                        : osg::Matrix::translate(0, i, 0));
    group->addChild(child);
  }
  return group;
}

// The world matrix and the world box of every leaf.
struct WorldBoxes : osg::NodeVisitor {
  WorldBoxes() : NodeVisitor(TRAVERSE_ALL_CHILDREN) {}
  void apply(osg::MatrixTransform& node) override {
    const osg::Matrix above = std::exchange(world, node.getMatrix() * world);
    traverse(node);
    world = above;
  }
  void apply(osg::Drawable& leaf) override {
    osg::BoundingBox box;
    for (int i = 0; i < 8; ++i) box.expandBy(leaf.getBoundingBox().corner(i) * world);
    all.expandBy(box);
  }
  osg::Matrix world;
  osg::BoundingBox all;
};

void show(const Ref<Node>& root) {
  root->setMaterial(paint(u"1 0 0 1"));
  Refresh::instance().setScene(root);
  for (int i = 0; i < 2; ++i) {
    Refresh::instance().getWorldManager().updateConsolidation();
    Refresh::instance().update();
  }
}

template <class Work>
double milliseconds(Work work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start)
      .count();
}

// For what can be done only once to a scene: each side returns the time that counts.
template <class Ours, class Peer>
void compareOnce(const char* name, double atMost, Ours ours, Peer peer) {
  double best = 1e300, bestPeer = 1e300;
  for (int i = 0; i < 3; ++i) {
    best = std::min(best, ours());
    bestPeer = std::min(bestPeer, peer());
  }
  std::printf("%-44s %10.3f ms  peer %10.3f ms  ratio %5.2f  at most %4.2f  %s\n", name, best,
              bestPeer, best / bestPeer, atMost, best / bestPeer <= atMost ? "ok" : "MISSED");
}

void followEdits(const Grid& grid) {
  Refresh& refresh = Refresh::instance();
  const Ref<Node> root = ourTree(kFanOuts, grid.ours());
  const osg::ref_ptr<osg::Geometry> shared = grid.peer();
  const osg::ref_ptr<osg::MatrixTransform> peerRoot = peerTree(kFanOuts, [&] { return shared; });
  std::printf("first update: %.0f ms\n", milliseconds([&] { show(root); }));
  std::printf("nothing changed: %.2f us, at most 20\n", milliseconds([&] {
                for (int i = 0; i < 1000; ++i) refresh.update();
              }));

  double x = 0;
  bench::compare(
      "one leaf moved, 1000 times", 10,
      [&] {
        for (int i = 0; i < 1000; ++i) {
          root->getChild(i % 100)->getChild(i / 10)->getChild(3)->setMatrix(shift(++x));
          refresh.update();
        }
      },
      [&] {
        for (int i = 0; i < 1000; ++i) {
          osg::Group* group = peerRoot->getChild(i % 100)->asGroup()->getChild(i / 10)->asGroup();
          group->getChild(3)->asTransform()->asMatrixTransform()->setMatrix(
              osg::Matrix::translate(++x, 0, 0));
          bench::keep(peerRoot->getBound());
        }
      });
  // The peer only finds the boxes. Ours also hands all 100,000 leaves' new places to the renderer,
  // which the peer does while it draws.
  bench::compare(
      "root moved", 8,
      [&] {
        root->setMatrix(shift(++x));
        refresh.update();
      },
      [&] {
        peerRoot->setMatrix(osg::Matrix::translate(++x, 0, 0));
        WorldBoxes boxes;
        peerRoot->accept(boxes);
        bench::keep(boxes.all);
      });
}

void deleteAll(const Grid& grid) {
  compareOnce(
      "all leaves deleted", 1,
      [&] {
        const Ref<Group> root = groupOf({ourTree(kFanOuts, grid.ours())});
        show(root);
        return milliseconds([&] {
          root->removeAllChildren();
          Refresh::instance().update();
        });
      },
      [&] {
        osg::ref_ptr<osg::Node> root = peerTree(kFanOuts, [&] { return grid.peer(); });
        return milliseconds([&] { root = nullptr; });
      });
}

void merge(const Grid& grid) {
  const std::span<const int> fanOuts(kFanOuts, 2);
  compareOnce(
      "10,000 meshes merged", 2,
      [&] {
        WorldManager& worlds = Refresh::instance().getWorldManager();
        worlds.setUseConsolidation(false);
        show(ourTree(fanOuts, grid.ours()));
        worlds.setUseConsolidation(true);
        return milliseconds([&] {
          worlds.updateConsolidation();
          Refresh::instance().update();
          int merged = 0;
          krQVR::forEachNode(worlds.getWorld(kDefaultWorld, 0),
                             [&](ARenderNode& node) { merged += bool(node.Flags() & kNodeMerged); },
                             {.filter = kDrawingOrder});
          KR_CHECK(merged == 10000);
        });
      },
      [&] {
        const osg::ref_ptr<osg::Group> root = new osg::Group;
        for (int i = 0; i < 10000; ++i) root->addChild(grid.peer());
        osgUtil::Optimizer::MergeGeometryVisitor merger;
        merger.setTargetMaximumNumberOfVertices(65535);
        return milliseconds([&] { root->accept(merger); });
      });
}

}  // namespace

int main() {
  Toolkit::Initialize();
  {
    const AutoPtr<ADrawContext> context =
        new ADrawContext(Sys::CreateVirtualDevice({.mDeviceName = Intern(u"VirtualDeviceGL")}));
    bindRefresh(*context);
    const Grid grid;
    followEdits(grid);
    deleteAll(grid);
    merge(grid);
    Refresh::destruct();
  }
  Toolkit::Shutdown();
}
