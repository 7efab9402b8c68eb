/*
 * Finds folds by comparing the normals of triangles that share an edge. One walk over a triangle's
 * edges serves both the search for the largest angle and the search for sharp edges; they differ
 * in whether neighbours wound the other way count. The sharp edges are collected by blocks in
 * parallel and joined in block order, and the result can then name the triangles beside them.
 */
#include "geometry/mesh/measuring/MeshDihedral.h"

#include <numbers>

#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"
#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

using krLinear::Normal;

// Calls take(v, w, angle) for each edge v to w of the triangle and each triangle with a higher
// number on it; if `opposite`, only for those that pass it from w to v.
template <class Take>
void forEachFold(const CompactMesh& mesh, const MeshAdjTris& adjacency, int t, bool opposite,
                 const Take& take) {
  const MeshTriangle* triangles = mesh.getTriangles();
  const Normal normal = trueTriNormal(mesh.getVerticesRaw(), triangles[t]);
  if (!normal.isValid()) return;
  for (int i = 0; i < 3; ++i) {
    const int v = triangles[t][i], w = triangles[t][nextCorner(i)];
    // A triangle on this edge has both ends as corners, so the triangles around one end are
    // enough.
    const int pivot = quietEnd(adjacency, v, w);
    for (int k = 0; k < adjacency.numTris(pivot); ++k) {
      const int other = adjacency.triIndices(pivot)[k];
      // Skips the triangle itself and leaves each pair to its lower number, so no fold is reported
      // from both sides.
      if (other <= t) continue;
      // Neighbours wound the same way run along their common edge in opposite directions, hence w
      // before v.
      const bool shares = opposite ? findDirectedEdge(triangles[other], w, v) >= 0
                                   : findEdge(triangles[other], v, w) >= 0;
      if (!shares) continue;
      const Normal otherNormal = trueTriNormal(mesh.getVerticesRaw(), triangles[other]);
      if (otherNormal.isValid()) take(v, w, krLinear::angle(normal, otherNormal));
    }
  }
}

}  // namespace

void MeshDihedralAnglesResult::getAdjacentTriangles(const CompactMesh& mesh,
                                                    const MeshAdjTris& adjacency,
                                                    kr::vector<int>& out) const {
  out.clear();
  // A triangle beside several edges is marked once, and reading the bits upwards gives the
  // ascending order.
  BitVector found(mesh.getNumTriangles());
  for (const MeshLine& edge : edges) {
    for (int i = 0; i < adjacency.numTris(edge[0]); ++i) {
      const int t = adjacency.triIndices(edge[0])[i];
      if (cornerOf(mesh.getTriangles()[t], edge[1]) >= 0) found.setBit(t);
    }
  }
  // Stops as soon as all marked triangles have been found.
  for (int t = 0; t < found.size() && out.size() < found.numSet(); ++t) {
    if (found.isBitSet(t)) out.append(t);
  }
}

// Neighbours wound differently count too: if they lie in one plane, their normals are opposite and
// the angle is pi.
double meshMaxDihedralAngle(const CompactMesh& mesh, const MeshAdjTris& adjacency) {
  double largest = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    forEachFold(mesh, adjacency, t, false,
                [&](int, int, double angle) { largest = std::max(largest, angle); });
  }
  return largest;
}

void meshFindAnglesLessThan(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                            double limitDegrees, MeshDihedralAnglesResult& result) {
  constexpr int kBlock = 10000;
  krOS::StopWatch watch;
  watch.start();
  // The faces enclose 180 degrees minus the angle between their normals, so a limit of 60 asks for
  // normals at least 120 degrees apart. Ridges and valleys are not told apart.
  const double threshold = std::numbers::pi - limitDegrees / 180 * std::numbers::pi;
  // Each block appends to a list of its own, so no lock is needed and the order of the edges does
  // not depend on the threads.
  kr::vector<kr::vector<MeshLine>> edges(krUtil::numBlocks(mesh.getNumTriangles(), kBlock));
  krUtil::forEachBlock(mesh.getNumTriangles(), kBlock, [&](int block, int begin, int end) {
    for (int t = begin; t < end; ++t) {
      forEachFold(mesh, adjacency, t, true, [&](int v, int w, double angle) {
        if (angle >= threshold) edges[block].append(MeshLine{{v, w}});
      });
    }
  });
  result.edges.clear();
  for (const kr::vector<MeshLine>& part : edges) result.edges.append(part);
  debugChannel().print("   meshFindAnglesLessThan: %f s\n", watch.clear());
}

}  // namespace krGeom
