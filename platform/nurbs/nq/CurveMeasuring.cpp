#include <algorithm>
#include <cmath>
#include <vector>

#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nqInternal/fitting/GaussRule.h"
#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SplineArrays.h"

// Arc length, area, projection onto a plane.

using nqi::SplineArrays;

namespace {

// Arc length within single spans of a spline.
class Length {
 public:
  // tol 0 or less: 1e-9 of the control polygon.
  Length(const nq_spline* s, double tol) : m_b(nqi::load(s)) {
    double polygon = 0;
    for (const nq_cnd* node = s->first; node->next && node->next->crd; node = node->next)
      polygon += nq_v_dist(node->crd, node->next->crd, s->dim);
    for (int k = 0; k < m_b.n; ++k)
      if (m_b.knot(k) < m_b.knot(k + 1)) m_spans.push_back(k);
    m_tol = (tol > 0 ? tol : 1e-9 * polygon) / std::max<size_t>(m_spans.size(), 1);
    // Below the rounding of the coordinates the speed is noise, and halving would never end.
    for (const nq_cnd* node = s->first; node && node->crd; node = node->next)
      m_tol = std::max(m_tol, 1e-13 * nq_v_len(node->crd, s->dim));
  }

  const SplineArrays& spline() const { return m_b; }
  const std::vector<int>& spans() const { return m_spans; }  // the non-empty ones

  double speed(int k, double t) const {
    const int m = m_b.deg, width = m_b.stride(), dim = m_b.dim;
    nqi::Scratch<32> N(2 * (m + 1));
    nqi::Scratch<16> D(2 * width);
    nqi::basis(m, &m_b.t[k], t, 1, N);
    std::fill_n(static_cast<double*>(D), 2 * width, 0.0);
    for (int r = m_b.rat ? 0 : 1; r < 2; ++r)
      for (int i = 0; i <= m; ++i)
        for (int c = 0; c < width; ++c)
          D[r * width + c] += N[r * (m + 1) + i] * m_b.point(k + i)[c];
    double sum = 0;
    for (int c = 0; c < dim; ++c) {
      double d = D[width + c];
      if (m_b.rat) d = (d - D[width + dim] * D[c] / D[dim]) / D[dim];
      sum += d * d;
    }
    return std::sqrt(sum);
  }

  double between(int k, double a, double b) const {
    int halvings = 4096;  // a cusp takes some 80; where a weight is 0 no number is enough
    return a < b ? adapt(k, a, b, quadrature(k, a, b), m_tol, 40, halvings) : 0;
  }

  // The parameter in span k with this much length between a and it.
  double at(int k, double a, double length) const {
    double low = a, high = m_b.knot(k + 1), t = a + length / std::max(speed(k, a), 1e-300);
    double done = 0, from = a;  // length known up to `from`
    for (int step = 0; step < 60; ++step) {
      if (!(t > low && t < high)) t = 0.5 * (low + high);
      const double piece = t > from ? between(k, from, t) : -between(k, t, from);
      done += piece;
      from = t;
      const double missing = length - done;
      (missing > 0 ? low : high) = t;
      const double v = speed(k, t), next = t + (v > 0 ? missing / v : 0);
      if (std::abs(missing) <= 0.1 * m_tol || high - low <= 1e-15 * std::abs(high)) return t;
      t = next;
    }
    return t;
  }

 private:
  double quadrature(int k, double a, double b) const {
    static const nqi::GaussRule& rule = nqi::gaussRule(16);
    double sum = 0;
    for (int i = 0; i < 16; ++i) sum += rule.w[i] * speed(k, a + rule.x[i] * (b - a));
    return sum * (b - a);
  }
  double adapt(int k, double a, double b, double whole, double tol, int depth,
               int& halvings) const {
    const double middle = 0.5 * (a + b);
    const double left = quadrature(k, a, middle), right = quadrature(k, middle, b);
    const double sum = left + right;
    if (!(std::abs(sum - whole) > tol) || std::abs(sum - whole) <= 1e-15 * sum || depth == 0 ||
        --halvings < 0)
      return sum;
    return adapt(k, a, middle, left, 0.5 * tol, depth - 1, halvings) +
           adapt(k, middle, b, right, 0.5 * tol, depth - 1, halvings);
  }

  SplineArrays m_b;
  std::vector<int> m_spans;
  double m_tol;
};

double fail(int* status) {
  if (status) *status = 1;
  return -1;
}

// Where the length from the start reaches s, which is cut to the whole length.
double parameterAt(const Length& length, const std::vector<double>& spanLengths, double s) {
  const auto& spans = length.spans();
  for (size_t i = 0; i < spans.size(); ++i) {
    if (s <= 0) return length.spline().knot(spans[i]);
    if (s < spanLengths[i]) return length.at(spans[i], length.spline().knot(spans[i]), s);
    s -= spanLengths[i];
  }
  return length.spline().end();
}

std::vector<double> spanLengths(const Length& length) {
  std::vector<double> all;
  for (int k : length.spans())
    all.push_back(length.between(k, length.spline().knot(k), length.spline().knot(k + 1)));
  return all;
}
double total(const std::vector<double>& lengths) {
  double sum = 0;
  for (double x : lengths) sum += x;
  return sum;
}

}  // namespace

double nq_len_bs(const nq_spline* s, double tol, int* status) {
  if (!s || !s->first || !s->end) return fail(status);
  const double sum = total(spanLengths(Length(s, tol)));
  return std::isfinite(sum) ? sum : fail(status);
}

double nq_len_crv(const nq_curve* c, double tol, int* status) {
  if (!c || !c->first) return fail(status);
  const int pieces = nqi::length(c->first);
  double sum = 0;
  for (const nq_spline* s : nqi::Ring(c->first)) {
    const double length = nq_len_bs(s, tol / pieces, status);
    if (length < 0) return -1;
    sum += length;
  }
  return sum;
}

int nq_crvp_fs_bs(const nq_spline* c, double s, double tol, double* P, double* t) {
  if (!c || !c->first || !c->end || std::isnan(s)) return -1;
  const Length length(c, tol);
  const double at = parameterAt(length, spanLengths(length), s);
  if (t) *t = at;
  return P ? nq_eval1_0(at, c, P) : 0;
}

int nq_crvp_fract_bs(const nq_spline* c, double f, double tol, double* P, double* t, double* len) {
  if (!c || !c->first || !c->end || std::isnan(f)) return -1;
  const Length length(c, tol);
  const std::vector<double> lengths = spanLengths(length);
  const double whole = total(lengths), at = parameterAt(length, lengths, f * whole);
  if (len) *len = whole;
  if (t) *t = at;
  return P ? nq_eval1_0(at, c, P) : 0;
}

int nq_crvp_fract_crv(const nq_curve* c, double f, double tol, double* P, double* t) {
  const double whole = nq_len_crv(c, tol);
  if (whole < 0 || std::isnan(f)) return -1;
  double left = std::clamp(f, 0.0, 1.0) * whole;
  for (const nq_spline* s : nqi::Ring(c->first)) {
    const double length = nq_len_bs(s, tol, nullptr);
    const bool last = !s->next || s->next == c->first;
    if (left <= length || last) return nq_crvp_fs_bs(s, left, tol, P, t);
    left -= length;
  }
  return -1;
}

// ---- Area

namespace {

double chordArea(const double* A, const double* B) { return 0.5 * (A[0] * B[1] - A[1] * B[0]); }

// Half the integral of x dy - y dx over [a, b], a part of one span.
double sweptArea(const nq_spline* s, double a, double b, double tol, int depth) {
  double size = 0;  // of what is added up: rounding leaves a share of it
  const auto sum = [s, &size](double a, double b) {
    const nqi::GaussRule& rule = nqi::gaussRule(std::max(s->deg, s->rat ? 8 : 1));
    double area = 0;
    nqi::Scratch<16> out(2 * s->dim);
    double *P = out, *D = P + s->dim;
    for (size_t i = 0; i < rule.x.size(); ++i) {
      nq_eval1_1(a + rule.x[i] * (b - a), s, P, D);
      area += rule.w[i] * (b - a) * chordArea(P, D);
      size += rule.w[i] * (b - a) * (std::abs(P[0] * D[1]) + std::abs(P[1] * D[0]));
    }
    return area;
  };
  const double whole = sum(a, b);
  if (!s->rat || depth == 0) return whole;  // exact
  const double middle = 0.5 * (a + b), halves = sum(a, middle) + sum(middle, b);
  if (!(std::abs(halves - whole) > std::max(tol, 1e-14 * size))) return halves;
  return sweptArea(s, a, middle, 0.5 * tol, depth - 1) +
         sweptArea(s, middle, b, 0.5 * tol, depth - 1);
}

}  // namespace

int nq_signed_area_crv(const nq_curve* c, int, double tol, double* area, int* status) {
  if (!c || !c->first || c->first->dim < 2) {
    if (status) *status = 1;
    return -1;
  }
  nqi::Scratch<32> points(3 * c->first->dim);
  double *first = points, *last = first + c->first->dim, *start = last + c->first->dim;
  double sum = 0;
  nq_set_pt_soe_crv(c, 0, first);
  nq_V_copy(first, last, 2);
  for (const nq_spline* s : nqi::Ring(c->first)) {
    nq_set_pt_soe_bs(s, 0, start);
    sum += chordArea(last, start);
    for (const nq_cnd* node = s->first; node != s->end; node = node->next)
      if (*node->kn < *node->next->kn)
        sum += sweptArea(s, *node->kn, *node->next->kn, std::max(tol, 1e-14) / (c->n + s->n), 20);
    nq_set_pt_soe_bs(s, 1, last);
  }
  *area = sum + chordArea(last, first);
  return 0;
}

nq_curve* nq_crv_proj_pln(const nq_curve* c, const double* O, const double* N, const double* U,
                          const double* V) {
  if (!c || !c->first || c->first->dim != 3) return nullptr;
  // P - O = a U + b V + c N: the rows of the inverse give a and b.
  double A[3][3], R[3][3];
  double *rows[3] = {A[0], A[1], A[2]}, *inverse[3] = {R[0], R[1], R[2]};
  for (int i = 0; i < 3; ++i) A[i][0] = U[i], A[i][1] = V[i], A[i][2] = N[i];
  if (nq_M_inv(3, rows, inverse) != 0) return nullptr;
  double map[3][4] = {};
  for (int i = 0; i < 2; ++i) {
    nq_V_copy(R[i], map[i], 3);
    map[i][3] = -nq_v_dot(R[i], O, 3);
  }
  nq_curve* flat = nq_copy(c);
  nq_transform(flat, map);
  nq_crv_dim_down(flat, 2);
  nq_set_form_crv(flat);
  return flat;
}

// ---- Parameter by arc length

nq_spline* nq_sub_str_get(nq_spline* s, int) { return s; }

int nq_bs_Bez_to_pc_al(nq_spline*, nq_spline* s, double* dev) {
  if (!s || !s->first) return -1;
  const Length length(s, 0);
  const SplineArrays& b = length.spline();
  std::vector<double> breaks{b.start()}, distances;
  double worst = 0;
  const auto divide = [&](auto& self, int k, double from, double to, int depth) -> void {
    const double middle = 0.5 * (from + to);
    const double left = length.between(k, from, middle), right = length.between(k, middle, to);
    const double uneven = left + right > 0 ? std::abs(left - right) / (left + right) : 0;
    if (uneven > 0.01 && depth > 0) {
      self(self, k, from, middle, depth - 1);
      self(self, k, middle, to, depth - 1);
      return;
    }
    worst = std::max(worst, std::abs(left - right));
    breaks.push_back(to);
    distances.push_back(left + right);
  };
  for (int k : length.spans()) divide(divide, k, b.knot(k), b.knot(k + 1), 6);

  std::vector<nqi::KnotRun> runs;
  for (double t : breaks) runs.push_back({t, b.deg});
  SplineArrays even = nqi::reknot(b, runs);
  double t = 0;
  for (size_t i = 0; i < breaks.size(); ++i) {
    std::fill_n(even.t.begin() + i * b.deg, b.deg, t);
    if (i < distances.size()) t += std::max(distances[i], 2 * NQ_tol_knot);
  }
  nqi::store(s, even);
  if (dev) *dev = worst;
  return 0;
}
