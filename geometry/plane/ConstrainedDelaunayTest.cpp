/*
 * Checks the triangulation by what a right mesh must have, such as its area or its number of
 * vertices, rather than by a list of triangles, since the choice of diagonals may differ. Points
 * and runs of indices go in, and a CDTReport carries the options in and the mesh, maps or
 * diagnostic out. The mesh is read only after the call is asserted to succeed. Random inputs start
 * from a fixed seed, so a failing round can be repeated.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "geometry/plane/ConstrainedDelaunay.h"
#include "geometry/plane/predicates.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using testing::ElementsAre;
using testing::EndsWith;
using Points = kr::vector<Point2>;
using Ints = kr::vector<int>;

// Sums the signed areas of the faces, which are taken to be triangles: two corners come from one
// edge, the third from the start of the edge before it. The orientation is checked face by face
// because a folded triangle could otherwise cancel against others and leave the sum looking right.
double area(const TopoMesh& mesh) {
  double sum = 0;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    const TopoMeshEdge e = face.edge();
    const Point2 a = e.firstVertex().point2(), b = e.secondVertex().point2();
    const Point2 c = e.prev().firstVertex().point2();
    EXPECT_GT(krGeomOrient2d(&a.x, &b.x, &c.x), 0);
    sum += cross(b - a, c - a) / 2;
  }
  return sum;
}

// An edge with a face on one side only has no twin, so edges between two triangles do not count.
int numBoundaryEdges(const TopoMesh& mesh) {
  int n = 0;
  for (TopoMeshEdge e = mesh.firstEdge(); e; e = e.nextEdge()) n += !e.twin();
  return n;
}

// Squares from (a, a) to (b, b) for each pair, four points each.
Points squares(std::initializer_list<std::pair<double, double>> extents) {
  Points points;
  for (const auto& [a, b] : extents) points.append(Points{{a, a}, {b, a}, {b, b}, {a, b}});
  return points;
}

TEST(ConstrainedDelaunay, Regions) {
  const Points two = squares({{0, 10}, {2, 4}}), overlapping = squares({{0, 10}, {5, 12}});
  const Ints loops{0, 1, 2, 3, 4, 5, 6, 7}, reversed{0, 1, 2, 3, 7, 6, 5, 4};
  const struct {
    const char* name;
    Points points;
    Ints constraints, outer, holes, neutral;
    // The area covered, with overlaps counted once. Squares of 100 and 49 that share 25 give 100 +
    // 49 - 25 = 124, and as outer loop and hole 100 - 25 = 75. The loop that crosses itself at (1,
    // 1) gives two triangles of area 1; they wind in opposite ways, yet both count.
    double area;
  } cases[] = {
      {"one loop", two, {0, 1, 2, 3}, {4}, {}, {}, 100},
      {"clockwise", two, {3, 2, 1, 0}, {4}, {}, {}, 100},
      {"with a hole", two, loops, {4}, {4}, {}, 96},
      {"with a hole, the other way", two, reversed, {4}, {4}, {}, 96},
      {"nothing but a hole", two, loops, {}, {8}, {}, 0},
      {"a loop in a hole", two, {4, 5, 6, 7, 0, 1, 2, 3}, {4}, {4}, {}, 0},
      {"overlapping loops", overlapping, loops, {4, 4}, {}, {}, 124},
      {"a hole across the border", overlapping, loops, {4}, {4}, {}, 75},
      {"a neutral line", two, loops, {4}, {}, {4}, 100},
      {"crossing itself", {{0, 0}, {2, 2}, {2, 0}, {0, 2}}, {0, 1, 2, 3}, {4}, {}, {}, 2},
      {"corners that differ by rounding",
       {{3, 4}, {4, 2 - 0x1p-50}, {4, 3}, {3, 4}, {4 + 0x1p-49, 2 + 0x1p-49}, {1, 4}},
       {0, 1, 2, 3, 4, 5},
       {3, 3},
       {},
       {},
       2.5},
      {"nothing", {}, {}, {}, {}, {}, 0},
      {"only points", two, {}, {}, {}, {}, 0},
  };
  for (const auto& c : cases) {
    CDTReport report;
    // A failed assertion leaves the test, so the mesh below is not read after a failure.
    ASSERT_TRUE(triangulateConstrainedDelaunay(c.points, c.constraints, c.outer, c.holes, c.neutral,
                                               report))
        << c.name << report.getDiagnostic().asChar();
    EXPECT_NEAR(area(*report.getMesh()), c.area, 1e-9) << c.name;
  }
}

TEST(ConstrainedDelaunay, Maps) {
  // A square, a line across it, a point in it that comes twice and one outside.
  const Points points{{0, 0}, {4, 0}, {4, 4}, {0, 4}, {1, 2}, {1, 2}, {9, 9}};
  const Ints constraints{0, 1, 2, 3, 0, 2};
  CDTReport report;
  report.setWantVertexMap(true);
  report.setWantEdgeConstraintMap(true);
  // The same report serves both rounds, so the second also shows that results of the first do not
  // linger.
  for (const bool neutrals : {false, true}) {
    report.setWantNeutralsInEdgeConstraintMap(neutrals);
    ASSERT_TRUE(triangulateConstrainedDelaunay(points, constraints, {4}, {}, {2}, report));
    // The line from corner to corner has a triangle on both sides, so only the four sides of the
    // square remain.
    EXPECT_EQ(numBoundaryEdges(*report.getMesh()), 4);
    const auto& vertices = report.getVertexMap();
    EXPECT_EQ(vertices[4], vertices[5]);
    EXPECT_EQ(vertices[4].point(), krLinear::Point(1, 2, 0));
    EXPECT_FALSE(vertices[6]);
    const auto& edges = report.getEdgeConstraintMap();
    // Four sides and the line across. With neutrals off, the line keeps its entry but with an
    // empty list; with them on, it lists 1, its place among the runs, after the outer loop at 0.
    EXPECT_EQ(edges.size(), 5);
    const auto side = edges.find(OrderedEdge(vertices[1], vertices[0]));
    const auto across = edges.find(OrderedEdge(vertices[0], vertices[2]));
    ASSERT_TRUE(side != edges.end() && across != edges.end());
    EXPECT_THAT(side.value(), ElementsAre(0));
    EXPECT_EQ(across.value(), neutrals ? Ints{1} : Ints());
  }
  // Taking the mesh passes ownership to the caller and leaves the report without one. It has 5
  // vertices: four corners and the point that comes twice.
  const std::unique_ptr<TopoMesh> mesh(report.takeMesh());
  EXPECT_EQ(mesh->numVertices(), 5);
  EXPECT_FALSE(report.getMesh());
}

TEST(ConstrainedDelaunay, CrossingLines) {
  // A star of lines, all of which meet in the middle but for rounding, over a square.
  Points points = squares({{-10, 10}});
  Ints constraints{0, 1, 2, 3}, neutral;
  // The angles end at 2.9, short of pi, so no two lines fall on each other.
  for (int i = 0; i < 30; ++i) {
    const Point2 end(7 * std::cos(0.1 * i), 7 * std::sin(0.1 * i));
    for (const Point2& p : {end, Point2(-end.x, -end.y)}) {
      constraints.append(points.size());
      points.append(p);
    }
    neutral.append(2);
  }
  for (const double tolerance : {0., 1e-6}) {
    CDTReport report;
    report.setTolerance(tolerance);
    ASSERT_TRUE(triangulateConstrainedDelaunay(points, constraints, {4}, {}, neutral, report))
        << report.getDiagnostic().asChar();
    EXPECT_NEAR(area(*report.getMesh()), 400, 1e-9);
    // With the tolerance, all crossings must merge into one vertex: 4 corners, 60 ends and the
    // middle. Without it, rounding may leave several vertices there, so the number is not checked.
    EXPECT_TRUE(tolerance == 0 || report.getMesh()->numVertices() == 4 + 60 + 1);
  }
}

// Polygons with random corners cross themselves everywhere.
TEST(ConstrainedDelaunay, RandomLoops) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0, 10);
  for (int i = 0; i < 60; ++i) {
    Points points = squares({{0, 10}});
    Ints constraints{0, 1, 2, 3};
    for (int k = 0; k < 25; ++k) {
      constraints.append(points.size());
      // Even rounds use whole numbers from 0 to 9, which makes repeated corners and points exactly
      // on lines likely; odd rounds use arbitrary positions.
      points.append(i % 2 ? Point2(number(random), number(random))
                          : Point2(int(number(random)), int(number(random))));
    }
    CDTReport report;
    report.setTolerance(i % 3 == 2 ? 0.05 : 0);
    ASSERT_TRUE(triangulateConstrainedDelaunay(points, constraints, {4, 25}, {}, {}, report))
        << i << report.getDiagnostic().asChar();
    // The random loop lies within the square and so adds no area. Lines may bend by the tolerance:
    // a border 40 long, moved by 0.05 all along, changes the area by 2, hence the wider margin.
    EXPECT_NEAR(area(*report.getMesh()), 100, i % 3 == 2 ? 2 : 1e-6) << i;
  }
}

// Inserted in their own order, these take minutes.
TEST(ConstrainedDelaunay, ALongOutlineWithATolerance) {
  constexpr int kCount = 40000;
  Points points;
  Ints loop;
  for (int i = 0; i < 2 * kCount; ++i) {  // each comes twice, within the tolerance
    const double angle = 2 * M_PI * (i / 2) / kCount;
    // Both points of a pair share an angle, as i / 2 drops the remainder, and lie 5e-10 apart.
    // Different pairs are over 1e-4 apart, so a tolerance of 1e-9 merges only within pairs and
    // leaves kCount vertices.
    points.append({3 * std::cos(angle) + i % 2 * 5e-10, std::sin(angle)});
    loop.append(i);
  }
  CDTReport report;
  report.setTolerance(1e-9);
  ASSERT_TRUE(triangulateConstrainedDelaunay(points, loop, {loop.size()}, {}, {}, report));
  EXPECT_EQ(report.getMesh()->numVertices(), kCount);
  EXPECT_NEAR(area(*report.getMesh()), 3 * M_PI, 1e-6);
}

// Beside the largest ones all others lie within the tolerance of a way.
TEST(ConstrainedDelaunay, CoordinatesOfAllSizes) {
  std::mt19937 random(1);
  // Values run from 0 to 999 times a power of two between -100 and 99. The cast comes before the
  // subtraction because the generator's numbers are unsigned and would wrap below zero.
  const auto coordinate = [&] { return std::ldexp(random() % 1000, int(random() % 200) - 100); };
  int numDone = 0;
  for (int round = 0; round < 500; ++round) {
    Points points;
    Ints loop;
    for (int i = 0; i < 50; ++i) {
      const double x = coordinate();
      points.append({x, coordinate()});
      loop.append(int(random() % 50));
    }
    CDTReport report;
    // Refusing an input is allowed here, since the tolerance can be too large for it. The count
    // below only makes sure that more than 100 of the 500 rounds succeed.
    numDone += triangulateConstrainedDelaunay(points, loop, {50}, {}, {}, report);
  }
  EXPECT_GT(numDone, 100);
}

// Counts of 3 and -1 add up to the 2 constraints given but must still be refused, so the sum alone
// is not enough. The point that is not finite is refused although no constraint names it. Only the
// end of the diagnostic is compared, which leaves open what precedes the assertion.
TEST(ConstrainedDelaunay, BadInput) {
  const Points points = squares({{0, 1}});
  const struct {
    Points points;
    Ints constraints, outer;
    const char* diagnostic;
  } cases[] = {
      {points, {0, -1}, {2}, "failed assertion index >= 0"},
      {points, {0, 4}, {2}, "failed assertion index < points.size()"},
      {points, {0, 1}, {3}, "failed assertion n == constraints.size()"},
      {points, {0, 1}, {3, -1}, "failed assertion n == constraints.size()"},
      {points, {0, 1, 2}, {3, -1, -1, -1, -1}, "failed assertion n == constraints.size()"},
      {{{0, 0}, {NAN, 1}}, {}, {}, "failed assertion std::isfinite(p.x) && std::isfinite(p.y)"},
  };
  for (const auto& c : cases) {
    CDTReport report;
    EXPECT_FALSE(triangulateConstrainedDelaunay(c.points, c.constraints, c.outer, {}, {}, report));
    EXPECT_THAT(report.getDiagnostic().asChar(), EndsWith(c.diagnostic));
    EXPECT_FALSE(report.getMesh());
  }
}

}  // namespace
}  // namespace krGeom
