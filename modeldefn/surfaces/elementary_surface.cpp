/*
 * Ties a surface to its placement and caches the placement's origin and axes for the derived
 * classes. frame() refills the cache when the flag is down, and a changed or replaced placement
 * takes the flag down.
 */
#include "modeldefn/surfaces/elementary_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

elementary_surface::elementary_surface(const kr::Reference<axis2_placement_3d>& position)
    : m_position(*this, position, &elementary_surface::elementarySurfaceModified) {}

void elementary_surface::replaceAxis(const kr::Reference<axis2_placement_3d>& position) {
  m_upToDate = false;
  m_position.replace(*this, position, &elementary_surface::elementarySurfaceModified);
}

void elementary_surface::computeFrame() const {
  // Evaluating the placement also makes it report its next change, so the flag must not be raised
  // without these calls.
  m_frame = {evalLocation(), evalXAxis(), evalYAxis(), evalZAxis()};
  m_upToDate = true;
}

// The placement itself tells only the first change after an evaluation.
void elementary_surface::elementarySurfaceModified(value_modification& change) {
  // Cleared before the message goes on, so that a listener that evaluates the surface at once gets
  // the new frame.
  m_upToDate = false;
  resendMessage(change);
}

bool elementary_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getAxis(), level + 1, "position");
  return true;
}

void elementary_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getAxis());
}

}  // namespace krModelDefn
