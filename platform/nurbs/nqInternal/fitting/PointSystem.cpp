#include "nqInternal/fitting/PointSystem.h"

#include <algorithm>
#include <cmath>

#include "nqInternal/records/Allocation.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/SurfaceArrays.h"
#include "nqInternal/splines/SurfacePartials.h"

// A point or derivative of a spline is linear in its control points, with the basis functions as
// factors (the weights stay as they are). So every condition is a sparse equation, and
// LeastSquares.h does the solving. All coordinates share one matrix until a condition counts in one
// direction only.

namespace nqi {
namespace {

constexpr int kMostOrders = 10;  // of derivatives of rational shapes, which never end

// The last span that begins at t or less than the tolerance behind it; t is brought into it.
int spanAt(const SplineArrays& axis, double& t) {
  const int k = span(axis, t + NQ_tol_knot);
  if (k >= 0) t = std::min(std::max(t, axis.knot(k)), axis.knot(k + 1));
  return k;
}

}  // namespace

PointSystem::PointSystem(nq_ob* geometry) : m_geometry(geometry) {
  bool rational;
  if (geometry->kind == NQ_K_BS) {
    auto* s = static_cast<nq_spline*>(geometry);
    m_dim = s->dim;
    rational = s->rat;
    m_axis[0] = load(s);
    m_points[0] = m_axis[0].points();
    for (nq_cnd* node = s->first; node; node = node->next) m_crd.push_back(node->crd);
  } else {
    auto* s = static_cast<nq_surface*>(geometry);
    m_dim = s->dim;
    rational = s->ratu || s->ratv;
    const SurfaceArrays net = load(s);
    for (int dir : {0, 1}) {
      m_axis[dir] = {0, net.deg[dir], net.n[dir], 0, 0, net.t[dir], {}};
      m_points[dir] = net.points(dir);
    }
    for (nq_snd* row = s->first; row; row = row->nu)
      for (nq_snd* node = row; node; node = node->nv) m_crd.push_back(node->crd);
  }
  m_axis[0].P.clear();
  if (rational)
    for (const double* crd : m_crd) m_weights.push_back(crd[m_dim]);
  m_held.resize(m_crd.size());
  m_next.resize(m_crd.size());
  for (size_t i = 0; i < m_crd.size(); ++i) m_next[i] = int(i);
}

int PointSystem::form(int dir) const {
  if (m_geometry->kind == NQ_K_BS) return static_cast<nq_spline*>(m_geometry)->form;
  auto* s = static_cast<nq_surface*>(m_geometry);
  return dir == 0 ? s->formu : s->formv;
}

// ---- Unknowns

int PointSystem::root(int i) const {
  while (m_next[i] != i) i = m_next[i];
  return i;
}
void PointSystem::join(int a, int b) {
  a = root(a), b = root(b);
  m_next[std::max(a, b)] = std::min(a, b);
}
void PointSystem::holdRows(int dir, int from, int to) {
  for (int i = std::max(from, 0); i < std::min(to, m_points[dir]); ++i)
    for (int j = 0; j < m_points[1 - dir]; ++j) dir == 0 ? hold(i, j, true) : hold(j, i, true);
}
void PointSystem::joinRows(int dir, int from, int rows) {
  for (int i = 0; i < rows; ++i)
    for (int j = 0; j < m_points[1 - dir]; ++j)
      dir == 0 ? join(index(i, j), index(from + i, j)) : join(index(j, i), index(j, from + i));
  m_joined[dir] = true;
}
void PointSystem::joinEdge(int dir, int row) {
  for (int j = 1; j < m_points[1 - dir]; ++j)
    dir == 0 ? join(index(row, 0), index(row, j)) : join(index(0, row), index(j, row));
}

void PointSystem::number() {
  const int count = int(m_crd.size());
  m_source.resize(count);
  for (int i = 0; i < count; ++i) m_source[i] = i;
  std::vector<bool> held(count);
  for (int i = 0; i < count; ++i)
    if (const int r = root(i); m_held[i] && !held[r]) {
      held[r] = true;
      m_source[r] = i;
    }
  // Counting first along the shorter direction keeps the matrix narrow.
  m_unknown.assign(count, -1);
  const int along = m_points[0] < m_points[1] ? 0 : 1;
  for (int a = 0; a < m_points[1 - along]; ++a)
    for (int b = 0; b < m_points[along]; ++b) {
      const int i = along == 0 ? index(b, a) : index(a, b), r = root(i);
      if (!held[r] && m_unknown[r] < 0) m_unknown[r] = m_unknowns++;
      m_unknown[i] = m_unknown[r];
    }
  for (int i = 0; i < count; ++i) m_source[i] = m_source[root(i)];
  m_elimination = std::make_unique<Elimination>(m_unknowns);
}

int PointSystem::freedoms() const {
  return m_unknowns * m_dim - m_elimination->size() * (m_split ? 1 : m_dim);
}

// ---- Conditions

bool PointSystem::derivative(const double* t, const int* d, double factor, Terms& out) const {
  const int directions = m_geometry->kind == NQ_K_BS ? 1 : 2;
  int order[2] = {}, at[2] = {}, count[2] = {1, 1};
  double one = 1;
  std::vector<double> N[2];
  for (int dir = 0; dir < directions; ++dir) {
    double parameter = t[dir];
    order[dir] = d ? d[dir] : 0;
    if (!std::isfinite(parameter) || order[dir] < 0) return false;
    if (m_weights.empty() && order[dir] > m_axis[dir].deg) return true;  // nothing is left
    if (order[dir] > kMostOrders && !m_weights.empty()) return false;
    at[dir] = spanAt(m_axis[dir], parameter);
    if (at[dir] < 0) return false;
    count[dir] = m_axis[dir].deg + 1;
    N[dir].resize(size_t(count[dir]) * (order[dir] + 1));
    basis(m_axis[dir].deg, &m_axis[dir].t[at[dir]], parameter, order[dir], N[dir].data());
  }
  const double* Nu = N[0].data();
  const double* Nv = directions == 2 ? N[1].data() : &one;
  const auto point = [&](int k) { return index(at[0] + k / count[1], at[1] + k % count[1]); };
  const int functions = count[0] * count[1];
  if (out.empty()) out.reserve(functions);
  if (m_weights.empty()) {
    for (int k = 0; k < functions; ++k)
      out.push_back({point(k), factor * Nu[order[0] * count[0] + k / count[1]] *
                                   Nv[order[1] * count[1] + k % count[1]]});
    return true;
  }
  // The functions times their weights, and the sum of weights, as one homogeneous point.
  std::vector<double> all;
  for (int p = 0; p <= order[0]; ++p)
    for (int q = 0; q <= order[1]; ++q) {
      double sum = 0;
      for (int k = 0; k < functions; ++k) {
        all.push_back(m_weights[point(k)] * Nu[p * count[0] + k / count[1]] *
                      Nv[q * count[1] + k % count[1]]);
        sum += all.back();
      }
      all.push_back(sum);
    }
  dehomogenise(functions, order[0], order[1], order[0] + order[1], all.data());
  for (int k = 0; k < functions; ++k)
    out.push_back({point(k), factor * all[all.size() - functions - 1 + k]});
  return true;
}

void PointSystem::split() {
  if (m_split) return;
  m_split = true;
  m_elimination = std::make_unique<Elimination>(m_unknowns * m_dim);
  std::vector<Equation> all;
  for (const Condition& condition : m_demands) equations(condition, all);
  for (Equation& equation : all) m_elimination->add(std::move(equation));
}

void PointSystem::equations(const Condition& condition, std::vector<Equation>& out) const {
  std::vector<double> value = condition.value;
  value.resize(m_dim);
  for (const Term& term : condition.terms)
    if (m_unknown[term.i] < 0)
      for (int c = 0; c < m_dim; ++c) value[c] -= term.c * m_crd[m_source[term.i]][c];

  if (!m_split) {
    Equation e{{}, std::move(value), condition.weight};
    e.terms.reserve(condition.terms.size());
    for (const Term& term : condition.terms)
      if (m_unknown[term.i] >= 0) e.terms.push_back({m_unknown[term.i], term.c});
    out.push_back(std::move(e));
    return;
  }
  const auto add = [&](const double* direction) {
    Equation e{{}, std::vector<double>(columns()), condition.weight};
    for (int c = 0; c < m_dim; ++c) {
      if (direction[c] == 0) continue;
      e.right[0] += direction[c] * value[c];
      for (const Term& term : condition.terms)
        if (m_unknown[term.i] >= 0)
          e.terms.push_back({m_unknown[term.i] * m_dim + c, term.c * direction[c]});
      for (const Term& symbol : condition.symbols)
        e.right[1 + symbol.i * m_dim + c] -= symbol.c * direction[c];
    }
    out.push_back(std::move(e));
  };
  if (!condition.along.empty()) return add(condition.along.data());
  std::vector<double> axis(m_dim);
  for (int c = 0; c < m_dim; ++c) {
    axis[c] = 1;
    add(axis.data());
    axis[c] = 0;
  }
}

int PointSystem::demand(std::span<Condition> conditions) {
  for (const Condition& condition : conditions) {
    if (!condition.along.empty() || !condition.symbols.empty()) split();
    for (const Term& symbol : condition.symbols) m_vectors = std::max(m_vectors, symbol.i + 1);
  }
  std::vector<Equation> all;
  for (const Condition& condition : conditions) equations(condition, all);
  const int before = m_elimination->size();
  bool touched = false;
  for (Equation& equation : all) {
    const Elimination::Verdict verdict = m_elimination->add(std::move(equation));
    touched = touched || verdict != Elimination::kUntouched;
    if (verdict != Elimination::kDepends) continue;
    m_elimination->truncate(before);
    return 3;
  }
  if (!touched) return 2;
  std::ranges::move(conditions, std::back_inserter(m_demands));
  return 0;
}

void PointSystem::wish(Condition condition) {
  if (!condition.along.empty()) split();
  m_wishes.push_back(std::move(condition));
}

std::vector<PointSystem::Condition> PointSystem::rest() const {
  std::vector<Condition> all;
  bool fresh = true;
  for (size_t i = 0; i < m_crd.size(); ++i) {
    if (m_unknown[i] < 0 || m_source[i] != int(i)) continue;
    all.push_back({{{int(i), 1}}, {m_crd[i], m_crd[i] + m_dim}});
    for (double x : all.back().value) fresh = fresh && x == 0;
  }
  if (!fresh) return all;
  // Being pulled to the origin would make the result depend on where the model lies.
  all.clear();
  const auto pair = [&](int a, int b) {
    if (m_unknown[a] != m_unknown[b]) all.push_back({{{a, 1}, {b, -1}}, {}});
  };
  for (int i = 0; i < m_points[0]; ++i)
    for (int j = 0; j < m_points[1]; ++j) {
      if (i) pair(index(i - 1, j), index(i, j));
      if (j) pair(index(i, j - 1), index(i, j));
    }
  return all;
}

// ---- Solving

bool PointSystem::minimum(std::vector<double>& x) const {
  const int width = columns();
  x.assign(size_t(m_unknowns) * (m_split ? m_dim : 1) * width, 0);
  for (size_t i = 0; i < m_crd.size(); ++i)
    for (int c = 0; c < m_dim && m_unknown[i] >= 0; ++c)
      x[m_split ? (size_t(m_unknown[i]) * m_dim + c) * width : size_t(m_unknown[i]) * width + c] =
          m_crd[m_source[i]][c];
  const auto all = [this](const std::vector<Condition>& conditions) {
    std::vector<Equation> result;
    result.reserve(conditions.size());
    for (const Condition& condition : conditions) equations(condition, result);
    return result;
  };
  return minimise(
      *m_elimination, all(m_wishes), [&] { return all(rest()); }, width, x);
}

void PointSystem::changed() {
  nq_boxdel(m_geometry);
  const auto check = [](int& form, bool joined) {
    if (form > 0 && !joined) form = -2;
  };
  if (m_geometry->kind == NQ_K_BS)
    return check(static_cast<nq_spline*>(m_geometry)->form, m_joined[0]);
  check(static_cast<nq_surface*>(m_geometry)->formu, m_joined[0]);
  check(static_cast<nq_surface*>(m_geometry)->formv, m_joined[1]);
}

bool PointSystem::solve() {
  std::vector<double> x;
  if (!minimum(x)) return false;
  const size_t width = columns();
  for (size_t i = 0; i < m_crd.size(); ++i) {
    if (m_unknown[i] < 0) {
      if (m_source[i] != int(i)) std::copy_n(m_crd[m_source[i]], m_dim, m_crd[i]);
      continue;
    }
    for (int c = 0; c < m_dim; ++c)
      m_crd[i][c] = m_split ? x[(size_t(m_unknown[i]) * m_dim + c) * width]
                            : x[size_t(m_unknown[i]) * width + c];
  }
  changed();
  return true;
}

std::unique_ptr<PointSystem::Response> PointSystem::solveSymbolic() {
  split();
  std::vector<double> x;
  if (!minimum(x)) return nullptr;
  auto response = std::make_unique<Response>();
  response->geometry = m_geometry;
  response->dim = m_dim;
  response->vectors.resize(size_t(m_vectors) * m_dim);
  const size_t width = size_t(columns()) * m_dim;
  for (size_t i = 0; i < m_crd.size(); ++i) {
    if (m_unknown[i] < 0) continue;
    const auto from = x.begin() + m_unknown[i] * width;
    response->points.push_back(m_crd[i]);
    response->rows.insert(response->rows.end(), from, from + width);
  }
  changed();
  return response;
}

}  // namespace nqi
