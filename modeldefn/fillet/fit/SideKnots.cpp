// Where all contacts lie on an edge of a side, a stretch of that edge, made polynomial, is the
// fillet's own edge. Its knots then shape the whole fit; if both sides offer theirs, those with
// more points lead, and the others have to fit in.

#include "modeldefn/fillet/fit/SideKnots.h"

#include "modeldefn/fillet/fit/FitEstimates.h"
#include "modeldefn/fillet/fit/SectionSpline.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "modeldefn/surfalign/columns/CrossDerivatives.h"
#include "modeldefn/surfalign/driver/SurfaceAlign.h"
#include "nq/nq_curve.h"

using namespace msf;
using krNQ::OwnedSpline;

namespace {

constexpr int kMostAlignedPoints = 99;

// Equal weights cancel out, so the curve stays the same without them. Polynomial curves pass at
// once.
bool hasEqualWeights(const nq_spline* curve) {
  for (const nq_cnd* node = curve->first; node && curve->rat; node = node->next)
    if (differs(node->crd[3], curve->first->crd[3])) return false;
  return true;
}

// n also counts the empty spans between repeated knots: a cubic with 0.5 as a double inner knot
// has n = 3 but two real spans.
bool hasSimpleKnots(const nq_spline* curve) { return curve->n == nq_n_sp_in_bs(curve); }

// The part from a to b of an iso-line, which it eats, over `range`.
OwnedSpline stretchOf(nq_spline* isoLine, double a, double b, Interval range) {
  const OwnedSpline whole(isoLine);
  OwnedSpline part(nq_bs_trim(std::min(a, b), std::max(a, b), whole));
  if (!part || !hasEqualWeights(part)) return {};
  nq_bs_mek(part, 0);
  // The trim took ascending parameters, so a rail that runs backwards gets its direction back
  // here.
  if (b < a) nq_bs_rev_dir(part);
  return nq_bs_chv_ln(part, range.t0, range.t1) == 0 ? std::move(part) : OwnedSpline();
}

void zs_msf_fit_side_crv_to_bs(const nq_spline* curve, nq_spline* S, int offset) {
  nq_cnd* node = S->first;
  for (const nq_cnd* own = curve->first; own && node; own = own->next, node = node->next)
    nq_V_copy(own->crd, node->crd + offset, 3);
  nq_boxdel(S);
}

// Raising the degree repeats inner knots, so with kSideKnots a curve of lower degree passes only
// as a single span: for degree 5 a cubic with one span does, one with three does not. Otherwise
// the curve keeps its own degree.
bool zs_msf_fit_q_side_crv_ok(const nq_spline* curve, int degree, int knot_mode, int span_limit) {
  if (knot_mode == kSideKnots && curve->deg != degree) return curve->deg < degree && curve->n < 2;
  return curve->n <= span_limit && hasSimpleKnots(curve);
}

// Gives `other` the degree and knots of the master, if these include its own.
bool zs_msf_fit_make_compat(const nq_spline* master, OwnedSpline& other) {
  // Both curves get the union of their knots, so the copy grows if the other has one of its own. A
  // master with 0.3 and 0.6 takes in a curve with 0.6, but 0.5 would turn its 3 spans into 4.
  const OwnedSpline copy(nq_bs_copy(master));
  return nq_bs_compat_eps(copy, other, NQ_tol_knot, NQ_tol_knot) == 0 && copy->deg == master->deg &&
         copy->n == master->n;
}

bool mayAlign(const zs_msf_header* header, int side) {
  const zs_msf_freeRail* rail = header->freeRail;
  if (header->rail_mode != kFreeRails || header->fillet_kind != kPlain || !rail || !rail->ff_opt[0])
    return false;
  if (rail->has_ext_opt &&
      (rail->src_kind != kFromFreeform || rail->ext_opt[0] == 2 || rail->ext_opt[2] == 2))
    return false;
  const zs_msf_multiSrf* surfaces = header->multiSrf[side];
  return surfaces && surfaces->count == 1 && nq_id_object(surfaces->first->srf) == NQ_K_SRF;
}

}  // namespace

nq_spline* zs_msf_fit_side_edge_crv(const zs_msf_header* header, int side, int first, int last,
                                    int* edge, double* p_first, double* p_last) {
  *edge = -1;
  const auto run = sectionsOf(header, first, last);
  const nq_surface* srf = run.empty() ? nullptr : surfaceOf(run[0]->srf(side));
  if (!srf) return nullptr;
  const auto [u, v] = surfaceDomainOf(srf);
  // Edges are numbered round the domain, even ones with v fixed, odd ones with u fixed. Number 1
  // is u = u.t1: along = 1 reads v, fixed = 0 reads u.
  const double levels[] = {v.t0, u.t1, v.t1, u.t0};
  for (int number = 0; number < 4; ++number) {
    const int along = number % 2, fixed = 1 - along;
    const auto onEdge = [&](const zs_msf_xsection* x) {
      return x->srf(side) == run[0]->srf(side) &&
             std::abs(x->uv(side)[fixed] - levels[number]) < NQ_tol_knot;
    };
    if (!std::ranges::all_of(run, onEdge)) continue;
    *p_first = run.front()->uv(side)[along];
    *p_last = run.back()->uv(side)[along];
    OwnedSpline curve = stretchOf(nq_bs_srf_u_v(fixed, levels[number], srf, nullptr), *p_first,
                                  *p_last, {run.front()->u, run.back()->u});
    // A polyline may have corners at its inner knots, so it is refused and no other edge is tried;
    // a single straight span is raised instead.
    if (!curve || (curve->deg == 1 && curve->n > 1)) return nullptr;
    if (curve->deg == 1) nq_bs_Bez_up_deg(curve);
    // The caller gets the number only for a stretch that covers the edge up to the tolerance, or
    // for free-form free rails without ext_opt.
    const bool whole = std::abs(*p_last - *p_first) > (along ? v : u).length() - 2 * NQ_tol_knot;
    if (whole || (zs_msf_q_ff_freeRail(header) && !header->freeRail->has_ext_opt)) *edge = number;
    return curve.release();
  }
  return nullptr;
}

// Each side offers its edge, the one with more points sets the knots, and the other is made to fit
// or dropped, which leaves its side to the ordinary fit.
SideMatch msf::matchSideKnots(const zs_msf_header* header, int first, int last, int nd, int degree,
                              int knot_mode, int span_limit) {
  if (knot_mode == kOwnKnots || !zs_msf_q_ff_or_profile(header)) return {};
  OwnedSpline curves[2];
  SideEdge edges[2];
  for (int side : {0, 1}) {
    if (header->freeRail->crv_opt(side) <= 1) continue;
    SideEdge& e = edges[side];
    OwnedSpline curve(
        zs_msf_fit_side_edge_crv(header, side, first, last, &e.edge, &e.p_first, &e.p_last));
    if (curve && zs_msf_fit_q_side_crv_ok(curve, degree, knot_mode, span_limit))
      curves[side] = std::move(curve);
  }
  const auto points = [&](int side) {
    return curves[side] ? curves[side]->n + curves[side]->deg : 0;
  };
  // On a tie side 0 leads. It is also picked when neither side has a curve, which the next line
  // catches.
  const int master = points(1) > points(0);
  if (!curves[master]) return {};
  if (curves[!master] && !zs_msf_fit_make_compat(curves[master], curves[!master]))
    curves[!master].reset();

  SideMatch match{OwnedSpline(nq_bld_bskn(curves[master], nd, NQ_tol_knot)), {}};
  for (int side : {0, 1}) {
    if (!curves[side]) continue;
    zs_msf_fit_side_crv_to_bs(curves[side], match.spline, side ? nd - 3 : 0);
    match.sides[side] = edges[side];
  }
  // Raised only after the edges are in, so that they are raised with the rest and keep their
  // shape.
  if (knot_mode == kSideKnots) raiseDegree(match.spline, degree);
  // A curve let through for its lower degree has not met the span limit before.
  if (!hasSimpleKnots(match.spline) || match.spline->n > span_limit) return {};
  return match;
}

nq_spline* zs_msf_fit_iso_init(const zs_msf_header* header, int first, int last, int span_limit,
                               int degree, FitSections& sections, double iso_v,
                               const nq_surface* iso_srf) {
  const auto run = sectionsOf(header, first, last);
  if (int(run.size()) != last - first + 1 || sections.nd != 6) return nullptr;
  const Interval along{run.front()->uv0[0], run.back()->uv0[0]};
  const Interval range{sections.u[first], sections.u[last]};
  OwnedSpline line = stretchOf(nq_bs_srf_v(iso_v, iso_srf, nullptr), along.t0, along.t1, range);
  if (!line || line->n > span_limit) return nullptr;
  // The line was mapped linearly onto the range, so the contacts need the same map to stay beside
  // their points on it. With the line from 0.2 to 0.6 and u from 0 to 10, a contact at 0.3 gets u
  // = 2.5.
  std::vector<double> u;
  for (const zs_msf_xsection* x : run)
    u.push_back(range.at((x->uv0[0] - along.t0) / along.length()));
  if (!std::ranges::is_sorted(u)) return nullptr;  // the rail turns back, or crosses a seam
  // Written only now, so that a rejected rail leaves the sections' parameters as they were.
  std::ranges::copy(u, sections.u.begin() + first);
  raiseDegree(line, degree);
  nq_spline* S = nq_bld_bskn(line, sections.nd, NQ_tol_knot);
  zs_msf_fit_side_crv_to_bs(line, S, 0);
  return S;
}

// Works on a surface built from S and copies the points back only after the last check, so that a
// failure leaves S untouched.
int zs_msf_fit_align_side(const zs_msf_header* header, int side, int edge, double p_first,
                          double p_last, nq_spline* S) {
  if (!mayAlign(header, side) || S->n + S->deg > kMostAlignedPoints) return -1;
  // In the numbering of zs_msf_fit_side_edge_crv, side 0 is edge 0 at v = 0 and side 1 is edge 2
  // at v = 1.
  const int type = header->xsectType, ownEdge = 2 * side;
  const bool g3 = zs_msf_q_G3_freeform_xsectType_side(side, type);
  const bool g2 = g3 || zs_msf_q_G2_freeform_xsectType_side(side, type);
  if (!g2 && !zs_msf_q_G1_freeform_xsectType_side(side, type)) return -1;
  const krNQ::OwnedSurface fillet(zs_msf_fit_bs_to_srf(header, S));
  const auto align = [&](int continuity) {
    double gap, angle;
    return zs_srf_align_srf_master_CV(header->multiSrf[side]->first->srf, fillet, ownEdge,
                                      continuity, header->dist_tol, header->angle_tol, edge,
                                      p_first, p_last, &gap, &angle) == 0;
  };
  if (!fillet || !align(g2 ? 2 : 1)) return -1;
  if (g3) {
    if (!zs_srf_check_D3_CVs_forward(fillet, ownEdge)) zs_srf_set_D3_to_zero(fillet, ownEdge);
    if (!align(3)) return -1;
  }
  // The net must still match S point for point: n = 3, deg = 3 and dim = 12 need 6 by 4 points.
  if (fillet->nsu != S->n || fillet->degu != S->deg || fillet->nsv + fillet->degv != S->dim / 3)
    return -1;
  nq_cnd* vector = S->first;
  for (const nq_snd* column = fillet->first; column; column = column->nu, vector = vector->next) {
    double* point = vector->crd;
    for (const nq_snd* node = column; node; node = node->nv, point += 3)
      nq_V_copy(node->crd, point, 3);
  }
  nq_boxdel(S);
  return 0;
}
