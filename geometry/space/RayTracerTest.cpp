/*
 * Checks both tracers against the plain method of trying each triangle in turn, on random rays
 * through a soup of triangles. Results are compared exactly, so the tracers' arithmetic has to
 * give the same numbers as QuadRay and Ray do. Two small cases follow: rays that run along the
 * border of the octree, and a mesh without triangles.
 */
#include <gtest/gtest.h>

#include <random>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/space/RayTracer.h"

namespace krGeom {
namespace {

using krLinear::PointFlt;
using krLinear::Vector;
using krLinear::VectorFlt;

TEST(RayTracer, AgreesWithTryingAllTriangles) {
  const CompactMesh mesh = test::makeTriangleSoup(400, 0.15f);
  const Octree octree = test::makeOctree(mesh);
  const OctreeTris tris = test::findOctreeTris(mesh, octree);
  QuadRayTracer quadTracer(octree, tris, &mesh);
  RayTracer tracer(octree, tris, &mesh);

  std::mt19937 random(2);
  std::uniform_real_distribution<float> number(-1, 1);
  int hits = 0;
  for (int i = 0; i < 1000; ++i) {
    const PointFlt origin(number(random), number(random), number(random));
    VectorFlt d[4];
    for (VectorFlt& v : d) v = {number(random), number(random), number(random)};
    // Every fourth first ray runs parallel to the planes of constant x, and every eighth along the
    // z axis. The reciprocals of such directions are not finite, which box tests must cope with.
    if (i % 4 == 0) d[0].x = 0;
    if (i % 8 == 0) d[0].y = 0;
    QuadRay expected(origin, d[0], d[1], d[2], d[3], true);
    // The reference: the packet keeps the nearest hit of all 400.
    for (int t = 0; t < 400; ++t) expected.intersect(mesh.getTriangles()[t], mesh.getVertices());

    QuadRay nearest(origin, d[0], d[1], d[2], d[3], true);
    QuadRay any(origin, d[0], d[1], d[2], d[3], false);
    quadTracer.intersect(nearest);
    quadTracer.intersect(any);
    for (int k = 0; k < 4; ++k) {
      EXPECT_EQ(nearest.triHit(k), expected.triHit(k));
      // Any hit may be on another triangle than the nearest one, so only whether there is one can
      // be compared.
      EXPECT_EQ(any.triHit(k), expected.triHit(k));
      EXPECT_EQ(nearest.triIntersectionRayParam(k), expected.triIntersectionRayParam(k));

      // FLT_MAX stands for no hit, here as in intersectionDist().
      double distance = FLT_MAX;
      const Ray ray(origin, Vector(d[k]));
      for (int t = 0; t < 400; ++t) ray.intersects(mesh.getTriangles()[t], mesh.getVertices());
      distance = ray.triIntersectionRayParam();
      tracer.setFindNearestHit(true);
      EXPECT_EQ(tracer.intersect(origin, Vector(d[k])), distance < FLT_MAX);
      EXPECT_EQ(tracer.intersectionDist(), distance);
      // The same tracer has just stored a distance, so a stale one would show below.
      tracer.setFindNearestHit(false);
      EXPECT_EQ(tracer.intersect(origin, Vector(d[k])), distance < FLT_MAX);
      EXPECT_EQ(tracer.intersectionDist(), FLT_MAX);
      hits += distance < FLT_MAX;
    }
  }
  // Of the 4,000 rays more than 1,000 must hit and more than 100 miss, or the comparison would say
  // little.
  EXPECT_GT(hits, 1000);
  EXPECT_LT(hits, 3900);
}

// Rays within the outermost faces of the octree still reach what stands there.
TEST(RayTracer, RaysAlongTheBorder) {
  // One triangle stands at x = 2, the other at x = 0, so the mesh fills the box from (0, 0, 0) to
  // (2, 1, 1).
  const MeshVertex vertices[] = {{2, 0, 0}, {2, 1, 0}, {2, 0, 1}, {0, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  const MeshTriangle triangles[] = {{0, 1, 2}, {3, 4, 5}};
  CompactMesh mesh(6, vertices, nullptr, nullptr, nullptr);
  mesh.copyTriangles(2, triangles);
  const Octree octree = test::makeOctree(mesh, 1);
  const OctreeTris tris = test::findOctreeTris(mesh, octree);
  const VectorFlt along(1, 0, 0), back(-1, 0, 0);
  // With y = 0 and z = 1 these run along an edge of that box and meet the triangles just in their
  // corners (2, 0, 1) and (0, 0, 1).
  QuadRay rays(PointFlt(1, 0, 1), along, back, along, back, false);
  QuadRayTracer(octree, tris, &mesh).intersect(rays);
  EXPECT_TRUE(rays.allRaysTerminated());
  RayTracer tracer(octree, tris, &mesh);
  // Along another edge, to the corner (2, 1, 0).
  EXPECT_TRUE(tracer.intersect(PointFlt(1, 1, 0), Vector(1, 0, 0)));
}

// Making the tracer must work without triangles too, and the ray must miss.
TEST(RayTracer, EmptyMesh) {
  const CompactMesh mesh;
  const Octree octree(0, nullptr, BoundingBox(PointFlt(), 1), true, 10);
  const OctreeTris tris = test::findOctreeTris(mesh, octree);
  EXPECT_FALSE(RayTracer(octree, tris, &mesh).intersect(PointFlt(), Vector(1, 0, 0)));
}

}  // namespace
}  // namespace krGeom
