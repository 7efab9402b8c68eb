/*
 * Walks, takes apart and relinks the loop of half-edges that makes up a face. Lists and searches
 * go through `edges()`, which follows the next links from the first edge and stops at a null link.
 * Functions that change links first collect references to the edges, since edges are kept alive
 * largely by each other. Relinking ends in `adoptLoop`, which needs a finished loop to walk.
 */
#include "tessellation/mesh/tessMeshFace.h"

// The links of a face. Questions about its geometry are in FaceQueries.cpp.

namespace krTess {
namespace {

template <class T, class Get>
void collect(const tessMeshFace& face, kr::vector<T>& list, const Get& get) {
  list.clear();
  for (tessMeshEdge* edge : face.edges()) list.append(get(edge));
}

// For callers that change links: the references keep the edges alive, and the list stays complete
// when the next links are cut or turned.
kr::vector<EdgeRef> heldEdges(const tessMeshFace& face) {
  kr::vector<EdgeRef> edges;
  face.getEdges(edges);
  return edges;
}

tessMeshEdge* before(const tessMeshEdge* edge) { return edge ? edge->prev() : nullptr; }

}  // namespace

// Neighbours and twins hold references to each other, so dropping the first edge alone would leave
// the ring alive. Cutting each edge's links lets them go.
tessMeshFace::~tessMeshFace() {
  for (const EdgeRef& edge : heldEdges(*this)) {
    if (edge->face() && edge->face() != this) continue;  // as in a copy of a face
    edge->unlinkFromFace();
    edge->unlinkFromEdges();
  }
}

void tessMeshFace::adoptLoop(const EdgeRef& first) {
  m_firstEdge = first;
  for (tessMeshEdge* edge : edges()) edge->setFace(this);
}

int tessMeshFace::getNumEdges() const {
  int count = 0;
  for ([[maybe_unused]] const tessMeshEdge* edge : edges()) ++count;
  return count > 0 ? count : -1;
}

void tessMeshFace::getEdges(kr::vector<EdgeRef>& list) const {
  collect(*this, list, [](tessMeshEdge* edge) { return edge; });
}
void tessMeshFace::getVerticesCounterClw(kr::vector<VertexRef>& list) const {
  collect(*this, list, [](const tessMeshEdge* edge) { return edge->startVert(); });
}
void tessMeshFace::getVerticesCounterClw(kr::vector<UVRef>& list) const {
  collect(*this, list, [](const tessMeshEdge* edge) { return edge->startVertUV(); });
}
void tessMeshFace::getVertexNormalsCounterClw(kr::vector<NormalRef>& list) const {
  collect(*this, list, [](const tessMeshEdge* edge) { return edge->startVertNormal(); });
}
void tessMeshFace::getUVPoints(kr::vector<krLinear::Point2>& points) const {
  collect(*this, points, [](const tessMeshEdge* edge) { return edge->startUV(); });
}

tessMeshEdge* tessMeshFace::edgeFrom(const VertexRef& vertex) const {
  return edges().find([&](const tessMeshEdge& edge) { return edge.start().vertex == vertex; });
}
tessMeshEdge* tessMeshFace::edgeFrom(const UVRef& uv) const {
  return edges().find([&](const tessMeshEdge& edge) { return edge.start().uv == uv; });
}
tessMeshEdge* tessMeshFace::edgeTo(const VertexRef& vertex) const {
  return before(edgeFrom(vertex));
}
tessMeshEdge* tessMeshFace::edgeTo(const UVRef& uv) const { return before(edgeFrom(uv)); }

tessMeshVertex* tessMeshFace::nextVertex(const VertexRef& vertex) const {
  const tessMeshEdge* edge = edgeFrom(vertex);
  return edge ? edge->endVert() : nullptr;
}

bool tessMeshFace::hasVertex(const VertexRef& vertex) const {
  return edges().find([&](const tessMeshEdge& edge) {
    return edge.start().vertex == vertex || edge.end().vertex == vertex;
  });
}
bool tessMeshFace::hasVertexUV(const UVRef& uv) const {
  return edges().find(
      [&](const tessMeshEdge& edge) { return edge.start().uv == uv || edge.end().uv == uv; });
}
// Compares only with the first edge from that vertex. Where the loop passes a vertex twice, the
// second edge from it gives false.
bool tessMeshFace::hasEdge(const EdgeRef& edge) const {
  return edge && edge == edgeFrom(edge->start().vertex);
}

// Each reversal swaps next and prev, so a walk along the live links would turn back on itself;
// hence the collected list.
void tessMeshFace::reverse() {
  for (const EdgeRef& edge : heldEdges(*this)) edge->reverse();
}

// A twin must point back, and the face must be this one. On a stop, edges already passed remain
// detached and the first edge is kept. The twin is released before `detach`, which clears the link
// to it, and its side becomes an open border.
void tessMeshFace::unlink() {
  for (const EdgeRef& edge : heldEdges(*this)) {
    tessMeshEdge* twin = edge->twin();
    if ((twin && twin->twin() != edge.get()) || edge->face() != this) {
      m_valid = false;
      return;
    }
    if (twin) twin->setTwin(nullptr);
    edge->detach();
  }
  m_firstEdge.reset();
}

// With this face p-q-r and the other q-p-s, the edge p-q becomes s-r and its twin r-s. The faces
// are then s-r-p and r-s-q, so qr and ps change sides. Everything is checked before the first
// change, so false leaves the links untouched.
bool tessMeshFace::swapEdge(const EdgeRef& edge) {
  if (!edge || edge->face() != this || !hasThreeSides(this)) return false;
  const EdgeRef twin = edge->twin();
  if (!twin || !hasThreeSides(twin->face())) return false;
  // The edge runs from p to q; r is the third corner of this face, s that of the other.
  const EdgeRef qr = edge->next(), rp = edge->prev(), ps = twin->next(), sq = twin->prev();
  // The new ends copy whole corners, with (u, v) and normal, from edges that start there. The
  // diagonal leaves its old start's list before that start is overwritten.
  const auto move = [](const EdgeRef& diagonal, const EdgeRef& from, const EdgeRef& to) {
    diagonal->startVert()->removeEdge(diagonal.get());
    diagonal->setStart(from->start());
    diagonal->setEnd(to->start());
    diagonal->startVert()->addEdge(diagonal.get());
  };
  move(edge, sq, rp);
  move(twin, rp, sq);
  makeTriangle(*twin->face(), twin, sq, qr);
  makeTriangle(*this, edge, rp, ps);
  return true;
}

// The count begins at 1 for the first edge's start, and an edge adds one unless it is degenerate
// or returns to that vertex. So a-a-b-c still counts 3, and a quad stops at 4 without turning
// invalid.
bool tessMeshFace::isFaceTriangle() const {
  int numCorners = 1;
  for (const tessMeshEdge* edge : edges()) {
    const tessMeshVertex* end = edge->endVert();
    if (!end || !edge->next() || edge->next()->startVert() != end) return m_valid = false;
    numCorners += !edge->isEdgeDegenerate() && end != m_firstEdge->startVert();
    if (numCorners > 3) return false;
  }
  return numCorners == 3;
}

bool tessMeshFace::isFaceValid() const {
  return getNumEdges() >= 3 && !edges().find([this](const tessMeshEdge& edge) {
    return edge.face() != this || !edge.next() || edge.endVertUV() != edge.next()->startVertUV();
  });
}

// The second test rejects loops such as a-a-b-c, which count as triangles but have four edges.
bool hasThreeSides(const tessMeshFace* face) {
  return face && face->isFaceTriangle() && face->getNumEdges() == 3;
}

void makeTriangle(tessMeshFace& face, const EdgeRef& a, const EdgeRef& b, const EdgeRef& c) {
  linkEdges(a, b);
  linkEdges(b, c);
  linkEdges(c, a);
  face.adoptLoop(a);
}

}  // namespace krTess
