#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "support/objects/GuardedObject.h"
#include "support/objects/OwnedObject.h"

namespace krSupport {

// What GeometryData and SurfaceData share: owners, guards that any thread may add and remove, and
// the knowledge of which loader could bring the content back.
//
// The content itself has no lock. A thread that holds a guard and then finds the data loaded may
// use the content until it removes the guard: looking for guards and unloading are one step.
class PagedData : public SynchronizableOwnedObject, public GuardedObject {
 public:
  bool addGuard(Guard* guard) override;
  bool removeGuard(Guard* guard) override;
  bool hasGuard(Guard* guard) override;
  int getGuardCount() const override;
  Guard* getGuard(int index) override;

  void setDirtyOwners(bool on) {  // the paging thread may be telling them
    const krThread::Lock lock(getMutex());
    OwnedObject::setDirtyOwners(on);
  }

  // Says that the content is no longer what its loader gives, so it must never be unloaded.
  void keepInMemory() { m_loaderSerial = kNoLoader; }

 protected:
  friend class GeometryDataManager;

  static constexpr std::uint64_t kNoLoader = 0;

  // With m_stateMutex held.
  bool mayUnload() const {
    return m_loaderSerial != kNoLoader && GuardedObject::getGuardCount() == 0;
  }

  // Nothing is called while it is held, unlike the owners' mutex. So it may be taken under any
  // other lock, such as a node's.
  mutable std::mutex m_stateMutex;
  std::atomic<std::uint64_t> m_loaderSerial = kNoLoader;  // of the loader that filled the data
};

}  // namespace krSupport
