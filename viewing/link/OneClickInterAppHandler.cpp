#include "viewing/link/OneClickInterAppHandler.h"

#include <utility>

#include "viewing/link/LinkTrace.h"

namespace Tandema {

OneClickInterAppHandler::OneClickInterAppHandler(std::uint16_t port) : _port(port) {
  const HandlerScope scope("OneClickInterAppHandler");
  trace("port: ", port);
  _appLink.setManaged(true);
}

OneClickInterAppHandler::~OneClickInterAppHandler() {
  const HandlerScope scope("~OneClickInterAppHandler");
  stopListening();
}

void OneClickInterAppHandler::startListening() {
  if (std::exchange(_listening, true)) return;
  TdxHub_Dispatcher_setNotificationCallback(this, notificationCallback);
  TdxHub_AppLink_addLinkStartedCallback(this, linkStartedCallback);
  if (_port != 0) {
    if (TdxHub_AppLink_startServerOnPort(_port)) return;
    trace("Could not get network port.  Will use local one instead.");
  }
  TdxHub_AppLink_startServerOnPort(0);
}

void OneClickInterAppHandler::stopListening() {
  if (!std::exchange(_listening, false)) return;
  TdxHub_AppLink_stopServer();
  TdxHub_AppLink_removeLinkStartedCallback(this, linkStartedCallback);
  while (!_formerLinks.empty()) {
    giveUpLink();
    switchTo(_formerLinks.begin()->first);
  }
  _appLink.removeMessageCallback(this, messageCallback);
  _appLink.removeFeedbackCallback(this, feedbackCallback);
  _appLink.removeEventCallback(this, eventCallback);
  TdxHub_Dispatcher_clearNotificationCallback(this, notificationCallback);
}

void OneClickInterAppHandler::startUsingLink(const AppLink& link) {
  const HandlerScope scope("startUsingLink");
  if (link.handle() == _appLink.handle()) return;
  if (_appLink.state() != kTdxStopped) trace("Disconnecting from: ", getRemoteAppName());
  switchTo(link.handle());
  if (const TdxHandle first = firstLinkBeside(link.handle()); first != link.handle())
    switchTo(first);
}

// Two processes that call each other at once have two links. What we say goes over the first of
// them that is still there, and so stays in its order.
TdxHandle OneClickInterAppHandler::firstLinkBeside(TdxHandle link) {
  TdxHandle& first = _firstLinks[AppLink(link).remoteProcessId()];
  if (!AppLink(first).start()) first = link;
  return first;
}

// The present partner may have said more than has been dispatched, or have messages waiting until
// it starts. So its link stays, with its callbacks.
void OneClickInterAppHandler::switchTo(TdxHandle link) {
  if (_appLink.state() != kTdxStopped) {
    _formerLinks[_appLink.handle()] = _remoteAppBusy;
    _appLink.setManaged(false);
  }
  _appLink.assign(link);
  _appLink.setManaged(true);
  const auto former = _formerLinks.extract(link);
  _remoteAppBusy = former && former.mapped();
  _appLink.addMessageCallback(this, messageCallback);
  _appLink.addFeedbackCallback(this, feedbackCallback);
  _appLink.addEventCallback(this, eventCallback);
}

void OneClickInterAppHandler::giveUpLink() {
  _appLink.assign(-1);
  _remoteAppBusy = false;
}

void OneClickInterAppHandler::linkStartedCallback(void* self, TdxHandle link) {
  const HandlerScope scope("linkStartedCallback");
  static_cast<OneClickInterAppHandler*>(self)->linkStarted(link);
}

void OneClickInterAppHandler::linkStarted(TdxHandle handle) {
  const HandlerScope scope("linkStarted");
  const AppLink link(handle);
  trace("A link with ", link.remoteAppName(), " was started.");
  trace("Connection initiated ", link.startedByPartner() ? "remotely." : "locally.");
  startUsingLink(link);
  if (link.startedByPartner()) linkStateChanged(handle);
  flushOutputQueue();
}

void OneClickInterAppHandler::linkStateChanged(TdxHandle link) {
  const HandlerScope scope("linkStateChanged");
  if (link != _appLink.handle()) {
    trace("Ignoring state change from another app than current: ", AppLink(link).remoteAppName());
    if (AppLink(link).state() == kTdxStopped) _formerLinks.erase(link);
    return;
  }
  const int state = _appLink.state();
  trace("state: ", state);
  if (state != kTdxStarting && state != kTdxStarted) {
    trace("Current app link has stopped.  Disconnecting from it.");
    giveUpLink();
  }
  handleConnectionStateChange();
}

bool OneClickInterAppHandler::disconnect() {
  const HandlerScope scope("disconnect");
  return TdxHub_AppLink_stop(_appLink.handle()) > 0;
}

}  // namespace Tandema
