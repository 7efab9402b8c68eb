/*
 * Builds the faces, loops and edges of a shell, pairs the two sides of each shared edge, and
 * samples the edges so that neighbouring faces agree. The curves of all faces are loaded before
 * the first is sampled, because sampling an edge also fills its twin on another face. Corners are
 * united last, when the samples exist, and their ends are moved to common points. A later change
 * to one face spreads through the twins until no further edge gains samples, and reuses the corner
 * positions found by the first run.
 */
#include "tessellation/boundary/ShellTesselation.h"

#include <vector>

#include "kr/unordered_map.h"
#include "nq/Ring.h"

namespace krTess {

namespace {

void uniteCorners(ShellEdgeTesselation& edge) {
  if (edge.isAPoint()) edge.startJoin.unite(*edge.endJoin);
  ShellEdgeTesselation* twin = edge.getTwin();
  if (!twin) return;
  // Sides that run against each other meet start to end; sides that run alike meet start to start.
  const bool opposite = edge.isOppositeToTwin();
  edge.startJoin.unite(opposite ? *twin->endJoin : twin->startJoin);
  edge.endJoin->unite(opposite ? twin->startJoin : *twin->endJoin);
}

void addEndsToVertices(ShellEdgeTesselation& edge) {
  if (!edge.isActive()) return;
  edge.startJoin.add(edge.getFirstSample()->point());
  edge.endJoin->add(edge.getLastSample()->point());
}

void moveEndsToVertices(ShellEdgeTesselation& edge) {
  if (edge.getSamples().isEmpty()) return;
  edge.moveFirstSample(edge.startJoin.mean());
  edge.moveLastSample(edge.endJoin->mean());
}

}  // namespace

void ShellTesselation::compute() {
  assemble();
  for (const auto& face : m_faces) face->buildBoundaries();
  // Has to precede sampling, which reads this setting through the faces.
  if (!m_isSurface) setIsAdaptive(true);
  for (int i = 0; i < m_faces.size(); ++i) m_faces[i]->tessellateBoundaries(i, m_faces.size());
  detachLoopsWithoutPolygon();
  joinShellVertices();
}

std::set<int> ShellTesselation::retessellateBoundary(int face, TessellationProperties properties) {
  // The face's own settings replace those of the shell, so the adaptive rule of compute is applied
  // to them again.
  if (!m_isSurface) properties.setIsAdaptive(true);
  m_faces[face]->setProperties(properties);
  std::set<int> changed, waiting = {face};
  // A work list: if sampling face 0 adds samples to an edge shared with face 2, face 2 is done
  // next and may add others in turn. A face can come up repeatedly; the loop ends when a pass
  // changes no shared edge.
  while (!waiting.empty()) {
    const int next = waiting.extract(waiting.begin()).value();
    changed.insert(next);
    waiting.merge(tessellateBoundaries(next));
  }
  detachLoopsWithoutPolygon();
  // Uses the sums that compute gathered. Nothing is added to them here, so the new ends land on
  // the old vertices. Compute must have run, since endJoin is null before it.
  m_faces[face]->forEachEdge(moveEndsToVertices);
  changed.erase(face);
  return changed;
}

// Returns the faces beyond those edges that got samples.
std::set<int> ShellTesselation::tessellateBoundaries(int face) {
  std::vector<int> before;
  m_faces[face]->forEachEdge(
      [&](const ShellEdgeTesselation& edge) { before.push_back(edge.getSamples().size()); });
  m_faces[face]->tessellateBoundaries(face, m_faces.size());
  std::set<int> beyond;
  auto count = before.begin();
  m_faces[face]->forEachEdge([&](const ShellEdgeTesselation& edge) {
    // The count is compared first, so that the iterator advances for edges without a twin too.
    // Otherwise later edges would be compared with the wrong numbers.
    if (edge.getSamples().size() != *count++ && edge.getTwin())
      beyond.insert(edge.getTwin()->getFace().getFaceIndex());
  });
  return beyond;
}

EdgeSamples& ShellTesselation::getEdgeSamples(bool clear) {
  if (clear) m_edgeSamples.clear();
  return m_edgeSamples;
}

// An edge whose twin is not in the shell, or has no surface, is left without one.
void ShellTesselation::assemble() {
  m_faces.clear();
  if (!m_shell) return;
  kr::unordered_map<const nq_tedge*, ShellEdgeTesselation*> waitingForTwin;
  for (const nq_face* kernelFace : nqi::Ring(m_shell->face)) {
    m_faces.append(new ShellFaceTesselation(*this, kernelFace));
    ShellFaceTesselation& face = *m_faces.back();
    for (const nq_boundary* boundary : nqi::Ring(kernelFace->bnd)) {
      const kr::Reference<ShellBoundaryTesselation> loop =
          new ShellBoundaryTesselation(face, boundary);
      face.addBoundary(loop);
      for (nq_tedge* kernelEdge : nqi::Ring(boundary->te)) {
        // Done before the edge is wrapped, because the constructor copies the flag for good. It
        // changes the kernel's own record.
        if (kernelEdge->rev && !kernelEdge->twin && !kernelEdge->crv) kernelEdge->rev = 0;
        const kr::Reference<ShellEdgeTesselation> edge =
            new ShellEdgeTesselation(*loop, kernelEdge);
        loop->addEdge(edge);
        if (!kernelEdge->twin || !face.hasSurface()) continue;
        // The first side of a pair waits under its own address; the second finds it through its
        // twin pointer and links both.
        if (const auto twin = waitingForTwin.find(kernelEdge->twin); twin != waitingForTwin.end()) {
          edge->setTwin(twin.value());
          twin.value()->setTwin(edge.get());
        } else {
          waitingForTwin.insert(kernelEdge, edge.get());
        }
      }
    }
  }
}

// Other invalid loops are still triangulated, and have to stay joined to their neighbours.
void ShellTesselation::detachLoopsWithoutPolygon() {
  for (const auto& face : m_faces) {
    face->forEachEdge([](ShellEdgeTesselation& edge) {
      if (edge.getBoundary().isValid() || edge.getBoundary().hasPolygon()) return;
      for (const BoundarySample& sample : edge.getSamples()) {
        // The samples themselves stay; only their links to the neighbour are cut.
        sample->setTwin(nullptr);
        sample->setPartner(nullptr);
      }
    });
  }
}

// Union-find over the corners of all loops.
void ShellTesselation::joinShellVertices() {
  for (const auto& face : m_faces) {
    for (const auto& loop : face->getBoundaries()) {
      const auto& edges = loop->getEdges();
      for (int k = 0; k < edges.size(); ++k)
        edges[k]->endJoin = &edges[(k + 1) % edges.size()]->startJoin;
    }
  }
  // Each step runs over the whole shell before the next begins. A mean taken earlier would miss
  // ends that other faces still have to add.
  for (const auto step : {uniteCorners, addEndsToVertices, moveEndsToVertices})
    for (const auto& face : m_faces) face->forEachEdge(step);
}

}  // namespace krTess
