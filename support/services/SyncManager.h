/*
 * Answers every request for folder synchronisation as if there were no such service, until a host
 * installs its own object. Callers reach whichever object is current through `get()`, so they need
 * no check for null. The answers are false, an empty string or zero, and no call here changes
 * anything.
 */
#pragma once

#include "kr/vector.h"
#include "support/services/OnlineServices.h"

namespace krSupport {

// The service behind CloudSyncManager, which keeps local folders in step with online storage. This
// class touches no folder and opens no connection. What the flags mean is up to a real service.
class SyncManager : public Replaceable<SyncManager> {
 public:
  using IString = krString::IString;
  using Path = const IString&;

  virtual void Initialize() {}
  virtual void Uninitialize() {}
  virtual bool Start() { return false; }
  virtual bool Restart() { return false; }
  // False here as well as from `Start`, so a failed stop doesn't mean that something is still
  // running.
  virtual bool Stop() { return false; }
  virtual bool SyncNow() { return false; }
  virtual bool IsLoggedIn() { return false; }
  virtual bool IsLoginValid() { return false; }
  virtual bool SetSourceProduct(const IString& /*name*/) { return false; }

  // Leaves `*enabled` untouched, so a caller must look at the result first or set the flag
  // beforehand.
  virtual bool IsSyncEnabled(Path, bool* /*enabled*/) { return false; }
  virtual bool EnableSync(Path, Path) { return false; }
  virtual bool DisableSync(Path, bool) { return false; }
  // As above, `status` keeps whatever the caller put there.
  virtual bool GetSyncStatus(Path, int& /*status*/) { return false; }

  virtual bool UploadFile(Path, Path) { return false; }
  virtual bool DownloadFile(Path, Path) { return false; }
  virtual bool AddGeneratedFiles(Path, const kr::vector<IString>& /*files*/) { return false; }
  virtual bool CreateFolderInCloud(Path) { return false; }
  virtual bool DeleteInCloud(Path) { return false; }
  virtual bool MoveInCloud(Path, Path) { return false; }
  virtual bool Share(Path, bool, bool) { return false; }
  virtual bool IsShared(Path) { return false; }
  virtual bool OpenCloudDocuments() { return false; }

  // An empty string means that there is no such path. It must not be joined with a file name as if
  // it were a folder.
  virtual IString GetCloudPath(Path, bool /*asUrl*/) { return {}; }
  virtual IString GetLocalPath(Path) { return {}; }
  virtual IString GetOwnerId(Path) { return {}; }

  virtual IString GetCloudCacheFolder(bool) { return {}; }
  virtual bool IsCloudCacheFolderPath(Path) { return false; }
  virtual bool IsCloudCacheFolderSyncSetup() { return false; }
  virtual bool IsCloudCacheFolderSyncEnabled() { return false; }
  virtual bool EnableCloudCacheFolderSync() { return false; }
  virtual bool DisableCloudCacheFolderSync(bool) { return false; }

  virtual std::int64_t GetCloudFolderSize(Path, bool) { return 0; }
  // Total and used are both 0, so a caller that works out a percentage has to rule out a total of
  // 0.
  virtual StorageQuota GetCloudStorageQuota() { return {}; }
};

}  // namespace krSupport
