// How OneClickInterAppHandler chooses a partner and comes to a link with it.
#include <ranges>

#include "viewing/link/LinkTrace.h"
#include "viewing/link/OneClickInterAppHandler.h"

namespace Tandema {
namespace {

using Candidates = std::map<AppInfo::Version, AppInfo>;

bool isCandidate(const AppInfo& info, std::uint32_t majorVersion) {
  trace("Considering ", info.executablePath());
  if (!info.isInstalled()) {
    trace("Not installed.");
    return false;
  }
  const AppInfo::Version version = info.version();
  if (version[0] != majorVersion) {
    trace("Wrong major version: ", version[0]);
    return false;
  }
  const TraceScope scope(trace, "", "Found a candidate:");
  trace("Executable:   ", info.executablePath());
  trace("Version:      ", version[0], '.', version[1], '.', version[2], '.', version[3]);
  trace("Architecture: ", info.architecture() ? "64-bits" : "32-bits");
  return true;
}

AppInfo highestOf(const Candidates& candidates, const char* title) {
  trace(title, candidates.size());
  if (candidates.empty()) return AppInfo();
  const AppInfo& highest = candidates.rbegin()->second;
  trace("", highest.executablePath());
  return highest;
}

// No link if none is to that process.
AppLink chooseInstance(const std::vector<AppLink>& links, std::int32_t processId) {
  if (processId < 0) {
    trace("No process id specified.  Using the first candidate.");
    return links.front();
  }
  trace("Looking for link with remote app process id ", processId);
  for (const AppLink& link : links) {
    trace("curId: ", link.remoteProcessId());
    if (link.remoteProcessId() != processId) continue;
    trace("Found wanted instance.");
    return link;
  }
  return AppLink();
}

}  // namespace

void OneClickInterAppHandler::setStartParameters(const std::string& appName,
                                                 const std::vector<std::string>& arguments,
                                                 const AppProcess::Environment* environment) {
  const HandlerScope scope("setStartParameters");
  trace("appName: ", appName);
  trace("arguments.size(): ", arguments.size());
  if (environment) trace("\"Setting environment\": Setting environment");
  _startParameters.insert(
      {appName, {arguments, environment ? *environment : AppProcess::Environment()}});
}

AppInfo OneClickInterAppHandler::getMatchingRemoteAppInfo(const std::string& remoteAppName) const {
  const HandlerScope scope("getMatchingRemoteAppInfo");
  trace("remoteAppName: ", remoteAppName);
  const AppInfo local = AppProcess::getLocalAppInfo();
  if (local.name().empty()) {
    trace("Could not find local app, therefore cannot find matching remote app.");
    return AppInfo();
  }
  const std::uint32_t majorVersion = local.version()[0];
  trace("Looking for applications with major version: ", majorVersion);
  Candidates sameArchitectureApps, otherArchitectureApps;
  for (const AppInfo& info : AppDir::getAllInfos()) {
    if (info.name() != remoteAppName || !isCandidate(info, majorVersion)) continue;
    const bool same = info.architecture() == local.architecture();
    (same ? sameArchitectureApps : otherArchitectureApps).emplace(info.version(), info);
  }
  const AppInfo same = highestOf(sameArchitectureApps, "sameArchitectureApps.size(): ");
  const AppInfo other = highestOf(otherArchitectureApps, "otherArchitectureApps.size(): ");
  return sameArchitectureApps.empty() ? other : same;
}

bool OneClickInterAppHandler::isRemoteAppInstalled(const std::string& remoteAppName) const {
  return getMatchingRemoteAppInfo(remoteAppName).isInstalled();
}

bool OneClickInterAppHandler::isRemoteAppRunning(const std::string& remoteAppName) const {
  return !AppLink::getExistingAppLinks(getMatchingRemoteAppInfo(remoteAppName)).empty();
}

// The newest of them, if there are several.
bool OneClickInterAppHandler::resumeFormerLink(const std::string& name, std::int32_t processId) {
  if (name.empty() && processId < 0) return false;
  for (const auto& [handle, isBusy] : std::views::reverse(_formerLinks)) {
    const AppLink link(handle);
    if (!link.isTo(name, processId) || !link.start()) continue;
    startUsingLink(link);
    return true;
  }
  return false;
}

bool OneClickInterAppHandler::ensureConnectionIsInitiated(const ConnectionRequest& to) {
  const HandlerScope scope("ensureConnectionIsInitiated");
  if (to.remoteAppName) trace(to.remoteAppName);
  trace("remoteAppProcessId: ", to.remoteAppProcessId);
  const std::string name =
      to.remoteAppName && *to.remoteAppName ? to.remoteAppName : getRemoteAppName();

  if (_appLink.state() != kTdxStopped &&
      !(_appLink.isTo(name, to.remoteAppProcessId) && _appLink.start())) {
    trace("Disconnecting from ", getRemoteAppName());
    switchTo(-1);
    handleConnectionStateChange();
  }
  if (_appLink.state() != kTdxStopped || resumeFormerLink(name, to.remoteAppProcessId)) {
    trace("Connection is already established.");
    return true;
  }

  const AppInfo info = getMatchingRemoteAppInfo(name);
  if (to.serverAddress) {
    trace("Connecting to a specific server port ", to.serverAddress, ':', to.serverPort);
    return startLink(AppLink::getRemoteAppLink(to.remoteAppName, to.serverAddress, to.serverPort),
                     name);
  }
  if (!info.isInstalled()) {
    trace("Could not find app information for ", name);
    return false;
  }
  const std::vector<AppLink> appLinks = AppLink::getExistingAppLinks(info);
  trace("appLinks.size(): ", appLinks.size());
  if (!appLinks.empty()) {
    trace("Found ", appLinks.size(), " existing instance(s) of ", name);
    return startLink(chooseInstance(appLinks, to.remoteAppProcessId), name);
  }
  if (to.remoteAppProcessId < 0) return startNewInstance(info, name);
  trace("No running instance of ", name,
        " found, and specific instance was asked.  Will not start a new one.");
  return false;
}

bool OneClickInterAppHandler::startNewInstance(const AppInfo& info, const std::string& name) {
  trace("Starting new instance of ", name);
  const auto found = _startParameters.find(name);
  const auto [arguments, environment] =
      found == _startParameters.end() ? StartParameters() : found->second;
  const AppLink link = AppProcess::start(info, arguments, environment);
  if (link.state() != kTdxStopped) return startLink(link, name);
  trace("Failed to start ", name);
  return false;
}

bool OneClickInterAppHandler::startLink(const AppLink& link, const std::string& name) {
  startUsingLink(link);
  if (_appLink.start()) return true;
  trace("Failed to start link for ", name);
  giveUpLink();
  return false;
}

}  // namespace Tandema
