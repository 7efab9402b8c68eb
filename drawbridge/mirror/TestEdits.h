/*
 * Drives a scene through random edits that a seed determines. Each edit() makes one change, then
 * detaches shared nodes from first parents that are outside the scene. Nodes taken out stay in
 * m_nodes, so a later edit can change them or bring them back. Groups are listed in m_groups as
 * well, which supplies the parents for insertions.
 */
#pragma once

#include <functional>
#include <random>

#include "drawbridge/mirror/TestMirror.h"

// For tests that the picture follows the scene.
namespace krDrawBridge::test {

using krLinear::AffineMatrix;
using krScene::Group;
using krScene::LodGroup;
using krScene::MeshGeometry;
using krScene::Node;

// Level i is a square whose side is i + 1 quarters.
inline Ref<LodGroup> makeLevels(int levels, double z = 0.5) {
  const Ref<LodGroup> group = new LodGroup;
  group->setProperty(Node::kOriginal, true);
  for (int i = 0; i < levels; ++i) group->insertChild(makeSquare((i + 1) / 4.0, z));
  return group;
}

// Every leaf has a depth of its own, so that the order of drawing doesn't show.
class RandomEdits {
 public:
  using Paint = std::function<krScene::Appearance::Material(const IString& rgba)>;

  // The root comes first in m_groups and is not in m_nodes, so no edit picks it as the node to
  // move or drop, and isPlacedInScene can rely on index 0.
  RandomEdits(Group& root, unsigned seed, Paint painter = paint)
      : m_random(seed), m_groups{&root}, m_paint(std::move(painter)) {}

  // A shared node has its place through its first parent, so that one has to be in the scene.
  void edit() {
    editOnce();
    // Passes repeat until one removes nothing. A node with three parents, the first two outside
    // the scene, needs two removals before its first parent is a placed one.
    for (bool again = true; std::exchange(again, false);)
      for (const Ref<Node>& node : m_nodes)
        if (node->parentCount() > 1 && !isPlacedInScene(*node))
          again = node->getParent(0)->removeChild(node) >= 0;
  }

 private:
  // Follows first parents only, up to the root; a node that hangs in the scene through a second
  // parent alone doesn't count.
  bool isPlacedInScene(const Node& node) const {
    return node.hasParents() ? isPlacedInScene(*node.getParent(0)) : m_groups[0].get() == &node;
  }

  void editOnce() {
    // A copy, not a reference: newNode() may add to m_groups and move its elements.
    const Ref<Group> group = pick(m_groups);
    // One edit in four adds a node, and so does the first, when there is nothing to change yet.
    if (m_nodes.empty() || below(4) == 0) return void(group->insertChild(newNode()));
    const Ref<Node> node = pick(m_nodes);
    switch (below(13)) {
      case 0:
        return node->setMatrix(somewhere());
      case 1:
        return node->setNamedMatrix(u"exploded", shift(fraction() / 4));
      case 2:
        return node->setIsVisible(below(3));
      case 3:
        return node->setIsDeleted(below(4) == 0);
      case 4:
        return node->setMaterial(below(3) ? m_paint(color()) : nullptr);
      case 5:
        return recolor(*node);
      case 6:
        return void(node->setProperty(Node::kSelected + below(3), below(2)));
      case 7:
        return node->setVisibilityMask(below(4) ? 1 : 2);
      case 8:  // moved to another group, or taken out and kept
        takeOut(node);
        if (below(3)) group->insertChild(node);
        return;
      case 9:  // shared, or brought back
        return void(group->insertChild(node));
      case 10:
        takeOut(node);
        // The local copy keeps the node alive while both lists forget it. For a node that isn't a
        // group the second erase finds nothing.
        std::erase(m_nodes, node);
        std::erase(m_groups, node);
        return;
      // Reached by 11 and 12, so reshaping is twice as likely as any other case.
      default:
        return reshape(*node);
    }
  }

  // Gives 0 to n - 1, so n must be positive. The standard fixes the numbers of mt19937, and the
  // plain remainder keeps the sequence the same with every library.
  int below(int n) { return int(m_random() % n); }
  double fraction() { return below(1000) / 1000.0; }
  // Counts down from 0.899 in steps of 0.001, which stays above zero for 899 calls.
  double newDepth() { return 0.9 - 0.001 * ++m_depths; }
  template <class T>
  T pick(const std::vector<T>& all) {
    return all[below(int(all.size()))];
  }
  IString color() { return pick<IString>({u"0 1 0 1", u"0 0 1 1", u"1 1 0 1"}); }

  AffineMatrix somewhere() {
    const double x = fraction() - 0.6, y = fraction() - 0.6, angle = fraction();
    // Turning about z and a z factor of 1 keep the depths apart. One in five is mirrored in x.
    return shift(x, y).rotateZ(angle).scale(below(5) ? 1 : -1, 1, 1);
  }

  Ref<Node> newNode() {
    Ref<Node> node;
    if (const int kind = below(3); kind == 0)
      node = m_groups.emplace_back(new Group);
    else if (kind == 1)
      node = makeSquare(0.3, newDepth());
    else
      node = makeLevels(1 + below(3), newDepth());
    node->setMatrix(somewhere());
    return m_nodes.emplace_back(node);
  }

  // Repeats because a shared node has several parents.
  static void takeOut(const Ref<Node>& node) {
    while (node->hasParents()) node->getParent(0)->removeChild(node);
  }

  void recolor(Node& node) {
    if (!node.hasMaterial()) return;
    for (const char16_t* name : {u"color", u"diffuseColor", u"material_Color"})
      if (const auto parameter = node.getBaseMaterial()->getParameterByName(name))
        parameter->setValueAsString(color());
    node.getBaseMaterial()->dirtyOwners();
  }

  void reshape(Node& node) {
    auto* mesh = dynamic_cast<MeshGeometry*>(&node);
    if (auto* levels = dynamic_cast<LodGroup*>(&node)) {
      const int what = below(4);
      if (what == 0) levels->insertChild(makeSquare(0.1 + fraction() / 2, newDepth()));
      if (what == 1) levels->removeChild(levels->getChild(below(3)));
      // Hands a level on to the code below, which gives it another square; the other choices leave
      // mesh as it was.
      if (what == 2) mesh = dynamic_cast<MeshGeometry*>(levels->getChild(below(3)).get());
      if (what == 3) {
        levels->setPatchesOneDeleted(0, below(2));
        levels->setDirty(Node::kDirtySomething);
      }
    }
    if (!mesh) return;
    // Adds to the squares already there instead of replacing them.
    addSquare(*mesh->getGeometryData(), 0.1 + fraction() / 2, newDepth());
    mesh->requestRecompile();
  }

  std::mt19937 m_random;
  std::vector<Ref<Group>> m_groups;
  Paint m_paint;
  std::vector<Ref<Node>> m_nodes;
  int m_depths = 0;
};

}  // namespace krDrawBridge::test
