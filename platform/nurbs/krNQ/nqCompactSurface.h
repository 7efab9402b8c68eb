#pragma once

#include <atomic>
#include <vector>

#include "kr/ReferenceCount.h"
#include "nq/nq_records.h"

namespace krNQ {

struct nqCompactSurfaceEval;

// A surface in plain arrays, see nqCompactSpline.
class nqCompactSurface : public kr::ReferenceCount {
 public:
  int dim = 0, degU = 0, degV = 0;
  int nU = 0, nV = 0;  // spans
  int formU = 0, formV = 0;
  bool rational = false;
  // Bit 1: the edge at the minimum is a point, bit 2: at the maximum. 0 until they are looked for.
  mutable int poleU = 0, poleV = 0;
  int cvSize = 0, strideU = 0, strideV = 0;
  double* cvs = nullptr;                        // point (i, j) at i strideU + j strideV
  double *knotsU = nullptr, *knotsV = nullptr;  // from -degU, -degV

  nqCompactSurface() = default;
  nqCompactSurface(int nU, int nV, int degU, int degV, int formU, int formV, int dim,
                   bool rational);
  explicit nqCompactSurface(const nq_surface* s);
  nqCompactSurface(const nqCompactSurface& other);
  nqCompactSurface& operator=(const nqCompactSurface& other);
  nqCompactSurface& operator=(const nq_surface* s);

  void initialize(int nU, int nV, int degU, int degV, int formU, int formV, int dim, bool rational);
  void fromNQ(const nq_surface* s);
  nq_surface* toNQ() const;  // new; null without spans and when the knots do not rise

  int getNumUCVs() const { return nU ? nU + degU : 0; }
  int getNumVCVs() const { return nV ? nV + degV : 0; }
  int getNumUKnots() const { return nU ? nU + 2 * degU + 1 : 0; }
  int getNumVKnots() const { return nV ? nV + 2 * degV + 1 : 0; }
  void getUDomain(double& u0, double& u1) const;
  void getVDomain(double& v0, double& v1) const;
  void getBoundingBox(double* min, double* max) const;

  // Outside the domain closed directions wrap; open ones give the nearest point and -1.
  int eval(double u, double v, double* P) const;
  int eval(double u, double v, double* P, double* Su, double* Sv) const;
  int eval(double u, double v, double* P, double* Su, double* Sv, double* Suu, double* Suv,
           double* Svv) const;
  int eval(nqCompactSurfaceEval* context, double u, double v, double* P) const;
  int eval(nqCompactSurfaceEval* context, double u, double v, double* P, double* Su,
           double* Sv) const;
  int eval(nqCompactSurfaceEval* context, double u, double v, double* P, double* Su, double* Sv,
           double* Suu, double* Suv, double* Svv) const;
  // The unit normal, its limit at poles; -1 and Su x Sv when there is none.
  int evalNormal(double u, double v, double* P, double* N) const;
  int evalNormal(nqCompactSurfaceEval* context, double u, double v, double* P, double* Su,
                 double* Sv, double* N) const;
  // Evaluates, at knot lines with the spans above them or below them.
  int eval_n(nqCompactSurfaceEval* context, double u, double v, bool aboveU, bool aboveV, double* P,
             double* Su, double* Sv) const;

  bool atPole(double u, double v) const;
  void determineSingularities() const;  // sets the pole words
  // Weights that differ by no more than tol are left out of evaluation until modified().
  void setReallyRational(double tol) const;
  void modified() { m_equalWeights = m_polesKnown = false; }

  void print(void (*line)(const char*)) const;

 private:
  bool isWeighted() const { return rational && !m_equalWeights.load(std::memory_order_relaxed); }

  std::vector<double> m_data;  // knots in u, in v, then points
  mutable std::atomic<bool> m_equalWeights = false, m_polesKnown = false;
};

// See getSplineEvalCtx.
nqCompactSurfaceEval* getSurfaceEvalCtx(const nqCompactSurface& s);
void returnSurfaceEvalCtx(nqCompactSurfaceEval* context);

}  // namespace krNQ
