#pragma once

#include "modeldefn/surfalign/engine/AlignJob.h"

namespace surfalign {

// Finds for a parameter of the slave's edge its place on the master's edge or curve.
class zs_stationMap {
 public:
  // The map borrows the job's master. For modes that have neither edge nor curve it finds nothing.
  zs_stationMap(const AlignJob& job, const nq_surface* slave);

  // The place and the path's derivative there, in the master's parameter plane.
  std::optional<CurvePoint> find(double u) const;
  // The slave's edge, in mode kToFittedCurve, as near to the curve as its knots allow.
  const nq_spline* fittedEdge() const { return m_fittedEdge; }

 private:
  std::optional<double> crossing(double u) const;
  std::optional<double> nearest(double u) const;

  const nq_surface* m_master;
  bool m_byParameter;
  OwnedCurve m_path;         // on [0, 1], from the start of the slave's edge to its end
  OwnedSurface m_carried;    // the slave, moved so that its edge ends where the path does
  std::vector<Vec> m_posts;  // points of the path, between which a crossing is looked for
  OwnedSpline m_fittedEdge;
};

}  // namespace surfalign
