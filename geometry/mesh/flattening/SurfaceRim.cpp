/*
 * Measures how a closed ring of mesh edges bends within the surface, and lays the rim of a hole
 * out flat. The constructor walks the ring once and keeps a turn and an edge length for each
 * vertex, plus their sums; turnsBy and unrollHole work from these alone. curvatureInside stands
 * apart and adds up how far the vertices off the boundaries are from flat.
 */
#include "geometry/mesh/flattening/SurfaceRim.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;
using std::numbers::pi;

double angleBetween(const Vector& a, const Vector& b) {
  // Needs no unit vectors and stays accurate near 0 and pi, where acos would not; the result is
  // unsigned.
  return std::atan2(cross(a, b).length(), a * b);
}

}  // namespace

SurfaceRim::SurfaceRim(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                       const MeshAdjVertices& neighbours, std::span<const int> ring) {
  const int n = int(ring.size());
  for (int i = 0; i < n; ++i) {
    const int v = ring[i];
    const auto way = [&](int to) {
      return mesh.getVertices()[to].asPoint() - mesh.getVertices()[v].asPoint();
    };
    const Vector next = way(ring[i + 1 < n ? i + 1 : 0]);
    double inside = 0;
    // One fan of n triangles has n + 1 neighbours at the rim. With more, the triangles form
    // several fans, so the angle is taken straight from edge to edge.
    if (neighbours.numVertices(v) > adjacency.numTris(v) + 1) {  // another hole has its corner here
      inside = 2 * pi - angleBetween(next, way(ring[i > 0 ? i - 1 : n - 1]));
    } else {
      for (int k = 0; k < adjacency.numTris(v); ++k) {
        const MeshTriangle& t = mesh.getTriangles()[adjacency.triIndices(v)[k]];
        const int corner = cornerOf(t, v);
        inside += angleBetween(way(t[nextCorner(corner)]), way(t[previousCorner(corner)]));
      }
    }
    m_vertices.append({pi - inside, next.length()});
    m_turn += pi - inside;
    m_length += next.length();
  }
}

// Less than the corner of a box makes.
bool SurfaceRim::turnsBy(double angle) const { return std::abs(m_turn - angle) < 1.5; }

// What the surface would be curved inside the hole is spread along the rim, and so is the gap that
// is left where the ends should meet.
kr::vector<Point> SurfaceRim::unrollHole() const {
  // A flat hole turns by -2 pi in all. An open cube's rim turns by 0, so each of its four corners
  // takes pi / 2 of the surplus and a square results.
  const double surplus = m_turn + 2 * pi;
  kr::vector<Point> points;
  Point end;
  double heading = 0, before = m_vertices.back().length / m_length;
  for (const Vertex& v : m_vertices) {
    const double length = v.length / m_length;
    heading += v.turn - surplus * (before + length) / 2;
    points.append(end);
    end += Vector(std::cos(heading), std::sin(heading), 0) * length;
    before = length;
  }
  const Vector gap = end - Point();
  double way = 0;
  for (int i = 0; i < points.size(); ++i) {
    // Shifts grow with the distance travelled, so the first point stays put and the end lands on
    // it.
    points[i] -= gap * way;
    way += m_vertices[i].length / m_length;
  }
  return points;
}

double curvatureInside(const CompactMesh& mesh, const MeshBoundaries& boundaries) {
  Array<double> angles(mesh.getNumVertices());
  const auto at = [&](int v) { return mesh.getVertices()[v].asPoint(); };
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    for (int i = 0; i < 3; ++i) {
      const Point p = at(corners[i]);
      angles[corners[i]] +=
          angleBetween(at(corners[nextCorner(i)]) - p, at(corners[previousCorner(i)]) - p);
    }
  }
  for (int b = 0; b < boundaries.size(); ++b) {
    std::for_each(boundaries.getStart(b), boundaries.getEnd(b), [&](int v) { angles[v] = 0; });
  }
  double missing = 0;
  // Zero marks boundary vertices, which are skipped; abs keeps peaks and saddles from cancelling.
  for (const double angle : angles) missing += angle > 0 ? std::abs(2 * pi - angle) : 0;
  return missing;
}

}  // namespace krGeom
