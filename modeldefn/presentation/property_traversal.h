#pragma once

#include <span>
#include <vector>

#include "modelbase/entity/traversal.h"
#include "modeldefn/presentation/presentation_sets.h"

// These ride along a `traversal` and know the categories, layers, groups and texture of the entity
// at hand, the outermost first. They tell its callback of each that is entered and left. What they
// are given is borrowed, and must not change during a walk.

namespace krModelDefn {

// Which collections hold which entity, and those that hold one on the path.
template <class Collection>
class traversal_of_membership : public traversal_of_property {
 protected:
  using announcing_signal = traversal_callback::scope_signal<Collection>& (traversal_callback::*)();

  explicit traversal_of_membership(announcing_signal signal) : m_signal(signal) {}

  void forget() { m_collections.clear(), m_holders.clear(), m_active.clear(); }
  void addCollection(const Collection* added) {
    m_collections.push_back(const_cast<Collection*>(added));
  }
  void addMembers(const entity_ptr_collection* members) {  // to the collection added last
    for (entity_ptr_collection_iterator at(members); at.valid(); at.next())
      m_holders[at.getItem()].push_back(int(m_collections.size()) - 1);
  }

  std::span<const int> holdersOf(const entity* member) const {
    const auto found = m_holders.find(member);
    return found == m_holders.end() ? std::span<const int>() : found.value();
  }
  Collection* collection(int id) const { return id < 0 ? nullptr : m_collections[id]; }
  int numActive() const { return int(m_active.size()); }
  int activeID(int i) const { return i >= 0 && i < numActive() ? m_active[i] : -1; }

 private:
  friend class traversal;

  int visitItem(const entity* visited) {  // the number entered
    const std::span<const int> ids = holdersOf(visited);
    for (const int id : ids) {
      m_active.push_back(id);
      announce(id, true);
    }
    return int(ids.size());
  }
  void unVisitItem(int count) {
    for (; count > 0; --count) {
      announce(m_active.back(), false);
      m_active.pop_back();
    }
  }
  void announce(int id, bool entering) {
    (getOwner()->callback.*m_signal)().send(collection(id), entering);
  }

  const announcing_signal m_signal;
  std::vector<Collection*> m_collections;
  kr::unordered_map<const entity*, std::vector<int>> m_holders;
  std::vector<int> m_active;
};

// In all three, an index outside those entered gives -1 or null. An id is a place in the set.
class traversal_of_category : public traversal_of_membership<presentation_category_assignment> {
 public:
  traversal_of_category() : traversal_of_membership(&traversal_callback::category) {}

  const category_set* getCategorySet() const { return m_set; }
  // A category counts once for each of its layers that an entity is in.
  int getNumCategories() const { return numActive(); }
  int getCategoryID(int i) const { return activeID(i); }
  presentation_category_assignment* getCategory(int i) const { return collection(activeID(i)); }

 private:
  friend class traversal;

  void useCategorySet(const category_set* set);

  const category_set* m_set = nullptr;
};

class traversal_of_layer : public traversal_of_membership<presentation_layer_assignment> {
 public:
  traversal_of_layer() : traversal_of_membership(&traversal_callback::layer) {}

  const layer_set* getLayerSet() const { return m_set; }
  int getNumLayers() const { return numActive(); }
  int getLayerID(int i) const { return activeID(i); }
  presentation_layer_assignment* getLayer(int i) const { return collection(activeID(i)); }

 private:
  friend class traversal;

  void useLayerSet(const layer_set* set);

  const layer_set* m_set = nullptr;
};

class traversal_of_group : public traversal_of_membership<applied_group_assignment> {
 public:
  traversal_of_group() : traversal_of_membership(&traversal_callback::group) {}

  int getNumGroups() const { return numActive(); }
  applied_group_assignment* getGroup(int i) const { return collection(activeID(i)); }

  // The groups that hold an item, wherever the walk is.
  int getNumGroups(const representation_item* item) const { return int(holdersOf(item).size()); }
  applied_group_assignment* getGroup(const representation_item* item, int i) const {
    return i >= 0 && i < getNumGroups(item) ? collection(holdersOf(item)[i]) : nullptr;
  }

 private:
  friend class traversal;

  void useGroup(const applied_group_assignment* group) { addCollection(group), addMembers(group); }
};

class traversal_of_texture : public traversal_of_property {
 public:
  // The textured item of the innermost entity that has one, or null.
  textured_item* getTexturedItem() const { return m_active.empty() ? nullptr : m_active.back(); }

 private:
  friend class traversal;

  void useTextureSet(const textured_set* set);  // adds; the last item of an entity counts
  bool visitItem(const entity* visited);        // whether it has a texture
  void unVisitItem();

  kr::unordered_map<const entity*, textured_item*> m_textures;
  std::vector<textured_item*> m_active;
};

}  // namespace krModelDefn
