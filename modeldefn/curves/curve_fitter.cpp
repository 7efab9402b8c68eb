#include "modeldefn/curves/curve_fitter.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/splines.h"
#include "nq/nq_fit.h"

namespace krModelDefn {

using krLinear::Point;
using krNQ::nqCompactSpline;

namespace {

Point startOf(const b_spline_curve& piece) { return piece.evalPoint(piece.domain().min()); }
Point endOf(const b_spline_curve& piece) { return piece.evalPoint(piece.domain().max()); }

void moveEnd(b_spline_curve& piece, bool last, const Point& to) {
  nqCompactSpline spline = piece.getSpline();
  if (!spline.n) return;
  clamp_end_knots(spline);
  const size_t index = last ? spline.getNumCVs() - 1 : 0;
  nq_V_copy(&to.x, spline.cvs + index * spline.cvSize, spline.dim);
  spline.form = 0;
  piece.replaceSpline(spline);
}

// A polynomial spline of that degree; no spans if the tolerance can't be held.
nqCompactSpline approximate(const nqCompactSpline& spline, int degree, double tolerance) {
  const krNQ::OwnedSpline source(spline.toNQ());
  if (!source) return {};
  nq_spline* sources[] = {source.get()};
  nq_spline* target = nq_bld_bs(spline.dim, nullptr, nullptr, 0, degree, 1, 0);
  nq_set_bs_unif_kn(target, spline.knots[0], spline.knots[spline.n]);
  const bool held = nq_bs_cmp_lsq_fit_cmp_bs(1, sources, tolerance, &target) == 0;
  const krNQ::OwnedSpline result(target);
  if (!held) return {};
  nq_set_form_bs(target);
  return nqCompactSpline(target);
}

}  // namespace

curve_fitter& curve_fitter::operator=(const curve_fitter& other) {
  if (this == &other) return *this;
  m_table = other.m_table;
  m_toleranceShare = other.m_toleranceShare;
  m_degree = other.m_degree;
  reset();
  return *this;
}

double curve_fitter::getFitTolerance() const {
  return m_toleranceShare * (m_table ? *m_table : defaultToleranceTable()).getFitTolerance();
}

bool curve_fitter::fitCurve(const curve* fitted) {
  if (!fitted) return false;
  if (m_domain.hasLowerBound() || m_domain.hasUpperBound()) return fitted->fitCurve(*this);
  setDomain(fitted);
  const bool done = fitted->fitCurve(*this);
  m_domain.setUnbounded();
  return done;
}

void curve_fitter::reset() {
  m_domain.setUnbounded();
  m_exact = true;
  m_curves.clear();
}

void curve_fitter::addSpline(kr::Reference<b_spline_curve> piece, bool exact) {
  if (!piece) return;
  m_exact = m_exact && exact;
  raise_degree(piece.get(), m_degree);
  m_curves.append(std::move(piece));
}

void curve_fitter::addSpline(const curve_fitter& other) {
  for (int i = 0, count = other.getNumCurves(); i < count; ++i)
    addSpline(other.m_curves[i], other.m_exact);
}

bool curve_fitter::addSpline(const nqCompactSpline& spline, b_spline_curve_form form, bool exact) {
  if (!spline.n) return false;
  addSpline(create_b_spline_curve(spline, form, false), exact);
  return true;
}

bool curve_fitter::addAsAllowed(const nqCompactSpline& spline, b_spline_curve_form form,
                                bool exact) {
  if (!m_table) return false;
  if ((isDegreeSet() && m_degree < spline.deg) ||
      (spline.rational && !m_table->getAllowRationalCurves())) {
    const int degree = isDegreeSet() ? m_degree : 3;
    constexpr double kUnlessTold = 1e-6;  // as good as exact
    nqCompactSpline polynomial;
    if (!m_table->isFitToleranceSet())
      polynomial = approximate(spline, degree, kUnlessTold * m_toleranceShare);
    if (!polynomial.n)
      polynomial = approximate(spline, degree, getFitTolerance() * (exact ? 1 : 0.5));
    return addSpline(polynomial, UnspecifiedSplineForm, false);
  }
  if (spline.form != 2 || m_table->getAllowPeriodicCurves()) return addSpline(spline, form, exact);
  nqCompactSpline closed = spline;
  clamp_end_knots(closed);
  closed.form = 1;
  return addSpline(closed, UnspecifiedSplineForm, exact);
}

bool curve_fitter::isSingleCurve() const {
  for (int i = 1; i < getNumCurves(); ++i)
    if (!equivalent(endOf(*m_curves[i - 1]), startOf(*m_curves[i]), getFitTolerance()))
      return false;
  return !m_curves.isEmpty();
}

void curve_fitter::makeSingleCurve() {
  if (isSingleCurve()) return;
  for (int i = 1; i < getNumCurves(); ++i) {
    const Point joint = combine(endOf(*m_curves[i - 1]), startOf(*m_curves[i]));
    moveEnd(*m_curves[i - 1], true, joint);
    moveEnd(*m_curves[i], false, joint);
    m_exact = false;
  }
}

kr::Reference<b_spline_curve> curve_fitter::getSingleCurve() const {
  if (getNumCurves() == 1) return m_curves.front();
  std::vector<nqCompactSpline> pieces;
  pieces.reserve(m_curves.size());
  for (const auto& piece : m_curves) pieces.push_back(piece->getSpline());
  const nqCompactSpline joined = join_splines(pieces);
  return joined.n ? create_b_spline_curve(joined, UnspecifiedSplineForm, false) : nullptr;
}

}  // namespace krModelDefn
