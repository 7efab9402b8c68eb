#include "support/paging/GeometryDataRequester.h"

#include <algorithm>

namespace krSupport {
namespace {

template <class Data>
using DataSet = kr::set<kr::Reference<Data>>;

// Each request tells all nodes that share the data, and each of these may ask for it. So what was
// loaded for this guard, and has stayed for it, is asked for again only for a callback.
template <class Data>
void load(Guard* guard, DataSet<Data>& requested, const kr::Reference<Data>& data,
          void (*callback)(kr::Reference<Data>, bool), bool immediate) {
  if (!data) return;
  const bool wasGuarded = !data->addGuard(guard);
  requested.insert(data);
  if (wasGuarded && !callback && data->getLoadState() == Data::kLoaded) return;
  GeometryDataManager::instance().requestLoad(data, callback, immediate);
}

template <class Data>
bool unpin(Guard* guard, DataSet<Data>& requested, const kr::Reference<Data>& data) {
  if (requested.eraseMatching(data) == 0) return false;
  data->removeGuard(guard);
  return true;
}

// Takes a copy of the set: the owners that an unload calls may come back to the requester.
template <class Data>
void release(Guard* guard, const DataSet<Data> requested) {
  for (const auto& data : requested) {
    data->removeGuard(guard);
    GeometryDataManager::instance().requestUnload(data, nullptr, true);
  }
}

template <class Data>
bool allLoaded(const DataSet<Data>& requested) {
  return std::all_of(requested.begin(), requested.end(),
                     [](const auto& data) { return data->getLoadState() == Data::kLoaded; });
}

}  // namespace

GeometryDataRequester::~GeometryDataRequester() {
  releaseGeometryData();
  releaseSurfaceData();
}

const krString::IString& GeometryDataRequester::getGuardType() const {
  static const krString::IString type = u"GeometryDataRequester";
  return type;
}

void GeometryDataRequester::requestLoad(kr::Reference<GeometryData> data, GeometryCallback callback,
                                        bool immediate) {
  load(this, m_geometry, data, callback, immediate);
}

void GeometryDataRequester::requestLoad(kr::Reference<SurfaceData> data, SurfaceCallback callback,
                                        bool immediate) {
  load(this, m_surfaces, data, callback, immediate);
}

void GeometryDataRequester::requestUnload(kr::Reference<GeometryData> data,
                                          GeometryCallback callback, bool immediate) {
  if (unpin(this, m_geometry, data))
    GeometryDataManager::instance().requestUnload(data, callback, immediate);
}

void GeometryDataRequester::requestUnload(kr::Reference<SurfaceData> data, SurfaceCallback callback,
                                          bool immediate) {
  if (unpin(this, m_surfaces, data))
    GeometryDataManager::instance().requestUnload(data, callback, immediate);
}

bool GeometryDataRequester::isDataReady() const {
  return allLoaded(m_geometry) && allLoaded(m_surfaces);
}

void GeometryDataRequester::releaseGeometryData() { release(this, m_geometry); }
void GeometryDataRequester::releaseSurfaceData() { release(this, m_surfaces); }

}  // namespace krSupport
