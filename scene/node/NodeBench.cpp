// A million placed nodes, a hundred below each group, against OpenSceneGraph.
#include <malloc.h>

#include <osg/MatrixTransform>
#include <osg/NodeVisitor>
#include <random>
#include <thread>
#include <vector>

#include "scene/node/Group.h"
#include "scene/node/NodeVisitor.h"
#include "support/parameters/ValueParameterGroup.h"
#include "tools/Compare.h"

namespace {

using krScene::Group;
using krScene::Node;

constexpr int kFanOut = 100;
constexpr int kDepth = 3;

krLinear::AffineMatrix shift(double x) { return krLinear::AffineMatrix().translate(x, 0, 0); }

// A unit cube, without the memory for a mesh.
class Leaf : public Node {
  krSupport::BoundingBox calculateBoundingBox(bool) const override {
    krLinear::AffineMatrix world;
    getWorldTransform(world, true);
    return krSupport::BoundingBox({0, 0, 0}, {1, 1, 1}) * world;
  }
};

class PeerLeaf : public osg::MatrixTransform {
  osg::BoundingSphere computeBound() const override { return {getMatrix().getTrans(), 1}; }
};

// From the root down, which is the dearer way for us: every insertion marks all ancestors.
void fill(Group& group, int depth, std::vector<Node*>& leaves) {
  for (int i = 1; i <= kFanOut; ++i) {
    const kr::Reference<Node> child = depth > 1 ? static_cast<Node*>(new Group) : new Leaf;
    child->setMatrix(shift(i));
    group.insertChild(child);
    if (depth > 1)
      fill(static_cast<Group&>(*child), depth - 1, leaves);
    else
      leaves.push_back(child.get());
  }
}

void fill(osg::Group& group, int depth, std::vector<osg::MatrixTransform*>& leaves) {
  for (int i = 1; i <= kFanOut; ++i) {
    osg::MatrixTransform* child = depth > 1 ? new osg::MatrixTransform : new PeerLeaf;
    child->setMatrix(osg::Matrix::translate(i, 0, 0));
    group.addChild(child);
    if (depth > 1)
      fill(*child, depth - 1, leaves);
    else
      leaves.push_back(child);
  }
}

template <class Root, class Holder, class LeafType>
struct Tree {
  Tree() {
    const double before = mallinfo2().uordblks;
    fill(*root, kDepth, leaves);
    bytesPerNode = (mallinfo2().uordblks - before) / leaves.size();
  }

  Holder root = new Root;
  std::vector<LeafType*> leaves;
  double bytesPerNode;
};
using Ours = Tree<Group, kr::Reference<Group>, Node>;
using Peer = Tree<osg::Group, osg::ref_ptr<osg::Group>, osg::MatrixTransform>;

struct Counter : krScene::NodeVisitor {
  void apply(Node& node) override { ++count, node.traverse(*this); }
  int count = 0;
};

struct PeerCounter : osg::NodeVisitor {
  PeerCounter() : NodeVisitor(TRAVERSE_ALL_CHILDREN) {}
  void apply(osg::Node& node) override { ++count, traverse(node); }
  int count = 0;
};

template <class Leaves, class Work>
auto onRandomLeaves(const Leaves& leaves, int count, Work work) {
  return [&leaves, count, work, random = std::mt19937(1)]() mutable {
    for (int i = 0; i < count; ++i) work(*leaves[random() % leaves.size()], random() % 1000);
  };
}

void compareUse(Ours& ours, Peer& peer) {
  bench::compare(
      "visit all", 1,
      [&] {
        Counter counter;
        ours.root->accept(counter);
      },
      [&] {
        PeerCounter counter;
        peer.root->accept(counter);
      });

  const auto move = [&](Node& leaf, double x) {
    leaf.setMatrix(shift(x));
    bench::keep(ours.root->updateBoundingBox(true));
  };
  const auto peerMove = [&](osg::MatrixTransform& leaf, double x) {
    leaf.setMatrix(osg::Matrix::translate(x, 0, 0));
    bench::keep(peer.root->getBound());
  };
  bench::compare("move a leaf, read the root's box, 10,000 x", 1,
                 onRandomLeaves(ours.leaves, 10'000, move),
                 onRandomLeaves(peer.leaves, 10'000, peerMove));

  const auto worldMatrices = [&] {
    krLinear::AffineMatrix world;
    for (const Node* leaf : ours.leaves) leaf->getWorldTransform(world, true), bench::keep(world);
  };
  const auto peerWorldMatrices = [&] {
    for (const osg::Node* leaf : peer.leaves) bench::keep(leaf->getWorldMatrices());
  };
  bench::compare("world matrix of every leaf", 0.2, worldMatrices, peerWorldMatrices, 3);
}

// Gives each of `count` nodes the material, and deletes them again.
void shareMaterial(int count) {
  const kr::Reference material = new krSupport::ValueParameterGroup(u"", u"", u"material");
  std::vector<kr::Reference<Node>> nodes(count);
  for (auto& node : nodes) (node = new Node)->setMaterial(material);
}

}  // namespace

int main() {
  std::thread([] {}).join();      // counts are atomic only in a process that has had threads
  mallopt(M_TRIM_THRESHOLD, -1);  // else the time goes into getting fresh pages, again and again

  // Linear time, with room for the caches; searching a list would take ten times as long.
  bench::compare(
      "one material on 100,000 nodes / 10 x 10,000", 3, [] { shareMaterial(100'000); },
      [] {
        for (int i = 0; i < 10; ++i) shareMaterial(10'000);
      });

  Ours ours;
  Peer peer;
  std::printf("memory of a node: %.0f bytes, peer %.0f bytes, ratio %.2f, at most 1\n",
              ours.bytesPerNode, peer.bytesPerNode, ours.bytesPerNode / peer.bytesPerNode);
  compareUse(ours, peer);

  // Last, because it leaves the heap in pieces.
  bench::compare(
      "build and delete", 1, [] { Ours(); }, [] { Peer(); }, 3);
}
