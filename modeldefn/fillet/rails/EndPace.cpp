#include "modeldefn/fillet/rails/EndPace.h"

#include "modeldefn/fillet/records/KernelLists.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_fit.h"

// From where it stands still, a piece moves with the square of its parameter. So it is passed anew
// with the square root, and fitted.

namespace msf {
namespace {

class Piece {
 public:
  explicit Piece(const nq_spline* spline) : m_spline(spline) {
    const double middle = speedAt(0.5);
    for (int end : {0, 1}) m_stands[end] = speedAt(end) < kStill * middle;
    for (const nq_cnd* node = spline->first; node; node = node->next)
      m_isPoint &= nq_v_dist(node->crd, spline->first->crd, spline->dim) <= NQ_tol_knot;
  }

  bool isPoint() const { return m_isPoint; }
  bool leavesItsEnds() const { return !m_stands[0] && !m_stands[1]; }

  // The piece with its new pace, over the same interval.
  krNQ::OwnedSpline fit(double tol) {
    const Interval domain = domainOf(m_spline);
    int status = 0;
    return krNQ::OwnedSpline(nq_bs_fit_pcrv(domain.t0, domain.t1, evaluate, this, tol, &status));
  }

 private:
  static constexpr double kStill = 1e-6;  // of the speed in its middle

  double speedAt(double fraction) const {
    double D[4];
    nq_eval1_1(domainOf(m_spline).at(fraction), m_spline, nullptr, D);
    return nq_v_len(D, m_spline->dim);
  }

  double oldFraction(double f) const {
    if (m_stands[0] && m_stands[1]) return std::asin(std::sqrt(f)) / (std::numbers::pi / 2);
    return m_stands[0] ? std::sqrt(f) : 1 - std::sqrt(1 - f);
  }

  static int evaluate(double t, void* data, double* P, double* T) {
    constexpr double kInside = 1e-4;  // where it shows its direction
    const Piece& piece = *static_cast<Piece*>(data);
    const Interval domain = domainOf(piece.m_spline);
    const double f = piece.oldFraction(std::clamp(domain.fractionOf(t), 0.0, 1.0));
    P[2] = 0;
    nq_eval1_0(domain.at(f), piece.m_spline, P);
    if (!T) return 0;
    T[2] = 0;
    nq_eval1_1(domain.at(std::clamp(f, kInside, 1 - kInside)), piece.m_spline, nullptr, T);
    return 0;
  }

  const nq_spline* m_spline;
  bool m_stands[2], m_isPoint = true;
};

}  // namespace

krNQ::OwnedCurve leavingItsEnds(const nq_curve* curve, double tol) {
  krNQ::OwnedCurve copy(nq_crv_copy(curve)), result;
  const OwnedCurveList pieces(nq_crvl_crv(copy, 0, 0));  // a spline may stand still at its corners
  bool isSame = true, isPoint = true;
  for (const nq_crvs* member : members(pieces)) {
    const Piece piece(member->crv->first);
    isSame &= piece.leavesItsEnds() && !piece.isPoint();
    isPoint &= piece.isPoint();
  }
  if (isSame || isPoint) return copy;
  for (const nq_crvs* member : members(pieces)) {
    const nq_spline* spline = member->crv->first;
    Piece piece(spline);
    if (piece.isPoint()) continue;
    krNQ::OwnedSpline next =
        piece.leavesItsEnds() ? krNQ::OwnedSpline(nq_bs_copy(spline)) : piece.fit(tol);
    if (!next) return {};
    if (spline->dim < next->dim) nq_bs_dim_down(next, spline->dim);
    if (result)
      nq_crv_app_bs(result, next.release());
    else
      result.reset(nq_crv_bs(next.release()));
  }
  return result;
}

}  // namespace msf
