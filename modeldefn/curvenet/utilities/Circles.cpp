#include "modeldefn/curvenet/utilities/Circles.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/fillet/tube/ApproxCircle.h"
#include "modeldefn/nqvalues/Geometry.h"

// Of all biarcs between two ends this takes the one whose four tangent arms are equally long.

namespace krModeling {
namespace {

using krLinear::Normal;
using krLinear::ParamPlane;
using krLinear::Point;
using krLinear::Vector;
using krNQ::OwnedSpline;

constexpr int kDegree = 3, kSpans = 12;
constexpr double kDegreesPerRadian = 180 / std::numbers::pi;

// Moves a circle that starts on the x axis and runs about z into the plane.
OwnedSpline placeCircleInPlane(OwnedSpline circle, const ParamPlane& plane) {
  if (!circle || !plane.normal.isValid()) return {};
  Normal x(nqv::across(plane.u, plane.normal));
  if (!x.isValid()) x = plane.normal.orthogonalVector();
  krLinear::AffineMatrix frame;
  frame.setFrame(plane.origin, x, cross(plane.normal, x), plane.normal);
  krNQ::transform(frame, circle);
  return circle;
}

OwnedSpline arcInPlane(double radius, double angleDegrees, const ParamPlane& plane) {
  OwnedSpline arc(zs_msf_approx_circle(3, kDegree, kSpans, 0, angleDegrees, radius));
  return placeCircleInPlane(std::move(arc), plane);
}

struct Arc {
  OwnedSpline curve;  // over [0, 1]; null when there is no such arc
  Normal endTangent;
};

Arc arcToPoint(const Point& start, const Normal& tangent, const Point& end) {
  const Normal chord(end - start);
  if (!chord.isValid()) return {};
  Arc arc;
  arc.endTangent = 2 * (tangent * chord) * chord - tangent;
  ParamPlane plane;
  if (double radius; getCircleCenterAndRadius(start, end, tangent, true, plane, radius)) {
    const double angle = 2 * std::atan2(cross(tangent, chord).length(), tangent * chord);
    arc.curve = arcInPlane(radius, angle * kDegreesPerRadian, plane);
  } else if (tangent * chord > 0) {  // too flat for a centre: one span, which keeps the tangents
    const double arm = distance(start, end) / 3;
    const Vector from = start.asVector(), to = end.asVector();
    arc.curve = nqv::uniformSpline(kDegree, 1);
    nqv::setControlPoints(arc.curve, {{from, from + arm * tangent, to - arm * arc.endTangent, to}});
  }
  return arc;
}

// Where the two arcs meet: between the ends of arms that leave p0 along t0 and reach p1 along t1.
Point junction(const Point& p0, const Normal& t0, const Point& p1, const Normal& t1) {
  const Vector chord = p1 - p0, spread = t0 - t1;
  // Parallel tangents have it in the middle, however long their arms are.
  if (spread.length2() < krLinear::epsilonTol) return combine(p0, p1);
  const double ahead = (t0 + t1) * chord;
  const double root = std::sqrt(chord.length2() * spread.length2() + ahead * ahead);
  const double arm =
      ahead > 0 ? chord.length2() / (root + ahead) : (root - ahead) / spread.length2();
  return combine(p0, p1) + arm / 2 * spread;
}

// Both sides arrive with the same derivative, so the control point on the joint is not needed.
void removeFullMultiplicityNodes(nq_spline* spline) {
  for (nq_cnd* node = spline->first->next; node != spline->end; node = node->next)
    if (node->prev->kn == node->next->kn) {
      nq_db_cnd(node->next, spline->dim);
      --spline->n;
    }
}

}  // namespace

krNQ::NQSharedHandle<nq_spline> zsCurveCircle::makeCircle(double radius, const ParamPlane& plane) {
  OwnedSpline circle(zs_approx_circle_periodic(3, kDegree, kSpans, radius));
  return placeCircleInPlane(std::move(circle), plane).release();
}

krNQ::NQSharedHandle<nq_spline> zsCurveCircle::makeArc(double radius, double angleDegrees,
                                                       const ParamPlane& plane) {
  return arcInPlane(radius, angleDegrees < 0 ? 360 : angleDegrees, plane).release();
}

bool getCircleCenterAndRadius(const Point& p0, const Point& p1, const Vector& tangent, bool atFirst,
                              ParamPlane& plane, double& radius) {
  const Normal chord(p1 - p0), along(tangent), normal(cross(chord, along));
  const Point& contact = atFirst ? p0 : p1;
  const krLinear::Line bisector(combine(p0, p1), cross(normal, chord));
  bool found;
  const Point centre = intersect(bisector, krLinear::Line(contact, cross(normal, along)), found,
                                 krLinear::epsilonTolFlt);
  plane = ParamPlane(centre, contact - centre, along, true);
  radius = distance(centre, p0);
  return found;
}

bool biarc(const Point& p0, const Normal& t0, const Point& p1, const Normal& t1,
           kr::Reference<krNQ::nqCompactSpline>& result) {
  if (equivalent(p0, p1, krLinear::epsilonTol) || !t0.isValid() || !t1.isValid()) return false;
  const Point joint = junction(p0, t0, p1, t1);
  const Arc first = arcToPoint(p0, t0, joint);
  Arc second = arcToPoint(joint, first.endTangent, p1);
  if (!first.curve || !second.curve) return false;

  // With the same speed on both sides the joint's knot can go without bending the arcs.
  const double speedIn = nqv::evaluate(first.curve, 1).derivative.length();
  const double speedOut = nqv::evaluate(second.curve, 0).derivative.length();
  const double atJoint = 2 * speedIn / (speedIn + speedOut);
  if (std::min(atJoint, 2 - atJoint) < 2 * kSpans * NQ_tol_knot) return false;
  nq_bs_chv_ln(first.curve, 0, atJoint);
  nq_bs_chv_ln(second.curve, atJoint, 2);
  if (nq_bs_merge(first.curve, second.curve.address()) != 0) return false;
  const bool halfCircles =
      (t0 - t1).length2() < krLinear::epsilonTol && std::abs((p1 - p0) * t0) < krLinear::epsilonTol;
  if (!halfCircles) removeFullMultiplicityNodes(first.curve);
  result = new krNQ::nqCompactSpline(first.curve);
  return true;
}

}  // namespace krModeling
