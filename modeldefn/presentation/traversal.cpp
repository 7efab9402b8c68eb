/*
 * Tracks which categories, layers, groups, styles and textures apply at the current place of a
 * walk over a definition. Callers enable what they need, then hand over the data, then traverse.
 * The pre hook enters what is attached to an entity and the post hook leaves it, matched by a
 * stack of records. The lookups read the current path instead.
 */
#include "modeldefn/presentation/traversal.h"

#include "modelbase/product/representation_context.h"
#include "modelbase/product/shape_representation.h"
#include "modeldefn/presentation/model_definition.h"

namespace krModelDefn {

namespace {

// Goes from the current step outwards and stops at the first match, so a nested item hides those
// around it.
template <class Kind>
const Kind* innermost(const traversal_path* step) {
  for (; step; step = step->getPrevious())
    if (const auto* found = dynamic_cast<const Kind*>(step->getItem())) return found;
  return nullptr;
}

}  // namespace

traversal::traversal() {
  groupTraversal.setOwner(this);
  categoryTraversal.setOwner(this);
  layerTraversal.setOwner(this);
  styleTraversal.setOwner(this);
  textureTraversal.setOwner(this);
}

void traversal::usePresentation(const model_presentation* presentation) {
  if (!presentation) return;
  // A property that is still disabled here gets no data, so enabling must come before this call.
  if (categoryTraversal.isEnabled())
    categoryTraversal.useCategorySet(presentation->getCategorySet());
  if (layerTraversal.isEnabled()) layerTraversal.useLayerSet(presentation->getLayerSet());
  if (styleTraversal.isEnabled()) styleTraversal.useStyleSet(presentation->getStyleSet());
  if (textureTraversal.isEnabled()) textureTraversal.useTextureSet(presentation->getTextureSet());
}

void traversal::useGroups(const model_definition* definition) {
  for (int i = 0; definition && i < definition->modelGroup.getNumGroups(); ++i)
    useGroup(definition->modelGroup.getGroup(i));
}

const representation* traversal::getRepresentation() const {
  return innermost<representation>(getPath());
}

const shape_representation* traversal::getShapeRepresentation() const {
  return innermost<shape_representation>(getPath());
}

kr::Reference<tolerance_table> traversal::getToleranceTable(bool create) const {
  const representation* const around = getRepresentation();
  auto* const context = dynamic_cast<geometric_representation_context*>(
      around ? around->getContextOfItems() : nullptr);
  if (context) return context->getToleranceTable();
  // A context that is missing or not geometric also ends here. Two such calls with create give two
  // separate tables.
  return create ? new tolerance_table : nullptr;
}

// A record is pushed only when this returns true, so postTraverseProperties may follow only then.
// Otherwise it would take the record of an entity further out, or read an empty stack.
bool traversal::preTraverseProperties(entity* visited) {
  Entered entered;
  if (categoryTraversal.isEnabled()) entered.categories = categoryTraversal.visitItem(visited);
  if (layerTraversal.isEnabled()) entered.layers = layerTraversal.visitItem(visited);
  if (styleTraversal.isEnabled()) entered.style = styleTraversal.visitItem(visited);
  if (groupTraversal.isEnabled()) entered.groups = groupTraversal.visitItem(visited);
  if (textureTraversal.isEnabled()) entered.texture = textureTraversal.visitItem(visited);
  if (entered == Entered()) return false;
  m_entered.push_back(entered);
  return true;
}

void traversal::postTraverseProperties(entity*) {
  const Entered entered = m_entered.back();
  m_entered.pop_back();
  categoryTraversal.unVisitItem(entered.categories);
  layerTraversal.unVisitItem(entered.layers);
  if (entered.style) styleTraversal.unVisitItem();
  groupTraversal.unVisitItem(entered.groups);
  if (entered.texture) textureTraversal.unVisitItem();
}

}  // namespace krModelDefn
