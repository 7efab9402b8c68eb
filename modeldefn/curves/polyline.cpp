/*
 * Edits, evaluates, projects onto and fits a chain of straight segments whose parameter counts the
 * points. The evaluations with two derivatives and with none go through the one with a single
 * derivative, so the clamping and the choice of segment sit in one place. Fitting samples the
 * chain along that same path and hands the fitter a spline of degree 1. Insertion and erasure send
 * their change message only once the list is in its new state.
 */
#include "modeldefn/curves/polyline.h"

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/splines.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

polyline::polyline(const kr::vector<kr::Reference<cartesian_point>>& points) {
  m_points.reserve(points.size());
  for (const auto& vertex : points)
    if (vertex) m_points.append(*this, vertex);
}

polyline::polyline(const kr::vector<Point>& points, int dim) {
  m_points.reserve(points.size());
  for (const Point& p : points)
    m_points.append(*this, dim == 3 ? new cartesian_point(p) : new cartesian_point(p.x, p.y));
}

void polyline::insertPoint(int i, const kr::Reference<cartesian_point>& vertex) {
  KR_CHECK(0 <= i && i <= getNumPoints());
  if (!vertex) return;
  m_points.append(*this, vertex);
  // The new point v, appended last, is turned into place: for i = 1 the list a, b, c, v becomes a,
  // v, b, c.
  std::rotate(m_points.begin() + i, m_points.end() - 1, m_points.end());
  sendChange(value_changed);
}

void polyline::replacePoint(int i, const kr::Reference<cartesian_point>& vertex) {
  if (vertex) m_points[i].replace(*this, vertex);
}

void polyline::erasePoint(int i) {
  m_points.erase(i);
  sendChange(value_changed);
}

void polyline::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  eval(t, p, d1);
  d2 = {};
}

void polyline::eval(double t, Point& p, Vector& d1) const {
  if (getNumPoints() < 2) {
    p = m_points.isEmpty() ? Point() : evalCV(0);
    d1 = {};
    return;
  }
  // A parameter outside the domain is held at the nearer end. With four points t = 3 gives i = 2,
  // so that point i + 1 still exists, and the full weight falls on the last point.
  t = t > 0 ? std::min<double>(t, lastIndex()) : 0;
  const int i = std::min(int(t), lastIndex() - 1);
  const Point from = evalCV(i), to = evalCV(i + 1);
  p = combine(1 - (t - i), from, t - i, to);
  d1 = to - from;
}

void polyline::eval(double t, Point& p) const {
  Vector d1;
  eval(t, p, d1);
}

double polyline::project(const Point& p) const {
  double best = 0, nearest = HUGE_VAL;
  for (int i = 0; i < lastIndex(); ++i) {
    const krLinear::ParamLine segment(evalCV(i), evalCV(i + 1));
    const double s = std::clamp(projectParam(p, segment), 0.0, 1.0);
    const double d2 = distance2(p, segment.eval(s));
    // The strict comparison keeps the lowest parameter among equally near places.
    if (d2 < nearest) nearest = d2, best = i + s;
  }
  return best;
}

bool polyline::fitCurve(curve_fitter& fitter) const {
  const double from = std::max(fitter.domain().clamp(0), 0.0);
  const double to = std::min<double>(fitter.domain().clamp(lastIndex()), lastIndex());
  if (!(from < to)) return false;

  constexpr double kAtVertex = 1e-9;  // a shorter span would be lost among the knots
  kr::vector<double> parameters{from};
  // With four points and a range from 0.5 to 2.25 the parameters are 0.5, 1, 2 and 2.25. A range
  // that starts less than 1e-9 before vertex 1 goes on with vertex 2.
  for (int i = int(from + kAtVertex) + 1; i < to - kAtVertex; ++i) parameters.append(i);
  parameters.append(to);
  kr::vector<Point> vertices;
  for (double t : parameters) vertices.append(evalPoint(t));

  nqCompactSpline spline;
  linear_interpolate(spline, vertices, dim());
  // The uniform knots give way to the polyline's own parameters, so a partial range keeps its
  // values; clamping the index repeats the first and last at -1 and n + 1.
  for (int i = -1; i <= spline.n + 1; ++i) spline.knots[i] = parameters[std::clamp(i, 0, spline.n)];
  return fitter.addSpline(spline, PolylineForm, true);
}

bool polyline::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_curve::dump(file, level, name)) return false;
  file.printf("%s  number of points = %d\n", file.spaces(level + 1), getNumPoints());
  for (const auto& vertex : m_points) file.dumpPart(vertex.get(), level + 1);
  return true;
}

void polyline::traverse_internal(traversal_base& traversal) {
  for (const auto& vertex : m_points) traversal.traverse(vertex.get());
}

}  // namespace krModelDefn
