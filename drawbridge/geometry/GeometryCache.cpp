#include "drawbridge/geometry/GeometryCache.h"

#include <algorithm>

namespace krDrawBridge {

void GeometryCache::add(const IString& key, bool persistent, kr::Reference<SharedGeomList> list) {
  if (!list) return;
  const Entries::iterator entry = m_entries.insert(key).first;
  releaseKey(entry);
  entry->second = {persistent, list.get()};
  m_keys.emplace(list.get(), &entry->first);
  monitorDeletion(*list);
}

kr::Reference<SharedGeomList> GeometryCache::find(const IString& key) const {
  const auto entry = m_entries.find(key);
  return entry == m_entries.end() ? nullptr : entry->second.list;
}

void GeometryCache::remove(const IString& key) {
  if (const Entries::iterator entry = m_entries.find(key); entry != m_entries.end()) {
    releaseKey(entry);
    m_entries.erase(entry);
  } else if (m_diskCache && m_diskCache->isConsistent()) {
    m_diskCache->getCache(key).setValid(false);
  }
}

// The list goes on without this key.
void GeometryCache::releaseKey(Entries::iterator entry) {
  const auto [first, last] = m_keys.equal_range(entry->second.list);
  const auto key =
      std::find_if(first, last, [&](const auto& own) { return own.second == &entry->first; });
  if (key != last) m_keys.erase(key);
}

void GeometryCache::clear() {
  clearMonitoredDeletions();
  m_entries.clear();
  m_keys.clear();
  if (m_diskCache) m_diskCache->clear();
}

void GeometryCache::onDeleted(SharedGeomList* list) {
  const auto [first, last] = m_keys.equal_range(list);
  for (auto key = first; key != last; ++key) m_entries.eraseMatching(*key->second);
  m_keys.erase(first, last);
}

}  // namespace krDrawBridge
