#include "nq/TestShapes.h"

namespace {

using namespace shapes;

// Nothing, an empty record, an interval without length, points that are no numbers.
enum Odd { kNothing, kEmpty, kNoLength, kNoNumbers };

nq_spline* oddSpline(Odd odd) {
  if (odd == kNothing) return nullptr;
  if (odd == kEmpty) return static_cast<nq_spline*>(nq_create(NQ_K_BS));
  nq_spline* s = spline({3, 3, 1, 1, 0}).release();
  for (nq_cnd* node = s->first; node; node = node->next)
    (odd == kNoLength ? *node->kn : node->crd[1]) = odd == kNoLength ? 1 : std::nan("");
  return s;
}
nq_surface* oddSurface(Odd odd) {
  if (odd == kNothing) return nullptr;
  if (odd == kEmpty) return static_cast<nq_surface*>(nq_create(NQ_K_SRF));
  nq_surface* s = surface({3, 3, 1, 0, 0}, {2, 2, 1, 0, 0}).release();
  for (nq_snd* row = s->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv)
      (odd == kNoLength ? *node->ku : node->crd[1]) = odd == kNoLength ? 1 : std::nan("");
  return s;
}

// Every call comes back, whatever it answers.
TEST(OddInput, FailsWithoutHarm) {
  double P[8], Q[8], t = 0.5, d;
  int err;
  for (Odd odd : {kNothing, kEmpty, kNoLength, kNoNumbers})
    for (double x : {0.5, std::nan(""), 1e300}) {
      Spline s(oddSpline(odd)), other(oddSpline(odd));
      Curve c(nq_crv_bs(oddSpline(odd)));
      Surface f(oddSurface(odd)), g(oddSurface(odd));

      nq_eval1_1(x, s, P, Q);
      nq_bs_add_kn(x, 2, s);
      nq_bs_xtd_right(s, x);
      Spline trimmed(nq_bs_trim(0, x, s)), derived(nq_bs_der(s)), low(nq_copy<nq_spline>(s));
      nq_set_deg_bs(low, 2);
      nq_bs_rem_kn_red(s, 1e-3);
      nq_crvp_fs_bs(s, x, 0, P, &t);
      nq_cls_pt_bs(s, P, &t, &err);
      nq_bs_compat(s, other);
      nq_crv_chv_ln(c, 0, x);
      nq_signed_area_crv(c, 0, 0.01, &d, &err);
      nq_ccxh* h = nq_bld_ccxh_eps(c, c, 1e-3, 0);
      nq_x_crv_crv_eps(h);
      nq_db_ccxh_eps(h);

      nq_eval2_0normal(x, x, f, 1, P, Q);
      nq_srf_add_knu(x, 2, f, 1e-9);
      nq_srf_xtd_u_right(f, x);
      Surface offset(nq_srf_offset(f, x, 1e-3, 0, &err)), strip(nq_srf_edge_dir(f, 1, x));
      Surface ruled(nq_srf_rule(s, other, 0, 1, 1)), patch(nq_srf_4bs(s, s, s, s));
      Curve image(nq_crv_fit_bs_uv(s, f, 1e-3, 0, &err));
      nq_srf_mrg_u(f.address(), g.address());
    }
}

}  // namespace
