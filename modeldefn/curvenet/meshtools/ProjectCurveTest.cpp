/*
 * Casts polylines onto small meshes and compares the number and lengths of the curves with values
 * worked out by hand. One helper builds the adjacency that the projection needs, casts along z and
 * returns a length for each curve, checking on the way that curves and chains agree. The meshes go
 * from a flat sheet to a sphere, an upright wall, a sliver and a slit, where it is delicate
 * whether a triangle is cut once and whether pieces join. The last test calls the merging step by
 * itself.
 */
#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/meshtools/ProjectCurve.h"

namespace krModeling::test {
namespace {

// The lengths of the curves, which must run through the places of their chains.
std::vector<double> castDown(const krGeom::CompactMesh& mesh, const std::vector<float>& points) {
  krGeom::MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // The share for snapping keeps its default of 0.1, so that vertices within 1e-5 of a segment
  // count as on it.
  MeshProjectCurveData data{
      int(points.size() / 3), points.data(), &mesh, &adjacency, {0, 0, -1}, 1e-4, {}, {}};
  meshProjectCurve(data);
  std::vector<double> lengths;
  for (const auto& curve : data.curves) {
    double t = 0;
    // One length is added per curve, so their number so far is also the index of the current
    // chain.
    for (const krGeom::MeshCoord& coord : data.meshCoords[lengths.size()]) {
      const Point place = coord.evaluate(mesh.getVerticesRaw(), mesh.getTrianglesRaw());
      // The points of a curve lie at the parameters 1, 2, 3 and so on, hence the increment before
      // use.
      EXPECT_LT(distance(place.asVector(), nqv::pointAt(curve.get(), ++t)), 1e-5);
    }
    lengths.push_back(nq_len_bs(curve.get(), 0, nullptr));
  }
  return lengths;
}

TEST(ProjectCurve, APolylineOverASheetKeepsItsLength) {
  // Heights play no part in the lengths. The second case has 10 from the sides 6 and 8, nothing
  // from the plumb step, whose plane is undefined, and 6.5 from the sides 6 and 2.5.
  const struct {
    const char* name;
    std::vector<float> points;
    double length;
  } cases[] = {{"inside one triangle", {5.6f, 5.1f, 3, 5.9f, 5.5f, 3}, 0.5},
               {"with a corner and a plumb step",
                {1.3f, 2.2f, 1, 7.3f, 10.2f, 5, 7.3f, 10.2f, 0, 13.3f, 7.7f, 0},
                16.5},
               {"along edges and over the rim", {-5, 4, 1, 50, 4, 1}, 19},
               {"through vertices", {0, 0, 1, 12, 16, 1}, 20},
               {"beside the sheet", {-5, 4, 1, -5, 9, 1}, 0},
               {"one point", {5, 4, 1}, 0}};
  for (const auto& c : cases) {
    const std::vector<double> lengths = castDown(krGeom::test::makeSheet(20), c.points);
    ASSERT_EQ(lengths.size(), c.length ? 1 : 0) << c.name;
    for (double length : lengths) EXPECT_NEAR(length, c.length, 1e-4) << c.name;
  }
}

TEST(ProjectCurve, ASphereIsMetOnBothSides) {
  const krGeom::CompactMesh sphere = krGeom::test::makeSphere(4);
  const std::vector<double> ring = castDown(sphere, {-2, 0.6f, 0, 2, 0.6f, 0});
  ASSERT_EQ(ring.size(), 1);
  // The plane y = 0.6 cuts a unit sphere in a circle of radius 0.8. The line reaches beyond it on
  // both sides, so the upper and lower halves join; the facets make the curve slightly shorter.
  EXPECT_NEAR(ring[0], 2 * kPi * 0.8, 0.03);
  // This line ends within the outline, so that the upper and the lower cut stay apart.
  EXPECT_EQ(castDown(sphere, {-0.3f, 0.6f, 0, 0.3f, 0.6f, 0}).size(), 2);
}

std::vector<float> operator+(std::vector<float> points, const std::vector<float>& more) {
  points.insert(points.end(), more.begin(), more.end());
  return points;
}

// Whose place is rounded to either side of it. The line may end, turn back or close there.
TEST(ProjectCurve, ALineWithAPointOnAnUprightWallRunsDownItOnce) {
  const krGeom::MeshVertex corners[] = {{1, 1, 0}, {8, 4, 0}, {1, 1, 5}, {8, 4, 5}};
  const krGeom::MeshTriangle triangles[] = {{{0, 1, 2}}, {{1, 3, 2}}};
  krGeom::CompactMesh wall(4, corners, nullptr, nullptr, nullptr);
  wall.copyTriangles(2, triangles);
  for (int i = 1; i < 40; ++i)
    for (float side : {-1.f, 1.f}) {
      // A point on the foot of the wall, up to rounding.
      const float x = 1 + 7 * i / 40.f, y = 1 + 3 * i / 40.f;
      const std::vector<float> end{x, y, 9}, aside{x - side, y + 3 * side, 9}, far{x, y + side, 9};
      // Both other points are on the same side of the wall, so it is met only at this one. In the
      // closed line the first and last points count as one, which keeps the last segment from
      // cutting the wall again.
      for (const auto& points : {end + aside, aside + end + far, end + aside + far + end}) {
        const std::vector<double> lengths = castDown(wall, points);
        ASSERT_EQ(lengths.size(), 1) << i;
        EXPECT_NEAR(lengths[0], 5, 1e-4) << i;
      }
    }
}

// It is flat, but shorter across than what counts as upright.
TEST(ProjectCurve, ALineMayHaveACornerBesideASliver) {
  // The strip is 5e-6 wide, half the distance within which vertices are snapped to.
  constexpr float kX = 5, kFar = kX + 5e-6f;
  const krGeom::MeshVertex corners[] = {{0, 0, 0},  {kX, 0, 0},  {kFar, 0, 0},  {10, 0, 0},
                                        {0, 10, 0}, {kX, 10, 0}, {kFar, 10, 0}, {10, 10, 0}};
  const krGeom::MeshTriangle triangles[] = {{{0, 1, 5}}, {{0, 5, 4}}, {{1, 2, 6}},
                                            {{1, 6, 5}}, {{2, 3, 7}}, {{2, 7, 6}}};
  krGeom::CompactMesh sheet(8, corners, nullptr, nullptr, nullptr);
  sheet.copyTriangles(6, triangles);
  for (int i = -5; i <= 8; ++i)
    for (const float slope : {-4.f, -1.f, 0.f, 1.f, 4.f}) {
      // Runs from 1e-5 before the strip to 1.1e-5 beyond it, so that the corner falls on either
      // side and, for i from 0 to 2, within it.
      const float x = kX + 2e-6f * float(i);
      const std::vector<double> lengths =
          castDown(sheet, {x - 1, 5, 1, x, 5, 1, x + 1, 5 + slope, 1});
      ASSERT_EQ(lengths.size(), 1) << i << " " << slope;
      EXPECT_NEAR(lengths[0], 1 + std::hypot(1, slope), 1e-4) << i << " " << slope;
    }
}

// Two triangles with one corner in common and a slit between them, which closes towards it.
TEST(ProjectCurve, ASlitIsCrossedOnlyAtItsEnd) {
  const krGeom::MeshVertex vertices[] = {
      {0, 0, 0}, {10, 0, 0}, {0, 10, 0}, {10, 0, 0}, {0, -10, 0}};
  const krGeom::MeshTriangle triangles[] = {{{0, 1, 2}}, {{0, 4, 3}}};
  krGeom::CompactMesh mesh(5, vertices, nullptr, nullptr, nullptr);
  mesh.copyTriangles(2, triangles);
  // Both cuts end at (4, 0), but the triangles share only the corner at the origin, as vertices 1
  // and 3 are distinct though in one place.
  EXPECT_EQ(castDown(mesh, {4, -3, 1, 4, 3, 1}).size(), 2);
  EXPECT_EQ(castDown(mesh, {-2, -4, 1, 2, 4, 1}).size(), 1);
}

TEST(ProjectCurve, PiecesJoinOnlyWhereTheirTrianglesTouch) {
  const krGeom::CompactMesh sheet = krGeom::test::makeSheet(5);
  const float a[] = {0, 0, 0}, b[] = {1, 0, 0}, c[] = {2, 0, 0};
  std::deque<krGeom::Segment> pieces{{a, b}, {b, c}};
  // The ends of piece k are entries 2k and 2k + 1 of the coordinates, where the merging looks up
  // their triangles.
  for (int k : {0, 1}) pieces[k].startId = 2 * k, pieces[k].endId = 2 * k + 1;
  kr::list<krNQ::NQSharedHandle<nq_spline>> curves;
  std::deque<std::deque<krGeom::MeshCoord>> chains;
  // The pieces meet at the same point both times and only the second one's triangle differs.
  // Results are appended: one joined curve first, then two separate ones, 3 in all.
  for (const auto& [triangle, total] : {std::pair(1, 1), std::pair(31, 3)}) {
    const std::deque<krGeom::MeshCoord> coords{{{}, 0}, {{}, 0}, {{}, triangle}, {{}, triangle}};
    MeshMergeSegments{sheet}(curves, chains, pieces, coords, 0.01);
    EXPECT_EQ(curves.size(), total);
    EXPECT_EQ(chains.size(), total);
  }
}

}  // namespace
}  // namespace krModeling::test
