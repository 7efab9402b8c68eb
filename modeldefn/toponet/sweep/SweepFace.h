#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"
#include "modeldefn/toponet/sweep/SweepCandidates.h"

namespace krModeling::CNetTopo {

// Sweeps a face with its holes along edges that leave corners of its first loop, giving walls and a
// cap that runs like the face. The candidates (see findSweeps) are found once. An index out of
// range, or a candidate whose rails no longer leave the face, gives nothing and changes nothing. It
// must not outlive the tolerances and the topology. For models in metres NQ_tol_dist has to be a
// thousandth of its value.
class SweepFace {
 public:
  SweepFace(const Tolerances& tolerances, Topology& topology, Face face)
      : m_tolerances(tolerances), m_topology(topology), m_sweeps(findSweeps(face)) {}

  int numValidSweeps() const { return int(m_sweeps.size()); }
  void getRails(int index, kr::vector<Entity>& rails) const;  // appends one or two edges

  // Paths along the first rail: its own, and that of a point. A pipe whose middle is to follow a
  // curve needs them: a moved copy of that curve is no rail for its rim, as the pipe would leave
  // the curve in bends. So hang the curve on a corner of a small face of its own across the start,
  // and take the path of a point of the rim from there.
  krNQ::NQSharedHandle<nq_spline> sweepOrigin(int index) const;
  krNQ::NQSharedHandle<nq_spline> sweepPoint(int index, const krLinear::Point& point) const;

  // Sweeps up to the fraction t of the rails, which are split there. So is a face between two of
  // them, whose near part serves as a wall. Walls overlap where the face is wider than a bend.
  // Changes nothing at their start, or when a curve is missing but at a pole. A closed rail ends at
  // its start, so it is swept in two halves. They must go on in each other without a kink, so
  // fitSplineToPoints (SplineFit.h) needs the tangents at their ends. Where a face lies like the
  // cap already, as at the end of the second half, the walls join it, and there is no other cap.
  // Along one rail the face turns as little as it can; two lead it round each other, as the edges
  // of a thread do. Between two the face, which must have four sides, grows with their distance,
  // and so does a wall's thickness.
  void sweep(int index, double t);

 private:
  const SweepInfo* select(int index) const;

  const Tolerances& m_tolerances;
  Topology& m_topology;
  std::vector<SweepInfo> m_sweeps;
};

}  // namespace krModeling::CNetTopo
