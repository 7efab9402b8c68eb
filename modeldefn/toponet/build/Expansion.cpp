/*
 * Widens a selection downwards to what its parts rest on: a face brings its loops, a loop its
 * edges, an edge its two vertices. From the collected edges, transformedCurves() then derives
 * mapped curves that keep the sharing.
 */
#include "modeldefn/toponet/build/Expansion.h"

#include "modeldefn/toponet/curves/KernelCurves.h"

namespace krModeling::CNetTopo {

Expansion::Expansion(const kr::set<Entity>& entities) {
  for (Entity entity : entities) {
    if (entity.asVertex()) addVertex(entity.asVertex());
    if (entity.asEdge()) addEdge(entity.asEdge());
    if (entity.asFace()) addFace(entity.asFace());
  }
}

void Expansion::addVertex(Vertex vertex) { m_vertices.insert(vertex); }

// Neighbouring faces both bring their common edge, but the sets keep it once.
void Expansion::addEdge(Edge edge) {
  m_edges.insert(edge);
  m_curveEdges[edge.curve().get()].insert(edge);
  addVertex(edge.v1());
  addVertex(edge.v2());
}

void Expansion::addLoop(Loop loop) {
  m_loops.insert(loop);
  for (Coedge coedge : coedgesOf(loop)) addEdge(coedge.edge());
}

void Expansion::addFace(Face face) {
  m_faces.insert(face);
  for (Loop loop : loopsOf(face)) addLoop(loop);
}

// The curves are the edges' own, not the keys of curveEdges(): the edges may have let go of those
// curves since.
kr::map<Edge, SplineRef> transformedCurves(Expansion& expansion,
                                           const krLinear::AffineMatrix& matrix) {
  kr::map<SplineRef, SplineRef> copies;
  kr::map<Edge, SplineRef> curves;
  for (Edge edge : expansion.edges()) {
    if (!edge.curve()) continue;
    // The first edge on a curve finds a null entry and fills it through this reference. Later
    // edges on that curve find the copy there.
    SplineRef& copy = copies[edge.curve()];
    if (!copy) copy = transformedCopy(edge.curve(), matrix);
    curves[edge] = copy;
  }
  return curves;
}

}  // namespace krModeling::CNetTopo
