/*
 * Checks the side test on closed, dented, open, sharp and empty meshes, and the ray search on a
 * square and a sheet. The caches supply the octrees and triangle lists that the queries refer to,
 * so each lives as long as its query. Expected sides follow from simple geometry.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <span>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/making/MeshPrimitives.h"
#include "geometry/mesh/queries/MeshPtInside.h"

namespace krGeom {
namespace {

TEST(MeshPtInside, KnowsTheSides) {
  const float range[] = {-1, 1};
  CompactMesh cube, notched = test::makeSphere(4);
  constructCube(range, cube);
  // The top at z = 1 moves to -0.5, so on the axis the solid is left between -1 and -0.5: -0.7 is
  // inside and -0.3 outside.
  for (int v = 0; v < notched.getNumVertices(); ++v) {  // pushed in from above
    MeshVertex& p = notched.getVertices()[v];
    if (p.z > 0) p.z = -p.z / 2;
  }
  // The sphere's normals no longer fit; near the rim they could point against the dented surface
  // and make evaluate() turn triangles round.
  notched.deleteNormals();
  // The test point at z = 1.005 is within the tolerance of the box but far from the open rim, so
  // the box without tolerance decides.
  CompactMesh open = cube;  // above
  int kept = 0;
  for (const MeshTriangle& t : std::span(cube.getTriangles(), cube.getNumTriangles())) {
    const auto isAbove = [&](int v) { return cube.getVertices()[v].z > 0; };
    if (!std::ranges::all_of(t.vertices, isAbove)) open.getTriangles()[kept++] = t;
  }
  open.resizeTriangleArray(kept);
  const struct {
    const CompactMesh& mesh;
    krLinear::Point p;
    MeshPtInside::Result result;
  } cases[] = {
      {open, {0.1, 0, 1.005}, MeshPtInside::kOutside},
      {cube, {0, 0, 0}, MeshPtInside::kInside},
      {cube, {0.9, 0.1, 0}, MeshPtInside::kInside},
      {cube, {0.999, 0, 0}, MeshPtInside::kOnSurface},
      {cube, {1.001, 0, 0}, MeshPtInside::kOnSurface},
      {cube, {1.5, 0, 0}, MeshPtInside::kOutside},
      {notched, {0, 0, -0.7}, MeshPtInside::kInside},
      {notched, {0, 0, -0.3}, MeshPtInside::kOutside},
      {{}, {0, 0, 0}, MeshPtInside::kOutside},
  };
  for (const auto& c : cases) {
    SimpleMeshCache cache;
    MeshPtInside test(c.mesh, *cache.getOctree(c.mesh, 0), *cache.getOctreeTris(c.mesh), 0.01);
    EXPECT_EQ(MeshPtInside(test).evaluate(c.p), c.result) << c.p.x << " " << c.p.z;
  }
}

// With coordinates from 0 to 1, just the slanted face x + y + z = 1 separates the points from the
// solid, so their sum gives the expected side. The second pass adds vertex normals, which must not
// change the results.
TEST(MeshPtInside, SharpSolids) {
  const MeshVertex corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  const MeshTriangle triangles[] = {{0, 2, 1}, {0, 1, 3}, {0, 3, 2}, {1, 2, 3}};
  CompactMesh mesh(4, corners, nullptr, nullptr, nullptr);
  mesh.copyTriangles(4, triangles);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0, 1);
  for (const bool withNormals : {false, true}) {
    if (withNormals) meshComputeNormals(mesh);
    SimpleMeshCache cache;
    MeshPtInside test(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh), 1e-9);
    for (int i = 0; i < 300; ++i) {
      const krLinear::Point p(number(random), number(random), number(random));
      ASSERT_EQ(test.evaluate(p) == MeshPtInside::kInside, p.x + p.y + p.z < 1) << i;
    }
  }
}

TEST(MeshRayIntersect, FindsHits) {
  // The frustum is 0.02 wide, starts at height z and reaches 50 down, so its middle ray goes down
  // through (x, 0.3).
  const auto shoot = [](const CompactMesh& mesh, double x, double z, krLinear::PointFlt& hit) {
    krLinear::Point corners[8];
    for (int i = 0; i < 8; ++i) {
      const double dx = i % 4 == 1 || i % 4 == 2 ? 0.01 : -0.01, dy = i % 4 > 1 ? 0.01 : -0.01;
      corners[i] = {x + dx, 0.3 + dy, i < 4 ? z : z - 50};
    }
    SimpleMeshCache cache;
    int triangle = -1;
    const bool isHit = meshRayIntersect(mesh, *cache.getOctree(mesh, 0), *cache.getAdjTris(mesh),
                                        Frustum(corners), hit, &triangle);
    EXPECT_EQ(triangle >= 0, isHit);
    return isHit;
  };
  CompactMesh large;
  const float range[] = {-100, 100};
  constructSquare(range, 5, 2, large, false);
  // A value that no hit here gives, to show that a miss leaves it alone.
  krLinear::PointFlt hit(7, 7, 7);
  EXPECT_FALSE(shoot(large, 0.2, 4, hit));  // behind the origin
  EXPECT_FALSE(shoot(large, 200, 9, hit));
  EXPECT_EQ(hit.x, 7);
  EXPECT_TRUE(shoot(large, 0.2, 9, hit));  // far from every vertex
  EXPECT_NEAR(hit.x, 0.2, 1e-5);
  EXPECT_NEAR(hit.z, 5, 1e-5);
  EXPECT_TRUE(shoot(test::makeSheet(9), 4.2, 9, hit));
}

}  // namespace
}  // namespace krGeom
