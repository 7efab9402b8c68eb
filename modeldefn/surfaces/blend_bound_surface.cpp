/*
 * Evaluates a strip across a support surface: the spine gives a centre, its foot on the support
 * the direction of the section.
 */
#include "modeldefn/surfaces/blend_bound_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

spine_surface::section_point blend_bound_surface::evalSection(double u, double v) const {
  const krLinear::Point centre = m_spine->evalPoint(u);
  const krLinear::Vector toFoot = footOn(*m_support, centre) - centre;
  // Linear in v, so toFoot is also the derivative and the second is zero; with the foot 4 away, v
  // = 0, 0.5 and 1 lie 2, 4 and 6 from the spine.
  return {centre + toFoot * (v + 0.5), toFoot, {}};
}

bool blend_bound_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getSupportSurface(), level + 1, "supportSurface");
  file.dumpPart(getSpineCurve(), level + 1, "spineCurve");
  file.dumpPart(getRadius(), level + 1, "radius");
  return true;
}

void blend_bound_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_support.get());
  traversal.traverse(m_spine.get());
  traversal.traverse(m_radius.get());
}

}  // namespace krModelDefn
