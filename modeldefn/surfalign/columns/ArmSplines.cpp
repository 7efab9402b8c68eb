/*
 * Measures how far a row of control points stands off from a surface's edge, column by column, and
 * edits the resulting spline of lengths. The update measures afresh and copies selected values;
 * the shear corrects the two ends.
 */
#include "modeldefn/surfalign/columns/ArmSplines.h"

#include "modeldefn/surfalign/Values.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"

using namespace surfalign;

namespace {

OwnedSpline zs_srf_CV_row_difference(const nq_surface* srf, int edgeNo, int depth) {
  OwnedSpline row(zs_get_CV_row_from_srf(srf, edgeNo, depth));
  zs_bs_add_or_sub_bs(row, OwnedSpline(zs_get_CV_row_from_srf(srf, edgeNo, 0)), -1);
  return row;
}

}  // namespace

nq_spline* zs_align_get_bs_of_srf_CV_armLens(const nq_surface* reference,
                                             const nq_surface* measured, int edgeNo, int depth) {
  const OwnedSpline tangents = zs_srf_CV_row_difference(reference, edgeNo, 1);
  const OwnedSpline arms = zs_srf_CV_row_difference(measured, edgeNo, depth);
  // The loop below walks both rows in step and tests only the arms for their end, so the counts
  // must agree.
  if (!tangents || !arms || pointCount(tangents) != pointCount(arms)) return nullptr;
  nq_spline* lengths = nq_bld_bskn(arms, 1, NQ_tol_knot);
  nq_cnd* value = lengths->first;
  for (const nq_cnd *arm = arms->first, *tangent = tangents->first; arm;
       arm = arm->next, tangent = tangent->next, value = value->next)
    value->crd[0] = Vec(arm->crd) * unit(Vec(tangent->crd));
  return lengths;
}

void zs_align_update_bs_of_srf_CV_armLens(const nq_surface* reference, const nq_surface* measured,
                                          int edgeNo, int depth, nq_spline* armLens,
                                          const int* flags) {
  const OwnedSpline fresh(zs_align_get_bs_of_srf_CV_armLens(reference, measured, edgeNo, depth));
  if (!fresh || !armLens || !flags || pointCount(fresh) != pointCount(armLens)) return;
  const nq_cnd* from = fresh->first;
  for (nq_cnd* to = armLens->first; to; to = to->next, from = from->next)
    if (*flags++ == 1) to->crd[0] = from->crd[0];
  nq_boxdel(armLens);
}

void zs_align_shear_bs_of_srf_CV_armLens(nq_spline* armLens, double startLen, double endLen) {
  // The sum is not finite if either length is not, so one test covers both.
  if (!isSound(armLens) || !std::isfinite(startLen + endLen)) return;
  const Interval domain = domainOf(armLens);
  const double atStart = startLen - pointAt(armLens, domain.t0).x;
  const double atEnd = endLen - pointAt(armLens, domain.t1).x;
  // Ends of 2 and 5 that should be 3 and 4 need +1 and -1; the coefficients 1 and -2 add nothing
  // halfway along.
  addPolynomial(armLens, {{atStart, 0, 0}, {atEnd - atStart, 0, 0}});
}
