#include "modeldefn/hierarchy/hierarchy_compactor.h"

#include <optional>

#include "modelbase/model/model.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/shape_representation.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/presentation/model_definition.h"

namespace krModelDefn {

namespace {

using Entities = kr::unordered_set<const entity*>;

void addMembers(const entity_ptr_collection* members, Entities& to) {
  for (entity_ptr_collection_iterator at(members); at.valid(); at.next()) to.insert(at.getItem());
}

void addStyled(const styled_item& styled, Entities& to) {
  if (styled.getItem()) to.insert(styled.getItem());
  for (int i = 0; i < styled.getNumStyles(); ++i) {
    const auto* const byContext =
        dynamic_cast<const presentation_style_by_context*>(styled.getStyle(i));
    for (presentation_style_by_context_iterator at(byContext); at.valid(); at.next())
      to.insert(at.getItem());
  }
  for (int i = 0; i < styled.getNumOverrides(); ++i) addStyled(*styled.getOverride(i), to);
}

const model_definition* definitionOf(const style_set* styles) {
  const model_presentation* const owner = styles ? styles->getPresentation() : nullptr;
  return owner ? owner->getModelDefn() : nullptr;
}

// Whatever has a style, layer, texture or group of its own, or is where an override begins.
Entities presentedEntities(const style_set* styles) {
  Entities found;
  for (int i = 0; styles && i < styles->getNumStyledItems(); ++i)
    addStyled(*styles->getItem(i), found);
  const model_presentation* const owner = styles ? styles->getPresentation() : nullptr;
  const layer_set* const layers = owner ? owner->getLayerSet() : nullptr;
  for (int i = 0; layers && i < layers->getNumLayers(); ++i) addMembers(layers->getLayer(i), found);
  const textured_set* const textures = owner ? owner->getTextureSet() : nullptr;
  for (int i = 0; textures && i < textures->getNumTexturedItems(); ++i)
    found.insert(textures->getItem(i)->getItem());
  const model_definition* const definition = definitionOf(styles);
  for (int i = 0; definition && i < definition->modelGroup.getNumGroups(); ++i)
    addMembers(definition->modelGroup.getGroup(i), found);
  return found;
}

// The items that parts hold themselves, whether or not they are in a group too.
Entities contentsOfParts(const style_set* styles) {
  Entities found;
  const model_definition* const definition = definitionOf(styles);
  if (!definition) return found;
  const model_product& products = definition->base().product;
  for (int i = 0; i < products.getNumProducts(); ++i)
    for (representation_iterator at(products.getProductShape(i)->getShape()->getRepresentation());
         at.valid(); at.next())
      found.insert(at.getItem());
  return found;
}

// Works from the leaves up, and enters a shared group once.
class Compaction {
 public:
  explicit Compaction(const style_set* styles) : m_styles(styles) {}

  int run(hierarchical_group& root) {
    compactMembers(root);
    if (root.getNumParents() == 0) return m_removed + (root.getNumItems() == 0);
    const kr::Reference held = &root;
    if (prepareRemoval(root)) spliceOut(root, nullptr, 0);
    return m_removed;
  }

 private:
  void compactMembers(hierarchical_group& parent) {
    for (int i = 0; i < parent.getNumItems();) {
      const kr::Reference group = dynamic_cast<hierarchical_group*>(parent.getItem(i));
      if (group && m_entered.insert(group.get()).second) {
        compactMembers(*group);
        // Groups that were taken out below may have stood in this one too.
        if (i >= parent.getNumItems() || parent.getItem(i) != group.get())
          i = parent.findItem(group.get());
        const bool isEmpty = group->getNumItems() == 0;
        if (prepareRemoval(*group)) spliceOut(*group, &parent, i);
        if (isEmpty) continue;
      }
      ++i;
    }
  }

  // Gathering goes through the whole definition, which would take too long for each of many small
  // trees. But who presents or holds an entity also listens to it. So for most groups it is enough
  // that nobody does, save the model's own handle, and the first others are looked for directly.
  bool isPresented(const hierarchical_group& group) {
    if (!hasListeners(group, group.destroySignal)) return false;
    constexpr int kFew = 5;
    if (m_numFound < kFew && (isOnLayer(group) || isEntityStyled(&group, m_styles)))
      return ++m_numFound;
    if (!m_presented) m_presented = presentedEntities(m_styles);
    return m_presented->contains(&group);
  }
  bool isOnLayer(const hierarchical_group& group) const {
    const model_presentation* const owner = m_styles ? m_styles->getPresentation() : nullptr;
    const layer_set* const layers = owner ? owner->getLayerSet() : nullptr;
    for (int i = 0; layers && i < layers->getNumLayers(); ++i)
      if (layers->getLayer(i)->isItemPresent(&group)) return true;
    return false;
  }
  bool isContentOfPart(const hierarchical_group& group) {
    if (!hasListeners(group, group.valueSignal)) return false;
    if (!m_contents) m_contents = contentsOfParts(m_styles);
    return m_contents->contains(&group);
  }
  bool hasListeners(const hierarchical_group& group, const krRTB::SignalBase& signal) const {
    const model_definition* const definition = definitionOf(m_styles);
    const bool hasHandle = definition && definition->base().persistent.getPersistent(&group);
    return signal.numConnections() > hasHandle;
  }

  // If the group can go, hands its name and transform to its member.
  bool prepareRemoval(hierarchical_group& group) {
    if (group.getNumItems() == 0) return true;
    if (group.getNumItems() > 1 || group.getNumParents() != 1 || isPresented(group) ||
        dynamic_cast<hierarchical_switch*>(&group))
      return false;
    if (!group.getName() && !group.isTransformed()) return true;

    auto* const heir = dynamic_cast<hierarchical_group*>(group.getItem(0));
    if (!heir || heir->getNumParents() != 1 || (group.getName() && heir->getName()) ||
        isContentOfPart(group) || isContentOfPart(*heir))
      return false;
    if (group.getName()) heir->setName(new label(group.getName()->asIString()));
    if (group.isTransformed()) {
      transformation_matrix matrix;
      heir->evalLocalTransform(matrix);
      matrix.postMult(group.getLocalTransform()->evalMatrix());
      heir->setLocalTransform(new hierarchical_transform_matrix(matrix.getMatrix()));
    }
    return true;
  }

  // One place of the group may be known, which saves the search of a wide parent.
  void spliceOut(hierarchical_group& group, hierarchical_group* knownParent, int knownPlace) {
    const kr::Reference heir = group.getNumItems() > 0 ? group.getItem(0) : nullptr;
    // One that has handed nothing on may be the content of another part, which still shows it.
    if (heir && (group.getName() || group.isTransformed())) group.removeItem(0);
    const auto vacate = [&](hierarchical_group& parent, int place) {
      heir ? parent.replaceItem(place, heir) : parent.removeItem(place);
    };
    if (knownParent) vacate(*knownParent, knownPlace);
    while (group.getNumParents() > 0) {
      hierarchical_group& parent = *group.getParent(group.getNumParents() - 1);
      vacate(parent, parent.findItem(&group));
    }
    ++m_removed;
  }

  const style_set* const m_styles;
  std::optional<Entities> m_presented, m_contents;
  int m_numFound = 0;
  // Not kept alive: a group that is taken out must be no parent of its member any more. No address
  // comes twice, since no groups are made meanwhile.
  kr::unordered_set<const hierarchical_group*> m_entered;
  int m_removed = 0;
};

}  // namespace

int hierarchy_compactor::doIt() {
  if (auto* const root = dynamic_cast<hierarchical_group*>(m_root))
    m_removedCount += Compaction(m_styles).run(*root);
  return m_removedCount;
}

bool isEntityStyled(const entity* asked, const style_set* styles) {
  for (int i = 0; asked && styles && i < styles->getNumStyledItems(); ++i)
    if (styles->getItem(i)->getItem() == asked) return true;
  return false;
}

}  // namespace krModelDefn
