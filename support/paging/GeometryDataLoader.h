#pragma once

#include "support/paging/GeometryData.h"
#include "support/paging/SurfaceData.h"

namespace krSupport {

// A source of paged data. It fills the objects that it knows and answers true, as often as it is
// asked; others it leaves alone. It doesn't set the load state. One load runs at a time, on the
// manager's worker or on the thread of an immediate request, and may make requests itself.
class GeometryDataLoader : public virtual kr::Thing {
 public:
  virtual bool loadGeometry(kr::Reference<GeometryData> data) = 0;
  virtual bool loadSpline(kr::Reference<SurfaceData> data) = 0;
  // The name under which loaders can be removed, such as that of their model.
  virtual krString::IString getGeometryId() { return {}; }

 private:
  friend class GeometryDataManager;

  // Lets data remember its loader without keeping it alive; addresses come round again.
  static std::atomic<std::uint64_t> sLastSerial;
  const std::uint64_t m_serial = ++sLastSerial;
};

}  // namespace krSupport
