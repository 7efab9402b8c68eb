/*
 * Builds cages from one curve in all three spine modes and recomputes the spine from their
 * vertices, to show that the cage follows the curve, mirrors exactly and has no open edge.
 */
#include "modeldefn/curvenet/meshtools/SymmetricShape.h"
#include "modeldefn/curvenet/meshtools/TestCages.h"

namespace krModeling::test {
namespace {

// The plane y = 1, so that a point's image has the height 2 - y.
const krLinear::Plane kMirror({0, 1, 0}, krLinear::Normal::yAxis);

// Taper and thickness lie out of range on purpose: they are clamped to 0.45 and 1, and the
// expected numbers below rest on that.
bool build(krGeom::TopoMesh& mesh, const nqCompactSpline& curve, Vertices& vertices, int mode) {
  return TopoMesh::createSymmetricShape(Tolerances::defaultUnitLength(), mesh, curve, kMirror,
                                        vertices, 0.9, 0.5, mode);
}

TEST(SymmetricShape, IsAClosedMirroredCageAroundTheCurve) {
  for (int mode : {0, 1, 2})
    for (double endY : {3, 1}) {  // also with the ends on the plane, and straight towards it
      SCOPED_TRACE(testing::Message() << mode << " " << endY);
      const Point start{0, endY, 0};
      krGeom::TopoMesh mesh;
      // One entry is there beforehand, to show that the cage's vertices are appended after it.
      Vertices vertices(1);
      ASSERT_TRUE(build(mesh, splineOnPoints({{start, {0, 9, 0}, {20, 9, 0}, {20, endY, 0}}}, 3),
                        vertices, mode));
      // The single span is rebuilt into four, which have 4 + 3 = 7 control points; mode 0 adds one
      // beyond each end.
      const int n = mode == 0 ? 9 : 7;
      ASSERT_EQ(vertices.size(), 1 + 6 * n);
      EXPECT_EQ(mesh.numFaces(), 6 * n - 2);
      EXPECT_EQ(measure(mesh).openEdges, 0);

      const auto point = [&](int i, int k) { return vertices[1 + 6 * i + k].point().asVector(); };
      const auto spine = [&](int i) { return (point(i, 0) + 4 * point(i, 1) + point(i, 2)) / 6; };
      // The weights 1, 4, 1 first lead across the rings to the spine, then along the spine to the
      // start of the curve.
      EXPECT_LT(distance((spine(0) + 4 * spine(1) + spine(2)) / 6, start.asVector()), 1e-9);
      EXPECT_NEAR(point(0, 0).z, distance(spine(0), spine(1)) / 2, 1e-9);
      // A taper of 0.45 leaves 1 - 2 * 0.45 = 0.1 of the height above the plane.
      EXPECT_NEAR(point(3, 0).y - 1, 0.1 * (spine(3).y - 1), 1e-9);
      for (int i = 0; i < n; ++i) {
        EXPECT_GT(point(i, 0).z, 0.5);
        for (int k = 0; k < 3; ++k)
          EXPECT_LT(distance(point(i, 5 - k), {point(i, k).x, 2 - point(i, k).y, point(i, k).z}),
                    1e-12);
      }
    }
}

TEST(SymmetricShape, BadInputChangesNothing) {
  krGeom::TopoMesh mesh;
  Vertices vertices;
  EXPECT_FALSE(build(mesh, {}, vertices, 1));
  EXPECT_FALSE(build(mesh, line({0, 2, 0}, {9, 2, 0}), vertices, 3));
  EXPECT_EQ(mesh.numVertices(), 0);
}

}  // namespace
}  // namespace krModeling::test
