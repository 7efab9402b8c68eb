#pragma once

#include "kr/functional.h"
#include "krGeom/Array.h"
#include "krGeom/Entity.h"
#include "krGeom/MeshCoord.h"
#include "krLinear/Matrix.h"
#include "krLinear/Point.h"

namespace krGeom {

class TopoMesh;
class TopoMeshEdge;
class TopoMeshFace;

// Handles name an element of a TopoMesh: small values, null by default. They are equal when they
// name the same element and ordered by age. A deleted element's handle never means a new one;
// reading the links of such a handle, or of a null one, gives null.
template <class Handle>
class TopoMeshHandle {
 public:
  TopoMeshHandle() = default;
  TopoMeshHandle(const TopoMesh* mesh, std::ptrdiff_t index)  // null for an index below 0
      : m_mesh(index < 0 ? nullptr : mesh), m_index(index) {}

  explicit operator bool() const { return m_mesh; }
  std::size_t hash() const { return std::size_t(m_index); }  // the index
  friend bool operator==(const Handle& a, const Handle& b) {
    return a.m_index == b.m_index && a.m_mesh == b.m_mesh;
  }
  friend bool operator<(const Handle& a, const Handle& b) { return a.m_index < b.m_index; }

 protected:
  friend TopoMesh;
  friend TopoMeshFace;
  friend class TopoMeshEntity;
  friend class TopoMeshEdgeVertexIterator;
  friend class TopoMeshBoundaryIterator;

  int index() const { return int(m_index); }

  const TopoMesh* m_mesh = nullptr;
  std::ptrdiff_t m_index = -1;  // fills its register, so that handles need not pass through memory
};

class TopoMeshVertex : public TopoMeshHandle<TopoMeshVertex> {
 public:
  using TopoMeshHandle::TopoMeshHandle;

  krLinear::Point point() const;    // stays readable after deletion
  krLinear::Point2 point2() const;  // x and y
  TopoMeshEdge edge() const;        // the first that starts here; null for an isolated vertex
  int valence() const;              // number of half-edges that start here
  bool onBoundary() const;          // a half-edge that starts or ends here has no twin
  TopoMeshFace adjacent(TopoMeshVertex other) const;  // a face that holds both
  TopoMeshVertex next() const;                        // in the mesh's list
};

// A half-edge. Each belongs to a face; on a boundary it has no twin.
class TopoMeshEdge : public TopoMeshHandle<TopoMeshEdge> {
 public:
  using TopoMeshHandle::TopoMeshHandle;

  TopoMeshVertex firstVertex() const;
  // Where the next half-edge starts, not the twin: twins may run the same way.
  TopoMeshVertex secondVertex() const;
  TopoMeshEdge next() const;  // in the face
  TopoMeshEdge prev() const;
  TopoMeshEdge twin() const;
  TopoMeshFace face() const;
  krLinear::Vector vector() const;
  TopoMeshEdge nextEdge() const;  // in the mesh's list
};

class TopoMeshFace : public TopoMeshHandle<TopoMeshFace> {
 public:
  using TopoMeshHandle::TopoMeshHandle;

  TopoMeshEdge edge() const;  // the first; it stays so while it belongs to the face
  int numVertices() const;
  bool isTriangle() const;
  bool hasBoundaryEdge() const;
  krLinear::Point centroid() const;                    // mean of the corners
  TopoMeshEdge adjacent(TopoMeshVertex vertex) const;  // the half-edge that starts there, or null
  TopoMeshFace next() const;                           // in the mesh's list
};

// Any of the three. Ordered and equal by kind and index.
class TopoMeshEntity {
 public:
  TopoMeshEntity() = default;
  TopoMeshEntity(TopoMeshVertex v) : m_mesh(v.m_mesh), m_index(v.index()), m_type(0) {}
  TopoMeshEntity(TopoMeshEdge e) : m_mesh(e.m_mesh), m_index(e.index()), m_type(1) {}
  TopoMeshEntity(TopoMeshFace f) : m_mesh(f.m_mesh), m_index(f.index()), m_type(2) {}

  int type() const { return m_type; }  // 0 vertex, 1 edge, 2 face
  TopoMeshVertex vertex() const;       // null when it is of another kind
  TopoMeshEdge edge() const;
  TopoMeshFace face() const;

  std::size_t hash() const { return std::size_t(m_index) * 3 + m_type; }
  friend bool operator==(const TopoMeshEntity&, const TopoMeshEntity&) = default;
  friend bool operator<(const TopoMeshEntity& a, const TopoMeshEntity& b) {
    return a.m_type != b.m_type ? a.m_type < b.m_type : a.m_index < b.m_index;
  }

 private:
  const TopoMesh* m_mesh = nullptr;
  int m_index = -1;
  int m_type = 0;
};

// Where an edit made a vertex: among up to three others, whose weights add up to 1. All are given
// by their hash().
struct TopoMeshVertexOrigin {
  int vertex;
  int from[3];
  float weights[3];
  int turn = -1;  // the number of the matrix that brings their normal to it, -1 for none
};

// A mesh of polygons with double coordinates whose faces, edges and vertices know each other, made
// for editing. Elements are listed in the order they were made; a walk in progress reaches new
// ones.
//
// Edits change no half-edge that they do not delete for another. They leave the mesh as it is when
// a handle is null or deleted, or when twins in their way run the same way, unless said otherwise.
class TopoMesh : public Entity {
 public:
  TopoMesh() = default;
  // Without gaps: its k-th element is the k-th of the other. So after an undo by `mesh = saved`
  // handles from before mean other elements.
  TopoMesh(const TopoMesh& other);
  TopoMesh& operator=(const TopoMesh& other);

  TopoMeshVertex firstVertex() const { return {this, liveIndex(m_firstVertex, m_vertices)}; }
  TopoMeshEdge firstEdge() const { return {this, liveIndex(m_firstEdge, m_rest)}; }
  TopoMeshFace firstFace() const { return {this, liveIndex(m_firstFace, m_faces)}; }
  int numVertices() const { return m_numVertices; }
  int numEdges() const { return m_numEdges; }  // half-edges
  int numFaces() const { return m_numFaces; }

  // Saves time when so many are to come.
  void reserve(int numVertices, int numTriangles);
  TopoMeshVertex allocVertex(const krLinear::Point& point);
  // The same with an origin: a copy that the matrix moves, whose faces may be wound the other way;
  // and a vertex that has the given share of b and the rest of a. Null for a null vertex.
  TopoMeshVertex allocCopy(TopoMeshVertex vertex, const krLinear::AffineMatrix& place,
                           bool isTurnedOver = false);
  TopoMeshVertex allocBetween(TopoMeshVertex a, TopoMeshVertex b, double share,
                              const krLinear::Point& point);
  void setPoint(TopoMeshVertex vertex, const krLinear::Point& point);

  // A face with this loop whose first half-edge starts at the first vertex. Links no twins. Null
  // for fewer than three vertices or a null one.
  TopoMeshFace allocTriangle(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c);
  TopoMeshFace allocQuad(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c, TopoMeshVertex d);
  TopoMeshFace allocFace(const kr::vector<TopoMeshVertex>& vertices);

  // Of all vertices made since by cutting edges and faces, by splitting vertices or as copies, the
  // oldest first. Whoever keeps more of a vertex than its place learns here what the new ones
  // should have.
  const Array<TopoMeshVertexOrigin>& vertexOrigins() const { return m_origins; }
  const kr::vector<krLinear::AffineMatrix>& normalTurns() const { return m_turns; }

  // Links the two whatever their directions; former partners come to lie on the boundary.
  void setTwins(TopoMeshEdge e, TopoMeshEdge f);
  // Makes e, which starts at the vertex, its edge().
  void setFirstEdge(TopoMeshVertex vertex, TopoMeshEdge e);
  // The half-edge from a to b or null, also where no twins are linked.
  static TopoMeshEdge findEdge(TopoMeshVertex a, TopoMeshVertex b);

  // The edge e keeps its start and ends at the new vertex, e.next() goes on from there; the twin is
  // cut to match, whichever way it runs. The faces gain a corner.
  TopoMeshVertex subdivideEdge(TopoMeshEdge e, const krLinear::Point& point);
  // Makes a triangle for each side around the new vertex; the first side's keeps the handle.
  TopoMeshVertex subdivideFace(TopoMeshFace f, const krLinear::Point& point);
  // Cuts the face from a to b and returns the new half-edge a to b, which lies in f with the loop
  // from b on to a. The other part is a new face. Null when a or b is not in f or they are
  // neighbours in it. Where f visits a vertex twice the corner met first counts: from f.edge() on
  // for a, from there on for b.
  TopoMeshEdge subdivideFace(TopoMeshFace f, TopoMeshVertex a, TopoMeshVertex b);
  // The same with a chain of new vertices from a to b, which may be neighbours. Where f leads from
  // b straight to a, it keeps the other part instead, with the chain from b to a.
  void subdivideFace(TopoMeshFace f, TopoMeshVertex a, TopoMeshVertex b,
                     const kr::vector<krLinear::Point>& chain);

  // Turns the edge between two triangles to join their other corners c (in e's face) and d: e runs
  // from d to c, and its face keeps the old start. False when there are no two such triangles or an
  // edge joins c and d already.
  bool swapEdge(TopoMeshEdge e);
  // Merges the faces beside e and returns the one left, e's. An edge that ends inside one face goes
  // and leaves its free end isolated. Null for a boundary edge, and when the face would fall into
  // two loops or vanish.
  TopoMeshFace deleteEdge(TopoMeshEdge e);
  void deleteFace(TopoMeshFace f);  // its vertices stay
  // Inside the surface the faces around it become one, which is returned. On a boundary they are
  // deleted. Null also for an isolated vertex, which goes, and for one that stays because its
  // faces cannot be merged into one.
  TopoMeshFace deleteVertex(TopoMeshVertex v);
  // Merges the start of e into its end. Triangles beside e vanish, and their two other sides become
  // one edge. False when that would fold the surface onto itself, pinch it or leave an edge without
  // a face.
  bool contractEdge(TopoMeshEdge e);

  // Closes a seam between e, from x to y, and f, from y' to x', both without twins: x' goes into x
  // and y' into y. False when an edge joins x and x' or y and y'.
  bool mergeVertices(TopoMeshEdge e, TopoMeshEdge f);
  // Opens the surface along e, both of whose ends are on a boundary. Each end is doubled.
  void splitEdge(TopoMeshEdge e);
  // Opens it along e, which starts at the boundary vertex v and ends inside. Doubles v.
  void splitVertex(TopoMeshVertex v, TopoMeshEdge e);
  // Opens it along two half-edges that meet in an inner vertex. Doubles that one.
  void splitVertex(TopoMeshEdge in, TopoMeshEdge out);

  void modified(TopoMeshModification& modification) { sendModified(modification); }

 private:
  friend TopoMeshVertex;
  friend TopoMeshEdge;
  friend TopoMeshFace;
  friend class TopoMeshEdgeVertexIterator;
  friend class TopoMeshBoundaryIterator;

  // Records link to each other by index, -1 for none, and are never used again.
  struct Vertex {
    krLinear::Point point;
    int edge = -1;  // first of the half-edges that start here
    int mark = 0;   // -1 when deleted
    bool isLive() const { return mark >= 0; }
  };
  // Half-edges have three records, so that each kind of walk reads little else: the first serves
  // those around a face, the second those around a vertex.
  struct Edge {
    int origin = -1, next = -1;
  };
  struct Spoke {
    int end = -1;      // where the next half-edge of the face starts
    int nextOut = -1;  // in the list of those that start at the same vertex
  };
  struct EdgeRest {
    int prev = -1, twin = -1, face = -1;
    int prevOut = -1;
    bool isLive() const { return face >= 0; }
  };
  struct Face {
    int edge = -1;
    bool isLive() const { return edge >= 0; }
  };
  // One of the two sides that a face has at a vertex: the half-edge that leaves it, or the one
  // before, which arrives. The corner is named by the one that leaves.
  struct Side {
    int corner;
    bool arrives;
    friend bool operator==(const Side&, const Side&) = default;
  };

  template <class Record>
  static int liveIndex(int i, const Array<Record>& records) {
    while (i < records.size() && !records.data()[i].isLive()) ++i;
    return i < records.size() ? i : -1;
  }
  template <class Handle, class Record>
  bool has(const Handle& handle, const Array<Record>& records) const {
    KR_CHECK(!handle.m_mesh || handle.m_mesh == this);
    return handle.m_mesh && records[handle.index()].isLive();
  }
  bool has(const TopoMeshVertex& v) const { return has(v, m_vertices); }
  bool has(const TopoMeshEdge& e) const { return has(e, m_rest); }
  bool has(const TopoMeshFace& f) const { return has(f, m_faces); }

  int end(int e) const { return m_spokes[e].end; }
  int numSides(int f) const;
  int findCorner(int f, int vertex, int from) const;
  int findEdge(int a, int b) const;
  bool isBoundary(int vertex) const;
  bool twinsRunOpposite(int e) const;
  int edgeOf(Side side) const { return side.arrives ? m_rest[side.corner].prev : side.corner; }
  Side across(Side side) const;
  Side lastSide(Side side) const;

  int newVertex(const krLinear::Point& point);
  int newVertex(const krLinear::Point& point, TopoMeshVertexOrigin origin);
  TopoMeshVertexOrigin originOn(int e, const krLinear::Point& point) const;
  TopoMeshVertexOrigin originIn(int f, const krLinear::Point& point) const;
  int newEdge(int origin, int face);
  int newFace();
  template <class Corner>
  TopoMeshFace newLoop(int n, const Corner& corner);
  void removeVertex(int v);
  void removeEdge(int e);
  void removeFace(int f);

  void enlist(int e, int vertex);
  void delist(int e);
  void moveTo(int e, int vertex);
  void moveAll(int from, int to);
  void link(int e, int next);
  void pair(int e, int f);
  void unpair(int e);

  int insertCorner(int e, int vertex);
  int cutFace(int f, int a, int b);
  bool hasDisk(int v) const;
  bool canContract(int e);
  bool canVanish(int e) const;
  void contractSide(int e);
  void openVertex(Side keeps, Side moves);

  Array<Vertex> m_vertices;
  Array<Edge> m_edges;
  Array<Spoke> m_spokes;
  Array<EdgeRest> m_rest;
  Array<Face> m_faces;
  int m_numVertices = 0, m_numEdges = 0, m_numFaces = 0;
  int m_firstVertex = 0, m_firstEdge = 0, m_firstFace = 0;  // everything before is deleted
  int m_mark = 0;
  Array<TopoMeshVertexOrigin> m_origins;
  kr::vector<krLinear::AffineMatrix> m_turns;
};

// The half-edges that start at a vertex, each once: all of them, or only those that can be reached
// from vertex.edge() over twins. The one returned last may be swapped or deleted.
class TopoMeshEdgeVertexIterator {
 public:
  explicit TopoMeshEdgeVertexIterator(TopoMeshVertex v, bool all = true)
      : m_mesh(v.m_mesh), m_current(v.edge().index()), m_first(m_current), m_all(all) {}

  bool valid() const { return m_current >= 0; }
  TopoMeshEdge edge() const { return {m_mesh, m_current}; }
  TopoMeshEdge next();  // returns the current one and steps on; null at the end

 private:
  // Takes and returns a copy, so that callers' own iterators can stay in registers.
  static TopoMeshEdgeVertexIterator steppedInFan(TopoMeshEdgeVertexIterator it);

  const TopoMesh* m_mesh;
  int m_current;
  int m_first;
  bool m_all;
  bool m_arrives = false;  // the side of the current corner that is crossed next
  bool m_turned = false;
};

// Walks along a boundary, forward or backward. Where it meets half-edges that run against it, it
// goes on all the same, so every walk comes back to where it began.
class TopoMeshBoundaryIterator {
 public:
  explicit TopoMeshBoundaryIterator(TopoMeshEdge e = {}) : m_edge(e) {}
  // Stands on the boundary half-edge that leaves the vertex, whichever way it will walk.
  void reset(TopoMeshVertex vertex, bool forward);

  TopoMeshEdge edge() const { return m_edge; }
  TopoMeshEdge nextEdge();        // steps on and returns where it stands then
  TopoMeshEdge prevEdge() const;  // the one on the other side, without moving
  // The boundary half-edges that arrive at and leave the vertex where the current one starts.
  bool getPrevNextEdges(TopoMeshEdge& in, TopoMeshEdge& out) const;

 private:
  TopoMeshEdge follow(bool& forward) const;

  TopoMeshEdge m_edge;
  bool m_forward = true;
};

// Weights of the corners of a triangular face, from the start of its first half-edge on.
class TopoMeshCoord : public MeshCoordBase {
 public:
  TopoMeshFace face;

  // The foot of the point in the face's plane, which may lie outside the face. False, and nothing
  // changed, for a null face and one without area.
  bool setFromPoint(TopoMeshFace f, const krLinear::Point& p);
  using MeshCoordBase::evaluate;
  krLinear::Point evaluate() const;
};

// A point of a mesh: a vertex, a point on an edge or one inside a triangle.
class TopoMeshPoint : public kr::ReferenceCount {
 public:
  TopoMeshPoint() = default;
  // On a corner or an edge that lies within the distance tol, with weights and position moved
  // there, or else inside.
  TopoMeshPoint(const TopoMeshCoord& coord, double tol);
  explicit TopoMeshPoint(TopoMeshVertex vertex, TopoMeshFace face = {});
  // The weights of the edge's start and end.
  TopoMeshPoint(TopoMeshEdge edge, TopoMeshFace face, double w0, double w1);

  int type() const { return m_type; }  // 0 vertex, 1 edge, 2 inside a face
  TopoMeshVertex vertex() const { return m_vertex; }
  TopoMeshEdge edge() const { return m_edge; }
  TopoMeshFace face() const { return m_coord.face; }
  const TopoMeshCoord& coord() const { return m_coord; }
  const krLinear::Point& position() const { return m_position; }
  void getEdgeWeights(double& w0, double& w1) const;

  // A face that holds both points, or null.
  TopoMeshFace adjacent(const TopoMeshPoint& other) const;
  // The same vertex, edge or face, and the same position within krLinear::epsilonTol.
  bool equivalent(const TopoMeshPoint& other) const;
  bool onBoundary() const;

 private:
  bool isIn(TopoMeshFace f) const;

  int m_type = 0;
  TopoMeshVertex m_vertex;
  TopoMeshEdge m_edge;
  double m_edgeWeights[2] = {0, 0};
  TopoMeshCoord m_coord;
  krLinear::Point m_position;
};

inline krLinear::Point TopoMeshVertex::point() const {
  return m_mesh ? m_mesh->m_vertices[index()].point : krLinear::Point();
}
inline krLinear::Point2 TopoMeshVertex::point2() const {
  const krLinear::Point p = point();
  return {p.x, p.y};
}
inline TopoMeshEdge TopoMeshVertex::edge() const {
  return {m_mesh, m_mesh ? m_mesh->m_vertices[index()].edge : -1};
}
inline TopoMeshVertex TopoMeshVertex::next() const {
  return {m_mesh, m_mesh ? TopoMesh::liveIndex(index() + 1, m_mesh->m_vertices) : -1};
}

inline TopoMeshVertex TopoMeshEdge::firstVertex() const {
  return {m_mesh, m_mesh ? m_mesh->m_edges[index()].origin : -1};
}
inline TopoMeshVertex TopoMeshEdge::secondVertex() const {
  return {m_mesh, m_mesh ? m_mesh->m_spokes[index()].end : -1};
}
inline TopoMeshEdge TopoMeshEdge::next() const {
  return {m_mesh, m_mesh ? m_mesh->m_edges[index()].next : -1};
}
inline TopoMeshEdge TopoMeshEdge::prev() const {
  return {m_mesh, m_mesh ? m_mesh->m_rest[index()].prev : -1};
}
inline TopoMeshEdge TopoMeshEdge::twin() const {
  return {m_mesh, m_mesh ? m_mesh->m_rest[index()].twin : -1};
}
inline TopoMeshFace TopoMeshEdge::face() const {
  return {m_mesh, m_mesh ? m_mesh->m_rest[index()].face : -1};
}
inline krLinear::Vector TopoMeshEdge::vector() const {
  return secondVertex().point() - firstVertex().point();
}
inline TopoMeshEdge TopoMeshEdge::nextEdge() const {
  return {m_mesh, m_mesh ? TopoMesh::liveIndex(index() + 1, m_mesh->m_rest) : -1};
}

inline TopoMeshEdge TopoMeshFace::edge() const {
  return {m_mesh, m_mesh ? m_mesh->m_faces[index()].edge : -1};
}
inline bool TopoMeshFace::isTriangle() const {
  const TopoMeshEdge e = edge();
  return e && e.next() != e && e.next().next().next() == e;
}
inline TopoMeshFace TopoMeshFace::next() const {
  return {m_mesh, m_mesh ? TopoMesh::liveIndex(index() + 1, m_mesh->m_faces) : -1};
}

inline TopoMeshEdge TopoMeshEdgeVertexIterator::next() {
  const TopoMeshEdge current = edge();
  if (m_current >= 0) {
    if (m_all)
      m_current = m_mesh->m_spokes[m_current].nextOut;
    else
      *this = steppedInFan(*this);
  }
  return current;
}

}  // namespace krGeom

template <class T>
requires std::is_base_of_v<krGeom::TopoMeshHandle<T>, T>
struct kr::hash<T> {
  unsigned operator()(const T& handle) const { return unsigned(handle.hash()); }
};
template <>
struct kr::hash<krGeom::TopoMeshEntity> {
  unsigned operator()(const krGeom::TopoMeshEntity& e) const { return unsigned(e.hash()); }
};
