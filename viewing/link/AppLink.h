#pragma once

#include <array>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "tdxHub/Hub.h"

// The hub's handles as values.
namespace Tandema {

// An entry of the hub's directory of applications. One that doesn't exist has no name.
class AppInfo {
 public:
  using Version = std::array<std::uint32_t, 4>;

  explicit AppInfo(TdxHandle handle = -1) : m_handle(handle) {}

  TdxHandle handle() const { return m_handle; }
  std::string name() const { return TdxHub_AppInfo_getName(m_handle); }
  std::string executablePath() const { return TdxHub_AppInfo_getExecutablePath(m_handle); }
  bool isInstalled() const { return TdxHub_AppInfo_isInstalled(m_handle); }
  int architecture() const { return TdxHub_AppInfo_getArchitecture(m_handle); }  // 0: 32 bits
  Version version() const;

 private:
  TdxHandle m_handle;
};

// A link to a partner. It only carries the handle, unless it is managed: then, when it lets go of
// the link, it removes the callbacks that were added through it and stops the link. Copies are
// not managed.
class AppLink {
 public:
  explicit AppLink(TdxHandle handle = -1) : m_handle(handle) {}
  AppLink(const AppLink& other) : m_handle(other.m_handle) {}
  void operator=(const AppLink&) = delete;
  ~AppLink() { release(); }

  // Links that aren't started yet.
  static std::vector<AppLink> getExistingAppLinks(const AppInfo& info);
  static AppLink getRemoteAppLink(const char* name, const char* address, std::uint16_t port);

  TdxHandle handle() const { return m_handle; }
  void assign(TdxHandle handle);  // lets go of the former link
  void setManaged(bool managed);
  void release();

  void addMessageCallback(void* user, TdxMessageCallback function);
  void addEventCallback(void* user, TdxEventCallback function);
  void addFeedbackCallback(void* user, TdxFeedbackCallback function);
  void removeMessageCallback(void* user, TdxMessageCallback function);
  void removeEventCallback(void* user, TdxEventCallback function);
  void removeFeedbackCallback(void* user, TdxFeedbackCallback function);

  int state() const { return TdxHub_AppLink_getState(m_handle); }
  // Also true for a link that starts or has started; false once its partner has closed it, though
  // its state is still kTdxStarted while something that came over it waits.
  bool start() const { return TdxHub_AppLink_start(m_handle, -1) > 0; }
  bool isTo(const std::string& name, std::int32_t processId) const;  // negative: any instance
  bool startedByPartner() const { return TdxHub_AppLink_getInitiator(m_handle) != 0; }
  std::int32_t remoteProcessId() const { return TdxHub_AppLink_getRemoteAppProcessId(m_handle); }
  std::string remoteAppName() const;
  std::string remoteAddress() const;

 private:
  void forgetCallbacks();

  TdxHandle m_handle;
  bool m_managed = false;
  std::set<std::pair<void*, TdxMessageCallback>> m_messageCallbacks;
  std::set<std::pair<void*, TdxEventCallback>> m_eventCallbacks;
  std::set<std::pair<void*, TdxFeedbackCallback>> m_feedbackCallbacks;
};

struct AppDir {
  static std::vector<AppInfo> getAllInfos();
};

struct AppProcess {
  using Environment = std::map<std::string, std::string>;

  static AppInfo getLocalAppInfo() { return AppInfo(TdxHub_AppProcess_getLocalAppInfo()); }
  static AppLink start(const AppInfo& info, const std::vector<std::string>& arguments,
                       const Environment& environment);
};

}  // namespace Tandema
