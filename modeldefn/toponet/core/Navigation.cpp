/*
 * Answers which entities of a topology touch each other by walking its rings with the iterators.
 * The list functions copy a ring in its order, and the others search or collect on top of them.
 * Whatever starts from an edge passes through the whole ring around its v1, so it takes time with
 * the degree of that vertex.
 */
#include "modeldefn/toponet/core/Navigation.h"

namespace krModeling::CNetTopo {
namespace {

template <class Iterator>
kr::vector<Coedge> collect(Iterator it) {
  kr::vector<Coedge> coedges;
  for (; it.valid(); it.next()) coedges.append(it.coedge());
  return coedges;
}

}  // namespace

kr::vector<Loop> loopsOf(Face face) {
  kr::vector<Loop> loops;
  for (FaceLoopIterator it(face); it.valid(); it.next()) loops.append(it.loop());
  return loops;
}

kr::vector<Coedge> coedgesOf(Face face) {
  kr::vector<Coedge> coedges;
  for (Loop loop : loopsOf(face)) coedges.append(coedgesOf(loop));
  return coedges;
}

kr::vector<Coedge> coedgesOf(Loop loop) { return collect(LoopCoedgeIterator(loop)); }
kr::vector<Coedge> coedgesOf(Edge edge) { return collect(EdgeCoedgeIterator(edge)); }
kr::vector<Coedge> coedgesOf(Vertex vertex) { return collect(VertexCoedgeIterator(vertex)); }

Face faceOf(Coedge coedge) { return coedge && coedge.loop() ? coedge.loop().face() : Face(); }

// The first match in the ring wins if several edges join the two. With a == b it finds a closed
// edge.
Edge commonEdge(Vertex a, Vertex b) {
  for (VertexCoedgeIterator it(a); it.valid(); it.next())
    if (it.coedge().edge().oppositeEnd(a) == b) return it.coedge().edge();
  return {};
}

// When the edges share both ends, v1 of e1 is given.
Vertex commonVertex(Edge e1, Edge e2) {
  if (!e1) return {};
  if (adjacent(e2, e1.v1())) return e1.v1();
  return adjacent(e2, e1.v2()) ? e1.v2() : Vertex();
}

bool adjacent(Edge edge, Vertex vertex) {
  return edge && (edge.v1() == vertex || edge.v2() == vertex);
}

Coedge adjacent(Face face, Edge edge) {
  // Without the test of the face, a null one would match a coedge that has no loop.
  for (EdgeCoedgeIterator it(edge); face && it.valid(); it.next())
    if (faceOf(it.coedge()) == face) return it.coedge();
  return {};
}

void adjacentFaces(Face face, kr::set<Face>& out) {
  out.clear();
  // Only the coedge itself is left out, not its face.
  for (Coedge own : coedgesOf(face))
    for (EdgeCoedgeIterator it(own.edge()); it.valid(); it.next())
      if (it.coedge() != own && it.coedge().loop()) out.insert(faceOf(it.coedge()));
}

void adjacentFaces(Edge edge, kr::set<Face>& out) {
  out.clear();
  for (EdgeCoedgeIterator it(edge); it.valid(); it.next())
    if (it.coedge().loop()) out.insert(faceOf(it.coedge()));
}

void adjacentEdges(Face face, kr::set<Edge>& out) {
  for (Coedge coedge : coedgesOf(face)) out.insert(coedge.edge());
}

void adjacentVertices(Face face, kr::set<Vertex>& out) {
  // Takes both ends because nothing here ensures that a loop's coedges meet; the set drops
  // repeats.
  for (Coedge coedge : coedgesOf(face)) {
    out.insert(coedge.v1());
    out.insert(coedge.v2());
  }
}

}  // namespace krModeling::CNetTopo
