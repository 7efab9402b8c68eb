// The operations of Topology that relink several entities at once.
#include "modeldefn/toponet/core/Editing.h"

namespace krModeling::CNetTopo {
namespace {

// The first match from the loop's entry on, even where the loop passes the vertex more than once.
// It is null for a vertex that isn't on the loop, which the callers test.
Coedge startingAt(Loop loop, Vertex vertex) {
  for (LoopCoedgeIterator it(loop); it.valid(); it.next())
    if (it.coedge().v1() == vertex) return it.coedge();
  return {};
}

}  // namespace

Vertex Topology::splitEdge(Edge edge, Edge& newEdge) {
  newEdge = {};
  EdgeData* e = edge;
  if (!e) return {};
  Operation operation(*this);
  VertexData* end = e->v2;
  VertexData* middle = allocVertex();
  const CoedgeList coedges = coedgesOf(edge);

  EdgeData* rest = create<EdgeData>();
  set(rest, rest->v1, middle);
  set(rest, rest->v2, end);
  set(rest, rest->curve, e->curve);
  set(rest, rest->reversed, e->reversed);
  set(middle, middle->firstEdge, rest);
  // The first half keeps the rings around both vertices open while the old coedges move over.
  CoedgeData* firstHalf = allocCoedge(rest, coedges[0].reversed());
  // The links for the far end serve end now and middle later, so the coedges must leave one ring
  // before they join the other. On a closed edge they are still null, and the start links stay in
  // the ring around v1.
  if (!edge.periodic()) {
    for (Coedge coedge : coedges) unlinkAround(coedge, end);
    set(end, end->firstEdge, rest);
  }
  set(e, e->v2, middle);
  for (Coedge coedge : coedges) linkAround(coedge, middle);

  attachCEtoCELoop(firstHalf, coedges[0]);
  for (int i = 1; i < coedges.size(); ++i)
    attachCEtoCELoop(allocCoedge(rest, coedges[i].reversed()), coedges[i]);
  newEdge = rest;
  operation.annotate<SplitEdgeAnnotation>(edge, newEdge);
  return middle;
}

// Puts the new half of a split coedge beside the old one.
void Topology::attachCEtoCELoop(CoedgeData* half, CoedgeData* coedge) {
  if (!coedge->loop) return;
  set(half, half->loop, coedge->loop);
  // A forward coedge now ends at the middle, so its half follows it; a reversed one begins there,
  // so its half goes before it. From A, C, B this makes A, C, half, B or A, half, C, B.
  CoedgeData* before = half->reversed ? coedge->prevInLoop : coedge;
  chain(half, before->nextInLoop);
  chain(before, half);
}

// A new edge from a, where x starts, to b, where y starts. Its first coedge leads to y and its
// second to x: two rings become one, and one falls into two. Their loops are left to the caller.
kr::pair<CoedgeData*, CoedgeData*> Topology::connectLoops(Vertex a, Vertex b, Coedge x, Coedge y) {
  // Read before the chains below overwrite them. Afterwards beforeX leads through there to y, and
  // beforeY through back to x.
  const Coedge beforeX = x.prevLoopCoedge(), beforeY = y.prevLoopCoedge();
  const Edge edge = allocEdge(a, b);
  CoedgeData* there = edge.firstCoedge();
  CoedgeData* back = allocCoedge(edge, true);
  chain(back, x);
  chain(beforeX, there);
  chain(beforeY, back);
  chain(there, y);
  return {there, back};
}

Edge Topology::connectLoops(Loop l1, Vertex v1, Loop l2, Vertex v2) {
  return joinLoops(v1, v2, startingAt(l1, v1), startingAt(l2, v2));
}

Edge Topology::connectLoops(Coedge c1, Coedge c2) {
  if (!c1 || !c2) return {};
  return joinLoops(c1.v2(), c2.v2(), c1.nextLoopCoedge(), c2.nextLoopCoedge());
}

Edge Topology::joinLoops(Vertex a, Vertex b, Coedge x, Coedge y) {
  if (!x || !y || x.loop() == y.loop()) return {};
  const Loop l1 = x.loop(), l2 = y.loop();
  const auto [there, back] = connectLoops(a, b, x, y);
  // This covers there, the whole of l2's old ring and back, and stops at x, whose part belongs to
  // l1 already.
  for (CoedgeData* c = there; c != x; c = c->nextInLoop) set(c, c->loop, l1);
  set(l2.data(), l2.data()->firstCoedge, nullptr);
  // With its entry null, deleteLoop finds no coedges to take apart, so those that moved to l1 keep
  // their links.
  deleteLoop(l2);
  return there->edge;
}

Edge Topology::splitLoop(Loop loop, Vertex a, Vertex b, Coedge x, Coedge y, Face& newFace) {
  bool firstFollowsX = false;
  // Must run while the ring is whole. With c0 to c3 from the entry, x = c1 and y = c3, the walk
  // misses c0: the old loop keeps c3, c0, there, and the new one gets c1, c2, back.
  for (Coedge c = x; c != y; c = c.nextLoopCoedge()) firstFollowsX |= c == loop.firstCoedge();
  const auto [there, back] = connectLoops(a, b, x, y);
  CoedgeData* staying = firstFollowsX ? back : there;
  set(staying, staying->loop, loop);

  newFace = allocFace(nullptr);
  LoopData* newLoop = allocLoop(newFace.data());
  set(newLoop, newLoop->firstCoedge, firstFollowsX ? y : x);
  for (CoedgeData* c : coedgesOf(Loop(newLoop))) set(c, c->loop, newLoop);
  setSurface(newFace, loop.face().surface());
  return there->edge;
}

Edge Topology::splitFace(Face face, Vertex a, Vertex b, Face& newFace) {
  newFace = {};
  if (!face || a == b) return {};
  const Coedge x = startingAt(face.firstLoop(), a), y = startingAt(face.firstLoop(), b);
  if (!x || !y) return {};
  Operation operation(*this);
  const Edge edge = splitLoop(face.firstLoop(), a, b, x, y, newFace);
  operation.annotate<SplitFaceAnnotation>(face, newFace, edge, a, b);
  return edge;
}

Edge Topology::splitFace(Face face, Coedge c1, Coedge c2, Face& newFace) {
  newFace = {};
  const Loop loop = face ? face.firstLoop() : Loop();
  // One coedge given twice would leave nothing to cut off. Two that end at the same vertex will
  // do, and the new edge is then closed.
  if (!loop || !c1 || !c2 || c1 == c2 || c1.loop() != loop || c2.loop() != loop) return {};
  Operation operation(*this);
  const Edge edge =
      splitLoop(loop, c1.v2(), c2.v2(), c1.nextLoopCoedge(), c2.nextLoopCoedge(), newFace);
  setFaceOrientation(newFace, face.reversed());
  operation.annotate<SplitFaceAnnotation>(face, newFace, edge, c1, c2);
  return edge;
}

Edge Topology::splitFace(Face face, Vertex a, Vertex b) {
  Face newFace;
  return splitFace(face, a, b, newFace);
}

Edge Topology::splitFace(Face face, Coedge c1, Coedge c2) {
  Face newFace;
  return splitFace(face, c1, c2, newFace);
}

void Topology::moveLoop(Loop loop, Face face) {
  if (!loop || !face) return;
  unlinkFromFace(loop);
  linkToFace(loop, face);
}

Edge Topology::separateLoopFromFace(Loop loop) {
  if (!loop) return {};
  const Face newFace = allocFace(nullptr);
  const Vertex vertex = allocVertex();
  const Edge edge = allocEdge(vertex, vertex);
  // The first loop takes the edge's loose coedge, the second gets another of the opposite
  // direction. Being made before the move, it is the new face's first loop, and the moved one
  // follows.
  allocLoop(loop.face(), edge, false);
  allocLoop(newFace, edge, true);
  moveLoop(loop, newFace);
  return edge;
}

bool Topology::detachCoedge(Coedge coedge) {
  const Edge edge = coedge ? coedge.edge() : Edge();
  const SplineRef curve = edge.computeTrimmedCurve();
  if (!curve || edge.numCoedges() < 2) return false;
  EdgeData* own = allocEdge(edge.v1(), edge.v2());
  double t0, t1;
  curve->getDomain(t0, t1);
  setCurve(own, curve, t0, t1, edge.reversed());

  // Needs the coedge still on its old edge, which picks another first one here. The coedge keeps
  // its links around the vertices, since both edges have the same v1 and v2; just the spare from
  // allocEdge leaves the rings.
  leaveFirstCoedge(coedge);
  CoedgeData* spare = own->firstCoedge;
  unlinkAroundEnds(spare);
  destroy(spare);
  set(own, own->firstCoedge, coedge);
  set(coedge.data(), coedge.data()->edge, own);
  return true;
}

bool Topology::detachEdgeAtVertex(Edge edge, Vertex vertex, Vertex& newVertex) {
  if (!adjacent(edge, vertex) || adjacent(edge, newVertex)) return false;
  if (!newVertex) {
    newVertex = allocVertex(vertex.position());
    if (!vertex.positionValid()) clearPosition(newVertex);
  }
  EdgeData* e = edge;
  VertexData* to = newVertex;
  const CoedgeList coedges = coedgesOf(edge);
  // leaveFirstEdge walks the ring with this edge still in it, and unlinkAround chooses the links
  // by the old v1, so both come before the ends change.
  leaveFirstEdge(e, vertex);
  for (Coedge coedge : coedges) unlinkAround(coedge, vertex);
  if (e->v1 == vertex) set(e, e->v1, to);
  if (e->v2 == vertex) set(e, e->v2, to);
  // linkAround enters through the first edge, so a bare vertex needs one beforehand. Its entry
  // must be the coedge that is linked first, as the others still carry links of the old ring.
  if (!to->firstEdge) {
    set(to, to->firstEdge, e);
    set(e, e->firstCoedge, coedges[0]);  // the ring begins with the entry
  }
  for (Coedge coedge : coedges) linkAround(coedge, to);
  return true;
}

void Topology::reverseCoedge(Coedge coedge) {
  if (!coedge) return;
  Operation operation(*this);
  operation.annotate<ReverseEntityAnnotation>(coedge);
  // A lone coedge stays in place, since its edge would be left without an entry. The links go by
  // the edge's ends, not the coedge's direction, so turning the flag doesn't disturb them.
  if (coedge.edge().numCoedges() > 1) {  // it goes to the end of its rings
    leaveFirstCoedge(coedge);
    unlinkAroundEnds(coedge);
    linkAroundEnds(coedge);
  }
  set(coedge.data(), coedge.data()->reversed, !coedge.reversed());
}

void Topology::reverseLoop(Loop loop) {
  if (!loop) return;
  Operation operation(*this);
  operation.annotate<ReverseEntityAnnotation>(loop);
  const CoedgeList coedges = coedgesOf(loop);
  for (Coedge coedge : coedges) reverseCoedge(coedge);
  // Each successor becomes the predecessor: 0, 1, 2 turns into 0, 2, 1 with the same entry. A
  // single coedge is chained to itself.
  for (int i = 0; i < coedges.size(); ++i) chain(coedges[(i + 1) % coedges.size()], coedges[i]);
}

}  // namespace krModeling::CNetTopo
