#include "modeldefn/curves/offset_curve.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/differences.h"
#include "modeldefn/fit/point_projector.h"
#include "modeldefn/fit/procedural_fit.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

namespace {

// As a spline does where it has no handle. It shows its direction beside that.
bool standsStill(const Vector& derivative) { return derivative.length() <= NQ_tol_mach10; }

}  // namespace

Vector offset_curve::evalReference() const {
  const direction* reference = getRefDirection();
  return reference ? reference->evalDirection() : Vector::zAxis;
}

void offset_curve::eval(double t, Point& p, Vector& d1) const {
  Vector d2;
  m_basis->eval(t, p, d1, d2);
  if (standsStill(d1)) {
    const parametric_domain whole = domain();
    Point beside;
    m_basis->eval(neighbour_within(whole, t, difference_step(whole, t, 1e-5)), beside, d1, d2);
  }
  const Vector reference = evalReference(), across = cross(reference, d1);
  const Normal n(across);
  if (!n.isValid()) return;
  const Vector turning = cross(reference, d2);
  p += n * m_distance->eval();
  d1 += (turning - n * (turning * n)) * (m_distance->eval() / across.length());
}

void offset_curve::eval(double t, Point& p) const {
  Vector d1;
  m_basis->eval(t, p, d1);
  if (standsStill(d1)) return eval(t, p, d1);
  p += Normal(cross(evalReference(), d1)) * m_distance->eval();
}

// The foot on the basis is the offset's own only in a common plane, and a basis may give no foot
// for points on its outer side.
double offset_curve::project(const Point& p) const {
  return refine_curve_projection(*this, p, m_basis->project(p));
}

bool offset_curve::fitCurve(curve_fitter& fitter) const {
  if (!fitter.hasRange()) return false;
  const curve_function function = [this](double t, Point& p, Vector* d1) {
    d1 ? eval(t, p, *d1) : eval(t, p);
  };
  const krNQ::nqCompactSpline fit =
      fit_function_or_line(function, fitter.domain(), dim(), fitter.getFitTolerance() / 2);
  return fitter.addAsAllowed(fit, UnspecifiedSplineForm, false);
}

bool offset_curve::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  file.dumpPart(getDistance(), level + 1, "distance");
  file.dumpPart(getRefDirection(), level + 1, "ref direction");
  file.printf("%s  self intersect = %s\n", file.spaces(level + 1),
              file.dump_logical(m_selfIntersect));
  file.dumpPart(getBasisCurve(), level + 1);
  return true;
}

void offset_curve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisCurve());
  traversal.traverse(getRefDirection());
  traversal.traverse(getDistance());
}

}  // namespace krModelDefn
