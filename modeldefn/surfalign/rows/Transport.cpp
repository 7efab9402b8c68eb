/*
 * Carries copies of curves and surfaces so that their ends land on two given points. One template
 * serves both kinds through overloads that find the ends, measure the way between them and
 * displace the shape. It works on a copy, either by moving, turning and scaling it or by adding a
 * displacement that runs linearly from one end to the other.
 */
#include "modeldefn/surfalign/rows/Transport.h"

#include <numbers>

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/Values.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

using namespace surfalign;

namespace {

// Within some 8 degrees of the target's line the axis to turn about is poorly defined.
constexpr double kNearlyParallel = 0.99;
constexpr int kSteps = 20;  // that tell the length of a target

// The ends, at the fractions 0 and 1.
Vec endOf(const nq_spline* bs, double f) { return pointAt(bs, domainOf(bs).at(f)); }
Vec endOf(const nq_surface* srf, double f) {
  return pointAt(srf, domainOf(srf, 0).at(f), domainOf(srf, 1).t0);
}

// The control polygon is at least as long as the curve, so a shape that is nearly closed is
// recognised by its small gap against this length.
double wayBetweenEnds(const nq_spline* bs) { return polygonLength(controlPoints(bs)); }
double wayBetweenEnds(const nq_surface* srf) {
  return wayBetweenEnds(OwnedSpline(zs_get_CV_row_from_srf(srf, 0, 0)));
}

void displace(nq_spline* bs, const Vec& atStart, const Vec& atEnd) {
  nq_bs_mek(bs, 0);
  addPolynomial(bs, {atStart, atEnd - atStart});
}

void displace(nq_surface* srf, const Vec& atStart, const Vec& atEnd) {
  const Interval u = domainOf(srf, 0);
  // With clamped knots the first and last columns stand at fractions 0 and 1, so they get exactly
  // the moves of the two ends.
  if (nq_q_srf_mek_u(srf) != 1) nq_srf_knmeu(u.t0, u.t1, srf);
  const krNQ::SplineBasis basis(srf, 0);
  const ControlNet net(srf);
  for (int i = 0; i < net.count(0); ++i) {
    // Control values taken at the Greville points reproduce a linear function, so without weights
    // a surface point at fraction 0.3 moves by 0.3 of the blend, whatever its v.
    const Vec move = mix(atStart, atEnd, u.fractionOf(basis.greville(i)));
    for (int j = 0; j < net.count(1); ++j) store(net.point(i, j) + move, net.at(i, j));
  }
  reclassify(srf);
}

// Brings the start to A, turns the chord towards B, then scales about A. A false result can leave
// the shape already moved, so the caller has to discard it.
template <class T>
bool carryKeepingShape(T* shape, const Vec& A, const Vec& B) {
  const Vec move = A - endOf(shape, 0);
  displace(shape, move, move);
  const Vec chord = endOf(shape, 1) - A, wanted = unit(B - A), present = unit(chord);
  // Both are unit vectors, so this is the cosine of the turn. Near -1 the axis is as poorly
  // defined as near 1, but the remaining error is far too large to displace away.
  const double cosine = present * wanted;
  if (wanted == Vec() || present == Vec() || cosine < -kNearlyParallel ||
      chord.length() < kNearlyClosed * wayBetweenEnds(shape))
    return false;

  double origin[3], axis[3];
  store(A, origin);
  if (cosine > kNearlyParallel) {
    // Takes only the sideways part off the far end and keeps the start on A. The shape is sheared
    // slightly instead of turned.
    displace(shape, Vec(), -across(chord, wanted));
  } else {
    const Vec normal = cross(present, wanted);
    store(unit(normal), axis);
    // The cross product's length is the sine, so a quarter turn gives atan2(1, 0), or 90 degrees.
    // The axis points so that a positive angle leads from `present` to `wanted`.
    nq_rotate(shape, origin, axis, std::atan2(normal.length(), cosine) * 180 / std::numbers::pi);
  }
  // Measured again because the displacement above can shorten the chord.
  const double length = (endOf(shape, 1) - A).length();
  return length >= NQ_tol_dist && nq_scale(shape, origin, (B - A).length() / length) == 0;
}

template <class T>
T* transport(const T* original, const Vec& A, const Vec& B, int method) {
  krNQ::Owned<T> shape(nq_copy(original));
  if (method != 0)
    displace(shape.get(), A - endOf(original, 0), B - endOf(original, 1));
  else if (!carryKeepingShape(shape.get(), A, B))
    return nullptr;
  return shape.release();
}

}  // namespace

nq_spline* zs_transport_bs_to_end_pts(const nq_spline* bs, const double* A, const double* B,
                                      int method) {
  return isSound(bs) && A && B ? transport(bs, Vec(A), Vec(B), method) : nullptr;
}

nq_surface* zs_transport_srf_edge0_to_pcrv(const nq_surface* srf, const nq_ob* pcrv,
                                           const nq_surface* target, int method) {
  if (!isSound(srf) || !pcrv || !target) return nullptr;
  std::vector<Vec> way;
  for (double t : Interval{}.divide(kSteps)) {
    const Vec uv = pointAt(pcrv, t);
    way.push_back(pointAt(target, uv.x, uv.y));
  }
  // These refer into the vector, so they are taken after the last push_back, which could move its
  // elements.
  const Vec &A = way.front(), &B = way.back();
  // The ends alone cannot show that a target is nearly closed; the sampled way between them can.
  if (method == 0 && (B - A).length() < kNearlyClosed * polygonLength(way)) return nullptr;
  return transport(srf, A, B, method);
}

nq_spline* surfalign::transportToEnds(const nq_spline* bs, const double* A, const double* B) {
  // Bad input gives null from both methods, so the result still needs a check.
  nq_spline* rigid = zs_transport_bs_to_end_pts(bs, A, B, 0);
  return rigid ? rigid : zs_transport_bs_to_end_pts(bs, A, B, 1);
}
