#pragma once

#include "modeldefn/hierarchy/hierarchical_group.h"

namespace krModelDefn {

// Walks the tree below an item, that item first and each group before its members. It keeps the
// items on its way alive. The walk ends at the start item, whatever the flag says.
class hierarchy_iterator {
 public:
  hierarchy_iterator() = default;
  hierarchy_iterator(hierarchical_item* start, bool flag) { reset(start, flag); }

  void reset(hierarchical_item* start, bool flag);
  bool valid() const { return !m_path.isEmpty(); }
  void next();
  void prune() { m_descend = false; }  // next() passes by the members of the item at hand

  hierarchical_item* get_item() const { return m_path.back().item.get(); }
  int get_item_level() const { return m_path.size() - 1; }

  // All null at the start item, whose index is -1.
  hierarchical_group* get_item_parent() const;
  hierarchical_group* get_item_parent(int& index) const;
  hierarchical_item* get_next_sibling() const { return sibling(1); }
  hierarchical_item* get_prev_sibling() const { return sibling(-1); }

 private:
  struct Step {
    kr::Reference<hierarchical_item> item;
    int index;  // in the group before it
  };

  hierarchical_item* sibling(int offset) const;

  kr::vector<Step> m_path;
  bool m_descend = true;
};

}  // namespace krModelDefn
