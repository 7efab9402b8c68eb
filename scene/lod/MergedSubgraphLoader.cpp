/*
 * Fills merged meshes and surfaces with copies of the originals, each moved by the matrix of its
 * group and turned over where the group's flag says so. A load looks up what belongs to the merged
 * data, and forEachLoaded brings the originals into memory one after the other while the copies
 * are appended in the same order. The group number links an original to its matrix and flag, so
 * both lists need an entry for each group. Only the lists of missing originals are guarded by a
 * mutex; the other members are read without one and must be complete before the first load.
 */
#include "scene/lod/MergedSubgraphLoader.h"

#include <functional>
#include <unordered_map>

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
  // The guard goes on before the load is requested, and the destructor takes it off before it
  // requests the unload, so that this request doesn't meet the pin's own guard.
  Pin(krSupport::Guard* guard, kr::Reference<Data> data) : m_guard(guard), m_data(data) {
    data->addGuard(guard);
    GeometryDataManager::instance().requestLoad(data, nullptr, true);
  }
  // A copy would take the guard off and request the unload a second time.
  Pin(const Pin&) = delete;
  ~Pin() {
    m_data->removeGuard(m_guard);
    GeometryDataManager::instance().requestUnload(m_data, nullptr, true);
  }

 private:
  krSupport::Guard* m_guard;
  kr::Reference<Data> m_data;
};

// Visits the originals in order, each while its data is in memory. Equal parts share theirs, which
// is loaded for the first of them and let go of after the last: it is read only once, and different
// parts needn't fit into memory together.
template <class Originals, class DataOf, class Visit>
void forEachLoaded(krSupport::Guard* guard, const Originals& originals, DataOf dataOf,
                   Visit visit) {
  using Data = std::remove_cvref_t<decltype(*std::invoke(dataOf, *originals.begin()))>;
  // For originals A, B, A the count of A starts at 2: A is loaded at the first visit and stays
  // through that of B, which comes and goes in between, and is let go after the third.
  std::unordered_map<const Data*, int> usesLeft;
  std::unordered_map<const Data*, Pin<Data>> pins;
  for (const auto& original : originals) ++usesLeft[std::invoke(dataOf, original).get()];
  for (const auto& original : originals) {
    const kr::Reference<Data>& data = std::invoke(dataOf, original);
    // Builds the pin in place, and only if the data has none yet, so a repeated original isn't
    // requested again.
    pins.try_emplace(data.get(), guard, data);
    visit(original);
    if (--usesLeft[data.get()] == 0) pins.erase(data.get());
  }
}

kr::Reference<SurfaceDatum> placedCopy(const SurfaceDatum& original,
                                       const krLinear::AffineMatrix& matrix, bool flip) {
  const kr::Reference<SurfaceDatum> copy = new SurfaceDatum;
  if (original.surface()) {
    // A surface of its own, since the transformation below changes it in place and the original
    // must stay as it is.
    copy->setSurface(new krNQ::nqCompactSurface(*original.surface()));
    krModelDefn::transform(*copy->surface(), matrix);
  }
  copy->setIsSurfaceTrimmed(original.isSurfaceTrimmed());
  // Two flips cancel out: normals that were flipped already end up unflipped in a group that is
  // turned over.
  copy->setAreNormalsFlipped(original.areNormalsFlipped() != flip);
  return copy;
}

}  // namespace

void MergedSubgraphLoader::addGeometryData(kr::Reference<GeometryData> merged,
                                           kr::Reference<OriginalGeometryDataInfo> info) {
  // An empty record instead of null lets loadGeometry tell an empty level, which loads
  // successfully without meshes, from data it doesn't know.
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
  // The former list leaves with the parameter, which is destroyed after the lock, so its
  // references aren't dropped while the mutex is held.
  m_missing[merged].swap(originals);
}

bool MergedSubgraphLoader::loadGeometry(kr::Reference<GeometryData> merged) {
  const auto info = getOriginalGeometryDataInfo(merged);
  if (!info) return false;
  setMissingOriginals(merged.get(), {});  // what is loaded from here on isn't late
  kr::vector<kr::Reference<GeometryData>> missing;
  using Original = OriginalGeometryDataInfo::Original;
  forEachLoaded(this, info->originals, &Original::geometryData, [&](const Original& original) {
    if (original.geometryData->getLoadState() != GeometryData::kLoaded)
      missing.append(original.geometryData);
    const krLinear::AffineMatrixFlt matrix(m_worldMatrices[original.group]);
    for (const auto& mesh : original.geometryData->compactMeshes()) {
      // A missing mesh becomes an empty one, so that those after it keep their positions in the
      // merged list.
      const kr::Reference copy = mesh ? new krGeom::CompactMesh(*mesh) : new krGeom::CompactMesh;
      meshTransform(*copy, matrix);
      if (m_flipFlags[original.group]) meshReverseWinding(*copy, true);
      merged->compactMeshes().append(copy);
    }
  });
  // Stored in one go at the end, because the mutex isn't held during the loads; until then a
  // reader sees an empty list for this level.
  setMissingOriginals(merged.get(), missing);
  return true;
}

bool MergedSubgraphLoader::loadSpline(kr::Reference<SurfaceData> merged) {
  // The null check comes first because m_mergedSurfaceData is null until it is set, and null would
  // then match.
  if (!merged || merged != m_mergedSurfaceData) return false;
  // Counts the visits, so it relies on forEachLoaded keeping the order and visiting repeated
  // surface data again.
  int group = 0;
  forEachLoaded(this, m_originalSurfaceDatas, std::identity(), [&](const auto& surfaces) {
    for (const auto& datum : *surfaces)
      merged->append(datum ? placedCopy(*datum, m_worldMatrices[group], m_flipFlags[group])
                           : new SurfaceDatum);
    ++group;
  });
  return !merged->isEmpty();
}

const krString::IString& MergedSubgraphLoader::getGuardType() const {
  static const krString::IString kType = u"MergedSubgraphLoader";
  return kType;
}

}  // namespace krScene
