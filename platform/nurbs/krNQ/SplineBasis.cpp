/*
 * Evaluates B-spline basis functions and fits control points to samples by least squares.
 * SplineBasis copies the knots and finds the few functions that count at a parameter; BasisTable
 * keeps their values for a fixed list of parameters. BandedFit turns such a table into normal
 * equations, adds smoothing, and factorises the part that belongs to the unknown points in its
 * constructor. Each solve then needs a right side and a substitution, whatever the number of
 * columns.
 */
#include "krNQ/SplineBasis.h"

#include <algorithm>
#include <cmath>

#include "nqInternal/fitting/GaussRule.h"
#include "nqInternal/fitting/LeastSquares.h"
#include "nqInternal/records/NetWalking.h"
#include "nqInternal/splines/BasisFunctions.h"
#include "nqInternal/splines/Rows.h"

// BandedFit solves the normal equations by a banded Cholesky factorisation: setting up takes
// O(samples degree²), each column O(samples degree).

namespace krNQ {

// The spline's first node marks the start of the domain, and degree - 1 knots lie before it, so
// the walk goes back before it collects.
SplineBasis::SplineBasis(const nq_spline* spline) : m_degree(spline->deg) {
  const nq_cnd* node = spline->first;
  while (node->prev) node = node->prev;
  m_knots.reserve(spline->n + 2 * m_degree - 1);
  for (; node; node = node->next) m_knots.push_back(*node->kn);
}

SplineBasis::SplineBasis(const nq_surface* surface, int dir)
    : m_degree(dir ? surface->degv : surface->degu) {
  const nqi::Direction along = nqi::kDirections[dir];
  const nq_snd* node = surface->first;
  while (node->*along.prev) node = node->*along.prev;
  for (; node; node = node->*along.next) m_knots.push_back(*(node->*along.kn));
}

// Averages the knots that govern the point: for degree 2 and knots 0 0 1 1, point 1 gets (0 + 1) /
// 2 = 0.5.
double SplineBasis::greville(int i) const {
  double sum = 0;
  for (int k = 0; k < m_degree; ++k) sum += m_knots[i + k];
  return sum / m_degree;
}

// The search leaves out the first and last knots of the domain, which keeps the result in range
// for any t. For domain knots 0 1 1 2 and t = 1 it gives span 2, past the empty one. With 0 1 1
// and t = 1 it lands on the empty last span, and the loop steps back to span 0.
int SplineBasis::spanAt(double t) const {
  const double* domain = m_knots.data() + m_degree - 1;
  int span = int(std::upper_bound(domain + 1, domain + spans(), t) - domain) - 1;
  while (span > 0 && !(domain[span] < domain[span + 1])) --span;
  return span;
}

int SplineBasis::evaluate(double t, int order, double* values) const {
  // Written so that a t that is not a number becomes the start.
  t = t > start() ? std::min(t, end()) : start();
  const int span = spanAt(t);
  nqi::basis(m_degree, m_knots.data() + span, t, order, values);
  // On span s the functions s ... s + degree can differ from 0, so the span's number is also the
  // index of the first.
  return span;
}

// Each sample takes degree + 1 values, however many functions there are. m_width is used for the
// size of m_values and has to stay declared before it.
BasisTable::BasisTable(const SplineBasis& basis, std::span<const double> parameters)
    : m_width(basis.degree() + 1),
      m_first(parameters.size()),
      m_values(parameters.size() * m_width) {
  for (size_t i = 0; i < parameters.size(); ++i)
    m_first[i] = basis.evaluate(parameters[i], 0, &m_values[i * m_width]);
}

// Rows are written while points are still being read, so out must not overlap them.
void BasisTable::blend(const double* points, int columns, double* out) const {
  if (columns == 3) {  // a sum that stays in registers is several times as fast
    for (int s = 0; s < size(); ++s, out += 3) {
      const double* P = points + size_t(first(s)) * 3;
      double x = 0, y = 0, z = 0;
      for (double value : values(s)) {
        x += value * P[0], y += value * P[1], z += value * P[2];
        P += 3;
      }
      out[0] = x, out[1] = y, out[2] = z;
    }
    return;
  }
  std::fill_n(out, m_first.size() * columns, 0.0);
  for (int s = 0; s < size(); ++s, out += columns) {
    const double* from = points + size_t(first(s)) * columns;
    for (double value : values(s)) {
      nqi::addMultiple(value, from, out, columns);
      from += columns;
    }
  }
}

// m_band covers the held points too, since their products are needed in solve and pull; m_factors
// covers the unknown ones alone. With 8 points of degree 3 and one held at each end, the unknowns
// are 1 ... 6, and row 5 of the factors starts at column 2. Holding more points than there are
// leaves an empty range.
BandedFit::BandedFit(const SplineBasis& basis, std::span<const double> parameters,
                     const BandedFitOptions& options)
    : m_table(basis, parameters),
      m_count(basis.count()),
      m_width(basis.degree() + 1),
      m_from(options.heldAtStart),
      m_to(std::max(m_from, m_count - options.heldAtEnd)),
      m_band(size_t(m_count) * m_width) {
  for (int s = 0; s < m_table.size(); ++s) add(m_table.first(s), m_table.values(s).data(), 1);
  if (options.smooth1 > 0 || options.smooth2 > 0) addSmoothing(basis, options);

  std::vector<int> first(m_to - m_from);
  for (int i = 0; i < int(first.size()); ++i) first[i] = std::max(0, i - basis.degree());
  m_factors = std::make_unique<nqi::Envelope>(first);
  for (int i = 0; i < int(first.size()); ++i)
    for (int j = first[i]; j <= i; ++j) m_factors->at(i, j) = product(m_from + i, m_from + j);
  m_determined = m_factors->factorise();
}

BandedFit::~BandedFit() = default;

// The matrix is symmetric, so a row keeps its diagonal first and then the products with the points
// before it. For first = 4, a = 2, b = 0 the product of points 6 and 4 goes to row 6, place 2.
void BandedFit::add(int first, const double* values, double weight) {
  for (int a = 0; a < m_width; ++a) {
    double* row = &m_band[size_t(first + a) * m_width];
    const double factor = weight * values[a];
    for (int b = 0; b <= a; ++b) row[a - b] += factor * values[b];
  }
}

void BandedFit::addSmoothing(const SplineBasis& basis, const BandedFitOptions& options) {
  // A Gauss rule of p points is exact up to degree 2p - 1, and the squared first derivative of a
  // span has degree 2p - 2 at most.
  const nqi::GaussRule& rule = nqi::gaussRule(std::min(basis.degree(), 64));
  const int order = options.smooth2 > 0 ? 2 : 1;
  std::vector<double> values(3 * m_width);
  for (int span = 0; span < basis.spans(); ++span) {
    const double start = basis.knot(span), width = basis.knot(span + 1) - start;
    for (size_t g = 0; width > 0 && g < rule.x.size(); ++g) {
      const int first = basis.evaluate(start + width * rule.x[g], order, values.data());
      // The row of plain values comes first in the buffer and is skipped: smoothing acts on
      // derivatives.
      add(first, &values[m_width], width * rule.w[g] * options.smooth1);
      if (order == 2) add(first, &values[2 * m_width], width * rule.w[g] * options.smooth2);
    }
  }
}

// i and j may differ by the degree at most; beyond that the place would belong to another row.
double BandedFit::product(int i, int j) const {
  return m_band[size_t(std::max(i, j)) * m_width + std::abs(i - j)];
}

void BandedFit::pull(int i, const double* samples, int columns, const double* points,
                     double* out) const {
  std::fill_n(out, columns, 0.0);
  const auto addRow = [&](double factor, const double* rows, int row) {
    nqi::addMultiple(factor, rows + size_t(row) * columns, out, columns);
  };
  for (int s = 0; s < m_table.size(); ++s)
    if (const int k = i - m_table.first(s); k >= 0 && k < m_width)
      addRow(m_table.values(s)[k], samples, s);
  for (int j = std::max(i - m_width + 1, 0); j < std::min(i + m_width, m_count); ++j)
    addRow(-product(i, j), points, j);
}

bool BandedFit::solve(const double* samples, int columns, double* points) const {
  if (!m_determined) return false;
  if (m_from == m_to) return true;
  std::vector<double> right(size_t(m_count) * columns);
  const auto addRow = [&](double factor, const double* from, int to) {
    nqi::addMultiple(factor, from, &right[size_t(to) * columns], columns);
  };
  for (int s = 0; s < m_table.size(); ++s) {
    int i = m_table.first(s);
    for (double value : m_table.values(s)) addRow(value, samples + size_t(s) * columns, i++);
  }
  // Held points are known, so their share moves to the right side. They reach the unknowns up to
  // `degree` places away.
  for (int held = 0; held < m_count; ++held) {
    if (held >= m_from && held < m_to) continue;
    for (int i = std::max(m_from, held - m_width + 1); i < std::min(m_to, held + m_width); ++i)
      addRow(-product(i, held), points + size_t(held) * columns, i);
  }

  // The solution is made in the buffer and copied out after the test, which is why a failure
  // leaves the points as they were.
  const std::span unknown(&right[size_t(m_from) * columns], size_t(m_to - m_from) * columns);
  m_factors->solve(unknown.data(), columns);
  if (!std::ranges::all_of(unknown, [](double x) { return std::isfinite(x); })) return false;
  std::ranges::copy(unknown, points + size_t(m_from) * columns);
  return true;
}

}  // namespace krNQ
