/*
 * Checks how segments and polygons lie to each other, first on shapes with known answers, then on
 * random convex polygons. Polygon results are compared by relation and by signed area, since the
 * outline may start at any corner. For the random ones the expected area comes from a separate
 * clipping routine that shares no steps with the code under test.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "geometry/plane/PolygonRelations.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point2;

// Repeats the first corner at the end, as the functions under test expect; corners must not be
// empty.
Polyline2d polygon(const std::vector<Point2>& corners) {
  Polyline2d result;
  for (const Point2& p : corners) result.appendVertex(p);
  result.appendVertex(corners[0]);
  return result;
}
Polyline2d rectangle(double x0, double y0, double x1, double y1) {
  return polygon({{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}});
}
// Sums the signed triangles between the origin and each edge. Counter-clockwise outlines give a
// positive area, clockwise ones a negative one, and an empty polyline gives 0.
double area(const Polyline2d& p) {
  double sum = 0;
  for (int i = 1; i < p.getNumVertices(); ++i) {
    sum += cross(p.getVertex(i - 1).point.asVector(), p.getVertex(i).point.asVector()) / 2;
  }
  return sum;
}

TEST(PolygonRelations, Segments) {
  // The edges run from 0 to 3: bottom, right, top, left. The left one runs downwards, so a
  // crossing at height .25 is at 3.75, and parameters come in the order of the edges, not along
  // the segment.
  const Polyline2d square = rectangle(0, 0, 1, 1);
  const Polyline2d comb = polygon({{0, 0}, {5, 0}, {5, 2}, {4, 2}, {4, 1}, {1, 1}, {1, 2}, {0, 2}});
  const struct {
    const char* name;
    Point2 s0, s1;
    const Polyline2d& polygon;
    ELineSegmentPolygonIntersection relation;
    std::vector<double> params;
  } cases[] = {
      {"inside", {.2, .2}, {.8, .7}, square, kSegmentInside, {}},
      {"outside", {2, 0}, {3, 1}, square, kSegmentOutside, {}},
      {"leaves", {.5, .5}, {2, .5}, square, kSegmentCrosses, {1.5}},
      {"right through", {-1, .25}, {2, .25}, square, kSegmentCrosses, {1.25, 3.75}},
      {"touches a corner", {0, 2}, {2, 0}, square, kSegmentTouches, {2}},
      {"along an edge", {.25, 0}, {3, 0}, square, kSegmentOverlapsEdge, {.25}},
      {"through two teeth", {-1, 1.5}, {6, 1.5}, comb, kSegmentUndecided, {1.75, 3.5, 5.5, 7.25}},
  };
  for (const auto& c : cases) {
    ELineSegmentPolygonIntersection relation;
    kr::vector<Point2> points;
    kr::vector<double> params;
    // The function prints a message when it finds more than two points; the last check below wants
    // it in exactly those cases.
    testing::internal::CaptureStdout();
    intersectLineSegmentWithPolygon(c.s0, c.s1, c.polygon, relation, points, params, 1e-9);
    const std::string output = testing::internal::GetCapturedStdout();
    EXPECT_EQ(relation, c.relation) << c.name;
    EXPECT_EQ(std::vector(params.begin(), params.end()), c.params) << c.name;
    EXPECT_EQ(output.starts_with("Too many intersection points!\npolygon:\n"), params.size() > 2);
  }
}

TEST(PolygonRelations, Polygons) {
  const Polyline2d square = rectangle(0, 0, 1, 1);
  // A base of 5 by 1 carries two teeth, each 1 wide and 1 high. The band from .5 to 1.5 covers 2.5
  // of the base and .5 of each tooth, 3.5 in one part, while above 1 the teeth are separate parts.
  const Polyline2d comb = polygon({{0, 0}, {5, 0}, {5, 2}, {4, 2}, {4, 1}, {1, 1}, {1, 2}, {0, 2}});
  const struct {
    const char* name;
    Polyline2d a, b;
    EPolygonsIntersection relation;
    double area;
  } cases[] = {
      {"the same", square, square, kPolygonsCoincide, 1},
      {"b in a", rectangle(-1, -1, 2, 2), square, kPolygonsBInsideA, 1},
      {"a in b", rectangle(0, 0, .5, .5), square, kPolygonsAInsideB, .25},
      {"shifted both ways", square, rectangle(.5, .5, 1.5, 1.5), kPolygonsOverlap, .25},
      {"shifted along an edge", square, rectangle(.5, 0, 1.5, 1), kPolygonsOverlap, .5},
      {"a cross", rectangle(-1, .25, 2, .75), rectangle(.25, -1, .75, 2), kPolygonsOverlap, .25},
      {"apart", square, rectangle(5, 5, 6, 6), kPolygonsDisjoint, 0},
      {"an edge crosses four times in one part", rectangle(-1, .5, 6, 1.5), comb, kPolygonsOverlap,
       3.5},
      {"an edge crosses four times", rectangle(-1, 1.5, 6, 3), comb, kPolygonsInvalid, -1},
      {"only the corners are inside", rectangle(.5, 1.25, 4.5, 1.5), comb, kPolygonsInvalid, -1},
      {"open", square, Polyline2d(), kPolygonsInvalid, -1},
  };
  for (const auto& c : cases) {
    EPolygonsIntersection relation;
    // An invalid pair must leave this value alone, so -1 is the area expected there, whereas
    // disjoint polygons must replace it with an empty outline.
    Polyline2d out = polygon({{0, 0}, {0, 1}, {2, 0}});  // area -1
    testing::internal::CaptureStdout();
    intersectPolygons(c.a, c.b, relation, out, 1e-9);
    testing::internal::GetCapturedStdout();
    EXPECT_EQ(relation, c.relation) << c.name;
    EXPECT_NEAR(area(out), c.area, 1e-9) << c.name;
  }
}

// An edge ends a thousandth of the polygons' size beyond the other one's.
TEST(PolygonRelations, SmallPolygons) {
  // At 1e-3 the overshoot is only 5e-7, so a fixed tolerance of 1e-6 would swallow it. The one in
  // use shrinks with the polygons.
  for (const double scale : {1e-3, 1.0, 1e5}) {
    const auto scaled = [&](std::vector<Point2> corners) {
      for (Point2& p : corners) p.set(p.x * scale, p.y * scale);
      return polygon(corners);
    };
    EPolygonsIntersection relation;
    Polyline2d out;
    intersectPolygons(scaled({{0, 0}, {1, 0}, {1, 1}, {0, 1}}),
                      scaled({{.5, .5}, {1.0005, .5}, {.5, 1.0005}}), relation, out, 1e-9 * scale);
    EXPECT_EQ(relation, kPolygonsOverlap) << scale;
    // The triangle has legs of .5005, and the square cuts off two tips with legs of .0005, each
    // half of .0005 squared.
    EXPECT_NEAR(area(out) / scale / scale, .5005 * .5005 / 2 - .0005 * .0005, 1e-9) << scale;
  }
}

// What of a convex polygon lies to the left of all edges of another.
std::vector<Point2> clip(std::vector<Point2> corners, const std::vector<Point2>& by) {
  // Each round keeps what lies left of one edge's line, so by must be convex and run
  // counter-clockwise. The result may be empty.
  for (std::size_t i = 0; i < by.size(); ++i) {
    const Point2 a = by[i], b = by[(i + 1) % by.size()];
    std::vector<Point2> left;
    for (std::size_t k = 0; k < corners.size(); ++k) {
      const Point2 p = corners[k], q = corners[(k + 1) % corners.size()];
      const double atP = cross(b - a, p - a), atQ = cross(b - a, q - a);
      if (atP >= 0) left.push_back(p);
      // The crossing divides p to q in the ratio of the distances: 1 and -3 give a quarter of the
      // way. A corner on the line gives a product of 0 and is added just once, above.
      if (atP * atQ < 0) left.push_back(interpolate(p, q, atP / (atP - atQ)));
    }
    corners = left;
  }
  return corners;
}

// The first corner of one lies within the tolerance of an edge or a corner of the other.
TEST(PolygonRelations, CornersOnEdges) {
  constexpr double kTolerance = 1e-5;
  std::mt19937 random(1);
  std::uniform_real_distribution<> share(0, 1);
  const auto convexPolygon = [&] {
    std::vector<Point2> corners(3 + random() % 4);
    for (std::size_t i = 0; i < corners.size(); ++i) {
      // Each corner stays in the first 0.8 of its own sector of the circle, so the angles increase
      // and the polygon is convex and counter-clockwise.
      const double angle = 6.283 * (double(i) + 0.8 * share(random)) / double(corners.size());
      corners[i].set(std::cos(angle), std::sin(angle));
    }
    return corners;
  };
  for (int i = 0; i < 4000; ++i) {
    const std::vector<Point2> a = convexPolygon();
    std::vector<Point2> b = convexPolygon();
    // Every fourth round aims at the corner itself, the others at a random place on the first
    // edge.
    Point2 place = interpolate(a[0], a[1], i % 4 == 0 ? 0 : share(random));
    place.x += kTolerance * (share(random) - 0.5);
    const krLinear::Vector2 move = place - b[0];
    for (Point2& p : b) p += move;

    std::vector<Point2> common = clip(a, b);
    EPolygonsIntersection relation;
    Polyline2d out;
    if (i % 2 == 0)
      intersectPolygons(polygon(a), polygon(b), relation, out, kTolerance);
    else
      intersectPolygons(polygon(b), polygon(a), relation, out, kTolerance);
    const double expected = common.empty() ? 0 : area(polygon(common));
    // Two convex polygons have at most one part in common, so no pair here may be refused.
    ASSERT_NE(relation, kPolygonsInvalid) << i;
    // Joining near points can shift the sides by about the tolerance, so the areas agree only to a
    // multiple of it.
    ASSERT_NEAR(area(out), expected, 10 * kTolerance) << i;
  }
}

}  // namespace
}  // namespace krGeom
