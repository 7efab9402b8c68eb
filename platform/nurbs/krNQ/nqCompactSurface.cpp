// A value is a sum over the (degU + 1) (degV + 1) control points of its span. For bicubic surfaces
// in space there is a short cut to the derivatives, which works out the basis functions of u and v
// side by side in vector registers.

#include "krNQ/nqCompactSurface.h"

#include <cstdio>

#include "nqInternal/records/Box.h"
#include "nqInternal/records/CompactKnots.h"
#include "nqInternal/splines/KnotBasis.h"
#include "nqInternal/splines/SurfaceArrays.h"
#include "nqInternal/splines/SurfacePartials.h"

namespace krNQ {

nqCompactSurface::nqCompactSurface(int nU, int nV, int degU, int degV, int formU, int formV,
                                   int dim, bool rational) {
  initialize(nU, nV, degU, degV, formU, formV, dim, rational);
}
nqCompactSurface::nqCompactSurface(const nq_surface* s) { fromNQ(s); }
nqCompactSurface::nqCompactSurface(const nqCompactSurface& other) : kr::ReferenceCount(other) {
  *this = other;
}

nqCompactSurface& nqCompactSurface::operator=(const nqCompactSurface& other) {
  if (this == &other) return *this;
  initialize(other.nU, other.nV, other.degU, other.degV, other.formU, other.formV, other.dim,
             other.rational);
  std::copy(other.m_data.begin(), other.m_data.end(), m_data.begin());
  poleU = other.poleU, poleV = other.poleV;
  m_equalWeights = other.m_equalWeights.load();
  m_polesKnown = other.m_polesKnown.load();
  return *this;
}
nqCompactSurface& nqCompactSurface::operator=(const nq_surface* s) { return fromNQ(s), *this; }

void nqCompactSurface::initialize(int newNU, int newNV, int newDegU, int newDegV, int newFormU,
                                  int newFormV, int newDim, bool newRational) {
  const bool empty = newNU < 1 || newNV < 1 || newDegU < 1 || newDegV < 1 || newDim < 1;
  dim = newDim, degU = newDegU, degV = newDegV, formU = newFormU, formV = newFormV;
  nU = empty ? 0 : newNU, nV = empty ? 0 : newNV;
  rational = newRational;
  poleU = poleV = 0;
  cvSize = strideV = dim + rational;
  strideU = getNumVCVs() * strideV;
  const size_t numKnots = size_t(getNumUKnots()) + getNumVKnots();
  // One number more, since points are read four values at a time.
  const size_t numValues = empty ? 0 : size_t(getNumUCVs()) * getNumVCVs() * cvSize + 1;
  m_data.assign(numKnots + numValues, 0.0);
  knotsU = empty ? nullptr : m_data.data() + degU;
  knotsV = empty ? nullptr : m_data.data() + getNumUKnots() + degV;
  cvs = empty ? nullptr : m_data.data() + numKnots;
  for (size_t i = numKnots + dim; rational && i < m_data.size(); i += cvSize) m_data[i] = 1;
  modified();
}

void nqCompactSurface::fromNQ(const nq_surface* s) {
  if (!s || !s->first) return initialize(0, 0, 0, 0, 0, 0, 0, false);
  const nqi::SurfaceArrays b = nqi::loadRaw(s);
  initialize(s->nsu, s->nsv, s->degu, s->degv, s->formu, s->formv, s->dim, s->ratu || s->ratv);
  nqi::toCompactKnots(b.t[0], nU, degU, formU, knotsU - degU);
  nqi::toCompactKnots(b.t[1], nV, degV, formV, knotsV - degV);
  std::copy(b.P.begin(), b.P.end(), cvs);
  poleU = s->poleu, poleV = s->polev;
  m_polesKnown = poleU || poleV;  // else nobody may have looked
}

nq_surface* nqCompactSurface::toNQ() const {
  nqi::SurfaceArrays b;
  b.dim = cvSize;
  b.deg[0] = degU, b.deg[1] = degV;
  b.n[0] = nU, b.n[1] = nV;
  b.form[0] = formU, b.form[1] = formV;
  if (!nU || !nqi::fromCompactKnots(knotsU, nU, degU, b.t[0]) ||
      !nqi::fromCompactKnots(knotsV, nV, degV, b.t[1]))
    return nullptr;
  b.P.assign(cvs, cvs + size_t(getNumUCVs()) * getNumVCVs() * cvSize);
  for (int dir : {0, 1}) {
    nqi::SplineArrays rows = b.along(dir);
    nqi::dropSurplusKnots(rows);
    if (rows.n != b.n[dir]) b.setAlong(dir, rows);
  }
  if (!m_polesKnown) determineSingularities();
  nq_surface* s = nqi::make(b);
  s->dim = dim;
  s->ratu = s->ratv = rational;
  s->poleu = poleU, s->polev = poleV;
  return s;
}

void nqCompactSurface::getUDomain(double& u0, double& u1) const {
  u0 = nU ? knotsU[0] : 0;
  u1 = nU ? knotsU[nU] : 0;
}
void nqCompactSurface::getVDomain(double& v0, double& v1) const {
  v0 = nV ? knotsV[0] : 0;
  v1 = nV ? knotsV[nV] : 0;
}

void nqCompactSurface::getBoundingBox(double* min, double* max) const {
  nqi::Box box;
  const size_t count = size_t(getNumUCVs()) * getNumVCVs();
  for (size_t i = 0; i < count; ++i) box.add(cvs + i * cvSize, dim);
  if (box.empty()) box.add(nullptr, 0);
  std::copy_n(box.b.min, 3, min);
  std::copy_n(box.b.max, 3, max);
}

// ---- Evaluation

namespace {

// Walks the control points behind a corner.
struct ArrayPoints {
  const double *row, *at;
  int strideU, strideV;

  const double* point() const { return at; }
  void next() { at += strideV; }
  void nextRow() { at = row += strideU; }
};

// False for what is not a plain case: another degree, a parameter outside or just below a knot.
template <int K>
bool evaluateBicubic(const nqCompactSurface& s, bool weighted, double u, double v,
                     double* const* R) {
  using nqi::Pair;
  if (s.degU != 3 || s.degV != 3 || s.dim != 3 || !(u >= s.knotsU[0] && v >= s.knotsV[0]))
    return false;
  const int i = nqi::KnotBasis::findSpan(s.knotsU, s.nU, u, 1);
  const int j = nqi::KnotBasis::findSpan(s.knotsV, s.nV, v, 1);
  if (i < 0 || j < 0 ||
      !(u >= s.knotsU[i] && u <= s.knotsU[i + 1] && v >= s.knotsV[j] && v <= s.knotsV[j + 1]))
    return false;
  Pair knots[6], N[K + 1][4];
#pragma GCC unroll 6
  for (int k = 0; k < 6; ++k) knots[k] = Pair{s.knotsU[i + k - 2], s.knotsV[j + k - 2]};
  nqi::cubicBasis<K>(knots, Pair{u, v}, N);
  const double* corner = s.cvs + ptrdiff_t(i) * s.strideU + ptrdiff_t(j) * s.strideV;
  const ArrayPoints points{corner, corner, s.strideU, s.strideV};
  if (weighted)
    nqi::sumBicubic<K, true>(points, N, R);
  else
    nqi::sumBicubic<K, false>(points, N, R);
  return true;
}

// Partials up to the order K into the given pointers, in the order P, Su, Sv, Suu, Suv, Svv.
template <int K>
int evaluate(const nqCompactSurface& s, bool weighted, nqCompactSurfaceEval* context, double u,
             double v, int sideU, int sideV, double* const* R) {
  if (!s.nU) return -1;
  if constexpr (K > 0)
    if (sideU > 0 && sideV > 0 && evaluateBicubic<K>(s, weighted, u, v, R)) return 0;
  if (!context) {
    nqCompactSurfaceEval own;
    return evaluate<K>(s, weighted, &own, u, v, sideU, sideV, R);
  }
  const int inU = context->u.set(s.knotsU, s.nU, s.degU, s.formU > 0, u, sideU, K);
  const int inV = context->v.set(s.knotsV, s.nV, s.degV, s.formV > 0, v, sideV, K);
  constexpr int kPartials = (K + 1) * (K + 2) / 2;
  if (inU == -2 || inV == -2) {  // no area
    for (int i = 0; i < kPartials; ++i)
      if (R[i]) i ? nq_V_zero(R[i], s.dim) : nq_V_copy(s.cvs, R[i], s.dim);
    return -1;
  }
  const double* corner =
      s.cvs + ptrdiff_t(context->u.span()) * s.strideU + ptrdiff_t(context->v.span()) * s.strideV;
  const ArrayPoints points{corner, corner, s.strideU, s.strideV};
  const double *Nu = context->u.functions(), *Nv = context->v.functions();
  if (s.dim == 3) {
    nqi::sumInSpace<K>(points, s.degU, s.degV, Nu, Nv, weighted, R);
    return std::min(inU, inV);
  }
  const int width = s.dim + weighted;
  nqi::Scratch<4 * (K + 1) * (K + 1)> out((K + 1) * (K + 1) * width);
  nqi::contract(points, s.degU, s.degV, Nu, Nv, K, K, K, s.dim, weighted, out);
  if (weighted) nqi::dehomogenise(s.dim, K, K, K, out);
  for (int order = 0, i = 0; order <= K; ++order)
    for (int q = 0; q <= order; ++q, ++i)
      if (R[i]) nq_V_copy(out + ((order - q) * (K + 1) + q) * width, R[i], s.dim);
  return std::min(inU, inV);
}

}  // namespace

int nqCompactSurface::eval(double u, double v, double* P) const { return eval(nullptr, u, v, P); }
int nqCompactSurface::eval(double u, double v, double* P, double* Su, double* Sv) const {
  return eval(nullptr, u, v, P, Su, Sv);
}
int nqCompactSurface::eval(double u, double v, double* P, double* Su, double* Sv, double* Suu,
                           double* Suv, double* Svv) const {
  return eval(nullptr, u, v, P, Su, Sv, Suu, Suv, Svv);
}
int nqCompactSurface::eval(nqCompactSurfaceEval* context, double u, double v, double* P) const {
  return evaluate<0>(*this, isWeighted(), context, u, v, 1, 1, &P);
}
int nqCompactSurface::eval(nqCompactSurfaceEval* context, double u, double v, double* P, double* Su,
                           double* Sv) const {
  return eval_n(context, u, v, true, true, P, Su, Sv);
}
int nqCompactSurface::eval(nqCompactSurfaceEval* context, double u, double v, double* P, double* Su,
                           double* Sv, double* Suu, double* Suv, double* Svv) const {
  double* const R[] = {P, Su, Sv, Suu, Suv, Svv};
  return evaluate<2>(*this, isWeighted(), context, u, v, 1, 1, R);
}
int nqCompactSurface::eval_n(nqCompactSurfaceEval* context, double u, double v, bool aboveU,
                             bool aboveV, double* P, double* Su, double* Sv) const {
  double* const R[] = {P, Su, Sv};
  return evaluate<1>(*this, isWeighted(), context, u, v, aboveU ? 1 : -1, aboveV ? 1 : -1, R);
}

int nqCompactSurface::evalNormal(double u, double v, double* P, double* N) const {
  return evalNormal(nullptr, u, v, P, nullptr, nullptr, N);
}
int nqCompactSurface::evalNormal(nqCompactSurfaceEval* context, double u, double v, double* P,
                                 double* Su, double* Sv, double* N) const {
  if (!nU || dim != 3) return -1;
  double D[2][3], normal[3];
  const int status = eval(context, u, v, P, D[0], D[1]);
  const double lo[2] = {knotsU[0], knotsV[0]}, hi[2] = {knotsU[nU], knotsV[nV]}, uv[2] = {u, v};
  const struct {
    const nqCompactSurface& s;
    nqCompactSurfaceEval* context;
    void evaluate(const double* at, double (*S)[3]) const {
      s.eval(context, at[0], at[1], S[0], S[1], S[2], S[3], S[4], S[5]);
    }
    double inward(int dir, double x) const {
      return nqi::KnotBasis::inward(dir ? s.knotsV : s.knotsU, dir ? s.nV : s.nU, x, 1);
    }
    bool isPole(int dir, bool atMaximum) const {
      if (!s.m_polesKnown) s.determineSingularities();
      return __atomic_load_n(dir == 0 ? &s.poleU : &s.poleV, __ATOMIC_RELAXED) & (1 << atMaximum);
    }
  } surface{*this, context};
  const bool found = nqi::unitNormal(surface, lo, hi, uv, D[0], D[1], normal);
  if (Su) nq_V_copy(D[0], Su, 3);
  if (Sv) nq_V_copy(D[1], Sv, 3);
  if (N) nq_V_copy(normal, N, 3);
  return found ? status : -1;
}

// ---- Poles and weights

void nqCompactSurface::determineSingularities() const {
  // An edge is a point when all its control points are; unclamped ends have no row of their own
  // there, and no pole either.
  const auto isPoint = [&](const double* row, int count, int stride) {
    for (int i = 1; i < count; ++i)
      if (!(nq_v_dist2(row, row + ptrdiff_t(i) * stride, dim) <= NQ_tol_dist2)) return false;
    return true;
  };
  const auto word = [&](const double* knots, int n, int deg, int count, int stride, int across,
                        int strideAcross) {
    const bool atStart = knots[0] - knots[1 - deg] <= NQ_tol_knot;
    const bool atEnd = knots[n + deg - 1] - knots[n] <= NQ_tol_knot;
    return (atStart && isPoint(cvs, across, strideAcross) ? 1 : 0) |
           (atEnd && isPoint(cvs + ptrdiff_t(count - 1) * stride, across, strideAcross) ? 2 : 0);
  };
  int u = 0, v = 0;
  if (nU) {
    u = word(knotsU, nU, degU, getNumUCVs(), strideU, getNumVCVs(), strideV);
    v = word(knotsV, nV, degV, getNumVCVs(), strideV, getNumUCVs(), strideU);
  }
  // Other threads may find the same words at the same time.
  __atomic_store_n(&poleU, u, __ATOMIC_RELAXED);
  __atomic_store_n(&poleV, v, __ATOMIC_RELAXED);
  m_polesKnown = true;
}

bool nqCompactSurface::atPole(double u, double v) const {
  if (!nU) return false;
  if (!m_polesKnown) determineSingularities();
  const auto at = [](int word, const double* knots, int n, double t) {
    return ((word & 1) && std::abs(t - knots[0]) <= NQ_tol_knot) ||
           ((word & 2) && std::abs(t - knots[n]) <= NQ_tol_knot);
  };
  return at(poleU, knotsU, nU, u) || at(poleV, knotsV, nV, v);
}

void nqCompactSurface::setReallyRational(double tol) const {
  double lo = HUGE_VAL, hi = -HUGE_VAL;
  const size_t count = rational ? size_t(getNumUCVs()) * getNumVCVs() : 0;
  for (size_t i = 0; i < count; ++i) {
    const double w = cvs[i * cvSize + dim];
    lo = std::min(lo, w);
    hi = std::max(hi, w);
  }
  m_equalWeights = rational && hi - lo <= tol;
}

void nqCompactSurface::print(void (*line)(const char*)) const {
  char text[400];
  std::snprintf(text, sizeof text,
                "degrees %d, %d, %d x %d spans, dimension %d, forms %d, %d, poles %d, %d%s", degU,
                degV, nU, nV, dim, formU, formV, poleU, poleV, rational ? ", rational" : "");
  line(text);
  const auto printKnots = [&](const char* name, const double* knots, int n, int deg) {
    for (int i = -deg; n && i <= n + deg; ++i) {
      std::snprintf(text, sizeof text, "%s knot %d: %.17g", name, i, knots[i]);
      line(text);
    }
  };
  printKnots("u", knotsU, nU, degU);
  printKnots("v", knotsV, nV, degV);
  for (int i = 0; i < getNumUCVs(); ++i)
    for (int j = 0; j < getNumVCVs(); ++j) {
      int at = std::snprintf(text, sizeof text, "point %d, %d:", i, j);
      const double* P = cvs + ptrdiff_t(i) * strideU + ptrdiff_t(j) * strideV;
      for (int c = 0; c < std::min(cvSize, 15); ++c)
        at += std::snprintf(text + at, sizeof text - at, " %.17g", P[c]);
      line(text);
    }
}

nqCompactSurfaceEval* getSurfaceEvalCtx(const nqCompactSurface& s) {
  return s.nU ? new nqCompactSurfaceEval : nullptr;
}
void returnSurfaceEvalCtx(nqCompactSurfaceEval* context) { delete context; }

}  // namespace krNQ
