#pragma once

#include <memory>
#include <optional>

#include "modeldefn/toponet/shape/ChainCurves.h"

namespace krModeling {
class Constraint;
class CurveEditor;
}  // namespace krModeling

namespace krModeling::CNetTopo {

// Reshapes the curve that the edges of a chain share, by constraints that derived classes place.
// It works on a copy of the covered part; each edge keeps its parameters, apart from a whole
// period. It doesn't follow splits of the edges, and must not outlive tolerances and topology.
class EdgeChainShaperBase {
 public:
  EdgeChainShaperBase(const Tolerances& tolerances, Topology& topology, const EdgeChain& chain);
  virtual ~EdgeChainShaperBase();
  EdgeChainShaperBase(const EdgeChainShaperBase&) = delete;
  EdgeChainShaperBase& operator=(const EdgeChainShaperBase&) = delete;

  // False for good when the edges share no curve that can be edited.
  bool initialize();
  // Solves, and gives the edges the result. False changes nothing.
  bool update();
  const krNQ::nqCompactSpline& spline() const { return m_spline; }

 protected:
  virtual bool initializeConstraints() = 0;
  virtual void updateConstraints() = 0;
  virtual void postUpdate() {}

  // A constraint of the position at a parameter of the edges. The editor owns it; null without one.
  Constraint* addConstraint(double t);
  void removeConstraint(Constraint* constraint);

  CurveEditor& editor() { return *m_editor; }
  EdgeChain& ec() { return m_chain; }
  Topology& topo() { return m_topology; }
  const Tolerances& tol() const { return m_tolerances; }

 private:
  double shiftOf(double t) const;  // from a parameter of the edges to that of the copy

  const Tolerances& m_tolerances;
  Topology& m_topology;
  EdgeChain m_chain;
  krNQ::nqCompactSpline m_spline;
  std::unique_ptr<CurveEditor> m_editor;
  bool m_initialized = false;
  struct PeriodShift {
    double start, period;
  };
  std::optional<PeriodShift> m_periodShift;
};

// Drags the curve with the chain's vertices: initialize(), then move vertices and update().
class EdgeChainEditor : public EdgeChainShaperBase {
 public:
  using EdgeChainShaperBase::EdgeChainShaperBase;

 protected:
  bool initializeConstraints() override;
  void updateConstraints() override;

 private:
  std::vector<std::pair<Vertex, Constraint*>> m_vertexConstraints;
};

}  // namespace krModeling::CNetTopo
