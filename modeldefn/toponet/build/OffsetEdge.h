#pragma once

#include <memory>

#include "modeldefn/toponet/build/Extend.h"

// A strip beside an edge. Its far side lies at the distance along tangent x normal, where the
// tangent is that of the edge's curve, even when the edge runs against it. An edge with corners is
// given as an edge for each smooth stretch; beside a smooth closed one the strip is a ring, whose
// sides are one edge. Where the edge bends more sharply than the distance allows, the strip folds
// and its far side crosses itself. Neither class may outlive the topology and the tolerances.
namespace krModeling::CNetTopo {

// Recomputes such a strip. Copies share their edges and face.
class OffsetEdgeEditor {
 public:
  OffsetEdgeEditor(Topology& topology, const Tolerances& tolerances)
      : m_topology(topology), m_tolerances(tolerances) {}

  // wall1 is the side at the input's v2, wall2 that at its v1.
  void init(Edge input, Edge offset, Edge wall1, Edge wall2, Face face) {
    *m_strip = {input, wall2, wall1, offset, face};
  }
  void init(Edge input, Face face) { m_strip->find(input, face); }
  // Changes nothing without a curve, or where that runs along the normal.
  void offset(double distance, const krLinear::Normal& normal);

  Topology& topo() const { return m_topology; }
  const Tolerances& tol() const { return m_tolerances; }
  Edge getInput() const { return m_strip->input; }
  Edge getOffset() const { return m_strip->opposite; }
  Edge getWall1() const { return m_strip->atV2; }
  Edge getWall2() const { return m_strip->atV1; }
  Face getFace() const { return m_strip->face; }

 private:
  Topology& m_topology;
  const Tolerances& m_tolerances;
  std::shared_ptr<Wall> m_strip = std::make_shared<Wall>();
};

class OffsetEdge {
 public:
  OffsetEdge(Topology& topology, const Tolerances& tolerances) : m_editor(topology, tolerances) {}
  OffsetEdge(const OffsetEdge&) = delete;

  // When there is no offset curve nothing changes, and the results are null.
  void operator()(Edge edge, double distance, const krLinear::Normal& normal);
  Edge getOffsetEdge() const { return m_editor.getOffset(); }
  Face getFace() const { return m_editor.getFace(); }

 private:
  OffsetEdgeEditor m_editor;
};

}  // namespace krModeling::CNetTopo
