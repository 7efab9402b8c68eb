/*
 * Finds, in parallel planes across a set of objects, where the end of a taut tape comes to lie,
 * and joins these points to a polyline. Each plane is handled alone: its section is cut, moved
 * into the coordinates of the frame, wrapped, and the resulting point taken back into space. A
 * plane that yields no point, or no reference to compare with, drops out, and the line runs
 * straight on to the next one.
 */
#include "modeldefn/surfalign/impact/ImpactCurve.h"

#include "modeldefn/surfalign/impact/WrapHull.h"
#include "nq/Ring.h"
#include "nq/nq_intersect.h"

using namespace surfalign;

namespace {

Vec nearestOnSegment(const Vec& start, const Vec& end, const Vec& point) {
  const Vec way = end - start;
  // Avoids dividing by a length of almost zero.
  if (way.length() < NQ_tol_dist) return mix(start, end, 0.5);
  // From (0, 0) to (10, 0) the point (14, 3) has the fraction 1.4, which is cut to 1: the end is
  // nearest.
  return mix(start, end, std::clamp((point - start) * way / way.length2(), 0.0, 1.0));
}

Vec nearestOnProfile(const std::vector<Polyline>& profile, const Vec& point) {
  // Needs a profile whose first polyline has a point.
  Vec nearest = profile.front().front();
  for (const Polyline& polyline : profile)
    for (size_t k = 1; k < polyline.size(); ++k) {
      const Vec candidate = nearestOnSegment(polyline[k - 1], polyline[k], point);
      if ((candidate - point).length2() < (nearest - point).length2()) nearest = candidate;
    }
  return nearest;
}

// The profile is taken by value because its points are overwritten with frame coordinates.
std::optional<Vec> impactPoint(std::vector<Polyline> profile, const SectionFrame& frame,
                               double offset, double length, double tolerance) {
  for (Polyline& polyline : profile)
    for (Vec& point : polyline) {
      point = frame.coordinatesOf(point);
      // Puts all points exactly into the plane, without the small deviations of the section.
      point.z = offset;
    }
  const std::optional<Vec> end = endOfTape(zs_ped_wrap_hull(profile, length, tolerance), length);
  if (!end) return std::nullopt;
  // The end of the tape may hang over a hollow, so the nearest point is sought on the section, not
  // on the hull.
  return frame.pointAt(nearestOnProfile(profile, *end));
}

// Where the first of the curves that does so crosses the plane.
std::optional<Vec> referencePoint(const nq_crvl* references, const Vec& onPlane,
                                  const Vec& normal) {
  double P[3], N[3];
  store(onPlane, P);
  store(normal, N);
  for (const nq_crvs* member : nqi::Ring(references->first)) {
    nq_curve* curve = member->crv;
    if (!curve) continue;
    // Drops stored boxes, of the pieces too, before nq_box is asked for the extent that sizes the
    // plane.
    for (nq_spline* piece : nqi::Ring(curve->first)) nq_boxdel(piece);
    nq_boxdel(curve);
    const OwnedSurface plane(nq_srf_ipl(P, N, nq_box(curve)));
    nq_csxh hits{{NQ_K_CSXH}, curve, plane, NQ_tol_dist, 0, nullptr};
    nq_x_crv_srf_eps(&hits);
    if (!hits.first) continue;
    // Copied before the list of hits is freed. Only the first hit counts, even if the curve
    // crosses the plane again.
    const Vec point(hits.first->P);
    nq_db_csxdl_eps(&hits.first);
    return point;
  }
  return std::nullopt;
}

}  // namespace

int zs_pedestrian_impact_curve(int count, const nq_ob* const* objects, const double* A,
                               const double* basePt, const double* B, double length,
                               double halfWidth, int intervals, const nq_crvl* references,
                               double tol, nq_crvl** result, double* smallest) {
  if (!result || !smallest) return -1;
  *result = nullptr;
  *smallest = -1;
  if (count < 1 || !objects || !A || !basePt || !B || intervals < 1 ||
      !std::isfinite(length + halfWidth + tol))
    return -1;
  const SectionFrame frame{Vec(basePt), Vec(A), Vec(B), unit(cross(Vec(A), Vec(B)))};
  // A zero normal means that A and B span no plane.
  if (frame.normal == Vec() || !isFinite(frame.origin + frame.a + frame.b)) return -1;

  const double tolerance = std::max(tol, NQ_tol_dist);
  const SectionProfile sections({objects, size_t(count)}, frame, tolerance);
  Polyline points;
  // A half width of 300 and 6 intervals give offsets from -300 to 300 in steps of 100, seven
  // planes.
  for (double offset : Interval{-halfWidth, halfWidth}.divide(intervals)) {
    const auto point = impactPoint(sections.at(offset), frame, offset, length, tolerance);
    if (!point) continue;
    const auto reference = references ? referencePoint(references, *point, frame.normal) : Vec();
    if (!reference) continue;
    const double ahead = (*point - *reference) * frame.a;
    *smallest = points.empty() ? ahead : std::min(*smallest, ahead);
    points.push_back(*point);
  }
  if (points.size() < 2) return -1;

  const int segments = int(points.size()) - 1;
  // Degree 1 with one span per segment: five points give the domain 0 to 4, with a corner at each
  // whole number.
  OwnedSpline polyline = uniformSpline(1, segments, {0, double(segments)});
  setControlPoints(polyline, points);
  *result = nq_bld_crvl(nq_crv_bs(polyline.release()));
  return *smallest >= 0;
}
