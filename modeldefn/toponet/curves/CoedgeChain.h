#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// Coedges that follow each other in a loop and on one curve, which modelling takes as one side.
class CoedgeChain {
 public:
  void append(Coedge coedge) { m_coedges.append(coedge); }
  int size() const { return m_coedges.size(); }
  const kr::vector<Coedge>& coedges() const { return m_coedges; }

  // Null, false or 0 for an empty chain, which counts as periodic.
  Vertex v1() const { return size() ? m_coedges.front().v1() : Vertex(); }
  Vertex v2() const { return size() ? m_coedges.back().v2() : Vertex(); }
  bool periodic() const { return v1() == v2(); }
  bool curveReversed() const { return size() && m_coedges.front().curveReversed(); }
  double t0() const;  // the curve's parameter at v1
  double t1() const;
  SplineRef computeTrimmedCurve() const;  // new, from v1 to v2

  // All edges get one new curve, the image of the parameter curves on the face.
  bool setCurveFromParamCurve(const Tolerances& tolerances, Topology& topology) const;
  // Shares out a parameter curve on the surface that runs from v1 to v2.
  void setParamCurve(Topology& topology, SplineRef uvCurve, SurfaceRef surface) const;

 private:
  kr::vector<Coedge> m_coedges;
};

// The chains of a loop in its order. They begin where the curve first changes; on a loop that is
// all one curve, where that begins.
void createChains(Loop loop, kr::vector<CoedgeChain>& chains);

}  // namespace krModeling::CNetTopo
