/*
 * Keeps presenting items in step with the entity they refer to, and styled items with the styles
 * and overrides they hold. An override points back to the item it replaces, and that link is cut
 * when that item ends. Setters announce a change of appearance once the lists are updated.
 */
#include "modeldefn/presentation/styled_item.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"

namespace krModelDefn {

presenting_item::presenting_item(const entity* item) : m_item(item) {
  if (item) listenTo(item->destroySignal, &presenting_item::itemDestroyed);
  connectSignals(item);
}

void presenting_item::itemDestroyed(entity*) {
  // Cleared before the signal, so a listener that asks for the item gets null.
  m_item = nullptr;
  sendEntityAttributeAssignment(nullptr);
}

styled_item::~styled_item() {
  // Someone else's reference can keep an override alive longer than this item, and its back
  // pointer would then dangle.
  for (const auto& owned : m_overrides) owned->m_overridden = nullptr;
}

void styled_item::setVisible(bool visible) {
  m_visible = visible;
  sendChange(appearance_changed);
}

void styled_item::addStyle(const Style& style) {
  if (!style) return;
  if (!style->isByContext() && !m_styles.isEmpty() && !m_styles[0]->isByContext()) {
    m_styles[0].set(*this, m_styles[0]->mergedWith(*style));
  } else {
    const bool isPlain = !style->isByContext();
    m_styles.append(*this, style);
    // Brings the new last element to the front: A, B by context and then a plain P become P, A, B.
    // The test of m_styles[0] above relies on this.
    if (isPlain) std::rotate(m_styles.begin(), m_styles.end() - 1, m_styles.end());
  }
  sendChange(appearance_changed);
}

const kr::Reference<styled_item>& styled_item::addOverride(const entity* item, const Style& style) {
  const kr::Reference added = new styled_item(item);
  added->addStyle(style);
  added->m_overridden = this;
  // Taken before the append, so it is the new one's place. The result must come from the list, as
  // the local reference ends with this call.
  const int index = getNumOverrides();
  m_overrides.append(*this, added);
  sendChange(appearance_changed);
  return m_overrides[index].reference();
}

bool styled_item::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  const char* const indent = file.spaces(level + 1);
  file.printf("%s  item = 0x%p\n", indent, getItem());
  if (isOverride()) file.printf("%s  overridden = true\n", indent);
  file.printf("%s  num styles = %d\n", indent, getNumStyles());
  for (const auto& style : m_styles) file.dumpPart(style.get(), level + 1);
  file.printf("%s  visible = %s\n", indent, file.dump_bool(m_visible));
  if (getNumOverrides() > 0) file.printf("%s  num overrides = %d\n", indent, getNumOverrides());
  for (const auto& owned : m_overrides) file.dumpPart(owned.get(), level + 1);
  return true;
}

bool textured_item::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  item = 0x%p\n", file.spaces(level + 1), getItem());
  file.dumpPart(m_texture.get(), level);
  return true;
}

}  // namespace krModelDefn
