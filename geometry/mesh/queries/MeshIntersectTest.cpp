/*
 * Checks the searches for crossing triangles and for points on a circle, partly against brute
 * force over all triangles and partly against small cases worked out by hand. Each mesh is held
 * together with its octree and the triangles of the leaves, which the searches refer to and need
 * alive. Several result containers start with old entries, which shows whether a search replaces,
 * keeps or extends what it is given.
 */
#include <gtest/gtest.h>

#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/queries/MeshCircleIntersect.h"
#include "geometry/mesh/queries/MeshIntersect.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "geometry/space/PlaneCut.h"
#include "geometry/space/TriangleTests.h"
#include "krLinear/operations.h"
#include "krThread/Pool.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;

// The octree is built from the member mesh, not from the argument, so mesh has to be declared
// first.
struct Searchable {
  CompactMesh mesh;
  Octree octree;
  OctreeTris tris;

  explicit Searchable(const CompactMesh& m) : mesh(m), octree(test::makeOctree(mesh, 16)) {
    computeOctreeTris(mesh, octree, tris);
  }
  Point corner(int triangle, int i) const {
    return mesh.getVertices()[mesh.getTriangles()[triangle][i]].asPoint();
  }
  Point at(const MeshCoord& coord) const {
    return coord.evaluate(mesh.getVertices(), mesh.getTriangles());
  }
};

TEST(MeshIntersect, SelfIntersectionsAgreeWithTryingAllPairs) {
  const Searchable soup(test::makeTriangleSoup(800, 0.15f));
  std::vector<std::pair<int, int>> expected;
  Point a, b;
  for (int i = 0; i < 800; ++i) {
    // j stays below i because the search reports the triangle with the higher number first. The
    // loops also produce the pairs in ascending order, so they need no sorting.
    for (int j = 0; j < i; ++j) {
      if (intersect(soup.corner(i, 0), soup.corner(i, 1), soup.corner(i, 2), soup.corner(j, 0),
                    soup.corner(j, 1), soup.corner(j, 2), a, b)) {
        expected.emplace_back(i, j);
      }
    }
  }
  // Without enough crossings the comparison below would prove little.
  ASSERT_GT(expected.size(), 100u);
  krThread::Pool pool(3);
  MeshIntersect search(soup.mesh, soup.octree, soup.tris);
  // The outcome must not depend on the pool that runs the search.
  for (krUtil::ThreadPool* installed : {(krUtil::ThreadPool*)nullptr, (krUtil::ThreadPool*)&pool}) {
    krUtil::ThreadPool::install(installed);
    krUtil::Progress progress;
    // The five old entries must vanish. If one stayed, the entries would no longer pair up as k
    // and k + 1.
    std::deque<MeshIntersectPair> result(5);
    search.selfIntersect(progress, result);
    std::vector<std::pair<int, int>> found;
    for (std::size_t k = 0; k < result.size(); k += 2) {
      found.emplace_back(result[k].start.triangle, result[k + 1].start.triangle);
      // The two sides hold weights in different triangles, yet must describe the same place in
      // space.
      EXPECT_LT(distance(soup.at(result[k].end), soup.at(result[k + 1].end)), 1e-6);
    }
    EXPECT_TRUE(std::is_sorted(found.begin(), found.end(),
                               [](const auto& p, const auto& q) { return p.first < q.first; }));
    std::sort(found.begin(), found.end());
    EXPECT_EQ(found, expected);
  }
  krUtil::ThreadPool::install(nullptr);

  krUtil::Progress cancelled;
  // Cancelled before it starts, so no chunk searches anything and an empty result replaces the old
  // one.
  cancelled.cancel();
  std::deque<MeshIntersectPair> result;
  search.selfIntersect(cancelled, result);
  EXPECT_TRUE(result.empty());
}

// All of them lie in one leaf, where comparing each with each would take minutes.
TEST(MeshIntersect, TrianglesWithoutAreaAreNotCompared) {
  CompactMesh sheet = test::makeSheet(200);
  std::fill_n(sheet.getVertices(), sheet.getNumVertices(), MeshVertex{1, 2, 3});
  const Searchable point(sheet);
  krUtil::Progress progress;
  std::deque<MeshIntersectPair> result;
  MeshIntersect(point.mesh, point.octree, point.tris).selfIntersect(progress, result);
  EXPECT_TRUE(result.empty());
}

TEST(MeshIntersect, OtherMeshInItsOwnFrame) {
  // The matrix moves the flat triangle by 0.5 along x, while the upright one stays in the plane x
  // = 0. They meet at z = 0 from y = -1 to y = 0, a segment of length 1. In the flat triangle's
  // own frame this lies at x = -0.5.
  const MeshVertex flat[] = {{-1, -1, 0}, {2, -1, 0}, {-1, 2, 0}};
  const MeshVertex upright[] = {{0, 0, -1}, {0, 0, 1}, {0, -5, 0}};
  const MeshTriangle triangle{{0, 1, 2}};
  CompactMesh a(3, flat, nullptr, nullptr, nullptr), b(3, upright, nullptr, nullptr, nullptr);
  a.copyTriangles(1, &triangle);
  b.copyTriangles(1, &triangle);
  const Searchable first(a), second(b);
  krLinear::AffineMatrix matrix;
  matrix.translate(0.5, 0, 0);
  krUtil::Progress progress;
  std::deque<MeshIntersectPair> onA(3), onB(3);
  MeshIntersect search(first.mesh, first.octree, first.tris);
  search.intersect(second.mesh, second.octree, second.tris, matrix, progress, onA, onB);
  ASSERT_EQ(onA.size(), 1u);
  ASSERT_EQ(onB.size(), 1u);
  EXPECT_NEAR(first.at(onA[0].start).x, -0.5, 1e-9);
  EXPECT_NEAR(second.at(onB[0].start).x, 0, 1e-9);
  EXPECT_NEAR(distance(first.at(onA[0].start), first.at(onA[0].end)), 1, 1e-9);

  // The flat triangle now lies at z = 9, far above the upright one, which ends at z = 1. A search
  // that got past the test of the root boxes would have cleared both results.
  matrix.translate(0, 0, 9);
  search.intersect(second.mesh, second.octree, second.tris, matrix, progress, onA, onB);
  EXPECT_EQ(onA.size(), 1u);  // untouched
}

TEST(MeshCircleIntersect, PointsOnTriangles) {
  const Searchable soup(test::makeTriangleSoup(3000, 0.2f));
  const krLinear::Plane plane(Point(0.1, 0, 0), krLinear::Normal(1, 2, 3));
  MeshCircleIntersect search(soup.mesh, soup.octree, soup.tris, 1e-6);
  kr::vector<Point> points(1);
  search(plane, 0.7, points);
  EXPECT_GT(points.size(), 20);
  // Entry 0 was there before the search, which appends, so checking starts at 1.
  for (int i = 1; i < points.size(); ++i) {
    EXPECT_NEAR(distance(points[i], plane.point), 0.7, 1e-9);
    EXPECT_NEAR(plane.eval(points[i]), 0, 1e-9);
  }
  int expected = 0;
  for (int t = 0; t < 3000; ++t) {
    const Point a = soup.corner(t, 0), b = soup.corner(t, 1), c = soup.corner(t, 2);
    Point crossings[2];
    // n is lowered before the body runs, so two crossings are visited as 1, then 0.
    for (int n = circlePlaneIntersect(plane, 0.7, {a, b, c}, crossings); n-- > 0;) {
      MeshCoordBase foot;
      foot.setFromPoint(a, b, c, crossings[n]);
      // Counts a crossing only if it lies strictly inside the triangle, where all three weights
      // are positive.
      expected += foot.w[0] > 0 && foot.w[1] > 0 && foot.w[2] > 0;
    }
  }
  EXPECT_EQ(points.size() - 1, expected);
  const int numBefore = points.size();
  // A circle that meets no triangle must add nothing and keep the earlier points.
  search({Point(5, 5, 5), krLinear::Normal::zAxis}, 1, points);
  EXPECT_EQ(points.size(), numBefore);
}

}  // namespace
}  // namespace krGeom
