#include "support/paging/DrawCacheMap.h"

namespace krSupport {

DetailCacheData& DrawCacheMap::getCache(const krString::IString& key) {
  const auto found = m_entries.find(key);
  if (found != m_entries.end()) return found.value();
  m_emptyEntry = {};  // the last caller may have written into it
  return m_emptyEntry;
}

DetailCacheData& DrawCacheMap::createCache(const krString::IString& key) {
  DetailCacheData& entry = m_entries[key];
  entry.setKey(key);
  return entry;
}

void DrawCacheMap::clear() {
  m_entries.clear();
  m_cursor = m_entries.end();
}

}  // namespace krSupport
