/*
 * Picks on small networks whose hits can be worked out by hand. The first two tests shoot at
 * faces: init() takes the face, and later calls of update() go on with it, also from a copy of the
 * picker. The last test gives two faces their surfaces, then asks for points on their common edge
 * and for mean normals there and at a vertex.
 */
#include "modeldefn/curvenet/editing/RayPicking.h"
#include "modeldefn/surfalign/TestShapes.h"
#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"
#include "modeldefn/toponet/surfaces/PullBack.h"

namespace krModeling::CNetTopo::test {
namespace {

using krLinear::Normal;

// A square wall at x = 2 on a surface that is folded back to x = -2, where the face is not.
Face addWallOnAFold(Topology& t) {
  const Face face = addPolygon(t, {{2, 0, 1}, {2, 1, 1}, {2, 1, 2}, {2, 0, 2}});
  // The profile runs along x = 2 from y = -3 to 3, crosses over and comes back along x = -2, so a
  // ray along x at y = 0.5 can meet the surface twice.
  const Vector corners[] = {{2, -3, 0}, {2, 3, 0}, {-2, 3, 0}, {-2, -3, 0}};
  const krNQ::OwnedSpline profile = nqv::uniformSpline(1, 3);
  nqv::setControlPoints(profile, corners);
  const krNQ::OwnedSurface fold(nq_srf_extr_bs(profile, &Vector::zAxis.x, 4, 0, 4));
  setSurfaceAndPullBack(t, tolerances(), face, compactSurface(fold), kModReplaced);
  return face;
}

TEST(RayPicking, TakesTheFirstHitInsideTheFaceOrElseItsNearestEdge) {
  Topology t;
  const Face wall = addWallOnAFold(t);
  rayCnetIntersector picker(t, tolerances());
  Point hit;
  Normal normal;
  // No init() has supplied a face yet, and the one named here is not used.
  EXPECT_FALSE(picker.update({-9, 0.5, 1.5}, {1, 0, 0}, wall, hit, normal));
  // From x = -9 the ray first meets the sheet at x = -2, outside the face, and must go on to the
  // wall at x = 2.
  ASSERT_TRUE(picker.init({-9, 0.5, 1.5}, {1, 0, 0}, wall, hit, normal));
  EXPECT_LT(distance(hit, Point(2, 0.5, 1.5)), 1e-9);
  EXPECT_NEAR(normal.x, 1, 1e-12);

  rayCnetIntersector copy = picker;
  ASSERT_TRUE(copy.update({9, 0.25, 3}, {-2, 0, 0}, {}, hit, normal));
  EXPECT_LT(distance(hit, Point(2, 0.25, 2)), 1e-6);
  // The copy shot this ray, so the original knows its parameters only through the shared state; v
  // equals z on this surface.
  EXPECT_NEAR(picker.hitParams().y, 3, 1e-9);
  EXPECT_FALSE(picker.update({9, 0.5, 1.5}, {1, 0, 0}, wall, hit, normal));
  EXPECT_FALSE(picker.init({9, 0.5, 1.5}, {-1, 0, 0}, addSquare(t), hit, normal));
  EXPECT_FALSE(picker.init({9, 0.5, 1.5}, {-1, 0, 0}, {}, hit, normal));

  const auto ring = FaceIsoparamExtractor(wall).extract(3, FaceIsoparamExtractor::kConstantV);
  EXPECT_EQ(surfalign::test::at(ring.get(), 1), Vector(-2, -3, 3));
  EXPECT_FALSE(FaceIsoparamExtractor({}).extract(0, FaceIsoparamExtractor::kConstantU));
}

// The ray passes the near rim of a small tube well within the tolerance.
TEST(RayPicking, AHitComesBeforeANearMiss) {
  Topology t;
  const krNQ::OwnedSurface tube = surfalign::test::cylinder(0.01, 2 * surfalign::test::kPi, 0.01);
  rayCnetIntersector picker(t, tolerances());
  Point hit;
  Normal normal;
  const Face face = t.allocFace(compactSurface(tube));
  // At x = 0.01 the ray is at z = 0.0115 - 0.02 * 0.05 = 0.0105, just 0.0005 above the rim; it
  // then hits the far side at z = 0.0095.
  ASSERT_TRUE(picker.init({0.03, 0, 0.0115}, {-1, 0, -0.05}, face, hit, normal));
  EXPECT_LT(distance(hit, Point(-0.01, 0, 0.0095)), 1e-9);
  ASSERT_TRUE(picker.update({0.03, 0, 0.0105}, {-1, 0, 0}, face, hit, normal));
  EXPECT_NEAR(hit.z, 0.01, 1e-9);
}

TEST(RayPicking, EdgesAndVerticesHaveTheMeanNormalOfTheirFaces) {
  Topology t;
  const auto v =
      addVertices(t, {{0, 0, 0}, {0, 4, 0}, {-1, 4, 0}, {-1, 0, 0}, {0, 0, -1}, {0, 4, -1}});
  const Face top = addLoop(t, t.allocFace(nullptr), {v[0], v[1], v[2], v[3]}).face();
  const Face side = addLoop(t, t.allocFace(nullptr), {v[1], v[0], v[4], v[5]}).face();
  const Edge ridge = commonEdge(v[0], v[1]);
  Point hit;
  Normal normal;
  EXPECT_FALSE(rayEdgeIntersection({-0.1, 1, 5}, {0, 0, -1}, ridge, hit, normal));
  EXPECT_FALSE(vertexNormal(v[0], normal));

  setPlanarCapSurface(t, top, {{}, Vector::xAxis, Vector::yAxis, true}, 9);
  setPlanarCapSurface(t, side, {{}, Vector::zAxis, Vector::yAxis, true}, 9);
  // The cap's z cross y is -x, against the +x of the loop; without turning it the mean would lie
  // along (-1, 0, 1).
  ASSERT_TRUE(side.reversed());
  // The edge is only a part of its curve.
  const double from[] = {0, -4, 0}, to[] = {0, 8, 0};
  const krNQ::OwnedSpline longer(nq_bs_line_t2pt(-4, 8, from, to, 3));
  t.setCurve(ridge, compactSpline(longer.get()), 0, 4, false);
  // For the aim at y = 6 the longer line would offer y = 6, but the edge ends at y = 4.
  for (const auto& [aim, reached] : {std::pair(1.0, 1.0), std::pair(6.0, 4.0)}) {
    ASSERT_TRUE(rayEdgeIntersection({-0.1, aim, 5}, {0, 0, -1}, ridge, hit, normal));
    EXPECT_LT(distance(hit, Point(0, reached, 0)), 1e-6);
    EXPECT_NEAR(normal * Normal(1, 0, 1), 1, 1e-12);
  }
  ASSERT_TRUE(vertexNormal(v[0], normal));
  EXPECT_NEAR(normal * Normal(1, 0, 1), 1, 1e-12);
  EXPECT_FALSE(rayEdgeIntersection({1, 1, 5}, {0, 0, 1}, ridge, hit, normal));
  EXPECT_FALSE(rayEdgeIntersection({1, 1, 5}, {0, 0, -1}, {}, hit, normal));
  EXPECT_FALSE(vertexNormal({}, normal));
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
