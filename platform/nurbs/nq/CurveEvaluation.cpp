#include <algorithm>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/Rows.h"
#include "nqInternal/splines/SplineArrays.h"

namespace {

using nqi::Scratch;

// A node at or before the span of t. A spline that has had no knots inserted and has not been
// turned since it was built has its nodes in a row, which can be halved.
const nq_cnd* startNear(const nq_spline* s, double t) {
  const nq_cnd* node = s->first;
  if (s->n <= 4 || !s->store || static_cast<const nqi::StoreBlock*>(s->store)->next) return node;
  if (s->end - s->first != s->n) return node;
  for (int rest = s->n; rest > 2; rest -= rest / 2)
    if (*node[rest / 2].kn < t) node += rest / 2;
  while (node != s->first && !(*node->next->kn > *node->kn)) --node;  // into a span
  return node;
}

// Brings t into the domain and finds the node where its span begins; null when all spans are empty.
// `status` becomes -1 for a t outside. Values are compared, not cells, since callers may look at a
// spline whose knots they are still writing.
const nq_cnd* findSpan(const nq_spline* s, double& t, int side, int& status) {
  const double t0 = *s->first->kn, t1 = *s->end->kn;
  if (!(t >= t0)) {
    if (!(t >= t0 - NQ_tol_knot)) status = -1;
    t = t0;
  } else if (t > t1) {
    if (t > t1 + NQ_tol_knot) status = -1;
    t = t1;
  }
  // A parameter just below a knot counts as that knot.
  const double reach = side < 0 ? t - NQ_tol_knot : t + NQ_tol_knot;
  const nq_cnd* found = nullptr;
  for (const nq_cnd* node = startNear(s, reach); node != s->end; node = node->next) {
    if (!(*node->next->kn > *node->kn)) continue;
    if (found && (side < 0 ? *node->kn >= reach : *node->kn > reach)) break;
    found = node;
  }
  if (found) t = std::clamp(t, *found->kn, *found->next->kn);
  return found;
}

// The 2 m knots that the span at `node` depends on.
[[gnu::always_inline]] inline void gatherKnots(const nq_cnd* node, int m, double* knots) {
  const nq_cnd *before = node, *behind = node;
#pragma GCC unroll 5
  for (int i = 0; i < m; ++i) {
    knots[m - 1 - i] = *before->kn;
    if (before->prev) before = before->prev;
    behind = behind->next;
    knots[m + i] = *behind->kn;
  }
}

// A span of a polynomial spline in space. With known numbers the loops are unrolled.
template <int M, int K>
void evaluateInSpace(const nq_cnd* node, double t, double* out) {
  double knots[2 * M], N[(K + 1) * (M + 1)], sum[3 * (K + 1)] = {};
  gatherKnots(node, M, knots);
  nqi::basisLoops(M, knots, t, K, N);
#pragma GCC unroll 6
  for (int i = 0; i <= M; ++i, node = node->next)
#pragma GCC unroll 9
    for (int j = 0; j < 3 * (K + 1); ++j) sum[j] += N[j / 3 * (M + 1) + i] * node->crd[j % 3];
  std::ranges::copy(sum, out);
}

template <int M>
void evaluateInSpace(const nq_cnd* node, double t, int k, double* out) {
  if (k == 0) return evaluateInSpace<M, 0>(node, t, out);
  k == 1 ? evaluateInSpace<M, 1>(node, t, out) : evaluateInSpace<M, 2>(node, t, out);
}

// False for a higher degree.
bool evaluateInSpace(const nq_cnd* node, int m, double t, int k, double* out) {
  switch (m) {
    case 1:
      return evaluateInSpace<1>(node, t, k, out), true;
    case 2:
      return evaluateInSpace<2>(node, t, k, out), true;
    case 3:
      return evaluateInSpace<3>(node, t, k, out), true;
    case 4:
      return evaluateInSpace<4>(node, t, k, out), true;
    case 5:
      return evaluateInSpace<5>(node, t, k, out), true;
  }
  return false;
}

// Point and k derivatives, k + 1 rows of dim values. -1 outside the domain.
int evaluate(const nq_spline* s, double t, int side, int k, double* out) {
  const int dim = s->dim, m = s->deg, rat = s->rat ? 1 : 0, width = dim + rat;
  int status = 0;
  const nq_cnd* node = s->first && s->end ? findSpan(s, t, side, status) : nullptr;
  if (node && !rat && dim == 3 && k <= 2 && evaluateInSpace(node, m, t, k, out)) return status;
  std::fill_n(out, size_t(k + 1) * dim, 0.0);
  if (!node) {
    if (s->first && s->end) nq_V_copy(s->first->crd, out, dim);
    return -1;
  }

  Scratch<32> knots(2 * m);
  gatherKnots(node, m, knots);
  Scratch<64> N((k + 1) * (m + 1));
  nqi::basis(m, knots, t, k, N);

  if (!rat) {
    for (int i = 0; i <= m; ++i, node = node->next)
      for (int r = 0; r <= k; ++r)
        nqi::addMultiple(N[r * (m + 1) + i], node->crd, out + r * dim, dim);
    return status;
  }
  Scratch<64> sum((k + 1) * width);
  std::fill_n(static_cast<double*>(sum), (k + 1) * width, 0.0);
  for (int i = 0; i <= m; ++i, node = node->next)
    for (int r = 0; r <= k; ++r) {
      const double f = N[r * (m + 1) + i] * node->crd[dim];
      double* row = sum + r * width;
      for (int c = 0; c < dim; ++c) row[c] += f * node->crd[c];
      row[dim] += f;
    }
  nqi::dehomogenise(dim, k, sum, out);
  return status;
}

// The piece that counts at t. `status` becomes -1 outside and in gaps, where the nearer end counts.
const nq_spline* findPiece(const nq_curve* c, double& t, int side, int& status) {
  const nq_spline* before = nullptr;
  for (const nq_spline* s : nqi::Ring(c->first)) {
    if (!s->first || !s->end) continue;
    const double start = *s->first->kn, end = *s->end->kn;
    const bool passed = side < 0 ? t > end + NQ_tol_knot : t >= end - NQ_tol_knot;
    if (passed) {
      before = s;
      continue;
    }
    const bool reached = side < 0 ? t > start + NQ_tol_knot : t >= start - NQ_tol_knot;
    if (reached || !before) return s;
    // Behind the end of one piece and not yet in the next.
    const double last = *before->end->kn;
    if (t > last + NQ_tol_knot) status = -1;
    return t - last <= start - t ? before : s;
  }
  return before;
}

int evaluate(const nq_ob* c, double t, int side, int k, double* out, int& dim) {
  if (nq_id_object(c) == NQ_K_BS) {
    dim = static_cast<const nq_spline*>(c)->dim;
    return evaluate(static_cast<const nq_spline*>(c), t, side, k, out);
  }
  int status = 0;
  const nq_spline* s = findPiece(static_cast<const nq_curve*>(c), t, side, status);
  if (!s) {
    std::fill_n(out, size_t(k + 1) * dim, 0.0);
    return -1;
  }
  dim = s->dim;
  return evaluate(s, t, side, k, out) | status;
}

int dimension(const nq_ob* c) {
  switch (nq_id_object(c)) {
    case NQ_K_BS:
      return static_cast<const nq_spline*>(c)->dim;
    case NQ_K_CRV: {
      auto* curve = static_cast<const nq_curve*>(c);
      return curve->first ? curve->first->dim : curve->dim;
    }
  }
  return 0;
}

}  // namespace

int nq_eval1_n(double t, const nq_ob* c, int side, int k, double* P, double* const* D) {
  int dim = dimension(c);
  if (dim < 1 || k < 0) return -1;
  Scratch<64> out((k + 1) * dim);
  const int status = evaluate(c, t, side, k, out, dim);
  if (P) nq_V_copy(out, P, dim);
  for (int r = 1; r <= k; ++r)
    if (D && D[r - 1]) nq_V_copy(out + r * dim, D[r - 1], dim);
  return status;
}

int nq_eval1_0(double t, const nq_ob* c, double* P) { return nq_eval1_n(t, c, 1, 0, P, nullptr); }
int nq_eval1_1(double t, const nq_ob* c, double* P, double* D1) {
  return nq_eval1_n(t, c, 1, 1, P, &D1);
}
int nq_eval1_2(double t, const nq_ob* c, double* P, double* D1, double* D2) {
  double* const D[] = {D1, D2};
  return nq_eval1_n(t, c, 1, 2, P, D);
}
int nq_eval_crv_0(double t, const nq_curve* c, double* P) { return nq_eval1_0(t, c, P); }

int nq_eval1_0tk(double t, const nq_ob* c, double* P, double* T, double* K) {
  const int dim = dimension(c);
  if (dim < 1) return -1;
  Scratch<32> D(3 * dim);
  double *D1 = D, *D2 = D1 + dim, *unit = D2 + dim;
  int status = nq_eval1_2(t, c, P, D1, D2);
  const double speed2 = nq_v_dot(D1, D1, dim);
  const bool moves = nq_V_unit(D1, unit, dim);
  if (!moves) status = -1;
  if (T) nq_V_copy(unit, T, dim);
  if (K) {
    const double along = nq_v_dot(D2, unit, dim);
    for (int i = 0; i < dim; ++i) K[i] = moves ? (D2[i] - along * unit[i]) / speed2 : 0;
  }
  return status;
}

void nq_set_pt_soe_bs(const nq_spline* s, int end, double* P) {
  if (s && s->first) nq_eval1_0(end ? *s->end->kn : *s->first->kn, s, P);
}
void nq_set_pt_soe_crv(const nq_curve* c, int end, double* P) {
  double d[2];
  if (nq_domain(c, d) == 0) nq_eval1_0(d[end ? 1 : 0], c, P);
}
