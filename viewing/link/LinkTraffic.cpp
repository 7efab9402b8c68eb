// What OneClickInterAppHandler sends and receives.
#include "viewing/link/LinkTrace.h"
#include "viewing/link/MessageDocuments.h"
#include "viewing/link/OneClickInterAppHandler.h"

namespace Tandema {
namespace {

constexpr std::size_t kTracedBytes = 60;

OneClickInterAppHandler& handlerOf(void* self) {
  return *static_cast<OneClickInterAppHandler*>(self);
}

}  // namespace

bool OneClickInterAppHandler::connectForSending(const ConnectionRequest& to) {
  if (ensureConnectionIsInitiated(to)) return true;
  trace("Connection is not initiated, and cannot be started.");
  return false;
}

void OneClickInterAppHandler::queue(OutputEntry entry, const ConnectionRequest& to) {
  entry.partnerName = getRemoteAppName();
  entry.partnerProcessId = to.remoteAppProcessId;
  _outputQueue.push_back(std::move(entry));
  flushOutputQueue();
}

bool OneClickInterAppHandler::sendMessage(const XmlDocument& message, const ConnectionRequest& to) {
  const HandlerScope scope("sendMessage");
  if (!connectForSending(to)) return false;
  if (traceContent.isEnabled())
    traceContent("Sending message:\n", xmlToString(message, kXmlIndented));
  queue({.data = xmlToString(message, kXmlCompact), .type = OutputEntry::kMessage}, to);
  return true;
}

bool OneClickInterAppHandler::sendFeedback(const char* text, const ConnectionRequest& to) {
  const HandlerScope scope("sendFeedback");
  if (!connectForSending(to)) return false;
  traceContent("Sending feedback:\n", text);
  queue({.data = text, .type = OutputEntry::kFeedback}, to);
  return true;
}

bool OneClickInterAppHandler::raiseRemoteAppWindow(const ConnectionRequest& to) {
  const HandlerScope scope("raiseRemoteAppWindow");
  if (!connectForSending(to)) return false;
  queue({.event = kTdxRaiseWindow, .type = OutputEntry::kEvent}, to);
  return true;
}

void OneClickInterAppHandler::flushOutputQueue() {
  const HandlerScope scope("flushOutputQueue");
  trace("_outputQueue.size(): ", _outputQueue.size());
  if (!isLinkStarted()) {
    trace("Not connected.  Nothing to do for now.");
    return;
  }
  for (; !_outputQueue.empty(); _outputQueue.pop_front()) {
    const OutputEntry& entry = _outputQueue.front();
    if (!isPartner(entry.partnerName, entry.partnerProcessId)) continue;  // left from another link
    if (const int result = send(entry); result <= 0) {
      trace("Send error (", result, ").  Clearing ", _outputQueue.size(), " pending entries.");
      _outputQueue.clear();
      return;
    }
  }
}

int OneClickInterAppHandler::send(const OutputEntry& entry) {
  if (entry.type == OutputEntry::kEvent) {
    trace("Sending pending event: ", entry.event);
    return TdxHub_AppLink_sendEvent(_appLink.handle(), entry.event);
  }
  const bool isFeedback = entry.type == OutputEntry::kFeedback;
  const std::size_t size = entry.data.size() + 1;
  trace(isFeedback ? "Sending pending feedback (" : "Sending pending message (", size, " bytes)",
        std::string_view(entry.data).substr(0, kTracedBytes), "...");
  return isFeedback ? TdxHub_AppLink_sendFeedback(_appLink.handle(), entry.data.c_str())
                    : TdxHub_AppLink_sendMessage(_appLink.handle(), entry.data.c_str(), size);
}

void OneClickInterAppHandler::notificationCallback(void* self) {
  const HandlerScope scope("notificationCallback");
  handlerOf(self).triggerDispatchFromMainThread();
}

std::int32_t OneClickInterAppHandler::dispatch() {
  const HandlerScope scope("dispatch");
  return TdxHub_Dispatcher_dispatch();
}

void OneClickInterAppHandler::messageCallback(void* self, TdxHandle link, const char* text,
                                              std::uint64_t size) {
  const HandlerScope scope("messageCallback");
  trace("messageSize: ", size);
  const XmlDocument message = XmlDocument::parse(text);
  if (!message.isValid()) {
    trace("Invalid XML document received from ", AppLink(link).remoteAppName());
    return;
  }
  if (traceContent.isEnabled())
    traceContent("Received message:\n", xmlToString(message, kXmlIndented));
  if (isOneClickBusyState(message)) return handlerOf(self).followBusyState(message);
  const BusyGuard busy(handlerOf(self), nullptr);
  handlerOf(self).handleMessage(message);
}

void OneClickInterAppHandler::followBusyState(const XmlDocument& document) {
  bool busy = false;
  decodeBusyFlag(document, busy);
  if (busy == _remoteAppBusy) return;
  trace("remoteAppBusy: ", busy);
  _remoteAppBusy = busy;
  handleConnectionStateChange();
}

void OneClickInterAppHandler::feedbackCallback(void* self, TdxHandle, const char* text) {
  const HandlerScope scope("feedbackCallback");
  trace("feedback: ", text);
  const BusyGuard busy(handlerOf(self), nullptr);
  handlerOf(self).handleFeedback(text);
}

void OneClickInterAppHandler::handleFeedback(const char* text) {
  const HandlerScope scope("handleFeedback");
  trace("feedback: ", text);
}

void OneClickInterAppHandler::eventCallback(void* self, TdxHandle link, std::int32_t code) {
  const HandlerScope scope("eventCallback");
  trace("event: ", code);
  if (code == kTdxRaiseWindow) handlerOf(self).raiseLocalAppWindow();
  if (code == kTdxStateChanged) handlerOf(self).linkStateChanged(link);
  handlerOf(self).handleEvent(code);
}

void OneClickInterAppHandler::handleEvent(std::int32_t) { const HandlerScope scope("handleEvent"); }

BusyGuard::BusyGuard(OneClickInterAppHandler& handler, const char* remoteAppName)
    : m_handler(handler) {
  m_sentBusy = handler._busyDepth == 0 && announce(true, remoteAppName);
  ++handler._busyDepth;
}

BusyGuard::~BusyGuard() {
  if (--m_handler._busyDepth == 0 && m_sentBusy) announce(false, nullptr);
}

// Never a reason to make a link.
bool BusyGuard::announce(bool busy, const char* remoteAppName) {
  if (!m_handler.isLinkStarting() && !m_handler.isLinkStarted()) return false;
  XmlDocument document = XmlDocument::create();
  encodeBusyState(document, busy);
  m_handler.sendMessage(document, {.remoteAppName = remoteAppName});
  return true;
}

}  // namespace Tandema
