/*
 * Finds the places on curves and surfaces nearest to a point. A procedural surface is first
 * replaced by a fitted approximation, whose projector supplies a starting place; damped Newton
 * steps on the true surface then make it exact. Unbounded domains are approximated only in part,
 * and that part grows while the foot keeps landing near its artificial edge. The reach and the
 * approximation are kept between calls, so a projection can change what the next one starts with.
 * A separate Newton projector starts from given parameters and needs no approximation.
 */
#include "modeldefn/fit/point_projector.h"

#include "krLinear/operations.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/fit/surface_fitter.h"
#include "nq/nq_vector.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;

namespace {

// Around a closed domain, and no farther than the bounds of an open one.
double stepWithin(const parametric_domain& domain, double t, double step) {
  // On a closed domain from 0 to 360, 350 + 20 comes back as 10; on an open one ending at 360 it
  // stops there.
  if (domain.isClosed() && !domain.getRange().contains(t + step))
    return adjust_projection_in_closed_domain(t + step, domain, domain.mid());
  return domain.clamp(t + step);
}

// Newton's method without second derivatives. Each call begins at m_start, whatever u and v hold,
// and overwrites them even when it fails. It gives up after 16 steps.
class newton_projector : public surface_point_projector {
 public:
  newton_projector(const surface* target, double u, double v)
      : surface_point_projector(target), m_start(u, v) {}

  bool project(const Point& p, double& u, double& v) override {
    constexpr double kSettled = 1e-10;  // a step in the parameters
    u = m_start.x;
    v = m_start.y;
    for (int i = 0; i < 16; ++i) {
      Point at;
      Vector su, sv;
      m_surface->eval(u, v, at, su, sv);
      const Vector way = p - at;
      double du, dv;
      // The step makes the rest of the way perpendicular to both tangents. Where these are
      // parallel or zero, as at a pole, the equations have no single solution.
      if (!Normal(cross(su, sv)).isValid() ||
          !nq_slv_2x2(su * su, su * sv, su * sv, sv * sv, way * su, way * sv, &du, &dv))
        return false;
      // On an open domain the step is measured after clamping: at a bound of 4, a wish for 0.5
      // more counts as 0, so a foot held there settles too.
      const Point2 before(u, v);
      u = stepWithin(m_uDomain, u, du);
      v = stepWithin(m_vDomain, v, dv);
      // Across a seam the parameter jumps though the point stays.
      if (!m_uDomain.isClosed()) du = u - before.x;
      if (!m_vDomain.isClosed()) dv = v - before.y;
      if (std::hypot(du, dv) < kSettled) return true;
    }
    return false;
  }

 private:
  const Point2 m_start;
};

// Whether a parameter lies on a bound and is drawn outward.
bool isHeld(const parametric_domain& domain, double t, double pull) {
  // A closed domain has no bound to be held at, as steps go around it.
  if (domain.isClosed()) return false;
  return pull < 0 ? domain.hasLowerBound() && t <= domain.min()
                  : domain.hasUpperBound() && t >= domain.max();
}

// Newton's step toward the least distance; without the curvatures where that would not go downhill.
krLinear::Vector2 descentStep(const surface& target, const Point& p, double u, double v) {
  Point at;
  Vector su, sv, suu, suv, svv;
  target.eval(u, v, at, su, sv, suu, suv, svv);
  const Vector way = p - at;
  const double pullU = way * su, pullV = way * sv;
  // Second derivatives of half the squared distance. The step leads downhill only if this matrix
  // is positive definite, which the next line tests; written as a negation, it also turns down
  // NaN. The tangent products alone can never bend downward.
  double uu = su * su - way * suu, uv = su * sv - way * suv, vv = sv * sv - way * svv;
  if (!(uu > 0 && uu * vv > uv * uv)) uu = su * su, uv = su * sv, vv = sv * sv;
  const bool movesU = uu > 0 && !isHeld(target.uDomain(), u, pullU);
  const bool movesV = vv > 0 && !isHeld(target.vDomain(), v, pullV);
  const double determinant = uu * vv - uv * uv;
  if (movesU && movesV && determinant > 0)
    return {(pullU * vv - pullV * uv) / determinant, (pullV * uu - pullU * uv) / determinant};
  // One parameter is held or has a zero tangent, or the tangents are parallel. Each free parameter
  // then moves as if alone; the caller halves a step that goes too far.
  return {movesU ? pullU / uu : 0, movesV ? pullV / vv : 0};
}

// A bounded domain itself; else what it has within `reach` of 0, or of its only bound.
parametric_domain approximatedPart(const parametric_domain& domain, double reach) {
  if (domain.isBounded()) return domain;
  // A domain from 5 upward with a reach of 10 gives 5 to 15, one without bounds -10 to 10.
  const double centre = domain.clamp(0);
  return {domain.clamp(centre - reach), domain.clamp(centre + reach), false};
}

// Whether t lies within a tenth of an end of the approximation behind which the surface goes on.
bool isNearFalseEdge(const parametric_domain& domain, double reach, double t) {
  if (domain.isBounded()) return false;
  const parametric_domain covered = approximatedPart(domain, reach);
  const double margin = 0.1 * covered.size();
  // Clamping infinity yields the true bound, so an edge that coincides with it does not count.
  // With a reach of 100 and a lower bound of 0, only t above 90 is near a false edge.
  return (t < covered.min() + margin && covered.min() > domain.clamp(-HUGE_VAL)) ||
         (t > covered.max() - margin && covered.max() < domain.clamp(HUGE_VAL));
}

// A rough size, from points along the diagonal of the domains.
double extentOf(const surface& target, const parametric_domain& u, const parametric_domain& v) {
  const Point corner = target.evalPoint(u.min(), v.min());
  double extent = 0;
  // Several points, because on a closed surface the far corner may coincide with the first.
  for (double share : {0.3, 0.6, 1.0})
    extent = std::max(extent, distance(corner, target.evalPoint(u.min() + share * u.size(),
                                                                v.min() + share * v.size())));
  return extent;
}

}  // namespace

double curve_point_projector::project(const Point& p, double hint) {
  return adjust_projection_in_closed_domain(project(p), m_domain, hint);
}

bool surface_point_projector::project(const Point& p, double& u, double& v, double uHint,
                                      double vHint) {
  if (!project(p, u, v)) return false;
  u = adjust_projection_in_closed_domain(u, m_uDomain, uHint);
  v = adjust_projection_in_closed_domain(v, m_vDomain, vHint);
  return true;
}

bool procedural_surface_point_projector::createProjector() {
  surface_fitter fitter(nullptr);
  // Set before the tolerance, which is measured on these very domains.
  fitter.setUDomain(approximatedPart(m_uDomain, m_uReach));
  fitter.setVDomain(approximatedPart(m_vDomain, m_vReach));

  // The approximation only has to lead into the right valley.
  const tolerance_table* own = m_surface->getToleranceTable();
  const kr::Reference table = new tolerance_table;
  // Tied to the size so that a small surface keeps its shape: an extent of 5 allows at most
  // 0.0005. The values go into a new table and leave the surface's own alone.
  table->setFitTolerance(std::min((own ? *own : defaultToleranceTable()).getFitTolerance(),
                                  1e-4 * extentOf(*m_surface, fitter.uDomain(), fitter.vDomain())));
  table->setAllowRationalCurves(true);
  table->setAllowRationalSurfaces(true);
  table->setAllowPeriodicCurves(true);
  table->setAllowPeriodicSurfaces(true);
  fitter.setToleranceTable(table.get());
  if (!fitter.fitSurface(m_surface.get()) || !fitter.getNumSurfaces()) return false;
  m_approximation = createSurfacePointProjector(fitter.getSurface(0));
  return true;
}

bool procedural_surface_point_projector::project(const Point& p, double& u, double& v) {
  constexpr double kGreatestReach = 1e12;  // beyond that a parameter has no digits left
  // Starting at infinity lets the first foot near a false edge widen the reach. After that, each
  // wider approximation must bring the foot nearer by more than rounding, or the search ends, so a
  // surface running off forever cannot keep it going.
  for (double lastDistance = HUGE_VAL;;) {
    if (!m_approximation && !createProjector()) return false;
    if (!m_approximation->project(p, u, v)) return false;
    const bool growsU = m_uReach < kGreatestReach && isNearFalseEdge(m_uDomain, m_uReach, u);
    const bool growsV = m_vReach < kGreatestReach && isNearFalseEdge(m_vDomain, m_vReach, v);
    if (!growsU && !growsV) break;
    const double newDistance = distance(p, m_surface->evalPoint(u, v));
    if (!(newDistance <= lastDistance - krLinear::epsilonTol)) break;
    lastDistance = newDistance;
    if (growsU) m_uReach *= 10;
    if (growsV) m_vReach *= 10;
    // Covers only the old reach; dropping it makes the next pass build a wider one.
    m_approximation.reset();
  }
  // The foot so far belongs to the approximation and is off by up to about its tolerance.
  refine_surface_projection(*m_surface, p, u, v);
  return true;
}

kr::Reference<surface_point_projector> makeNewtonFirstOrderSurfacePointProjector(
    const surface* target, double uStart, double vStart) {
  return new newton_projector(target, uStart, vStart);
}

// Damped Newton: each step is halved until it gets nearer.
void refine_surface_projection(const surface& target, const Point& p, double& u, double& v) {
  constexpr int kMostSteps = 20, kMostHalvings = 8;
  const parametric_domain uDomain = target.uDomain(), vDomain = target.vDomain();
  double nearest = distance2(p, target.evalPoint(u, v));
  const auto tryStep = [&](const krLinear::Vector2& step) {
    const double nextU = stepWithin(uDomain, u, step.x), nextV = stepWithin(vDomain, v, step.y);
    const double there = distance2(p, target.evalPoint(nextU, nextV));
    // Only a strictly nearer place is taken, so u and v never get worse than they came in. Written
    // this way, NaN is refused as well.
    if (!(there < nearest)) return false;
    u = nextU, v = nextV, nearest = there;
    return true;
  };
  for (int i = 0; i < kMostSteps; ++i) {
    krLinear::Vector2 step = descentStep(target, p, u, v);
    // Tries the full step and then down to 1/256 of it. At the minimum the step is about zero,
    // gets no nearer and ends the search at once.
    for (int halvings = 0; !tryStep(step); step /= 2)
      if (++halvings > kMostHalvings || step.length() < krLinear::epsilonTol) return;
  }
}

double refine_curve_projection(const curve& target, const Point& p, double t) {
  constexpr int kMostSteps = 20, kMostHalvings = 8;
  const parametric_domain domain = target.domain();
  double nearest = distance2(p, target.evalPoint(t));
  for (int i = 0; i < kMostSteps; ++i) {
    Point at;
    Vector d1, d2;
    target.eval(t, at, d1, d2);
    const Vector way = p - at;
    const double flat = d1 * d1, bent = flat - way * d2;
    // On a circle of radius 10 run at unit speed, a point 5 inside gives bent = 1 - 5 / 10 = 0.5
    // and doubles the step. Seen from 15 away, past the centre, it gives -0.5, which would lead
    // uphill, so flat is used.
    double step = way * d1 / (bent > 0 ? bent : flat);
    for (int halvings = 0;; step /= 2) {
      const double next = stepWithin(domain, t, step);
      const double there = distance2(p, target.evalPoint(next));
      if (there < nearest) {
        t = next, nearest = there;
        break;
      }
      if (++halvings > kMostHalvings) return t;
    }
  }
  return t;
}

bool project_at_right_angles(const surface& target, const Point& p, double& u, double& v) {
  if (!target.project(p, u, v)) return false;
  Point foot;
  Vector su, sv;
  target.eval(u, v, foot, su, sv);
  const Normal way(p - foot);
  constexpr double kUpright = 1e-9;  // a cosine that searches leave
  // Unit vectors make this a test of angles, whatever the speed of the parameters. At the edge of
  // an open surface there may be no right angle; the refinement then finds nothing nearer and the
  // edge stays the answer.
  if (std::abs(way * su.normalized()) + std::abs(way * sv.normalized()) > kUpright)
    refine_surface_projection(target, p, u, v);
  return true;
}

double curve_project_evaluator::eval(double t) {
  Point at;
  Vector tangent;
  m_curve->eval(t, at, tangent);
  // Positive while a larger t leads nearer. It falls through zero at a nearest point and rises
  // through zero at a farthest one, so a root alone does not tell them apart.
  return (m_point - at) * tangent;
}

}  // namespace krModelDefn
