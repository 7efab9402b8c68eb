/*
 * Passes the host's calls on to the installed online services and shapes their answers. All
 * managers share one observer, made with the first of them, which resets that manager when the
 * session is reset and then tells the host's callback. The observer may outlive its manager, so
 * the destructor detaches the manager and closeSession ends the observer itself.
 */
#include "support/services/CloudServicesManager.h"

#include <atomic>
#include <mutex>

#include "krOS/Environment.h"
#include "support/application/PercentEncoding.h"

namespace krSupport {

using krString::IString;

namespace {

class CloudServicesObserver : public IWebServicesObserver {
 public:
  explicit CloudServicesObserver(CloudServicesManager& manager) : m_manager(&manager) {}

  void setCallback(void (*callback)()) { m_callback = callback; }

  // Waits for a reset that is running on another thread. Managers other than the one being
  // observed change nothing here.
  void forget(const CloudServicesManager& manager) {
    const std::lock_guard lock(m_mutex);
    if (m_manager == &manager) m_manager = nullptr;
  }

  void onSessionReset() override {
    // The lock ends with this statement, so the host's callback runs without it. The callback
    // comes even if the manager is gone.
    if (const std::lock_guard lock(m_mutex); m_manager) m_manager->reset();
    onLoginChanged();
  }

  void onLoginChanged() override {
    // Loaded once, so a change from another thread cannot come between the test and the call.
    if (const auto callback = m_callback.load()) callback();
  }

 private:
  std::recursive_mutex m_mutex;  // keeps the manager from ending while it is reset
  CloudServicesManager* m_manager;
  std::atomic<void (*)()> m_callback = nullptr;
};

CloudServicesObserver* sObserver = nullptr;  // from the first manager until closeSession

IString checkedName(const IString& name) {
  // A longer name is given up rather than cut, since a cut name would be a different one: 1024
  // characters pass, 1025 give an empty text.
  constexpr unsigned kLongestName = 1024;
  return name.length() <= kLongestName ? name : IString();
}

}  // namespace

CloudServicesManager::CloudServicesManager() : m_services(OnlineServices::get()) {
  m_services.Initialize();
  bool staging = false;
  krOS::GetEnv(u"LUMIVIST_SYNC_STAGING", staging, false);
  m_configuration = {staging ? m_configuration.kStaging : m_configuration.kProduction, u"Lumivist"};
  reset();
  // Later managers find the observer in place and add none.
  if (sObserver) return;
  sObserver = new CloudServicesObserver(*this);
  m_services.AddObserver(sObserver);
}

CloudServicesManager::~CloudServicesManager() {
  if (sObserver) sObserver->forget(*this);
}

void CloudServicesManager::reset() {
  // The configuration names the server, so it is set before the sign-on is restored.
  m_services.SetConfiguration(m_configuration);
  m_services.RestoreLogin();
}

bool CloudServicesManager::closeSession() {
  // The service must let go of the observer before it is deleted. The pointer becomes null, so
  // closing again skips this, and a later manager makes a new observer without the old callback.
  if (sObserver) m_services.RemoveObserver(sObserver);
  delete std::exchange(sObserver, nullptr);
  m_services.Uninitialize();
  return true;
}

void CloudServicesManager::setStatusChangeCallback(void (*callback)()) {
  if (sObserver) sObserver->setCallback(callback);
}

IString CloudServicesManager::beginSignOn() {
  return isLoggedIn() ? IString() : m_services.InitiateLogin();
}

IString CloudServicesManager::getUserName() const {
  return checkedName(m_services.GetLoginUserName());
}

IString CloudServicesManager::getFirstName() const {
  return checkedName(m_services.GetUserFirstName());
}

IString CloudServicesManager::getLastName() const {
  return checkedName(m_services.GetUserLastName());
}

double CloudServicesManager::getStorageQuota() const {
  // Converted before dividing, so fractions survive: 512 gives 0.5.
  return double(m_services.GetCloudStorageQuota().total) / 1024;
}

double CloudServicesManager::getStorageUsed() const {
  return double(m_services.GetCloudStorageQuota().used) / 1024;
}

IString CloudServicesManager::accountSettings() const {
  if (!isLoggedIn()) return {};
  IString address = m_services.GetUrl(OnlineServices::kServerUrl);
  address += m_services.GetUrl(OnlineServices::kAccountSettingsPath);
  if (const unsigned place = address.find(u"%1"); place != IString::npos) {
    // Encoded so that signs in the name cannot change the address: "a/ü" becomes "a%2F%C3%BC".
    // Only the first "%1" is filled in.
    const std::string user = percentEncoded(getUserName().asUTF8());
    address.replace(place, 2, IString(user.c_str(), krString::kUTF8));
  }
  const IString signedAddress = m_services.SignUrlForBrowser(address);
  // If signing yields nothing, the plain address still opens the page.
  return signedAddress.isEmpty() ? address : signedAddress;
}

}  // namespace krSupport
