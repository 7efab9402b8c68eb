/*
 * Checks the closest-point searches against trying every triangle of a random soup, then on small
 * cases with known answers. The searches by leaf triangles and by vertex adjacency must agree with
 * each other as well. The small cases cover a nearest triangle with far corners, a distance limit
 * that nothing meets, and a mesh without triangles.
 */
#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;

TEST(MeshClosestPoint, AgreesWithTryingAllTriangles) {
  const CompactMesh mesh = test::makeTriangleSoup(300, 0.2f);
  const Octree octree = test::makeOctree(mesh);
  const OctreeTris tris = test::findOctreeTris(mesh, octree);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshClosestPoint search(mesh, octree, tris);

  std::mt19937 random(2);
  std::uniform_real_distribution<double> number(-2, 2);
  for (int i = 0; i < 300; ++i) {
    const Point p(number(random), number(random), number(random));
    double expected = HUGE_VAL, vertex2 = HUGE_VAL;
    for (int t = 0; t < 300; ++t) {
      MeshCoord coord;
      coord.project(t, mesh.getVerticesRaw(), mesh.getTrianglesRaw(), p);
      expected =
          std::min(expected, distance(p, coord.evaluate(mesh.getVertices(), mesh.getTriangles())));
      for (const int v : mesh.getTriangles()[t].vertices) {
        vertex2 = std::min(vertex2, distance2(p, mesh.getVertices()[v].asPoint()));
      }
    }
    MeshCoord a, b;
    // Compared exactly and not within a tolerance: a search may pass over triangles, but has to
    // end with the very distance that trying them all gives.
    EXPECT_EQ(search.compute(p, &a), expected);
    EXPECT_EQ(meshClosestPoint(mesh, octree, adjacency, p, &b), expected);
    EXPECT_EQ(a.triangle, b.triangle);
    EXPECT_EQ(distance(p, a.evaluate(mesh.getVertices(), mesh.getTriangles())), expected);
    EXPECT_EQ(meshClosestVertex2(mesh, octree, p), vertex2);
  }
}

// A large triangle below p, whose corners are far, and small ones nearby that are not as near.
TEST(MeshClosestPoint, LargeTriangles) {
  // From (0, 0, 8) the large triangle is 8 away and the small one 9. Yet the nearest corner, at a
  // squared distance of 81, is one of the small triangle, while those of the large one start at
  // 145. Stopping at the nearest vertex would give the wrong triangle.
  const MeshVertex vertices[] = {{-9, -9, 0}, {9, -9, 0}, {0, 9, 0},
                                 {0, 0, 17},  {1, 0, 17}, {0, 1, 17}};
  const MeshTriangle triangles[] = {{0, 1, 2}, {3, 4, 5}};
  CompactMesh mesh(6, vertices, nullptr, nullptr, nullptr);
  mesh.copyTriangles(2, triangles);
  const Octree octree = test::makeOctree(mesh, 1);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshCoord coord;
  EXPECT_EQ(meshClosestPoint(mesh, octree, adjacency, Point(0, 0, 8), &coord), 8);
  EXPECT_EQ(coord.triangle, 0);

  const krLinear::Line ray(Point(0, 0, 9), krLinear::Vector(1, 0, 0));
  // The foot of the point on the line is (.25, 0, 9), which is 8 below the small triangle and 9
  // above the large one.
  const MeshCoord near = meshRayClosestPt(mesh, 18.2, octree, adjacency, ray, Point(.25, 70, 80));
  EXPECT_EQ(near.triangle, 1);
  EXPECT_TRUE(equivalent(near.evaluate(vertices, triangles), Point(.25, 0, 17), 1e-12));

  // A limit of 9 squared means 3, and nothing is nearer than 8. The odd index shows that coord is
  // left alone.
  coord.triangle = -7;
  EXPECT_EQ(meshClosestPoint(mesh, octree, adjacency, Point(0, 0, 8), meshLongestEdge(mesh), 9,
                             nullptr, &coord),
            3);
  EXPECT_EQ(coord.triangle, -7);
}

TEST(MeshClosestPoint, NoTriangles) {
  const CompactMesh mesh;
  const Octree octree(0, nullptr, BoundingBox(krLinear::PointFlt(), 1), true, 10);
  const OctreeTris tris = test::findOctreeTris(mesh, octree);
  MeshCoord coord;
  // The squared distance starts at the largest double, and its root comes back when no triangle
  // lowers it.
  EXPECT_EQ(MeshClosestPoint(mesh, octree, tris).compute(Point(), &coord), std::sqrt(DBL_MAX));
  EXPECT_FALSE(coord.valid());
}

}  // namespace
}  // namespace krGeom
