/*
 * Reads a spline of stacked 3D points as a surface: u runs along the spline, and the points found
 * at u are the Bezier polygon across it, over v. Point, partials, normal and rail curvature come
 * from one evaluation, first along u and then across. Building a real surface works on the control
 * points instead, by handing point k of each vector to row k of a new net.
 */
#include "modeldefn/fillet/fit/SectionSpline.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

using nqv::store;
using nqv::SurfacePoint;

namespace {

// The upper bound is the size of the arrays in evaluate.
bool holdsSections(const nq_spline* bs) {
  return bs && bs->dim % 3 == 0 && bs->dim >= 3 && bs->dim <= 3 * msf::kMostSectionPoints;
}

std::optional<SurfacePoint> evaluate(const nq_spline* bs, double u, double v, int order) {
  double X[3][3 * msf::kMostSectionPoints];
  double* const derivatives[] = {X[1], X[2]};
  if (!holdsSections(bs) || order < 0 || order > 2 ||
      nq_eval1_n(u, bs, 1, order, X[0], derivatives) != 0)
    return std::nullopt;
  const auto partial = [&](int byU, int byV) {
    // A u-derivative of the polygon is a polygon too, so its v-derivative is the mixed partial.
    // Rows of X above the order are never filled, hence the guard.
    return byU + byV <= order ? msf::bezierAt(bs->dim / 3 - 1, X[byU], v, byV) : nqv::Vector();
  };
  return SurfacePoint{partial(0, 0), partial(1, 0), partial(0, 1),
                      partial(2, 0), partial(1, 1), partial(0, 2)};
}

bool isClosedTube(const zs_msf_header* header) {
  const zs_msf_tube_data* tube = header->tube_data;
  return header->fillet_kind == msf::kTube && tube &&
         std::abs(tube->end_angle - tube->start_angle - 360) < NQ_tol_dist;
}

}  // namespace

int zs_msf_eval_bs_zs_srf(const nq_spline* bs, double u, double v, int order, double* S, double* Su,
                          double* Sv, double* Suu, double* Suv, double* Svv, double* N) {
  const auto at = evaluate(bs, u, v, order);
  if (!at) return -1;
  store(at->P, S);
  if (order == 0) return 0;
  store(at->Su, Su);
  store(at->Sv, Sv);
  store(nqv::unit(cross(nqv::unit(at->Su), nqv::unit(at->Sv))), N);
  if (order == 1) return 0;
  store(at->Suu, Suu);
  store(at->Suv, Suv);
  store(at->Svv, Svv);
  return 0;
}

int zs_msf_bs_zs_srf_kN_ortho_rail(const nq_spline* bs, double u, int side, const double* reference,
                                   double* kN) {
  // The side doubles as v: 0 for side 0, 1 for the other.
  const auto at = evaluate(bs, u, side != 0, 2);
  if (!at) return -1;
  const auto k =
      at->normalCurvature(nqv::across(at->Sv, nqv::unit(at->Su)), nqv::Vector(reference));
  if (k) *kN = *k;
  return k ? 0 : -1;
}

int zs_msf_fit_copy_srf_row(nq_snd* row, const nq_spline* bs, int k) {
  const nq_cnd* node = bs->first;
  for (; row && node && row->crd; row = row->nu, node = node->next)
    nq_V_copy(node->crd + 3 * k, row->crd, 3);
  return row || node;
}

nq_surface* zs_msf_fit_bs_to_srf(const zs_msf_header* header, const nq_spline* bs) {
  if (!holdsSections(bs)) return nullptr;
  const int points = bs->dim / 3;
  const nq_spline* across = msf::sectionTemplate(header);
  const krNQ::OwnedSpline bezier(across ? nullptr : nq_Bez_get(points - 1, 0, 0, 3));
  if (!across) across = bezier;
  // n + deg counts the control points: 2 spans of degree 3 give 5, so dim must be 15.
  if (!across || across->n + across->deg != points) return nullptr;
  krNQ::OwnedSurface srf(nq_bld_srf_uv_bs(3, bs, across));
  if (!srf) return nullptr;
  int k = 0;
  // The last row of a full turn repeats point 0, so that the tube closes without a gap.
  for (nq_snd* row = srf->first; row; row = row->nv, ++k)
    if (zs_msf_fit_copy_srf_row(row, bs, !row->nv && isClosedTube(header) ? 0 : k)) return nullptr;
  nq_set_poleuv(srf);
  nq_set_formuv(srf);
  nq_boxdel(srf);
  nq_box(srf);
  return srf.release();
}

// Each raise repeats the inner knots once more. If one fails, the spline ends up null.
void msf::raiseDegree(krNQ::OwnedSpline& spline, int degree) {
  while (spline && spline->deg < degree) spline.reset(nq_bs_deg_up(spline));
}
