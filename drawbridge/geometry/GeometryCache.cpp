/*
 * Finds lists by key without keeping them alive: an entry points to its list, and the list back to
 * its cache and its newest key, from which the entries lead on to its older ones. Whatever changes
 * the table has to mend this chain too.
 */
#include "drawbridge/geometry/GeometryCache.h"

#include <utility>

namespace krDrawBridge {

void GeometryCache::add(const IString& key, bool persistent, kr::Reference<SharedGeomList> list) {
  if (!list) return;
  const auto [place, isNew] = m_entries.insert(key);
  Entry& entry = place.value();
  // Must precede the check and the assignment below, as it needs the entry's old list and may
  // clear that list's cache.
  if (!isNew) unlink(place.key(), entry);
  KR_CHECK(!list->m_cache || list->m_cache == this);
  list->m_cache = this;
  // The new key goes to the front: after A and then B the chain is B, A.
  entry = {persistent, list.get(), std::exchange(list->m_cacheKey, &place.key())};
}

kr::Reference<SharedGeomList> GeometryCache::find(const IString& key) const {
  const auto entry = m_entries.find(key);
  return entry == m_entries.end() ? nullptr : entry->second.list;
}

void GeometryCache::remove(const IString& key) {
  if (const auto place = m_entries.find(key); place != m_entries.end()) {
    unlink(place.key(), place.value());
    m_entries.erase(place);
  } else if (m_diskCache && m_diskCache->isConsistent()) {
    m_diskCache->getCache(key).setValid(false);
  }
}

void GeometryCache::clear() {
  for (const auto& [key, entry] : m_entries) {
    entry.list->m_cache = nullptr;
    entry.list->m_cacheKey = nullptr;
  }
  m_entries.clear();
  if (m_diskCache) m_diskCache->clear();
}

void GeometryCache::forget(SharedGeomList& list) {
  while (const IString* key = list.m_cacheKey) {
    // Read before the entry is erased, which holds it.
    list.m_cacheKey = m_entries.find(*key).value().nextKey;
    m_entries.eraseMatching(*key);
  }
}

// Takes the key out of its list's chain.
void GeometryCache::unlink(const IString& key, const Entry& entry) {
  const IString** link = &entry.list->m_cacheKey;
  while (*link != &key) link = &m_entries.find(**link).value().nextKey;
  *link = entry.nextKey;
  if (!entry.list->m_cacheKey) entry.list->m_cache = nullptr;
}

}  // namespace krDrawBridge
