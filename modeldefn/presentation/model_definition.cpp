/*
 * Ties a model to its editable definition. Groups and presentations are kept in two lists, and
 * each addition or removal is announced in the definition's name. The style layer also answers the
 * model's question which materials are still used, by walking the styles of its presentations.
 * Appearance changes that the scene graph would otherwise miss are turned into value changes of
 * the model.
 */
#include "modeldefn/presentation/model_definition.h"

#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material_iterator.h"
#include "modelbase/model/model.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/model/algorithms/builder_hooks.h"

namespace krModelDefn {

namespace {

void announce(const entity& owner, const entity* member, bool added) {
  membership_modification change(&owner, member, added);
  owner.sendMessage(change);
}

// Entries are dumped one level deeper under a role made of kind and index: two groups give
// "num_groups = 2", then group_0 and group_1.
template <class List>
void dumpList(dump_file& file, int level, const char* kind, const List& list) {
  file.printf("%s  num_%ss = %d\n", file.spaces(level + 1), kind, list.size());
  for (int i = 0; i < list.size(); ++i) {
    krString::CString role;
    role.format("%s_%d", kind, i);
    file.dumpPart(list[i].get(), level + 1, role.asChar());
  }
}

// Walks both sides of each style and then the overrides, which are styled items themselves and may
// be nested to any depth. Usage, side style and shader may each be missing; a null shader ends the
// inner loop before it starts.
void reportMaterials(const styled_item& styled, surface_materials_unused& unused) {
  for (int i = 0; i < styled.getNumStyles(); ++i)
    for (const bool front : {true, false}) {
      const surface_style_usage* const usage = styled.getStyle(i)->getSurfaceStyle(front);
      const surface_side_style* const style = usage ? usage->getStyle() : nullptr;
      const layered_shader* const shader = style ? style->getLayeredShader() : nullptr;
      for (int k = 0; shader && k < shader->getNumShaders(); ++k)
        unused.materialUsed(shader->getShader(k));
    }
  for (int i = 0; i < styled.getNumOverrides(); ++i)
    reportMaterials(*styled.getOverride(i), unused);
}

}  // namespace

void model_group::addGroup(const kr::Reference<applied_group_assignment>& group) {
  m_groups.append(m_owner, group);
  announce(m_owner, group.get(), true);
}

void model_group::removeGroup(int i) {
  // Announced before the erasure, while the index still finds the group and the list still holds
  // it.
  announce(m_owner, getGroup(i), false);
  m_groups.erase(i);
}

void model_group::dump(dump_file& file, int level) const {
  dumpList(file, level, "group", m_groups);
}

// The callback lets the style layer name its materials when the model is about to remove unused
// ones. Without it, materials that only a presentation uses would be lost.
model_style_layer::model_style_layer(model_definition& owner, model& base) : m_owner(owner) {
  base.style.removingUnusedMaterials.addCallback(
      new krRTB::MemberFunction(this, &model_style_layer::removeUsedSurfaceMaterials), m_client);
}

// Presentations may be held elsewhere and outlive the definition, so their pointers back to it are
// cleared.
model_style_layer::~model_style_layer() {
  for (const auto& presentation : m_presentations) release(*presentation);
}

// A presentation may have gone to another definition since it was taken in here.
void model_style_layer::release(model_presentation& presentation) const {
  if (presentation.m_owner == &m_owner) presentation.m_owner = nullptr;
}

kr::Reference<model_presentation> model_style_layer::createPresentation() {
  const kr::Reference presentation = new model_presentation;
  // The sets go in before the presentation is added, so whoever hears of the addition finds them
  // in place.
  presentation->setCategorySet(new category_set);
  presentation->setLayerSet(new layer_set);
  presentation->setStyleSet(new style_set);
  addPresentation(presentation);
  return presentation;
}

void model_style_layer::addPresentation(const kr::Reference<model_presentation>& presentation) {
  // Set before the announcement, so that listeners can already ask the presentation for its
  // definition. A presentation taken over from another definition points here from now on.
  presentation->m_owner = &m_owner;
  m_presentations.append(m_owner, presentation);
  announce(m_owner, presentation.get(), true);
}

void model_style_layer::removePresentation(int i) {
  // This reference keeps the presentation alive after the erasure, for the search and the release
  // below.
  const kr::Reference removed = getPresentation(i);
  announce(m_owner, removed.get(), false);
  m_presentations.erase(i);
  // The list may hold a presentation twice. With {p, p}, removing index 0 leaves p to be found at
  // 0, so it keeps its owner; only the removal of the last entry releases it.
  if (findPresentation(removed.get()) < 0) release(*removed);
  m_owner.base().announceValueChange();  // once more, as its sets do
}

void model_style_layer::removeUsedSurfaceMaterials(surface_materials_unused& unused) {
  for (const auto& presentation : m_presentations) {
    const style_set* const styles = presentation->getStyleSet();
    for (int i = 0; styles && i < styles->getNumStyledItems(); ++i)
      reportMaterials(*styles->getItem(i), unused);
  }
}

void model_style_layer::dump(dump_file& file, int level) const {
  dumpList(file, level, "presentation", m_presentations);
}

// The owner must not be null, as it is dereferenced at once. m_model is declared after both
// members and so is initialised last, which is why the style layer gets *owner rather than asking
// base().
model_definition::model_definition(model* owner)
    : modelGroup(*this), styleLayer(*this, *owner), m_model(owner) {
  owner->setModelDefn(this, this);
  install_builder_hooks(*owner);
  owner->listenToValueModifications(this);
  owner->listenToAppearanceModifications(this);
  listenTo(owner->appearanceSignal, &model_definition::modelAppearanceModified);
}

// Scene nodes share their styles with the definition. But names, which style a node has, whether it
// shows and what the layers are like are copies, which only a value change renews. By any name the
// filter may leave something out.
void model_definition::modelAppearanceModified(appearance_modification& change) {
  // Looks at where the change began, not at an entity that merely passed it on. A null origin
  // fails every cast, so then only the type can decide.
  const entity* const origin = change.getRoot()->getEntity();
  const appearance_modification_type type = change.getRoot()->getType();
  if (type == name_changed || type == switch_changed || dynamic_cast<const styled_item*>(origin) ||
      dynamic_cast<const presentation_style_assignment*>(origin) ||
      dynamic_cast<const textured_item*>(origin) ||
      dynamic_cast<const hierarchical_shell*>(origin) ||
      dynamic_cast<const named_entity_ptr_collection*>(origin))
    m_model->announceValueChange();
}

bool model_definition::dump(dump_file& file, int level, const char* name) const {
  if (!entity::dump(file, level, name)) return false;
  file.printf("%s  owned by = 0x%p\n", file.spaces(level + 1), m_model);
  modelGroup.dump(file, level);
  styleLayer.dump(file, level);
  return true;
}

void model_definition::traverse_assembly(traversal_base& traversal) {
  m_model->traverse_assembly(traversal);
}

}  // namespace krModelDefn
