#include "modeldefn/fit/point_fitter.h"

#include <vector>

#include "krLinear/operations.h"
#include "krNQ/Owned.h"
#include "krNQ/functions.h"
#include "krNQ/nqCompactSplinePointProjector.h"
#include "krOS/AppOutput.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/procedural_fit.h"
#include "nq/nq_fit.h"

// Approximation is least squares with knot refinement: solve, find the span with the greatest
// error, halve it and its neighbours, and solve again. A pass is linear in the points, and there is
// one for about every 2 degree - 1 spans of the result. With as many spans as points the spline
// goes through them instead. A polyline needs none of that: its corners are points (Douglas and
// Peucker).

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

constexpr int kFirstOrder = 1;
constexpr double kPolylineShare = 0.75;  // of the tolerance; the rest is left to the sampler

// Conditions on the control points of one spline, which is solved in place.
class condition_system {
 public:
  condition_system(nq_spline* spline, bool closed)
      : m_spline(spline),
        m_system(nq_mvls_ob(spline, 0, &m_status)),
        m_index(nq_mvls_aob_index(m_system, spline, &m_status)) {
    if (closed) nq_mvls_eq_wrap_bnd(m_system, m_index, 0, 1, &m_status);
    nq_mvls_fix(m_system, &m_status);
  }
  ~condition_system() { nq_mvls_db(&m_system); }
  condition_system(const condition_system&) = delete;

  bool hasFreedom() { return nq_mvls_unused_hard_freedom(m_system, &m_status) >= m_spline->dim; }

  void passThrough(double t, const Point& p) {
    nq_mvls_at_pt_h(m_system, m_index, &t, &p.x, &m_status);
  }
  void passNear(double t, const Point& p) {
    nq_mvls_at_pt_s(m_system, m_index, &t, nullptr, &p.x, 1, &m_status);
  }
  void headAlong(double t, const Vector& tangent) {
    if (Normal(tangent).isValid())
      nq_mvls_parallel_h(m_system, m_index, &t, &kFirstOrder, &tangent.x, &m_status);
  }
  void haveDerivative(double t, int order, const Vector& value) {
    nq_mvls_hc_dp(m_system, m_index, 1, &t, &order, &value.x, &m_status);
  }
  // The functions named prefer... settle what nothing else decides.
  void preferShort(double weight) { nq_haze_bs_smooth(m_system, m_index, weight, &m_status); }
  void preferUnchanged(double weight) { nq_mvls_haze_same(m_system, m_index, weight, &m_status); }
  void preferSteadyBend() {
    const int order = std::min(m_spline->deg, 3);
    const Vector zero;
    nq_haze points;
    nq_haze_bs_init(m_spline, m_spline->deg, 1, &points);
    for (double t, share; nq_haze_bs(&points, &t, &share);)
      nq_mvls_sc_dp(m_system, m_index, 1, &t, &order, &zero.x, share, &m_status);
  }

  bool solve() {
    nq_mvls_solve(m_system, &m_status);
    return m_status <= 0;
  }

 private:
  int m_status = 0;
  const nq_spline* m_spline;
  nq_mvls* m_system;
  int m_index;
};

bool areUsable(const kr::vector<Point>& points, const kr::vector<double>& parameters, int dim) {
  if (points.size() < 2 || points.size() != parameters.size() || dim < 1 || dim > 3) return false;
  for (int i = 0; i < points.size(); ++i)
    if (!std::isfinite(points[i].asVector().length2() + parameters[i]) ||
        (i > 0 && parameters[i] <= parameters[i - 1]))
      return false;
  return true;
}

// An empty spline over these breaks, all inner knots of which are simple.
krNQ::OwnedSpline splineOver(const std::vector<double>& breaks, int degree, int dim, bool closed) {
  krNQ::OwnedSpline spline(
      nq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, int(breaks.size()) - 1, 0, closed, 0));
  if (!spline) return spline;
  nq_cnd* node = spline->first;
  for (double t : breaks) *node->kn = t, node = node->next;
  return spline;
}

class least_squares_fit {
 public:
  // `tangents` may be null.
  least_squares_fit(const kr::vector<Point>& points, const kr::vector<double>& parameters,
                    const kr::vector<Vector>* tangents, krNQ::OwnedSpline spline)
      : m_points(points),
        m_given(parameters),
        m_parameters(parameters),
        m_tangents(tangents),
        m_spline(std::move(spline)) {}

  bool run(double tolerance) {
    constexpr int kPassesWithGivenParameters = 3;  // before that the shape is too rough to ask
    for (int pass = 1;; ++pass) {
      if (pass > kPassesWithGivenParameters) correctParameters();
      if (!approximate(pass > 1)) return false;
      const auto [span, error] = worstSpan();
      if (error <= tolerance) return true;
      if (m_fit.n >= m_points.size() || !refineAround(span))
        return interpolate() && worstSpan().second <= tolerance;
    }
  }

  const nqCompactSpline& result() const { return m_fit; }

 private:
  bool approximate(bool hasShape) {
    const double start = m_parameters.front(), end = m_parameters.back();
    condition_system system(m_spline, false);
    system.passThrough(start, m_points.front());
    for (int i = 1; i + 1 < m_points.size(); ++i) system.passNear(m_parameters[i], m_points[i]);
    system.passThrough(end, m_points.back());
    headAlongTangents(system);
    system.preferShort(1e-6 * std::min(end - start, 1.0));  // too weak to pull it off the points
    // Control points that hardly any point decides would run away from the pass before.
    if (hasShape) system.preferUnchanged(0.01);
    return solve(system);
  }

  // Passes all points, with a knot at each, or for even degrees between any two, which keeps it
  // from swinging.
  bool interpolate() {
    std::vector<double> breaks(m_given.begin(), m_given.end());
    if (m_spline->deg % 2 == 0) {
      for (size_t i = breaks.size() - 1; i > 0; --i) breaks[i] = (breaks[i - 1] + breaks[i]) / 2;
      breaks.push_back(m_given.back());
    }
    m_parameters = m_given;
    m_spline = splineOver(breaks, m_spline->deg, m_spline->dim, false);
    condition_system system(m_spline, false);
    for (int i = 0; i < m_points.size(); ++i) system.passThrough(m_given[i], m_points[i]);
    headAlongTangents(system);
    system.preferSteadyBend();
    return solve(system);
  }

  void headAlongTangents(condition_system& system) const {
    if (!m_tangents) return;
    system.headAlong(m_given.front(), m_tangents->front());
    system.headAlong(m_given.back(), m_tangents->back());
  }

  bool solve(condition_system& system) {
    const bool solved = system.solve();
    nq_set_form_bs(m_spline);
    m_fit.fromNQ(m_spline);
    return solved;
  }

  // One Newton step from t toward the foot of p.
  double stepToward(const Point& p, double t) const {
    Point at;
    Vector d1;
    m_fit.eval(t, &at.x, &d1.x);
    return d1.length2() < krLinear::epsilonTol ? t : t + (p - at) * d1 / d1.length2();
  }

  // All or nothing: the parameters must keep their order.
  void correctParameters() {
    kr::vector<double> corrected = m_parameters;
    for (int i = 1; i + 1 < m_points.size(); ++i)
      corrected[i] = stepToward(m_points[i], m_parameters[i]);
    if (std::ranges::adjacent_find(corrected, std::greater_equal()) == corrected.end())
      m_parameters = corrected;
  }

  std::pair<int, double> worstSpan() const {
    std::pair<int, double> worst{0, 0};
    for (int i = 0; i < m_points.size(); ++i) {
      const double t = m_parameters[i];
      const double error =
          std::min(gapAt(m_points[i], t),
                   gapAt(m_points[i], stepToward(m_points[i], stepToward(m_points[i], t))));
      if (!(error <= worst.second))
        worst = {int(std::upper_bound(m_fit.knots + 1, m_fit.knots + m_fit.n, t) - m_fit.knots) - 1,
                 error};
    }
    return worst;
  }

  double gapAt(const Point& p, double t) const {
    Point at;
    m_fit.eval(t, &at.x);
    return nq_v_dist(&p.x, &at.x, m_fit.dim);
  }

  // Halves the spans that share a control point with this one; false if all are too short.
  bool refineAround(int span) {
    const int reach = m_fit.deg - 1;
    for (int i = std::max(span - reach, 0); i <= std::min(span + reach, m_fit.n - 1); ++i)
      if (m_fit.knots[i + 1] - m_fit.knots[i] > 2 * NQ_tol_knot)
        nq_bs_add_kn((m_fit.knots[i] + m_fit.knots[i + 1]) / 2, 1, m_spline);
    return m_spline->n > m_fit.n;
  }

  const kr::vector<Point>& m_points;
  const kr::vector<double>& m_given;
  kr::vector<double> m_parameters;
  const kr::vector<Vector>* const m_tangents;
  krNQ::OwnedSpline m_spline;
  nqCompactSpline m_fit;  // as of the last solution
};

// Straight from corner to corner, with their parameters as knots. Between two corners the farthest
// point becomes another one until all are within the tolerance.
nqCompactSpline polylineNear(const kr::vector<Point>& points, const kr::vector<double>& parameters,
                             int dim, double tolerance) {
  const auto gap = [&](int i, int from, int to) {
    Vector chord = points[to] - points[from], offset = points[i] - points[from];
    for (int c = dim; c < 3; ++c) chord[c] = offset[c] = 0;
    const double along = chord.length2() > 0 ? offset * chord / chord.length2() : 0;
    return (offset - chord * std::clamp(along, 0.0, 1.0)).length();
  };
  std::vector<double> knots{parameters.front()};
  kr::vector<Point> corners{points.front()};
  std::vector<int> ahead{points.size() - 1};  // corners that are still to come, the next one last
  for (int from = 0; !ahead.empty();) {
    const int to = ahead.back();
    int farthest = to;
    double widest = tolerance;
    for (int i = from + 1; i < to; ++i)
      if (const double width = gap(i, from, to); width > widest) farthest = i, widest = width;
    if (farthest != to) {
      ahead.push_back(farthest);
      continue;
    }
    knots.push_back(parameters[to]);
    corners.append(points[to]);
    from = to;
    ahead.pop_back();
  }
  const krNQ::OwnedSpline spline = splineOver(knots, 1, dim, false);
  nq_cnd* node = spline->first;
  for (const Point& corner : corners) std::copy_n(&corner.x, dim, node->crd), node = node->next;
  nq_set_form_bs(spline);
  return nqCompactSpline(spline);
}

struct sample {
  double t;
  Point p;
  Vector d1;
};

// Points of an evaluator, in rising order and so dense that their polygon follows it.
class adaptive_sampler {
 public:
  adaptive_sampler(const curve_evaluator& source, const parametric_domain& domain,
                   const point_fitter_settings& settings)
      : m_source(source),
        m_tolerance(settings.tolerance),
        m_flatness(settings.tolerance * (settings.uDegree == 1 ? 1 - kPolylineShare : 0.5)) {
    const sample start = at(domain.min()), end = at(domain.max());
    m_samples.push_back(start);
    // The chord of a whole closed curve says nothing.
    if (domain.isClosed()) subdivide(start, at(domain.mid()), 0);
    subdivide(m_samples.back(), end, 0);
  }

  bool fit(const point_fitter_settings& settings, nqCompactSpline& result) const {
    kr::vector<Point> points;
    kr::vector<double> parameters;
    for (const sample& s : m_samples) points.append(s.p), parameters.append(s.t);
    return !m_failed && fit_spline_curve_to_points(
                            result, points, parameters, {m_samples.front().d1, m_samples.back().d1},
                            m_source.closure(), m_source.dimension(), settings);
  }

  // Adds the points halfway between samples that the spline misses; false if there are none.
  bool addMissedPoints(const nqCompactSpline& spline) {
    const krNQ::nqCompactSplinePointProjector projector(spline);
    std::vector<sample> denser{m_samples.front()};
    for (size_t i = 1; i < m_samples.size(); ++i) {
      const sample middle = at((m_samples[i - 1].t + m_samples[i].t) / 2);
      double t = middle.t;
      projector.project(middle.p, t);
      Point foot;
      spline.eval(t, &foot.x);
      if (nq_v_dist(&foot.x, &middle.p.x, spline.dim) > m_tolerance) denser.push_back(middle);
      denser.push_back(m_samples[i]);
    }
    m_samples.swap(denser);
    return m_samples.size() > denser.size();
  }

 private:
  sample at(double t) {
    sample s{t, {}, {}};
    Vector d2;
    if (!m_source.eval(t, &s.p, &s.d1, &d2)) m_failed = true;
    return s;
  }

  bool isFlat(const Point& a, const Point& middle, const Point& b) const {
    // A longer chord could hide a wave that crosses it in the middle.
    if (distance(a, b) > 100 * m_tolerance) return false;
    const krLinear::Line chord(a, b);
    return (chord.direction.isValid() ? distance(middle, chord) : distance(middle, a)) < m_flatness;
  }

  // Appends what lies behind `from`, up to `to`.
  void subdivide(sample from, const sample& to, int depth) {
    constexpr int kDeepest = 10;
    if (depth < kDeepest) {
      const sample middle = at((from.t + to.t) / 2);
      if (!isFlat(from.p, middle.p, to.p)) {
        subdivide(from, middle, depth + 1);
        return subdivide(middle, to, depth + 1);
      }
    }
    m_samples.push_back(to);
  }

  const curve_evaluator& m_source;
  const double m_tolerance, m_flatness;
  std::vector<sample> m_samples;
  bool m_failed = false;
};

bool fitSamples(const curve_evaluator& source, const parametric_domain& domain,
                const point_fitter_settings& settings, nqCompactSpline& result) {
  constexpr int kMostRounds = 8;
  adaptive_sampler sampler(source, domain, settings);
  for (int round = 0; round < kMostRounds && sampler.fit(settings, result); ++round)
    if (!sampler.addMissedPoints(result)) return true;
  return false;
}

bool fitWithKernel(const curve_evaluator& source, const parametric_domain& domain,
                   const point_fitter_settings& settings, nqCompactSpline& result) {
  bool evaluated = true;
  const curve_function function = [&](double t, Point& p, Vector* d1) {
    Vector first, second;
    evaluated = source.eval(t, &p, d1 ? d1 : &first, &second) && evaluated;
  };
  const nqCompactSpline fit =
      fit_function_or_line(function, domain, source.dimension(), settings.tolerance);
  if (!evaluated || !fit.n) return false;
  result = fit;
  krNQ::raiseDegree(result, settings.uDegree);
  if (result.deg > settings.uDegree) {
    const krOS::AppOutputStatusTab indented(0);
    krOS::AppOutput::getInstance().error(1, "Warning: Fit degree is %d as against requested %d \n",
                                         result.deg, settings.uDegree);
  }
  return true;
}

}  // namespace

bool sample_and_fit_spline_curve_to_points(const curve_evaluator& source,
                                           const point_fitter_settings& settings,
                                           nqCompactSpline& result) {
  parametric_domain domain;
  source.getDomain(domain);
  if (!(domain.size() > 0)) return false;
  return settings.rational ? fitWithKernel(source, domain, settings, result)
                           : fitSamples(source, domain, settings, result);
}

bool fit_spline_curve_to_points(nqCompactSpline& result, const kr::vector<Point>& points,
                                const kr::vector<double>& parameters,
                                const kr::vector<Vector>& tangents, int closure, int dim,
                                const point_fitter_settings& settings) {
  if (!areUsable(points, parameters, dim) || (settings.fitDerivatives && tangents.isEmpty()))
    return false;
  const int degree = settings.uDegree >= 1 ? settings.uDegree : 3;
  if (degree == 1) {
    result = polylineNear(points, parameters, dim, kPolylineShare * settings.tolerance);
    return true;
  }
  const int spans = settings.uSpans >= 1 ? settings.uSpans : closure >= 1 ? 4 : 2;
  krNQ::OwnedSpline spline(nq_bld_bs_kn(dim, nullptr, nullptr, 0, degree, spans, 0, 0, 0));
  if (!spline) return false;
  nq_set_bs_unif_kn(spline, parameters.front(), parameters.back());
  least_squares_fit fit(points, parameters, settings.fitDerivatives ? &tangents : nullptr,
                        std::move(spline));
  const bool held = fit.run(settings.tolerance);
  result = fit.result();
  return held;
}

bool fit_interpolating_bspline(int degree, bool closed, int dim, const kr::vector<Point>& points,
                               const kr::vector<Vector>& firstDerivatives,
                               const kr::vector<Vector>& secondDerivatives,
                               const kr::vector<double>& parameters, nqCompactSpline& result) {
  if (degree < 1 || !areUsable(points, parameters, dim)) return false;
  const int last = points.size() - 1;
  const kr::vector<Vector>* derivatives[] = {&firstDerivatives, &secondDerivatives};
  for (const auto* list : derivatives)
    if (!list->isEmpty() && list->size() != points.size()) return false;
  const krNQ::OwnedSpline spline =
      splineOver({parameters.begin(), parameters.end()}, degree, dim, closed);
  if (!spline) return false;
  condition_system system(spline, closed);
  for (int i = 0; i < (closed ? last : last + 1); ++i) system.passThrough(parameters[i], points[i]);
  const auto impose = [&](int order, int i) {
    const kr::vector<Vector>& list = *derivatives[order - 1];
    if (!list.isEmpty() && system.hasFreedom())
      system.haveDerivative(parameters[i], order, list[i]);
  };
  for (int order : {1, 2})
    for (int i : {0, last}) impose(order, i);
  // From both ends in turn: those that gather at one end make the other swing.
  for (int order : {1, 2})
    for (int i = 1; i < last; ++i) impose(order, i % 2 ? (i + 1) / 2 : last - i / 2);
  if (system.hasFreedom()) system.preferSteadyBend();
  const bool solved = system.solve();
  result.fromNQ(spline);
  return solved;
}

}  // namespace krModelDefn
