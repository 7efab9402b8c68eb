#pragma once

#include <vector>

#include "modelbase/entity/part.h"

namespace krModelDefn {

template <class T>
using reference_list = kr::vector<kr::Reference<T>>;

// Like part_list, for owners that hand their members out as a list of references. None may be null.
template <class T, forwarding kForwarding = forwarding::values>
class member_list {
 public:
  member_list() = default;
  member_list(const member_list&) = delete;
  member_list& operator=(const member_list&) = delete;
  ~member_list() { clear(); }

  const reference_list<T>& items() const { return m_items; }

  void append(const entity& owner, const kr::Reference<T>& item) {
    m_connections.emplace_back().forward(*item, owner, kForwarding);
    m_items.append(item);
  }
  void assign(const entity& owner, reference_list<T> items) {
    clear();
    m_connections.resize(items.size());
    m_items = std::move(items);
    for (int i = 0; i < m_items.size(); ++i)
      m_connections[i].forward(*m_items[i], owner, kForwarding);
  }
  // Announces the new member as an attribute assignment.
  void replace(const entity& owner, int i, kr::Reference<T> item) {
    m_connections[i].end(*m_items[i]);
    m_connections[i].forward(*item, owner, kForwarding);
    m_items[i] = item;
    owner.sendEntityAttributeAssignment(item.get());
  }
  void erase(int i) {
    m_connections[i].end(*m_items[i]);
    m_connections.erase(m_connections.begin() + i);
    m_items.erase(m_items.begin() + i);
  }

 private:
  void clear() {
    for (int i = 0; i < m_items.size(); ++i) m_connections[i].end(*m_items[i]);
    m_connections.clear();
    m_items.clear();
  }

  reference_list<T> m_items;
  std::vector<part_connections> m_connections;
};

// The orientation of a wrapper, and whether the list that it derives from its element is current.
class DerivedList {
 public:
  explicit DerivedList(bool orientation) : m_orientation(orientation) {}

  bool getOrientation() const { return m_orientation; }
  void setOrientation(bool orientation) { m_orientation = orientation, m_valid = false; }
  bool invalidate() { return std::exchange(m_valid, false); }  // true if it was current

  // Unless it is current: store(derive(orientation)). It counts as current before it is stored,
  // since storing tells listeners, who may read it.
  template <class Derive, class Store>
  void update(Derive derive, Store store) const {
    if (m_valid) return;
    const auto list = derive(m_orientation);
    m_valid = true;
    store(list);
  }

 private:
  bool m_orientation;
  mutable bool m_valid = false;
};

}  // namespace krModelDefn
