#include "modeldefn/curvenet/surfacing/EdgeStrip.h"

#include <array>

#include "modeldefn/surfalign/rows/ControlPointRows.h"

namespace krModeling::surfacing {

using namespace nqv;

OwnedSurface ExtractEdgeStrip(const nq_surface* surface, int side) {
  OwnedSpline rows[2];
  for (int depth : {0, 1}) {
    rows[depth].reset(zs_get_CV_row_from_srf(surface, side, depth));
    if (!rows[depth]) return {};
    if (rows[depth]->deg < 3) nq_set_deg_bs(rows[depth], 3);
  }
  return OwnedSurface(nq_srf_rule(rows[0], rows[1], 0, 1, 1));
}

void AlignStripToNormal(nq_surface* strip, double t, const Vec& normal) {
  constexpr double kLeastSpan = 0.001;  // nearer to a corner there is no room to bend
  const SurfacePoint at = evaluate(strip, t, 0, 1);
  const Vec wanted = unit(across(normal, unit(at.Su)));

  // A bump that is level at t and at both ends.
  OwnedSpline bump = uniformSpline(3, 1);
  if (nq_bs_add_knot(t, 2, bump, kLeastSpan) != 2) return;
  const Vec height = -(at.Sv * wanted) * wanted;
  setControlPoints(bump, std::array{Vec(), Vec(), height, height, Vec(), Vec()});

  const OwnedSpline row(zs_get_CV_row_from_srf(strip, 0, 1));
  addCorrection(row, std::move(bump), t);
  zs_set_srf_CV_row_from_bs(strip, row, 0, 1);
}

void StoreEdgeStrip(nq_surface* surface, const nq_surface* strip, int side) {
  for (int depth : {0, 1})
    zs_set_srf_CV_row_from_bs(surface, OwnedSpline(zs_get_CV_row_from_srf(strip, 0, depth)), side,
                              depth);
}

}  // namespace krModeling::surfacing
