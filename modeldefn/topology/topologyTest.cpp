/*
 * Checks edges against their curves, reversal, derived shells, the test for a closed region,
 * dumps, and the conversion of a bounded surface to a face. SolidMaker supplies most of the faces,
 * and Listener counts the value changes that an entity sends. Derived lists are filled by the
 * first read, so the order of reads, changes and counts within a test is part of what it checks.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "krOS/TestFolder.h"
#include "modelbase/entity/dump_file.h"
#include "modeldefn/brepfit/TestSolids.h"
#include "modeldefn/curves/composite_curve.h"
#include "modeldefn/curves/offset_curve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/topology/bounded_surface_to_face.h"
#include "modeldefn/topology/reversal.h"

namespace krModelDefn {
namespace {

using krLinear::Point;
using krLinear::Vector;

kr::Reference<vertex> vertexAt(const Point& p) { return createVertex(&p.x); }

// Counts the value changes of an entity, and does something at each.
class Listener : public entity {
 public:
  explicit Listener(
      const entity& heard, std::function<void()> action = [] {})
      : m_action(std::move(action)) {
    listenTo(heard.valueSignal, &Listener::hear);
  }

  int count = 0;

 private:
  // Counts before it acts, so the action already finds the new count.
  void hear(value_modification&) { ++count, m_action(); }

  // Runs inside the notification, so whatever it captures by reference must still exist whenever
  // the entity heard sends a change.
  std::function<void()> m_action;
};

TEST(edge_curve, RunsBetweenTheFeetOfItsVertices) {
  // The parameter of the circle counts in degrees: (1, 0, 0) lies at 0 and again at 360, (0, 1, 0)
  // at 90.
  const kr::Reference<curve> ring = new circle(create_axis2_placement_3d_at_origin(), 1);
  // Unlike the ring, the trimmed one has a beginning and an end, so an edge cannot run on past
  // 360.
  const kr::Reference<curve> cutRing = createTrimmedCurve(ring),
                             bent = new polyline({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, 3),
                             endless = lineThrough({}, {1, 0, 0});
  // A sole with a slight corner where it begins, made smaller. Files round its vertex.
  const kr::Reference<curve> sole = create_quasi_uniform_b_spline_curve(
      controlPointsOf({{0, 0, 0}, {9, 0, 0}, {9, 9, 0}, {-9, 9, 0}, {-9, 1, 0}, {0, 0, 0}}), 3,
      true, false);
  // The sole leaves its first point along (9, 0, 0) and comes back along (9, -1, 0), about 6.3
  // degrees apart. An offset of 0.1 therefore puts the two ends of the insole about 0.011 apart,
  // and one vertex has to serve both.
  const kr::Reference<curve> insole = new offset_curve_3d(sole, 0.1, Vector(0, 0, 1), false);
  const double last = sole->domain().max();
  // Lies 5e-4 from the end of the curve, as the offsets 4e-4 and 3e-4 are the legs of a right
  // triangle.
  const auto heel = vertexAt(insole->evalPoint(last) + Vector(4e-4, -3e-4, 0));
  const auto east = vertexAt({1, 0, 0}), north = vertexAt({0, 1, 0}), origin = vertexAt({});
  // The sense passed in is `given`; the last three fields are what the edge must make of it.
  // Against the ring, east to north starts at 360, because 0 would not lie above 90. The vertex at
  // (0, 2, 0) has its foot at 90 like north, so that edge is a full turn, 90 to 450. On the open
  // polyline, east to origin can only run from 1 to 0, so the given true gives way to false.
  const struct {
    kr::Reference<curve> geometry;
    kr::Reference<vertex> start, end;
    bool given;
    double first, second;
    bool sense;
  } cases[] = {
      {ring, east, north, true, 0, 90, true},
      {ring, east, north, false, 360, 90, false},
      {ring, north, north, true, 90, 450, true},
      {ring, east, east, false, 360, 0, false},
      {ring, north, vertexAt({0, 2, 0}), true, 90, 450, true},
      {cutRing, north, east, true, 90, 360, true},
      {cutRing, east, north, false, 360, 90, false},
      {bent, east, origin, true, 1, 0, false},
      {bent, east, east, false, 2, 0, false},
      {endless, east, east, true, 1, 1, true},
      {insole, heel, heel, true, 0, last, true},
  };
  for (const auto& c : cases) {
    // Names the failing case by its index.
    SCOPED_TRACE(&c - cases);
    const edge_curve made(c.start, c.end, c.geometry, c.given);
    EXPECT_NEAR(made.evalParam1(), c.first, 1e-9);
    EXPECT_NEAR(made.evalParam2(), c.second, 1e-9);
    EXPECT_EQ(made.getSameSense(), c.sense);
  }
}

TEST(edge_curve, FollowsItsVerticesAndItsCurve) {
  const kr::Reference moved = new cartesian_point(1, 0, 0);
  edge_curve made(vertexAt({}), new vertex_point(moved), lineThrough({}, {1, 0, 0}), true);
  const Listener listener(made);
  // Read before the change, so that the 3 expected below shows that the parameter is worked out
  // again.
  EXPECT_EQ(made.evalParam2(), 1);
  moved->set(3, 0, 0);
  // Exactly one: reading the parameter above sent nothing, and moving the point sent a single
  // change.
  EXPECT_EQ(listener.count, 1);
  EXPECT_EQ(made.evalParam2(), 3);
  made.replaceEdgeGeometry(lineThrough({}, {2, 0, 0}), true);
  // The parameter of a line counts in lengths of its direction vector, so x = 3 along (2, 0, 0) is
  // 1.5.
  EXPECT_EQ(made.evalParam2(), 1.5);
}

TEST(reversal, TurnsPathsAndFacesWithoutUnwrapping) {
  SolidMaker maker;
  const kr::Reference<path> forward = new path(maker.polygon({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}));
  const kr::Reference<path> backward = path_reversed(forward.get());
  EXPECT_TRUE(backward->verifyEdgeList());
  // The first edge backwards is the third one forwards, turned round, so it ends where that one
  // starts.
  EXPECT_EQ(backward->getEdgeEnd(0), forward->getEdgeStart(2));
  const kr::Reference<path> again = path_reversed(backward.get());
  // Two reversals give a new wrapper around `forward` with orientation true. It is another object,
  // but it hands out the very same edges.
  EXPECT_NE(again, forward);
  EXPECT_EQ(again->getEdgeList(), forward->getEdgeList());
  // In swapped order, the edge that ends at the third corner is followed by the one that starts at
  // the first.
  EXPECT_FALSE(path({forward->getEdge(1), forward->getEdge(0)}).verifyEdgeList());

  const kr::Reference<face> hole = maker.drilledPlate(0, true)[2];  // against its surface
  const kr::Reference<face> turned = face_reversed(hole.get());
  EXPECT_TRUE(has_surface_sense(*turned));
  EXPECT_FALSE(has_surface_sense(*face_reversed(turned.get())));
  EXPECT_FALSE(oriented_face(turned, false).getOrientation());
  // The bounds of the turned face are new objects, yet the outer one must still be an outer bound.
  EXPECT_TRUE(dynamic_cast<face_outer_bound*>(turned->getBoundary(0)));
  EXPECT_NE(turned->getBoundary(0)->getOrientation(), hole->getBoundary(0)->getOrientation());
}

TEST(oriented_closed_shell, FollowsItsElementEvenForAListenerThatReadsIt) {
  const face_list faces = SolidMaker().box();
  const kr::Reference element = new closed_shell(faces);
  // The outer shell wraps a second wrapper, so a change of the element has to pass through two
  // derived lists to reach the listener.
  oriented_closed_shell inner(element, false),
      outer(new oriented_closed_shell(element, false), false);
  int seen = 0;
  const Listener listener(outer, [&] { seen = outer.getNumFaces(); });
  EXPECT_EQ(outer.getNumFaces(), 6);
  // The read makes the wrapped shell derive its faces first. That change finds the outer list not
  // yet current and is not passed on, so only the outer shell's own change is heard.
  EXPECT_EQ(listener.count, 1);
  element->eraseFace(5);
  // The listener read the shell from within the notification and must already have found five
  // faces, not the old six.
  EXPECT_EQ(seen, 5);
  const int before = listener.count;
  outer.setOrientation(false);
  // A closed shell ignores an orientation that it already has.
  EXPECT_EQ(listener.count, before);
  // The listener's own read has made the lists current again, so this change gets through. It may
  // arrive more than once, hence the comparison with `before`.
  faces[0]->getBoundary(0)->setOrientation(false);
  EXPECT_GT(listener.count, before);

  // The element has faces 0 to 4 left, which are derived as 4, 3, 2, 1, 0. Erasing the first
  // leaves four, starting with the reversal of face 3.
  inner.eraseFace(0);  // before it was ever read
  EXPECT_EQ(inner.getNumFaces(), 4);
  EXPECT_EQ(dynamic_cast<oriented_face*>(inner.getFace(0))->getFaceElement(), faces[3].get());
}

TEST(connected_face_set, KnowsWhatItsFacesMake) {
  SolidMaker maker;
  const face_list plate = maker.drilledPlate(0, false), ball = maker.sphere(0, false);
  const face_list polygon = {maker.flat(
      {}, {0, 0, 1},
      {new face_bound(new poly_loop(kr::vector<Point>{{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}), true)})};
  face_list open = plate, threefold = plate;
  // The edges that this face shared with its neighbours are now used once, which leaves the plate
  // open.
  open.erase(open.begin() + 2);
  // The edges of the repeated face get a third use, which makes the list unusable rather than
  // open.
  threefold.append(plate[2]);
  const std::pair<face_list, int> cases[] = {{plate, 1},   {open, 0}, {threefold, -1},
                                             {polygon, 0}, {ball, 1}, {{ball[0], ball[0]}, -1},
                                             {{}, -1}};
  for (const auto& c : cases) EXPECT_EQ(is_closed_region(c.first), c.second) << &c - cases;
  EXPECT_TRUE(open_shell(polygon).isFaceted());
  EXPECT_FALSE(open_shell(maker.box()).isFaceted());
}

TEST(connected_face_set, DumpsAllThatItHolds) {
  const krOS::TestFolder folder;
  dump_file file;
  ASSERT_TRUE(file.open(folder.path(u"dump.txt")));
  // With orientation false, the faces dumped are reversed wrappers that are derived during the
  // dump; the element is dumped after them.
  const oriented_open_shell shell(new open_shell(SolidMaker().cone(0, true)), false);
  EXPECT_TRUE(shell.dump(file, 0, nullptr));
  // Closed before the text is read back, so that nothing is still waiting in a buffer.
  file.close();
  const std::string text = krOS::readFile(folder.path(u"dump.txt"));
  for (const char* line :
       {"open shell elelment", "oriented face orientation = false", "face_geometry",
        "number of edges = 3", "edge sense same as curve geometry = true"})
    EXPECT_THAT(text, testing::HasSubstr(line));
}

TEST(curveBoundedSurfaceToFace, ChainsTheSegmentsWhicheverWayTheyRun) {
  const auto segment = [](const Point& a, const Point& b, bool sameSense) {
    return new composite_curve_segment(new polyline(a, b, 3), sameSense, Continuous);
  };
  // The second polyline runs from (0, 1, 0) to (1, 0, 0) but is used against its sense, so the
  // chain goes on from (1, 0, 0) to (0, 1, 0). The third stops at (0, 0.01, 0), short of the start
  // by ten times the 1e-3 passed below.
  const kr::Reference bounded =
      new curve_bounded_surface(new plane(create_axis2_placement_3d_at_origin()),
                                {new outer_boundary_curve({segment({0, 0, 0}, {1, 0, 0}, true),
                                                           segment({0, 1, 0}, {1, 0, 0}, false),
                                                           segment({0, 1, 0}, {0, 0.01, 0}, true)},
                                                          false)});
  bounded->setName(new label("lid"));
  const kr::Reference<face> made = curveBoundedSurfaceToFace(bounded, 1e-3);
  EXPECT_EQ(made->getName(), bounded->getName());
  ASSERT_TRUE(dynamic_cast<face_outer_bound*>(made->getBoundary(0)));
  const auto& edges = dynamic_cast<edge_loop&>(*made->getBoundary(0)->getBoundary());
  EXPECT_TRUE(edges.verifyEdgeList());
  // The second edge keeps the direction of its polyline and is turned by its orientation, so it
  // ends at (0, 1, 0).
  EXPECT_FALSE(edges.getEdge(1)->getOrientation());
  EXPECT_EQ(edges.getEdgeEnd(1)->eval(), Point(0, 1, 0));
  // The remaining gap of 0.01 is bridged by using the first vertex again, as the same object and
  // not just one at the same place.
  EXPECT_EQ(edges.getEdgeEnd(2), edges.getEdgeStart(0));
  // Without a surface there is no face either: the result is null.
  EXPECT_FALSE(curveBoundedSurfaceToFace(nullptr, 1));
}

}  // namespace
}  // namespace krModelDefn
