#include "modeldefn/fit/procedural_fit.h"

#include <vector>

#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/splines.h"
#include "nq/nq_fit.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

using krLinear::Range1d;

namespace {

enum class outcome { fitted, standsStill, failed };

int callFunction(double t, void* function, double* position, double* tangent) {
  Point p;
  Vector d1;
  (*static_cast<const curve_function*>(function))(t, p, tangent ? &d1 : nullptr);
  nq_V_copy(&p.x, position, 3);
  if (tangent) nq_V_copy(&d1.x, tangent, 3);
  return 0;
}

// Appends pieces for the range. The kernel halves its spans only so often; around a corner that may
// not be enough, and we go on with the halves of the range.
outcome fitPieces(const curve_function& function, const Range1d& range, int dim, double tolerance,
                  std::vector<nqCompactSpline>& pieces, int halvingsLeft = 12) {
  constexpr int kStandsStill = 8;
  int status = 0;
  const krNQ::OwnedSpline spline(nq_bs_fit_pcrv(range.min, range.max, callFunction,
                                                const_cast<curve_function*>(&function), tolerance,
                                                &status));
  if (!spline) return status == kStandsStill ? outcome::standsStill : outcome::failed;
  if (status == 0) {
    if (dim < 3) nq_bs_dim_down(spline, dim);
    nq_set_form_bs(spline);
    pieces.emplace_back(spline);
    return outcome::fitted;
  }
  // The kernel's finest spans, 1/4096 of the range, must stay apart as knots.
  if (halvingsLeft == 0 || range.size() < 1e5 * NQ_tol_knot) return outcome::failed;
  for (const Range1d& half : {Range1d(range.min, range.mid()), Range1d(range.mid(), range.max)})
    if (fitPieces(function, half, dim, tolerance, pieces, halvingsLeft - 1) == outcome::failed)
      return outcome::failed;
  return outcome::fitted;
}

// Joins pieces that may leave gaps in the range: each starts where the last one ended.
procedural_fit joinOver(std::vector<nqCompactSpline>& pieces, const Range1d& range) {
  double start = range.min;
  for (nqCompactSpline& piece : pieces) {
    const double end = &piece == &pieces.back() ? range.max : piece.knots[piece.n];
    krNQ::reparameterise(piece, start, end);
    start = end;
  }
  return {join_splines(pieces), pieces.empty()};
}

// Adds the parameters at which u or v turns back; false if the search failed.
bool addExtremes(const nqCompactSpline& uv, std::vector<double>& breaks) {
  const krNQ::OwnedSpline spline(uv.toNQ());
  bool found = true;
  for (const Vector& axis : {Vector::xAxis, Vector::yAxis}) {
    nq_bs_pt* extremes = nullptr;
    int error = 0;
    nq_ext_dir_bs(&axis.x, spline, &extremes, &error);
    for (const nq_bs_pt* extreme = extremes; extreme;
         extreme = extreme->next == extremes ? nullptr : extreme->next)
      breaks.push_back(extreme->t);
    nq_db_bs_pt(extremes);
    found = found && error == 0;
  }
  return found;
}

// Makes the ends one point if they are near: their squared distance is below 1e-4, or that share of
// the squared size of a curve smaller than a unit.
void closeIfNear(nqCompactSpline& spline) {
  Point low, high;
  spline.getBoundingBox(&low.x, &high.x);
  const double gap2 = std::max(1e-4 * std::min((high - low).length2(), 1.0), NQ_tol_mach);
  double *first = spline.cvs, *last = spline.cvs + size_t(spline.getNumCVs() - 1) * spline.cvSize;
  if (!nq_q_dist2(first, last, gap2, 3)) return;
  nq_V_mid(first, last, first, 3);
  nq_V_copy(first, last, 3);
  spline.form = 1;
}

}  // namespace

procedural_fit fit_function(const curve_function& function, const Range1d& range, int dim,
                            double tolerance) {
  std::vector<nqCompactSpline> pieces;
  if (fitPieces(function, range, dim, tolerance, pieces) == outcome::failed) return {};
  return joinOver(pieces, range);
}

nqCompactSpline fit_function_or_line(const curve_function& function, const Range1d& range, int dim,
                                     double tolerance) {
  procedural_fit fit = fit_function(function, range, dim, tolerance);
  if (fit.standsStill) {
    kr::vector<Point> ends(2);
    function(range.min, ends[0], nullptr);
    function(range.max, ends[1], nullptr);
    linear_interpolate(fit.spline, ends, dim);
    krNQ::reparameterise(fit.spline, range.min, range.max);
  }
  return fit.spline;
}

procedural_fit fit_image(const nqCompactSpline& uv, const procedural_surface& basis,
                         double tolerance) {
  if (!uv.n) return {};
  std::vector<double> breaks(uv.knots, uv.knots + uv.n + 1);
  const bool foundExtremes = addExtremes(uv, breaks);
  std::ranges::sort(breaks);

  Range1d span(breaks.front());
  const curve_function image = [&](double t, Point& p, Vector* d1) {
    Point at;
    Vector heading, su, sv;
    // At a knot the derivative must be this span's own.
    uv.eval_n(nullptr, t, t < span.mid(), d1 ? 1 : 0, &at.x, d1 ? &heading.x : nullptr);
    basis.function(at.x, at.y, p, d1 ? &su : nullptr, d1 ? &sv : nullptr);
    if (!d1) return;
    // Beyond an end most surfaces stand still, while their derivatives are still those of the end.
    // Without a derivative the kernel tells the direction by the points.
    const bool isInside =
        basis.u.contains(at.x, NQ_tol_knot) && basis.v.contains(at.y, NQ_tol_knot);
    *d1 = isInside ? su * heading.x + sv * heading.y : Vector();
  };
  // An extreme that lies on a knot is found a little beside it.
  const double shortest = std::max(NQ_tol_knot, 1e-9 * (breaks.back() - breaks.front()));
  std::vector<nqCompactSpline> pieces;
  for (double end : breaks) {
    if (end - span.max < shortest) continue;
    span.set(span.max, end);
    if (fitPieces(image, span, 3, tolerance, pieces) == outcome::failed) return {};
  }
  procedural_fit fit = joinOver(pieces, {breaks.front(), breaks.back()});
  fit.missedExtremes = !foundExtremes;
  if (uv.form > 0 && fit.spline.n && fit.spline.form == 0) closeIfNear(fit.spline);
  return fit;
}

}  // namespace krModelDefn
