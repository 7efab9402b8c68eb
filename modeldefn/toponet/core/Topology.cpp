/*
 * Builds, takes apart and changes a network whose records hang together in rings: coedges around
 * each vertex and along each loop, and loops in each face. The deleting and setting calls check
 * their handles, open an Operation with an annotation and then write field by field through set,
 * so that the history can follow. The private link functions below them check nothing and rely on
 * the order of calls: a vertex needs its first edge before a coedge is linked around it, and an
 * entry must be handed on before its record leaves the ring.
 */
#include "modeldefn/toponet/core/Topology.h"

#include "modeldefn/toponet/core/Editing.h"

namespace krModeling::CNetTopo {
namespace {

template <class T>
void freeRecords(EntityList<T>& list) {
  // The list is a ring without a null end, so the count stops the loop; a test of the links would
  // read freed records. The successor is read before its record goes.
  for (int i = 0; i < list.count; ++i) list.free(std::exchange(list.first, list.first->next));
}

}  // namespace

Topology::~Topology() {
  // The history goes first: it knows fields by their address and holds deleted records, whose
  // memory belongs to the lists.
  m_history.clear();
  std::apply([](auto&... lists) { (freeRecords(lists), ...); }, m_lists);
}

// ---- Rings

void Topology::linkAround(CoedgeData* coedge, VertexData* vertex) {
  // The coedge goes to the end of the ring, just before the entry. With A, B in the ring and A as
  // entry, C gets B before it and A after it. A null entry means that the vertex's first edge is
  // only being made, and the coedge starts a ring of its own.
  CoedgeData* entry = vertex->firstEdge->firstCoedge;
  if (!entry) entry = coedge;
  CoedgeData* last = entry == coedge ? coedge : entry->prevAt(vertex);
  set(coedge, coedge->prevAt(vertex), last);
  set(coedge, coedge->nextAt(vertex), entry);
  if (entry == coedge) return;
  set(last, last->nextAt(vertex), coedge);
  set(entry, entry->prevAt(vertex), coedge);
}

// Closes the gap but leaves the coedge's own links and the vertex's entry as they are. Callers see
// to the entry, and then relink or destroy the coedge.
void Topology::unlinkAround(CoedgeData* coedge, VertexData* vertex) {
  CoedgeData *prev = coedge->prevAt(vertex), *next = coedge->nextAt(vertex);
  set(prev, prev->nextAt(vertex), next);
  set(next, next->prevAt(vertex), prev);
}

void Topology::linkAroundEnds(CoedgeData* coedge) {
  linkAround(coedge, coedge->edge->v1);
  // On a closed edge both ends would use the start links. A second call would find the coedge
  // itself as the last of the ring and cut it off from the others.
  if (!Coedge(coedge).periodic()) linkAround(coedge, coedge->edge->v2);
}

void Topology::unlinkAroundEnds(CoedgeData* coedge) {
  unlinkAround(coedge, coedge->edge->v1);
  if (!Coedge(coedge).periodic()) unlinkAround(coedge, coedge->edge->v2);
}

void Topology::leaveFirstCoedge(CoedgeData* coedge) {
  EdgeData* edge = coedge->edge;
  if (edge->firstCoedge != coedge) return;
  // From the coedge on, since the vertex may have let go of this edge already.
  const VertexData* start = Coedge(coedge).v1();
  // The search ends at the latest back at the coedge itself, which means that the edge has no
  // other. So the coedge must still be linked and still belong to the edge.
  CoedgeData* other = coedge->nextAt(start);
  while (other->edge != edge) other = other->nextAt(start);
  set(edge, edge->firstCoedge, other == coedge ? nullptr : other);
}

void Topology::leaveFirstEdge(EdgeData* edge, VertexData* vertex) {
  // On a closed edge the second call for the same vertex ends here. The walk below enters through
  // this edge, whose coedges must therefore still be linked; if the ring holds no others, the
  // vertex is left bare.
  if (vertex->firstEdge != edge) return;
  VertexCoedgeIterator it(vertex);
  while (it.valid() && it.coedge().edge() == edge) it.next();
  set(vertex, vertex->firstEdge, it.valid() ? it.coedge().data()->edge : nullptr);
}

void Topology::chain(CoedgeData* from, CoedgeData* to) {
  set(from, from->nextInLoop, to);
  set(to, to->prevInLoop, from);
}

void Topology::linkToFace(LoopData* loop, FaceData* face) {
  set(loop, loop->face, face);
  if (!face->firstLoop) set(face, face->firstLoop, loop);
  LoopData* first = face->firstLoop;
  LoopData* last = first == loop ? loop : first->prevInFace;
  set(loop, loop->prevInFace, last);
  set(loop, loop->nextInFace, first);
  set(last, last->nextInFace, loop);
  set(first, first->prevInFace, loop);
}

void Topology::unlinkFromFace(LoopData* loop) {
  FaceData* face = loop->face;
  LoopData *prev = loop->prevInFace, *next = loop->nextInFace;
  // The next loop moves up to be the first, or the face is left without one. The loop's own links
  // stay until linkToFace overwrites them or the record goes.
  if (face->firstLoop == loop) set(face, face->firstLoop, next == loop ? nullptr : next);
  set(prev, prev->nextInFace, next);
  set(next, next->prevInFace, prev);
}

// ---- Making

Vertex Topology::allocVertex() { return create<VertexData>(); }

Vertex Topology::allocVertex(const krLinear::Point& position) {
  const Vertex vertex = allocVertex();
  setPosition(vertex, position);
  return vertex;
}

Edge Topology::allocEdge(Vertex v1, Vertex v2) {
  if (!v1 || !v2) return {};
  EdgeData* edge = create<EdgeData>();
  set(edge, edge->v1, v1);
  set(edge, edge->v2, v2);
  // Must precede allocCoedge, since linkAround reads the first edge of each end.
  for (VertexData* end : {v1.data(), v2.data()})
    if (!end->firstEdge) set(end, end->firstEdge, edge);
  allocCoedge(edge, false);
  return edge;
}

CoedgeData* Topology::allocCoedge(EdgeData* edge, bool reversed) {
  CoedgeData* coedge = create<CoedgeData>();
  set(coedge, coedge->edge, edge);
  set(coedge, coedge->reversed, reversed);
  // Needs the edge to be set, whose v1 decides which links belong to which end.
  linkAroundEnds(coedge);
  if (!edge->firstCoedge) set(edge, edge->firstCoedge, coedge);
  return coedge;
}

Face Topology::allocFace(SurfaceRef surface) {
  FaceData* face = create<FaceData>();
  set(face, face->surface, std::move(surface));
  return face;
}

LoopData* Topology::allocLoop(FaceData* face) {
  LoopData* loop = create<LoopData>();
  linkToFace(loop, face);
  return loop;
}

Loop Topology::allocLoop(Face face, std::span<const Edge> edges, std::span<const bool> reversed) {
  const bool hasNull = std::ranges::any_of(edges, [](Edge edge) { return !edge; });
  if (!face || hasNull || edges.size() != reversed.size()) return {};
  LoopData* loop = allocLoop(face.data());
  CoedgeData* last = nullptr;
  for (size_t i = 0; i < edges.size(); ++i) {
    CoedgeData* coedge = edges[i].firstCoedge();
    // A new edge comes with a loose coedge, which the first loop to use it takes over; later uses
    // get a coedge each. That also holds for an edge that appears twice in this loop, because its
    // first coedge has the loop set by then.
    if (coedge->loop)
      coedge = allocCoedge(edges[i], reversed[i]);
    else
      set(coedge, coedge->reversed, reversed[i]);
    set(coedge, coedge->loop, loop);
    if (last)
      chain(last, coedge);
    else
      set(loop, loop->firstCoedge, coedge);
    // Closes the ring after each step, and the next step opens it again: c0 to c0, then c0 to c1
    // to c0. So the last step needs no special case.
    chain(coedge, loop->firstCoedge);
    last = coedge;
  }
  return loop;
}

Loop Topology::allocLoop(Face face, const kr::vector<Edge>& edges,
                         const kr::vector<bool>& reversed) {
  return allocLoop(face, std::span(edges.data(), edges.size()),
                   std::span(reversed.data(), reversed.size()));
}

Loop Topology::allocLoop(Face face, Edge e0, bool r0) {
  return allocLoop(face, std::array{e0}, std::array{r0});
}

Loop Topology::allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1) {
  return allocLoop(face, std::array{e0, e1}, std::array{r0, r1});
}

Loop Topology::allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1, Edge e2, bool r2) {
  return allocLoop(face, std::array{e0, e1, e2}, std::array{r0, r1, r2});
}

Loop Topology::allocLoop(Face face, Edge e0, bool r0, Edge e1, bool r1, Edge e2, bool r2, Edge e3,
                         bool r3) {
  return allocLoop(face, std::array{e0, e1, e2, e3}, std::array{r0, r1, r2, r3});
}

// ---- Deleting

void Topology::deleteVertex(Vertex vertex) {
  if (!vertex || vertex.firstEdge()) return;
  Operation operation(*this);
  operation.annotate<DeleteEntityAnnotation>(vertex);
  destroy(vertex.data());
}

void Topology::deleteCoedge(CoedgeData* coedge) {
  Operation operation(*this);
  operation.annotate<DeleteEntityAnnotation>(Coedge(coedge));
  // Searches the ring around the vertex, so it comes before the unlinking.
  leaveFirstCoedge(coedge);
  unlinkAroundEnds(coedge);
  destroy(coedge);
}

void Topology::deleteEdge(Edge edge) {
  // deleteLoop leaves a loose coedge just where it is the edge's last, so a first coedge without a
  // loop is the only one.
  if (!edge || !edge.firstCoedge() || edge.firstCoedge().loop()) return;
  Operation operation(*this);
  operation.annotate<DeleteEntityAnnotation>(edge);
  // Both vertices let go while the edge still has its first coedge, their way into the ring.
  leaveFirstEdge(edge, edge.v1());
  leaveFirstEdge(edge, edge.v2());
  deleteCoedge(edge.firstCoedge());
  destroy(edge.data());
}

void Topology::deleteLoop(Loop loop) {
  if (!loop) return;
  Operation operation(*this);
  operation.annotate<DeleteEntityAnnotation>(loop);
  while (CoedgeData* coedge = loop.firstCoedge()) {
    CoedgeData* next = coedge->nextInLoop;
    set(loop.data(), loop.data()->firstCoedge, next == coedge ? nullptr : next);
    chain(coedge->prevInLoop, next);
    set(coedge, coedge->loop, nullptr);
    set(coedge, coedge->nextInLoop, nullptr);
    set(coedge, coedge->prevInLoop, nullptr);
    // The last coedge stays, loose, because it keeps the edge in the rings of its vertices. If
    // both coedges of an edge are in this loop, the first is deleted and the second stays.
    if (Edge(coedge->edge).numCoedges() > 1) deleteCoedge(coedge);
  }
  unlinkFromFace(loop);
  destroy(loop.data());
}

void Topology::deleteFace(Face face) {
  if (!face) return;
  Operation operation(*this);
  operation.annotate<DeleteEntityAnnotation>(face);
  while (face.firstLoop()) deleteLoop(face.firstLoop());
  destroy(face.data());
}

// ---- Geometry and attributes

void Topology::setPosition(Vertex vertex, const krLinear::Point& position) {
  VertexData* v = vertex;
  if (!v) return;
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(vertex, kModMoved);
  set(v, v->position, position, kModMoved);
  set(v, v->positionValid, true, kModMoved);
}

void Topology::clearPosition(Vertex vertex) {
  if (!vertex) return;
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(vertex, kModMoved);
  set(vertex.data(), vertex.data()->positionValid, false, kModMoved);
}

void Topology::setCurve(Edge edge, SplineRef curve, double t0, double t1, bool reversed,
                        ModType type) {
  EdgeData* e = edge;
  if (!e) return;
  // Without a curve the given range is dropped for one that starts at 6.54321 and ends at
  // -1.23456, and so holds nothing. The curve is copied into its field rather than moved, since
  // the range still depends on it.
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(edge, type);
  set(e, e->curve, curve, type);
  set(e, e->t0, curve ? t0 : EdgeData::kNoStart, type);
  set(e, e->t1, curve ? t1 : EdgeData::kNoEnd, type);
  set(e, e->reversed, reversed, type);
}

void Topology::setParamCurve(Coedge coedge, SplineRef curve, ModType type) {
  if (!coedge) return;
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(coedge, type);
  set(coedge.data(), coedge.data()->paramCurve, std::move(curve), type);
}

void Topology::setSurface(Face face, SurfaceRef surface, ModType type) {
  if (!face) return;
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(face, type);
  set(face.data(), face.data()->surface, std::move(surface), type);
}

void Topology::setFaceOrientation(Face face, bool reversed, ModType type) {
  if (!face || face.reversed() == reversed) return;
  Operation operation(*this);
  operation.annotate<SetGeometryAnnotation>(face, type);
  set(face.data(), face.data()->reversed, reversed, type);
}

void Topology::declareEntityConsistent(Entity entity) {
  // The temporary operation ends with the statement, so the annotation stands alone and no field
  // changes.
  if (entity) Operation(*this).annotate<SetConsistentAnnotation>(entity);
}

void Topology::setAttribute(Entity entity, const krString::CString& name, const krOS::Uuid& value) {
  if (!entity) return;
  Operation operation(*this);
  operation.annotate<AttributeAnnotation>(entity, name);
  // Attributes lie in a map and not in tracked fields, so the change gets a bulletin of its own,
  // which is added to the transaction and then carried out.
  getCurrentTransaction()
      ->add(std::make_unique<AttributeBulletin>(entity.getAttributes(), name, value))
      .apply();
}

void Topology::clearAttribute(Entity entity, const krString::CString& name) {
  // The null identifier stands for no attribute, as it is never stored.
  setAttribute(entity, name, krOS::Uuid());
}

}  // namespace krModeling::CNetTopo
