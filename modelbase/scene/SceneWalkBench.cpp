// Walks a million nodes with transforms: groups of placed items, six levels deep.

#include <osg/Geode>
#include <osg/MatrixTransform>
#include <vector>

#include "modelbase/scene/TestScene.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "tools/Compare.h"

namespace {

using namespace krModelDefn;

// The tree has 14 * 8^5 = 458,752 leaves, 524,286 transforms and 65,535 groups, together 1,048,573
// nodes.
constexpr int kDepth = 6, kWidth = 8, kTopWidth = 14;  // 1.05 million nodes

scene_node* ourTree(TestScene& scene, int depth) {
  if (depth == 0) return scene->newMesh();
  scene_node_group* group = scene->newNodeGroup();
  for (int i = 0; i < (depth == kDepth ? kTopWidth : kWidth); ++i) {
    scene_node_transform* placed = scene->newNodeTransform(nullptr, ourTree(scene, depth - 1));
    transformation_matrix placement = placed->getTransform();
    // Must describe the same placement as the matrix in peerTree, or the sums at the end no longer
    // agree.
    placement.setTransform(krLinear::AffineMatrix().translate(i, 1, 0).rotateZ(0.1));
    placed->setTransform(placement);
    group->addItem(placed);
  }
  return group;
}

osg::Node* peerTree(int depth) {
  if (depth == 0) return new osg::Geode;
  auto* group = new osg::Group;
  for (int i = 0; i < (depth == kDepth ? kTopWidth : kWidth); ++i) {
    // This library multiplies row vectors from the left, so the item is turned first and then
    // shifted.
    auto* placed = new osg::MatrixTransform(osg::Matrix::rotate(0.1, osg::Z_AXIS) *
                                            osg::Matrix::translate(i, 1, 0));
    placed->addChild(peerTree(depth - 1));
    group->addChild(placed);
  }
  return group;
}

struct OurWalk : scene_graph_traversal {
  explicit OurWalk(const scene_graph* graph) : scene_graph_traversal(graph) {
    enableTransform(true);
  }
  // Row 3 of the matrix holds the translation and column 0 its x. Adding it up forces the
  // accumulated transform to be worked out for each mesh.
  void visitMesh(scene_mesh*) override { sum += getTransform().getMatrix()(3, 0); }
  double sum = 0;
};

struct PeerWalk : osg::NodeVisitor {
  PeerWalk() : NodeVisitor(TRAVERSE_ALL_CHILDREN) {}
  void apply(osg::MatrixTransform& node) override {
    // The node's own matrix stands left of its parents', again for row vectors. Taking it off
    // after the children lets the next sibling start from the parent's matrix.
    stack.push_back(node.getMatrix() * stack.back());
    traverse(node);
    stack.pop_back();
  }
  void apply(osg::Geode&) override { sum += stack.back()(3, 0); }
  // The identity at the bottom gives back() a value before any transform is met.
  std::vector<osg::Matrix> stack{osg::Matrix()};
  double sum = 0;
};

}  // namespace

int main() {
  TestScene scene;
  scene.setRoot(ourTree(scene, kDepth));
  const osg::ref_ptr<osg::Node> peerRoot = peerTree(kDepth);
  OurWalk ours(scene.graph());
  PeerWalk peer;
  bench::compare(
      "walk a million scene nodes", 1.0, [&] { ours.traverse(); }, [&] { peerRoot->accept(peer); });
  // The sums grow with each walk, so their ratio is 1 only after equally many walks on both sides.
  const bool agree = std::abs(ours.sum / peer.sum - 1) < 1e-9;
  if (!agree) std::printf("The walks disagree: %g and %g\n", ours.sum, peer.sum);
  return agree ? 0 : 1;
}
