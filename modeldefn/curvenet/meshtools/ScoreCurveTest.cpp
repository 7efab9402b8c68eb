#include "modeldefn/curvenet/meshtools/ScoreCurve.h"
#include "modeldefn/curvenet/meshtools/TestCages.h"

namespace krModeling::test {
namespace {

void addOctagon(krGeom::TopoMesh& mesh) {  // of area 700
  addFace(mesh, {{-5, -15, 0},
                 {5, -15, 0},
                 {15, -5, 0},
                 {15, 5, 0},
                 {5, 15, 0},
                 {-5, 15, 0},
                 {-15, 5, 0},
                 {-15, -5, 0}});
}

// How far a face reaches out on both sides of the curve where a function is 0.
double deepestStraddle(const krGeom::TopoMesh& mesh, const std::function<double(Point)>& side) {
  double deepest = 0;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next())
    visitTriangles(face, [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      const auto [low, high] = std::minmax({side(a.point()), side(b.point()), side(c.point())});
      deepest = std::max(deepest, std::min(-low, high));
    });
  return deepest;
}

TEST(ScoreCurve, EdgesComeToRunAlongEachCurve) {
  krGeom::TopoMesh mesh;
  addOctagon(mesh);
  TopoMeshScoreCurve score(mesh);
  const nqCompactSpline across = line({-20, 1.7, 0}, {20, 1.7, 0}), ring(arc(9, 2 * kPi));
  ASSERT_TRUE(score(across, krLinear::Normal::zAxis));
  ASSERT_TRUE(TopoMeshScoreCurve(score)(ring, krLinear::Normal::zAxis));
  EXPECT_LT(deepestStraddle(mesh, [](Point p) { return p.y - 1.7; }), 0.02);
  EXPECT_LT(deepestStraddle(mesh, [](Point p) { return std::hypot(p.x, p.y) - 9; }), 0.03);
  EXPECT_NEAR(measure(mesh).area, 700, 1e-6);
}

TEST(ScoreCurve, ACurveThatDividesNothingOnlyRefinesTheMesh) {
  for (const nqCompactSpline& curve :
       {line({-20, 40, 0}, {20, 40, 0}), line({-3, 1, 0}, {20, 1, 0}), nqCompactSpline()}) {
    krGeom::TopoMesh mesh;
    addOctagon(mesh);
    EXPECT_FALSE(TopoMeshScoreCurve(mesh)(curve, krLinear::Normal::zAxis));
    EXPECT_EQ(mesh.numFaces(), 18);
  }
}

}  // namespace
}  // namespace krModeling::test
