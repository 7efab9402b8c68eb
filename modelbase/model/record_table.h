#pragma once

#include <utility>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"

namespace krModelDefn {

// Counted records, found by key or by position. They stand in the order in which they came, so that
// files and dumps are the same in every run; the last one takes the place of one that is erased.
template <class Key, class Record>
class record_table {
 public:
  struct Entry {
    Key key;
    kr::Reference<Record> record;
  };

  int size() const { return m_entries.size(); }
  const Entry& operator[](int i) const { return m_entries[i]; }
  const Entry* begin() const { return m_entries.begin(); }
  const Entry* end() const { return m_entries.end(); }

  Record* find(const Key& key) const {
    const auto place = m_positions.find(key);
    return place == m_positions.end() ? nullptr : m_entries[place.value()].record.get();
  }

  // Takes the place of a record with the same key.
  void put(const Key& key, kr::Reference<Record> record) {
    const auto place = m_positions.find(key);
    if (place != m_positions.end()) return m_entries[place.value()].record.swap(record);
    m_positions[key] = size();
    m_entries.append({key, std::move(record)});
  }

  void erase(const Key& key) {
    const auto place = m_positions.find(key);
    if (place == m_positions.end()) return;
    const int position = place.value();
    m_positions.erase(place);
    const Entry gone = std::move(m_entries[position]);  // dies when the table is in order again
    if (position != size() - 1) {
      m_entries[position] = std::move(m_entries.back());
      m_positions[m_entries[position].key] = position;
    }
    m_entries.eraseBack();
  }

  void clear() {
    const kr::vector<Entry> gone = std::move(m_entries);
    m_positions.clear();
  }

 private:
  kr::vector<Entry> m_entries;
  kr::unordered_map<Key, int> m_positions;
};

}  // namespace krModelDefn
