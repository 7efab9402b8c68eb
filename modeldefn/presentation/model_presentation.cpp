/*
 * Sets the parts of a presentation, announces new names and descriptions, and keeps the style
 * set's pointer back to its presentation in step.
 */
#include "modeldefn/presentation/model_presentation.h"

namespace krModelDefn {

void model_presentation::setName(const kr::Reference<label>& name) {
  m_name.set(*this, name);
  sendChange(name_changed);
}

void model_presentation::setDescription(const kr::Reference<text>& description) {
  m_description.set(*this, description);
  sendChange(description_changed);
}

// Clears the pointer only if it still leads here, since another presentation may have taken the
// set meanwhile.
void model_presentation::releaseStyleSet() {
  if (m_styles && m_styles->m_owner == this) m_styles->m_owner = nullptr;
}

void model_presentation::setStyleSet(const kr::Reference<style_set>& set) {
  // Released first, while the old set is still held. Setting the same set again clears its owner
  // and then restores it.
  releaseStyleSet();
  if (set) set->m_owner = this;
  m_styles.replace(*this, set);
}

bool model_presentation::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  owner = 0x%p\n", file.spaces(level + 1), m_owner);
  file.dumpPart(m_name.get(), level + 1, "name");
  file.dumpPart(m_description.get(), level + 1, "description");
  file.dumpPart(m_layers.get(), level + 1);
  file.dumpPart(m_styles.get(), level + 1);
  file.dumpPart(m_textures.get(), level + 1);
  return true;
}

}  // namespace krModelDefn
