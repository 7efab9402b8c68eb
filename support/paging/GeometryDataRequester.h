#pragma once

#include "kr/map.h"
#include "support/paging/GeometryDataManager.h"

namespace krSupport {

// The usual way to the GeometryDataManager: guards what it has asked to load until it asks for the
// unload, or ends. One thread at a time.
class GeometryDataRequester : public Guard {
 public:
  using GeometryCallback = GeometryDataManager::GeometryCallback;
  using SurfaceCallback = GeometryDataManager::SurfaceCallback;

  GeometryDataRequester() = default;
  GeometryDataRequester(const GeometryDataRequester&) = delete;
  GeometryDataRequester& operator=(const GeometryDataRequester&) = delete;
  ~GeometryDataRequester() override;

  const krString::IString& getGuardType() const override;

  // Null data is ignored, and so is the unload of what this requester has not asked for.
  void requestLoad(kr::Reference<GeometryData> data, GeometryCallback callback, bool immediate);
  void requestLoad(kr::Reference<SurfaceData> data, SurfaceCallback callback, bool immediate);
  void requestUnload(kr::Reference<GeometryData> data, GeometryCallback callback, bool immediate);
  void requestUnload(kr::Reference<SurfaceData> data, SurfaceCallback callback, bool immediate);

  bool isDataReady() const;  // whether all that was asked for is loaded

  // Remove the guards and unload at once. The data still counts as asked for.
  void releaseGeometryData();
  void releaseSurfaceData();

 private:
  kr::set<kr::Reference<GeometryData>> m_geometry;
  kr::set<kr::Reference<SurfaceData>> m_surfaces;
};

}  // namespace krSupport
