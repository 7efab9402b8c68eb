#pragma once

#include "krNQ/functions.h"
#include "modeldefn/curves/curve.h"
#include "modeldefn/surfaces/surface.h"

// Nearest points of curves and surfaces. A projector keeps its entity alive, reads its domains only
// once and serves one thread at a time.
namespace krModelDefn {

// Asks the curve itself.
class curve_point_projector : public kr::ReferenceCount {
 public:
  explicit curve_point_projector(const curve* target)
      : m_curve(target), m_domain(target->domain()) {}

  virtual double project(const krLinear::Point& p) { return m_curve->project(p); }
  // The parameter of the nearest point; on a closed curve, in the period nearest to the hint.
  double project(const krLinear::Point& p, double hint);

 protected:
  const kr::Reference<const curve> m_curve;
  const parametric_domain m_domain;
};

// Asks the surface itself.
class surface_point_projector : public kr::ReferenceCount {
 public:
  explicit surface_point_projector(const surface* target)
      : m_surface(target), m_uDomain(target->uDomain()), m_vDomain(target->vDomain()) {}

  virtual bool project(const krLinear::Point& p, double& u, double& v) {
    return m_surface->project(p, u, v);
  }
  // Gives parameters of closed directions in the period nearest to the hint.
  bool project(const krLinear::Point& p, double& u, double& v, double uHint, double vHint);

  // Projectors that search give false for points farther away. Negative: no limit.
  void setMaxDistance(double distance) { m_maxDistance = distance; }

 protected:
  const kr::Reference<const surface> m_surface;
  const parametric_domain m_uDomain, m_vDomain;
  double m_maxDistance = -1;
};

// For a surface without a formula for the nearest point. It searches a B-spline approximation,
// which it fits once and enlarges when a point lands near an edge that the surface doesn't have,
// and refines the result on the surface itself.
class procedural_surface_point_projector : public surface_point_projector {
 public:
  explicit procedural_surface_point_projector(const surface* target)
      : surface_point_projector(target) {}

  using surface_point_projector::project;
  bool project(const krLinear::Point& p, double& u, double& v) override;

 private:
  bool createProjector();

  double m_uReach = 10, m_vReach = 10;  // of the approximation, where the surface has no bound
  kr::Reference<surface_point_projector> m_approximation;
};

inline kr::Reference<curve_point_projector> createCurvePointProjector(const curve* target) {
  return target->createPointProjector();
}
inline kr::Reference<surface_point_projector> createSurfacePointProjector(const surface* target) {
  return target->createPointProjector();
}

// For points near the surface: steps in the tangent plane, always from the given start. It gives
// false, and the last step's parameters, if 16 steps don't settle.
kr::Reference<surface_point_projector> makeNewtonFirstOrderSurfacePointProjector(
    const surface* target, double uStart, double vStart);

// Moves u and v downhill to the nearest minimum of the distance, however far away p is.
void refine_surface_projection(const surface& target, const krLinear::Point& p, double& u,
                               double& v);

// The parameter of a curve, moved from t downhill to the nearest minimum of the distance.
double refine_curve_projection(const curve& target, const krLinear::Point& p, double t);

// The surface's own projection, refined: cones and unevenly scaled replicas don't project at right
// angles.
bool project_at_right_angles(const surface& target, const krLinear::Point& p, double& u, double& v);

// (p - C) C', which is 0 where the way from the curve to p is normal to it. Borrows both.
class curve_project_evaluator : public krNQ::nqCompactSplineProjectEvaluator {
 public:
  curve_project_evaluator(const curve* target, const krLinear::Point& p)
      : m_curve(target), m_point(p) {}

  double eval(double t) override;

 private:
  const curve* m_curve;
  const krLinear::Point& m_point;
};

}  // namespace krModelDefn
