#pragma once

#include "drawbridge/geometry/SharedGeomList.h"
#include "support/paging/DrawCacheMap.h"

namespace krDrawBridge {

// Finds converted geometry by the key of its conversion, so that a mesh that is shown in many
// places is converted once. It owns no list: an entry ends with the last render node that draws it.
// A list is in one cache at most.
class GeometryCache : public kr::Thing {
 public:
  explicit GeometryCache(AVirtualDevice&) {}

  // Replaces the key's entry; a null list is ignored. `persistent` says whether the key would mean
  // the same in a later session.
  void add(const IString& key, bool persistent, kr::Reference<SharedGeomList> list);
  kr::Reference<SharedGeomList> find(const IString& key) const;
  void remove(const IString& key);  // from the disk cache, if it is not here
  void clear();                     // the disk cache too

  kr::Reference<krSupport::DrawCacheMap> getDiskCache() const { return m_diskCache; }
  void setDiskCache(kr::Reference<krSupport::DrawCacheMap> cache) { m_diskCache = cache; }
  void saveToDisk(IString, bool) {}  // the host writes those files itself

 private:
  friend SharedGeomList;

  // The entries of a list are a chain, as nearly all have one. The keys lie in the table, where
  // they stay in place.
  struct Entry {
    bool persistent = false;
    SharedGeomList* list = nullptr;
    const IString* nextKey = nullptr;
  };

  ~GeometryCache() override { clear(); }
  void forget(SharedGeomList& list);
  void unlink(const IString& key, const Entry& entry);

  kr::unordered_map<IString, Entry> m_entries;
  kr::Reference<krSupport::DrawCacheMap> m_diskCache;
};

}  // namespace krDrawBridge
