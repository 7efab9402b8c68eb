#pragma once

#include "drawbridge/Types.h"
#include "support/paging/MeshPreparation.h"
#include "support/paging/Signal.h"

namespace krDrawBridge {

class GeometryCache;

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

 private:
  friend GeometryCache;

  ~SharedGeomList() override;

  PatchMap m_patchMap;
  // The cache that finds the list, and the last key it has for it. Null when it has none.
  GeometryCache* m_cache = nullptr;
  const IString* m_cacheKey = nullptr;
};

}  // namespace krDrawBridge
