/*
 * Signals the list's end to listeners first, then leaves the cache.
 */
#include "drawbridge/geometry/SharedGeomList.h"

#include "drawbridge/geometry/GeometryCache.h"

namespace krDrawBridge {

SharedGeomList::~SharedGeomList() {
  sendDeletionSignal();
  if (m_cache) m_cache->forget(*this);
}

}  // namespace krDrawBridge
