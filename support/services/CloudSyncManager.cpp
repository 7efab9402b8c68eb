/*
 * Puts a check of the sign-on in front of calls to the sync service.
 */
#include "support/services/CloudSyncManager.h"

#include <cstdio>

namespace krSupport {

SyncManager& CloudSyncManager::gated() {
  // Answers in place of the real service, so callers need no branch of their own.
  static SyncManager signedOut;
  return isLoggedIn() ? *m_service : signedOut;
}

bool CloudSyncManager::setSourceProduct(const IString& name) {
  const bool taken = m_service->SetSourceProduct(name);
  std::printf("SetSourceProduct(\"%s\") = %s\n", name.asUTF8(), taken ? "T" : "F");
  std::fflush(stdout);
  return taken;
}

bool CloudSyncManager::getSyncStatus(Path path) {
  if (!isLoggedIn()) return false;
  int status = 0;
  m_service->GetSyncStatus(path, status);
  return true;
}

double CloudSyncManager::getCloudFolderSize() {
  // Fetched once, so folder and size come from the same service.
  SyncManager& service = gated();
  return double(service.GetCloudFolderSize(service.GetCloudCacheFolder(false), true));
}

}  // namespace krSupport
