/*
 * Swaps, dumps and traverses the one curve from which a swept surface is made.
 */
#include "modeldefn/surfaces/swept_surface.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

void swept_surface::replaceSweptCurve(const kr::Reference<curve>& swept) {
  forgetDerived();
  // The handler is named again here so that changes of the new curve also arrive at
  // sweptSurfaceModified.
  m_curve.replace(*this, swept, &swept_surface::sweptSurfaceModified);
}

bool swept_surface::dump(dump_file& file, int level, const char* name) const {
  if (!surface::dump(file, level, name)) return false;
  file.dumpPart(getSweptCurve(), level + 1, "swept curve");
  return true;
}

void swept_surface::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getSweptCurve());
}

}  // namespace krModelDefn
