/*
 * Evaluates, projects onto and fits a surface of straight lines between two bases. Each basis sits
 * in m_points or m_curves, the point being asked first, and rail() brings it to a common form with
 * u from 0 to 1, for evaluation and fitting alike. When matching is by arc length, curves are
 * replaced by splines kept in m_byLength, which even const queries may fill. Such a spline holds
 * for one tolerance and must be dropped whenever its curve changes or is replaced.
 */
#include "modeldefn/surfaces/ruled_surface.h"

#include "krLinear/operations.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/surfaces/ruling_rail.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

ruled_surface::ruled_surface(const kr::Reference<curve>& basis0, const kr::Reference<curve>& basis1,
                             form matching, int directionFlag, int developableFlag)
    : m_form(matching), m_directionFlag(directionFlag), m_developableFlag(developableFlag) {
  m_curves[0].set(*this, basis0, &ruled_surface::isModified);
  m_curves[1].set(*this, basis1, &ruled_surface::isModified);
}

ruled_surface::ruled_surface(const kr::Reference<curve>& basis0, const kr::Reference<point>& basis1,
                             form matching, int directionFlag, int developableFlag)
    : ruled_surface(basis0, kr::Reference<curve>(), matching, directionFlag, developableFlag) {
  // No handler is given, as nothing computed from a point is kept: rail() evaluates it each time.
  m_points[1].set(*this, basis1);
}

ruled_surface::ruled_surface(const kr::Reference<point>& basis0, const kr::Reference<curve>& basis1,
                             form matching, int directionFlag, int developableFlag)
    : ruled_surface(kr::Reference<curve>(), basis1, matching, directionFlag, developableFlag) {
  m_points[0].set(*this, basis0);
}

void ruled_surface::replaceBasis(int i, const kr::Reference<point>& basis) {
  m_byLength[i] = {};
  if (m_curves[i]) m_curves[i].replace(*this, nullptr);
  m_points[i].replace(*this, basis);
}

void ruled_surface::replaceBasis(int i, const kr::Reference<curve>& basis) {
  m_byLength[i] = {};
  // A point left behind would win over the new curve in basis() and rail().
  if (m_points[i]) m_points[i].replace(*this, nullptr);
  m_curves[i].replace(*this, basis, &ruled_surface::isModified);
}

void ruled_surface::isModified(value_modification& change) {
  // One curve may serve as both bases, so both are checked. The splines are dropped before the
  // message goes on, so that a listener evaluating at once gets the new shape.
  for (int i : {0, 1})
    if (change.getEntity() == m_curves[i].get()) m_byLength[i] = {};
  resendMessage(change);
}

entity* ruled_surface::basis(int i) const {
  if (m_points[i]) return m_points[i].get();
  return m_curves[i].get();
}

double ruled_surface::fitTolerance() const {
  const tolerance_table* own = getToleranceTable();
  return (own ? *own : defaultToleranceTable()).getFitTolerance();
}

// Null for a point, and for a curve that would have to be fitted and can't.
const curve* ruled_surface::activeCurve(int i, double tolerance) const {
  if (m_form != by_arc_length || !m_curves[i]) return m_curves[i].get();
  arc_length_fit& kept = m_byLength[i];
  // A failed fit is kept too, as null with its tolerance, so that it isn't tried again at each
  // evaluation. Another tolerance replaces the spline, so the pointer returned should not be held
  // beyond the next such call.
  if (!(std::abs(tolerance - kept.tolerance) < krLinear::epsilonTol))
    kept = {fitByArcLength(m_curves[i].get(), tolerance), tolerance};
  return kept.spline.get();
}

ruling_rail ruled_surface::rail(int i, double tolerance) const {
  if (m_points[i]) return {.apex = m_points[i]->evalPoint()};
  const curve* active = activeCurve(i, tolerance);
  // If the curve can't be fitted by length, evaluation falls back on its own parameter, whereas
  // fitSurface refuses.
  return {.path = active ? active : m_curves[i].get(), .reversed = i == 1 && m_directionFlag != 0};
}

bool ruled_surface::isUDomainClosed() const {
  // A point doesn't count as open, so a closed curve ruled to a point is closed in u.
  const auto isOpen = [&](int i) { return m_curves[i] && !m_curves[i]->isDomainClosed(); };
  return (m_curves[0] || m_curves[1]) && !isOpen(0) && !isOpen(1);
}

bool ruled_surface::valid(krString::CString* message) const {
  const auto refuse = [&](const char* reason) {
    if (message) *message = reason;
    return false;
  };
  if (m_points[0] && m_points[1])
    return refuse("Both basis curves are degenerate (points) so the surface is a line.");
  if (!basis(0)) return refuse("Basis 0 is undefined.");
  if (!basis(1)) return refuse("Basis 1 is undefined.");
  if (m_curves[0] && m_curves[1] && m_curves[0]->isDomainClosed() != m_curves[1]->isDomainClosed())
    return refuse("One basis curve is open and the other is closed.");
  for (const auto& path : m_curves)
    if (path && !path->isBounded()) return refuse("A basis curve is unbounded.");
  return true;
}

void ruled_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                         Vector& suv, Vector& svv) const {
  const double tolerance = fitTolerance();
  const ruling_rail::values from = rail(0, tolerance).eval(u), to = rail(1, tolerance).eval(u);
  // v covers the whole ruling, so sv is the vector from end to end and svv vanishes. Between (0,
  // 0, 0) and (0, 0, 4), v = 0.25 gives z = 1 and sv = (0, 0, 4).
  p = interpolate(from.p, to.p, v);
  su = interpolate(from.d1, to.d1, v);
  sv = to.p - from.p;
  suu = interpolate(from.d2, to.d2, v);
  suv = to.d1 - from.d1;
  svv = {};
}

// Along the rulings of a cone the normal stays, so its apex has that of the far end.
void ruled_surface::eval(double u, double v, Point& p, Normal& n) const {
  evalByTangents(u, m_points[0] ? 1 : m_points[1] ? 0 : v, p, n);
  // For a cone, p still holds the point at the far end.
  if (m_points[0] || m_points[1]) eval(u, v, p);
}

void ruled_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  Vector suu, suv, svv;
  eval(u, v, p, su, sv, suu, suv, svv);
}

void ruled_surface::eval(double u, double v, Point& p) const {
  const double tolerance = fitTolerance();
  p = interpolate(rail(0, tolerance).pointAt(u), rail(1, tolerance).pointAt(u), v);
}

bool ruled_surface::project(const Point& p, double& u, double& v) const {
  const ruling_rail from = rail(0, fitTolerance()), to = rail(1, fitTolerance());
  krLinear::Point2 start(0.5, 0.5);
  double nearest = HUGE_VAL;
  for (int i = 0; i < 10; ++i) {
    // The rulings tried lie at 0.05, 0.15 and so on up to 0.95. The foot on each is kept between
    // the bases: a share of 1.5 becomes 1.
    const double t = (i + 0.5) / 10;
    const Point a = from.pointAt(t), b = to.pointAt(t);
    const double share = std::clamp(krLinear::projectParam(p - a, b - a), 0.0, 1.0);
    const double gap = distance2(p, interpolate(a, b, share));
    if (gap < nearest) nearest = gap, start = {t, share};
  }
  if (makeNewtonFirstOrderSurfacePointProjector(this, start.x, start.y)->project(p, u, v))
    return true;
  // Steps in the tangent plane settle neither at an apex nor for points far away.
  u = start.x, v = start.y;
  refine_surface_projection(*this, p, u, v);
  // If p has NaN coordinates, no gap compares as smaller, nearest stays at HUGE_VAL and the result
  // is false.
  return nearest < HUGE_VAL;
}

int ruled_surface::isSingular(double, double v, double tolerance) const {
  if (m_points[0] && v < tolerance) return 4;
  return m_points[1] && 1 - v < tolerance ? 8 : 0;
}

bool ruled_surface::fitSurface(surface_fitter& fitter) const {
  surface_fitter work(fitter);
  work.setDomain(fitter);
  if (m_form == by_arc_length) work.scaleTolerance(0.5);  // the rest is for the active curves
  const double tolerance = work.getFitTolerance();
  // This also fills m_byLength at the tolerance with which rail() asks next; with a different
  // value there the curves would be fitted again.
  for (int i : {0, 1})
    if (!m_points[i] && !activeCurve(i, tolerance)) return false;
  const auto patch = fitRulings(work, rail(0, tolerance), rail(1, tolerance));
  // By arc length the rulings join approximated curves, so the patch can't count as exact even if
  // it matches those perfectly.
  return addPatch(fitter, patch.shape, patch.exact && m_form != by_arc_length);
}

bool ruled_surface::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_surface::dump(file, level, name)) return false;
  file.dumpPart(basis(0), level + 1, "basis0");
  file.dumpPart(basis(1), level + 1, "basis1");
  file.printf("%s  direction flag: %d\n", file.spaces(level + 1), m_directionFlag);
  file.printf("%s  developable flag: %d\n", file.spaces(level + 1), m_developableFlag);
  return true;
}

void ruled_surface::traverse_internal(traversal_base& traversal) {
  for (int i : {0, 1}) traversal.traverse(basis(i));
}

}  // namespace krModelDefn
