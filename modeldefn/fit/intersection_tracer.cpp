/*
 * Traces the curve where two surfaces meet, and makes a spline of the traced points. The tracer
 * keeps one parameter pair per surface, and eval turns the two tangent planes into parameter
 * velocities that give both pairs the same motion in space. moveBy integrates these, getHeading
 * maps them back to space, and m_sign reverses both. The spline function is independent of the
 * tracer and works from the points alone.
 */
#include "modeldefn/fit/intersection_tracer.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "nq/nq_fit.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

struct tangent_plane {
  tangent_plane(const surface& of, const Point2& uv) {
    Point p;
    of.eval(uv.x, uv.y, p, su, sv);
  }

  Normal normal() const { return Normal(cross(su, sv)); }
  Vector toSpace(const krLinear::Vector2& v) const { return su * v.x + sv * v.y; }
  // The velocity of unit speed along `other` x normal(); false if the planes are the same.
  bool alongCutWith(const Normal& other, krLinear::Vector2& velocity) const {
    if (!normal().isValid() || !other.isValid() || isParallel(normal(), other)) return false;
    // This makes su * x + sv * y equal other x (su x sv), which lies in both planes. With su = (2,
    // 0, 0), sv = (0, 1, 0) and other = (0, 1, 0) it is (1, 0), of length 2 in space, so the
    // division leaves (0.5, 0).
    velocity.set(other * sv, -(other * su));
    velocity /= toSpace(velocity).length();
    return true;
  }

  Vector su, sv;
};

}  // namespace

bool surface_surface_intersection_tracer::canEvalAt(const Point22& at) const {
  for (int i : {0, 1})
    if (!m_surfaces[i]->uDomain().contains(at[i].x, 0) ||
        !m_surfaces[i]->vDomain().contains(at[i].y, 0))
      return false;
  return true;
}

bool surface_surface_intersection_tracer::eval(const Point22& at, Vector22& velocity) const {
  if (!canEvalAt(at)) return false;
  const tangent_plane first(*m_surfaces[0], at[0]), second(*m_surfaces[1], at[1]);
  Vector22 result;
  // The minus makes both directions agree: -n1 x n2 is n2 x n1. Without it the two parameter pairs
  // would part.
  if (!first.alongCutWith(second.normal(), result[0]) ||
      !second.alongCutWith(-first.normal(), result[1]))
    return false;
  velocity = result * m_sign;
  return true;
}

void surface_surface_intersection_tracer::getHeading(Normal& heading) const {
  Vector22 velocity;
  Vector sum;
  if (eval(m_location, velocity))
    for (int i : {0, 1}) sum += tangent_plane(*m_surfaces[i], m_location[i]).toSpace(velocity[i]);
  // After a failed eval the sum is still zero, which gives the invalid heading.
  heading = sum;
}

void surface_surface_intersection_tracer::moveBy(double length) {
  Vector22 k1, k2, k3, k4;
  // The location changes only if all four slopes exist, and the caller isn't told otherwise. The
  // weights add up to the length: 0.6 is split into 0.1, 0.2, 0.2 and 0.1.
  if (eval(m_location, k1) && eval(m_location + k1 * (length / 2), k2) &&
      eval(m_location + k2 * (length / 2), k3) && eval(m_location + k3 * length, k4))
    m_location =
        m_location + k1 * (length / 6) + k2 * (length / 3) + k3 * (length / 3) + k4 * (length / 6);
}

kr::Reference<curve> surfaceSurfaceIntersection(const surface&, const surface&,
                                                const kr::vector<Point>& points, double) {
  if (points.size() < 2) return nullptr;
  const krNQ::Owned<nq_cpl> list(nq_bld_cpl(nullptr, nullptr, 0, 3));
  for (const Point& p : points) nq_cpl_app_pt(list, &p.x);

  constexpr int kFreeEnd = 3, kByChordLength = 0;
  const bool closed = equivalent(points.front(), points.back(), krLinear::epsilonTol);
  int error = 0;
  const krNQ::OwnedSpline spline(closed ? nq_bsp_cub_intp_cpl(list, kByChordLength, &error)
                                        : nq_bs_cub_intp_cpl(list, nullptr, kFreeEnd, nullptr,
                                                             kFreeEnd, kByChordLength, &error));
  if (!spline) return nullptr;
  nq_bs_mek(spline, 0);
  nq_set_form_bs(spline);
  return create_b_spline_curve(nqCompactSpline(spline), UnspecifiedSplineForm, false);
}

}  // namespace krModelDefn
