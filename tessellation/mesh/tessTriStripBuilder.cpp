#include "tessellation/mesh/tessTriStripBuilder.h"

#include "tessellation/mesh/tessMeshRegion.h"

// Greedy strips: at each free triangle the three directions are tried, each after backing up as far
// as the band of free triangles reaches, and the longest strip wins. Linear in the faces.

namespace krTess {
namespace {

constexpr int kMaxStripVertices = 16;  // what a small vertex cache holds
constexpr int kMaxBackupDepth = 56;    // pairs of triangles; bounds the work for one strip

}  // namespace

void tessTriStripBuilder::build(const tessMeshRegion* region, krGeom::CompactMesh* mesh) {
  m_converter.init(region, mesh);
  verifyValid(*region);
  // A strip that began far back may end before it reaches the face.
  for (const FaceRef& face : region->getFaces())
    while (m_states[face->id()] != State::Used) growStripFromFace(*face);
  m_converter.generate();
}

void tessTriStripBuilder::verifyValid(const tessMeshRegion& region) {
  m_states.assign(region.getFaceCount(), State::Used);
  for (const FaceRef& face : region.getFaces()) {
    if (!face->isIn() || !face->isValid()) continue;
    const int numEdges = face->getNumEdges();
    if (numEdges == 3) m_states[face->id()] = State::Free;
    if (numEdges != 4) continue;
    for (const tessMeshEdge* edge : face->edges())
      if (edge->isEdgeDegenerate())
        m_converter.newTriangle(edge->prev()->prev(), edge, edge->next());
  }
}

void tessTriStripBuilder::growStripFromFace(const tessMeshFace& face) {
  m_best.clear();
  for (const tessMeshEdge* edge : face.edges()) {
    greedyStrip(edge, m_candidate);
    markFaces(m_candidate, State::Free);
    if (m_candidate.size() > m_best.size()) m_best.swap(m_candidate);
    if (m_best.size() == kMaxStripVertices) break;
  }
  markFaces(m_best, State::Used);
  m_converter.newTriStrip(m_best);
}

// Leaves the strip's faces visited.
void tessTriStripBuilder::greedyStrip(const tessMeshEdge* edge, Strip& strip) {
  mark(edge, State::Visited);
  const tessMeshEdge* start = greedyBackup(edge, 0);
  mark(edge, State::Free);

  strip.clear();
  for (const tessMeshEdge* side : EdgeLoop(start->prev())) strip.append(side);
  mark(start, State::Visited);
  const tessMeshEdge* exit = start->next();
  for (bool flip = false; strip.size() < kMaxStripVertices && continueAcrossEdge(exit);
       flip = !flip) {
    const tessMeshEdge* entry = exit->twin();
    strip.append(entry->next());
    mark(entry, State::Visited);
    exit = flip ? entry->next() : entry->prev();
  }
}

// Two triangles at a time, so that the strip comes back through the edge with the same winding.
const tessMeshEdge* tessTriStripBuilder::greedyBackup(const tessMeshEdge* edge, int depth) {
  if (depth > kMaxBackupDepth || !continueAcrossEdge(edge)) return edge;
  const tessMeshEdge* second = edge->twin()->next();
  const tessMeshEdge* start = edge;
  mark(second, State::Visited);
  if (continueAcrossEdge(second)) {
    mark(second->twin(), State::Visited);
    start = greedyBackup(second->twin()->prev(), depth + 1);
    mark(second->twin(), State::Free);
  }
  mark(second, State::Free);
  return start;
}

bool tessTriStripBuilder::continueAcrossEdge(const tessMeshEdge* edge) const {
  const auto share = [](const tessMeshCorner& a, const tessMeshCorner& b) {
    return a.uv == b.uv && a.normal == b.normal;
  };
  const tessMeshEdge* twin = edge->twin();
  return twin && twin->face() && m_states[twin->face()->id()] == State::Free &&
         share(edge->start(), twin->end()) && share(edge->end(), twin->start());
}

void tessTriStripBuilder::mark(const tessMeshEdge* edge, State state) {
  m_states[edge->face()->id()] = state;
}

void tessTriStripBuilder::markFaces(const Strip& strip, State state) {
  for (const tessMeshEdge* edge : strip) mark(edge, state);
}

}  // namespace krTess
