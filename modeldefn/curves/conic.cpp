/*
 * Evaluates circles, ellipses, hyperbolas and parabolas, finds the parameter nearest to a point,
 * and turns bounded pieces of them into splines. Each shape computes a point and its derivatives
 * in its own plane, and the base class carries them into space along the placement's axes.
 * Projection begins with plane coordinates; the circle reads its angle from them, while the others
 * use them to bound a root search. Fitting builds a spline and then maps it to the fitter's
 * interval, so that its ends match the conic's parameters. Circles and ellipses count in degrees,
 * the other two in plain numbers.
 */
#include "modeldefn/curves/conic.h"

#include "krNQ/Owned.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/curves/trimmed_curve.h"
#include "modeldefn/fit/point_projector.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

using krLinear::Vector2;

namespace {

// The foot of p between two parameters, by Brent's method on (p - C) C'. At `from` and `to` the
// curve may cross an axis of symmetry; for a point on that axis the function is 0 there even where
// the distance is greatest, so the search begins just inside.
double footBetween(const curve& target, const Point& p, double from, double to) {
  // The slope is positive where a step to a higher parameter brings the curve nearer to p, so it
  // falls through 0 at a nearest point. Multiplying by `inward` gives the same test for a search
  // toward lower parameters.
  curve_project_evaluator slope(&target, p);
  const double inward = std::copysign(1e-6, to - from);  // clear of rounding
  double start = from + inward, end = to - inward;
  // If the first step inward already leads away from p, the foot lies in the tiny piece next to
  // `from`; if the last one still approaches, it lies next to `to`. Otherwise the two inner ends
  // bracket it. For an ellipse with semi axes 2 and 1 and the local point (-0.5, 0), the slope is
  // 0 at 180, yet the foot is near 109.5, inside the bracket.
  if (slope.eval(start) * inward <= 0)
    end = start, start = from;
  else if (slope.eval(end) * inward >= 0)
    start = end, end = to;
  int status;
  return krNQ::evalSplineProjectionBrents(slope, start, end, 1e-16, status);
}

bool isAtOrigin(const Vector2& v) {
  return std::abs(v.x) < krLinear::epsilonTol && std::abs(v.y) < krLinear::epsilonTol;
}

// Takes the arc over and gives it the fitter's interval; no spans for null.
nqCompactSpline onFitterDomain(nq_spline* arc, const curve_fitter& fitter, int form = 0) {
  // The temporary owner ends with this statement, so the raw arc must not be used after it.
  nqCompactSpline spline(krNQ::OwnedSpline(arc).get());
  // Callers pass 0 for an open arc, 1 for a closed one and 2 for a periodic one.
  spline.form = form;
  krNQ::reparameterise(spline, fitter.domain().min(), fitter.domain().max());
  return spline;
}

nqCompactSpline exactArc(const conic& frame, double a, double b, const curve_fitter& fitter) {
  const parametric_domain& degrees = fitter.domain();
  const Point centre = frame.evalLocation();
  // The semi axes go into the lengths of the vectors, so the same call serves a circle, with a
  // equal to b.
  const Vector x = frame.evalXAxis() * a, y = frame.evalYAxis() * b;
  // A full turn ends exactly 360 degrees after its start, so that rounding in the domain can't
  // leave a gap.
  const double from = degrees.min(), to = isFullTurn(degrees) ? from + 360 : degrees.max();
  int status = 0;
  nq_spline* arc = nq_bs_ell(&centre.x, &x.x, &y.x, from * kRadiansPerDegree,
                             to * kRadiansPerDegree, frame.dim(), &status);
  return onFitterDomain(arc, fitter, isFullTurn(degrees));
}

// For a full turn, since just the start of the domain is read. A domain from 30 gives the points
// at 30, 210 and 300 degrees; the first two are opposite each other and would not fix the plane
// without the third.
nqCompactSpline arcLengthCircle(const circle& whole, const curve_fitter& fitter) {
  const double from = fitter.domain().min();
  const Point start = whole.evalPoint(from), half = whole.evalPoint(from + 180),
              third = whole.evalPoint(from + 270);
  int status = 0;
  return onFitterDomain(nq_bs_arclen_cir_3pt(&start.x, &half.x, &third.x, whole.dim(), &status),
                        fitter, 1);
}

// Chords whose sagitta is within the tolerance, but at least three in a full turn.
nqCompactSpline polygonArc(const circle& whole, const curve_fitter& fitter) {
  constexpr double kMostChords = 1e6;  // beyond any use
  const parametric_domain& degrees = fitter.domain();
  // A chord over the angle w has the sagitta r (1 - cos(w / 2)), solved here for w. With radius 10
  // and tolerance 0.1, w is 2 acos(0.99), about 0.283, and a full turn takes 23 chords. The floor
  // of 0.5 holds w to 120 degrees however large the tolerance.
  const double chordAngle =
      2 * std::acos(std::max(0.5, 1 - fitter.getFitTolerance() / whole.evalRadius()));
  const double chords = std::ceil(degrees.size() * kRadiansPerDegree / chordAngle);
  // The negated test also catches NaN. A tolerance of 0 makes the angle 0 and the count infinite,
  // which ends here with an empty spline.
  if (!(chords <= kMostChords)) return {};
  kr::vector<Point> corners;
  for (int i = 0; i <= chords; ++i)
    corners.append(whole.evalPoint(degrees.min() + degrees.size() * i / chords));
  // The sine and cosine of 360 degrees are rounded, so the last corner is copied from the first to
  // close the polygon exactly.
  if (isFullTurn(degrees)) corners.back() = corners.front();
  nqCompactSpline polygon;
  linear_interpolate(polygon, corners, whole.dim());
  polygon.form = isFullTurn(degrees);
  krNQ::reparameterise(polygon, degrees.min(), degrees.max());
  return polygon;
}

nqCompactSpline polynomialArc(const circle& whole, const curve_fitter& fitter) {
  const int degree = fitter.isDegreeSet() ? fitter.getDegree() : 2;
  if (degree == 1) return polygonArc(whole, fitter);
  const parametric_domain& degrees = fitter.domain();
  int form = 0;
  // Periodic form can arise here alone; the other circle builders give at most a closed one.
  if (isFullTurn(degrees)) form = fitter.getToleranceTable()->getAllowPeriodicCurves() ? 2 : 1;
  const Point centre = whole.evalLocation();
  nq_arc_place place;
  NQI_setArcPlacement(&place, &centre.x, &whole.evalXAxis().x, &whole.evalYAxis().x, whole.dim());
  nq_arc_prec precision;
  NQI_setArcPrecisionByTolerance(&precision, fitter.getFitTolerance());
  nq_spline* arc =
      NQI_createArc(&place, &precision, whole.evalRadius(), degrees.min() * kRadiansPerDegree,
                    degrees.max() * kRadiansPerDegree, degree, form);
  return onFitterDomain(arc, fitter, form);
}

}  // namespace

void conic::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  const local_values local = evalLocal(t);
  // The location is added to the point but not to the derivatives, which are directions.
  p = evalLocation() + toSpace(local.p);
  d1 = toSpace(local.d1);
  d2 = toSpace(local.d2);
}

void conic::eval(double t, Point& p, Vector& d1) const {
  const local_values local = evalLocal(t);
  p = evalLocation() + toSpace(local.p);
  d1 = toSpace(local.d1);
}

void conic::eval(double t, Point& p) const { p = evalLocation() + toSpace(evalLocal(t).p); }

Vector2 conic::toLocal(const Point& p) const {
  const Vector way = p - evalLocation();
  // The dot products drop the part of p normal to the plane. That part adds the same amount to the
  // squared distance of every point of the curve, so the nearest parameter stays the same.
  return {way * evalXAxis(), way * evalYAxis()};
}

double conic::projectOnBranch(const Point& p, double sign, double estimate) const {
  curve_project_evaluator slope(this, p);
  // The extra 1 keeps the far end away from 0 even when the estimate is 0. It then doubles while
  // moving outward still approaches p, so the foot ends up between 0 and `beyond`. If it overflows
  // to infinity, the result is 0, the vertex.
  double beyond = std::copysign(std::abs(estimate) + 1, sign);
  while (std::isfinite(beyond) && slope.eval(beyond) * beyond > 0) beyond *= 2;
  return std::isfinite(beyond) ? footBetween(*this, p, 0, beyond) : 0;
}

bool conic::dump(dump_file& file, int level, const char* name) const {
  // The base writes first, and a false from it stops the parts from being written; the shapes' own
  // versions keep this order too.
  if (!curve::dump(file, level, name)) return false;
  file.dumpPart(getAxis(), level + 1);
  return true;
}

void conic::traverse_internal(traversal_base& traversal) { traversal.traverse(getAxis()); }

conic::local_values circle::evalLocal(double t) const {
  constexpr double k = kRadiansPerDegree;
  const Vector2 p = Vector2(std::cos(t * k), std::sin(t * k)) * evalRadius();
  // The parameter is in degrees, so each derivative brings in a factor k. With radius 2 at t = 0,
  // d1 has the length 0.0349, not 2.
  return {p, p.orthogonalVector() * k, p * (-k * k)};
}

double circle::project(const Point& p) const {
  const Vector2 local = toLocal(p);
  // On a circle the nearest point has the same angle as p, so no search is needed.
  return degrees_of(local.x, local.y);
}

bool circle::fitCurve(curve_fitter& fitter) const {
  const tolerance_table* table = fitter.getToleranceTable();
  // polynomialArc reads the table without a test of its own, so a missing one must be turned away
  // first.
  if (!table || !fitter.hasRange()) return false;
  // Without rational splines a circle can only be approximated, and a polygon is an approximation
  // too; this branch therefore passes false where the other two pass true.
  if (!table->getAllowRationalCurves() || fitter.getDegree() == 1)
    return fitter.addSpline(polynomialArc(*this, fitter), CircularArc, false);
  if (table->getArcLengthParam() && isFullTurn(fitter.domain()))
    return fitter.addSpline(arcLengthCircle(*this, fitter), CircularArc, true);
  return fitter.addSpline(exactArc(*this, evalRadius(), evalRadius(), fitter), CircularArc, true);
}

bool circle::dump(dump_file& file, int level, const char* name) const {
  if (!conic::dump(file, level, name)) return false;
  file.dumpPart(getRadius(), level + 1, "radius");
  return true;
}

void circle::traverse_internal(traversal_base& traversal) {
  conic::traverse_internal(traversal);
  traversal.traverse(getRadius());
}

conic::local_values ellipse::evalLocal(double t) const {
  constexpr double k = kRadiansPerDegree;
  const double a = evalSemiAxis1(), b = evalSemiAxis2(), c = std::cos(t * k), s = std::sin(t * k);
  const Vector2 p(a * c, b * s);
  return {p, Vector2(-a * s, b * c) * k, p * (-k * k)};
}

// The nearest point lies in the point's own quadrant.
double ellipse::project(const Point& p) const {
  const Vector2 local = toLocal(p);
  if (isAtOrigin(local)) return 0;
  // The local point (-3, 1) falls in quadrant 1 and is searched from 90 to 180. Points on an axis
  // go to one of the two quadrants beside it, and the foot may then be at the very end of the
  // range.
  const int quadrant = local.y >= 0 ? (local.x >= 0 ? 0 : 1) : (local.x < 0 ? 2 : 3);
  return footBetween(*this, p, 90 * quadrant, 90 * (quadrant + 1));
}

bool ellipse::fitCurve(curve_fitter& fitter) const {
  return fitter.hasRange() &&
         fitter.addAsAllowed(exactArc(*this, evalSemiAxis1(), evalSemiAxis2(), fitter), EllipticArc,
                             true);
}

bool ellipse::dump(dump_file& file, int level, const char* name) const {
  if (!conic::dump(file, level, name)) return false;
  file.dumpPart(getSemiAxis1(), level + 1, "semi axis 1");
  file.dumpPart(getSemiAxis2(), level + 1, "semi axis 2");
  return true;
}

void ellipse::traverse_internal(traversal_base& traversal) {
  conic::traverse_internal(traversal);
  traversal.traverse(getSemiAxis1());
  traversal.traverse(getSemiAxis2());
}

conic::local_values hyperbola::evalLocal(double t) const {
  // Here t is a plain number, not an angle, and the second derivative equals the point itself.
  const double a = evalSemiAxis(), b = evalSemiImagAxis(), c = std::cosh(t), s = std::sinh(t);
  return {{a * c, b * s}, {a * s, b * c}, {a * c, b * s}};
}

double hyperbola::project(const Point& p) const {
  const Vector2 local = toLocal(p);
  if (isAtOrigin(local)) return 0;
  // For a point on the branch, asinh(y / b) is the parameter itself. With a = 2, b = 1 and the
  // local point (4, 3), the larger ratio is 3, the estimate 1.818, and the search begins with 0 to
  // 2.818.
  return projectOnBranch(
      p, local.y,
      std::asinh(std::max(local.x / evalSemiAxis(), std::abs(local.y) / evalSemiImagAxis())));
}

bool hyperbola::fitCurve(curve_fitter& fitter) const {
  if (!fitter.hasRange()) return false;
  const auto [from, to] = fitter.domain().getRange();
  // cosh overflows a little above 710, and the infinite or NaN length is refused here. This also
  // keeps the count of arcs below small.
  if (!std::isfinite((evalPoint(to) - evalPoint(from)).length2())) return false;
  // One long arc would have the right shape, but its parameters far from the right places.
  const int count = int(std::ceil(to - from));
  const Point centre = evalLocation();
  std::vector<nqCompactSpline> arcs;
  for (double i = 0; i < count; ++i) {
    // Neighbouring arcs compute their common parameter by the same expression, so they meet
    // exactly. A range from 1 to 3.5 gives three arcs, each 0.833 wide; `i` is a double to keep
    // the division from being a whole one.
    const double t0 = std::lerp(from, to, i / count), t1 = std::lerp(from, to, (i + 1) / count);
    const Point start = evalPoint(t0), end = evalPoint(t1);
    arcs.emplace_back(
        krNQ::OwnedSpline(nq_bs_hyper(&centre.x, &evalYAxis().x, evalSemiImagAxis(), &evalXAxis().x,
                                      evalSemiAxis(), &start.x, &end.x, dim())));
    krNQ::reparameterise(arcs.back(), t0, t1);
  }
  return fitter.addAsAllowed(join_splines(arcs), HyperbolicArc, true);
}

bool hyperbola::dump(dump_file& file, int level, const char* name) const {
  if (!conic::dump(file, level, name)) return false;
  file.dumpPart(getSemiAxis(), level + 1, "semi axis");
  file.dumpPart(getSemiImagAxis(), level + 1, "imag axis");
  return true;
}

void hyperbola::traverse_internal(traversal_base& traversal) {
  conic::traverse_internal(traversal);
  traversal.traverse(getSemiAxis());
  traversal.traverse(getSemiImagAxis());
}

conic::local_values parabola::evalLocal(double t) const {
  // These satisfy y^2 = 4 f x; the second derivative is constant.
  const double f = evalFocalDist();
  return {{f * t * t, 2 * f * t}, {2 * f * t, 2 * f}, {2 * f, 0}};
}

double parabola::project(const Point& p) const {
  const double f = evalFocalDist();
  const Vector2 local = toLocal(p);
  // The focal distance may be 0, and the divisions below need it not to be.
  if (f == 0 || isAtOrigin(local)) return 0;
  // The sign comes from byY rather than local.y, because a negative f turns the parameter's
  // direction round. With f = 2 and the local point (18, 4), byX is 3 and byY is 1, so the search
  // starts with 0 to 4.
  const double byX = std::sqrt(std::max(0.0, local.x / f)), byY = local.y / (2 * f);
  return projectOnBranch(p, byY, std::max(byX, std::abs(byY)));
}

bool parabola::fitCurve(curve_fitter& fitter) const {
  if (!fitter.hasRange()) return false;
  const Point vertex = evalLocation(), start = evalPoint(fitter.domain().min()),
              end = evalPoint(fitter.domain().max());
  // One arc is enough, unlike for the hyperbola: the point is quadratic in t, so a single
  // quadratic span can follow the parameter over the whole range.
  nq_spline* arc = nq_bs_parab(&vertex.x, &evalYAxis().x, &evalXAxis().x, evalFocalDist(), &start.x,
                               &end.x, dim());
  return fitter.addAsAllowed(onFitterDomain(arc, fitter), ParabolicArc, true);
}

bool parabola::dump(dump_file& file, int level, const char* name) const {
  if (!conic::dump(file, level, name)) return false;
  file.dumpPart(getFocalDist(), level + 1, "focal_dist");
  return true;
}

void parabola::traverse_internal(traversal_base& traversal) {
  conic::traverse_internal(traversal);
  traversal.traverse(getFocalDist());
}

kr::Reference<trimmed_curve> createCircle(const kr::Reference<axis2_placement>& position,
                                          double radius) {
  return createTrimmedCurve(new circle(position, radius));
}

kr::Reference<trimmed_curve> createEllipse(const kr::Reference<axis2_placement>& position, double a,
                                           double b) {
  return createTrimmedCurve(new ellipse(position, a, b));
}

}  // namespace krModelDefn
