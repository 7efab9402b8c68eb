#pragma once

#include "support/services/SyncManager.h"

namespace krSupport {

// The host's door to folder synchronisation, over the SyncManager that is installed when it is
// made. Keeps nothing itself. For one thread.
class CloudSyncManager {
 public:
  using IString = krString::IString;
  using Path = const IString&;

  CloudSyncManager() : m_service(&SyncManager::get()) { m_service->Initialize(); }
  void closeSync() { m_service->Uninitialize(); }  // before the application ends

  bool start() { return m_service->Start(); }
  bool restart() { return m_service->Restart(); }
  bool stop() { return m_service->Stop(); }
  bool syncNow() { return m_service->SyncNow(); }
  bool uploadAssociatedFile(Path path, Path file) {
    return m_service->AddGeneratedFiles(path, {file});
  }
  bool setSourceProduct(const IString& name);  // prints the outcome
  bool isLoggedIn() { return m_service->IsLoggedIn() && m_service->IsLoginValid(); }

  // While the user is signed out, all that follow answer false, empty or 0 and leave the service
  // alone.
  bool getSyncStatus(Path path);  // true whatever the status
  bool isSyncEnabled(Path path, bool* enabled) { return gated().IsSyncEnabled(path, enabled); }
  bool enableSync(Path path, Path second) { return gated().EnableSync(path, second); }
  bool disableSync(Path path, bool flag) { return gated().DisableSync(path, flag); }

  bool uploadFile(Path from, Path to) { return gated().UploadFile(from, to); }
  bool downloadFile(Path from, Path to) { return gated().DownloadFile(from, to); }
  bool createFolderInCloud(Path path) { return gated().CreateFolderInCloud(path); }
  bool deleteInCloud(Path path) { return gated().DeleteInCloud(path); }
  bool moveInCloud(Path from, Path to) { return gated().MoveInCloud(from, to); }
  bool share(Path path, bool first, bool second) { return gated().Share(path, first, second); }
  bool isShared(Path path) { return gated().IsShared(path); }
  bool openCloudDocuments() { return gated().OpenCloudDocuments(); }

  bool isCloudCacheFolderPath(Path path) { return gated().IsCloudCacheFolderPath(path); }
  bool isCloudCacheFolderSyncSetup() { return gated().IsCloudCacheFolderSyncSetup(); }
  bool isCloudCacheFolderSyncEnabled() { return gated().IsCloudCacheFolderSyncEnabled(); }
  bool enableCloudCacheFolderSync() { return gated().EnableCloudCacheFolderSync(); }
  bool disableCloudCacheFolderSync(bool flag) { return gated().DisableCloudCacheFolderSync(flag); }
  IString getCloudCacheFolder(bool flag) { return gated().GetCloudCacheFolder(flag); }

  IString getCloudPath(Path path) { return gated().GetCloudPath(path, false); }
  IString getUrl(Path path) { return gated().GetCloudPath(path, true); }
  IString getLocalPath(Path path) { return gated().GetLocalPath(path); }
  IString getOwnerId(Path path) { return gated().GetOwnerId(path); }

  double getCloudFolderSize();
  // These two in 1024s of the service's unit.
  double getCloudStorageQuota() { return double(gated().GetCloudStorageQuota().total) / 1024; }
  double getCloudStorageUsed() { return double(gated().GetCloudStorageQuota().used) / 1024; }

 private:
  SyncManager& gated();  // the service, or for a user who is signed out one that does nothing

  SyncManager* m_service;
};

}  // namespace krSupport
