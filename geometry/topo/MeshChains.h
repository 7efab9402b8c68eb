#pragma once

#include "kr/unordered_map.h"
#include "krGeom/TopoMesh.h"

// What belongs together when elements of a half-edge mesh are selected. Chains have 200 elements at
// most.
namespace krGeom {

// The edges that follow an edge straight on, both ways, as long as four edges meet.
class EdgeChain {
 public:
  EdgeChain(const TopoMesh& mesh, TopoMeshEdge start);

  const kr::vector<TopoMeshEdge>& edges() const { return m_edges; }  // all in one direction
  bool isOpen() const { return m_isOpen; }                           // false: it comes back
  void getSharedVertices(kr::vector<TopoMeshVertex>& out) const;     // adds them in order

 private:
  kr::vector<TopoMeshEdge> m_edges;
  bool m_isOpen = true;
};

// The quads that follow a quad across one of its edges and the edge opposite, and so on, as long as
// four edges meet at both ends of these. So a chain also ends where three meet, and beside a
// boundary. Empty when the edge is none of the quad's inner edges.
class FaceChain {
 public:
  FaceChain(const TopoMesh& mesh, TopoMeshFace face, TopoMeshEdge edge);

  const kr::vector<TopoMeshFace>& faces() const { return m_faces; }
  bool isOpen() const { return m_isOpen; }
  // Adds the edges between the faces and those at both ends; the last is null at a boundary.
  // Nothing for fewer than two faces.
  void getSharedEdges(kr::vector<TopoMeshEdge>& out) const;

 private:
  void walk(TopoMeshEdge from, TopoMeshEdge start);

  kr::vector<TopoMeshFace> m_faces;
  bool m_isOpen = true;
};

// The vertex itself, the ends of an edge, the corners of a face.
void getAdjacentVertices(TopoMeshEntity entity, kr::vector<TopoMeshVertex>& out);
// These leave each vertex once in `out`, in the mesh's order.
void getAdjacentVertices(const kr::vector<TopoMeshEntity>& entities,
                         kr::vector<TopoMeshVertex>& out);
void getAdjacentVertices(const kr::unordered_set<TopoMeshEntity>& entities,
                         kr::vector<TopoMeshVertex>& out);
void getAdjacentVertices(const kr::unordered_set<TopoMeshFace>& faces,
                         kr::vector<TopoMeshVertex>& out);

// The edges that start at the vertex and their faces. The first one replaces what is in `out`; the
// second one takes only what can be reached from the vertex's first edge.
void getAdjacentEntities(TopoMeshVertex vertex, kr::vector<TopoMeshEntity>& out);
void getAdjacentEntities(TopoMeshVertex vertex, kr::unordered_set<TopoMeshEntity>& out);
void getAdjacentFaces(TopoMeshVertex vertex, kr::unordered_set<TopoMeshFace>& out);

}  // namespace krGeom
