/*
 * Runs CloudSyncManager over a fake service whose login can be switched between valid and invalid.
 * The fake installs itself for its lifetime and has to exist before the manager, which fetches the
 * installed service when it is constructed.
 */
#include <gtest/gtest.h>

#include "support/services/CloudSyncManager.h"

namespace krSupport {
namespace {

struct Storage : SyncManager {
  Storage() { install(this); }
  ~Storage() override { install(nullptr); }

  bool IsLoggedIn() override { return true; }
  bool IsLoginValid() override { return valid; }
  bool SetSourceProduct(const IString&) override { return true; }
  bool AddGeneratedFiles(Path, const kr::vector<IString>& files) override {
    return files[0] == u"b";
  }
  bool DeleteInCloud(Path) override { return deleted = true; }
  IString GetCloudPath(Path path, bool asUrl) override { return asUrl ? u"url" : path; }
  IString GetCloudCacheFolder(bool) override { return u"cache"; }
  std::int64_t GetCloudFolderSize(Path path, bool) override { return path.length(); }

  bool valid = false, deleted = false;
};

TEST(CloudSyncManager, OnlyAValidSignOnReachesTheStorage) {
  Storage storage;
  CloudSyncManager manager;
  // The invalid round has to come first, because nothing sets `deleted` back to false.
  for (const bool valid : {false, true}) {
    storage.valid = valid;
    EXPECT_EQ(manager.deleteInCloud(u"a"), valid);
    EXPECT_EQ(storage.deleted, valid);
    EXPECT_EQ(manager.getSyncStatus(u"a"), valid);
    EXPECT_EQ(manager.getUrl(u"a"), valid ? u"url" : u"");
    // The fake gives the length of a path as its size, so 5 shows that "cache" was the path asked
    // about.
    EXPECT_EQ(manager.getCloudFolderSize(), valid ? 5 : 0);

    // These two calls do not depend on the login, so both rounds expect the same result.
    EXPECT_TRUE(manager.uploadAssociatedFile(u"a", u"b"));
    testing::internal::CaptureStdout();
    manager.setSourceProduct(u"Viewer");
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "SetSourceProduct(\"Viewer\") = T\n");
  }
}

}  // namespace
}  // namespace krSupport
