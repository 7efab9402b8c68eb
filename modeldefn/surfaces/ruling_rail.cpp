#include "modeldefn/surfaces/ruling_rail.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/procedural_fit.h"
#include "modeldefn/surfalign/rows/ArcLengthMap.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// The parameter of the rail's curve at u = 0, and its change up to u = 1.
std::pair<double, double> stretchOf(const ruling_rail& rail) {
  parametric_domain domain = rail.path->domain();
  if (!domain.isBounded()) domain.set(0, 1, false);
  return rail.reversed ? std::pair(domain.max(), -domain.size())
                       : std::pair(domain.min(), domain.size());
}

// All pieces as one spline; without spans if they don't meet.
nqCompactSpline singleSpline(const curve_fitter& fitted) {
  const auto single = fitted.isSingleCurve() ? fitted.getSingleCurve() : nullptr;
  return single ? single->getSpline() : nqCompactSpline();
}

// The curve's own fit, or else one that keeps its speed as well as its shape. No spans for a point.
nqCompactSpline splineOf(const ruling_rail& rail, curve_fitter& fitter, bool keepsSpeed) {
  if (!rail.path) return {};
  const curve_function values = [&](double u, Point& p, Vector* d1) {
    const ruling_rail::values at = rail.eval(u);
    p = at.p;
    if (d1) *d1 = at.d1;
  };
  const bool fitted =
      keepsSpeed ? fitter.addAsAllowed(
                       fit_function(values, {0, 1}, 3, fitter.getFitTolerance() / 2).spline,
                       UnspecifiedSplineForm, false)
                 : fitter.fitCurve(rail.path);
  if (!fitted) return {};
  nqCompactSpline spline = singleSpline(fitter);
  if (rail.reversed && !keepsSpeed) krNQ::reverse(spline);
  krNQ::reparameterise(spline, 0, 1);
  return spline;
}

// The patch's edge in space. A point gets the knots and weights of the other side, so that v runs
// evenly.
krNQ::OwnedSpline edgeOf(const ruling_rail& rail, const nqCompactSpline& own,
                         const nqCompactSpline& other) {
  krNQ::OwnedSpline edge((rail.path ? own : other).toNQ());
  if (edge && edge->dim == 2) nq_bs_dim_up(edge, 0);
  if (!edge || rail.path) return edge;
  nqCompactSpline collapsed(edge);
  for (size_t i = 0; i < size_t(collapsed.getNumCVs()); ++i)
    nq_V_copy(&rail.apex.x, collapsed.cvs + i * collapsed.cvSize, 3);
  return krNQ::OwnedSpline(collapsed.toNQ());
}

kernel_fit<nq_surface> rule(const curve_fitter& like, const ruling_rail& from,
                            const ruling_rail& to, bool keepsSpeed) {
  curve_fitter ofFirst(like), ofSecond(like);
  const nqCompactSpline first = splineOf(from, ofFirst, keepsSpeed),
                        second = splineOf(to, ofSecond, keepsSpeed);
  return {krNQ::OwnedSurface(
              nq_srf_rule(edgeOf(from, first, second), edgeOf(to, second, first), 0, 1, 1)),
          ofFirst.isExact() && ofSecond.isExact()};
}

// The greatest distance of the middles of true rulings from the patch. If it is to be cut, its own
// lines must be the true ones too, with v running evenly along them.
double deviationOf(const nq_surface* patch, const ruling_rail& from, const ruling_rail& to,
                   bool isCut) {
  constexpr int kMostSteps = 20, kSamplesPerSpan = 7;
  const krNQ::nqCompactSurface net(patch);
  double greatest = 0;
  for (int span = 0; span < net.nU; ++span)
    for (int i = 0; i < kSamplesPerSpan && net.knotsU[span] < net.knotsU[span + 1]; ++i) {
      const double u =
          std::lerp(net.knotsU[span], net.knotsU[span + 1], (i + 0.5) / kSamplesPerSpan);
      const Point middle = combine(from.pointAt(u), to.pointAt(u));
      double uv[] = {u, 0.5};
      rma_clspt_srf(patch, &middle.x, kMostSteps, uv);
      const auto measure = [&](const Point& wanted, double v) {
        Point there;
        net.eval(uv[0], v, &there.x);
        greatest = std::max(greatest, distance(wanted, there));
      };
      measure(middle, isCut ? 0.5 : uv[1]);
      if (isCut) measure(from.pointAt(u), 0), measure(to.pointAt(u), 1);
    }
  return greatest;
}

struct derivatives {
  Vector before, behind;
};

derivatives derivativesAt(const nqCompactSpline& spline, double knot) {
  derivatives at;
  Point p;
  spline.eval_n(nullptr, knot, false, 1, &p.x, &at.before.x);
  spline.eval_n(nullptr, knot, true, 1, &p.x, &at.behind.x);
  return at;
}

// The ends of a spline, and between them the knots at which it turns a corner.
std::vector<double> cornersOf(const nqCompactSpline& spline) {
  constexpr double kTurn = 1e-4;  // as a sine: more than rounding leaves between smooth spans
  std::vector<double> corners = {spline.knots[0]};
  for (int i = 1; i < spline.n; ++i) {
    const auto [before, behind] = derivativesAt(spline, spline.knots[i]);
    const bool turns = cross(before, behind).length() > kTurn * before.length() * behind.length() ||
                       before * behind < 0;
    if (turns && spline.knots[i] > corners.back()) corners.push_back(spline.knots[i]);
  }
  corners.push_back(spline.knots[spline.n]);
  return corners;
}

// A copy of the shape, its spans halved until the parameter is the length within a percent. That is
// good for lines and arcs; there is no result if the speed jumps from span to span.
nqCompactSpline steadied(const nqCompactSpline& shape, double length) {
  constexpr double kNoDistance = 1e-8, kJump = 1e-6;
  const krNQ::OwnedSpline halved(shape.toNQ());
  nq_bs_Bez_spans(halved);
  if (nq_bs_Bez_to_pc_al(halved, halved, nullptr) != 0) return {};
  nq_bs_rem_kn_red(halved, kNoDistance);
  nq_set_form_bs(halved);
  nq_bs_chv_ln(halved, 0, length);
  nqCompactSpline result(halved);
  for (int i = 1; i < result.n; ++i) {
    const auto [before, behind] = derivativesAt(result, result.knots[i]);
    if (std::abs(before.length() - behind.length()) > kJump * before.length()) return {};
  }
  return result;
}

// Points at measured lengths, fitted between the corners.
nqCompactSpline fitOverLengths(const nqCompactSpline& shape, const surfalign::ArcLengthMap& lengths,
                               double tolerance) {
  std::vector<nqCompactSpline> pieces;
  const std::vector<double> corners = cornersOf(shape);
  for (std::size_t i = 1; i < corners.size(); ++i) {
    const krLinear::Range1d range(lengths.fractionAt(corners[i - 1]) * lengths.length(),
                                  lengths.fractionAt(corners[i]) * lengths.length());
    const curve_function pointAtLength = [&](double length, Point& p, Vector* d1) {
      const double t = lengths.parameterAt(length / lengths.length());
      // At a corner the direction must be this piece's own.
      shape.eval_n(nullptr, t, length < range.mid(), d1 ? 1 : 0, &p.x, d1 ? &d1->x : nullptr);
    };
    pieces.push_back(fit_function(pointAtLength, range, 3, tolerance).spline);
  }
  return join_splines(pieces);
}

}  // namespace

Point ruling_rail::pointAt(double u) const {
  if (!path) return apex;
  const auto [start, speed] = stretchOf(*this);
  return path->evalPoint(start + speed * u);
}

ruling_rail::values ruling_rail::eval(double u) const {
  values at{apex, {}, {}};
  if (!path) return at;
  const auto [start, speed] = stretchOf(*this);
  path->eval(start + speed * u, at.p, at.d1, at.d2);
  at.d1 *= speed;
  at.d2 *= speed * speed;
  return at;
}

// The fit of an arc keeps its shape but not its speed. Unless the other side strays alike, the
// patch then joins the wrong points, and both sides have to be approximated.
kernel_fit<nq_surface> fitRulings(const surface_fitter& fitter, const ruling_rail& from,
                                  const ruling_rail& to) {
  for (const curve* path : {from.path, to.path})
    if (path && !path->isBounded()) return {};
  curve_fitter ofSides = curveFitterFor(fitter);
  ofSides.setDegree(fitter.getUDegree());
  kernel_fit<nq_surface> patch = rule(ofSides, from, to, false);
  if (!patch.shape || !from.path || !to.path) return patch;

  const double deviation = deviationOf(patch.shape, from, to, fitter.isCutExpected());
  patch.exact =
      patch.exact && deviation <= 1e-9 * box_diagonal(krNQ::nqCompactSurface(patch.shape));
  // Half, since the worst place lies between the samples.
  if (deviation <= fitter.getFitTolerance() / 2) return patch;
  return rule(ofSides, from, to, true);
}

// A speed that jumps from span to span, if only by a percent, would be a crease in the rulings, at
// which an offset is torn. So it is fitted far more closely than the shape.
kr::Reference<curve> fitByArcLength(const curve* whole, double tolerance) {
  constexpr double kShareOfSpeed = 0.01;
  const kr::Reference table = new tolerance_table;
  table->setFitTolerance(tolerance);
  curve_fitter fitter(table.get());
  fitter.scaleTolerance(1 - kShareOfSpeed);
  const nqCompactSpline shape = fitter.fitCurve(whole) ? singleSpline(fitter) : nqCompactSpline();
  if (!shape.n) return nullptr;
  const krNQ::OwnedSpline measured(shape.toNQ());
  const surfalign::ArcLengthMap lengths(measured);
  if (!(lengths.length() > NQ_tol_dist)) return nullptr;
  nqCompactSpline result = steadied(shape, lengths.length());
  if (!result.n) result = fitOverLengths(shape, lengths, kShareOfSpeed * fitter.getFitTolerance());
  return result.n ? create_b_spline_curve(result, UnspecifiedSplineForm, false) : nullptr;
}

}  // namespace krModelDefn
