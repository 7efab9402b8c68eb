#pragma once

#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "modeldefn/curvenet/network/CurveTopology.h"

namespace krModeling {

// Makes curve networks from other geometry. Every call adds to the topology it is given; one that
// returns false has added nothing.
class cnetGenerator {
 public:
  using Topology = CNetCrvTopo::Topology;

  // The curve, its offset along tangent x direction, and lines between their ends. The flag is not
  // read.
  bool offsetCurveNet(const krNQ::nqCompactSpline& curve, bool flag,
                      const krLinear::Vector& direction, double distance, Topology& topo);

  // The iso-curves at all knots of the domain, but for edges that are a point. A seam comes twice.
  bool surfaceCurveTopology(const krNQ::nqCompactSurface& surface, Topology& topo);

  // The profiles are the pieces of one curve. A sweep of one face gives that face's iso-curves, one
  // of several faces their edges.
  bool sweepProfileAlongRail(const kr::vector<krNQ::nqCompactSpline>& profiles,
                             const krNQ::nqCompactSpline& rail, Topology& topo);

  // One curve for each edge of the shell, one vertex where edges meet.
  bool shellCurveTopology(const krNQ::NQSharedHandle<nq_shell>& shell, Topology& topo);
};

}  // namespace krModeling
