#include <algorithm>
#include <cmath>

#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SurfacePartials.h"

namespace {

using nqi::Scratch;

// Walks the nodes behind a corner.
struct NodePoints {
  const nq_snd *row, *node;
  nqi::Steps steps;

  const double* point() const { return node->crd; }
  void next() { node = nqi::next<nqi::kV>(node, steps.v); }
  void nextRow() { node = row = nqi::next<nqi::kU>(row, steps.u); }
};

// Walks the nodes behind a corner when they lie in one grid, at even strides.
struct GridPoints {
  const nq_snd *row, *node;
  ptrdiff_t u, v;

  const double* point() const { return node->crd; }
  void next() { node += v; }
  void nextRow() { node = row += u; }
};

struct Sides {
  int u = 1, v = 1;
};

// Calls sum(corner, steps, Nu, Nv) with the first node that counts at (u, v) and the basis
// functions there. -1 outside the domain, -2 when there is no span.
template <class Sum>
int withBasis(const nq_surface* s, double u, double v, Sides side, int ku, int kv, Sum sum) {
  const int mu = s->degu, mv = s->degv;
  int status = 0;
  const nqi::Steps steps(s);
  const nq_snd* node = nqi::findSpan<nqi::kU>(s->first, steps.u, s->nsu, u, side.u, status);
  if (node) node = nqi::findSpan<nqi::kV>(node, steps.v, s->nsv, v, side.v, status);
  if (!node) return -2;
  Scratch<32> knots(2 * std::max(mu, mv));
  Scratch<64> Nu((ku + 1) * (mu + 1)), Nv((kv + 1) * (mv + 1));
  nqi::gatherKnots<nqi::kU>(node, steps.u, mu, knots);
  nqi::basis(mu, knots, u, ku, Nu);
  nqi::gatherKnots<nqi::kV>(node, steps.v, mv, knots);
  nqi::basis(mv, knots, v, kv, Nv);
  sum(NodePoints{node, node, steps}, Nu, Nv);
  return status;
}

// Partials at (u, v) as `contract` lays them out, but with dim + rational values per entry.
int partials(const nq_surface* s, double u, double v, Sides side, int ku, int kv, int total,
             double* out) {
  const bool rational = s->ratu || s->ratv;
  const auto sum = [&](const NodePoints& points, const double* Nu, const double* Nv) {
    nqi::contract(points, s->degu, s->degv, Nu, Nv, ku, kv, total, s->dim, rational, out);
    if (rational) nqi::dehomogenise(s->dim, ku, kv, total, out);
  };
  const int status = withBasis(s, u, v, side, ku, kv, sum);
  if (status != -2) return status;
  std::fill_n(out, (ku + 1) * (kv + 1) * (s->dim + rational), 0.0);
  std::copy_n(s->first->crd, s->dim, out);
  return -1;
}

// ---- Bicubic patches, the most frequent ones

using nqi::Pair;

// The node where the span of t begins. Counting the knots below t has no branch to mispredict; what
// is not a plain case goes the general way.
template <nqi::Direction D>
const nq_snd* countToSpan(const nq_snd* first, ptrdiff_t step, int n, double& t, int& status) {
  const double reach = t + NQ_tol_knot;
  const nq_snd* node = first;
  int rest = n;  // long rows are halved first
  for (; rest > 32; rest -= rest / 2)
    if (*(node[rest / 2 * step].*D.kn) <= reach) node += rest / 2 * step;
  int k = 0;
  for (int i = 1; i < rest; ++i) k += *(node[i * step].*D.kn) <= reach;
  node += k * step;
  if (t >= *(node->*D.kn) && t <= *(node[step].*D.kn) && *(node->*D.kn) < *(node[step].*D.kn))
    return node;
  return nqi::findSpan<D>(first, step, n, t, 1, status);
}

// Partials up to the total order K as `evaluate` below; -2 when there is no span.
template <int K>
int evaluateBicubic(const nq_surface* s, nqi::Steps steps, double u, double v, double* const* R) {
  int status = 0;
  const nq_snd* node = countToSpan<nqi::kU>(s->first, steps.u, s->nsu, u, status);
  if (node) node = countToSpan<nqi::kV>(node, steps.v, s->nsv, v, status);
  if (!node) return -2;
  Pair knots[6], N[K + 1][4];
#pragma GCC unroll 6
  for (int i = 0; i < 6; ++i)
    knots[i] = Pair{*node[(i - 2) * steps.u].ku, *node[(i - 2) * steps.v].kv};
  nqi::cubicBasis<K>(knots, Pair{u, v}, N);

  const GridPoints points{node, node, steps.u, steps.v};
  if (s->ratu || s->ratv)
    nqi::sumBicubic<K, true>(points, N, R);
  else
    nqi::sumBicubic<K, false>(points, N, R);
  return status;
}

// ---- Any surface

const nq_surface* surfaceOf(const nq_ob* ob) {
  switch (nq_id_object(ob)) {
    case NQ_K_SRF:
      return static_cast<const nq_surface*>(ob);
    case NQ_K_FACE:
      return static_cast<const nq_face*>(ob)->srf;
    case NQ_K_OSRF:
      return static_cast<const nq_osrf*>(ob)->base;
  }
  return nullptr;
}

// Partials up to the total order K into the given pointers, which may be null, in the order
// P, Su, Sv, Suu, Suv, Svv, ...
template <int K>
int evaluate(double u, double v, const nq_surface* s, Sides side, double* const* R) {
  if (!s || !s->first || !s->end) return -1;
  if constexpr (K <= 2)
    if (const nqi::Steps steps(s); steps.u && s->dim == 3) {
      if constexpr (K > 0)
        if (s->degu == 3 && s->degv == 3 && side.u == 1 && side.v == 1)
          if (const int status = evaluateBicubic<K>(s, steps, u, v, R); status != -2) return status;
      const auto sum = [&](const NodePoints& points, const double* Nu, const double* Nv) {
        nqi::sumInSpace<K>(GridPoints{points.row, points.node, steps.u, steps.v}, s->degu, s->degv,
                           Nu, Nv, s->ratu || s->ratv, R);
      };
      if (const int status = withBasis(s, u, v, side, K, K, sum); status != -2) return status;
    }
  const int width = s->dim + (s->ratu || s->ratv);
  Scratch<4 * (K + 1) * (K + 1)> out((K + 1) * (K + 1) * width);
  const int status = partials(s, u, v, side, K, K, K, out);
  for (int order = 0, i = 0; order <= K; ++order)
    for (int q = 0; q <= order; ++q, ++i)
      if (R[i]) nq_V_copy(out + ((order - q) * (K + 1) + q) * width, R[i], s->dim);
  return status;
}

// See nqi::unitNormal.
bool unitNormal(const nq_surface* s, double u, double v, Sides side, const double* Su,
                const double* Sv, double* N) {
  const double lo[2] = {*s->first->ku, *s->first->kv}, hi[2] = {*s->end->ku, *s->end->kv};
  const double uv[2] = {u, v};
  const struct {
    const nq_surface* s;
    Sides sides;
    void evaluate(const double* at, double (*S)[3]) const {
      double* const R[] = {S[0], S[1], S[2], S[3], S[4], S[5]};
      ::evaluate<2>(at[0], at[1], s, sides, R);
    }
    double inward(int dir, double x) const {
      return nqi::inward(s, dir, x, dir == 0 ? sides.u : sides.v);
    }
    // Told by the points, since whoever moves them need not have set the pole words anew.
    bool isPole(int dir, bool atMaximum) const {
      return nq_q_srf_sing(s, dir == 0 ? (atMaximum ? 1 : 3) : (atMaximum ? 2 : 0));
    }
  } surface{s, side};
  return nqi::unitNormal(surface, lo, hi, uv, Su, Sv, N);
}

// Point, first partials and normal of base + d N.
int evaluateOffset(double u, double v, const nq_osrf* offset, Sides side, double* P, double* Su,
                   double* Sv, double* N) {
  const nq_surface* s = offset->base;
  double S[6][3], unit[3], W[3], Wu[3], Wv[3], X[3];
  double* const R[] = {S[0], S[1], S[2], S[3], S[4], S[5]};
  int status = s && s->dim == 3 ? evaluate<2>(u, v, s, side, R) : -1;
  if (status != 0 && !(s && s->first && s->dim == 3)) return -1;
  if (!unitNormal(s, u, v, side, S[1], S[2], unit)) status = -1;
  nq_V_AxB(S[1], S[2], W);
  const double length = nq_v_len(W, 3);
  // In the corner of a disc both partials run alike, and their product is only rounding.
  constexpr double kParallel = 1e-9;  // sine
  const bool turns = length > kParallel * nq_v_len(S[1], 3) * nq_v_len(S[2], 3);
  // W = Su x Sv, N = W / |W|.
  nq_V_AxB(S[3], S[2], Wu);
  nq_V_AxB(S[1], S[4], X);
  nq_V_ApB(Wu, X, Wu, 3);
  nq_V_AxB(S[4], S[2], Wv);
  nq_V_AxB(S[1], S[5], X);
  nq_V_ApB(Wv, X, Wv, 3);
  const auto move = [&](const double* partial, const double* change, double* out) {
    if (!out) return;
    const double along = nq_v_dot(change, unit, 3);
    for (int i = 0; i < 3; ++i)
      out[i] = partial[i] + (turns ? offset->d * (change[i] - along * unit[i]) / length : 0);
  };
  if (P) nq_V_ApbB(S[0], offset->d, unit, P, 3);
  move(S[1], Wu, Su);
  move(S[2], Wv, Sv);
  if (N) nq_V_copy(unit, N, 3);
  return status;
}

}  // namespace

double nqi::inward(const nq_surface* s, int dir, double x, int side) {
  const Steps steps(s);
  int status = 0;
  const nq_snd* node = dir == 0 ? findSpan<kU>(s->first, steps.u, s->nsu, x, side, status)
                                : findSpan<kV>(s->first, steps.v, s->nsv, x, side, status);
  const auto knot = [dir](const nq_snd* at) { return dir == 0 ? *at->ku : *at->kv; };
  if (!node) return knot(s->end) - knot(s->first);
  const double lo = knot(node), hi = knot(dir == 0 ? node->nu : node->nv);
  return std::copysign(hi - lo, lo + hi - 2 * x);
}

int nqi::evalSides(const nq_surface* s, double u, double v, int sideU, int sideV, double* P,
                   double* Su, double* Sv) {
  double* const R[] = {P, Su, Sv};
  return evaluate<1>(u, v, s, {sideU, sideV}, R);
}

int nq_eval2_0(double u, double v, const nq_ob* s, double* P) {
  if (nq_id_object(s) == NQ_K_OSRF)
    return evaluateOffset(u, v, static_cast<const nq_osrf*>(s), {}, P, nullptr, nullptr, nullptr);
  return evaluate<0>(u, v, surfaceOf(s), {}, &P);
}

int nq_eval2_1(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv) {
  if (nq_id_object(s) == NQ_K_OSRF)
    return evaluateOffset(u, v, static_cast<const nq_osrf*>(s), {}, P, Su, Sv, nullptr);
  double* const R[] = {P, Su, Sv};
  return evaluate<1>(u, v, surfaceOf(s), {}, R);
}

int nq_eval2_2(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv, double* Suu,
               double* Suv, double* Svv) {
  if (nq_id_object(s) == NQ_K_OSRF) return -1;
  double* const R[] = {P, Su, Sv, Suu, Suv, Svv};
  return evaluate<2>(u, v, surfaceOf(s), {}, R);
}

int nq_eval2_3(double u, double v, const nq_ob* s, double* P, double* Su, double* Sv, double* Suu,
               double* Suv, double* Svv, double* Suuu, double* Suuv, double* Suvv, double* Svvv) {
  if (nq_id_object(s) == NQ_K_OSRF) return -1;
  double* const R[] = {P, Su, Sv, Suu, Suv, Svv, Suuu, Suuv, Suvv, Svvv};
  return evaluate<3>(u, v, surfaceOf(s), {}, R);
}

// ---- Normals

namespace {

int evaluateWithNormal(double u, double v, const nq_ob* ob, Sides side, int unit, double* P,
                       double* Su, double* Sv, double* N) {
  double D[2][3], normal[3];
  const nq_surface* s = surfaceOf(ob);
  if (!s || !s->first || s->dim != 3) return -1;
  int status;
  if (nq_id_object(ob) == NQ_K_OSRF) {
    status = evaluateOffset(u, v, static_cast<const nq_osrf*>(ob), side, P, D[0], D[1], normal);
    if (!unit) {
      double W[3];
      nq_V_AxB(D[0], D[1], W);
      nq_V_aA(nq_v_len(W, 3), normal, normal, 3);
    }
  } else {
    double* const R[] = {P, D[0], D[1]};
    status = evaluate<1>(u, v, s, side, R);
    if (!unit)
      nq_V_AxB(D[0], D[1], normal);
    else if (!unitNormal(s, u, v, side, D[0], D[1], normal))
      status = -1;
  }
  if (ob->kind == NQ_K_FACE && static_cast<const nq_face*>(ob)->rev) nq_V_neg(normal, normal, 3);
  if (Su) nq_V_copy(D[0], Su, 3);
  if (Sv) nq_V_copy(D[1], Sv, 3);
  if (N) nq_V_copy(normal, N, 3);
  return status;
}

}  // namespace

int nq_eval2_1normal(double u, double v, const nq_ob* ob, int unit, double* P, double* Su,
                     double* Sv, double* N) {
  return evaluateWithNormal(u, v, ob, {}, unit, P, Su, Sv, N);
}
int nqi::evalSidesNormal(const nq_ob* ob, double u, double v, int sideU, int sideV, double tol,
                         double* P, double* Su, double* Sv, double* N) {
  const int status = evaluateWithNormal(u, v, ob, {sideU, sideV}, 1, P, Su, Sv, N);
  const nq_surface* s = surfaceOf(ob);
  double d[4];
  if (nq_domain(s, d) != 0) return status;
  const double lu = nq_v_len(Su, 3) * (d[2] - d[0]), lv = nq_v_len(Sv, 3) * (d[3] - d[1]);
  if (std::min(lu, lv) > 1e-3 * std::max(lu, lv)) return status;  // nothing stands still
  double Suu[3], Svv[3];
  double* const R[] = {nullptr, nullptr, nullptr, Suu, nullptr, Svv};
  evaluate<2>(u, v, s, {sideU, sideV}, R);
  const auto aTenth = [tol](const double* second) {  // leads that far from a standstill
    return std::sqrt(0.2 * tol / nq_v_len(second, 3));
  };
  leaveStandstill(inward(s, 0, u, sideU), Suu, Su, aTenth(Suu));
  leaveStandstill(inward(s, 1, v, sideV), Svv, Sv, aTenth(Svv));
  return status;
}

int nq_eval2_0normal(double u, double v, const nq_ob* s, int unit, double* P, double* N) {
  return nq_eval2_1normal(u, v, s, unit, P, nullptr, nullptr, N);
}
int nq_eval_srf_0_n(double u, double v, const nq_surface* s, double* P, double* N) {
  return nq_eval2_0normal(u, v, s, 1, P, N);
}

int nq_eval2_normal(double u, double v, const nq_surface* s, int quadrant, double* N) {
  if (!s || !s->first || s->dim != 3) return -1;
  const Sides side{quadrant == 2 || quadrant == 3 ? -1 : 1, quadrant >= 3 ? -1 : 1};
  double Su[3], Sv[3];
  double* const R[] = {nullptr, Su, Sv};
  const int status = evaluate<1>(u, v, s, side, R);
  return unitNormal(s, u, v, side, Su, Sv, N) ? status : -1;
}

// ---- Series of partials

namespace {

void initialise(nq_D2* D, int order) {
  *D = {};
  D->nu = D->nv = order;
}

}  // namespace

void nq_init_spts1(nq_D2* D) { initialise(D, 1); }
void nq_init_spts2(nq_D2* D) { initialise(D, 2); }
void nq_init_spts3(nq_D2* D) { initialise(D, 3); }
void nq_init_spts4(nq_D2* D) { initialise(D, 4); }
void nq_init_spts5(nq_D2* D) { initialise(D, 5); }

void nq_eval_bisp(double u, double v, int nu, int nv, const nq_surface* s, nq_D2* D) {
  nu = std::clamp(nu, 0, 5);
  nv = std::clamp(nv, 0, 5);
  *D = {};
  D->nu = nu;
  D->nv = nv;
  if (!s || !s->first || !s->end) return;
  const int width = s->dim + (s->ratu || s->ratv);
  Scratch<4 * 36> out((nu + 1) * (nv + 1) * width);
  partials(s, u, v, {}, nu, nv, nu + nv, out);
  for (int i = 0; i <= nu; ++i)
    for (int j = 0; j <= nv; ++j)
      nq_V_copy(out + (i * (nv + 1) + j) * width, D->d[i][j], std::min(s->dim, 3));
}

int nq_D2_unit(const nq_D2* A, nq_D2* R) {
  // With U = A / L and L^2 = A.A, the partials of L follow from those of A.A, then those of U from
  // A = L U, both by the product rule.
  const int nu = A->nu, nv = A->nv;
  double L[6][6] = {};
  nq_D2 U{};
  U.nu = nu;
  U.nv = nv;
  L[0][0] = nq_v_len(A->d[0][0], 3);
  if (!(L[0][0] > NQ_tol_mach10)) {
    *R = U;
    return -1;
  }
  for (int p = 0; p <= nu; ++p)
    for (int q = 0; q <= nv; ++q) {
      double length = 0, vector[3];
      nq_V_copy(A->d[p][q], vector, 3);
      for (int i = 0; i <= p; ++i)
        for (int j = 0; j <= q; ++j) {
          const double b = nq_binom(p, i) * nq_binom(q, j);
          length += b * nq_v_dot(A->d[i][j], A->d[p - i][q - j], 3);
          if (i + j > 0 && i + j < p + q) length -= b * L[i][j] * L[p - i][q - j];
        }
      if (p + q > 0) L[p][q] = length / (2 * L[0][0]);
      for (int i = 0; i <= p; ++i)
        for (int j = 0; j <= q; ++j)
          if (i + j > 0)
            nq_V_peq(-nq_binom(p, i) * nq_binom(q, j) * L[i][j], U.d[p - i][q - j], vector, 3);
      nq_V_aA(1 / L[0][0], vector, U.d[p][q], 3);
    }
  *R = U;
  return 0;
}

void nq_D2_ApbB(const nq_D2* A, double b, const nq_D2* B, nq_D2* R) {
  const int nu = std::min(A->nu, B->nu), nv = std::min(A->nv, B->nv);
  for (int i = 0; i <= nu; ++i)
    for (int j = 0; j <= nv; ++j) nq_V_ApbB(A->d[i][j], b, B->d[i][j], R->d[i][j], 3);
  R->nu = nu;
  R->nv = nv;
}

int nq_eval_te(double t, const nq_tedge* edge, double uv[2], int* status) {
  const int result = edge && edge->pcrv ? nq_eval1_0(edge->rev ? -t : t, edge->pcrv, uv) : -1;
  if (status && result != 0) *status = 1;
  return result;
}
