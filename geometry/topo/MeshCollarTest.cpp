/*
 * Checks the distances, frames and curvature that MeshCollar gives along the rim of a flat sheet
 * of 5 by 5 vertices, one apart, and along a curve across it. The fixture works out the boundaries
 * once, and each test builds its collar from the sheet, its adjacency and these boundaries. Two
 * tests move the vertices first, which leaves the connectivity, and so the boundaries, as they
 * were.
 */
#include <gtest/gtest.h>

#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/topo/MeshCollar.h"
#include "geometry/topo/TestCurves.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

class MeshCollarTest : public test::SheetTest {
 protected:
  MeshCollarTest() {
    MeshAdjVertices neighbours;
    meshAdjVertices(m_sheet, m_adjacency, neighbours);
    meshComputeBoundary(m_sheet, m_adjacency, neighbours, m_boundaries);
  }
  // The weights go over unchanged and only the triangle is renumbered, so both meshes must list a
  // triangle's corners in the same order. The lookup is in *m_mesh: x and y are those of the flat
  // sheet even after a test has moved the vertices of m_sheet.
  MeshCoord at(double x, double y) const {
    const TopoMeshCoord there = test::coordAt(*m_mesh, x, y);
    MeshCoord coord;
    std::copy_n(there.w, 3, coord.w);
    coord.triangle = m_convert->getCompactMeshIndex(there.face);
    return coord;
  }
  static void expectNear(const Vector& v, const Vector& expected) {
    EXPECT_LT((v - expected).length(), 1e-9) << v.x << " " << v.y << " " << v.z;
  }

  MeshBoundaries m_boundaries;
};

TEST_F(MeshCollarTest, DistanceAlongTheBoundary) {
  const MeshCollar collar(m_sheet, m_adjacency, m_boundaries);
  // The rim is 16 long, so the two ways between different places add up to 16: (1, 0) to (4, 2) is
  // 3 + 2 = 5 forward and 11 back. The same place twice gives 0, not a full turn.
  const struct {
    const char* name;
    MeshCoord a, b;
    double forward, backward;
  } cases[] = {
      {"vertices", at(1, 0), at(4, 2), 5, 11},
      {"neighbours", at(1, 0), at(2, 0), 1, 15},
      {"across a corner", at(3.5, 0), at(4, 0.25), 0.75, 15.25},
      {"on one edge", at(2.25, 0), at(2.75, 0), 0.5, 15.5},
      {"the same vertex", at(1, 0), at(1, 0), 0, 0},
      {"inside", at(1, 0), at(1.5, 1.25), 0, 0},
      {"on an inner edge", at(1, 0), at(0.5, 0.5), 0, 0},
      {"not valid", MeshCoord(), at(0, 1), 0, 0},
  };
  for (const auto& c : cases) {
    EXPECT_NEAR(collar.getDistance(c.a, c.b, 0, true), c.forward, 1e-9) << c.name;
    EXPECT_NEAR(collar.getDistance(c.a, c.b, 0, false), c.backward, 1e-9) << c.name;
  }
  EXPECT_EQ(collar.getDistance(at(1, 0), at(2, 0), 1, true), 0);
  EXPECT_EQ(collar.getDistance(at(1, 0), at(2, 0), -1, true), 0);
}

TEST_F(MeshCollarTest, BoundaryFrames) {
  const MeshCollar collar(m_sheet, m_adjacency, m_boundaries);
  MeshCollar::Params params;
  kr::vector<MeshCollar::Point> points;
  // The path is x = 0.5, 1, 2, 3, 3.5. Its five points ask for five intervals, not four, so the
  // length of 3 is cut into steps of 0.6.
  collar.getPoints(at(0.5, 0), at(3.5, 0), params, 0, true, points);
  ASSERT_EQ(points.size(), 6);  // a path of five points
  for (int i = 0; i < 6; ++i) {
    expectNear(points[i].position - Point(), {0.5 + i * 0.6, 0, 0});
    expectNear(points[i].direction, {0, 1, 0});
    expectNear(points[i].normal, {0, 0, -1});
  }

  params.intervalsFromPath = false;
  // Without a number of intervals the path's own points come back, replacing the six from before.
  // Index 2 is (4, 0), where the direction lies halfway between those of the two edges, (0, 1) and
  // (-1, 0).
  collar.getPoints(at(2, 0), at(4, 2), params, 0, true, points);
  ASSERT_EQ(points.size(), 5);
  expectNear(points[2].direction, Vector(-1, 1, 0) / std::sqrt(2));  // the corner
  expectNear(points[4].direction, {-1, 0, 0});

  params.numIntervals = 8;
  // Steps of 0.5 put points 3 and 5 at (4, 0.5) and (3.5, 0), on either side of the corner. Going
  // against the loop must not turn the direction out of the mesh.
  collar.getPoints(at(4, 2), at(2, 0), params, 0, false, points);
  ASSERT_EQ(points.size(), 9);
  expectNear(points[3].direction, {-1, 0, 0});  // a corner has no say in its edges
  expectNear(points[5].direction, {0, 1, 0});
}

TEST_F(MeshCollarTest, FramesOfALargeSlantedSheet) {
  for (int v = 0; v < 25; ++v) {
    const double x = v % 5, y = v / 5;
    m_sheet.getVertices()[v].set(1e5 * x, 1e5 * y + 3e4 * x, 7e4 * x);
  }
  MeshCollar::Params params;
  params.intervalsFromPath = false;
  params.numIntervals = 7;
  kr::vector<MeshCollar::Point> points;
  MeshCollar(m_sheet, m_adjacency, m_boundaries)
      .getPoints(at(0.5, 0), at(3.5, 0), params, 0, true, points);
  ASSERT_EQ(points.size(), 8);
  // Rows now run along (10, 3, 7) and columns along y. Their cross product points along (7, 0,
  // -10), against the triangles, and is not of unit length because the two are not perpendicular.
  const Vector along = Vector(10, 3, 7).normalized(), normal = cross(Vector::yAxis, along);
  for (const MeshCollar::Point& p : points) {
    expectNear(p.normal, normal.normalized());
    expectNear(p.direction, cross(along, p.normal));
  }
}

// The sheet bent around a cylinder.
TEST_F(MeshCollarTest, Curvature) {
  MeshCollar::Params params;
  params.computeCurvature = true;
  params.intervalsFromPath = false;
  kr::vector<MeshCollar::Point> points;
  const MeshCoord a = at(0, 3), b = at(0, 1);
  for (const double radius : {1e9, 5.0}) {
    for (int v = 0; v < 25; ++v) {
      // An angle of 1 / radius for each column keeps the columns one apart along the arc. At 1e9
      // the cosine rounds to 1 and the sheet is flat; at 5 the section's curvature is 0.2, and
      // half of that is the 0.1 expected below.
      const double angle = v % 5 / radius;
      m_sheet.getVertices()[v].set(radius * std::sin(angle), double(v / 5),
                                   radius * (std::cos(angle) - 1));
    }
    testing::internal::CaptureStdout();
    MeshCollar(m_sheet, m_adjacency, m_boundaries).getPoints(a, b, params, 0, true, points);
    EXPECT_EQ(testing::internal::GetCapturedStdout().substr(0, 13), "curvature: 0.");
    ASSERT_EQ(points.size(), 3);
    for (const auto& p : points) EXPECT_NEAR(p.curvature, radius > 5 ? 0 : 0.1, 0.01);
  }
}

TEST_F(MeshCollarTest, Curves) {
  std::deque<MeshCoord> coords;
  for (int i = 0; i < 9; ++i) coords.push_back(at(i / 2.0, 2));
  const MeshCurve curve(coords, false);
  const MeshCollar collar(m_sheet, m_adjacency, m_boundaries);
  kr::vector<MeshCollar::Point> points;
  collar.getPoints({}, curve, points);
  ASSERT_EQ(points.size(), 9);
  for (int i = 0; i < 9; ++i) {
    expectNear(points[i].position - Point(), {i / 2.0, 2, 0});
    expectNear(points[i].direction, {0, 1, 0});
    expectNear(points[i].normal, {0, 0, -1});
  }
  // The curve has a point every 0.5. A stretch is its two ends and the curve's points strictly
  // between them, in the order of the curve: 0.75 to 1.75 takes in 1 and 1.5. An end on a curve
  // point is not doubled, and a stretch without length is empty.
  const struct {
    double from, to;
    std::vector<double> x;
  } cases[] = {{0.75, 1.75, {0.75, 1, 1.5, 1.75}},
               {1.75, 0.75, {0.75, 1, 1.5, 1.75}},
               {1, 2, {1, 1.5, 2}},
               {0.6, 0.9, {0.6, 0.9}},
               {0, 0.25, {0, 0.25}},
               {3, 3, {}}};
  for (const auto& c : cases) {
    points.clear();
    collar.getPoints(at(c.from, 2), at(c.to, 2), {}, curve, points);
    ASSERT_EQ(points.size(), int(c.x.size())) << c.from << " " << c.to;
    for (int i = 0; i < points.size(); ++i) EXPECT_NEAR(points[i].position.x, c.x[i], 1e-9);
  }
  points.clear();
  collar.getPoints({}, MeshCurve(), points);
  collar.getPoints(at(1, 2), at(2, 2), {}, MeshCurve(), points);
  EXPECT_TRUE(points.isEmpty());
}

}  // namespace
}  // namespace krGeom
