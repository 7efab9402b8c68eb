#include "nqInternal/splines/BezierArc.h"

#include <algorithm>
#include <cmath>

#include "nq/Ring.h"
#include "nq/nq_vector.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/records/Box.h"
#include "nqInternal/splines/SplineArrays.h"

namespace nqi {
namespace {

void addArcs(const nq_spline* s, std::vector<BezierArc>& arcs) {
  if (!s->first) return;
  SplineArrays b = load(s);
  bezier(b);
  for (int k = 0; k < b.n; k += b.deg) {
    BezierArc arc{s, b.knot(k), b.knot(k + 1), {}, {}, b.dim};
    if (!(arc.a < arc.b)) continue;
    for (int i = k; i <= k + b.deg; ++i) {
      const double w = b.rat ? b.point(i)[b.dim] : 1;
      for (int x = 0; x < b.dim; ++x) arc.P.push_back(b.point(i)[x] / w);
      arc.w.push_back(w);
    }
    if (std::ranges::all_of(arc.P, hasDigits)) arcs.push_back(std::move(arc));
  }
}

}  // namespace

std::vector<BezierArc> arcsOf(const nq_ob* c) {
  std::vector<BezierArc> arcs;
  if (nq_id_object(c) == NQ_K_BS) addArcs(static_cast<const nq_spline*>(c), arcs);
  if (nq_id_object(c) == NQ_K_CRV)
    for (const nq_spline* s : Ring(static_cast<const nq_curve*>(c)->first)) addArcs(s, arcs);
  return arcs;
}

void halve(const BezierArc& arc, BezierArc& left, BezierArc& right) {
  left = right = arc;
  left.b = right.a = 0.5 * (arc.a + arc.b);
  const int n = arc.deg(), dim = arc.dim;
  for (int r = 1; r <= n; ++r) {
    for (int i = 0; i <= n - r; ++i) {
      const double w0 = right.w[i], w1 = right.w[i + 1], w = 0.5 * (w0 + w1);
      for (int c = 0; c < dim; ++c) {
        double& x = right.P[size_t(i) * dim + c];
        x = 0.5 * (w0 * x + w1 * right.P[size_t(i + 1) * dim + c]) / w;
      }
      right.w[i] = w;
    }
    std::copy_n(right.point(0), dim, &left.P[size_t(r) * dim]);
    left.w[r] = right.w[0];
  }
}

void evaluate(const BezierArc& arc, double t, double* P, double* D) {
  const int n = arc.deg(), dim = arc.dim;
  const double f = (t - arc.a) / (arc.b - arc.a);
  Scratch<64> H((n + 1) * (dim + 1));  // homogeneous
  for (int i = 0; i <= n; ++i) {
    double* Q = H + i * (dim + 1);
    for (int c = 0; c < dim; ++c) Q[c] = arc.w[i] * arc.point(i)[c];
    Q[dim] = arc.w[i];
  }
  for (int r = 1; r < n; ++r)
    for (int i = 0; i < (n + 1 - r) * (dim + 1); ++i) H[i] = (1 - f) * H[i] + f * H[i + dim + 1];
  const double *A = H, *B = H + dim + 1;  // the last two points
  const double w = (1 - f) * A[dim] + f * B[dim], speed = n / (arc.b - arc.a);
  for (int c = 0; c < dim; ++c) {
    P[c] = ((1 - f) * A[c] + f * B[c]) / w;
    D[c] = speed * (B[c] - A[c] - (B[dim] - A[dim]) * P[c]) / w;
  }
}

double stepTowards(double end, double t, double step) {
  if (!(step < std::abs(end - t))) return end;
  const double next = t + std::copysign(step, end - t);
  return next == t ? std::nextafter(t, end) : next;
}

double chord(const BezierArc& arc) {
  return nq_v_dist(arc.point(0), arc.point(arc.deg()), arc.dim);
}

double tangentCone(const BezierArc& arc, double* axis) {
  const int n = arc.deg(), dim = arc.dim;
  nq_V_AmB(arc.point(n), arc.point(0), axis, dim);
  if (!nq_V_unit_eps(axis, axis, dim, 1e-300)) return M_PI;
  double worst = 1;
  Scratch<8> leg(dim);
  for (int i = 0; i < n; ++i) {
    nq_V_AmB(arc.point(i + 1), arc.point(i), leg, dim);
    const double length = nq_v_len(leg, dim);
    if (length > 0) worst = std::min(worst, nq_v_dot(leg, axis, dim) / length);
  }
  return std::acos(std::clamp(worst, -1.0, 1.0));
}

double flatness(const BezierArc& arc) {
  const int n = arc.deg(), dim = arc.dim;
  Scratch<8> on(dim);
  double worst = 0;
  for (int i = 1; i < n; ++i) {
    const double f = double(i) / n;
    for (int c = 0; c < dim; ++c) on[c] = (1 - f) * arc.point(0)[c] + f * arc.point(n)[c];
    worst = std::max(worst, nq_v_dist(on, arc.point(i), dim));
  }
  return worst;
}

}  // namespace nqi
