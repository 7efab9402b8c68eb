#include "modeldefn/curves/pcurve.h"

#include <atomic>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/parameters.h"
#include "modeldefn/curves/splines.h"
#include "modeldefn/fit/pcurve_spline.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;
using krNQ::nqCompactSpline;

namespace {

// The box of points along a curve; of the point at 0 if it has no ends.
krLinear::Range3d sampledBox(const curve& sampled, const parametric_domain& range) {
  constexpr int kIntervals = 16;
  krLinear::Range3d box(sampled.evalPoint(range.isBounded() ? range.min() : 0));
  for (int i = 1; range.isBounded() && i <= kIntervals; ++i)
    box.include(sampled.evalPoint(range.min() + range.size() * i / kIntervals));
  return box;
}

// About the most that a unit in (u, v) measures in space, at the corners and middle of a box.
double greatestStretch(const surface& basis, const krLinear::Range3d& box) {
  double stretch = 0;
  for (double u : {box.min.x, box.mid().x, box.max.x})
    for (double v : {box.min.y, box.mid().y, box.max.y}) {
      Point p;
      Vector su, sv;
      basis.eval(u, v, p, su, sv);
      stretch = std::max(stretch, su.length() + sv.length());
    }
  return stretch;
}

// Exact wherever it can be, whatever the fitter forbids: an error in (u, v) grows with the surface.
kr::Reference<b_spline_curve> fitInPlane(const pcurve& onSurface, const curve_fitter& fitter,
                                         double toleranceInSpace) {
  const kr::Reference table = new tolerance_table;
  table->setAllowRationalCurves(true);
  curve_fitter inPlane(table.get());
  inPlane.setDomain(fitter);
  const double stretch = greatestStretch(*onSurface.getBasisSurface(),
                                         sampledBox(*onSurface.getCurve2d(), fitter.domain()));
  inPlane.scaleTolerance(toleranceInSpace / std::max(stretch, 1.0) / inPlane.getFitTolerance());
  return inPlane.fitCurve(onSurface.getCurve2d()) ? inPlane.getSingleCurve() : nullptr;
}

void reportIfOutside(const nqCompactSpline& uv, const surface& basis) {
  Point low, high;
  uv.getBoundingBox(&low.x, &high.x);
  const auto misses = [](const parametric_domain& domain, double from, double to) {
    return !domain.contains(std::clamp(domain.clamp(from), from, to), krLinear::epsilonTol);
  };
  const parametric_domain u = basis.uDomain(), v = basis.vDomain();
  if (!misses(u, low.x, high.x) && !misses(v, low.y, high.y)) return;
  krOS::AppOutput::getInstance().error(
      "Error: A parameter curve on a surface is not in the surface domain.\n"
      "   Curve extent: <%f, %f> <%f, %f>\n   Surface domain: <%f, %f> <%f, %f>\n",
      low.x, high.x, low.y, high.y, u.min(), u.max(), v.min(), v.max());
}

}  // namespace

void pcurve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  Point uv;
  Vector w1, w2, su, sv, suu, suv, svv;
  m_curve2d->eval(t, uv, w1, w2);
  m_surface->eval(uv.x, uv.y, p, su, sv, suu, suv, svv);
  d1 = su * w1.x + sv * w1.y;
  d2 = su * w2.x + sv * w2.y + suu * (w1.x * w1.x) + suv * (2 * w1.x * w1.y) + svv * (w1.y * w1.y);
}

void pcurve::eval(double t, Point& p, Vector& d1) const {
  Point uv;
  Vector w1, su, sv;
  m_curve2d->eval(t, uv, w1);
  m_surface->eval(uv.x, uv.y, p, su, sv);
  d1 = su * w1.x + sv * w1.y;
}

void pcurve::eval(double t, Point& p) const {
  const Point uv = m_curve2d->evalPoint(t);
  m_surface->eval(uv.x, uv.y, p);
}

double pcurve::project(const Point& p) const {
  const parametric_domain range = domain();
  if (range.isBounded()) {
    const tolerance_table* table = getToleranceTable();
    const double tolerance =
        table && table->isFitToleranceSet() ? table->getFitTolerance() : krLinear::epsilonTol;
    const double toStart = distance(p, evalPoint(range.min())),
                 toEnd = distance(p, evalPoint(range.max()));
    if (std::min(toStart, toEnd) < tolerance) return toEnd <= toStart ? range.max() : range.min();
  }
  Point uv;
  if (m_surface->project(p, uv.x, uv.y)) return projectFoot(p, uv);
  return range.hasLowerBound() ? range.min() : 0;
}

// On a closed surface the foot has an image in every period. We start with the one nearest to the
// middle of the curve and, since it may wind round several times, go on while that gets nearer.
double pcurve::projectFoot(const Point& p, Point uv) const {
  const parametric_domain domains[] = {m_surface->uDomain(), m_surface->vDomain()};
  if (!domains[0].isClosed() && !domains[1].isClosed()) return m_curve2d->project(uv);
  const Point middle = sampledBox(*m_curve2d, domain()).mid();
  for (int i : {0, 1}) uv[i] = adjust_projection_in_closed_domain(uv[i], domains[i], middle[i]);

  double best = m_curve2d->project(uv), nearest = distance(p, evalPoint(best));
  const auto tryImage = [&](int i, double shift) {
    Point image = uv;
    image[i] += shift;
    const double t = m_curve2d->project(image), d = distance(p, evalPoint(t));
    if (!(d < nearest - krLinear::epsilonTol)) return false;
    uv = image, best = t, nearest = d;
    return true;
  };
  constexpr int kMostTurns = 1000;  // only a curve that winds as often gets there
  for (int i : {0, 1})
    for (double side : {1, -1})
      for (int turns = 0; domains[i].isClosed() && turns < kMostTurns; ++turns)
        if (!tryImage(i, side * domains[i].size())) break;
  return best;
}

bool pcurve::fitCurve(curve_fitter& fitter) const {
  if (!fitter.getToleranceTable() || !fitter.hasRange()) return false;
  // Half of the tolerance is left for lowering the degree; of the rest the plane gets a tenth.
  const double tolerance = fitter.getFitTolerance() / 2;
  const kr::Reference<b_spline_curve> uv = fitInPlane(*this, fitter, 0.1 * tolerance);
  if (!uv) return false;
  reportIfOutside(uv->getSpline(), *m_surface);

  procedural_fit image = fit_image(uv->getSpline(), function_of(*m_surface), 0.9 * tolerance);
  if (image.standsStill) {
    const auto [from, to] = uv->domain().getRange();
    linear_interpolate(image.spline, {evalPoint(from), evalPoint(to)}, dim());
    krNQ::reparameterise(image.spline, from, to);
  }
  return fitter.addAsAllowed(image.spline, UnspecifiedSplineForm, false);
}

bool pcurve::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  file.dumpPart(getBasisSurface(), level + 1);
  file.dumpPart(getCurve2d(), level + 1);
  return true;
}

void pcurve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisSurface());
  traversal.traverse(getCurve2d());
}

bool bounded_pcurve::fitCurve(curve_fitter& fitter) const { return fitter.fitCurve(getPCurve()); }

bool bounded_pcurve::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_curve::dump(file, level, name)) return false;
  file.dumpPart(getPCurve(), level + 1, "pcurve implementation");
  return true;
}

void bounded_pcurve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getPCurve());
}

bool is_pcurve_singular(const kr::Reference<curve>& curve2d, const kr::Reference<surface>& basis) {
  const parametric_domain range = curve2d->domain();
  const auto imageAt = [&](int fifths) {
    const Point uv = curve2d->evalPoint(range.min() + range.size() * fifths / 5);
    return basis->evalPoint(uv.x, uv.y);
  };
  const Point start = imageAt(0);
  for (int fifths = 5; fifths > 0; --fifths)
    if (!equivalent(start, imageAt(fifths), krLinear::epsilonTol)) return false;
  return true;
}

int reset_pcurve_counter() {
  static std::atomic<int> sCounter = -1;
  return sCounter.exchange(0);
}

}  // namespace krModelDefn
