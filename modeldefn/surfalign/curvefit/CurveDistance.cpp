#include "modeldefn/surfalign/curvefit/CurveDistance.h"

#include "modeldefn/surfalign/rows/CurveEntity.h"

using namespace surfalign;

namespace {

constexpr int kSteps = 100;

struct Farthest {
  double distance = 0;
  double t[2] = {};  // by curve
  Vec point[2];
};

Farthest zs_crvEntity_max_dist(const zs_crvEntity (&curves)[2], int from) {
  const int to = 1 - from;
  FootTracker feet(curves[to]);
  Farthest farthest;
  for (double t : domainOf(curves[from]).divide(kSteps)) {
    const Vec point = evaluate(curves[from], t).point;
    const std::optional<Foot> foot = feet.follow(point);
    const double rounding = NQ_tol_mach10 * (1 + point.length());
    if (!foot || foot->distance <= std::max(farthest.distance, rounding)) continue;
    farthest.distance = foot->distance;
    farthest.t[from] = t;
    farthest.point[from] = point;
    farthest.t[to] = foot->t;
    farthest.point[to] = foot->point;
  }
  return farthest;
}

}  // namespace

double zs_measure_dist_COS_vs_COS(const nq_curve* uv1, const nq_surface* srf1, const nq_curve* uv2,
                                  const nq_surface* srf2, int mode, double* t1, double P1[3],
                                  double* t2, double P2[3]) {
  const zs_crvEntity curves[2] = {entityOf(uv1, srf1), entityOf(uv2, srf2)};
  if (mode < 1 || mode > 3 || !isSound(&curves[0]) || !isSound(&curves[1])) return 0;
  const Farthest first = mode != 2 ? zs_crvEntity_max_dist(curves, 0) : Farthest();
  const Farthest second = mode != 1 ? zs_crvEntity_max_dist(curves, 1) : Farthest();
  const Farthest& farthest = first.distance > second.distance ? first : second;
  if (farthest.distance == 0) return 0;
  if (t1) *t1 = farthest.t[0];
  if (t2) *t2 = farthest.t[1];
  store(farthest.point[0], P1);
  store(farthest.point[1], P2);
  return farthest.distance;
}
