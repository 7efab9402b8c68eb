#pragma once

#include <algorithm>

#include "kr/functional.h"
#include "krGeom/Array.h"

namespace krGeom {

// Keys and values in one flat array, for maps that are filled at once and then only read:
//
//   ArrayMap<int, TopoMeshVertex> map({});
//   map.reserve(n);
//   map.append(key, value);  // at most n times
//   map.sort();
//
// The invalid value marks erased entries and stands for those that are missing.
template <class K, class V>
class ArrayMap {
 public:
  struct Entry {
    K key;
    V value;
  };

  explicit ArrayMap(const V& invalid) : m_invalid(invalid) {}

  void reserve(int n) {  // entries past n are lost
    m_entries.resize(n);
    m_size = std::min(m_size, m_entries.size());
  }
  void clear() {
    m_entries.clear();
    m_size = 0;
    m_sorted = true;
  }
  void append(const K& key, const V& value) {
    m_entries[m_size++] = {key, value};
    m_sorted = false;
  }
  void sort() {
    const auto less = [](const Entry& a, const Entry& b) { return a.key < b.key; };
    if (!m_sorted && !std::is_sorted(begin(), end(), less)) std::sort(begin(), end(), less);
    m_sorted = true;
  }

  // The rest is for sorted maps. The end when the key is missing or erased.
  Entry* find(const K& key) {
    // Keys that count from 0 stand at their own place.
    const unsigned place = kr::hash<K>()(key);
    if (place < unsigned(m_size) && m_entries[place].key == key) {
      return m_entries[place].value != m_invalid ? &m_entries[place] : end();
    }
    Entry* entry =
        std::partition_point(begin(), end(), [&](const Entry& e) { return e.key < key; });
    return entry != end() && entry->key == key && entry->value != m_invalid ? entry : end();
  }
  const Entry* find(const K& key) const { return const_cast<ArrayMap*>(this)->find(key); }
  V get(const K& key) const {  // the invalid value when it is missing
    const Entry* entry = find(key);
    return entry == end() ? m_invalid : entry->value;
  }
  void erase(const K& key) {  // the entry stays in the list until purge()
    if (Entry* entry = find(key); entry != end()) entry->value = m_invalid;
  }
  void purge() {
    m_size = int(std::remove_if(begin(), end(),
                                [&](const Entry& entry) { return entry.value == m_invalid; }) -
                 begin());
  }

  int size() const { return m_size; }
  int capacity() const { return m_entries.size(); }
  Entry* begin() { return m_entries.begin(); }
  Entry* end() { return m_entries.begin() + m_size; }
  const Entry* begin() const { return m_entries.begin(); }
  const Entry* end() const { return m_entries.begin() + m_size; }

  void swap(ArrayMap& other) noexcept {
    m_entries.swap(other.m_entries);
    std::swap(m_size, other.m_size);
    std::swap(m_invalid, other.m_invalid);
    std::swap(m_sorted, other.m_sorted);
  }

 private:
  Array<Entry> m_entries;
  int m_size = 0;
  V m_invalid;
  bool m_sorted = true;
};

}  // namespace krGeom
