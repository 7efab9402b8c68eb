#pragma once

#include <cstddef>
#include <type_traits>
#include <utility>

#include "kr/core.h"

namespace kr {

// An element of a map; V is void in a set.
template <class K, class V>
struct Entry {
  const K first;
  V second;

  explicit Entry(const K& key) : first(key), second() {}
  Entry(const K& key, V value) : first(key), second(std::move(value)) {}
  friend bool operator==(const Entry& a, const Entry& b) {
    return a.first == b.first && a.second == b.second;
  }
};

template <class K>
struct Entry<K, void> {
  const K first;

  explicit Entry(const K& key) : first(key) {}
};

// What the iterators of all sets and maps can do but for stepping. Sets give their keys, maps
// their entries.
template <class Node, class K, class V, bool isConst>
class EntryIterator {
  using ConstantIf = std::conditional_t<isConst || std::is_void_v<V>, const int, int>;

 public:
  using value_type = std::conditional_t<std::is_void_v<V>, K, Entry<K, V>>;
  using difference_type = std::ptrdiff_t;
  using reference = std::conditional_t<std::is_const_v<ConstantIf>, const value_type&, value_type&>;
  using pointer = std::remove_reference_t<reference>*;

  EntryIterator() = default;
  explicit EntryIterator(Node* node) : m_node(node) {}

  reference operator*() const {
    KR_CHECK(m_node && m_node->isElement());
    if constexpr (std::is_void_v<V>)
      return m_node->entry.first;
    else
      return m_node->entry;
  }
  pointer operator->() const { return &**this; }
  const K& key() const {
    KR_CHECK(m_node && m_node->isElement());
    return m_node->entry.first;
  }
  auto& value() const requires(!std::is_void_v<V>) { return (**this).second; }

 protected:
  Node* m_node = nullptr;
};

}  // namespace kr
