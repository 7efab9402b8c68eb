#include "modeldefn/surfaces/patches.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Point2;
using krLinear::Vector;
using krNQ::OwnedSurface;

namespace {

// A line of the basis and the patch on which v is constant.
struct cut_line {
  const surface& basis;
  bool transposed;  // the patch is, against its basis
  double v;

  Point pointAt(double u) const {
    return transposed ? basis.evalPoint(v, u) : basis.evalPoint(u, v);
  }
};

// An end of the patch, unless both are poles. Elsewhere the patch may pass the lines of its basis
// earlier or later than at their own v, and where lines meet at a slant that would move the cut.
cut_line lineToCutOn(const nq_surface* patch, const surface& basis, bool transposed) {
  const auto [low, high] = cornersOf(patch);
  cut_line longest{basis, transposed, (low.y + high.y) / 2};
  double greatest = NQ_tol_dist;
  for (double v : {low.y, high.y}) {
    const cut_line line{basis, transposed, v};
    const Point start = line.pointAt(low.x);
    const double length = distance(start, line.pointAt((low.x + high.x) / 2)) +
                          distance(start, line.pointAt(std::lerp(low.x, high.x, 0.3)));
    if (length > greatest) greatest = length, longest.v = v;
  }
  return longest;
}

// Where the patch passes the point that the basis has at u. That need not be at u itself: an exact
// arc keeps the shape but not the speed.
double matchingU(const nq_surface* patch, const cut_line& line, double u) {
  const auto [low, high] = cornersOf(patch);
  if (u <= low.x + NQ_tol_knot) return low.x;
  if (u >= high.x - NQ_tol_knot) return high.x;
  const Point wanted = line.pointAt(u);
  Point there;
  krNQ::evaluate(patch, u, line.v, there);
  if (equivalent(there, wanted, krLinear::epsilonTol)) return u;
  const krNQ::OwnedSpline onPatch(nq_bs_srf_v(line.v, patch, nullptr));
  double found = u;
  return onPatch && NQI_getClosestPoint(onPatch, &wanted.x, 1, &found) == 0 ? found : u;
}

// The piece from `from` to `to` within the domain, with these parameters moved by `shift`.
OwnedSurface pieceOf(const nq_surface* patch, const cut_line& line, double from, double to,
                     double shift) {
  auto [low, high] = cornersOf(patch);
  low.x = matchingU(patch, line, from);
  high.x = matchingU(patch, line, to);
  OwnedSurface piece(nq_srf_sub_uvbox(&low.x, &high.x, patch));
  if (piece) nq_srf_chv_lnu(piece, from + shift, to + shift);
  return piece;
}

OwnedSurface trimmedInU(OwnedSurface patch, const cut_line& line, const parametric_domain& range) {
  const auto [low, high] = cornersOf(patch);
  if (std::abs(range.min() - low.x) <= NQ_tol_knot && std::abs(range.max() - high.x) <= NQ_tol_knot)
    return patch;
  if (patch->formu <= 0) {
    const double from = std::max(range.min(), low.x), to = std::min(range.max(), high.x);
    return from < to ? pieceOf(patch, line, from, to, 0) : OwnedSurface();
  }

  constexpr double kMostTurns = 100;  // more is a fault of the file
  const double period = high.x - low.x;
  if (!(range.size() <= kMostTurns * period)) return {};
  OwnedSurface joined;
  double shift = period * std::floor((range.min() - low.x + NQ_tol_knot) / period);
  for (double from = range.min(); range.max() - from > NQ_tol_knot; shift += period) {
    const double to = std::min(range.max(), high.x + shift);
    OwnedSurface piece = pieceOf(patch, line, from - shift, to - shift, shift);
    if (!piece || (joined && nq_srf_mrg_u(joined.address(), piece.address()) != 0)) return {};
    if (!joined) joined = std::move(piece);
    from = to;
  }
  return joined;
}

// The patch of an inner spindle torus runs backward in one direction. This gives it the parameters
// of its surface, and leaves any other patch as it is.
void undoReversal(nq_surface* patch, const surface& basis) {
  const auto [low, high] = cornersOf(patch);
  const Point2 near = interpolate(low, high, 0.25), far = interpolate(low, high, 0.75);
  Point there;
  krNQ::evaluate(patch, near.x, near.y, there);
  const auto gap = [&](double u, double v) { return distance(there, basis.evalPoint(u, v)); };
  const double clearlyNearer = gap(near.x, near.y) / 4;
  if (gap(far.x, near.y) < clearlyNearer)
    moveCorners(patch, {high.x, low.y}, {low.x, high.y});
  else if (gap(near.x, far.y) < clearlyNearer)
    moveCorners(patch, {low.x, high.y}, {high.x, low.y});
}

}  // namespace

bool addPatch(surface_fitter& fitter, const nq_surface* patch, bool exact) {
  if (!patch) return false;
  fitter.addSurface(
      create_b_spline_surface(krNQ::nqCompactSurface(patch), UnspecifiedSurfaceForm, false), exact);
  return true;
}

bool addPatchAsAllowed(surface_fitter& fitter, const nq_surface* patch, bool exact) {
  return patch && fitter.allows(patch->degu, patch->degv, patch->ratu || patch->ratv) &&
         addPatch(fitter, patch, exact);
}

curve_fitter curveFitterFor(const surface_fitter& fitter) {
  const tolerance_table& table = *fitter.getToleranceTable();
  curve_fitter result(&table);
  if (!table.getAllowRationalSurfaces()) {
    const kr::Reference polynomial = new tolerance_table(table);
    polynomial->setAllowRationalCurves(false);
    result.setToleranceTable(polynomial.get());
  }
  result.scaleTolerance(fitter.getFitTolerance() / table.getFitTolerance());
  return result;
}

kernel_fit<nq_spline> fitProfile(curve_fitter fitter, curve* profile,
                                 const parametric_domain& range) {
  if (!is_range(range)) return {};
  const parametric_domain whole = profile->domain();
  const double from = whole.isClosed() ? range.min() : whole.clamp(range.min());
  const double to = whole.isClosed() ? range.max() : whole.clamp(range.max());
  if (!(from < to)) return {};
  const trimmed_curve part(profile, from, to, true);
  if (!fitter.fitCurve(&part) || !fitter.isSingleCurve()) return {};
  const kr::Reference<b_spline_curve> single = fitter.getSingleCurve();
  if (!single) return {};

  krNQ::nqCompactSpline compact = single->getSpline();
  clamp_end_knots(compact);
  krNQ::reparameterise(compact, from, to);
  if (whole.isClosed() && std::abs(to - from - whole.size()) <= NQ_tol_knot) compact.form = 1;
  krNQ::OwnedSpline spline(compact.toNQ());
  if (spline && spline->dim == 2) nq_bs_dim_up(spline, 0);
  return {std::move(spline), fitter.isExact()};
}

kernel_fit<nq_surface> revolve(const surface_fitter& fitter, const kernel_fit<nq_spline>& profile,
                               const Point& origin, const Vector& axis) {
  const parametric_domain& degrees = fitter.uDomain();
  if (!profile.shape || !is_range(degrees)) return {};
  const tolerance_table& table = *fitter.getToleranceTable();
  const bool rational = table.getAllowRationalSurfaces(), full = isFullTurn(degrees);
  // The kernel's angles are left-handed.
  const double from = -degrees.min() * kRadiansPerDegree;
  const double to = from - (full ? 360 : degrees.size()) * kRadiansPerDegree;
  const double tolerance = rational ? 0 : fitter.getFitTolerance() / 2;
  OwnedSurface patch(
      rational && full && table.getArcLengthParam()
          ? nq_srf_arclen_rev_fit(profile.shape, &origin.x, &axis.x, from, 0, nullptr)
          : nq_srf_rev_seg_fit(profile.shape, &origin.x, &axis.x, from, to, 0, tolerance, nullptr));
  if (!patch) return {};
  nq_srf_trns(patch);
  nq_srf_chv_lnu(patch, degrees.min(), degrees.max());
  patch->formu = full;
  patch->formv = profile.shape->form > 0;
  return {std::move(patch), rational && profile.exact};
}

kernel_fit<nq_surface> revolve(const surface_fitter& fitter, curve* profile, const Point& origin,
                               const Vector& axis) {
  curve_fitter ofProfile = curveFitterFor(fitter);
  if (!fitter.getToleranceTable()->getAllowRationalSurfaces()) ofProfile.scaleTolerance(0.5);
  return revolve(fitter, fitProfile(ofProfile, profile, fitter.vDomain()), origin, axis);
}

kernel_fit<nq_surface> fitBasis(surface_fitter fitter, const surface* basis,
                                const parametric_domain& u, const parametric_domain& v) {
  const auto isPart = [](const parametric_domain& range, const parametric_domain& whole) {
    return !whole.isBounded() || range.min() != whole.min() || range.max() != whole.max();
  };
  if (isPart(u, basis->uDomain()) || isPart(v, basis->vDomain())) {
    fitter.expectCut();
    fitter.scaleTolerance(0.7);  // a cut through an approximation moves its corners along it too
  }
  fitter.setUDomain(u);
  fitter.setVDomain(v);
  if (!fitter.hasRanges() || !fitter.fitSurface(basis) || fitter.getNumSurfaces() != 1) return {};
  return {OwnedSurface(fitter.getSurface(0)->getSurface().toNQ()), fitter.isExact()};
}

void trim(OwnedSurface& patch, const surface& basis, const parametric_domain& u,
          const parametric_domain& v) {
  if (!patch) return;
  const auto [low, high] = cornersOf(patch);
  if (!equivalent(low, Point2(u.min(), v.min()), NQ_tol_knot) ||
      !equivalent(high, Point2(u.max(), v.max()), NQ_tol_knot))
    undoReversal(patch, basis);
  const cut_line forU = lineToCutOn(patch, basis, false);
  patch = trimmedInU(std::move(patch), forU, u);
  if (!patch) return;
  // The kernel joins only in u.
  nq_srf_trns(patch);
  const cut_line forV = lineToCutOn(patch, basis, true);
  patch = trimmedInU(std::move(patch), forV, v);
  if (patch) nq_srf_trns(patch);
}

// Decided at the first of a few points at which both normals are clear. Drawn outlines may have
// corners at round shares, so the middle comes last.
bool runsAgainst(const krNQ::nqCompactSurface& patch, const surface& fitted) {
  constexpr double kClear = 0.5;  // a cosine; those of one surface are near 1 or -1
  const double samePoint = 1e-9 * box_diagonal(patch);
  for (double share : {0.3719, 0.7123, 0.1307, 0.5}) {
    double u = std::lerp(patch.knotsU[0], patch.knotsU[patch.nU], share);
    double v = std::lerp(patch.knotsV[0], patch.knotsV[patch.nV], share);
    Point p;
    Vector normal;
    if (patch.evalNormal(u, v, &p.x, &normal.x) != 0) continue;
    if (distance(p, fitted.evalPoint(u, v)) > samePoint && !fitted.project(p, u, v)) continue;
    const double cosine = normal * fitted.evalNormal(u, v);
    if (std::abs(cosine) > kClear) return cosine < 0;
  }
  return false;
}

std::pair<Point2, Point2> cornersOf(const nq_surface* patch) {
  double corners[4] = {};
  nq_domain(patch, corners);
  return {Point2(corners), Point2(corners + 2)};
}

bool moveCorners(nq_surface* patch, const Point2& first, const Point2& last) {
  if (first.x > last.x) nq_srf_rev_dir_u(patch);
  if (first.y > last.y) nq_srf_rev_dir_v(patch);
  return nq_srf_chv_lnu(patch, std::min(first.x, last.x), std::max(first.x, last.x)) == 0 &&
         nq_srf_chv_lnv(patch, std::min(first.y, last.y), std::max(first.y, last.y)) == 0;
}

}  // namespace krModelDefn
