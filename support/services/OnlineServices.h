#pragma once

#include <cstdint>

#include "krString/IString.h"
#include "support/services/Replaceable.h"

namespace krSupport {

struct StorageQuota {
  std::int64_t total = 0, used = 0;
};

// Told by the account service, on any of its threads.
class IWebServicesObserver {
 public:
  virtual ~IWebServicesObserver() = default;

  virtual void onSessionReset() = 0;  // the service needs its configuration again
  virtual void onLoginChanged() = 0;
};

struct WebServicesConfiguration {
  enum Server { kProduction, kStaging };

  Server server = kProduction;
  krString::IString productLineCode;
};

// The online account service behind CloudServicesManager. This class opens no connection, and
// nobody is ever signed on to it. A real service keeps its own keys and signs addresses itself.
class OnlineServices : public Replaceable<OnlineServices> {
 public:
  using IString = krString::IString;

  enum UrlCode { kServerUrl = 0, kAccountSettingsPath = 3 };  // "%1" stands for the user's name

  virtual void Initialize() {}
  virtual void Uninitialize() {}
  virtual void SetConfiguration(const WebServicesConfiguration&) {}
  virtual void AddObserver(IWebServicesObserver*) {}
  virtual void RemoveObserver(IWebServicesObserver*) {}  // it isn't called once this has returned

  virtual bool RestoreLogin() { return false; }
  virtual IString InitiateLogin() { return {}; }  // the address at which the user signs on
  virtual bool CompleteLogin() { return false; }
  virtual bool Logout() { return false; }
  virtual bool IsLoginValid() { return false; }

  virtual IString GetLoginUserName() { return {}; }
  virtual IString GetUserFirstName() { return {}; }
  virtual IString GetUserLastName() { return {}; }
  virtual StorageQuota GetCloudStorageQuota() { return {}; }
  virtual IString GetUrl(UrlCode) { return {}; }
  virtual IString SignUrlForBrowser(const IString& /*address*/) { return {}; }
};

}  // namespace krSupport
