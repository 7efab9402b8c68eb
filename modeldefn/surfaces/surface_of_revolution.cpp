/*
 * Computes the surface swept by turning a curve about an axis: u is the angle in degrees and v the
 * curve's parameter. Evaluation takes the point and derivatives from the curve at v and turns them
 * by u through eval_context. Projection goes the other way, turning the given point back to the
 * curve and alternating between angle and parameter until they agree. The direction helpers supply
 * its angles and report points on the axis as an invalid Normal.
 */
#include "modeldefn/surfaces/surface_of_revolution.h"

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/surfaces/patches.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

// The turn by one angle.
struct surface_of_revolution::eval_context {
  eval_context(const axis1_placement& about, double degrees)
      : origin(about.evalLocation()),
        axis(about.evalAxis()),
        cosine(std::cos(degrees * kRadiansPerDegree)),
        sine(std::sin(degrees * kRadiansPerDegree)) {}

  // The part along the axis stays and the rest turns in its plane. About the z axis by 90 degrees,
  // (1, 0, 5) splits into (0, 0, 5) and (1, 0, 0) and becomes (0, 1, 5).
  Vector turned(const Vector& v) const {
    const Vector along = krLinear::project(v, axis);
    return along + (v - along) * cosine + cross(axis, v) * sine;
  }
  Point turned(const Point& p) const { return origin + turned(p - origin); }
  // The derivative by the angle of a vector that has been turned.
  Vector velocityOf(const Vector& v) const { return cross(axis, v) * kRadiansPerDegree; }

  Point origin;
  Normal axis;
  double cosine, sine;
};

void surface_of_revolution::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                                 Vector& suv, Vector& svv) const {
  const eval_context turn(*m_axis, u);
  getSweptCurve()->eval(v, p, sv, svv);
  p = turn.turned(p);
  sv = turn.turned(sv);
  svv = turn.turned(svv);
  // This needs the point already turned, and the next two lines need the finished su and the
  // turned sv.
  su = turn.velocityOf(p - turn.origin);
  suu = turn.velocityOf(su);
  suv = turn.velocityOf(sv);
}

void surface_of_revolution::eval(double u, double v, Point& p, Normal& n) const {
  evalByTangents(u, v, p, n);
}

void surface_of_revolution::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  const eval_context turn(*m_axis, u);
  getSweptCurve()->eval(v, p, sv);
  p = turn.turned(p);
  sv = turn.turned(sv);
  su = turn.velocityOf(p - turn.origin);
}

void surface_of_revolution::eval(double u, double v, Point& p) const {
  p = eval_context(*m_axis, u).turned(getSweptCurve()->evalPoint(v));
}

Normal surface_of_revolution::directionFromAxis(double v) const {
  const Vector way = getSweptCurve()->evalPoint(v) - m_axis->evalLocation();
  const Vector across = way - krLinear::project(way, m_axis->evalAxis());
  // The limit scales with the distance from the origin of the axis: at 100, anything within 1e-8
  // counts as on the axis. The strict comparison also rejects a point at the origin itself.
  return across.length() > 1e-10 * way.length() ? Normal(across) : Normal();  // else rounding
}

Normal surface_of_revolution::someDirectionFromAxis(double nearV) const {
  const parametric_domain domain = vDomain();
  double step = domain.isBounded() ? domain.size() / 10 : 1, v = nearV;
  for (int tries = 0; tries < 5; ++tries) {
    if (const Normal found = directionFromAxis(v); found.isValid()) return found;
    // In a domain of 0 to 10 starting at 9.5, the step to 10.5 leaves it, so the search turns
    // round and tries 8.5, 7.5, 6.5 and 5.5.
    v += step;
    if (!domain.contains(v, 0)) step = -step, v = nearV + step;
  }
  return {};
}

// Coordinate descent: the best u for a point of the curve, then the best v for that u. For a curve
// in one plane with the axis the first round is the last.
bool surface_of_revolution::project(const Point& p, double& u, double& v) const {
  const curve& profile = *getSweptCurve();
  const krLinear::Line axis(m_axis->evalLocation(), m_axis->evalAxis());
  const Normal start = someDirectionFromAxis(profile.project(krLinear::project(p, axis)));
  // All samples lay on the axis, so there is no direction to measure angles from.
  if (!start.isValid()) return false;

  const Vector way = p - axis.origin;
  // The signed angle about the axis from side to p. With z as axis, side (1, 0, 0) and way (0, 2,
  // 5), the arguments are 0 and 2, a quarter turn.
  const auto angleFrom = [&](const Vector& side) {
    return degrees_of(way * side, way * cross(axis.direction, side));
  };
  double nearest = HUGE_VAL;
  const auto tryAngle = [&](double angle) {
    const Point turnedBack = eval_context(*m_axis, -angle).turned(p);
    const double t = profile.project(turnedBack), gap = distance(turnedBack, profile.evalPoint(t));
    // u, v and nearest change only on a real gain, so they hold the best try so far. Written with
    // a negation, the test also rejects a gap that is not a number.
    if (!(gap < nearest - krLinear::epsilonTol * way.length())) return false;
    u = angle, v = t, nearest = gap;
    return true;
  };
  if (!tryAngle(angleFrom(start))) return false;
  tryAngle(angleFrom(-start));  // the curve may cross the axis

  constexpr int kMostRounds = 20;
  constexpr double kSettled = 1e-8;  // degrees
  for (int round = 0; round < kMostRounds; ++round) {
    const Normal side = directionFromAxis(v);
    // On the axis every angle gives the same point, so any u will do. The remainder makes 180 and
    // -180 agree.
    if (!side.isValid() || std::abs(std::remainder(angleFrom(side) - u, 360)) < kSettled)
      return true;
    if (!tryAngle(angleFrom(side))) break;
  }
  // Reached when a round brings no gain or the rounds run out, with u and v still at the best try
  // as the starting values.
  refine_surface_projection(*this, p, u, v);
  return true;
}

bool surface_of_revolution::fitSurface(surface_fitter& fitter) const {
  const auto patch = revolve(fitter, getSweptCurve(), m_axis->evalLocation(), m_axis->evalAxis());
  // Whether the patch is exact is decided by revolve and handed on with the shape.
  return addPatch(fitter, patch.shape, patch.exact);
}

bool surface_of_revolution::dump(dump_file& file, int level, const char* name) const {
  if (!swept_surface::dump(file, level, name)) return false;
  file.dumpPart(getAxisPosition(), level + 1, "axis_position");
  return true;
}

void surface_of_revolution::traverse_internal(traversal_base& traversal) {
  swept_surface::traverse_internal(traversal);
  // The axis placement is held by this class, so it is visited here in addition to what the base
  // class visits.
  traversal.traverse(getAxisPosition());
}

}  // namespace krModelDefn
