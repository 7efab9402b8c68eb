/*
 * Runs the manager against a fake service that records what it is told. The observer is shared by
 * the whole process, so each test closes the session to let the next one start without it.
 */
#include <gtest/gtest.h>

#include "support/application/TestAccount.h"
#include "support/services/CloudServicesManager.h"

namespace krSupport {
namespace {

// Installs itself while it lives. It has to be made before the manager, which picks its services
// on construction, and must outlive it.
struct Account : OnlineServices {
  Account() { install(this); }
  ~Account() override { install(nullptr); }

  void SetConfiguration(const WebServicesConfiguration&) override { ++configured; }
  void AddObserver(IWebServicesObserver* added) override { observer = added; }
  void RemoveObserver(IWebServicesObserver*) override { observer = nullptr; }
  IString InitiateLogin() override { return u"sign on here"; }
  bool CompleteLogin() override { return signedOn = true; }
  bool IsLoginValid() override { return signedOn; }
  IString GetLoginUserName() override { return user; }
  StorageQuota GetCloudStorageQuota() override { return {2048, 512}; }
  // The path has two places for the name, to show that only the first is filled.
  IString GetUrl(UrlCode code) override { return code == kServerUrl ? u"host" : u"/%1?x=%1"; }
  IString SignUrlForBrowser(const IString& address) override { return address + u"&signed"; }

  IString user = u"a/ü&b";
  bool signedOn = false;
  int configured = 0;
  IWebServicesObserver* observer = nullptr;
};

TEST(CloudServicesManager, SignsOnInTwoSteps) {
  Account account;
  CloudServicesManager manager;
  EXPECT_EQ(manager.accountSettings(), u"");
  EXPECT_EQ(manager.beginSignOn(), u"sign on here");
  EXPECT_TRUE(manager.finishSignOn());
  EXPECT_EQ(manager.beginSignOn(), u"");
  // Host and path are joined, the name is encoded, and the signature comes last.
  EXPECT_EQ(manager.accountSettings(), u"host/a%2F%C3%BC%26b?x=%1&signed");
  EXPECT_EQ(manager.getStorageQuota(), 2);
  EXPECT_EQ(manager.getStorageUsed(), 0.5);
  account.user.assign(1025, u'x');
  EXPECT_EQ(manager.getUserName(), u"");
  manager.closeSession();
}

TEST(CloudServicesManager, TheObserverOutlivesItsManagerUntilTheSessionIsClosed) {
  static int changes;
  changes = 0;
  Account account;
  {
    // Without an observer there is nowhere to keep this callback, so its 100 must never show up in
    // the count.
    CloudServicesManager::setStatusChangeCallback([] { changes += 100; });  // too early
    const CloudServicesManager manager;
    account.observer->onLoginChanged();
    CloudServicesManager::setStatusChangeCallback([] { ++changes; });
    // Resets the manager, its second configuration after the one on construction, and makes the
    // first counted change.
    account.observer->onSessionReset();
  }
  // The manager is gone, so only the callback runs: changes becomes 2 and configured stays at 2.
  account.observer->onSessionReset();
  EXPECT_EQ(changes, 2);
  EXPECT_EQ(account.configured, 2);
  // Any manager can close the session, not just the one that made the observer.
  CloudServicesManager().closeSession();
  EXPECT_EQ(account.observer, nullptr);
}

TEST(CloudServicesManager, AVariableChoosesTheServer) {
  TestAccount account;
  // Spaces and case do not matter in "On"; "2" does not count as true, and production is the
  // default.
  for (const auto& [value, production] : {std::pair{" On ", false}, {"2", true}, {nullptr, true}}) {
    account.setVariable("LUMIVIST_SYNC_STAGING", value);
    CloudServicesManager manager;
    EXPECT_EQ(manager.isProductionServer(), production);
    EXPECT_FALSE(manager.finishSignOn() || manager.isLoggedIn());
    manager.closeSession();
  }
}

}  // namespace
}  // namespace krSupport
