/*
 * Fits a polynomial B-spline surface to an evaluator. With spans in the settings there is one fit
 * with equal spans. Otherwise `knotsAlong` fits two curves in each direction to find where knots
 * are needed, and a loop fits the surface and halves the spans until the tolerance holds or a
 * direction has too many. `unit_square_fit` stands between the evaluator and the fitter, which
 * works on [0, 1] in both directions, and puts the result back on the evaluator's domains.
 */
#include "modeldefn/fit/surface_sampling.h"

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "modeldefn/fit/surface_iso_eval.h"
#include "modeldefn/surfalign/fit/BlackBoxFit.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;

using impl::surface_iso_eval;

namespace {

// Bounds for what never fits. The surfaces of the tests need less than half of either.
constexpr int kMostSpans = 120, kMostIterations = 6;

// Compares the start with the places at 1/5, 2/5, 3/5 and 4/5 of the domain. The end is left out:
// on a closed edge it equals the start and would tell nothing.
bool isPoint(const surface_iso_eval& edge, double tolerance) {
  parametric_domain domain;
  edge.getDomain(domain);
  Point start, p;
  Vector d1, d2;
  edge.eval(domain.min(), &start, &d1, &d2);
  for (int fifths = 1; fifths < 5; ++fifths) {
    edge.eval(domain.min() + domain.size() * fifths / 5, &p, &d1, &d2);
    if (!equivalent(start, p, tolerance)) return false;
  }
  return true;
}

// A spline on [0, 1] with the knots that both edges of that direction need; null if a fit fails.
krNQ::OwnedSpline knotsAlong(const surface_evaluator& source, surface_iso_eval::running running,
                             int degree, double tolerance) {
  point_fitter_settings settings;
  settings.setFitDegree(degree);
  settings.setRational(false);
  settings.setFitDerivatives(false);
  settings.setFitTolerance(tolerance / 10);  // the inside may need more than the edges

  const parametric_domain across = surface_iso_eval(source, running, 0).fixedDomain();
  krNQ::OwnedSpline edges[2];
  for (int side : {0, 1}) {
    // An edge that is a point tells nothing; a curve near the middle takes its place.
    double fixed = side ? across.max() : across.min();
    // Across [0, 10] the substitutes lie at 4.5 and 5.5, so if both edges are points, as at the
    // poles of a sphere, there are still two different curves.
    if (isPoint({source, running, fixed}, tolerance / 100))
      fixed = across.min() + (side ? 0.55 : 0.45) * across.size();
    nqCompactSpline edge;  // only its knots count, so it may miss its tolerance
    sample_and_fit_spline_curve_to_points(surface_iso_eval(source, running, fixed), settings, edge);
    edges[side].reset(edge.toNQ());
  }
  // From here on the first spline stands for both, and a nonzero result counts as a failure.
  if (!edges[0] || !edges[1] || nq_bs_compat(edges[0], edges[1]) != 0) return {};
  nq_bs_chv_ln01(edges[0]);
  return std::move(edges[0]);
}

void halveSpans(nq_spline* spline) {
  // The loop reads a copy because each added knot changes the spline. Knots 0 0 0 0 0.5 1 1 1 1
  // gain 0.25 and 0.75, so two spans become four; equal neighbours enclose no span and are passed
  // over.
  const nqCompactSpline before(spline);
  for (int i = 0; i < before.n; ++i)
    if (before.knots[i] < before.knots[i + 1])
      nq_bs_add_kn((before.knots[i] + before.knots[i + 1]) / 2, 1, spline);
}

// The evaluator as the surface fitter sees it, over the unit square.
class unit_square_fit {
 public:
  unit_square_fit(const surface_evaluator& source, const point_fitter_settings& settings)
      : m_source(source), m_settings(settings) {
    source.getUDomain(m_u);
    source.getVDomain(m_v);
  }

  bool hasDomains() const { return m_u.size() > 0 && m_v.size() > 0; }

  // Fits with the knots of `like`, or else with equal spans.
  bool run(const nq_surface* like, int uSpans, int vSpans, nqCompactSurface& result) {
    const int uDegree = m_settings.uDegree, vDegree = m_settings.vDegree;
    const double tolerance = m_settings.tolerance;
    int status[5] = {};
    krNQ::OwnedSurface fitted;
    const int done = zs_fit_black_box_srf(
        this, eval, like, uDegree, vDegree, std::clamp(uSpans, 1, kMostSpans),
        std::clamp(vSpans, 1, kMostSpans), std::max(uDegree, vDegree) + 1, surfalign::kPullInterior,
        std::min(m_source.maximumIterations(), kMostIterations), tolerance, 10 * tolerance, status,
        nullptr, nullptr, fitted.address());
    if (!fitted) return false;
    result.fromNQ(fitted);
    krNQ::reparameterise(result, m_u.min(), m_u.max(), m_v.min(), m_v.max());
    return done && status[4];
  }

 private:
  // The derivatives are scaled by the chain rule, since s and t run over [0, 1]. On a domain 2
  // wide and 3 high, ps is 2 su, pt is 3 sv and pst is 6 suv. A null pointer means that the value
  // isn't wanted.
  static int eval(void* data, double s, double t, double* p, double* ps, double* pt, double* pst) {
    const auto& self = *static_cast<const unit_square_fit*>(data);
    const double width = self.m_u.size(), height = self.m_v.size();
    const surface_values values(self.m_source, self.m_u.min() + s * width,
                                self.m_v.min() + t * height);
    if (p) nq_V_copy(&values.p.x, p, 3);
    if (ps) nq_V_aA(width, &values.su.x, ps, 3);
    if (pt) nq_V_aA(height, &values.sv.x, pt, 3);
    if (pst) nq_V_aA(width * height, &values.suv.x, pst, 3);
    return 0;
  }

  const surface_evaluator& m_source;
  const point_fitter_settings& m_settings;
  parametric_domain m_u, m_v;
};

}  // namespace

bool sample_and_fit_spline_surface_to_points(const surface_evaluator& source,
                                             const point_fitter_settings& settings,
                                             nqCompactSurface& result) {
  unit_square_fit fit(source, settings);
  if (!fit.hasDomains()) return false;
  // One direction is enough to take this way: 8 and 0 spans are clamped to 8 and 1 in `run`.
  if (settings.uSpans >= 1 || settings.vSpans >= 1)
    return fit.run(nullptr, settings.uSpans, settings.vSpans, result);

  const krNQ::OwnedSpline u =
      knotsAlong(source, surface_iso_eval::kAlongU, settings.uDegree, settings.tolerance);
  const krNQ::OwnedSpline v =
      knotsAlong(source, surface_iso_eval::kAlongV, settings.vDegree, settings.tolerance);
  if (!u || !v) return false;
  // Each pass doubles the spans of both directions, so the loop ends. From one span each it tries
  // 1, 2, 4 and so on up to 64; at 128 it makes a last attempt with 120 equal spans.
  for (;; halveSpans(u), halveSpans(v)) {
    const int uSpans = krNQ::numNonTrivialSpans(u), vSpans = krNQ::numNonTrivialSpans(v);
    if (uSpans > kMostSpans || vSpans > kMostSpans) return fit.run(nullptr, uSpans, vSpans, result);
    if (fit.run(krNQ::OwnedSurface(nq_bld_srf_uv_bs(3, u, v)), uSpans, vSpans, result)) return true;
  }
}

}  // namespace krModelDefn
