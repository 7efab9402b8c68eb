/*
 * Finds the point on given runs of mesh edges that is nearest to another point, and tells where on
 * the mesh it lies. The constructor copies the edges into a line mesh, notes a triangle and two
 * corners for each, and builds an octree over the copy. A search then works on the lines alone and
 * turns its position on the nearest one into weights of the two corners. This needs lines and
 * edges to have the same numbering.
 */
#include "geometry/mesh/queries/MeshClosestPtOnLine.h"

#include <cfloat>

#include "geometry/mesh/editing/MeshExtract.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/mesh/queries/OctreePartition.h"
#include "geometry/space/OctreeIterators.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// The first triangle around a that has an edge from a to b or back; -1 for none.
int findTriangle(const CompactMesh& mesh, const MeshAdjTris& adjacency, int a, int b) {
  const int* tris = adjacency.triIndices(a);
  const int* end = tris + adjacency.numTris(a);
  const int* found =
      std::find_if(tris, end, [&](int t) { return findEdge(mesh.getTriangles()[t], a, b) >= 0; });
  return found == end ? -1 : *found;
}

}  // namespace

struct MeshClosestPtOnLine::MeshClosestPtOnLineImpl {
  struct Edge {
    int triangle;
    int from, to;  // corners
  };

  kr::Reference<CompactMesh> lines;  // a mesh of their own
  Array<Edge> edges;                 // where each of them lies
  kr::Reference<Octree> octree;
  OctreeLines octreeLines;
};

MeshClosestPtOnLine::MeshClosestPtOnLine(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                         const MeshSequence& line) {
  const auto impl = std::make_shared<MeshClosestPtOnLineImpl>();
  impl->lines = meshExtractLines(mesh, line, false);
  CompactMesh& lines = *impl->lines;
  int kept = 0;
  // i counts the extracted lines, one for each step within a run: runs of 4 and 3 vertices have 3
  // + 2 lines. It moves on for skipped lines as well, or all later ones would be mismatched.
  for (int run = 0, i = 0; run < line.size(); ++run) {
    for (int k = 1; k < line.lengths()[run]; ++k, ++i) {
      const int a = line.start(run)[k - 1], b = line.start(run)[k];
      const int triangle = findTriangle(mesh, adjacency, a, b);
      if (triangle < 0 || a == b) continue;
      const MeshTriangle& corners = mesh.getTriangles()[triangle];
      impl->edges.append({triangle, cornerOf(corners, a), cornerOf(corners, b)});
      lines.getLines()[kept++] = lines.getLines()[i];
    }
  }
  lines.resizeLineArray(kept);

  BoundingBox box;
  meshBoundingBox(lines, box);
  impl->octree = new Octree(lines.getNumVertices(), lines.getVerticesRaw(), box, true, 16);
  meshOctreeLines(lines, *impl->octree, impl->octreeLines);
  m_impl = impl;
}

MeshCoord MeshClosestPtOnLine::operator()(const krLinear::Point& p) const {
  const MeshVertex* vertices = m_impl->lines->getVertices();
  double nearest2 = DBL_MAX;
  MeshCoord nearest;
  visitNearLeaves(m_impl->octree->getRoot(), p, nearest2, [&](const OctreeIterator& leaf) {
    const int voxel = leaf.voxel();
    for (int i = 0; i < m_impl->octreeLines.numLines(voxel); ++i) {
      const int line = m_impl->octreeLines.firstLine(voxel)[i];
      const auto [a, b] = m_impl->lines->getLines()[line].vertices;
      const krLinear::ParamLine segment(vertices[a].asPoint(), vertices[b].asPoint());
      // A foot beyond an end is moved to that end. On a line from x = 0 to 4, a point at x = 5 has
      // s = 1.25, which becomes 1.
      const double s = std::clamp(projectParam(p, segment), 0.0, 1.0);
      const double d2 = distance2(p, segment.eval(s));
      // Written this way, the test also skips a distance that is NaN. Of equally near lines the
      // first one visited stays.
      if (!(d2 < nearest2)) continue;
      nearest2 = d2;
      const auto& edge = m_impl->edges[line];
      // Starts afresh, since a weight left from an earlier line on the third corner would
      // otherwise stay beside the two new ones.
      nearest = MeshCoord();
      nearest.triangle = edge.triangle;
      nearest.w[edge.from] = 1 - s;
      nearest.w[edge.to] = s;
    }
  });
  return nearest;
}

}  // namespace krGeom
