#pragma once

#include "drawbridge/Types.h"
#include "support/paging/MeshPreparation.h"
#include "support/paging/Signal.h"

namespace krDrawBridge {

// The converted meshes of one geometry, shared by the render nodes that draw them. Its deletion
// signal is sent while it is still whole.
class SharedGeomList : public GeomList,
                       public krSupport::DeletionSignaller<SharedGeomList>,
                       public kr::Thing {
 public:
  using PatchMap = kr::vector<krSupport::PrimitiveMap>;

  SharedGeomList() = default;
  SharedGeomList(const SharedGeomList&) = delete;  // a copy would share the signal
  SharedGeomList& operator=(const SharedGeomList&) = delete;

  // For each geometry, which patches were merged into it; empty when none were merged.
  const PatchMap& getPatchMap() const { return m_patchMap; }
  void setPatchMap(PatchMap map) { m_patchMap = std::move(map); }

  // All keys that the cache ever had the list under.
  const kr::vector<IString>& getCacheKeys() const { return m_cacheKeys; }
  void addCacheKey(const IString& key) {
    m_cacheKeys.reserve(2);  // most have one, and growing begins with eight
    m_cacheKeys.append(key);
  }

 private:
  ~SharedGeomList() override { sendDeletionSignal(); }

  PatchMap m_patchMap;
  kr::vector<IString> m_cacheKeys;
};

}  // namespace krDrawBridge
