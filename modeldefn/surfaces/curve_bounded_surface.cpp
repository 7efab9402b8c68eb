/*
 * Passes evaluation on to a basis surface and keeps a list of boundary curves beside it. The
 * boundaries have no part in evaluating; they are edited, searched for an outer one, dumped and
 * traversed. What differs from the basis is that the domains are never closed and that this
 * surface's own orientation can reverse the normal.
 */
#include "modeldefn/surfaces/curve_bounded_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

curve_bounded_surface::curve_bounded_surface(
    const kr::Reference<surface>& basis,
    const kr::vector<kr::Reference<boundary_curve>>& boundaries)
    : m_basis(*this, basis) {
  // Null entries are skipped, so a later boundary can have a lower index here than in the given
  // list.
  for (const auto& boundary : boundaries)
    if (boundary) m_boundaries.append(*this, boundary);
}

void curve_bounded_surface::appendBoundary(const kr::Reference<boundary_curve>& boundary) {
  if (!boundary) return;
  m_boundaries.append(*this, boundary);
  sendChange(value_changed);
}

// A null boundary leaves the old one in place. The index isn't checked here.
void curve_bounded_surface::replaceBoundaryCurve(int i,
                                                 const kr::Reference<boundary_curve>& boundary) {
  if (boundary) m_boundaries[i].replace(*this, boundary);
}

void curve_bounded_surface::eraseBoundary(int i) {
  m_boundaries.erase(i);
  sendChange(value_changed);
}

// Searches from the back, so of several outer boundaries the last wins: inner, outer, inner gives
// 1. An empty list starts at -1 and returns it at once.
int curve_bounded_surface::getOuterBoundaryIndex() const {
  int i = getNumBoundaryCurves() - 1;
  while (i >= 0 && !isOuter(i)) --i;
  return i;
}

void curve_bounded_surface::getUDomain(parametric_domain& domain) const {
  m_basis->getUDomain(domain);
  // The basis may have marked its domain as closed, so this must come after its call. The range
  // itself stays, such as 0 to 360 on a cylinder.
  domain.setClosed(false);
}

void curve_bounded_surface::getVDomain(parametric_domain& domain) const {
  m_basis->getVDomain(domain);
  domain.setClosed(false);
}

void curve_bounded_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv, Vector& suu,
                                 Vector& suv, Vector& svv) const {
  m_basis->eval(u, v, p, su, sv, suu, suv, svv);
}

void curve_bounded_surface::eval(double u, double v, Point& p, Normal& n) const {
  m_basis->eval(u, v, p, n);
  // This comes on top of any reversal the basis makes for its own orientation, so two of them
  // cancel out.
  if (!getOrientation()) n.reverse();
}

void curve_bounded_surface::eval(double u, double v, Point& p, Vector& su, Vector& sv) const {
  m_basis->eval(u, v, p, su, sv);
}

void curve_bounded_surface::eval(double u, double v, Point& p) const { m_basis->eval(u, v, p); }

bool curve_bounded_surface::dump(dump_file& file, int level, const char* name) const {
  if (!bounded_surface::dump(file, level, name)) return false;
  file.printf("%s  There are %d boundaries:\n", file.spaces(level + 1), getNumBoundaryCurves());
  // Each boundary is labelled by its own type, so more than one can appear as outer, though
  // getOuterBoundaryIndex() names just the last.
  for (int i = 0; i < getNumBoundaryCurves(); ++i)
    file.dumpPart(getBoundaryCurve(i), level + 2, isOuter(i) ? "outer boundary" : "inner boundary");
  file.dumpPart(getBasisSurface(), level + 1, "basis surface");
  return true;
}

void curve_bounded_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getBasisSurface());
  for (const auto& boundary : m_boundaries) traversal.traverse(boundary.get());
}

}  // namespace krModelDefn
