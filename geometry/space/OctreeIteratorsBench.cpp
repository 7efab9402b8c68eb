/*
 * Times the nearest-point search on a mesh against CGAL's AABB tree, over the same triangles and
 * query points. Building both structures happens before the timing. Two sets of points are used,
 * one close to the surface and one farther off, and the mean distances are printed so that the
 * answers can be compared as well as the times.
 */
#include <CGAL/AABB_traits.h>
#include <CGAL/AABB_tree.h>
#include <CGAL/AABB_triangle_primitive.h>
#include <CGAL/Simple_cartesian.h>

#include <random>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "tools/Compare.h"

namespace {

using Kernel = CGAL::Simple_cartesian<double>;
using Triangles = std::vector<Kernel::Triangle_3>;
using Primitive = CGAL::AABB_triangle_primitive<Kernel, Triangles::const_iterator>;
using Peer = CGAL::AABB_tree<CGAL::AABB_traits<Kernel, Primitive>>;

}  // namespace

// What the walk from the nearest leaf on is for: the nearest point of a mesh.
int main() {
  const krGeom::CompactMesh mesh = krGeom::test::makeWavySphere(400000);
  const krGeom::Octree octree = krGeom::test::makeOctree(mesh, 16);
  krGeom::OctreeTris tris;
  computeOctreeTris(mesh, octree, tris);
  krGeom::MeshClosestPoint search(mesh, octree, tris);

  Triangles triangles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    Kernel::Point_3 corners[3];
    for (int i = 0; i < 3; ++i) {
      const krGeom::MeshVertex& v = mesh.getVertices()[mesh.getTriangles()[t][i]];
      corners[i] = {v.x, v.y, v.z};
    }
    triangles.emplace_back(corners[0], corners[1], corners[2]);
  }
  // The tree's primitives refer to the triangles by iterator, so the vector must be complete by
  // now and must not grow or go away while the tree is in use.
  Peer peer(triangles.begin(), triangles.end());
  peer.accelerate_distance_queries();

  // A fixed seed, so that runs can be compared.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-1, 1);
  for (const double distance : {0.01, 0.5}) {
    std::vector<krLinear::Point> points;
    for (int i = 0; i < 50000; ++i) {
      // Starts at a random vertex and moves by up to the given distance along each axis.
      const krGeom::MeshVertex& v = mesh.getVertices()[random() % mesh.getNumVertices()];
      points.push_back(v.asPoint() +
                       krLinear::Vector(number(random), number(random), number(random)) * distance);
    }
    double sum = 0, peerSum = 0;
    bench::compare(
        distance < 0.1 ? "50,000 points near the surface" : "50,000 points farther off", 1,
        [&] {
          // Starts from zero inside the timed function, so that repeated calls would not add up.
          sum = 0;
          for (const krLinear::Point& p : points) sum += search.compute(p, nullptr);
        },
        [&] {
          peerSum = 0;
          for (const krLinear::Point& p : points) {
            // The root makes this the same quantity as the distance that the other side sums.
            peerSum += std::sqrt(peer.squared_distance({p.x, p.y, p.z}));
          }
        });
    std::printf("  mean distance %.9f, peer %.9f\n", sum / 50000, peerSum / 50000);
  }
}
