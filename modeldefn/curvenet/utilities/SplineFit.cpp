#include "modeldefn/curvenet/utilities/SplineFit.h"

#include "krNQ/SplineBasis.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/curvenet/utilities/CurveSystem.h"
#include "modeldefn/nqvalues/Geometry.h"

// Interpolation and approximation are least squares with exact side conditions; the systems are
// banded, so a pass is linear in the points. Approximation alternates between solving, correcting
// the parameters (Hoschek) and halving spans. Reverse subdivision is by the local filters of
// Bartels and Samavati.

namespace krModeling {
namespace {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;
using krNQ::OwnedSpline;
using nqv::Interval;
using Points = kr::vector<Point>;
using Params = kr::vector<double>;

void assign(nqCompactSpline& result, nq_spline* spline) {
  nq_get_form_bs(spline);  // solving may have left it open
  result = spline;
}

// ---- Interpolation

// The slope at point k of the parabola through it and its neighbours, or the next two at an open
// end.
Vector parabolaSlope(const Points& p, int k, bool closed) {
  const int last = p.size() - 1;
  if (closed) return (p[(k + 1) % last] - p[(k + last - 1) % last]) / 2;
  if (last == 1) return p[1] - p[0];
  if (k == 0) return 2 * (p[1] - p[0]) - (p[2] - p[0]) / 2;
  if (k == last) return 2 * (p[last] - p[last - 1]) - (p[last] - p[last - 2]) / 2;
  return (p[k + 1] - p[k - 1]) / 2;
}

// ---- Approximation

struct FitPass {
  const Vector *startTangent = nullptr, *endTangent = nullptr;  // both or none
  // Beside weight 1 for each point. The second holds control points that hardly any point decides
  // near the curve of the pass before; with less of it the curve loops along a jittery row.
  double smoothWeight = 1e-6, sameWeight = 0.01;
};

bool fitSplinePass(nq_spline* spline, const Points& points, const Params& params,
                   const FitPass& pass) {
  const int form = nq_get_form_bs(spline);
  const Interval domain = nqv::domainOf(spline);
  CurveSystem system(spline, form);
  system.require(domain.t0, 0, points.front().asVector());
  for (int i = 1; i + 1 < points.size(); ++i) system.wish(params[i], 0, points[i].asVector(), 1);
  if (form == 0) system.require(domain.t1, 0, points.back().asVector());
  if (pass.startTangent) {
    system.requireParallel(domain.t0, *pass.startTangent);
    if (spline->deg > 1 && form != 2) system.requireParallel(domain.t1, *pass.endTangent);
  }
  system.wishSmooth(pass.smoothWeight);
  system.wishUnchanged(pass.sameWeight);
  return system.solve();
}

// One Newton step towards the foot of each inner point; none at all if one would pass another.
void reparameterizeByProjection(const nq_spline* spline, const Points& points, Params& params) {
  Params moved = params;
  for (int i = 1; i + 1 < points.size(); ++i) {
    const auto [onCurve, derivative] = nqv::evaluate(spline, params[i]);
    if (derivative.length2() < krLinear::epsilonTol) continue;
    moved[i] += (points[i].asVector() - onCurve) * derivative / derivative.length2();
  }
  if (std::ranges::is_sorted(moved)) params.swap(moved);
}

// The span, by its place among the breaks, that is farthest from a point and long enough to be
// halved. -1 when all are within the tolerance.
int worstSpan(const nq_spline* spline, const std::vector<double>& breaks, const Points& points,
              const Params& params, double tolerance) {
  int worst = -1;
  double largest = tolerance;
  for (int i = 0; i < points.size(); ++i) {
    double t = params[i];
    NQI_getClosestPoint(spline, &points[i].x, 1, &t);
    Vector gap = points[i].asVector() - nqv::pointAt(spline, t);
    for (int c = spline->dim; c < 3; ++c) gap[c] = 0;
    const auto end = std::lower_bound(breaks.begin() + 1, breaks.end() - 1, t - NQ_tol_knot);
    if (gap.length() > largest && end[0] - end[-1] > 2 * NQ_tol_knot) {
      largest = gap.length();
      worst = int(end - breaks.begin()) - 1;
    }
  }
  return worst;
}

// False when nothing had to be halved.
bool refine(nq_spline* spline, const Points& points, const Params& params,
            const zsPointFitterSettings& settings) {
  const std::vector<double> breaks = nqv::breaksOf(spline);
  const int worst = worstSpan(spline, breaks, points, params, settings.fitTolerance);
  if (worst < 0) return false;
  const int before = spline->n;
  for (int k = 0; k + 1 < int(breaks.size()); ++k)
    if (settings.fitUniform || k == worst) nq_bs_add_kn((breaks[k] + breaks[k + 1]) / 2, 1, spline);
  return spline->n > before;
}

bool modify(nqCompactSpline& spline, const Points& points, const Params& params,
            const FitPass& pass) {
  const OwnedSpline work(spline.toNQ());
  if (!work || points.size() < 2 || params.size() != points.size()) return false;
  if (!fitSplinePass(work, points, params, pass)) return false;
  assign(spline, work);
  return true;
}

// ---- Reverse subdivision

constexpr double kEndFilter[] = {-49.0 / 139, 98.0 / 139, 135.0 / 139, -60.0 / 139, 15.0 / 139};
constexpr double kNearEndFilter[] = {0.18, -0.36, -0.08, 1.28, 0.43, -0.6, 0.15};
constexpr double kInnerFilter[] = {23.0 / 196, -23.0 / 49, 9.0 / 28,  52.0 / 49,
                                   9.0 / 28,   -23.0 / 49, 23.0 / 196};

// Filters a row of at least seven points down to about half as many.
Points coarsen(const Points& row) {
  const auto filter = [&](std::span<const double> weights, int first, int step) {
    Point sum;
    for (int i = 0; i < int(weights.size()); ++i)
      sum += weights[i] * row[first + i * step].asVector();
    return sum;
  };
  const int last = row.size() - 1;
  Points coarse{row[0], filter(kEndFilter, 0, 1), filter(kNearEndFilter, 0, 1)};
  for (int first = 2; first + 8 <= last; first += 2) coarse.append(filter(kInnerFilter, first, 1));
  coarse.append(filter(kNearEndFilter, last, -1));
  coarse.append(filter(kEndFilter, last, -1));
  coarse.append(row[last]);
  return coarse;
}

}  // namespace

bool interpolatePoints(int dim, int degree, int closure, const Points& points,
                       const kr::vector<Vector>& tangents, nqCompactSpline& result) {
  const int last = points.size() - 1;
  if (last < 1 || dim > 3) return false;
  const OwnedSpline spline(nq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, last, 0, closure, 1));
  if (!spline) return false;
  CurveSystem system(spline, closure == 2 && last < 2 ? 0 : closure);
  const bool closed = closure != 0;
  for (int k = 0; k < last + !closed; ++k) system.require(k, 0, points[k].asVector());

  // Slopes are given from both ends in turn: those that gather at one end make the other swing ever
  // wider.
  int free = system.freePoints();
  for (int i = 0; i <= last && free > 0; ++i, --free) {
    const int k = i % 2 ? last - i / 2 : i / 2;
    if (k >= tangents.size()) return false;
    const bool given = tangents[k] != Vector::zero;
    system.require(k, 1, given ? tangents[k] : parabolaSlope(points, k, closed));
  }
  if (free > 0) system.wishUnchanged(1);
  const bool solved = system.solve();
  assign(result, spline);
  return solved;
}

bool interpolatePoints(int dim, int degree, int closure, const Points& points,
                       nqCompactSpline& result) {
  return interpolatePoints(dim, degree, closure, points, kr::vector<Vector>(points.size()), result);
}

bool fitSplineToPoints(nqCompactSpline& result, const Points& points, const Params& params,
                       const kr::vector<Vector>& tangents, int closure, int dim,
                       const zsPointFitterSettings& settings) {
  if (points.size() < 2 || params.size() != points.size() || dim > 3) return false;
  FitPass pass;
  if (settings.fitDerivatives) {
    if (tangents.size() != points.size()) return false;
    pass = {&tangents.front(), &tangents.back()};
  }
  constexpr int kFewestPeriodic = 3;  // fewer leave nothing to the end tangents
  const int degree = settings.fitDegree[0] > 0 ? settings.fitDegree[0] : 3;
  const int form = points.front() == points.back() ? std::max(closure, 1) : 0;
  const int spans = std::max(settings.defaultSpan[0] > 0 ? settings.defaultSpan[0]
                             : closure > 0               ? 4
                                                         : 2,
                             form == 2 ? kFewestPeriodic : 1);
  const OwnedSpline spline(nq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, spans, 0, form, 0));
  if (nq_set_bs_unif_kn(spline, params.front(), params.back()) != 0) return false;

  // The first curves are too far off for their feet to be better than the caller's parameters.
  constexpr int kPassesAsGiven = 3;
  Params feet = params;
  bool solved;
  int passes = 0;
  do {
    if (++passes > kPassesAsGiven) reparameterizeByProjection(spline, points, feet);
    solved = fitSplinePass(spline, points, feet, pass);
  } while (solved && refine(spline, points, feet, settings) && spline->n < points.size());
  assign(result, spline);
  return solved;
}

bool modifySplineToPoints(nqCompactSpline& spline, const Points& points, const Params& params,
                          double smoothWeight, double sameWeight) {
  return modify(spline, points, params, {nullptr, nullptr, smoothWeight, sameWeight});
}

bool modifySplineToPoints(nqCompactSpline& spline, const Points& points, const Params& params,
                          const Vector& startTangent, const Vector& endTangent, double smoothWeight,
                          double sameWeight) {
  return modify(spline, points, params, {&startTangent, &endTangent, smoothWeight, sameWeight});
}

kr::Reference<nqCompactSpline> reverseSubdivisionFit(const Points& points, int targetCount) {
  constexpr int kFewest = 6;  // what the filters of the two ends give
  if (points.size() < 4) return {};
  Points row = points.size() > kFewest ? coarsen(points) : points;
  while (row.size() > std::max(targetCount, kFewest)) row = coarsen(row);
  return new nqCompactSpline(splineOnPoints(row, 3));
}

nq_spline* convertUniformMekCubicSplineToNMek(krNQ::NQSharedHandle<nq_spline> spline) {
  const nq_spline* given = spline.get();
  if (!nqv::isSound(given)) return nullptr;
  const krNQ::SplineBasis basis(given);
  const int spans = basis.spans();
  const double start = basis.start(), end = basis.end();
  std::vector<double> knots;
  for (int i = 1 - basis.degree(); i < basis.count(); ++i) {
    double knot = basis.knot(i);
    if (i < 0 && knot == start) knot += i * (basis.knot(1) - start);
    if (i > spans && knot == end) knot += (i - spans) * (end - basis.knot(spans - 1));
    knots.push_back(knot);
  }
  OwnedSpline unclamped(nq_bs_array(basis.degree(), spans, knots.data(), given->dim));
  if (!fitToCurve(unclamped, 0, [&](double t) { return nqv::pointAt(given, t); })) return nullptr;
  nq_set_form_bs(unclamped);
  return unclamped.release();
}

}  // namespace krModeling
