#pragma once

#include "kr/unordered_map.h"
#include "modeldefn/items/replica.h"

namespace krModelDefn {

class curve;
class geometric_mesh;
class manifold_solid_brep;
class point;
class shell_based_surface_model;
class surface;

// Holds items in the order in which they came, each once, and passes their changes on. Adding,
// finding and removing take constant time: a removed item leaves a hole, so iterators stay good.
class geometric_set : public geometric_representation_item {
 public:
  int getNumItems() const { return updateSet(), m_places.size(); }
  bool isItemPresent(const geometric_representation_item* item) const {
    return updateSet(), m_places.contains(item);
  }

  // The functions named add... announce an item even if it was there. Null is ignored, and so is a
  // set that holds or replicates this one at any depth.
  virtual void addPoint(const kr::Reference<point>& item);
  virtual void addCurve(const kr::Reference<curve>& item);
  virtual void addSurface(const kr::Reference<surface>& item);
  virtual void addSolid(const kr::Reference<manifold_solid_brep>& item);
  virtual void addSheet(const kr::Reference<shell_based_surface_model>& item);
  virtual void addMesh(const kr::Reference<geometric_mesh>& item);
  virtual void addSet(const kr::Reference<geometric_set>& item);
  virtual bool removeItem(const geometric_representation_item* item);  // false unless it was there

  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;

 protected:
  using Item = kr::Reference<geometric_representation_item>;

  virtual void addItem(const Item& item);
  void silentAddItem(const Item& item);
  void clearSet() { m_places.clear(), m_slots.clear(); }
  virtual void updateSet() const {}  // before every read but an iterator's

 private:
  template <class Set, class Element>
  friend class basic_set_iterator;

  kr::unordered_map<const geometric_representation_item*, int> m_places;
  part_list<geometric_representation_item> m_slots;
};

// Takes neither surfaces nor sets.
class geometric_curve_set : public geometric_set {
 private:
  void addSurface(const kr::Reference<surface>&) override {}
  void addSet(const kr::Reference<geometric_set>&) override {}
};

// A set whose items are replicas of its parent's, made anew when they are read after the parent's
// change. Nothing can be added or removed.
class geometric_set_replica : public replica<geometric_set> {
 public:
  geometric_set_replica(const kr::Reference<geometric_set>& parent,
                        const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  geometric_set* getParentSet() const { return getParent(); }
  bool replaceParentSet(const kr::Reference<geometric_set>& parent);  // false for a ring
  void replaceTransformation(const kr::Reference<transformation_operator>& transformation);

  bool removeItem(const geometric_representation_item*) override { return false; }

  using geometric_set::resendMessage;
  void resendMessage(value_modification& cause) const override;

  int dim() const override { return getTransformation()->dim(); }
  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;

 private:
  void addItem(const Item&) override {}
  void updateSet() const override;

  mutable bool m_stale = true;
};

// Keeps its set alive, which may be null, and walks the items as they stand.
template <class Set, class Element>
class basic_set_iterator {
 public:
  explicit basic_set_iterator(Set* set) { reset(set); }

  void reset(Set* set) {
    m_set = set;
    m_index = -1;
    next();
  }
  bool valid() const { return m_set && m_index < m_set->m_slots.size(); }
  void next() {
    do ++m_index;
    while (valid() && !getItem());
  }
  Element* getItem() const { return m_set->m_slots[m_index].get(); }

 private:
  kr::Reference<Set> m_set;
  int m_index = 0;
};

using geometric_set_iterator = basic_set_iterator<geometric_set, geometric_representation_item>;
using geometric_set_iterator_const =
    basic_set_iterator<const geometric_set, const geometric_representation_item>;

// Whether the candidate is nowhere below the set, neither as an item nor as a replica's parent.
bool acyclic_geometric_set(const geometric_set* set, const geometric_set* candidate);

inline bool acyclic_set_replica(const geometric_set_replica* child, const geometric_set* parent) {
  return parent != child && acyclic_geometric_set(parent, child);
}

}  // namespace krModelDefn
