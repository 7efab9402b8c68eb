/*
 * Lays curves into a flat octagon, a ball and odd single faces, then judges the result by
 * measuring the mesh. deepestStraddle tells how far triangles still reach across a curve, which is
 * near 0 once edges run along it. measure adds up the area, which cutting must not change, and
 * checks the mesh for faults on the way. The scorer holds only a pointer, so each test keeps its
 * mesh alive beside it.
 */
#include "geometry/topo/SplitTopoMesh.h"
#include "modeldefn/curvenet/meshtools/ScoreCurve.h"
#include "modeldefn/curvenet/meshtools/TestCages.h"
#include "modeldefn/curvenet/utilities/Circles.h"

namespace krModeling::test {
namespace {

// The square around it has an area of 30 * 30 = 900, and each of the four cut corners takes away
// 10 * 10 / 2 = 50.
void addOctagon(krGeom::TopoMesh& mesh, double scale = 1) {  // of area 700
  std::vector<Point> corners{{-5, -15, 0}, {5, -15, 0}, {15, -5, 0}, {15, 5, 0},
                             {5, 15, 0},   {-5, 15, 0}, {-15, 5, 0}, {-15, -5, 0}};
  for (Point& corner : corners) corner = Point() + scale * corner.asVector();
  addFace(mesh, corners);
}

// How far a face reaches out on both sides of the curve where a function is 0.
double deepestStraddle(const krGeom::TopoMesh& mesh, const std::function<double(Point)>& side) {
  double deepest = 0;
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next())
    visitTriangles(face, [&](TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
      const auto [low, high] = std::minmax({side(a.point()), side(b.point()), side(c.point())});
      // A triangle on one side of the curve gives 0 or less and changes nothing. Values of -0.01,
      // 2 and 3 give 0.01, the smaller of the two reaches.
      deepest = std::max(deepest, std::min(-low, high));
    });
  return deepest;
}

TEST(ScoreCurve, EdgesComeToRunAlongEachCurveAtAnySize) {
  // The scorer's tolerances shrink with meshes below a size of 100 and stay fixed above it. The
  // octagon's box has a diagonal of about 42 at scale 1 and 4243 at scale 100, so both ranges are
  // met.
  for (double scale : {1e-4, 1.0, 100.0}) {
    SCOPED_TRACE(scale);
    krGeom::TopoMesh mesh;
    addOctagon(mesh, scale);
    TopoMeshScoreCurve score(mesh);
    const double y = 1.7 * scale, radius = 9 * scale;
    const nqCompactSpline across = line({-20 * scale, y, 0}, {20 * scale, y, 0});
    ASSERT_TRUE(score(across, krLinear::Normal::zAxis));
    // The copy points to the same mesh, so the circle is laid into the quads that the first call
    // left.
    ASSERT_TRUE(
        TopoMeshScoreCurve(score)(nqCompactSpline(arc(radius, 2 * kPi)), krLinear::Normal::zAxis));
    EXPECT_LT(deepestStraddle(mesh, [&](Point p) { return p.y - y; }), 0.02 * scale);
    EXPECT_LT(deepestStraddle(mesh, [&](Point p) { return std::hypot(p.x, p.y) - radius; }),
              0.03 * scale);
    EXPECT_NEAR(measure(mesh).area / (scale * scale), 700, 1e-6);
  }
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
    // The distance from the axis through the ball's centre along the view, less the radius. It is
    // 0 on the near and the far side of the ball alike, so both layers must be cut.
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
    // The octagon falls into 8 - 2 = 6 triangles and each of these into 3 quads. The first line
    // misses the mesh, and the second ends inside it, so it is trimmed away.
    EXPECT_EQ(mesh.numFaces(), 18);
  }
}

TEST(ScoreCurve, FacesOfAnyShapeKeepTheirArea) {
  struct {
    std::vector<Point> corners;
    nqCompactSpline curve;
    double area;
  } cases[] = {
      {{{2, -1, 0}, {0.5, 0, 0}, {2, 1, 0}, {0, 0, 0}}, line({1, -2, 0}, {1, 2, 0}), 0.5},
      {{{0, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}, {1, 2, 0}, {0, 2, 0}},
       line({-1, 0.3, 0}, {3, 0.3, 0}),
       3},
      {{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {1, 1, 0}}, line({0.5, -1, 0}, {0.5, 2, 0}), 1},
  };
  for (auto& [corners, curve, area] : cases) {
    // Lets every corner be the first once, because a quad's cut starts at its first corner, and
    // that may be the hollow one or the one on a straight side.
    for (size_t first = 0; first < corners.size(); ++first) {
      krGeom::TopoMesh mesh;
      addFace(mesh, corners);
      EXPECT_TRUE(TopoMeshScoreCurve(mesh)(curve, krLinear::Normal::zAxis));
      EXPECT_NEAR(measure(mesh).area, area, 1e-9) << corners.size() << " corners from " << first;
      std::ranges::rotate(corners, corners.begin() + 1);
    }
  }
}

}  // namespace
}  // namespace krModeling::test
