/*
 * Finds the point of a mesh nearest to a given one by walking octree leaves from near to far until
 * no further leaf can do better. MeshClosestPoint uses lists of triangles per leaf; the free
 * functions use an octree of vertices and reach the triangles through the adjacency. Both hand
 * their candidates to Nearest, which keeps the best. meshClosestVertex2() looks at vertices alone.
 */
#include "geometry/mesh/MeshClosestPoint.h"

#include <cfloat>
#include <cmath>

#include "geometry/mesh/MeshMeasures.h"
#include "geometry/mesh/VisitMarks.h"
#include "geometry/space/OctreeIterators.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::PointFlt;

// The nearest point so far.
struct Nearest {
  const CompactMesh& mesh;
  const Point& p;
  // Also the search radius: a triangle must be nearer than the starting value to count, and if
  // none is, the value stays.
  double distance2;
  MeshCoord* coord;

  bool tryTriangle(int t) {
    const float* vertices = mesh.getVerticesRaw();
    const int* triangles = mesh.getTrianglesRaw();
    MeshCoord candidate;
    if (!candidate.project(t, vertices, triangles, p)) return false;
    const double d = krLinear::distance2(p, candidate.evaluate(vertices, triangles));
    // Written this way round, the test refuses a NaN distance as well. On a tie the earlier
    // triangle stays.
    if (!(d < distance2)) return false;
    distance2 = d;
    if (coord) *coord = candidate;
    return true;
  }
};

}  // namespace

// compute() overwrites both members, so calls on one object must not overlap. The marks are sized
// once, so a mesh that gains triangles needs a new MeshClosestPoint.
struct MeshClosestPoint::Context {
  explicit Context(int numTriangles) : seen(numTriangles) {}

  VisitMarks seen;
  OctreeClosestIt leaf;
};

MeshClosestPoint::MeshClosestPoint(const CompactMesh& mesh, const Octree& octree,
                                   const OctreeTris& tris)
    : m_mesh(&mesh),
      m_octree(&octree),
      m_tris(&tris),
      m_context(std::make_shared<Context>(mesh.getNumTriangles())) {}

double MeshClosestPoint::compute(const Point& p, MeshCoord* coord) {
  Nearest nearest{*m_mesh, p, DBL_MAX, coord};
  OctreeClosestIt& leaf = m_context->leaf;
  m_context->seen.clear();
  for (leaf.reset(*m_octree, p); leaf.valid(); leaf.next()) {
    if (leaf.getDistance2() >= nearest.distance2) break;
    const int voxel = leaf.get().voxel();
    const int* tris = m_tris->firstTri(voxel);
    for (int i = 0; i < m_tris->numTris(voxel); ++i) {
      // A triangle can be listed in several leaves; the marks let it be projected just once per
      // call.
      if (m_context->seen.mark(tris[i])) nearest.tryTriangle(tris[i]);
    }
  }
  // If no triangle was found, this is the root of DBL_MAX, and *coord is untouched.
  return std::sqrt(nearest.distance2);
}

// The point of a triangle nearest to p has a corner whose squared distance from p is greater by at
// most half the square of the longest edge.
double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const Point& p, double edgeLength, double maxDistance2,
                        const BoundingBox* vertexBoxes, MeshCoord* coord) {
  // For an exact result edgeLength must be no less than the longest edge. With edgeLength 2 this
  // is 2, so at a best squared distance of 1 the search goes on through leaves whose squared
  // distance is below 3.
  const double reach2 = edgeLength * edgeLength / 2;
  const PointFlt pFlt(p);
  const MeshVertex* vertices = mesh.getVertices();
  const MeshTriangle* triangles = mesh.getTriangles();
  const auto boxAround = [&](int vertex) {
    BoundingBox box;
    const int* tris = adjacency.triIndices(vertex);
    for (int i = 0; i < adjacency.numTris(vertex); ++i) {
      for (const int corner : triangles[tris[i]].vertices) box.extend(PointFlt(vertices[corner]));
    }
    return box;
  };

  Nearest nearest{mesh, p, maxDistance2, coord};
  for (OctreeClosestIt leaf(octree, p); leaf.valid(); leaf.next()) {
    if (leaf.getDistance2() >= nearest.distance2 + reach2) break;
    const int* points = octree.pointIndices() + leaf.get().firstPoint();
    for (int k = 0; k < leaf.get().numPoints(); ++k) {
      const int v = points[k];
      if (adjacency.numTris(v) == 0) continue;
      // A box given by the caller must enclose all triangles at v, or nearer ones could be passed
      // over.
      const BoundingBox box = vertexBoxes ? vertexBoxes[v] : boxAround(v);
      if (box.distance2(pFlt) >= nearest.distance2) continue;
      const int* tris = adjacency.triIndices(v);
      // A triangle can come up again through each of its corners. That costs time but changes
      // nothing, as tryTriangle() wants a strictly smaller distance.
      for (int i = 0; i < adjacency.numTris(v); ++i) nearest.tryTriangle(tris[i]);
    }
  }
  return std::sqrt(nearest.distance2);
}

double meshClosestPoint(const CompactMesh& mesh, const Octree& octree, const MeshAdjTris& adjacency,
                        const Point& p, MeshCoord* coord) {
  return meshClosestPoint(mesh, octree, adjacency, p, meshLongestEdge(mesh), DBL_MAX, nullptr,
                          coord);
}

MeshCoord meshRayClosestPt(const CompactMesh& mesh, double tol, const Octree& octree,
                           const MeshAdjTris& adjacency, const krLinear::Line& ray,
                           const Point& p) {
  MeshCoord coord;
  meshClosestPoint(mesh, octree, adjacency, project(p, ray), tol, DBL_MAX, nullptr, &coord);
  return coord;
}

double meshClosestVertex2(const CompactMesh& mesh, const Octree& octree, const Point& p) {
  krOS::StopWatch watch;
  watch.start();
  double nearest2 = DBL_MAX;
  for (OctreeClosestIt leaf(octree, p); leaf.valid(); leaf.next()) {
    if (leaf.getDistance2() >= nearest2) break;
    const int* points = octree.pointIndices() + leaf.get().firstPoint();
    for (int k = 0; k < leaf.get().numPoints(); ++k) {
      nearest2 = std::min(nearest2, distance2(p, mesh.getVertices()[points[k]].asPoint()));
    }
  }
  debugChannel().print("   meshClosestVertex: %f s\n", watch.clear());
  // Squared, unlike the distances above, and DBL_MAX if the octree holds no points.
  return nearest2;
}

}  // namespace krGeom
