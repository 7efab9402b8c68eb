#pragma once

#include <atomic>
#include <vector>

#include "kr/ReferenceCount.h"
#include "nq/nq_records.h"

namespace krNQ {

struct nqCompactSplineEval;

// A spline in plain arrays. Callers read and write all fields; after writing control points or
// knots they call modified(). Threads may share one that nobody changes.
class nqCompactSpline : public kr::ReferenceCount {
 public:
  int dim = 0, deg = 0;
  int n = 0;     // spans
  int form = 0;  // 0 open, 1 closed, 2 periodic
  bool rational = false;
  int cvSize = 0;           // dim, and one more for the weight when rational
  double* cvs = nullptr;    // getNumCVs() points, not multiplied by their weights
  double* knots = nullptr;  // from -deg to n + deg; the domain is [knots[0], knots[n]]

  nqCompactSpline() = default;
  nqCompactSpline(int n, int deg, int form, int dim, bool rational);
  explicit nqCompactSpline(const nq_spline* s);
  nqCompactSpline(const nqCompactSpline& other);
  nqCompactSpline& operator=(const nqCompactSpline& other);
  nqCompactSpline& operator=(const nq_spline* s);

  // Points and knots 0, weights 1.
  void initialize(int n, int deg, int form, int dim, bool rational);
  void fromNQ(const nq_spline* s);
  nq_spline* toNQ() const;  // new; null without spans and when the knots do not rise

  int getNumCVs() const { return n ? n + deg : 0; }
  int getNumKnots() const { return n ? n + 2 * deg + 1 : 0; }
  void getDomain(double& t0, double& t1) const;
  void getBoundingBox(double* min, double* max) const;  // three values, of the control points

  // Output pointers may be null. Outside the domain closed splines wrap; open ones give the nearest
  // end and -1. A context makes evaluating at one parameter after the other faster.
  int eval(double t, double* P, double* D1 = nullptr, double* D2 = nullptr) const;
  int eval(nqCompactSplineEval* context, double t, double* P, double* D1 = nullptr,
           double* D2 = nullptr) const;
  // Evaluates up to derivative k; at a knot with the span above it or below it.
  int eval_n(nqCompactSplineEval* context, double t, bool above, int k, double* P,
             double* D1 = nullptr, double* D2 = nullptr, double* D3 = nullptr) const;

  // Weights that differ by no more than tol are left out of evaluation until modified().
  void setReallyRational(double tol) const;
  void modified() { m_equalWeights = false; }

  void print(void (*line)(const char*)) const;

 private:
  std::vector<double> m_data;  // knots, then points
  mutable std::atomic<bool> m_equalWeights = false;
};

// Contexts are borrowed for as long as an object evaluates, and serve one thread at a time. Null
// for a spline without spans.
nqCompactSplineEval* getSplineEvalCtx(const nqCompactSpline& s);
void returnSplineEvalCtx(nqCompactSplineEval* context);

}  // namespace krNQ
