/*
 * Checks the network by small cases whose counts can be worked out by hand, and its history by the
 * states that are still held. Most editing cases start from two unit squares with a common edge,
 * built anew for each test and checked for soundness after it. Several cases save a state, edit,
 * and go back to it, after which the handles taken earlier serve again. The history cases build
 * their own topology and watch the tree of states, the reference counts of curves and full
 * descriptions, to show that released states let go of their data without harm to the others.
 */
#include "modeldefn/toponet/TestRandomEdits.h"
#include "modeldefn/toponet/core/AnnotationKinds.h"
#include "modeldefn/toponet/core/CloneInfo.h"

namespace krModeling::CNetTopo::test {
namespace {

using Counts = std::array<int, 5>;
// The order is vertices, edges, coedges, loops, faces. The two squares give 6, 7, 8, 2, 2, as the
// common edge counts once but has two coedges.
Counts countsOf(const Topology& t) {
  return {t.numVertices(), t.numEdges(), t.numCoedges(), t.numLoops(), t.numFaces()};
}

// 3 2 5
// 0 1 4
struct TwoSquares : testing::Test {
  // The fields are built in this order and each needs those above it: the faces need the vertices,
  // and the common edge exists once a loop has been made.
  Topology t;
  std::vector<Vertex> v =
      addVertices(t, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}, {2, 0, 0}, {2, 1, 0}});
  Face left = addLoop(t, t.allocFace(nullptr), {v[0], v[1], v[2], v[3]}).face();
  // Passes the common edge from v[2] to v[1], while the left face passes it from v[1] to v[2].
  // Tests of direction rest on this.
  Face right = addLoop(t, t.allocFace(nullptr), {v[1], v[4], v[5], v[2]}).face();
  Edge shared = commonEdge(v[1], v[2]);

  // A test must therefore leave the network sound, also when it has damaged it on purpose.
  void TearDown() override { EXPECT_TRUE(isSound(t)); }
};

TEST_F(TwoSquares, Navigation) {
  EXPECT_EQ(countsOf(t), (Counts{6, 7, 8, 2, 2}));
  EXPECT_EQ(v[1].degree(), 3);
  EXPECT_EQ(shared.numCoedges(), 2);
  EXPECT_TRUE(adjacent(right, shared).reversed());
  EXPECT_FALSE(commonEdge(v[0], v[2]));
  EXPECT_EQ(commonVertex(shared, commonEdge(v[2], v[5])), v[2]);
  kr::set<Face> faces;
  adjacentFaces(left, faces);
  EXPECT_EQ(faces, kr::set<Face>{right});
  kr::set<Edge> edges;
  adjacentEdges(left, edges), adjacentEdges(right, edges);
  // Two squares have 4 + 4 sides, and the set takes the common one once.
  EXPECT_EQ(edges.size(), 7);
}

TEST_F(TwoSquares, SplittingAnEdgeAndAFace) {
  Edge half;
  const Vertex middle = t.splitEdge(shared, half);
  // One more vertex and edge, and a coedge more in each of the two loops that use the edge: 8 + 2
  // = 10.
  EXPECT_EQ(countsOf(t), (Counts{7, 8, 10, 2, 2}));
  EXPECT_EQ(half.curve(), shared.curve());
  EXPECT_GT(half.t0(), half.t1());

  t.setFaceOrientation(left, true);
  Face piece;
  const Edge cut = t.splitFace(left, middle, v[3], piece);
  EXPECT_EQ(cut.v1(), middle);
  // The left loop had five coedges after the edge was split. The cut from the middle to v[3]
  // leaves three on this side and two on the other, and each side gains a coedge of the cut.
  EXPECT_EQ(left.firstLoop().size(), 4);  // the part with the first coedge
  EXPECT_EQ(piece.firstLoop().size(), 3);
  EXPECT_FALSE(piece.reversed());
  t.splitFace(left, adjacent(left, shared), adjacent(left, commonEdge(v[3], v[0])), piece);
  EXPECT_TRUE(piece.reversed());
}

TEST_F(TwoSquares, HolesAreJoinedOrSeparated) {
  const Edge ring = addCircle(t, {0.5, 0.5, 0}, 0.2);
  const Loop hole = t.allocLoop(left, ring, true);
  const auto before = t.createState();
  t.connectLoops(left.firstLoop(), v[1], hole, ring.v1());
  EXPECT_TRUE(isSound(t));
  EXPECT_TRUE(left.hasSingleLoop());
  // Four sides, the ring, and the joining edge, which the loop passes once each way: 4 + 1 + 2 =
  // 7.
  EXPECT_EQ(left.firstLoop().size(), 7);
  // Takes back the joining, so that the same hole can be used for the other operation.
  t.setState(before);
  const Edge rim = t.separateLoopFromFace(hole);
  EXPECT_NE(hole.face(), left);
  EXPECT_TRUE(adjacent(left, rim) && adjacent(hole.face(), rim));
}

TEST_F(TwoSquares, DetachingAndReversing) {
  const Coedge use = adjacent(right, shared);
  ASSERT_TRUE(t.detachCoedge(use));
  EXPECT_NE(use.edge().curve(), shared.curve());
  // The coedge now has an edge to itself, so there is nothing left to detach it from.
  EXPECT_FALSE(t.detachCoedge(use));
  Vertex own;
  // The first call fills in the new vertex and the second gets it handed back, so both edges end
  // at the same one. Four edges met at v[1] after the coedge was detached, which leaves two at
  // each vertex.
  for (Edge edge : {use.edge(), commonEdge(v[1], v[4])}) t.detachEdgeAtVertex(edge, v[1], own);
  EXPECT_EQ(own.degree(), 2);
  EXPECT_EQ(v[1].degree(), 2);
  t.reverseLoop(left.firstLoop());
  // The first coedge now runs from v[1] to v[0], so the next one goes on to v[3].
  EXPECT_EQ(left.firstLoop().firstCoedge().nextLoopCoedge().v2(), v[3]);

  const Edge ring = addCircle(t, {}, 5);
  t.clearPosition(ring.v1());
  Vertex moved;
  ASSERT_TRUE(t.detachEdgeAtVertex(ring, ring.v1(), moved));
  // Both ends of a ring lie at one vertex and have to move together. The new vertex also takes
  // over that the old one has no position.
  EXPECT_TRUE(ring.periodic() && ring.v1() == moved && !moved.positionValid());
}

TEST_F(TwoSquares, UnfitRequestsChangeNothing) {
  const auto before = t.createState();
  // The far end of the same edge is no place to move its near end to.
  Vertex otherEnd = v[2];
  EXPECT_FALSE(t.splitFace(left, v[0], v[0]));
  EXPECT_FALSE(t.splitFace(left, v[0], v[4]));
  EXPECT_FALSE(t.connectLoops(left.firstLoop(), v[0], left.firstLoop(), v[2]));
  EXPECT_FALSE(t.detachEdgeAtVertex(shared, v[1], otherEnd));
  EXPECT_FALSE(t.allocEdge(v[0], {}));
  EXPECT_FALSE(t.allocLoop(left, shared, false, Edge(), false));
  // The vertex and the edge are still in use, and the face already has this orientation, so none
  // of the three calls may do anything.
  t.deleteVertex(v[0]), t.deleteEdge(shared), t.setFaceOrientation(left, false);
  // Equal states mean that not even an edit without effect was recorded.
  EXPECT_EQ(t.createState(), before);
}

TEST_F(TwoSquares, TheDeleterTakesAlongWhatIsLeftWithoutPurpose) {
  const auto whole = t.createState();
  // Deleting the left face takes its three own edges and the vertices v[0] and v[3]. Deleting v[0]
  // ends the same way, as the face can't do without its corner. The common edge takes both faces
  // and so everything.
  const std::pair<std::function<void(Deleter&)>, Counts> cases[] = {
      {[&](Deleter& d) { d.deleteFace(left); }, {4, 4, 4, 1, 1}},
      {[&](Deleter& d) { d.deleteVertex(v[0]); }, {4, 4, 4, 1, 1}},
      {[&](Deleter& d) { d.deleteEdge(shared); }, {0, 0, 0, 0, 0}},
  };
  // Here `left` is the counts that should remain and hides the face of the fixture. The cases
  // captured the face before.
  for (const auto& [mark, left] : cases) {
    Deleter deleter;
    mark(deleter);
    deleter.apply(t);
    EXPECT_EQ(countsOf(t), left);
    t.setState(whole);
  }
}

TEST_F(TwoSquares, ACloneSharesNothingButIsAlike) {
  const krOS::Uuid id(7, 0, 0, 0);
  t.setAttribute(left, "layer", id), t.setAttribute(shared, "layer", id);
  Edge half;
  t.splitEdge(shared, half);
  CloneInfo info;
  const kr::Reference<Topology> copy = t.clone(&info);
  EXPECT_EQ(describe(*copy, false), describe(t, false));
  EXPECT_NE(info.clone(half).curve(), half.curve());
  // Halves of one split edge share a curve, and their clones must share the copy in the same way.
  EXPECT_EQ(info.clone(half).curve(), info.clone(shared).curve());
  const krOS::Uuid fresh = Entity(info.clone(left)).findAttribute("layer");
  EXPECT_TRUE(fresh.valid() && !(fresh == id));
  // Entities with the same id get the same fresh one, so what belonged together still does in the
  // clone.
  EXPECT_EQ(Entity(info.clone(shared)).findAttribute("layer"), fresh);
}

TEST_F(TwoSquares, AnnotationsMakeOneTreeForEachOperation) {
  const Modification seen(&t);
  Face piece;
  const Edge cut = t.splitFace(left, v[0], v[2], piece);
  t.setAttribute(cut, "color", krOS::Uuid(1, 0, 0, 0));
  // The edge made by the split is listed beneath the split, not beside it, so two operations count
  // as two.
  ASSERT_EQ(seen.getAnnotations().size(), 2);
  const auto& split = dynamic_cast<const SplitFaceAnnotation&>(*seen.getAnnotations()[0]);
  EXPECT_EQ(split.newFace(), piece);
  EXPECT_STREQ(split.getSubAnnotations()[0]->name().asChar(), "allocEdge");
  EXPECT_STREQ(seen.getAnnotations()[1]->name().asChar(), "attribute Edge color");
  EXPECT_EQ(seen.find(left), kModSplit);
  EXPECT_EQ(seen.find(piece), kModCreated);  // stronger than its new surface
  EXPECT_EQ(seen.find(right), kModNone);

  AnnotationVisitor visitor;
  visitor.setEntities({right, cut});
  split.visit(visitor);
  // Bits follow the order of the entities given: 0 is the right face, which the split left alone,
  // and 1 is the cut.
  EXPECT_TRUE(visitor[&split].testBit(1) && !visitor[&split].testBit(0));
  t.deleteFace(left);
  // The same object goes on following the topology, and deletion outweighs the earlier split.
  EXPECT_EQ(seen.find(left), kModDeleted);
}

TEST_F(TwoSquares, EachEditIsSignalledButSavedOnce) {
  struct Listener {
    void hear(Topology&, Entity, ModType type) { heard.push_back(type); }
    std::vector<ModType> heard;
  } listener;
  t.modifiedSignal.addCallback(new krRTB::MemberFunction(&listener, &Listener::hear));
  const auto before = t.createState();
  t.setPosition(v[0], {5, 0, 0}), t.setPosition(v[0], {6, 0, 0});
  EXPECT_EQ(t.getCurrentTransaction()->bulletins().size(), 2u);
  t.setState(before);
  EXPECT_EQ(v[0].position(), Point());
  EXPECT_EQ(listener.heard, std::vector(4, kModMoved));
}

TEST_F(TwoSquares, TheCheckFindsEachWrongLink) {
  // Clears the pointers of a record one at a time and puts each back before the next, so that the
  // check has a single wrong link to find. It writes to the record directly, past the methods of
  // the topology.
  const auto tryLinks = [&](auto* record) {
    forEachOwnField(*record, [&]<class T>(T& field) {
      if constexpr (std::is_pointer_v<T>) {
        const T right = field;
        field = nullptr;
        EXPECT_TRUE(findBrokenInvariant(t));
        field = right;
      }
    });
  };
  tryLinks(v[1].data()), tryLinks(shared.data()), tryLinks(shared.firstCoedge().data());
  tryLinks(left.firstLoop().data()), tryLinks(left.data());
}

TEST(TopologyHistory, KeepsOnlyWhatCanBeReached) {
  // Declared before the topology and so destroyed after it: a state may outlive the topology that
  // made it.
  kr::Reference<State> survivor;
  Topology t, other;
  const auto tree = [&] { return std::string(t.getStateDebugString().asChar()); };
  const auto step = [&] { return t.allocVertex(), t.createState(); };
  // A state is written as its tag, its children in parentheses and its tag again.
  EXPECT_EQ(tree(), "0()0");
  auto s0 = t.createState(), s1 = step();
  t.setState(s0);
  auto s2 = step();
  t.setState(s1);
  auto s3 = step();
  EXPECT_EQ(tree(), "0( 1( 3()3 )1 2()2 )0");
  // State 0 stays though nobody holds it, because two branches part there. State 1 had one child
  // and is joined with the step to it.
  s0.reset(), s1.reset();
  EXPECT_EQ(tree(), "0( 3()3 2()2 )0");
  // Neither null nor a state of another topology is taken, so the two vertices of s3 remain.
  t.setState(nullptr), t.setState(other.createState());
  EXPECT_EQ(t.numVertices(), 2);
  t.allocVertex();  // lost with the jump
  t.setState(s2);
  EXPECT_EQ(t.numVertices(), 1);
  s3.reset();
  // With one branch left, state 0 is no longer needed, and 2 becomes the root.
  EXPECT_EQ(tree(), "2()2");
  survivor = step();
  EXPECT_EQ(survivor->getTag(), 0);  // the last to be freed
}

TEST(TopologyHistory, LetsGoOfWhatPrunedStatesHeld) {
  const SplineRef curve = circle({}, 1);
  Topology t;
  auto start = t.createState();
  const Vertex v = t.allocVertex();
  t.setCurve(t.allocEdge(v, v), curve, 0, 1, false);
  auto made = t.createState();
  t.setState(start);
  // One reference is the local one, the other is kept for the way forward to `made`.
  EXPECT_EQ(curve->refs(), 2);
  made.reset();
  EXPECT_EQ(curve->refs(), 1);
}

// An old state is held while a body is changed for hours: what the states between had alone goes.
TEST(TopologyHistory, HoldsNothingOfStepsThatNobodyCanReturnTo) {
  Topology t;
  const Vertex v = t.allocVertex();
  const Edge ring = t.allocEdge(v, v);
  std::vector<SplineRef> curves, trials;
  const auto change = [&] {
    t.setCurve(ring, curves.emplace_back(circle({}, 1)), 0, 1, false);
    const Edge trial = t.allocEdge(v, v);
    t.setCurve(trial, trials.emplace_back(circle({}, 2)), 0, 1, false);
    // Released when the lambda returns. By then the trial edge is deleted, so no state that stays
    // held has it.
    const auto between = t.createState();
    t.deleteEdge(trial);
  };
  change();
  const auto first = t.createState();
  const std::string before = describe(t, true);
  for (int i = 0; i < 200; ++i) change();
  const auto last = t.createState();
  const std::string after = describe(t, true);

  // The vectors own one reference to each curve, so a second one comes from the topology or its
  // history.
  const auto isHeld = [](const SplineRef& curve) { return curve->refs() > 1; };
  // Of 201 curves the two held states need a few. A history that kept the steps between would hold
  // nearly all.
  EXPECT_LT(std::ranges::count_if(curves, isHeld), 6);
  EXPECT_LT(std::ranges::count_if(trials, isHeld), 6);
  t.setState(first);
  EXPECT_EQ(describe(t, true), before);
  t.setState(last);
  EXPECT_EQ(describe(t, true), after);
}

// The steps between two held states are joined while the present lies on either side of them.
TEST(TopologyHistory, JoinedStepsGiveEachRecordTheValueOfTheStateThatHasIt) {
  // Releases the states in between once from the last state and once from the first, since the
  // steps then lead back or forward.
  for (const bool isBefore : {false, true}) {
    Topology t;
    const Vertex v = t.allocVertex();
    const Edge deleted = t.allocEdge(v, v);
    t.setCurve(deleted, circle({}, 1), 0, 1, false);
    const auto first = t.createState();
    const std::string before = describe(t, true);
    // Exists in the last state and not in the first, the reverse of the other edge, so each has
    // its value from one side.
    const Edge created = t.allocEdge(v, v);
    std::vector<kr::Reference<State>> between;
    for (int i = 2; i < 50; ++i) {
      t.setCurve(deleted, circle({}, i), 0, 1, false);
      t.setCurve(created, circle({}, 2 * i), 0, 1, false);
      between.push_back(t.createState());
    }
    t.deleteEdge(deleted);
    const auto last = t.createState();
    const std::string after = describe(t, true);

    if (isBefore) t.setState(first);
    // Drops 48 states at once, which leaves one joined step between the first and the last.
    between.clear();
    t.setState(first);
    EXPECT_EQ(describe(t, true), before) << isBefore;
    t.setState(last);
    EXPECT_EQ(describe(t, true), after) << isBefore;
  }
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
