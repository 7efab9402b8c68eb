/*
 * Edits a polygon mesh whose half-edges are linked by index into face loops, twin pairs and one
 * list per vertex. The public edits first test whether they may go ahead, then work through a few
 * small steps: enlist, delist and moveTo keep the vertex lists, link keeps the loops, pair and
 * unpair the twins. An origin has to be set before link copies it into the end of the half-edge
 * before. Deleted records stay in place as dead ones, and only assignment packs them away. The
 * iterators and the splitting of vertices turn around a vertex by way of across and lastSide.
 */
#include "krGeom/TopoMesh.h"

#include <cmath>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

// New indices of the live records, in order.
template <class Record>
Array<int> packedIndices(const Array<Record>& records) {
  // Live, dead, live gives 0, -1, 1.
  Array<int> indices(records.size());
  int n = 0;
  for (int i = 0; i < records.size(); ++i) indices[i] = records[i].isLive() ? n++ : -1;
  return indices;
}

// For links that may be missing. Those that a live half-edge must have, such as its origin, next,
// prev and face, are looked up directly in the assignment below.
int mapped(const Array<int>& indices, int i) { return i < 0 ? -1 : indices[i]; }

}  // namespace

int TopoMeshVertex::valence() const {
  int n = 0;
  // next() returns the half-edge it leaves behind and null at the end, so the count includes the
  // first one.
  for (TopoMeshEdgeVertexIterator it(*this); it.next();) ++n;
  return n;
}

bool TopoMeshVertex::onBoundary() const { return m_mesh && m_mesh->isBoundary(index()); }

TopoMeshFace TopoMeshVertex::adjacent(TopoMeshVertex other) const {
  // Every half-edge that starts here lies in a face that holds this vertex, so it is enough to
  // look for the other one in each of those faces.
  for (TopoMeshEdgeVertexIterator it(*this); it.valid(); it.next()) {
    if (it.edge().face().adjacent(other)) return it.edge().face();
  }
  return {};
}

int TopoMeshFace::numVertices() const { return edge() ? m_mesh->numSides(index()) : 0; }

bool TopoMeshFace::hasBoundaryEdge() const {
  TopoMeshEdge e = edge();
  if (!e) return false;
  do {
    if (!e.twin()) return true;
    e = e.next();
  } while (e != edge());
  return false;
}

krLinear::Point TopoMeshFace::centroid() const {
  krLinear::Vector sum;
  const int n = numVertices();
  TopoMeshEdge e = edge();
  for (int i = 0; i < n; ++i, e = e.next()) sum += e.firstVertex().point().asVector();
  // A null or deleted face has n equal to 0, and the division is left out.
  return krLinear::Point() + (n ? sum / n : sum);
}

TopoMeshEdge TopoMeshFace::adjacent(TopoMeshVertex vertex) const {
  // A deleted face has no first half-edge, and the search below needs a valid one to start from.
  if (!edge() || !vertex) return {};
  return {m_mesh, m_mesh->findCorner(index(), vertex.index(), m_mesh->m_faces[index()].edge)};
}

TopoMeshVertex TopoMeshEntity::vertex() const { return {m_mesh, m_type == 0 ? m_index : -1}; }
TopoMeshEdge TopoMeshEntity::edge() const { return {m_mesh, m_type == 1 ? m_index : -1}; }
TopoMeshFace TopoMeshEntity::face() const { return {m_mesh, m_type == 2 ? m_index : -1}; }

// ---- Storage

TopoMesh::TopoMesh(const TopoMesh& other) : Entity(other) { *this = other; }

TopoMesh& TopoMesh::operator=(const TopoMesh& other) {
  // The resizing below would destroy the source.
  if (this == &other) return *this;
  // All three tables are needed before any record is copied, because the records refer to each
  // other across the arrays.
  const Array<int> vertices = packedIndices(other.m_vertices);
  const Array<int> edges = packedIndices(other.m_rest);
  const Array<int> faces = packedIndices(other.m_faces);

  m_vertices.resize(other.m_numVertices);
  for (int i = 0; i < vertices.size(); ++i) {
    if (vertices[i] < 0) continue;
    const Vertex& v = other.m_vertices[i];
    m_vertices[vertices[i]] = {v.point, mapped(edges, v.edge)};
  }
  m_edges.resize(other.m_numEdges);
  m_spokes.resize(other.m_numEdges);
  m_rest.resize(other.m_numEdges);
  for (int i = 0; i < edges.size(); ++i) {
    if (edges[i] < 0) continue;
    const Edge& e = other.m_edges[i];
    const Spoke& spoke = other.m_spokes[i];
    const EdgeRest& rest = other.m_rest[i];
    m_edges[edges[i]] = {vertices[e.origin], edges[e.next]};
    m_spokes[edges[i]] = {vertices[spoke.end], mapped(edges, spoke.nextOut)};
    m_rest[edges[i]] = {edges[rest.prev], mapped(edges, rest.twin), faces[rest.face],
                        mapped(edges, rest.prevOut)};
  }
  m_faces.resize(other.m_numFaces);
  for (int i = 0; i < faces.size(); ++i) {
    if (faces[i] >= 0) m_faces[faces[i]] = {edges[other.m_faces[i].edge]};
  }
  // The entries name vertices by indices that no longer hold, and the matrices are only reached
  // through the entries.
  m_origins.clear();
  m_turns.clear();
  m_numVertices = other.m_numVertices;
  m_numEdges = other.m_numEdges;
  m_numFaces = other.m_numFaces;
  // Nothing is dead after packing, so the searches for the first live element start at 0. The
  // copied vertices have mark 0, which matches a stamp that starts over.
  m_firstVertex = m_firstEdge = m_firstFace = m_mark = 0;
  return *this;
}

int TopoMesh::newVertex(const krLinear::Point& point) {
  m_vertices.append({point});
  ++m_numVertices;
  return m_vertices.size() - 1;
}

int TopoMesh::newVertex(const krLinear::Point& point, TopoMeshVertexOrigin origin) {
  // Callers pass -1 here, since the index is known only now.
  origin.vertex = newVertex(point);
  m_origins.append(origin);
  return origin.vertex;
}

// Between the ends of an edge.
TopoMeshVertexOrigin TopoMesh::originOn(int e, const krLinear::Point& point) const {
  const int a = m_edges[e].origin, b = end(e);
  const krLinear::Vector along = m_vertices[b].point - m_vertices[a].point;
  const double length2 = along.length2();
  // From (0, 0, 0) to (4, 0, 0) the point (1, 0, 0) gives 4 / 16 = 0.25, hence weights 0.75 and
  // 0.25. An edge without length counts half of each end. The third entry repeats b with weight 0,
  // so that it is still a valid index.
  const double t = length2 > 0 ? (point - m_vertices[a].point) * along / length2 : 0.5;
  const float weight = float(std::clamp(t, 0.0, 1.0));
  return {-1, {a, b, b}, {1 - weight, weight, 0}};
}

// Among the corners of a face, which is seen as triangles around its first corner.
TopoMeshVertexOrigin TopoMesh::originIn(int f, const krLinear::Point& point) const {
  const int first = m_faces[f].edge, a = m_edges[first].origin;
  TopoMeshVertexOrigin origin = {-1, {a, a, a}, {1, 0, 0}};
  double nearest = HUGE_VAL;
  // A quad with corners 0 to 3 is tried as 0, 1, 2 and 0, 2, 3. A loop of fewer than three sides
  // has no triangle and leaves all the weight on the first corner, as does a face where every
  // projection fails.
  for (int e = m_edges[first].next; m_edges[e].next != first; e = m_edges[e].next) {
    const int b = m_edges[e].origin, c = end(e);
    const krLinear::Point corners[] = {m_vertices[a].point, m_vertices[b].point,
                                       m_vertices[c].point};
    MeshCoordBase coord;
    if (!coord.project(corners[0], corners[1], corners[2], point)) continue;
    const double d2 = distance2(coord.evaluate(corners[0], corners[1], corners[2]), point);
    // Written this way round so that a distance that is not a number is passed over too.
    if (!(d2 < nearest)) continue;
    nearest = d2;
    origin = {-1, {a, b, c}, {float(coord.w[0]), float(coord.w[1]), float(coord.w[2])}};
  }
  return origin;
}

// Sets only the origin, the face and the vertex list. The caller still has to link the half-edge
// into a loop.
int TopoMesh::newEdge(int origin, int face) {
  m_edges.append({});
  m_spokes.append({});
  m_rest.append({.face = face});
  ++m_numEdges;
  enlist(m_edges.size() - 1, origin);
  return m_edges.size() - 1;
}

int TopoMesh::newFace() {
  m_faces.append({});
  ++m_numFaces;
  return m_faces.size() - 1;
}

void TopoMesh::removeVertex(int v) {
  // The point is kept, so that handles can still read it. The vertex must have no half-edges left,
  // because nothing here moves them elsewhere.
  m_vertices[v].mark = -1;
  --m_numVertices;
  while (m_firstVertex < m_vertices.size() && !m_vertices[m_firstVertex].isLive()) ++m_firstVertex;
}

void TopoMesh::removeEdge(int e) {
  // Both steps read the records that are cleared next. The loop of the face is not closed over the
  // gap; callers relink it or remove the whole face.
  unpair(e);
  delist(e);
  m_edges[e] = {};
  m_spokes[e] = {};
  m_rest[e] = {};
  --m_numEdges;
  while (m_firstEdge < m_edges.size() && !m_rest[m_firstEdge].isLive()) ++m_firstEdge;
}

void TopoMesh::removeFace(int f) {
  m_faces[f] = {};
  --m_numFaces;
  while (m_firstFace < m_faces.size() && !m_faces[m_firstFace].isLive()) ++m_firstFace;
}

// Second in the list, so that the vertex keeps its first half-edge.
void TopoMesh::enlist(int e, int vertex) {
  // A list of 5, 7 becomes 5, 9, 7 when 9 is added. In an empty list the new half-edge comes
  // first, and both of its links are -1.
  const int first = m_vertices[vertex].edge;
  int second = -1;
  if (first < 0)
    m_vertices[vertex].edge = e;
  else
    second = std::exchange(m_spokes[first].nextOut, e);
  if (second >= 0) m_rest[second].prevOut = e;
  m_edges[e].origin = vertex;
  m_spokes[e].nextOut = second;
  m_rest[e].prevOut = first;
}

void TopoMesh::delist(int e) {
  // Without a predecessor e was the first, so its successor becomes the vertex's edge. The links
  // of e itself stay as they were until the caller overwrites them.
  const int before = m_rest[e].prevOut, after = m_spokes[e].nextOut;
  (before < 0 ? m_vertices[m_edges[e].origin].edge : m_spokes[before].nextOut) = after;
  if (after >= 0) m_rest[after].prevOut = before;
}

void TopoMesh::moveTo(int e, int vertex) {
  // Taking it out comes first, since that reads the old origin. The half-edge before e in the loop
  // stores where it ends and has to follow.
  delist(e);
  enlist(e, vertex);
  m_spokes[m_rest[e].prev].end = vertex;
}

// Takes the first one until the list is empty, so the two vertices must differ: otherwise the list
// would never shrink.
void TopoMesh::moveAll(int from, int to) {
  while (m_vertices[from].edge >= 0) moveTo(m_vertices[from].edge, to);
}

void TopoMesh::link(int e, int next) {
  m_edges[e].next = next;
  // A copy of the origin of next, so that origin must be right when this runs. A later change goes
  // through moveTo, which updates the copy.
  m_spokes[e].end = m_edges[next].origin;
  m_rest[next].prev = e;
}

void TopoMesh::pair(int e, int f) {
  // Either index may be -1, which leaves the other half-edge on the boundary. Former partners are
  // not told, so callers unpair them first or know that there are none.
  if (e >= 0) m_rest[e].twin = f;
  if (f >= 0) m_rest[f].twin = e;
}

void TopoMesh::unpair(int e) {
  const int twin = std::exchange(m_rest[e].twin, -1);
  if (twin >= 0) m_rest[twin].twin = -1;
}

// ---- Queries

int TopoMesh::numSides(int f) const {
  int n = 0, e = m_faces[f].edge;
  do {
    ++n;
    e = m_edges[e].next;
  } while (e != m_faces[f].edge);
  return n;
}

// The half-edge of the face that starts at the vertex and is met first, or -1.
int TopoMesh::findCorner([[maybe_unused]] int f, int vertex, int from) const {
  // The walk follows the loop of from, so a half-edge of another face would search that face
  // instead.
  KR_CHECK(m_rest[from].face == f);
  int e = from;
  do {
    if (m_edges[e].origin == vertex) return e;
    e = m_edges[e].next;
  } while (e != from);
  return -1;
}

int TopoMesh::findEdge(int a, int b) const {
  // Sees only half-edges that start at a. One that runs from b to a is missed, which is why
  // callers that ask whether an edge joins the two try both orders.
  int e = m_vertices[a].edge;
  while (e >= 0 && end(e) != b) e = m_spokes[e].nextOut;
  return e;
}

bool TopoMesh::isBoundary(int vertex) const {
  for (int e = m_vertices[vertex].edge; e >= 0; e = m_spokes[e].nextOut) {
    // Looks at the half-edge that leaves and at the one that arrives in the same face. A vertex
    // without half-edges counts as not on a boundary.
    if (m_rest[e].twin < 0 || m_rest[m_rest[e].prev].twin < 0) return true;
  }
  return false;
}

bool TopoMesh::twinsRunOpposite(int e) const {
  const int twin = m_rest[e].twin;
  return twin >= 0 && m_edges[twin].origin == end(e) && end(twin) == m_edges[e].origin;
}

// The same edge as a side of the neighbouring face's corner; corner -1 on a boundary. Applied twice
// it leads back, also where twins run the same way, so turning around a vertex always ends.
TopoMesh::Side TopoMesh::across(Side side) const {
  const int e = edgeOf(side), twin = m_rest[e].twin;
  if (twin < 0) return {-1, false};
  // A half-edge that arrives at the vertex has a twin that leaves it, which names the corner
  // itself. The twin of one that leaves arrives, so the corner is named by the half-edge after it.
  if (twinsRunOpposite(e)) {
    if (side.arrives) return {twin, false};
    return {m_edges[twin].next, true};
  }
  // The twins run the same way, so arriving stays arriving and leaving stays leaving. Twins that
  // do not share their ends at all are treated like a boundary.
  if (m_edges[twin].origin != m_edges[e].origin || end(twin) != end(e)) return {-1, false};
  if (side.arrives) return {m_edges[twin].next, true};
  return {twin, false};
}

// Turns around the vertex, over the side's corner and on, up to the boundary; corner -1 when that
// leads back to the start.
TopoMesh::Side TopoMesh::lastSide(Side start) const {
  Side side = start;
  for (;;) {
    // Goes over the corner from one side of its face to the other, and across then enters the next
    // face. In a lone triangle the start {e, false} ends at {e, true}, which is the half-edge
    // before e.
    side.arrives = !side.arrives;
    const Side next = across(side);
    if (next.corner < 0) return side;
    if (next == start) return {-1, false};
    side = next;
  }
}

// ---- Building

void TopoMesh::reserve(int numVertices, int numTriangles) {
  m_vertices.reserve(m_vertices.size() + numVertices);
  m_edges.reserve(m_edges.size() + 3 * numTriangles);
  m_spokes.reserve(m_spokes.size() + 3 * numTriangles);
  m_rest.reserve(m_rest.size() + 3 * numTriangles);
  m_faces.reserve(m_faces.size() + numTriangles);
}

TopoMeshVertex TopoMesh::allocVertex(const krLinear::Point& point) {
  return {this, newVertex(point)};
}

TopoMeshVertex TopoMesh::allocCopy(TopoMeshVertex vertex, const krLinear::AffineMatrix& place,
                                   bool isTurnedOver) {
  if (!vertex) return {};
  bool ok;
  krLinear::AffineMatrix turn = place.normalMatrix(ok);
  // Where the matrix has no normal matrix the identity takes its place.
  if (!ok) turn.identity();
  if (isTurnedOver) turn.scale(-1);
  // Only the last matrix is compared, so a run of copies with the same placement shares one entry.
  if (m_turns.isEmpty() || !(m_turns.back() == turn)) m_turns.append(turn);
  const int v = vertex.index();
  return {this,
          newVertex(m_vertices[v].point * place, {-1, {v, v, v}, {1, 0, 0}, m_turns.size() - 1})};
}

TopoMeshVertex TopoMesh::allocBetween(TopoMeshVertex a, TopoMeshVertex b, double share,
                                      const krLinear::Point& point) {
  if (!a || !b) return {};
  const float weight = float(share);
  return {this, newVertex(point, {-1, {a.index(), b.index(), b.index()}, {1 - weight, weight, 0}})};
}

void TopoMesh::setPoint(TopoMeshVertex vertex, const krLinear::Point& point) {
  if (has(vertex)) m_vertices[vertex.index()].point = point;
}

// corner(i) is the index of a vertex.
template <class Corner>
TopoMeshFace TopoMesh::newLoop(int n, const Corner& corner) {
  // The half-edges get consecutive indices. With three sides and first 6 they are 6, 7 and 8, and
  // 8 leads back to 6.
  const int face = newFace(), first = m_edges.size(), last = first + n - 1;
  m_faces[face].edge = first;
  m_edges.resize(first + n);
  m_spokes.resize(first + n);
  m_rest.resize(first + n);
  m_numEdges += n;
  for (int i = 0, e = first; i < n; ++i, ++e) {
    m_edges[e].next = e == last ? first : e + 1;
    // Written directly instead of with link, because the next half-edge has no origin yet.
    m_spokes[e].end = corner(e == last ? 0 : i + 1);
    m_rest[e].prev = e == first ? last : e - 1;
    m_rest[e].face = face;
    enlist(e, corner(i));
  }
  return {this, face};
}

TopoMeshFace TopoMesh::allocTriangle(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c) {
  if (!has(a) || !has(b) || !has(c)) return {};
  const int corners[] = {a.index(), b.index(), c.index()};
  return newLoop(3, [&](int i) { return corners[i]; });
}

TopoMeshFace TopoMesh::allocQuad(TopoMeshVertex a, TopoMeshVertex b, TopoMeshVertex c,
                                 TopoMeshVertex d) {
  if (!has(a) || !has(b) || !has(c) || !has(d)) return {};
  const int corners[] = {a.index(), b.index(), c.index(), d.index()};
  return newLoop(4, [&](int i) { return corners[i]; });
}

TopoMeshFace TopoMesh::allocFace(const kr::vector<TopoMeshVertex>& vertices) {
  if (vertices.size() < 3) return {};
  // All vertices are tested before anything is made, so a bad one leaves no half-built face
  // behind.
  for (const TopoMeshVertex& v : vertices) {
    if (!has(v)) return {};
  }
  return newLoop(vertices.size(), [&](int i) { return vertices[i].index(); });
}

void TopoMesh::setTwins(TopoMeshEdge e, TopoMeshEdge f) {
  if (!has(e) || !has(f) || e == f) return;
  unpair(e.index());
  unpair(f.index());
  pair(e.index(), f.index());
}

void TopoMesh::setFirstEdge(TopoMeshVertex vertex, TopoMeshEdge e) {
  if (!has(vertex) || !has(e) || e.firstVertex() != vertex || vertex.edge() == e) return;
  // enlist would put e second, so the front of the list is relinked by hand. The old first
  // half-edge is still there, since e was not the first, and second is therefore a valid index.
  delist(e.index());
  const int second = std::exchange(m_vertices[vertex.index()].edge, e.index());
  m_rest[e.index()].prevOut = -1;
  m_spokes[e.index()].nextOut = second;
  m_rest[second].prevOut = e.index();
}

TopoMeshEdge TopoMesh::findEdge(TopoMeshVertex a, TopoMeshVertex b) {
  if (!a || !b) return {};
  return {a.m_mesh, a.m_mesh->findEdge(a.index(), b.index())};
}

// ---- Subdividing

// Puts a corner at the end of e; returns the half-edge that leaves it.
int TopoMesh::insertCorner(int e, int vertex) {
  const int rest = newEdge(vertex, m_rest[e].face);
  // This link comes first, because the one after it overwrites the next of e that is read here.
  link(rest, m_edges[e].next);
  link(e, rest);
  return rest;
}

TopoMeshVertex TopoMesh::subdivideEdge(TopoMeshEdge edge, const krLinear::Point& point) {
  if (!has(edge)) return {};
  // Read before the cut, which gives e another end and would make the comparison with the twin
  // fail.
  const int e = edge.index(), twin = m_rest[e].twin;
  const bool opposite = twinsRunOpposite(e);
  const int vertex = newVertex(point, originOn(e, point));
  const int rest = insertCorner(e, vertex);
  if (twin >= 0) {
    const int twinRest = insertCorner(twin, vertex);
    // With e from a to b and its twin from b to a, e now ends at the new vertex, and the part of
    // the twin that leaves that vertex lies beside it. When both run from a to b, the first halves
    // belong together, and so do the second halves.
    pair(e, opposite ? twinRest : twin);
    pair(rest, opposite ? twin : twinRest);
  }
  return {this, vertex};
}

TopoMeshVertex TopoMesh::subdivideFace(TopoMeshFace f, const krLinear::Point& point) {
  if (!has(f)) return {};
  const int vertex = newVertex(point, originIn(f.index(), point));
  const int first = m_faces[f.index()].edge;
  int e = first, firstOut = -1, lastIn = -1;
  do {
    // Read before e is linked to its new neighbour. Each side e becomes the triangle e, in, out,
    // so a quad yields four triangles, three of them new faces, and eight new half-edges.
    const int next = m_edges[e].next;
    const int face = e == first ? f.index() : newFace();
    const int in = newEdge(m_edges[next].origin, face), out = newEdge(vertex, face);
    m_faces[face].edge = e;
    m_rest[e].face = face;
    link(e, in);
    link(in, out);
    link(out, e);
    if (e == first)
      firstOut = out;
    else
      pair(lastIn, out);
    lastIn = in;
    e = next;
  } while (e != first);
  // Closes the ring: the first spoke out had no partner when it was made.
  pair(lastIn, firstOut);
  return {this, vertex};
}

// Cuts the face between the corners a and b. The new half-edge a to b is returned and stays in f
// with b and what follows; a and what follows go to a new face.
int TopoMesh::cutFace(int f, int a, int b) {
  const int g = newFace();
  // Both are read before the links below replace them. With sides 0 to 3 of a quad, a = 0 and b =
  // 2, f keeps cut, 2, 3 and g gets 0, 1, twin.
  const int beforeA = m_rest[a].prev, beforeB = m_rest[b].prev;
  const int cut = newEdge(m_edges[a].origin, f), twin = newEdge(m_edges[b].origin, g);
  link(beforeA, cut);
  link(cut, b);
  link(beforeB, twin);
  link(twin, a);
  pair(cut, twin);
  m_faces[g].edge = a;
  for (int e = a; e != twin; e = m_edges[e].next) {
    m_rest[e].face = g;
    // The first half-edge of f may move to g, and f then starts at b, which it surely keeps.
    if (m_faces[f].edge == e) m_faces[f].edge = b;
  }
  return cut;
}

TopoMeshEdge TopoMesh::subdivideFace(TopoMeshFace f, TopoMeshVertex a, TopoMeshVertex b) {
  const TopoMeshEdge from = f.adjacent(a);
  if (!has(f) || !from || !b) return {};
  const TopoMeshEdge to(this, findCorner(f.index(), b.index(), from.index()));
  // Neighbouring corners would leave a part with only two sides, and equal ones no part at all.
  if (!to || to == from || from.next() == to || to.next() == from) return {};
  return {this, cutFace(f.index(), from.index(), to.index())};
}

void TopoMesh::subdivideFace(TopoMeshFace f, TopoMeshVertex a, TopoMeshVertex b,
                             const kr::vector<krLinear::Point>& chain) {
  if (chain.isEmpty()) {
    subdivideFace(f, a, b);
    return;
  }
  const TopoMeshEdge from = f.adjacent(a);
  if (!has(f) || !from || !b) return;
  const TopoMeshEdge to(this, findCorner(f.index(), b.index(), from.index()));
  if (!to || to == from) return;
  kr::vector<TopoMeshVertexOrigin> origins;  // in the face while it is whole
  for (const krLinear::Point& point : chain) origins.append(originIn(f.index(), point));
  // Cutting between neighbours makes a face of two sides for a moment, which the chain then fills
  // out. Where b leads straight to a the cut is made from b to a, so that this face is the new
  // one, and its twin gives the direction from a to b.
  TopoMeshEdge e = to.next() == from
                       ? TopoMeshEdge(this, cutFace(f.index(), to.index(), from.index())).twin()
                       : TopoMeshEdge(this, cutFace(f.index(), from.index(), to.index()));
  for (int i = 0; i < chain.size(); ++i) {
    origins[i].vertex = subdivideEdge(e, chain[i]).index();
    // subdivideEdge has just logged an origin on the cut, whose ends are a or an earlier chain
    // vertex and b. The one found in the whole face replaces it.
    m_origins[m_origins.size() - 1] = origins[i];
    // The remaining half still ends at b, so the next point goes into that one. The twin is cut
    // along with it, and both faces gain the chain.
    e = e.next();
  }
}

// ---- Turning and deleting

bool TopoMesh::swapEdge(TopoMeshEdge edge) {
  if (!has(edge) || !twinsRunOpposite(edge.index())) return false;
  const TopoMeshFace left = edge.face(), right = edge.twin().face();
  if (left == right || !left.isTriangle() || !right.isTriangle()) return false;
  const int e = edge.index(), twin = m_rest[e].twin;
  // The names give the corners: e runs from a to b in the triangle a, b, c, and its twin from b to
  // a in the triangle b, a, d.
  const int bc = m_edges[e].next, ca = m_rest[e].prev;
  const int ad = m_edges[twin].next, db = m_rest[twin].prev;
  const int c = m_edges[ca].origin, d = m_edges[db].origin;
  // The turned edge would be a second one between c and d, or a loop if they are the same vertex.
  if (c == d || findEdge(c, d) >= 0 || findEdge(d, c) >= 0) return false;

  const int f = left.index(), g = right.index();
  // bc and ad change faces, so a face that starts with the one it loses needs another first
  // half-edge.
  if (m_faces[f].edge == bc) m_faces[f].edge = ca;
  if (m_faces[g].edge == ad) m_faces[g].edge = db;
  m_rest[ad].face = f;
  m_rest[bc].face = g;
  link(e, ca);
  link(ca, ad);
  link(ad, e);
  link(twin, db);
  link(db, bc);
  link(bc, twin);
  // Moved only after the links, which stored the old origins of e and twin as the ends of ad and
  // bc. moveTo corrects these through the new loops.
  moveTo(e, d);
  moveTo(twin, c);
  return true;
}

TopoMeshFace TopoMesh::deleteEdge(TopoMeshEdge edge) {
  if (!has(edge) || !twinsRunOpposite(edge.index())) return {};
  const int e = edge.index(), twin = m_rest[e].twin;
  const int f = m_rest[e].face, g = m_rest[twin].face;
  const int before = m_rest[e].prev, after = m_edges[e].next;
  const int twinBefore = m_rest[twin].prev, twinAfter = m_edges[twin].next;
  if (after == e || twinAfter == twin) return {};  // a face of one side
  // Inside one face, exactly one end of the edge has to be free. With none free the loop would
  // fall into two, and with both free nothing would be left of it.
  if (f == g && (after == twin) == (twinAfter == e)) return {};

  if (f != g) {
    // The twin itself is left out, as it is removed below.
    for (int i = twinAfter; i != twin; i = m_edges[i].next) m_rest[i].face = f;
    removeFace(g);
  }
  // The order matters: where the edge ends freely, after can be the twin, and the next line then
  // moves on from it.
  if (m_faces[f].edge == e) m_faces[f].edge = after;
  if (m_faces[f].edge == twin) m_faces[f].edge = twinAfter == e ? after : twinAfter;
  // At a free end e and its twin follow each other, and there is nothing to join up. Two triangles
  // have both ends joined and become a quad.
  if (after != twin) link(twinBefore, after);
  if (twinAfter != e) link(before, twinAfter);
  removeEdge(e);
  removeEdge(twin);
  return {this, f};
}

void TopoMesh::deleteFace(TopoMeshFace face) {
  if (!has(face)) return;
  const int f = face.index(), first = m_faces[f].edge;
  for (int e = m_edges[first].next; e != first;) {
    // Read before the removal clears it. Removing a half-edge also unpairs it, so the neighbouring
    // faces get a boundary there.
    const int next = m_edges[e].next;
    removeEdge(e);
    e = next;
  }
  removeEdge(first);
  removeFace(f);
}

// Whether the vertex lies in one closed fan of faces that merge into one around it.
bool TopoMesh::hasDisk(int v) const {
  int numFaces = 0, numSidesLeft = 0;
  int e = m_vertices[v].edge;
  do {
    // A missing twin, or one that runs the same way, would break off the turning below.
    if (!twinsRunOpposite(e)) return false;
    // Searching from the next half-edge on must come round to e itself; otherwise the face visits
    // v twice.
    if (findCorner(m_rest[e].face, v, m_edges[e].next) != e) return false;
    // Two sides of each face touch v and will go. Three triangles leave 3 sides, so the merged
    // face is a triangle.
    numSidesLeft += numSides(m_rest[e].face) - 2;
    ++numFaces;
    e = m_edges[m_rest[e].twin].next;
  } while (e != m_vertices[v].edge);
  // Half-edges at v that the turn did not reach belong to another fan.
  return numSidesLeft > 0 && numFaces == TopoMeshVertex(this, v).valence();
}

TopoMeshFace TopoMesh::deleteVertex(TopoMeshVertex vertex) {
  if (!has(vertex)) return {};
  const int v = vertex.index();
  TopoMeshFace merged;
  if (isBoundary(v)) {
    while (m_vertices[v].edge >= 0) deleteFace(vertex.edge().face());
  } else if (m_vertices[v].edge >= 0) {
    if (!hasDisk(v)) return {};
    // Each face in turn becomes part of the first one; the last edge then ends inside it.
    for (TopoMeshEdge e = vertex.edge(); e;) {
      // Read before e goes. When turning leads back to e itself it is the last spoke, and the loop
      // ends after it.
      const TopoMeshEdge next = e.twin().next();
      merged = deleteEdge(e);
      e = next == e ? TopoMeshEdge() : next;
    }
  }
  removeVertex(v);
  return merged;
}

// ---- Merging and splitting vertices

// Whether a triangle beside e may go: it needs a neighbour besides the one across e.
bool TopoMesh::canVanish(int e) const {
  const int f = m_rest[e].face, twin = m_rest[e].twin;
  // With no twin this is -1, which equals no live face. Neighbours in the same face or in the one
  // across e are not enough to let the triangle go.
  const int across = twin < 0 ? -1 : m_rest[twin].face;
  for (const int side : {m_edges[e].next, m_rest[e].prev}) {
    const int t = m_rest[side].twin;
    if (t >= 0 && m_rest[t].face != f && m_rest[t].face != across) return true;
  }
  return false;
}

bool TopoMesh::canContract(int e) {
  const int a = m_edges[e].origin, b = end(e), twin = m_rest[e].twin;
  if (a == b) return false;
  // An inner edge between two boundary vertices would pinch the surface into a single point there.
  if (twin >= 0 && (!twinsRunOpposite(e) || (isBoundary(a) && isBoundary(b)))) return false;

  int third[2] = {-1, -1};  // corners of the triangles beside e
  for (const int side : {e, twin}) {
    if (side < 0) continue;
    const bool both = twin >= 0 && m_rest[e].face == m_rest[twin].face;
    // A triangle has 2 sides left and vanishes, while a larger face only loses a side. If e and
    // its twin lie in the same face it loses both at once.
    const int sidesLeft = numSides(m_rest[side].face) - (both ? 2 : 1);
    if (sidesLeft < 2 || (both && sidesLeft < 3)) return false;
    if (sidesLeft > 2) continue;
    if (!canVanish(side)) return false;
    third[side != e] = m_edges[m_rest[side].prev].origin;
  }

  // Marks the neighbours of b, then looks for them around a.
  if (++m_mark == INT_MAX) {
    // The stamp starts over before it can overflow. Live marks go back to 0, and deleted vertices
    // keep their -1.
    for (Vertex& v : m_vertices) v.mark = std::min(v.mark, 0);
    m_mark = 1;
  }
  for (int i = m_vertices[b].edge; i >= 0; i = m_spokes[i].nextOut) {
    // Both the end of the half-edge that leaves b and the start of the one that arrives are
    // neighbours; on a boundary one of them may be missed by looking one way only.
    m_vertices[end(i)].mark = m_vertices[m_edges[m_rest[i].prev].origin].mark = m_mark;
  }
  for (int i = m_vertices[a].edge; i >= 0; i = m_spokes[i].nextOut) {
    const int before = m_rest[i].prev;
    if (end(i) == b && i != e) return false;  // a second edge between a and b
    if (m_edges[before].origin == b && before != twin) return false;
    for (const int v : {end(i), m_edges[before].origin}) {
      // Another common neighbour would end up with two separate edges to the merged vertex. The
      // third corners are allowed, because there the two edges become one when the triangle goes.
      if (v != b && v != third[0] && v != third[1] && m_vertices[v].mark == m_mark) return false;
    }
  }
  return true;
}

// Takes e out of its face. A triangle goes with it, and its neighbours become each other's.
void TopoMesh::contractSide(int e) {
  const int f = m_rest[e].face, next = m_edges[e].next, prev = m_rest[e].prev;
  if (m_edges[next].next == prev) {
    // Read before the removal, which unpairs them and so leaves both free to be paired with each
    // other. If one is missing, the other comes to lie on the boundary.
    const int left = m_rest[next].twin, right = m_rest[prev].twin;
    for (const int i : {e, next, prev}) removeEdge(i);
    removeFace(f);
    pair(left, right);
  } else {
    if (m_faces[f].edge == e) m_faces[f].edge = next;
    link(prev, next);
    removeEdge(e);
  }
}

bool TopoMesh::contractEdge(TopoMeshEdge edge) {
  if (!has(edge) || !canContract(edge.index())) return false;
  const int a = edge.firstVertex().index(), b = edge.secondVertex().index();
  // Read before the first side goes, as that unpairs it.
  const int twin = m_rest[edge.index()].twin;
  contractSide(edge.index());
  if (twin >= 0) contractSide(twin);
  // Only after e is gone, so that it is not moved to b as a loop. Then a has no half-edges left
  // and may be removed.
  moveAll(a, b);
  removeVertex(a);
  return true;
}

bool TopoMesh::mergeVertices(TopoMeshEdge e, TopoMeshEdge f) {
  if (!has(e) || !has(f) || e == f || e.twin() || f.twin()) return false;
  const int x = e.firstVertex().index(), x2 = f.secondVertex().index();
  const int y = e.secondVertex().index(), y2 = f.firstVertex().index();
  const auto canMerge = [&](int v, int w) {
    // An edge between the two would turn into a loop when they merge.
    return v == w || (findEdge(v, w) < 0 && findEdge(w, v) < 0);
  };
  if ((x == y) != (x2 == y2) || !canMerge(x, x2) || !canMerge(y, y2)) return false;
  for (const auto& [to, from] : {std::pair(x, x2), std::pair(y, y2)}) {
    if (from == to) continue;
    moveAll(from, to);
    removeVertex(from);
  }
  pair(e.index(), f.index());
  return true;
}

// After an edge was opened: the fan that begins at one of its sides gets a vertex of its own,
// unless it still reaches the other side.
void TopoMesh::openVertex(Side keeps, Side moves) {
  // The fan still hangs together the other way round, as at an end inside the surface, so one
  // vertex is enough.
  if (lastSide(moves) == keeps) return;
  const int old = m_edges[moves.corner].origin;
  const int vertex = newVertex(m_vertices[old].point, {-1, {old, old, old}, {1, 0, 0}});
  while (moves.corner >= 0) {
    // across compares the ends of the twins, which would no longer agree once this corner had the
    // new vertex.
    const Side next = across({moves.corner, !moves.arrives});  // before the corner moves
    moveTo(moves.corner, vertex);
    moves = next;
  }
}

void TopoMesh::splitEdge(TopoMeshEdge edge) {
  if (!has(edge) || !edge.twin()) return;
  // The corner at the far end is named by the half-edge that leaves it, so the edge itself is the
  // side that arrives there.
  const Side start = {edge.index(), false}, end = {edge.next().index(), true};
  // Must be read while the twins are still linked. A corner of -1 means they share no ends, and
  // that vertex is left alone.
  const Side startAcross = across(start), endAcross = across(end);
  unpair(edge.index());
  if (startAcross.corner >= 0) openVertex(start, startAcross);
  if (endAcross.corner >= 0) openVertex(end, endAcross);
}

void TopoMesh::splitVertex(TopoMeshVertex v, TopoMeshEdge edge) {
  if (!has(v) || !has(edge) || !edge.twin() || edge.firstVertex() != v) return;
  const Side side = {edge.index(), false}, sideAcross = across(side);
  unpair(edge.index());
  if (sideAcross.corner >= 0) openVertex(side, sideAcross);
}

void TopoMesh::splitVertex(TopoMeshEdge in, TopoMeshEdge out) {
  if (!has(in) || !has(out) || !in.twin() || !out.twin()) return;
  if (in.secondVertex() != out.firstVertex()) return;
  const Side side = {out.index(), false}, sideAcross = across(side);
  // Both are opened before the fan is tested. With only one open, the fan would still reach its
  // other side through the second.
  unpair(in.index());
  unpair(out.index());
  if (sideAcross.corner >= 0) openVertex(side, sideAcross);
}

// ---- Iterators

// Turns one way until the boundary or the first corner, then the other way from the first.
TopoMeshEdgeVertexIterator TopoMeshEdgeVertexIterator::steppedInFan(TopoMeshEdgeVertexIterator it) {
  const TopoMesh& mesh = *it.m_mesh;
  TopoMesh::Side next = {-1, false};
  // The caller may have deleted the current half-edge. Its links are gone then, and the walk goes
  // on the other way from the first one if that is still there.
  if (mesh.m_rest[it.m_current].isLive()) next = mesh.across({it.m_current, it.m_arrives});
  if (next.corner < 0 && !it.m_turned && mesh.m_rest[it.m_first].isLive()) {
    it.m_turned = true;
    next = mesh.across({it.m_first, true});
  }
  // Coming back to the first corner means a full circle.
  it.m_current = next.corner == it.m_first ? -1 : next.corner;
  // The corner was entered over one side, so the next step leaves over the other.
  it.m_arrives = !next.arrives;
  return it;
}

// The next boundary half-edge at the end of this one, or at its start when not forward. The
// direction turns where that one runs the other way.
TopoMeshEdge TopoMeshBoundaryIterator::follow(bool& forward) const {
  const TopoMesh* mesh = m_edge.m_mesh;
  if (!m_edge.next()) return {};
  // Going forward, the turn is around the end of the edge, whose corner is named by the next
  // half-edge; going backward, it is around the start.
  const TopoMesh::Side here = {forward ? m_edge.next().index() : m_edge.index(), forward};
  const TopoMesh::Side last = mesh->lastSide(here);
  // The turn closed without meeting a boundary, so the edge that was given is not on one.
  if (last.corner < 0) return {};
  // A side that leaves the vertex is walked from its start to its end, one that arrives the other
  // way.
  forward = !last.arrives;
  return {mesh, mesh->edgeOf(last)};
}

void TopoMeshBoundaryIterator::reset(TopoMeshVertex vertex, bool forward) {
  m_forward = forward;
  m_edge = {};
  for (TopoMeshEdgeVertexIterator it(vertex); it.valid() && !m_edge; it.next()) {
    // Without such a half-edge the iterator stays null, and so do its steps.
    if (!it.edge().twin()) m_edge = it.edge();
  }
}

// The direction is passed by reference, so a turn made here holds for the steps that follow.
TopoMeshEdge TopoMeshBoundaryIterator::nextEdge() { return m_edge = follow(m_forward); }

TopoMeshEdge TopoMeshBoundaryIterator::prevEdge() const {
  // A copy, so that looking back does not change the walk.
  bool forward = !m_forward;
  return follow(forward);
}

bool TopoMeshBoundaryIterator::getPrevNextEdges(TopoMeshEdge& in, TopoMeshEdge& out) const {
  // Backward, so the turn is around the start of the current half-edge whichever way the walk
  // goes.
  bool forward = false;
  in = follow(forward);
  out = m_edge;
  return in && out;
}

}  // namespace krGeom
