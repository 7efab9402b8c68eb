/*
 * Checks the overlap, projection, intersection and decimation of polylines on small shapes whose
 * answers can be worked out by hand. The polylines from make() have parameters in steps of 10, so
 * an expected parameter tells both the segment and the place on it: 15 is the middle of the
 * second. Result runs one overlap and keeps its outputs, with start values that show whether
 * anything was written. Two tests use larger input, a long straight line and a random walk with a
 * fixed seed, which comes out the same in each run.
 */
#include <gtest/gtest.h>

#include <initializer_list>
#include <random>

#include "geometry/curves/PolylineDecimate.h"
#include "geometry/curves/PolylineQueries.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

// Parameters 0, 10, 20 ...
Polyline make(std::initializer_list<Point> points) {
  kr::vector<Polyline::vertex> vertices;
  // The size is read before the vertex is added, so the first one gets parameter 0.
  for (const Point& p : points) vertices.append({p, 10.0 * vertices.size()});
  return {vertices.size(), vertices.data()};
}

struct Result {
  // Parameters, areas and lengths in these tests are not negative, so a -1 that is still there
  // proves that a failed search wrote nothing.
  krLinear::Range1d a{-1, -1}, b{-1, -1};
  double area = -1, maxDistance = -1, length = -1;
  bool reversed = false;
  bool found;  // last, so that the others have their values before

  Result(const Polyline& p, const Polyline& q, double tol, double endTol = 1e-6,
         bool sameDirection = true)
      : found(
            overlap(p, q, tol, endTol, sameDirection, a, b, area, maxDistance, length, reversed)) {}
};

TEST(PolylineOverlap, Segments) {
  const Polyline a = make({{0, 0, 0}, {10, 0, 0}});
  // In "across" the tube cuts a down to 4.9 to 5.1, but all feet fall on the middle of b, so no
  // stretch remains. In "shorter" b covers 3 to 5 on a, yet its own range is 0 to 10, the
  // parameters of its two vertices.
  const struct {
    const char* name;
    Polyline b;
    double tol;
    bool found, reversed;
    krLinear::Range1d onA, onB;
  } cases[] = {
      {"itself", a, 1, true, false, {0, 10}, {0, 10}},
      {"backwards", make({{10, 0, 0}, {0, 0, 0}}), 1, true, true, {0, 10}, {0, 10}},
      {"beside it", make({{0, 0.5, 0}, {10, 0.5, 0}}), 1, true, false, {0, 10}, {0, 10}},
      {"too far", make({{0, 0.5, 0}, {10, 0.5, 0}}), 0.4, false, false, {-1, -1}, {-1, -1}},
      {"shorter", make({{3, 0, 0}, {5, 0, 0}}), 0.1, true, false, {3, 5}, {0, 10}},
      {"shorter, backwards", make({{5, 0, 0}, {3, 0, 0}}), 0.1, true, true, {3, 5}, {0, 10}},
      {"across", make({{5, -5, 0}, {5, 5, 0}}), 0.1, false, false, {-1, -1}, {-1, -1}},
      {"a point", make({{5, 0, 0}, {5, 0, 0}}), 0.1, false, false, {-1, -1}, {-1, -1}},
  };
  for (const auto& c : cases) {
    const Result result(a, c.b, c.tol);
    EXPECT_EQ(result.found, c.found) << c.name;
    EXPECT_EQ(result.reversed, c.reversed) << c.name;
    EXPECT_NEAR(result.a.min, c.onA.min, 1e-9) << c.name;
    EXPECT_NEAR(result.a.max, c.onA.max, 1e-9) << c.name;
    EXPECT_NEAR(result.b.min, c.onB.min, 1e-9) << c.name;
    EXPECT_NEAR(result.b.max, c.onB.max, 1e-9) << c.name;
  }
  const Result beside(a, cases[2].b, 1);
  EXPECT_NEAR(beside.maxDistance, 0.5, 1e-12);
  EXPECT_NEAR(beside.area, 5, 1e-12);
  EXPECT_NEAR(beside.length, 10, 1e-12);
}

TEST(PolylineOverlap, LongestStretchOfManySegments) {
  // b follows a along x from 20 to 80, then leaves it, and comes back from 85 to 90.
  kr::vector<Polyline::vertex> a, b;
  for (int i = 0; i <= 100; ++i) a.append({{double(i), 0, 0}, double(i)});
  for (int i = 0; i <= 300; ++i) {
    // Three steps of b go to one of a, so x = 20 is vertex 60 and x = 80 vertex 240. The limits
    // below stand a little off the whole numbers to keep rounding out of the choice.
    const double x = i / 3.0;
    const bool beside = (x > 19.9 && x < 80.1) || (x > 84.9 && x < 90.1);
    b.append({{x, beside ? 0.01 : 5.0, 0}, double(i)});
  }
  // The gap on b from 240 to 255 is less than a tenth of its 300 parameters and would not split
  // the run. The segments of a between 80 and 85 that find nothing beside them do.
  const Result result(Polyline(a.size(), a.data()), Polyline(b.size(), b.data()), 0.1);
  ASSERT_TRUE(result.found);
  EXPECT_NEAR(result.a.min, 20, 0.1);
  EXPECT_NEAR(result.a.max, 80, 0.1);
  EXPECT_NEAR(result.length, 60, 0.5);
}

// Two outlines run against each other along x = 3. At the corner that they share, a little of the
// next side of one lies beside the other too, and runs along with it.
TEST(PolylineOverlap, DirectionIsThatOfTheStretchNotOfItsEnds) {
  // The left outline goes up the shared side and the right one comes down, so all eight results
  // must be reversed and 10 long, whether the side is one segment or two.
  const Point corner(3, 0, 0), middle(3, 5, 0), top(3, 10, 0);
  const Polyline left[] = {make({{0, 0, 0}, corner, top, {0, 10.6, 0}, {0, 0, 0}}),
                           make({{0, 0, 0}, corner, middle, top, {0, 10.6, 0}, {0, 0, 0}})};
  const Polyline right[] = {make({corner, {6, 0, 0}, {6, 9.4, 0}, top, corner}),
                            make({corner, {6, 0, 0}, {6, 9.4, 0}, top, middle, corner})};
  for (const Polyline& a : left) {
    for (const Polyline& b : right) {
      for (const Result& result :
           {Result(a, b, 1e-4, 1e-4, false), Result(b, a, 1e-4, 1e-4, false)}) {
        ASSERT_TRUE(result.found);
        EXPECT_NEAR(result.length, 10, 1e-3);
        EXPECT_TRUE(result.reversed);
      }
    }
  }
}

TEST(PolylineProject, NearestPoint) {
  const Polyline line = make({{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 0, 0}});
  const PolylineProjectPt project(line);
  Point foot;
  double distance;
  // The nearest point is halfway along the second segment, whose parameters run from 10 to 20.
  EXPECT_DOUBLE_EQ(project.project({12, 5, 0}, foot, distance), 15);
  EXPECT_EQ(foot, Point(10, 5, 0));
  EXPECT_EQ(distance, 2);
  EXPECT_EQ(project.project({-1, -1, 0}), 0);  // both ends are as near
  EXPECT_EQ(PolylineProjectPt(make({{1, 1, 1}})).project({0, 0, 0}), -1);

  // The domain is 0 to 30. With 30 and 5 the seam becomes 0, which is 5 away instead of 25; with 0
  // and 15 both ends are equally far, and the upper one is taken.
  const struct {
    double t0, t1, adjusted0, adjusted1;
    bool result;
  } cases[] = {{30, 5, 0, 5, true}, {0, 25, 30, 25, true}, {5, 30, 5, 0, true},
               {3, 4, 3, 4, false}, {0, 30, 0, 30, false}, {0, 15, 30, 15, true}};
  // A copy, because adjust changes its arguments in place.
  for (auto c : cases) {
    EXPECT_EQ(project.adjust(c.t0, c.t1), c.result);
    EXPECT_EQ(c.t0, c.adjusted0);
    EXPECT_EQ(c.t1, c.adjusted1);
  }
}

TEST(PolylineIntersect, RaysAndPlanes) {
  const Polyline line = make({{0, 0, 5}, {10, 0, 5}, {10, 0, -5}, {0, 0, -5}});
  PolylineIntersectPt intersect(line);
  double s, t;
  // The line crosses the sides at z = 5 and z = -5, at s = 2.5 and -2.5, as s counts lengths of
  // the vector, here 2. Both are equally near, so the first one found stays.
  ASSERT_TRUE(intersect.intersect({Point(5, 0, 0), krLinear::Vector(0, 0, 2)}, s, t));
  EXPECT_DOUBLE_EQ(s, 2.5);
  EXPECT_DOUBLE_EQ(t, 5);
  const krLinear::ParamLine outside(Point(5, 0, 7), krLinear::Vector(0, 0, 1));
  EXPECT_TRUE(intersect.intersect(outside, false, s, t));
  EXPECT_DOUBLE_EQ(s, -2);
  // The whole polyline lies below the origin at z = 7, so no place has a positive s.
  EXPECT_FALSE(intersect.intersect(outside, true, s, t));
  krLinear::ProjMatrix view;
  EXPECT_FALSE(intersect.intersect(outside, view, s, t));

  Point p;
  // The plane x = 2 cuts the upper side at parameter 2 and the lower one at 28. Its own point at z
  // = 3 is nearer to the upper cut; the line at z = -9 further down is nearer to the lower.
  const krLinear::Plane plane(Point(2, 0, 3), krLinear::Normal::xAxis);
  ASSERT_TRUE(intersect.intersect(plane, t, p, nullptr));
  EXPECT_DOUBLE_EQ(t, 2);
  const krLinear::Line below(Point(0, 0, -9), krLinear::Normal::yAxis);
  ASSERT_TRUE(intersect.intersect(plane, t, p, &below));
  EXPECT_DOUBLE_EQ(t, 28);
  // At x = 11 the plane meets only the extensions of the sides, past their ends.
  EXPECT_FALSE(intersect.intersect({Point(11, 0, 0), krLinear::Normal::xAxis}, t, p, nullptr));
}

TEST(PolylineDecimate, KeepsTheShape) {
  Polyline straight = make({{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
  // An error must be less than tol, so with 0 even vertices on a straight line stay.
  decimate(straight, 0);
  EXPECT_EQ(straight.getNumVertices(), 4);
  decimate(straight, 1e-6);
  ASSERT_EQ(straight.getNumVertices(), 2);
  EXPECT_EQ(straight.getVertex(1).t, 30);
  kr::vector<Polyline::vertex> many(50000);  // not to be looked at again for each that goes
  for (int i = 0; i < many.size(); ++i) many[i] = {{double(i), 0, 0}, double(i)};
  straight.initialize(many.size(), many.data());
  decimate(straight, 1e-6);
  EXPECT_EQ(straight.getNumVertices(), 2);

  // The middle vertex lies on the line through the ends but 8 away from the segment between them,
  // so it must not go.
  Polyline hairpin = make({{0, 0, 0}, {9, 0, 0}, {1, 0, 0}});
  decimate(hairpin, 1);
  EXPECT_EQ(hairpin.getNumVertices(), 3);

  std::mt19937 random(1);
  kr::vector<Polyline::vertex> vertices;
  Point p;
  for (int i = 0; i < 500; ++i) {
    vertices.append({p, double(i)});
    p += krLinear::Vector(1, double(random() % 100) / 100 - 0.5, 0);
  }
  Polyline walk(vertices.size(), vertices.data());
  decimate(walk, 0.7);
  EXPECT_LT(walk.getNumVertices(), 250);
  const PolylineProjectPt project(walk);
  // Measures the vertices from before against the result: errors must not add up as one removal
  // follows another.
  for (const Polyline::vertex& v : vertices) {
    Point foot;
    double distance;
    project.project(v.point, foot, distance);
    EXPECT_LT(distance, 0.7);
  }
}

}  // namespace
}  // namespace krGeom
