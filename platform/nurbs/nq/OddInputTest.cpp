#include <array>

#include "nq/TestShapes.h"
#include "nq/nq_intersect.h"

namespace {

using namespace shapes;

// Nothing, an empty record, an interval without length, points that are no numbers, points in a
// line, a point where there are no digits left for the others.
enum Odd { kNothing, kEmpty, kNoLength, kNoNumbers, kLine, kFarPoint };
constexpr Odd kOdds[] = {kNothing, kEmpty, kNoLength, kNoNumbers, kLine, kFarPoint};

// Of the point i in a row.
void spoil(Odd odd, double* crd, int i) {
  if (odd == kNoNumbers) crd[1] = std::nan("");
  if (odd == kLine) crd[0] = i, crd[1] = crd[2] = 0;
  if (odd == kFarPoint && i == 2) crd[1] = 1e99;
}

nq_spline* oddSpline(Odd odd) {
  if (odd == kNothing) return nullptr;
  if (odd == kEmpty) return static_cast<nq_spline*>(nq_create(NQ_K_BS));
  nq_spline* s = spline({3, 3, 1, 1, 0}).release();
  int i = 0;
  for (nq_cnd* node = s->first; node; node = node->next, ++i)
    odd == kNoLength ? void(*node->kn = 1) : spoil(odd, node->crd, i);
  return s;
}
nq_surface* oddSurface(Odd odd) {
  if (odd == kNothing) return nullptr;
  if (odd == kEmpty) return static_cast<nq_surface*>(nq_create(NQ_K_SRF));
  nq_surface* s = surface({3, 3, 1, 1, 0}, {2, 2, 1, 1, 0}).release();
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu, ++i)
    for (nq_snd* node = row; node; node = node->nv)
      odd == kNoLength ? void(*node->ku = 1) : spoil(odd, node->crd, i);
  return s;
}

// Every call comes back, whatever it answers.
TEST(OddInput, FailsWithoutHarm) {
  double P[8], Q[8], t = 0.5, d;
  int err;
  for (Odd odd : kOdds)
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

// Searches and intersections end, too, with each odd object against itself and a sound one.
TEST(OddInput, SearchesEnd) {
  const double O[3] = {};
  Surface sound(nq_srf_sph(O, 5, nullptr));
  Spline line(nq_bs_line_t2pt(0, 1, std::array{-9.0, -9.0, -9.0}.data(),
                              std::array{9.0, 9.0, 9.0}.data(), 3));
  for (Odd odd : kOdds)
    for (double x : {0.5, std::nan(""), 1e300}) {
      Spline s(oddSpline(odd));
      Surface f(oddSurface(odd));
      const double P[3] = {x, 1, 2}, D[3] = {1, x, 0};
      double uv[2] = {x, x}, t = x;
      for (const nq_surface* g : {+f, +sound}) {
        rma_clspt_srf(g, P, 0, uv);
        uv[0] = uv[1] = x;
        rma_clspt_srf(g, P, 20, uv);
        nq_csx* hits = nullptr;
        nq_x_ray_srf_eps(P, D, g, 1, x, nullptr, nullptr, &hits);
        nq_db_csxdl_eps(&hits);
        for (nq_spline* c : {+s, +line}) {
          nq_csxh h{{NQ_K_CSXH}, c, const_cast<nq_surface*>(g), x, 0, nullptr};
          nq_x_crv_srf_eps(&h);
          nq_db_csxdl_eps(&h.first);
          nq_spline* back = nullptr;
          rma_pullback(g, c, 0, nullptr, nullptr, 1, nullptr, nullptr, x, 6, &back);
          nq_delete(&back);
        }
        nq_osrf* offset = nq_srf_prc_off(g, x);
        nq_Hsegs segments[] = {{f, const_cast<nq_surface*>(g), 0, x, 0, nullptr},
                               {sound, offset, 0, 1e-3, 0, nullptr}};
        for (nq_Hsegs& h : segments) {
          nq_xss_3cvs(&h);
          nq_db_Hsegs_contents(&h);
        }
        nq_delete(&offset);
      }
      rma_clspt_crv(s, P, 0, &t);
    }
}

}  // namespace
