#pragma once

#include <memory>
#include <span>
#include <vector>

#include "nq/nq_records.h"

namespace nqi {
class Envelope;
}

// The basis functions of a knot vector, for callers that use them at the same parameters again and
// again. All classes copy what they need; several threads may use one object.

namespace krNQ {

// Degree and knots of a spline or of one direction of a surface. Weights play no part.
class SplineBasis {
 public:
  explicit SplineBasis(const nq_spline* spline);
  SplineBasis(const nq_surface* surface, int dir);  // 0 u, 1 v

  int degree() const { return m_degree; }
  int spans() const { return count() - m_degree; }                  // empty ones included
  int count() const { return int(m_knots.size()) - m_degree + 1; }  // of functions
  // Knot i of 1 - degree ... count - 1; 0 is the domain's start, spans() its end.
  double knot(int i) const { return m_knots[i + m_degree - 1]; }
  double start() const { return knot(0); }
  double end() const { return knot(spans()); }
  // Where control point i lies on a line that is run through at constant speed.
  double greville(int i) const;

  // The last span that begins at or before t and is not empty; the domain's first or last one for a
  // t outside.
  int spanAt(double t) const;
  // Writes the degree + 1 functions that may differ from 0 at t, then `order` rows of their
  // derivatives, and returns the index of the first. t is brought into the domain.
  int evaluate(double t, int order, double* values) const;

 private:
  int m_degree;
  std::vector<double> m_knots;
};

// The values of a basis at fixed parameters: a banded matrix.
class BasisTable {
 public:
  BasisTable(const SplineBasis& basis, std::span<const double> parameters);

  int size() const { return int(m_first.size()); }
  int first(int sample) const { return m_first[sample]; }
  std::span<const double> values(int sample) const {
    return {m_values.data() + size_t(sample) * m_width, size_t(m_width)};
  }
  // The points at the parameters, from control points. Both are rows of `columns` numbers.
  void blend(const double* points, int columns, double* out) const;

 private:
  int m_width;
  std::vector<int> m_first;
  std::vector<double> m_values;
};

struct BandedFitOptions {
  int heldAtStart = 0, heldAtEnd = 0;  // control points that stay
  double smooth1 = 0, smooth2 = 0;     // weights of the integrals of the squared derivatives
};

// Least squares of polynomial splines through samples at fixed parameters. The matrix is factorised
// once and serves any number of curves.
class BandedFit {
 public:
  BandedFit(const SplineBasis& basis, std::span<const double> parameters,
            const BandedFitOptions& options = {});
  ~BandedFit();

  const BasisTable& table() const { return m_table; }
  // Whether the samples decide all control points that are not held.
  bool determined() const { return m_determined; }
  // Samples and control points are rows of `columns` numbers. False, with the points unchanged,
  // when they are not determined or numbers are not finite. When no point is held, the points may
  // take the place of the samples.
  bool solve(const double* samples, int columns, double* points) const;
  // What is left of the normal equation of control point i: how the samples and the smoothing pull
  // on it, which is 0 for a point that has been solved.
  void pull(int i, const double* samples, int columns, const double* points, double* out) const;
  double stiffness(int i) const { return product(i, i); }  // the change of that pull as it moves

 private:
  void add(int first, const double* values, double weight);
  void addSmoothing(const SplineBasis& basis, const BandedFitOptions& options);
  double product(int i, int j) const;

  BasisTable m_table;
  int m_count, m_width, m_from, m_to;  // points m_from ... m_to - 1 are unknown
  std::vector<double> m_band;          // of the normal equations of all points, by rows
  std::unique_ptr<nqi::Envelope> m_factors;
  bool m_determined = true;
};

}  // namespace krNQ
