/*
 * Finds the least distance between two sides of a gap, each a round part with an optional straight
 * close-out. The gap is the minimum over the round parts, each round part with the other's
 * close-out, and the two close-outs. The helpers for arcs and segments pick the few points of one
 * piece where the minimum can lie and measure each against the other piece, so they all come down
 * to the distance from a point. No state is kept between calls.
 */
#include "modeldefn/fillet/gap/GapDistance.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

// Two pieces come nearest at an end of one, where they cross, or on a common normal. For arcs and
// segments all of these are known in closed form; other curves are sampled and the best pair is
// refined by Newton's method.

namespace msf {
namespace {

using Side = zs_msf_panelGap_side;

// ---- Arcs and segments

Approach zs_msf_pt_seg_dist(const Vector& P, const Segment& segment) {
  const Vector v = segment.b - segment.a;
  // A segment of almost no length counts as its start, which avoids dividing by zero.
  const double q =
      v.length2() < NQ_tol_mach10 ? 0 : std::clamp((P - segment.a) * v / v.length2(), 0.0, 1.0);
  return {distance(P, segment.at(q)), 0, q};
}

// The arc runs from angle 0 to theta. A point 0.1 before its start has the angle 6.18, not -0.1,
// and so is not faced by a shorter arc.
bool facesArc(const Vector& P, const Side& arc) { return arc.angleOf(P - arc.centre) <= arc.theta; }

double zs_msf_pt_arc_dist(const Vector& P, const Side& arc) {
  if (facesArc(P, arc))
    return distance(P, arc.centre + arc.r * arc.radialAt(arc.angleOf(P - arc.centre)));
  return std::min(distance(P, arc.start()), distance(P, arc.end()));
}

double zs_msf_arc_arc_dist(const Side& a, const Side& b) {
  double least = std::min({zs_msf_pt_arc_dist(a.start(), b), zs_msf_pt_arc_dist(a.end(), b),
                           zs_msf_pt_arc_dist(b.start(), a), zs_msf_pt_arc_dist(b.end(), a)});
  const double d = distance(a.centre, b.centre);
  // Around one centre there is no direction between the centres. The ends are enough: where the
  // arcs overlap in angle, an end of one faces the other.
  if (d < NQ_tol_dist) return least;
  const auto tryDirection = [&](const Vector& radius) {
    if (facesArc(a.centre + radius, a))
      least = std::min(least, zs_msf_pt_arc_dist(a.centre + radius, b));
  };
  const Vector e = (b.centre - a.centre) / d;
  // With radii 3 and 4 and centres 5 apart this is (25 + 9 - 16) / 10 = 1.8, and the circles cross
  // 2.4 to either side of the line of centres.
  const double along = (d * d + a.r * a.r - b.r * b.r) / (2 * d);  // to where the circles cross
  for (double sign : {1, -1}) {
    tryDirection(sign * a.r * e);
    // Otherwise the circles don't cross, and the root would be of a negative number or zero.
    if (std::abs(along) < a.r)
      tryDirection(along * e + sign * std::sqrt(a.r * a.r - along * along) * cross(a.normal(), e));
  }
  return least;
}

double zs_msf_arc_seg_dist(const Side& arc, const Segment& segment) {
  double least = std::min(zs_msf_pt_seg_dist(arc.start(), segment).distance,
                          zs_msf_pt_seg_dist(arc.end(), segment).distance);
  const Vector v = segment.b - segment.a;
  // A fraction of the segment, not clamped. The division needs a segment with length, which
  // callers ensure by testing ext_len.
  const double foot = (arc.centre - segment.a) * v / v.length2();
  const double halfChord = std::sqrt(
      std::max(arc.r * arc.r - (segment.at(foot) - arc.centre).length2(), 0.0) / v.length2());
  for (double q : {0.0, 1.0, foot - halfChord, foot + halfChord})
    if (q >= 0 && q <= 1) least = std::min(least, zs_msf_pt_arc_dist(segment.at(q), arc));
  return least;
}

// ---- Other curves

double zs_msf_crv_crv_sample_dist(const nq_spline* one, const nq_spline* other) {
  constexpr int kSteps = 4;
  const nq_spline* const curves[] = {one, other};
  double least = INFINITY, best[2] = {};
  for (int sampled : {0, 1})
    for (int i = 0; i <= kSteps; ++i) {
      double t[2] = {};
      t[sampled] = domainOf(curves[sampled]).at(double(i) / kSteps);
      const Vector P = pointAt(curves[sampled], t[sampled]);
      if (rma_clspt_crv(curves[!sampled], Triple(P), 0, &t[!sampled]) != 0) continue;
      const double d = distance(P, pointAt(curves[!sampled], t[!sampled]));
      if (d < least) least = d, std::ranges::copy(t, best);
    }
  // Curves that already touch need no refining. A refined pair counts only if it is nearer, as
  // Newton's method may settle elsewhere.
  if (least >= NQ_tol_dist && nq_extr_bs_bs_it(one, other, &best[0], &best[1]) >= 0)
    least = std::min(least, distance(pointAt(one, best[0]), pointAt(other, best[1])));
  return least;
}

double roundToCloseOut(const Side& round, const Segment& closeOut) {
  if (!round.crv) return zs_msf_arc_seg_dist(round, closeOut);
  const krNQ::OwnedSpline line(nq_bs_line_t2pt(0, 1, Triple(closeOut.a), Triple(closeOut.b), 3));
  return zs_msf_crv_crv_sample_dist(round.crv->first, line);
}

}  // namespace

double zs_msf_panelGap_side::angleOf(const Vector& direction) const {
  // atan2 gives -pi to pi; the negative half is moved up so that angles grow from 0 along the arc.
  const double angle = std::atan2(direction * tangent, direction * radial);
  return angle < 0 ? angle + 2 * std::numbers::pi : angle;
}

Approach zs_msf_seg_seg_dist(const Segment& one, const Segment& other) {
  Approach best = zs_msf_pt_seg_dist(one.a, other);
  const auto consider = [&](double t1, double t2) {
    const double d = distance(one.at(t1), other.at(t2));
    // Within the tolerance the smaller t1 wins, so for parallel segments, where many pairs are
    // equally near, the result is the one closest to the start of the first.
    if (d <= best.distance - NQ_tol_dist || (d < best.distance + NQ_tol_dist && t1 < best.t1))
      best = {d, t1, t2};
  };
  consider(1, zs_msf_pt_seg_dist(one.b, other).t2);
  for (double end : {0, 1}) consider(zs_msf_pt_seg_dist(other.at(end), one).t2, end);
  double t1, t2;
  if (nq_x_ray_ray(Triple(one.a), Triple(one.b - one.a), Triple(other.a), Triple(other.b - other.a),
                   &t1, &t2) &&
      std::min(t1, t2) > 0 && std::max(t1, t2) < 1)
    consider(t1, t2);
  return best;
}

double zs_msf_panelGap_gap(const Side& one, const Side& other) {
  double gap = one.crv && other.crv ? zs_msf_crv_crv_sample_dist(one.crv->first, other.crv->first)
                                    : zs_msf_arc_arc_dist(one, other);
  if (other.ext_len > 0) gap = std::min(gap, roundToCloseOut(one, other.closeOut()));
  if (one.ext_len > 0) gap = std::min(gap, roundToCloseOut(other, one.closeOut()));
  if (one.ext_len > 0 && other.ext_len > 0)
    gap = std::min(gap, zs_msf_seg_seg_dist(one.closeOut(), other.closeOut()).distance);
  return gap;
}

}  // namespace msf
