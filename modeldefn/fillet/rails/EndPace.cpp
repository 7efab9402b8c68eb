#include "modeldefn/fillet/rails/EndPace.h"

#include <set>

#include "krNQ/SplineBasis.h"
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

// The spline with new pieces at ends where it stands still. The others stay: at joints of pieces
// the pace may jump, which a fit of the whole doesn't follow.
krNQ::OwnedSpline withNewEnds(const nq_spline* spline, double tol) {
  const krNQ::SplineBasis basis(spline);
  std::vector<double> joints{basis.knot(0)};
  for (int i = 1; i <= basis.spans(); ++i)
    if (i == basis.spans() || basis.knot(i + basis.degree() - 1) == basis.knot(i))
      joints.push_back(basis.knot(i));
  const std::set<double> cuts{joints[0], joints[1], *(joints.end() - 2), joints.back()};
  const krNQ::OwnedCurve parts(nq_bld_crv(spline->dim));
  for (auto cut = cuts.begin(); std::next(cut) != cuts.end(); ++cut) {
    krNQ::OwnedSpline part(nq_bs_trim(*cut, *std::next(cut), spline));
    if (!part) continue;
    Piece piece(part);
    if (piece.isPoint()) continue;
    if (!piece.leavesItsEnds()) part = piece.fit(tol);
    if (!part) return {};
    if (spline->dim < part->dim) nq_bs_dim_down(part, spline->dim);
    nq_crv_app_bs(parts, part.release());
  }
  return singleSpline(parts);
}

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
    if (Piece(spline).isPoint()) continue;
    krNQ::OwnedSpline next = withNewEnds(spline, tol);
    if (!next) return {};
    if (result)
      nq_crv_app_bs(result, next.release());
    else
      result.reset(nq_crv_bs(next.release()));
  }
  return result;
}

}  // namespace msf
