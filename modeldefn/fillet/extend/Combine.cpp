/*
 * Joins surfaces that follow each other in u by swapping control points between two matching nets,
 * without any fitting. The work is done at the upper end of the body; for the lower end, copies
 * are reversed, combined and turned back. A single surface with repeated knots is treated the same
 * way, after being split at such a knot into body and piece. The inputs are left as they are, and
 * null means that no combination was made.
 */
#include "modeldefn/fillet/extend/Combine.h"

#include "krNQ/Owned.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_surface.h"
#include "nq/nq_vector.h"

// Both surfaces are continued over the whole range and given the same knots, with as many new ones
// just behind the joint as the degree. The control points that act only behind the joint are then
// taken from the piece.

using namespace msf;
using krNQ::OwnedSurface;

namespace {

constexpr double kLeastBlend = 0.02;  // of the whole range

// How far from the joint the body goes on before its derivative has changed by a hundredth.
double straightRun(const nq_surface* body, double joint, double most) {
  // Three places across stand for the whole width. With |Su| = 2 and |Suu| = 0.1 the run is 0.01 *
  // 2 / 0.1 = 0.2; a place where either is negligible sets no limit.
  for (double across : {0.0, 0.5, 1.0}) {
    const double uv[] = {joint, surfaceDomainOf(body).v.at(across)};
    const auto S = evalSurface(body, uv, 2);
    if (S && S->Su.length() > NQ_tol_dist && S->Suu.length() >= NQ_tol_dist)
      most = std::min(most, 0.01 * S->Su.length() / S->Suu.length());
  }
  return most;
}

bool endTogether(const nq_surface* a, const nq_surface* b, double tol) {
  const nq_snd *p = lastColumn(a), *q = lastColumn(b);
  // Control points are compared in pairs, so ends with different numbers of points fail even where
  // the edges coincide.
  for (; p && q; p = p->nv, q = q->nv)
    if (!(nq_v_dist(p->crd, q->crd, 3) < tol)) return false;
  return !p && !q;
}

void takeColumnsBehind(double u, const nq_surface* from, nq_surface* to) {
  const nq_snd* source = from->first;
  for (nq_snd* column = to->first; column; column = column->nu, source = source->nu) {
    // The last knots up to u, as many as the degree, lie at or behind the joint. A column beyond
    // them therefore has no influence before the joint, and replacing it leaves the body's shape
    // there alone.
    if (*column->ku <= u + NQ_tol_knot) continue;
    const nq_snd* point = source;
    for (nq_snd* node = column; node; node = node->nv, point = point->nv)
      nq_V_copy(point->crd, node->crd, 3);
  }
  nq_boxdel(to);
}

// Only three coordinates pass from one net to the other, so a weight would be left behind.
bool canBeCombined(const nq_surface* srf) { return srf && srf->dim == 3 && !srf->ratu; }

}  // namespace

nq_surface* zs_msf_combine_fillets_umax(int testOnly, const nq_surface* A, const nq_surface* B,
                                        double tol) {
  if (!canBeCombined(A) || !canBeCombined(B)) return nullptr;
  const double start = surfaceDomainOf(A).u.t0;
  const Interval piece{surfaceDomainOf(A).u.t1, surfaceDomainOf(B).u.t1};
  OwnedSurface E(nq_srf_copy(A));
  if (!(piece.length() > NQ_tol_knot) || nq_srf_xtd_u_right(E, piece.t1) != 0) return nullptr;
  const double run = straightRun(E, piece.t0, piece.length());
  // The derivative hardly changes over the whole piece, and the piece is a single span, so
  // agreement at its far end is enough to let the continued body stand for it.
  if (run > piece.length() - NQ_tol_knot && B->nsu == 1 && endTogether(E, B, 0.1 * tol))
    return E.release();
  if (testOnly) return nullptr;

  OwnedSurface F(nq_srf_copy(B));
  if (nq_srf_xtd_u_left(F, start) != 0 || nq_srf_compat(E.address(), F.address(), nullptr) != 0)
    return nullptr;
  const std::vector<double> knots = distinctKnotsInU(E);
  const double nextKnot = *std::ranges::upper_bound(knots, piece.t0 + NQ_tol_knot / 2);
  // The blend stays within the first span behind the joint. For a range from 0 to 10 and a run of
  // 0.05 it is 0.02 * 10 = 0.2 wide, or less if the next knot is nearer.
  const double width =
      std::min(std::max(run, kLeastBlend * (piece.t1 - start)), nextKnot - piece.t0);
  double knot = piece.t0;
  // Degree 3, a joint at 8 and a width of 0.3 give knots at 8, 8.1 and 8.2; columns beyond 8.2
  // then come from the piece.
  for (int i = 0; i < E->degu; ++i) {
    knot = piece.t0 + width * i / E->degu;
    for (nq_surface* srf : {E.get(), F.get()}) nq_srf_add_knu(knot, 1, srf, NQ_tol_knot);
  }
  // The nets are walked in step below, so they must match column for column.
  if (E->nsu != F->nsu) return nullptr;
  takeColumnsBehind(knot, F, E);
  return E.release();
}

nq_surface* msf::combineAtEnd(int end, bool testOnly, const nq_surface* body,
                              const nq_surface* piece, double tol) {
  if (end) return zs_msf_combine_fillets_umax(testOnly, body, piece, tol);
  const OwnedSurface A(nq_srf_copy(body)), B(nq_srf_copy(piece));
  nq_srf_rev_dir_u(A);
  nq_srf_rev_dir_u(B);
  nq_surface* combined = zs_msf_combine_fillets_umax(testOnly, A, B, tol);
  nq_srf_rev_dir_u(combined);
  return combined;
}

nq_surface* zs_msf_combine_fillets_at_u(int mode, const nq_surface* A, const nq_surface* B,
                                        double tol) {
  return mode == 1   ? combineAtEnd(1, false, A, B, tol)
         : mode == 2 ? combineAtEnd(0, false, B, A, tol)
                     : nullptr;
}

int zs_msf_find_mult_knot_u(const nq_surface* S, int end, double uLimit, double* u) {
  *u = -1;
  int found = 0;
  for (const nq_snd* node = S->first->nu; node->ku != S->end->ku; node = node->nu) {
    const double beyond = end ? *node->ku - uLimit : uLimit - *node->ku;
    // Columns at a repeated knot share one knot pointer, which is why pointers and not values are
    // compared.
    if (node->ku != node->nu->ku || beyond < -NQ_tol_knot) continue;
    *u = *node->ku;
    found = 1;
    // Knots rise along the list: the first hit is nearest to the start, while for the end the
    // search runs on to the last one.
    if (!end) break;
  }
  return found;
}

nq_surface* zs_msf_xtd_combine_joints(const nq_surface* S, double tol, double u0, double u1,
                                      int maxSpans, int* tooMany) {
  constexpr int kJoints = 2;  // an extension is made in as many steps
  *tooMany = 0;
  OwnedSurface whole(nq_srf_copy(S));
  for (int end : {0, 1}) {
    const double limit = end ? u1 : u0;
    // S does not reach beyond the limit at this end, so nothing there needs smoothing.
    if (std::abs(surfaceDomainOf(S).u.at(end) - surfaceDomainOf(S).u.clamp(limit)) <= NQ_tol_knot)
      continue;
    double joint;
    // A smoothed joint is no longer a repeated knot, so the second round finds the next one
    // inwards.
    for (int i = 0; i < kJoints && zs_msf_find_mult_knot_u(whole, end, limit, &joint); ++i) {
      OwnedSurface upper;
      nq_srf_div(joint, 1, whole.address(), upper.address());
      // After the split `whole` is the lower part. It is the body at the upper end, but the piece
      // at the lower end.
      whole.reset(zs_msf_combine_fillets_at_u(end ? 1 : 2, whole, upper, tol));
      if (!whole) return nullptr;
    }
  }
  *tooMany = whole->nsu > maxSpans;
  return whole.release();
}
