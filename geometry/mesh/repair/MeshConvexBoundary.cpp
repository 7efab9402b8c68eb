/*
 * Fills the notches along the one boundary loop of a mesh. The loop is copied, and corners that
 * turn inward are dropped round by round. Between two neighbouring corners that are left, the
 * stretch of boundary is taken as a polygon and triangulated, and the new triangles are appended
 * together at the end. Corners are passed on as positions in the loop, not as vertex numbers,
 * because the stretch between two of them is needed later.
 */
#include "geometry/mesh/repair/MeshConvexBoundary.h"

#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/TriangulatePolygon.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::ParamPlane;
using krLinear::Point;
using krLinear::Vector;

// The plane is taken once, from the mesh as it is, and stays with the corner when its neighbours
// are dropped.
struct Corner {
  int position;      // in the boundary loop
  ParamPlane plane;  // in which its turn is measured
};

// Keeps references to the mesh and its adjacency, so both must outlive it, and triangles may be
// added only when it is no longer asked.
class BoundaryLoop {
 public:
  BoundaryLoop(const CompactMesh& mesh, const MeshAdjTris& adjacency, const MeshBoundaries& loops)
      : m_mesh(mesh), m_adjacency(adjacency) {
    m_vertices.insert(m_vertices.end(), loops.getStart(0), loops.getEnd(0));
  }

  // Drops the corners that turn the wrong way, until there are none or only three corners left.
  kr::vector<Corner> findConvexCorners() const {
    kr::vector<Corner> corners;
    for (int i = 0; i < m_vertices.size(); ++i) {
      const int before = i > 0 ? i - 1 : m_vertices.size() - 1;
      corners.append({i, planeAt(m_vertices[before], m_vertices[i])});
    }
    for (;;) {
      // All corners of a round are judged by the same neighbours. Dropping one changes the turn at
      // those beside it, so rounds go on until nothing is dropped.
      kr::vector<Corner> kept;
      const int n = corners.size();
      for (int i = 0; i < n; ++i) {
        if (turnsInward(corners[(i + n - 1) % n], corners[i], corners[(i + 1) % n])) continue;
        kept.append(corners[i]);
      }
      // A round that would leave fewer than three corners is discarded, and those from before it
      // are returned.
      if (kept.size() == n || kept.size() < 3) return corners;
      corners.swap(kept);
    }
  }

  int vertex(int position) const { return m_vertices[position % m_vertices.size()]; }
  Point point(int position) const { return m_mesh.getVertices()[vertex(position)].asPoint(); }

  // From a corner to the next one, both included.
  int runLength(const Corner& from, const Corner& to) const {
    // With ten vertices, from position 8 to 1 is (1 - 8 + 10) % 10 + 1 = 4 vertices: 8, 9, 0 and
    // 1.
    const int n = m_vertices.size();
    return (to.position - from.position + n) % n + 1;
  }

 private:
  // The plane of the triangle at the boundary edge.
  ParamPlane planeAt(int from, int to) const {
    const auto pointAt = [&](int v) { return m_mesh.getVertices()[v].asPoint(); };
    for (int i = m_adjacency.numTris(from); i-- > 0;) {
      const MeshTriangle& t = m_mesh.getTriangles()[m_adjacency.triIndices(from)[i]];
      const int edge = findDirectedEdge(t, from, to);
      if (edge < 0) continue;
      const Point origin = pointAt(from);
      // The first axis runs along the edge, the second towards the third corner of the triangle,
      // so the mesh lies to the left of the edge.
      return ParamPlane(origin, pointAt(to) - origin, pointAt(t[previousCorner(edge)]) - origin,
                        false);
    }
    return {};
  }

  bool turnsInward(const Corner& before, const Corner& corner, const Corner& after) const {
    const Point p = point(corner.position);
    const auto inPlane = [&](const Vector& v) {
      // projectParam takes a point, so the direction is first set at the origin of the plane.
      return krLinear::projectParam(corner.plane.origin + v, corner.plane).asVector();
    };
    // With the mesh on the left, a negative product is a turn to the right, into a notch. Straight
    // corners give 0 and stay.
    return cross(inPlane(p - point(before.position)), inPlane(point(after.position) - p)) < 0;
  }

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  kr::vector<int> m_vertices;
};

}  // namespace

int meshBoundaryMakeConvex(CompactMesh& mesh, kr::vector<int>& loop) {
  SimpleMeshCache cache;
  const kr::Reference<MeshBoundaries> boundaries = cache.getBoundaries(mesh);
  if (boundaries->size() != 1) return -1;
  const kr::Reference<MeshAdjTris> adjacency = cache.getAdjTris(mesh);
  const BoundaryLoop boundary(mesh, *adjacency, *boundaries);
  const kr::vector<Corner> corners = boundary.findConvexCorners();

  kr::vector<int> result;
  Array<MeshTriangle> fill;
  for (int i = 0; i < corners.size(); ++i) {
    const int first = corners[i].position;
    result.append(boundary.vertex(first));
    const int length = boundary.runLength(corners[i], corners[(i + 1) % corners.size()]);
    // Two corners that are neighbours on the boundary have nothing between them to fill.
    if (length < 3) continue;
    kr::vector<Point> notch;
    for (int k = 0; k < length; ++k) notch.append(boundary.point(first + k));
    kr::vector<int> triangles;
    triangulatePolygon(notch, triangles);
    // The indices count from the start of the notch, hence `first`, and may pass the end of the
    // loop, where vertex() wraps round. Taking them backwards makes new triangles run along a
    // shared edge against the old ones, as neighbours wound alike do.
    for (int t = 0; t + 2 < triangles.size(); t += 3) {  // on the other side of the boundary
      fill.append(
          {{boundary.vertex(first + triangles[t + 2]), boundary.vertex(first + triangles[t + 1]),
            boundary.vertex(first + triangles[t])}});
    }
  }
  appendTriangles(mesh, fill.size(), fill.data());
  loop.swap(result);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return 0;
}

}  // namespace krGeom
