/*
 * Keeps the members of a group and, in each member, a counted note of this group as a parent, so
 * that changes can travel both ways through the tree. A new member must pass `mayHold`, is noted
 * by `link` and put in the list, and is then announced upwards. Changes of a member's value go up
 * only, while those of the group's transform also go down to the members. The switch adds a list
 * of choices that runs parallel to the members and must keep their length and order.
 */
#include "modeldefn/hierarchy/hierarchical_group.h"

#include <algorithm>
#include <vector>

#include "kr/unordered_map.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/fetch_next.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

// The last member first, which is then as a rule the last among its item's parents too.
hierarchical_group::~hierarchical_group() {
  // Unlinking comes first, because erasing may drop the last reference to the item and with it the
  // parent list that `unlink` edits.
  while (!m_items.isEmpty()) {
    unlink(*m_items.back());
    m_items.eraseBack();
  }
}

int hierarchical_group::dim() const {
  // The first member speaks for the whole group. An empty group takes the dimension of its
  // transform, or 3 without one.
  if (!m_items.isEmpty()) return m_items[0]->dim();
  return m_transform ? m_transform->dim() : 3;
}

// Searches the shorter list, so that neither wide groups nor much used items are slow.
int hierarchical_group::numInstances(const hierarchical_item* item) const {
  if (!item) return 0;
  // A member that is here twice has two entries in this list but one membership with count 2. Both
  // ways give the same number as long as the two lists agree, which they don't between `link` and
  // the change of the list.
  if (getNumItems() < item->getNumParents())
    return int(std::ranges::count(m_items, item, &kr::Reference<hierarchical_item>::get));
  const int place = item->findParent(this);
  return place < 0 ? 0 : item->m_parents[place].count;
}

int hierarchical_group::findItem(const hierarchical_item* item) const {
  for (int i = 0; i < getNumItems(); ++i)
    if (getItem(i) == item) return i;
  return -1;
}

// Looks for the item among the groups above, of which there are few or none while a tree is built.
bool hierarchical_group::mayHold(const hierarchical_item* item) const {
  // A group that came to lie below itself would send walks through the tree round in circles, so
  // this refuses the group itself and whatever holds it, at any height.
  if (!item || item == this) return false;
  const auto* const group =
      getNumParents() ? dynamic_cast<const hierarchical_group*>(item) : nullptr;
  // Only a group with members can be above this one, and only if this one has parents; in other
  // cases no search is needed.
  if (!group || group->m_items.isEmpty()) return true;
  kr::unordered_set<const hierarchical_group*> seen;
  std::vector<const hierarchical_group*> open{this};
  while (!open.empty()) {
    const hierarchical_group* const next = open.back();
    open.pop_back();
    if (next == group) return false;
    // A group that is reached by several paths is searched once, thanks to `seen`.
    for (const Membership& above : next->m_parents)
      if (seen.insert(above.group).second) open.push_back(above.group);
  }
  return true;
}

// Records this group as a parent. It must be called before the item enters the list.
void hierarchical_group::link(hierarchical_item& item) {
  // If the item were in the list already, `numInstances` could count it there and give 1 while no
  // membership exists; `findParent` would then find nothing to increment.
  if (numInstances(&item) == 0)
    item.m_parents.append({this, 1});
  else
    ++item.m_parents[item.findParent(this)].count;
}

void hierarchical_group::unlink(hierarchical_item& item) {
  // The item must be linked to this group, since the place is used without a test. The membership
  // goes with the last instance: a count of 2 falls to 1 and stays, a count of 1 is erased.
  Membership* const membership = item.m_parents.begin() + item.findParent(this);
  if (--membership->count == 0) item.m_parents.erase(membership);
}

void hierarchical_group::announce(const hierarchical_item* item, bool added) const {
  membership_modification change(this, item, added);
  sendMessageUp(change);
}

void hierarchical_group::appendItem(const kr::Reference<hierarchical_item>& item) {
  if (!mayHold(item.get())) return;
  link(*item);
  m_items.append(item);
  announce(item.get(), true);
}

void hierarchical_group::removeItem(int i) {
  // This reference keeps the item alive until the listeners have been told, even if the group was
  // its last holder.
  const kr::Reference<hierarchical_item> removed = m_items[i];
  unlink(*removed);
  m_items.erase(m_items.begin() + i);
  announce(removed.get(), false);
}

void hierarchical_group::replaceItem(int i, kr::Reference<hierarchical_item> item) {
  if (!mayHold(item.get())) return;
  // Linking before unlinking lets an item replace itself: its count goes from 1 to 2 and back, and
  // its membership is never erased. The parameter is a copy, so a slot of this list may be passed,
  // although the exchange overwrites it.
  link(*item);
  const kr::Reference<hierarchical_item> removed = std::exchange(m_items[i], item);
  unlink(*removed);
  announce(removed.get(), false);
  announce(item.get(), true);
}

void hierarchical_group::setLocalTransform(const kr::Reference<hierarchical_transform>& transform) {
  m_transform.set(*this, transform, &hierarchical_group::handleTransformMod);
  // The new transform is in place before the message goes out, so listeners that evaluate the
  // group get the new matrix.
  entity_attribute_assignment change(this, transform.get());
  sendMessage(change);
}

void hierarchical_group::evalLocalTransform(transformation_matrix& matrix) const {
  if (m_transform) return m_transform->eval(matrix);
  // Without a transform the result is an identity placement in the group's dimension, so callers
  // needn't treat that case apart.
  matrix.reset();
  matrix.setDim(dim());
  matrix.setIsPlacement();
  matrix.setIdentity();
}

bool hierarchical_group::isTransformed() const {
  transformation_matrix matrix;
  evalLocalTransform(matrix);
  return !matrix.isIdentity();
}

void hierarchical_group::handleChildValue(value_modification& cause) {
  // Goes up only: the other members don't depend on this one's value.
  value_modification change(this, cause, value_changed);
  sendMessageUp(change);
}

void hierarchical_group::handleTransformMod(value_modification& cause) {
  transform_modification change(this, cause, false);
  sendMessage(change);
}

void hierarchical_group::sendMessage(value_modification& change) const {
  sendMessageUp(change);
  passDown(change);
}

// Sends the change once to each member, the last first. A listener may remove members meanwhile.
void hierarchical_group::passDown(value_modification& change) const {
  std::vector<const hierarchical_item*> repeated;
  for (int i = getNumItems() - 1; i >= 0; --i) {
    // A listener may have shortened the list. If three of five members vanish during the call for
    // index 4, indices 3 and 2 are skipped and the walk goes on at 1.
    if (i >= getNumItems()) continue;
    const kr::Reference<hierarchical_item> member = m_items[i];
    if (std::ranges::find(repeated, member.get()) != repeated.end()) continue;
    // Only items with several instances are noted, which keeps the search above short. This must
    // come before the call, as a listener may change the count.
    if (numInstances(member.get()) > 1) repeated.push_back(member.get());
    member->handleParentValue(change);
  }
}

bool hierarchical_group::dump(dump_file& file, int level, const char* name) const {
  if (!hierarchical_item::dump(file, level, name)) return false;
  file.dumpPart(m_transform.get(), level + 1, "hierarchical_group transform");
  file.printf("%s  group ptr = 0x%p\n", file.spaces(level + 1), this);
  file.printf("%s  num items = %d\n", file.spaces(level + 1), getNumItems());
  for (const auto& item : m_items) file.dumpPart(item.get(), level + 1);
  return true;
}

void hierarchical_group::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_transform.get());
}

void hierarchical_group::traverse_container(traversal_base& traversal) {
  for (int i = 0; i < getNumItems(); ++i) {
    fetch_next(m_items, i);
    traversal.traverse(getItem(i));
  }
}

bool hierarchical_group::traverse_xform(traversal_base& traversal, bool entering) {
  // As in the mesh leaf, a transform must not be set or removed between entering and leaving, or
  // the stack would lose its balance.
  if (!m_transform) return false;
  if (entering)
    traversal.xform.pushTransform(this, m_transform->evalMatrix());
  else
    traversal.xform.popTransform(this);
  return true;
}

// The choices change first, so that listeners find one for each member.
void hierarchical_switch::appendItem(const kr::Reference<hierarchical_item>& item) {
  m_choices.append(Choice());
  hierarchical_group::appendItem(item);
  // The base class refuses null and cycles without a word. With three members, a refused fourth
  // leaves four choices, and the extra one is dropped here.
  if (m_choices.size() > getNumItems()) m_choices.eraseBack();
}

void hierarchical_switch::removeItem(int i) {
  // The choice goes before the member, because the base class announces the removal and listeners
  // must find the later choices already moved down.
  m_choices.erase(m_choices.begin() + i);
  hierarchical_group::removeItem(i);
}

void hierarchical_switch::setEnabled(int i, bool enabled) {
  m_choices[i].enabled = enabled;
  // A setting by hand ends the choice that `useChoiceForValue` made, so its index is forgotten.
  m_choice = -1;
  sendChange(switch_changed);
}

void hierarchical_switch::setAllEnabled(bool enabled) {
  for (Choice& choice : m_choices) choice.enabled = enabled;
  m_choice = -1;
  sendChange(switch_changed);
}

void hierarchical_switch::setValue(int i, double value) {
  m_choices[i].value = value;
  m_choice = -1;
  sendChange(value_changed);
}

// Enables only the member with the smallest value above the given one; among equal values the
// first wins. With values 10, 50 and 100, a given 50 chooses the third, as the test is strict, and
// 100 chooses none and disables all.
void hierarchical_switch::useChoiceForValue(double value) {
  int chosen = -1;
  for (int i = 0; i < m_choices.size(); ++i)
    if (getValue(i) > value && (chosen < 0 || getValue(i) < getValue(chosen))) chosen = i;
  bool changed = std::exchange(m_choice, chosen) != chosen;
  // `|=` always evaluates its right side, so each flag is set even after a change has been found.
  // A call that alters nothing sends no message.
  for (int i = 0; i < m_choices.size(); ++i)
    changed |= std::exchange(m_choices[i].enabled, i == chosen) != (i == chosen);
  if (changed) sendChange(switch_changed);
}

bool hierarchical_switch::dump(dump_file& file, int level, const char* name) const {
  if (!hierarchical_group::dump(file, level, name)) return false;
  file.printf("%s  Enabled/value pairs:\n", file.spaces(level + 1));
  for (const Choice& choice : m_choices)
    file.printf("%s  enabled = %s value = %f\n", file.spaces(level + 2),
                file.dump_bool(choice.enabled), choice.value);
  return true;
}

}  // namespace krModelDefn
