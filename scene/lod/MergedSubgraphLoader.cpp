#include "scene/lod/MergedSubgraphLoader.h"

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "modelbase/nurbs/transform.h"
#include "support/paging/GeometryDataManager.h"

namespace krScene {

using krSupport::GeometryData;
using krSupport::GeometryDataManager;
using krSupport::SurfaceData;
using krSupport::SurfaceDatum;

namespace {

// Has data in memory while it lives.
template <class Data>
class Pin {
 public:
  Pin(krSupport::Guard* guard, kr::Reference<Data> data) : m_guard(guard), m_data(data) {
    data->addGuard(guard);
    GeometryDataManager::instance().requestLoad(data, nullptr, true);
  }
  Pin(const Pin&) = delete;
  ~Pin() {
    m_data->removeGuard(m_guard);
    GeometryDataManager::instance().requestUnload(m_data, nullptr, true);
  }

 private:
  krSupport::Guard* m_guard;
  kr::Reference<Data> m_data;
};

kr::Reference<SurfaceDatum> placedCopy(const SurfaceDatum& original,
                                       const krLinear::AffineMatrix& matrix, bool flip) {
  const kr::Reference<SurfaceDatum> copy = new SurfaceDatum;
  if (original.surface()) {
    copy->setSurface(new krNQ::nqCompactSurface(*original.surface()));
    krModelDefn::transform(*copy->surface(), matrix);
  }
  copy->setIsSurfaceTrimmed(original.isSurfaceTrimmed());
  copy->setAreNormalsFlipped(original.areNormalsFlipped() != flip);
  return copy;
}

}  // namespace

void MergedSubgraphLoader::addGeometryData(kr::Reference<GeometryData> merged,
                                           kr::Reference<OriginalGeometryDataInfo> info) {
  m_originals[merged] = info ? info : new OriginalGeometryDataInfo;
}

auto MergedSubgraphLoader::getOriginalGeometryDataInfo(kr::Reference<GeometryData> merged) const
    -> kr::Reference<OriginalGeometryDataInfo> {
  const auto entry = m_originals.find(merged);
  return entry == m_originals.end() ? nullptr : entry->second;
}

void MergedSubgraphLoader::setSurfaceData(kr::Reference<SurfaceData> merged,
                                          SurfaceDatas ofGroups) {
  m_mergedSurfaceData = merged;
  m_originalSurfaceDatas = std::move(ofGroups);
}

kr::vector<kr::Reference<GeometryData>> MergedSubgraphLoader::getMissingOriginals() const {
  kr::vector<kr::Reference<GeometryData>> all;
  const std::lock_guard lock(m_missingMutex);
  for (const auto& [merged, originals] : m_missing)
    for (const auto& original : originals) all.append(original);
  return all;
}

void MergedSubgraphLoader::setMissingOriginals(GeometryData* merged,
                                               kr::vector<kr::Reference<GeometryData>> originals) {
  const std::lock_guard lock(m_missingMutex);
  m_missing[merged].swap(originals);
}

bool MergedSubgraphLoader::loadGeometry(kr::Reference<GeometryData> merged) {
  const auto info = getOriginalGeometryDataInfo(merged);
  if (!info) return false;
  setMissingOriginals(merged.get(), {});  // what is loaded from here on isn't late
  kr::vector<kr::Reference<GeometryData>> missing;
  for (const auto& original : info->originals) {
    const Pin pin(this, original.geometryData);
    if (original.geometryData->getLoadState() != GeometryData::kLoaded)
      missing.append(original.geometryData);
    const krLinear::AffineMatrixFlt matrix(m_worldMatrices[original.group]);
    for (const auto& mesh : original.geometryData->compactMeshes()) {
      const kr::Reference copy = mesh ? new krGeom::CompactMesh(*mesh) : new krGeom::CompactMesh;
      meshTransform(*copy, matrix);
      if (m_flipFlags[original.group]) meshReverseWinding(*copy, true);
      merged->compactMeshes().append(copy);
    }
  }
  setMissingOriginals(merged.get(), missing);
  return true;
}

bool MergedSubgraphLoader::loadSpline(kr::Reference<SurfaceData> merged) {
  if (!merged || merged != m_mergedSurfaceData) return false;
  for (int group = 0; group < m_originalSurfaceDatas.size(); ++group) {
    const Pin pin(this, m_originalSurfaceDatas[group]);
    for (const auto& datum : *m_originalSurfaceDatas[group])
      merged->append(datum ? placedCopy(*datum, m_worldMatrices[group], m_flipFlags[group])
                           : new SurfaceDatum);
  }
  return !merged->isEmpty();
}

const krString::IString& MergedSubgraphLoader::getGuardType() const {
  static const krString::IString kType = u"MergedSubgraphLoader";
  return kType;
}

}  // namespace krScene
