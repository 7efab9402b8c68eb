#pragma once

#include <unordered_map>

#include "drawbridge/geometry/DrawGeometryConversionData.h"
#include "drawbridge/geometry/GeometryCache.h"
#include "scene/geometry/MeshGeometry.h"
#include "support/paging/GeometryDataRequester.h"

namespace krDrawBridge {

// Turns the scene's meshes into buffers of the graphics layer. It loads paged data on the caller's
// thread and lets it go again; the meshes themselves are never changed. A triangle or line with an
// index outside its mesh is reported once and not drawn.
class KrToQVRGeometryConverter : public krSupport::GeometryDataRequester, public kr::Thing {
 public:
  explicit KrToQVRGeometryConverter(AVirtualDevice& device) : m_device(device) {}

  void setGeometryCache(kr::Reference<GeometryCache> cache) { m_cache = cache; }

  // The geometry comes from the cache, unless `reconvert`. Null, and the patch map left alone, when
  // the data cannot be loaded.
  kr::Reference<SharedGeomList> getGeometry(DrawGeometryConversionData& conversion,
                                            krScene::MeshGeometry::PatchMap& patchMap,
                                            bool reconvert);

  // A new mesh with the segments of all line strips; an empty one when the data cannot be loaded.
  SimpleMesh* getLineGeometry(krScene::MeshGeometry& geometry);

  // At the end of a walk: marks all who share a mesh that it has converted more than once.
  void tellSharers();

  SimpleMesh* getQuad();  // from -1 to 1 in the plane z = 0; always the same object

 private:
  class Patches;

  std::optional<krSupport::CompactMeshes> loadMeshes(kr::Reference<krSupport::GeometryData> data);
  kr::Reference<SharedGeomList> convertGeometry(const DrawGeometryConversionData& conversion);
  void addOcclusion(Patches& patches, const DrawGeometryConversionData& conversion);
  void normalizeTextureTransforms(krScene::LodGroup& group);

  AVirtualDevice& m_device;
  AutoPtr<SimpleMesh> m_quad;
  kr::Reference<GeometryCache> m_cache;
  // By the serials of shared data that this walk has asked for: null until it asks again.
  std::unordered_map<std::uint64_t, kr::Reference<krSupport::GeometryData>> m_requests;
};

}  // namespace krDrawBridge
