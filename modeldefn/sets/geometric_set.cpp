/*
 * Stores mixed geometric items in slots, with a map from item to slot that rules out duplicates
 * and makes removal cheap. A replica fills the same storage with transformed copies of its
 * parent's items, but only when it is read while stale. Changes to the parent or the
 * transformation therefore just mark it, and updateSet() does the work. Additions and new parents
 * are checked by a graph search, so that no set ends up below itself.
 */
#include "modeldefn/sets/geometric_set.h"

#include <vector>

#include "modelbase/entity/dump_file.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/items/derived_points.h"
#include "modeldefn/sets/geometric_mesh.h"
#include "modeldefn/sets/solid_model.h"
#include "modeldefn/surfaces/surface_replica.h"

namespace krModelDefn {

namespace {

template <class Replica, class Kind>
geometric_representation_item* replicaAs(geometric_representation_item* item,
                                         transformation_operator* transformation) {
  // A null result means that the item is of another kind, and lets the caller try the next.
  auto* const parent = dynamic_cast<Kind*>(item);
  return parent ? new Replica(parent, transformation) : nullptr;
}

// The first kind that fits decides. An item of no listed kind gives null, which silentAddItem()
// skips, so a replica can hold fewer items than its parent.
geometric_representation_item* newReplica(geometric_representation_item* item,
                                          transformation_operator* transformation) {
  for (const auto make :
       {replicaAs<point_replica, point>, replicaAs<curve_replica, curve>,
        replicaAs<surface_replica, surface>, replicaAs<geometric_set_replica, geometric_set>,
        replicaAs<geometric_mesh_replica, geometric_mesh>, replicaAs<solid_replica, solid_model>,
        replicaAs<shell_based_surface_model_replica, shell_based_surface_model>})
    if (auto* const made = make(item, transformation)) return made;
  return nullptr;
}

}  // namespace

void geometric_set::addPoint(const kr::Reference<point>& item) { addItem(item); }
void geometric_set::addCurve(const kr::Reference<curve>& item) { addItem(item); }
void geometric_set::addSurface(const kr::Reference<surface>& item) { addItem(item); }
void geometric_set::addSolid(const kr::Reference<manifold_solid_brep>& item) { addItem(item); }
void geometric_set::addSheet(const kr::Reference<shell_based_surface_model>& item) {
  addItem(item);
}
void geometric_set::addMesh(const kr::Reference<geometric_mesh>& item) { addItem(item); }
void geometric_set::addSet(const kr::Reference<geometric_set>& item) {
  // The search reports only what lies below its start, so the set itself needs its own test. A
  // null item passes both tests and is dropped by addItem().
  if (item != this && acyclic_geometric_set(item.get(), this)) addItem(item);
}

void geometric_set::addItem(const Item& item) {
  if (!item) return;
  silentAddItem(item);
  sendMembership(item.get(), true);
}

void geometric_set::silentAddItem(const Item& item) {
  // The insertion tests for a duplicate and records the slot in one step; the size before
  // appending is the new slot's index. After three additions and one removal the next item goes to
  // slot 3, since holes aren't filled again.
  if (item && m_places.insert(item.get(), m_slots.size()).second) m_slots.append(*this, item);
}

bool geometric_set::removeItem(const geometric_representation_item* item) {
  const auto place = m_places.find(item);
  if (place == m_places.end()) return false;
  // Holds the item until the message is sent, as the slot may have had the last reference.
  const Item removed = m_slots[place.value()].reference();
  // The slot is emptied rather than erased, because erasing would make the indices in m_places and
  // in running iterators wrong.
  m_slots[place.value()].hold(nullptr);
  m_places.erase(place);
  sendMembership(item, false);
  return true;
}

bool geometric_set::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  // Counting brings a replica up to date before its slots are listed.
  file.printf("%s  elements (%d elements) =\n", file.spaces(level + 1), getNumItems());
  for (const auto& slot : m_slots) file.dumpPart(slot.get(), level + 2);
  return true;
}

// Members are visited by index, since a visit may bring the set up to date.
void geometric_set::traverse_container(traversal_base& traversal) {
  updateSet();
  for (int i = 0; i < m_slots.size(); ++i) {
    // The reference keeps the item alive during its visit, even if the slots are refilled
    // meanwhile.
    const Item item = m_slots[i].reference();
    traversal.traverse(item.get());
  }
}

bool geometric_set_replica::replaceParentSet(const kr::Reference<geometric_set>& parent) {
  // A refused parent leaves the replica as it was, without marking it stale.
  if (!acyclic_set_replica(this, parent.get())) return false;
  m_stale = true;
  return replaceParent(parent);
}

void geometric_set_replica::replaceTransformation(
    const kr::Reference<transformation_operator>& transformation) {
  // The items made so far hold the old operator, so exchanging it calls for new ones.
  m_stale = true;
  replica::replaceTransformation(transformation);
}

// The items hear of the transformation's changes themselves.
void geometric_set_replica::resendMessage(value_modification& cause) const {
  if (cause.getEntity() == getParent()) m_stale = true;
  geometric_set::resendMessage(cause);
}

void geometric_set_replica::updateSet() const {
  // The flag is lowered before the work, so a read of this set during the refill doesn't start
  // another.
  if (!std::exchange(m_stale, false)) return;
  auto& self = const_cast<geometric_set_replica&>(*this);
  self.clearSet();
  if (getParent()->getNumItems() == 0) return;  // asking brings a parent replica up to date
  // Items are added silently, since a mere read shouldn't announce members. addItem() would do
  // nothing here anyway, as replicas override it.
  for (geometric_set_iterator at(getParent()); at.valid(); at.next())
    self.silentAddItem(newReplica(at.getItem(), getTransformation()));
}

bool geometric_set_replica::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_set::dump(file, level, name)) return false;
  file.dumpPart(getParent(), level + 1, "parent set");
  file.dumpPart(getTransformation(), level + 1, "transformation");
  return true;
}

void geometric_set_replica::traverse_container(traversal_base& traversal) {
  // When replicas count as instances, the parent is visited itself and no item replicas are made
  // for the walk.
  if (traversal.container.areReplicasInstances())
    traversal.traverse(getParent());
  else
    geometric_set::traverse_container(traversal);
}

// A depth-first search that looks into each set once.
bool acyclic_geometric_set(const geometric_set* set, const geometric_set* candidate) {
  // Sets are marked when they are pushed, so one that is reached by two ways is opened once. The
  // start is not marked, which is why callers compare it with the candidate themselves.
  kr::unordered_set<const geometric_set*> seen;
  std::vector<const geometric_set*> open{set};
  const auto reach = [&](const geometric_set* below) {
    if (below && seen.insert(below).second) open.push_back(below);
  };
  while (!open.empty()) {
    const geometric_set* const next = open.back();
    open.pop_back();
    // The iterator below doesn't refresh a stale replica, so its items may be missing or old.
    // Following the parent finds the sets beneath it regardless.
    if (const auto* copy = dynamic_cast<const geometric_set_replica*>(next))
      reach(copy->getParentSet());
    for (geometric_set_iterator_const at(next); at.valid(); at.next())
      reach(dynamic_cast<const geometric_set*>(at.getItem()));
  }
  return !seen.contains(candidate);
}

}  // namespace krModelDefn
