#pragma once

#include "support/services/OnlineServices.h"

namespace krSupport {

// The host's door to the user's online account, over the OnlineServices that are installed when it
// is made. For one thread. Names and addresses go to the caller and nowhere else.
class CloudServicesManager {
 public:
  using IString = krString::IString;

  // Restores a stored sign-on. The variable LUMIVIST_SYNC_STAGING chooses the staging server.
  CloudServicesManager();
  CloudServicesManager(const CloudServicesManager&) = default;
  virtual ~CloudServicesManager();

  void reset();
  bool closeSession();  // before the application ends

  // Called, on a thread of the service, when the sign-on changes. It is taken from the making of
  // the first manager until closeSession.
  static void setStatusChangeCallback(void (*callback)());

  IString beginSignOn();  // the address to show; empty if there is none or the user is signed on
  bool finishSignOn() { return m_services.CompleteLogin(); }
  bool signOut() { return m_services.Logout(); }
  bool isLoggedIn() const { return m_services.IsLoginValid(); }
  bool isProductionServer() const { return m_configuration.server == m_configuration.kProduction; }

  IString getUserName() const;
  IString getFirstName() const;
  IString getLastName() const;
  double getStorageQuota() const;  // these two in 1024s of the service's unit
  double getStorageUsed() const;
  IString accountSettings() const;  // the address of that page; empty when signed out

 private:
  OnlineServices& m_services;
  WebServicesConfiguration m_configuration;
};

}  // namespace krSupport
