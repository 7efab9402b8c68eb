/*
 * Blends two mesh coordinates in space and expresses the resulting point in a triangle that both
 * touch. To find that triangle, the surroundings of both are copied into a small TopoMesh, whose
 * points know whether they lie on a vertex, an edge or a face within the tolerance. The face they
 * share is then traced back to its index in the mesh.
 */
#include "geometry/topo/MeshCoordInterpolate.h"

#include "geometry/topo/MeshTwin.h"
#include "kr/map.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

// The triangles around two coordinates as a TopoMesh.
class LocalTopoPatch {
 public:
  LocalTopoPatch(const CompactMesh& mesh, const MeshAdjTris& adjacency)
      : m_mesh(mesh), m_adjacency(adjacency) {}

  // A triangle that both touch, or -1. To be called once.
  int commonTriangle(const MeshCoord& a, const MeshCoord& b, double tolerance) {
    // All triangles are collected before any is allocated. The map's keys keep a triangle that
    // lies near both coordinates from being allocated twice.
    addTrianglesAround(a.triangle);
    addTrianglesAround(b.triangle);
    for (auto& [triangle, face] : m_faceOf) {
      const MeshTriangle& corners = m_mesh.getTriangles()[triangle];
      const TopoMeshVertex v0 = vertex(corners[0]), v1 = vertex(corners[1]),
                           v2 = vertex(corners[2]);
      face = m_topoMesh.allocTriangle(v0, v1, v2);
    }
    meshTwin(m_topoMesh);
    const TopoMeshFace common = point(a, tolerance).adjacent(point(b, tolerance));
    for (const auto& [triangle, face] : m_faceOf) {
      if (common && face == common) return triangle;
    }
    return -1;
  }

 private:
  void addTrianglesAround(int triangle) {
    for (const int v : m_mesh.getTriangles()[triangle].vertices) {
      // The subscript alone adds the triangle, with a null face for now. Where six triangles meet
      // at each corner, the 18 visits leave 13 entries.
      for (int i = 0; i < m_adjacency.numTris(v); ++i) m_faceOf[m_adjacency.triIndices(v)[i]];
    }
  }
  TopoMeshVertex vertex(int index) {
    // Triangles must share one topological vertex for each mesh vertex, or neighbours would not be
    // connected and a point on their common edge would touch only one of them.
    TopoMeshVertex& v = m_vertexOf[index];
    if (!v) v = m_topoMesh.allocVertex(m_mesh.getVertices()[index].asPoint());
    return v;
  }
  TopoMeshPoint point(const MeshCoord& coord, double tolerance) {
    TopoMeshCoord there;
    std::copy_n(coord.w, 3, there.w);
    // The face is there already, since a triangle is among those around its own corners.
    there.face = m_faceOf[coord.triangle];
    return {there, tolerance};
  }

  const CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
  TopoMesh m_topoMesh;
  kr::map<int, TopoMeshVertex> m_vertexOf;
  kr::map<int, TopoMeshFace> m_faceOf;
};

}  // namespace

MeshCoord meshCoordInterpolate(const CompactMesh& mesh, const MeshAdjTris& adjacency, double w0,
                               const MeshCoord& a, double w1, const MeshCoord& b,
                               double tolerance) {
  MeshCoord result;
  // Has to come first: both evaluating a coordinate and collecting its surroundings index the mesh
  // by its triangle.
  if (!a.valid() || !b.valid()) return result;
  const krLinear::Point p =
      krLinear::combine(w0, a.evaluate(mesh.getVertices(), mesh.getTriangles()), w1,
                        b.evaluate(mesh.getVertices(), mesh.getTriangles()));
  const int triangle = LocalTopoPatch(mesh, adjacency).commonTriangle(a, b, tolerance);
  result.setFromPoint(triangle, mesh.getVerticesRaw(), mesh.getTrianglesRaw(), p);
  return result;
}

}  // namespace krGeom
