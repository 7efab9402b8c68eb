#include "drawbridge/geometry/GeometryCache.h"

namespace krDrawBridge {

void GeometryCache::add(const IString& key, bool persistent, kr::Reference<SharedGeomList> list) {
  if (!list) return;
  m_entries[key] = {persistent, list.get()};
  list->addCacheKey(key);
  monitorDeletion(*list);
}

kr::Reference<SharedGeomList> GeometryCache::find(const IString& key) const {
  const auto entry = m_entries.find(key);
  return entry == m_entries.end() ? nullptr : entry->second.list;
}

void GeometryCache::remove(const IString& key) {
  if (m_entries.eraseMatching(key) == 0 && m_diskCache && m_diskCache->isConsistent())
    m_diskCache->getCache(key).setValid(false);
}

void GeometryCache::clear() {
  clearMonitoredDeletions();
  m_entries.clear();
  if (m_diskCache) m_diskCache->clear();
}

// Other lists may have taken over some of its keys.
void GeometryCache::onDeleted(SharedGeomList* list) {
  for (const IString& key : list->getCacheKeys())
    if (const auto entry = m_entries.find(key);
        entry != m_entries.end() && entry->second.list == list)
      m_entries.eraseMatching(key);
}

}  // namespace krDrawBridge
