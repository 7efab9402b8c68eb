/*
 * Presents up to three representations of one curve, a curve in space and two pcurves, as a single
 * curve. The domain, evaluation, projection and fitting are all forwarded to the one that
 * definition() picks, so they agree on the parameter. The choice is made anew at each call, and a
 * new master or a replaced part therefore takes effect at once. Dumping and traversal cover all
 * three representations instead.
 */
#include "modeldefn/curves/surface_curve.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/curves/trimmed_curve.h"

namespace krModelDefn {

using krLinear::Point;
using krLinear::Vector;

// Surfaces are compared by address, so an equal but separate surface does not match. If both
// pcurves lie on the same surface, the first one is returned.
pcurve* surface_curve::findPCurve(const surface* basis) const {
  for (pcurve* candidate : {m_first.get(), m_second.get()})
    if (candidate && candidate->getBasisSurface() == basis) return candidate;
  return nullptr;
}

void surface_curve::setMasterRepresentation(preferred_surface_curve_representation master) {
  m_master = master;
  sendChange(value_changed);
}

// May return null, as the preferred representation need not be present; any master value other
// than the two pcurves means the curve in space.
curve* surface_curve::getPreferredCurve() const {
  if (m_master == PcurveS1) return m_first.get();
  if (m_master == PcurveS2) return m_second.get();
  return m_curve3d.get();
}

const curve* surface_curve::definition() const {
  // The order is the fallback order: if PcurveS1 is preferred but absent, the curve in space is
  // used, then the second pcurve. Null results only if all three are absent.
  const curve* candidates[] = {getPreferredCurve(), m_curve3d.get(), m_first.get(), m_second.get()};
  for (const curve* candidate : candidates)
    if (candidate) return candidate;
  return nullptr;
}

// A curve in space is optional, but if present it must have dimension 3 and be neither a pcurve
// nor a trimmed_curve directly on one. At least one pcurve is required in either case.
bool surface_curve::validateGeometry() const {
  if (const curve* inSpace = getCurve3D()) {
    const auto* trimmed = dynamic_cast<const trimmed_curve*>(inSpace);
    if (inSpace->dim() != 3 ||
        dynamic_cast<const pcurve*>(trimmed ? trimmed->getBasisCurve() : inSpace))
      return false;
  }
  return m_first || m_second;
}

bool surface_curve::isDomainClosed() const {
  return definition() && definition()->isDomainClosed();
}

void surface_curve::getDomain(parametric_domain& domain) const {
  domain = definition() ? definition()->domain() : parametric_domain();
}

void surface_curve::eval(double t, Point& p, Vector& d1, Vector& d2) const {
  if (const curve* master = definition())
    master->eval(t, p, d1, d2);
  else
    p = {}, d1 = d2 = {};
}

void surface_curve::eval(double t, Point& p, Vector& d1) const {
  if (const curve* master = definition())
    master->eval(t, p, d1);
  else
    p = {}, d1 = {};
}

void surface_curve::eval(double t, Point& p) const {
  p = definition() ? definition()->evalPoint(t) : Point();
}

double surface_curve::project(const Point& p) const {
  return definition() ? definition()->project(p) : 0;
}

bool surface_curve::fitCurve(curve_fitter& fitter) const {
  // The range has to be set before the definition is fitted, since the fitter carries it into that
  // call.
  if (isBounded()) fitter.setDomain(this);
  return fitter.fitCurve(definition());
}

bool surface_curve::dump(dump_file& file, int level, const char* name) const {
  if (!curve::dump(file, level, name)) return false;
  // The names are indexed by the distance from Curve3d, so their order must follow the
  // enumerators; a value outside that range prints as an empty name.
  constexpr const char* kNames[] = {"Curve3d", "PcurveS1", "PcurveS2"};
  file.printf("%s  master_representation = %s\n", file.spaces(level + 1),
              Curve3d <= m_master && m_master <= PcurveS2 ? kNames[m_master - Curve3d] : "");
  file.dumpPart(getCurve3D(), level + 1, "curve_3d");
  file.dumpPart(m_first.get(), level + 1, "associated_geometry_1");
  file.dumpPart(m_second.get(), level + 1, "associated_geometry_2");
  return true;
}

void surface_curve::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getCurve3D());
  traversal.traverse(m_first.get());
  traversal.traverse(m_second.get());
}

}  // namespace krModelDefn
