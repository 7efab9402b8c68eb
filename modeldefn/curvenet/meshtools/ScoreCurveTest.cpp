#include "geometry/topo/SplitTopoMesh.h"
#include "modeldefn/curvenet/meshtools/ScoreCurve.h"
#include "modeldefn/curvenet/meshtools/TestCages.h"
#include "modeldefn/curvenet/utilities/Circles.h"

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

TEST(ScoreCurve, RingsThatPassCloseToVerticesStayWhole) {
  const struct {
    krLinear::Normal view;
    double radius;
  } cases[] = {{krLinear::Normal(0.41381, -0.90959, 0.03762), 1.35088},
               {krLinear::Normal(-0.29066, 0.10915, -0.95058), 1.18276},
               {krLinear::Normal(0.86056, 0.42703, 0.27765), 1.17730}};
  for (const auto& [view, radius] : cases) {
    const std::unique_ptr<krGeom::TopoMesh> ball(
        krGeom::constructSubdividedOctahedron({Point(), Vector::xAxis, Vector::yAxis, true}, 2, 2));
    const Vector side = view.orthogonalVector();
    const auto ring = zsCurveCircle::makeCircle(radius, {Point(), side, cross(view, side), true});
    EXPECT_TRUE(TopoMeshScoreCurve(*ball)(nqCompactSpline(ring.get()), view));
    const auto outside = [&](Point p) { return cross(p.asVector(), view).length() - radius; };
    EXPECT_LT(deepestStraddle(*ball, outside), 0.03) << radius;
  }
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
