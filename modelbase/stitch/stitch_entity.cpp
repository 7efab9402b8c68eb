/*
 * Ties a persistent entity and its placement into a stitch and passes the entity's changes on.
 * load and unload form a pair around the copying of the fit's faces: the first notes whether the
 * geometry was there already, and the second drops only what the first fetched.
 */
#include "modelbase/stitch/stitch_entity.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"

namespace krModelDefn {

stitch_entity::stitch_entity(persistent_entity* source, const krLinear::AffineMatrix& placement,
                             bool orientation)
    : m_placement(placement), m_entity(source), m_orientation(orientation) {
  listenTo(source->valueSignal, &entity::entityValueModified);
  listenTo(source->appearanceSignal, &entity::entityAppearanceModified);
}

void stitch_entity::load() {
  if (!m_fit) m_fit = m_entity->getEntitySplineFit();
  if (!m_fit) return;
  // Must be asked before the load, which would hide who fetched the geometry.
  m_fitWasLoaded = m_fit->isLoaded();
  m_fit->load();
}

void stitch_entity::unload() {
  if (m_fit && !m_fitWasLoaded && m_fit->hasDelegate()) m_fit->throwAway();
}

bool stitch_entity::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  out.printf("%s  stitch_entity 0x%p for persistent_entity: 0x%p\n", out.spaces(level + 1), this,
             m_entity);
  out.printf("%s  num faces = %d\n", out.spaces(level + 2), m_numFaces);
  out.printf("%s  orientation = %s\n", out.spaces(level + 2), out.dump_bool(m_orientation));
  out.dumpPart(m_fit, level + 1);
  return true;
}

}  // namespace krModelDefn
