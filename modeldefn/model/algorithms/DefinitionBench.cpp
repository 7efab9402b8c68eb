// From a scene graph to a definition and back, at two sizes and in two shapes: a tree of placed
// points, and one part with very many instances. The peer makes a deep copy of such a tree.

#include <malloc.h>

#include <osg/Geode>
#include <osg/MatrixTransform>

#include "modelbase/scene/TestScene.h"
#include "modeldefn/model/algorithms/create_model_defn_from_base.h"
#include "tools/Compare.h"

namespace {

using namespace krModelDefn;

constexpr int kWidth = 8;

// With about twice as many nodes as leaves.
scene_node* ourTree(TestScene& scene, int numLeaves) {
  if (numLeaves == 1) return scene.point();
  scene_node_group* const group = scene.group({});
  for (int i = 0; i < std::min(kWidth, numLeaves); ++i)
    group->addItem(scene.moved({1.0 + i, 0, 0}, ourTree(scene, std::max(1, numLeaves / kWidth))));
  return group;
}

scene_node* ourInstances(TestScene& scene, int count) {
  scene_node* const shared = scene.part(1, scene.point());
  scene_node_group* const group = scene.group({});
  for (int i = 0; i < count; ++i) group->addItem(scene.moved({1.0 + i, 0, 0}, shared));
  return group;
}

osg::Node* peerTree(int numLeaves) {
  if (numLeaves == 1) return new osg::Geode;
  auto* const group = new osg::Group;
  for (int i = 0; i < std::min(kWidth, numLeaves); ++i) {
    auto* const placed = new osg::MatrixTransform(osg::Matrix::translate(1 + i, 0, 0));
    placed->addChild(peerTree(std::max(1, numLeaves / kWidth)));
    group->addChild(placed);
  }
  return group;
}

}  // namespace

int main() {
  // Freed memory stays here. Else each round of whoever frees the end of the heap gets new pages
  // from the system, which can take longer than all the rest.
  mallopt(M_TRIM_THRESHOLD, -1);
  mallopt(M_MMAP_MAX, 0);

  bool ok = true;
  for (const auto make : {ourTree, ourInstances})
    for (const int numLeaves : {1 << 16, 1 << 19}) {
      TestScene scene;
      scene.setRoot(scene.part(1, make(scene, numLeaves)));
      const osg::ref_ptr<osg::Node> peerRoot = peerTree(numLeaves);
      const auto ours = [&] {
        const auto made =
            create_model_defn_from_base("bench", scene.owner.get(), scene.graph()).perform();
        ok &= made && made->sceneGraph.required(false);
      };
      const auto peer = [&] { osg::ref_ptr(peerRoot->clone(osg::CopyOp::DEEP_COPY_ALL)); };
      char name[60];
      std::snprintf(name, sizeof name, "there and back, %d %s", numLeaves,
                    make == ourTree ? "leaves" : "instances");
      bench::compare<bench::CpuClock>(name, 5, ours, peer, 3);
    }
  return ok ? 0 : 1;
}
