#include "modeldefn/surfalign/engine/SlaveRefit.h"

#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "modeldefn/surfalign/rows/ControlPointRows.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign {
namespace {

// The slave with the parameter of the master's edge.
struct Reparametrised {
  const nq_surface* slave;
  const nq_spline *ownEdge, *masterEdge;
  ArcLengthMap ownLengths{ownEdge}, masterLengths{masterEdge};
};

int zs_align_refit_eval(void* data, double u, double v, double* P, double* Pu, double* Pv,
                        double* Puv) {
  const auto& box = *static_cast<const Reparametrised*>(data);
  const double t = box.ownLengths.parameterAt(box.masterLengths.fractionAt(u));
  const SurfacePoint at = evaluate(box.slave, t, v, Puv ? 2 : 1);
  store(at.point, P);
  store(at.v, Pv);
  if (!Pu && !Puv) return 0;
  const double ownSpeed = evaluate(box.ownEdge, t).derivative.length() / box.ownLengths.length();
  const double masterSpeed =
      evaluate(box.masterEdge, u).derivative.length() / box.masterLengths.length();
  const double rate = ownSpeed > NQ_tol_mach10 ? masterSpeed / ownSpeed : 1;
  store(rate * at.u, Pu);
  store(rate * at.uv, Puv);
  return 0;
}

}  // namespace

bool zs_align_refit_to_master_edge(nq_surface* slave, const nq_surface* master, int masterEdge,
                                   const Interval& stretch, double tolerance) {
  const OwnedSurface strip(
      zs_srf_edge_interval_to_edge_0(master, slave, masterEdge, stretch.t0, stretch.t1));
  if (!strip) return false;
  clampKnots(strip);
  const OwnedSpline ownEdge = weightedRow(slave, 0, 0), edge = weightedRow(strip, 0, 0);
  const OwnedSurface layout(nq_bld_srf_uv_bs(3, edge, weightedRow(slave, 3, 0)));
  const OwnedSurface like(zs_srf_drop_rational(layout));
  if (!like) return false;

  Reparametrised box{slave, ownEdge, edge};
  OwnedSurface rebuilt;
  double deviations[5];
  if (!zs_fit_black_box_srf(&box, zs_align_refit_eval, like, like->degu, like->degv, like->nsu,
                            like->nsv, -1, kFitInterior, 1, tolerance, kTenthOfADegree, nullptr,
                            deviations, nullptr, rebuilt.address()) ||
      !(std::ranges::max(deviations) <= tolerance))
    return false;
  nq_srf_transfer(rebuilt, slave);
  return true;
}

}  // namespace surfalign
