/*
 * Fills the tables that tell which category, layer or texture belongs to an entity, and keeps the
 * stack of textures during a walk. The first two tables start afresh with each set, while textures
 * add up.
 */
#include "modeldefn/presentation/property_traversal.h"

namespace krModelDefn {

void traversal_of_category::useCategorySet(const category_set* set) {
  forget();
  m_set = set;
  for (int i = 0; set && i < set->getNumCategories(); ++i) {
    // Added even if it has no layers, so that an id stays equal to the place in the set.
    addCollection(set->getCategory(i));
    for (presentation_category_assignment_iterator at(set->getCategory(i)); at.valid(); at.next())
      addMembers(dynamic_cast<presentation_layer_assignment*>(at.getItem()));
  }
}

void traversal_of_layer::useLayerSet(const layer_set* set) {
  forget();
  m_set = set;
  for (int i = 0; set && i < set->getNumLayers(); ++i) {
    addCollection(set->getLayer(i));
    addMembers(set->getLayer(i));
  }
}

void traversal_of_texture::useTextureSet(const textured_set* set) {
  for (int i = 0; set && i < set->getNumTexturedItems(); ++i)
    if (const entity* const textured = set->getItem(i)->getItem())
      m_textures[textured] = set->getItem(i);
}

bool traversal_of_texture::visitItem(const entity* visited) {
  const auto found = m_textures.find(visited);
  if (found == m_textures.end()) return false;
  m_active.push_back(found.value());
  getOwner()->callback.texture().send(true);
  return true;
}

void traversal_of_texture::unVisitItem() {
  // Popped before the signal, so a listener that asks for the texture gets the one further out, or
  // null.
  m_active.pop_back();
  getOwner()->callback.texture().send(false);
}

}  // namespace krModelDefn
