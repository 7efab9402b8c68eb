#include "nqInternal/fitting/LeastSquares.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "nq/nq_records.h"

// The null-space method: Gaussian elimination expresses the unknowns that hard equations decide by
// the others, and the normal equations of the wishes are solved for those by an envelope (skyline)
// factorisation. Its cost is the number of unknowns times the square of the band's width.

namespace nqi {
namespace {

// What cancels down to this part of its size is nothing.
constexpr double kVanished = 1e-10;
// What is left of a pivot when its unknown depends on the others; pivots are squares.
constexpr double kDependent = 1e-13;
// Influence fades fast along a spline. Without its last traces everything stays banded.
constexpr double kTrace = 1e-17;
// Share of `rest` in a matrix that leaves something open.
constexpr double kFaint = 1e-12;

double dot(const double* a, const double* b, int n) {
  double s0 = 0, s1 = 0, s2 = 0, s3 = 0;
  int i = 0;
  for (; i + 4 <= n; i += 4) {
    s0 += a[i] * b[i];
    s1 += a[i + 1] * b[i + 1];
    s2 += a[i + 2] * b[i + 2];
    s3 += a[i + 3] * b[i + 3];
  }
  for (; i < n; ++i) s0 += a[i] * b[i];
  return (s0 + s1) + (s2 + s3);
}

void subtract(std::vector<double>& to, double f, const std::vector<double>& from) {
  if (to.size() < from.size()) to.resize(from.size());
  for (size_t c = 0; c < from.size(); ++c) to[c] -= f * from[c];
}

// Sums terms that may name an unknown several times.
class Collector {
 public:
  explicit Collector(int size) : m_sum(size), m_seen(size) {}
  void add(int i, double c) {
    if (!m_seen[i]) m_touched.push_back(i);
    m_seen[i] = true;
    m_sum[i] += c;
  }
  // Appends what is left to `out` and starts anew.
  void take(Terms& out) {
    double largest = 0;
    for (int i : m_touched) largest = std::max(largest, std::abs(m_sum[i]));
    for (int i : m_touched) {
      if (std::abs(m_sum[i]) > kTrace * largest) out.push_back({i, m_sum[i]});
      m_sum[i] = 0;
      m_seen[i] = false;
    }
    m_touched.clear();
  }

 private:
  std::vector<double> m_sum;
  std::vector<bool> m_seen;
  std::vector<int> m_touched;
};

// Equations in the free unknowns only.
struct Reduced {
  std::vector<size_t> begin{0};
  Terms terms;
  std::vector<double> right, weight;

  Reduced(const std::vector<Equation>& equations, const Elimination::Resolved& resolved,
          int columns) {
    Collector sum(int(resolved.free.size()));
    right.assign(equations.size() * columns, 0);
    for (size_t e = 0; e < equations.size(); ++e) {
      double* r = &right[e * columns];
      std::copy_n(equations[e].right.begin(), std::min<size_t>(columns, equations[e].right.size()),
                  r);
      for (const Term& term : equations[e].terms) {
        const Equation& x = resolved.unknowns[term.i];
        for (const Term& part : x.terms) sum.add(part.i, term.c * part.c);
        for (size_t c = 0; c < x.right.size(); ++c) r[c] -= term.c * x.right[c];
      }
      sum.take(terms);
      begin.push_back(terms.size());
      weight.push_back(equations[e].weight);
    }
  }

  template <class F>
  void forEach(F f) const {  // f(terms, their number, right, weight)
    const size_t columns = weight.empty() ? 0 : right.size() / weight.size();
    for (size_t e = 0; e < weight.size(); ++e)
      f(terms.data() + begin[e], int(begin[e + 1] - begin[e]), right.data() + e * columns,
        weight[e]);
  }
  void widen(std::vector<int>& first) const {
    forEach([&](const Term* t, int n, const double*, double) {
      int least = n ? t[0].i : 0;
      for (int a = 1; a < n; ++a) least = std::min(least, t[a].i);
      for (int a = 0; a < n; ++a) first[t[a].i] = std::min(first[t[a].i], least);
    });
  }
  void addTo(Envelope& matrix, double share) const {
    forEach([&](const Term* t, int n, const double*, double w) {
      for (int a = 0; a < n; ++a)
        for (int b = 0; b < n; ++b)
          if (t[b].i <= t[a].i) matrix.at(t[a].i, t[b].i) += share * w * t[a].c * t[b].c;
    });
  }
  // What x still misses.
  void residual(const std::vector<double>& x, int columns, double share,
                std::vector<double>& out) const {
    std::vector<double> gap(columns);
    forEach([&](const Term* t, int n, const double* r, double w) {
      for (int c = 0; c < columns; ++c) {
        gap[c] = r[c];
        for (int a = 0; a < n; ++a) gap[c] -= t[a].c * x[size_t(t[a].i) * columns + c];
      }
      for (int a = 0; a < n; ++a)
        for (int c = 0; c < columns; ++c)
          out[size_t(t[a].i) * columns + c] += share * w * t[a].c * gap[c];
    });
  }
};

std::vector<int> diagonal(int n) {
  std::vector<int> first(n);
  for (int i = 0; i < n; ++i) first[i] = i;
  return first;
}

}  // namespace

// ---- Envelope

Envelope::Envelope(const std::vector<int>& first) : m_first(first), m_row(first.size()) {
  size_t total = 0;
  for (size_t i = 0; i < first.size(); ++i) total += i - first[i] + 1;
  m_values.resize(total);
  double* at = m_values.data();
  for (size_t i = 0; i < first.size(); ++i) {
    m_row[i] = at - first[i];
    at += i - first[i] + 1;
  }
}

// L D L' with the inverse of D on the diagonal.
bool Envelope::factorise() {
  bool regular = true;
  for (int i = 0; i < size(); ++i) {
    double* row = m_row[i];
    const double given = row[i];
    for (int j = m_first[i]; j < i; ++j) {
      const int from = std::max(m_first[i], m_first[j]);
      row[j] -= dot(row + from, m_row[j] + from, j - from);
    }
    for (int j = m_first[i]; j < i; ++j) {
      const double scaled = row[j] * m_row[j][j];
      row[i] -= row[j] * scaled;
      row[j] = scaled;
    }
    const bool sound = row[i] > kDependent * given;
    row[i] = sound ? 1 / row[i] : 0;
    regular = regular && sound;
  }
  return regular;
}

void Envelope::solve(double* x, int columns) const {
  const auto subtractRow = [columns](double f, const double* from, double* to) {
    for (int c = 0; c < columns; ++c) to[c] -= f * from[c];
  };
  for (int i = 0; i < size(); ++i)
    for (int j = m_first[i]; j < i; ++j)
      subtractRow(m_row[i][j], x + size_t(j) * columns, x + size_t(i) * columns);
  for (int i = 0; i < size(); ++i)
    for (int c = 0; c < columns; ++c) x[size_t(i) * columns + c] *= m_row[i][i];
  for (int i = size(); i-- > 0;)
    for (int j = m_first[i]; j < i; ++j)
      subtractRow(m_row[i][j], x + size_t(i) * columns, x + size_t(j) * columns);
}

// ---- Elimination

// Looks only at the unknowns and rows that the equation comes to touch, so that a banded system
// takes linear time.
Elimination::Verdict Elimination::add(Equation equation) {
  m_touched.clear();
  const auto addTerm = [&](int i, double c) {
    if (m_work[i] == 0) {
      m_touched.push_back(i);
      if (m_pivot[i] >= 0) m_pending.push(m_pivot[i]);
    }
    m_work[i] += c;
  };
  double size = 0, left = 0;
  for (const Term& term : equation.terms) addTerm(term.i, term.c);
  for (const Term& term : equation.terms) size = std::max(size, std::abs(m_work[term.i]));

  // Rows may hold pivots of later ones, never of earlier ones.
  Row row{-1, std::move(equation.terms), std::move(equation.right)};
  row.others.clear();
  while (!m_pending.empty()) {
    const Row& earlier = m_rows[m_pending.top()];
    m_pending.pop();
    const double f = std::exchange(m_work[earlier.pivot], 0);
    if (f == 0) continue;
    for (const Term& term : earlier.others) addTerm(term.i, -f * term.c);
    subtract(row.right, f, earlier.right);
  }
  if (size == 0) return kUntouched;
  std::ranges::sort(m_touched);
  row.others.reserve(m_touched.size());
  for (int i : m_touched) {
    const double c = std::exchange(m_work[i], 0);
    if (!(std::abs(c) > kTrace * size)) continue;
    row.others.push_back({i, c});
    if (std::abs(c) > left) left = std::abs(c), row.pivot = i;
  }
  if (!(left > kVanished * size))
    return std::all_of(row.right.begin(), row.right.end(),
                       [](double r) { return std::abs(r) <= NQ_tol_dist; })
               ? kHolds
               : kDepends;

  const auto pivot = std::find_if(row.others.begin(), row.others.end(),
                                  [&](const Term& term) { return term.i == row.pivot; });
  const double scale = 1 / pivot->c;
  row.others.erase(pivot);
  for (Term& term : row.others) term.c *= scale;
  for (double& r : row.right) r *= scale;
  m_pivot[row.pivot] = int(m_rows.size());
  m_rows.push_back(std::move(row));
  return kTaken;
}

void Elimination::truncate(int size) {
  for (; this->size() > size; m_rows.pop_back()) m_pivot[m_rows.back().pivot] = -1;
}

Elimination::Resolved Elimination::resolve(int columns) const {
  Resolved r;
  r.unknowns.resize(m_pivot.size());
  for (size_t i = 0; i < m_pivot.size(); ++i) {
    if (m_pivot[i] >= 0) continue;
    r.unknowns[i].terms = {{int(r.free.size()), 1}};
    r.free.push_back(int(i));
  }
  Collector sum(int(r.free.size()));
  for (size_t k = m_rows.size(); k-- > 0;) {
    Equation& x = r.unknowns[m_rows[k].pivot];
    x.right = m_rows[k].right;
    x.right.resize(columns);
    for (const Term& term : m_rows[k].others) {
      const Equation& other = r.unknowns[term.i];
      for (const Term& part : other.terms) sum.add(part.i, -term.c * part.c);
      subtract(x.right, term.c, other.right);
    }
    sum.take(x.terms);
  }
  return r;
}

// ---- Minimum

bool minimise(const Elimination& hard, const std::vector<Equation>& wishes,
              const std::function<std::vector<Equation>()>& rest, int columns,
              std::vector<double>& x) {
  const Elimination::Resolved resolved = hard.resolve(columns);
  const int n = int(resolved.free.size());
  std::vector<double> y(size_t(n) * columns);
  for (int i = 0; i < n; ++i)
    std::copy_n(&x[size_t(resolved.free[i]) * columns], columns, &y[size_t(i) * columns]);

  const Reduced soft(wishes, resolved, columns);
  std::vector<int> first = diagonal(n);
  soft.widen(first);
  Envelope matrix(first);
  soft.addTo(matrix, 1);
  double largest = 0;
  for (int i = 0; i < n; ++i) largest = std::max(largest, matrix.at(i, i));
  const auto step = [&](std::vector<double>& gap) {
    matrix.solve(gap.data(), columns);
    for (size_t i = 0; i < y.size(); ++i) y[i] += gap[i];
  };
  std::vector<double> gap(y.size());
  soft.residual(y, columns, 1, gap);
  if (!matrix.factorise()) {
    const Reduced open(rest(), resolved, columns);
    const double share = largest > 0 ? kFaint * largest : 1;
    open.widen(first);
    matrix = Envelope(first);
    soft.addTo(matrix, 1);
    open.addTo(matrix, share);
    matrix.factorise();
    open.residual(y, columns, share, gap);
    step(gap);
    // A second step takes back what `rest` has spoilt.
    std::fill(gap.begin(), gap.end(), 0.0);
    soft.residual(y, columns, 1, gap);
  }
  step(gap);

  std::vector<double> result(x.size());
  for (size_t i = 0; i < resolved.unknowns.size(); ++i) {
    double* to = &result[i * columns];
    const Equation& unknown = resolved.unknowns[i];
    std::copy(unknown.right.begin(), unknown.right.end(), to);
    for (const Term& term : unknown.terms)
      for (int c = 0; c < columns; ++c) to[c] += term.c * y[size_t(term.i) * columns + c];
  }
  if (!std::all_of(result.begin(), result.end(), [](double v) { return std::isfinite(v); }))
    return false;
  x = std::move(result);
  return true;
}

}  // namespace nqi
