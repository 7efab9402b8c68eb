/*
 * Marks entities in sets, then deletes the marked ones in one go. Each public delete method marks
 * its entity and follows the consequences through deleteLoop and deleteUnusedEnds. The helpers
 * that count look past what is marked, so a mark must be set before they are asked.
 */
#include "modeldefn/toponet/core/Deleter.h"

#include <algorithm>

#include "modeldefn/toponet/core/AnnotationKinds.h"

namespace krModeling::CNetTopo {

// Neighbours are marked one after the other as a rule, so the next one around tells at once.
bool Deleter::hasAdjacentEdges(Vertex end, Edge from) const {
  // `from` must be marked already, or the first step answers true because of it.
  CoedgeData *first = from.firstCoedge(), *coedge = first;
  do {
    if (!m_edges.contains(coedge->edge)) return true;
    coedge = coedge->nextAt(end);
  } while (coedge != first);
  return false;
}

int Deleter::numAdjacentFaces(Edge edge) const {
  // A set, so that a face lying on both sides of the edge counts once.
  kr::set<Face> faces;
  adjacentFaces(edge, faces);
  return std::count_if(faces.begin(), faces.end(), [&](Face f) { return !m_faces.contains(f); });
}

int Deleter::numLoops(Face face) const {
  return std::ranges::count_if(loopsOf(face), [&](Loop loop) { return !m_loops.contains(loop); });
}

void Deleter::deleteUnusedEnds(Edge edge) {
  for (Vertex end : {edge.v1(), edge.v2()})
    if (!hasAdjacentEdges(end, edge)) m_vertices.insert(end);
}

void Deleter::deleteLoop(Loop loop) {
  // Marked before counting: of a face's two loops one is then left, and the face stays. The face
  // in turn must be marked before its edges are checked below.
  m_loops.insert(loop);
  if (numLoops(loop.face()) == 0) m_faces.insert(loop.face());
  kr::vector<Edge> unused;
  for (Coedge coedge : coedgesOf(loop)) {
    m_coedges.insert(coedge);
    if (numAdjacentFaces(coedge.edge()) == 0) unused.append(coedge.edge());
  }
  for (Edge edge : unused) m_edges.insert(edge);
  for (Edge edge : unused) deleteUnusedEnds(edge);
}

void Deleter::deleteLoopsOf(const kr::vector<Coedge>& coedges) {
  kr::set<Loop> done;
  // Coedges without a loop are skipped.
  for (Coedge coedge : coedges)
    if (coedge.loop() && done.insert(coedge.loop()).second) deleteLoop(coedge.loop());
}

void Deleter::deleteFace(Face face) {
  if (!face) return;
  m_faces.insert(face);
  for (Loop loop : loopsOf(face)) deleteLoop(loop);
}

void Deleter::deleteEdge(Edge edge) {
  if (!edge) return;
  m_edges.insert(edge);
  deleteUnusedEnds(edge);
  deleteLoopsOf(coedgesOf(edge));
}

void Deleter::deleteVertex(Vertex vertex) {
  if (!vertex) return;
  m_vertices.insert(vertex);
  const kr::vector<Coedge> around = coedgesOf(vertex);
  for (Coedge coedge : around) m_edges.insert(coedge.edge());
  deleteLoopsOf(around);
}

bool Deleter::empty() const {
  return m_vertices.isEmpty() && m_edges.isEmpty() && m_loops.isEmpty() && m_faces.isEmpty();
}

void Deleter::apply(Topology& topology) const {
  Annotator annotator(topology);
  annotator.add(new DeleteAnnotation);
  // What uses others goes first: loops and faces before edges, edges before vertices.
  for (Loop loop : m_loops) topology.deleteLoop(loop);
  for (Face face : m_faces) topology.deleteFace(face);
  for (Edge edge : m_edges) topology.deleteEdge(edge);
  for (Vertex vertex : m_vertices) topology.deleteVertex(vertex);
}

}  // namespace krModeling::CNetTopo
