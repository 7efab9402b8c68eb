#pragma once

#include <mutex>
#include <vector>

#include "support/paging/GeometryDataLoader.h"

namespace krScene {

// Builds the meshes and surfaces of a LodCollapse from those of the groups it has merged, whenever
// they are paged in. Fill it before it is registered: from then on the paging thread reads it.
// Originals that can't be loaded are left out, so that one of them doesn't take all others along.
class MergedSubgraphLoader : public krSupport::GeometryDataLoader, public krSupport::Guard {
 public:
  using SurfaceDatas = kr::vector<kr::Reference<krSupport::SurfaceData>>;

  // What one merged level is made of, in order.
  struct OriginalGeometryDataInfo : kr::Thing {
    struct Original {
      kr::Reference<krSupport::GeometryData> geometryData;
      krString::CString uniqueId;  // of its mesh node
      int group;
    };
    std::vector<Original> originals;
  };

  // For each group its place in the collapse, and whether its meshes are turned over.
  MergedSubgraphLoader(kr::vector<krLinear::AffineMatrix> worldMatrices, kr::vector<bool> flipFlags)
      : m_worldMatrices(std::move(worldMatrices)), m_flipFlags(std::move(flipFlags)) {}

  void addGeometryData(kr::Reference<krSupport::GeometryData> merged,
                       kr::Reference<OriginalGeometryDataInfo> info);  // null: an empty level
  kr::Reference<OriginalGeometryDataInfo> getOriginalGeometryDataInfo(
      kr::Reference<krSupport::GeometryData> merged) const;
  void setSurfaceData(kr::Reference<krSupport::SurfaceData> merged, SurfaceDatas ofGroups);

  // The originals that the merged levels lack, as these were loaded last.
  kr::vector<kr::Reference<krSupport::GeometryData>> getMissingOriginals() const;

  bool loadGeometry(kr::Reference<krSupport::GeometryData> merged) override;
  bool loadSpline(kr::Reference<krSupport::SurfaceData> merged) override;
  const krString::IString& getGuardType() const override;

 private:
  void setMissingOriginals(krSupport::GeometryData* merged,
                           kr::vector<kr::Reference<krSupport::GeometryData>> originals);

  kr::vector<krLinear::AffineMatrix> m_worldMatrices;
  kr::vector<bool> m_flipFlags;
  kr::unordered_map<kr::Reference<krSupport::GeometryData>, kr::Reference<OriginalGeometryDataInfo>>
      m_originals;
  kr::Reference<krSupport::SurfaceData> m_mergedSurfaceData;
  SurfaceDatas m_originalSurfaceDatas;

  mutable std::mutex m_missingMutex;
  kr::unordered_map<krSupport::GeometryData*, kr::vector<kr::Reference<krSupport::GeometryData>>>
      m_missing;  // for each merged level
};

}  // namespace krScene
