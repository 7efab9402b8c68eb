#include "drawbridge/geometry/GeometryCache.h"

namespace krDrawBridge {

void GeometryCache::add(const IString& key, bool persistent, kr::Reference<SharedGeomList> list) {
  if (!list) return;
  m_entries[key] = {persistent, list.get()};
  m_keys.emplace(list.get(), key);
  monitorDeletion(*list);
}

kr::Reference<SharedGeomList> GeometryCache::find(const IString& key) const {
  const auto entry = m_entries.find(key);
  return entry == m_entries.end() ? nullptr : entry->second.list;
}

void GeometryCache::remove(const IString& key) {
  if (m_entries.contains(key))
    m_entries.eraseMatching(key);
  else if (m_diskCache && m_diskCache->isConsistent())
    m_diskCache->getCache(key).setValid(false);
}

void GeometryCache::clear() {
  clearMonitoredDeletions();
  m_entries.clear();
  m_keys.clear();
  if (m_diskCache) m_diskCache->clear();
}

void GeometryCache::onDeleted(SharedGeomList* list) {
  const auto [first, last] = m_keys.equal_range(list);
  for (auto key = first; key != last; ++key) {
    const auto entry = m_entries.find(key->second);
    if (entry != m_entries.end() && entry->second.list == list) m_entries.erase(entry);
  }
  m_keys.erase(first, last);
}

}  // namespace krDrawBridge
