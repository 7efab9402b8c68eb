/*
 * Tells whether a stretch of the master runs against the slave's edge, and how far corresponding
 * control point rows of two surfaces lie apart. Both direction checks end in runsAgainst, which
 * compares one tangent from the middle of each side. A numbered master edge is first taken out as
 * a curve, while a curve in the parameter plane gets its tangent through the master surface.
 */
#include "modeldefn/surfalign/driver/IntervalChecks.h"

#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/EdgeDeviation.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"

using namespace surfalign;

namespace {

// `tangent` is the master's as its parameter rises.
bool runsAgainst(const nq_surface* slave, int edgeNo, const Vec& tangent, double t0, double t1) {
  const OwnedSpline edge(zs_get_CV_row_from_srf(slave, edgeNo, 0));
  if (!edge) return false;
  const Vec own = evaluate(edge.get(), domainOf(edge.get()).at(0.5)).derivative;
  // For a stretch from 1 to 0 the master's tangent is turned round first. Tangents at exact right
  // angles give 0, which counts as not running against.
  return own * (t0 > t1 ? -tangent : tangent) < 0;
}

}  // namespace

int zs_align_verify_master_crv_params(const nq_surface* slave, int edgeNo, const nq_ob* master,
                                      double t0, double t1) {
  return master && runsAgainst(slave, edgeNo, evaluate(master, (t0 + t1) / 2).derivative, t0, t1);
}

int zs_align_verify_master_edge_params(const nq_surface* slave, int edgeNo,
                                       const nq_surface* master, int masterEdgeNo,
                                       const nq_ob* uvCrv, double t0, double t1) {
  if (masterEdgeNo != -1)
    return zs_align_verify_master_crv_params(
        slave, edgeNo, OwnedSpline(zs_get_CV_row_from_srf(master, masterEdgeNo, 0)), t0, t1);
  if (!master || !uvCrv) return 0;
  const CurvePoint path = evaluate(uvCrv, (t0 + t1) / 2);
  return runsAgainst(slave, edgeNo, MasterPoint(master, path.point).tangentFor(path.derivative), t0,
                     t1);
}

int zs_srf_compare_common_CV_rows(const nq_surface* a, const nq_surface* b, int edgeNo, int depth,
                                  double* maxDist) {
  *maxDist = 0;
  const OwnedSpline first(zs_get_CV_row_from_srf(a, edgeNo, depth));
  const OwnedSpline second(zs_get_CV_row_from_srf(b, edgeNo, depth));
  // Control points correspond one to one only when degree, weights and knots agree, so all this is
  // tested before any distance is taken.
  if (!first || !second || first->deg != second->deg || first->rat != second->rat ||
      first->dim != second->dim || !nq_q_bs_mek(first) || !nq_q_bs_mek(second) ||
      !(directionOf(edgeNo) == 0 ? zs_srf_u_knots_equal : zs_srf_v_knots_equal)(a, b))
    return -1;
  *maxDist = zs_srf_measure_CV_movment(a, b, edgeNo, depth);
  return 0;
}
