/*
 * Lengthens a surface in u, one row of control points at a time, while the number of points in the
 * rows stays as it was. For a join, each row is taken out as a spline, merged with its row of the
 * extension, refitted and written back; where that gives no usable row, only the last point moves.
 * Rows can also be continued by parameter, after which the end knots follow. Both ways write their
 * rows back through the same copying function.
 */
#include "modeldefn/surfalign/extend/RowJoining.h"

#include "modeldefn/surfalign/curve/CurveAlign.h"
#include "modeldefn/surfalign/curvefit/ReNurb.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {
namespace {

// Row and extension as one curve on the knots of `like`, and spaced as that is; null on failure.
OwnedSpline zs_xtd_row_merge_refit(const nq_spline* row, const nq_spline* extension,
                                   const nq_spline* like) {
  const OwnedSpline joined(nq_bs_copy(row));
  OwnedSpline tail(nq_bs_copy(extension)), result;
  // The tail has to begin exactly where the row ends, so a small gap between them is closed in the
  // copy before the merge.
  store(controlPoints(row).back(), tail->first->crd);
  nq_set_form_bs_value(joined, 0);
  nq_set_form_bs_value(tail, 0);
  double distance, angle;
  if (nq_bs_tmerge(joined, tail.address()) != 0 ||
      zs_bs_reNURB(joined, kMatchReferenceLength, kLikeReference, row->deg, row->n, like, 1,
                   NQ_tol_dist, kTenthOfADegree, result.address(), &distance, &angle) != 0)
    return {};
  return result;
}

// The row with its end at that of the extension, and its last leg grown as its last span has.
OwnedSpline zs_xtd_row_align_end(const nq_spline* row, const nq_spline* extension) {
  const std::vector<Vec> points = controlPoints(row);
  const std::vector<double> breaks = breaksOf(row);
  const Vec spanStart = pointAt(row, breaks[breaks.size() - 2]);
  const double leg = (points.back() - points[points.size() - 2]).length();
  const double span = (points.back() - spanStart).length();
  const double grown = (controlPoints(extension).back() - spanStart).length();

  zs_alignSlider options{.tanArmMode = 1, .kArmMode = 1};
  // With a leg of 2, a last span of 10 and an extension ending 15 from the span's start, the new
  // leg is 2 * 15 / 10 = 3. A span within the tolerance would make the ratio meaningless, so its
  // leg stays.
  options.tanArmLen[0] = span > NQ_tol_dist ? leg * grown / span : leg;
  OwnedSpline aligned(nq_bs_copy(row));
  int sense = kChooseSense;
  const int continuity = std::min(row->deg - 1, 2);  // the points before the last span stay
  zs_crv_align_crv(aligned, 1, extension, domainOf(extension).t1, continuity, kKeepOwnShape, &sense,
                   &options);
  return aligned;
}

}  // namespace

void zs_srf_row_CVs_copy(const nq_spline* row, int first, nq_surface* surface, int depth) {
  const ControlNet net(surface);
  const nq_cnd* node = row->first;
  // Stops at the shorter of row and net. The fourth number is written only if both sides are
  // rational; otherwise a weight in the surface stays.
  for (int i = 0; node && i < net.count(0); ++i, node = node->next)
    if (i >= first) std::copy_n(node->crd, row->rat && surface->ratu ? 4 : 3, net.at(i, depth));
  nq_boxdel(surface);
}

void zs_xtd_join_rows(nq_surface* surface, const nq_surface* extension, bool refitRows) {
  for (int j = 0; j < surface->degv + surface->nsv; ++j) {
    const OwnedSpline row = weightedRow(surface, 0, j), added = weightedRow(extension, 0, j);
    OwnedSpline fit;
    // A row of the extension without length, as at a pole, has no direction to fit to, so it takes
    // the fallback below.
    if (polygonLength(controlPoints(added)) >= NQ_tol_dist)
      fit = zs_xtd_row_merge_refit(row, added,
                                   refitRows ? row.get() : zs_xtd_row_align_end(row, added));
    if (fit && pointCount(fit) == pointCount(row))
      zs_srf_row_CVs_copy(fit, refitRows ? 0 : row->n, surface, j);
    else
      store(controlPoints(added).back(), ControlNet(surface).at(pointCount(row) - 1, j));
  }
}

void continueRows(nq_surface* surface, std::span<const double> starts,
                  std::span<const double> ends) {
  for (int j = 0; j < int(ends.size()); ++j) {
    const OwnedSpline row = weightedRow(surface, 0, j);
    if (!starts.empty()) nq_bs_xtd_left(row, starts[j]);
    nq_bs_xtd_right(row, ends[j]);
    zs_srf_row_CVs_copy(row, 0, surface, j);
  }
  // The end knots are set after the loop, since each row is taken from the surface and would
  // otherwise begin with an interval already lengthened.
  if (!starts.empty()) *surface->first->ku = starts[0];
  *surface->end->ku = ends[0];
}

}  // namespace surfalign
