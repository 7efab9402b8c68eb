/*
 * Tests how groups insert, remove, mark, measure and hand on their collapse root, first in small
 * graphs with known results and then in random ones. RandomEdits changes a graph step by step,
 * also from within dirty signals, and after each step compares what the nodes have cached with
 * values worked out slowly from child lists and local matrices. Its list of living nodes is kept
 * up by deletion signals and serves both to pick nodes and to find pointers to dead ones. Seeds
 * make the random choices repeatable.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <random>
#include <set>

#include "scene/TestScene.h"
#include "scene/light/Light.h"
#include "scene/lod/LodCollapse.h"
#include "scene/lod/TestLevels.h"
#include "scene/visitors/DuplicateVisitor.h"

namespace krScene::test {
namespace {

using krLinear::AffineMatrix;
using krSupport::BoundingBox;
using testing::ElementsAre;

TEST(Group, InsertsWhereAskedAndRefusesRings) {
  const auto a = make(), b = make(), c = make();
  const auto group = groupOf({a}), root = groupOf({group});
  EXPECT_EQ(group->insertChildAtIndex(b, 0), 0);
  // The list is now b, a and index 7 lies outside it, so c goes to the end, at 2. The next
  // insertion makes it b, a, c, a.
  EXPECT_EQ(group->insertChildAtIndex(c, 7), 2);
  EXPECT_EQ(group->insertChild(a), 3);
  // Unmarked first, so that isDirty below shows that refused edits leave no trace.
  clean(*root);
  for (const Ref<Node>& refused : {Ref<Node>(), Ref<Node>(group), Ref<Node>(root)})
    EXPECT_EQ(group->insertChild(refused), -1);
  // Being somewhere below the root isn't enough: a is a child of the inner group, not of the root.
  EXPECT_EQ(root->removeChild(a), -1);
  EXPECT_FALSE(root->isDirty());

  EXPECT_EQ(group->removeChild(a), 1);
  EXPECT_THAT(group->getChildren(), ElementsAre(b, c, a));
  // Only the first of its two entries is gone, so the link to the group has to stay.
  EXPECT_TRUE(a->hasParent(group));
  EXPECT_THAT(flagsOf(*group), ElementsAre(Node::kDirtyChildren));
  EXPECT_THAT(flagsOf(*root), ElementsAre(Node::kDirtyStructure));
  EXPECT_EQ(group->removeAllChildren(), 3);
  EXPECT_FALSE(a->hasParents());
}

TEST(Group, AMoveMarksTheWholeSubgraph) {
  const auto leaf = make();
  const auto inner = groupOf({leaf}), root = groupOf({inner});
  clean(*root);
  root->setMatrix(shift(1));
  EXPECT_THAT(flagsOf(*inner), ElementsAre(Node::kDirtyMatrix));
  EXPECT_THAT(flagsOf(*leaf), ElementsAre(Node::kDirtyMatrix));
}

TEST(Group, ChildrenWithoutExtentLeaveTheBoxAlone) {
  const auto mesh = makeMesh();
  const auto root = groupOf({make<Light>(), groupOf({groupOf({})}), mesh});
  root->setMatrix(shift(10));
  mesh->setIsVisible(false);
  // If the light or the nested empty groups counted, the box would reach back to x = 0. The hidden
  // mesh does count.
  EXPECT_EQ(root->updateBoundingBox(true), BoundingBox({10, 0, 0}, {11, 1, 1}));
  mesh->setIsDeleted(true);
  EXPECT_EQ(root->updateBoundingBox(true), BoundingBox({}, {}));
}

TEST(Group, TheCollapseRootIsTheOutermostThatStillLives) {
  const auto leaf = make();
  const auto group = groupOf({}), inner = groupOf({});
  auto outer = groupOf({});
  group->setCollapseRoot(inner.get());
  // The subgraph comes in after the root was set, so the insertion has to hand it down to the
  // leaf.
  group->insertChild(groupOf({leaf}));
  inner->setCollapseRoot(outer.get());
  // Looking for the outermost root has to come to an end in spite of this.
  outer->setCollapseRoot(inner.get());  // a ring
  EXPECT_EQ(leaf->getCollapseRoot(), outer.get());
  // No group holds it as a child, so this destroys it, and the leaf must fall back on the next
  // root inwards.
  outer.reset();
  EXPECT_EQ(leaf->getCollapseRoot(), inner.get());
  group->removeAllChildren();
  EXPECT_EQ(leaf->getCollapseRoot(), nullptr);
}

// Edits a graph at random, also from inside its signal handlers, and compares all that the nodes
// keep up to date with what follows from the child lists and local matrices alone.
class RandomEdits {
 public:
  explicit RandomEdits(int seed) : m_random(seed) { adopt(m_root); }
  // The members that hold nodes are destroyed after this body; with the monitoring still on, their
  // end would start new edits in a graph that is going away.
  ~RandomEdits() {
    m_onDirty.clearMonitoredDirty();
    m_onDeleted.clearMonitoredDeletions();
  }

  void edit() {
    // Held by reference, since the edit or a handler may take the node out of its last parent.
    const Ref<Node> node = anyNode();
    // Null whenever the second pick isn't a group, in which case several of the edits below do
    // nothing.
    const Ref<Group> group = dynamic_cast<Group*>(anyNode().get());
    switch (pick(16)) {
      case 0:
      case 1:
      case 2:
      case 3:
        return insert(group ? group : m_root, newNode());
      case 4:  // shares it, or would close a ring
        return insert(group, node);
      case 5:
        return takeOut(node);
      case 6:
        takeOut(node);
        // The reference above bridges the gap between the two places. Without a group the node
        // just stays out.
        return insert(group, node);
      case 7:
        return node->setMatrix(shift(pick(9), pick(9)).rotateZ(pick(6)));
      case 8:
        return node->setNamedMatrix(u"n", shift(0, 0, pick(3)));
      case 9: {
        const int properties[] = {Node::kVisible, Node::kDeleted, Node::kCollapsed};
        // Switched on one time in three and off otherwise, whatever it was before.
        node->setProperty(properties[pick(3)], pick(3) == 0);
        return;
      }
      case 10:
        return insert(group, duplicate(node));
      case 11:
        return node->setCollapseRoot(group.get());
      case 12:
        if (auto* mesh = dynamic_cast<MeshGeometry*>(node.get()))
          mesh->setState(MeshGeometry::State(pick(3)));
        return;
      case 13:
        // Rare, and never for the root, as it can cost the graph many nodes at once.
        if (group && group != m_root && pick(3) == 0) group->removeAllChildren();
        m_kept = node;  // outlives its parents now and then
        return;
      case 14:
      case 15:
        return toggleCollapse(dynamic_cast<LodCollapse*>(node.get()));
    }
  }

  void check() {
    for (Node* node : m_alive) {
      checkLinks(*node);
      if (node->hasUniqueId()) {  // a merged mesh loses its own to the next collapse
        EXPECT_EQ(Node::getNodeById(node->getUniqueId()), node);
      }
      // Each node's world matrix must equal its own local matrix times all that comes from above,
      // up to rounding.
      EXPECT_TRUE(krLinear::equivalent(worldOf(*node), localOf(node) * above(*node), 1e-9));
      // Restricted to lights whose line of first parents leads to the root.
      if (auto* light = dynamic_cast<Light*>(node); light && topOf(*node) == m_root) {
        EXPECT_LT(distance(light->getLightPosition(), krLinear::Point() * worldOf(*node)), 1e-9);
        EXPECT_EQ(light->isWorking(), light->getIsVisible() && !light->getIsDeleted() &&
                                          node->getParent(0)->isWorldVisible());
      }
      if (pick(3)) continue;  // so that boxes of all ages are about
      BoundingBox known;
      node->getBoundingBox(known);
      const BoundingBox box = node->updateBoundingBox(true), expected = slowBox(*node);
      // What the node had cached before the update must be either unknown or still right; a box
      // that is out of date but wasn't marked shows up here.
      EXPECT_TRUE(known.isUnbounded() || known == box || node->hasProperty(Node::kCollapsed));
      EXPECT_LT(distance(box.min, expected.min) + distance(box.max, expected.max), 1e-9);
    }
    // Marks left over from this step could hide that the next edit forgets to set them.
    clean(*m_root);
  }

 private:
  int pick(int count) { return m_random() % count; }
  // The list can't be empty, since the root is adopted first and stays alive as long as the
  // editor.
  Ref<Node> anyNode() { return m_alive[pick(m_alive.size())]; }

  Ref<Node> adopt(Ref<Node> node) {
    if (!node->hasUniqueId()) node->setId(Node::generateUniqueId(u"node"));
    // A node that is monitored already is in the list, so shared nodes are entered once and the
    // walk stops there.
    if (!m_onDeleted.monitorDeletion(*node)) return node;
    m_alive.push_back(node.get());
    m_onDirty.monitorDirty(*node);
    for (const Ref<Node>& child : node->getChildren()) adopt(child);
    return node;
  }

  Ref<Node> newNode() {
    // One of each is built and all but the chosen one end right away; as they aren't adopted, no
    // handler hears of it. Plain groups stand in the list twice and so come up twice as often.
    const Ref<Node> kinds[] = {new Group, new Group,   new LodGroup, new LodCollapse,
                               new Light, makeMesh(1), makeMesh(2)};
    return adopt(kinds[pick(std::size(kinds))]);
  }

  Ref<Node> duplicate(const Ref<Node>& node) {
    // A duplicate takes its subgraph along, so without a limit the graph could grow ever faster.
    // The null ends up at insertChildAtIndex, which has to refuse it.
    if (m_alive.size() > 60) return nullptr;
    DuplicateVisitor visitor(0x7FF);
    node->accept(visitor);
    return adopt(visitor.getDuplicate(node));
  }

  void toggleCollapse(const Ref<LodCollapse>& node) {
    // If there was a collapse to undo, that is the whole edit; otherwise two groups of one or two
    // levels are added and collapsed.
    if (!node || node->resetCollapseState()) return;
    for (int i = 0; i < 2; ++i) node->insertChild(adopt(makeLevels(1 + pick(2))));
    node->setProperty(Node::kOriginal, true, true);
    node->collapse();
    // Adopts what the collapse has built. The loop runs over a list of its own, which a handler's
    // edit can't disturb.
    for (const Ref<Node>& level : LodCollapse::Nodes(node->getChildren())) adopt(level);
  }

  void insert(const Ref<Group>& group, const Ref<Node>& node) {
    // The root is never inserted, so it stays the top of its graph. An index beyond the end also
    // occurs, for short lists.
    if (group && node != m_root) group->insertChildAtIndex(node, pick(4));
  }

  void takeOut(const Ref<Node>& node) {
    if (node->hasParents()) node->getParent(pick(node->parentCount()))->removeChild(node);
  }

  void onDirty(Node* node) {
    EXPECT_TRUE(std::ranges::count(m_alive, node));
    // One signal in 25 leads to an edit. The flag is only set then, and it makes the signals sent
    // during that edit return here, so edits nest one deep.
    if (pick(25) || std::exchange(m_inHandler, true)) return;
    if (pick(2))
      takeOut(node);
    else
      edit();
    m_inHandler = false;
  }

  void checkLinks(Node& node) {
    // Each holder is entered once even if the node stands in its list twice, so a parent recorded
    // twice fails the comparison.
    std::multiset<Node*> holders;
    for (Node* other : m_alive)
      if (other->hasChild(&node)) holders.insert(other);
    const auto parents = node.getParents();
    EXPECT_EQ(std::multiset<Node*>(parents.begin(), parents.end()), holders);
    // Both are plain pointers that own nothing; one that isn't in the list of living nodes would
    // point to a dead one.
    for (Node* named : {node.getLastDirtySource(true), static_cast<Node*>(node.getCollapseRoot())})
      EXPECT_TRUE(!named || std::ranges::count(m_alive, named));
  }

  static const Node* topOf(const Node& node) {
    return node.hasParents() ? topOf(*node.getParent(0)) : &node;
  }

  static AffineMatrix localOf(const Node* node) {
    AffineMatrix local;
    node->getMatrix(local);
    return local;
  }

  static AffineMatrix above(const Node& node) {
    AffineMatrix locals, named;
    // Follows the first parents. For a node in p in r it yields local(p) * local(r) * named(r) *
    // named(p) * named(node); the node's own local matrix is left to the caller.
    for (const Node* at = &node; at; at = at->getParent(0).get()) {
      if (at != &node) locals = locals * localOf(at);
      if (AffineMatrix matrix; at->getNamedMatrix(u"n", matrix)) named = matrix * named;
    }
    return locals * named;
  }

  // Unbounded for what has no extent; a plain group then answers with the origin.
  static BoundingBox extentOf(const Node& node) {
    BoundingBox box;
    if (auto* mesh = dynamic_cast<const MeshGeometry*>(&node)) {
      mesh->getGeometryData()->getBoundingBox(box);
      // A mesh has no local matrix in this product: its geometry is moved only by what comes from
      // above.
      return box *= above(node);
    }
    for (const Ref<Node>& child : node.getChildren()) {
      const auto* level = dynamic_cast<const MeshGeometry*>(child.get());
      if (!dynamic_cast<const LodGroup*>(&node)) {
        if (!child->getIsDeleted() && !child->hasProperty(Node::kCollapsed))
          box.unite(extentOf(*child));
      } else if (level && level->getState() == MeshGeometry::kCompiled) {
        // Assigned, not united: in a LodGroup the last compiled level alone decides, so with sizes
        // 1 and 2 compiled the box is that of 2.
        box = extentOf(*level);
      }
    }
    return box;
  }

  static BoundingBox slowBox(const Node& node) {
    const bool collapsedLight =
        dynamic_cast<const Light*>(&node) && node.hasProperty(Node::kCollapsed);
    const BoundingBox box = extentOf(node);
    // Turns "no extent" into the answer that the nodes give: the origin for groups and collapsed
    // lights, unbounded for other leaves.
    return box.isUnbounded() && (!node.isLeafNode() || collapsedLight) ? BoundingBox({}, {}) : box;
  }

  std::mt19937 m_random;
  // Plain pointers, so that the list keeps no node alive; m_onDeleted strikes out those that end.
  std::vector<Node*> m_alive;
  bool m_inHandler = false;
  OnDirty m_onDirty{[this](Node* node) { onDirty(node); }};
  OnDeleted m_onDeleted{[this](Node* node) {
    std::erase(m_alive, node);
    m_onDirty.cancelMonitoredDirty(*node);
  }};
  const Ref<Group> m_root = new Group;
  Ref<Node> m_kept;
};

TEST(Group, RandomEditsKeepEverythingInStepAndLeakNothing) {
  // Counted before the first graph exists. Each graph is gone at the end of its round, so a
  // surplus at the end means that references were left over, for example in a ring.
  const int things = kr::Thing::getNumberOfActiveThings();
  for (int seed = 0; seed < 12; ++seed) {
    RandomEdits graph(seed);
    for (int step = 0; step < 250; ++step) {
      graph.edit();
      graph.check();
      // Stops at the first bad step, as later ones would only report its consequences; seed and
      // step are enough to find it again.
      ASSERT_FALSE(HasFailure()) << "seed " << seed << ", step " << step;
    }
  }
  EXPECT_EQ(kr::Thing::getNumberOfActiveThings(), things);
  EXPECT_FALSE(Node::getNodeById(u"node"));
}

}  // namespace
}  // namespace krScene::test
