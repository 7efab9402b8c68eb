/*
 * Describes a point on a mesh as lying on a vertex (type 0), on an edge (type 1) or inside a face
 * (type 2). A coordinate of a face and three weights is evaluated to a position, then settled on a
 * corner or side within the tolerance. The queries for faces, equality and boundary branch on the
 * resulting type.
 */
#include "krGeom/TopoMesh.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// Of the first three corners of a face; false without such a face.
bool getCorners(TopoMeshFace f, krLinear::Point corners[3]) {
  // Links of null handles are null, so a null face leaves e null after the three steps and the
  // result is false.
  TopoMeshEdge e = f.edge();
  for (int i = 0; i < 3; ++i, e = e.next()) corners[i] = e.firstVertex().point();
  return bool(e);
}

// The place of a vertex among the first three corners, or -1.
int cornerOf(TopoMeshFace f, TopoMeshVertex v) {
  TopoMeshEdge e = f.edge();
  for (int i = 0; i < 3; ++i, e = e.next()) {
    // Without the test of e, a null vertex would match the null first vertex of a null edge.
    if (e && e.firstVertex() == v) return i;
  }
  return -1;
}

}  // namespace

bool TopoMeshCoord::setFromPoint(TopoMeshFace f, const krLinear::Point& p) {
  krLinear::Point corners[3];
  if (!getCorners(f, corners) ||
      !MeshCoordBase::setFromPoint(corners[0], corners[1], corners[2], p)) {
    return false;
  }
  // Set only on success, so a failed call leaves the former face in place.
  face = f;
  return true;
}

krLinear::Point TopoMeshCoord::evaluate() const {
  krLinear::Point corners[3];
  getCorners(face, corners);
  return evaluate(corners[0], corners[1], corners[2]);
}

TopoMeshPoint::TopoMeshPoint(const TopoMeshCoord& coord, double tol)
    : m_type(2), m_coord(coord), m_position(coord.evaluate()) {
  krLinear::Point corners[3];
  if (!getCorners(coord.face, corners)) return;
  TopoMeshEdge e = coord.face.edge();
  // Corners are tried before sides, since a point near a corner is near two sides as well.
  // Settling replaces the whole object, so position and weights become those of the vertex or
  // edge.
  if (const int i = coord.onVertex(corners, tol); i >= 0) {
    for (int k = 0; k < i; ++k) e = e.next();
    *this = TopoMeshPoint(e.firstVertex(), coord.face);
  } else if (const int i = coord.onEdge(corners, tol); i >= 0) {
    for (int k = 0; k < i; ++k) e = e.next();
    const krLinear::ParamLine side(corners[i], corners[(i + 1) % 3]);
    // The nearest place on the line may lie beyond the side, hence the clamp. For (1, 3) on the
    // side from (0, 4) to (4, 0), t is 0.25 and the weights are 0.75 and 0.25.
    const double t = std::clamp(krLinear::projectParam(m_position, side), 0.0, 1.0);
    *this = TopoMeshPoint(e, coord.face, 1 - t, t);
  }
}

TopoMeshPoint::TopoMeshPoint(TopoMeshVertex vertex, TopoMeshFace face)
    : m_type(0), m_vertex(vertex), m_position(vertex.point()) {
  m_coord.face = face;
  // Without a face no corner is found; the position still comes from the vertex.
  if (const int i = cornerOf(face, vertex); i >= 0) m_coord.w[i] = 1;
}

TopoMeshPoint::TopoMeshPoint(TopoMeshEdge edge, TopoMeshFace face, double w0, double w1)
    : m_type(1), m_edge(edge), m_edgeWeights{w0, w1} {
  const TopoMeshVertex start = edge.firstVertex(), end = edge.secondVertex();
  m_coord.face = face;
  // The weights follow the direction of the edge, which may be opposite to that of the face, so
  // their slots are found by vertex.
  if (const int i = cornerOf(face, start); i >= 0) m_coord.w[i] = w0;
  if (const int i = cornerOf(face, end); i >= 0) m_coord.w[i] = w1;
  m_position = krLinear::combine(w0, start.point(), w1, end.point());
}

void TopoMeshPoint::getEdgeWeights(double& w0, double& w1) const {
  w0 = m_edgeWeights[0];
  w1 = m_edgeWeights[1];
}

bool TopoMeshPoint::isIn(TopoMeshFace f) const {
  if (m_type == 0) return bool(f.adjacent(m_vertex));
  if (m_type == 1) return f == m_edge.face() || f == m_edge.twin().face();
  return f == face();
}

TopoMeshFace TopoMeshPoint::adjacent(const TopoMeshPoint& other) const {
  if (m_type == 0) {
    for (TopoMeshEdgeVertexIterator it(m_vertex); it.valid(); it.next()) {
      if (other.isIn(it.edge().face())) return it.edge().face();
    }
    return {};
  }
  const TopoMeshFace f = m_type == 1 ? m_edge.face() : face();
  // The null test comes first because isIn, for a boundary edge, matches a null face with the side
  // that has none.
  if (f && other.isIn(f)) return f;
  const TopoMeshFace across = m_edge.twin().face();  // null but on an edge
  return across && other.isIn(across) ? across : TopoMeshFace();
}

bool TopoMeshPoint::equivalent(const TopoMeshPoint& other) const {
  if (m_type != other.m_type) return false;
  if (m_type == 0) return m_vertex == other.m_vertex;
  // Either half-edge may name the edge. The positions are compared afterwards, so weights given in
  // opposite order do not matter.
  if (m_type == 1 && m_edge != other.m_edge && m_edge != other.m_edge.twin()) return false;
  if (m_type == 2 && face() != other.face()) return false;
  return krLinear::equivalent(m_position, other.m_position, krLinear::epsilonTol);
}

bool TopoMeshPoint::onBoundary() const {
  return m_type == 0 ? m_vertex.onBoundary() : m_type == 1 && m_edge && !m_edge.twin();
}

}  // namespace krGeom
