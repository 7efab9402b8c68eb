// What OneClickInterAppHandler sends and receives.
#include <algorithm>

#include "viewing/link/LinkTrace.h"
#include "viewing/link/MessageDocuments.h"
#include "viewing/link/OneClickInterAppHandler.h"

namespace Tandema {
namespace {

// Counts bytes, not characters, so the traced start of a text may end inside a UTF-8 character.
constexpr std::size_t kTracedBytes = 60;

// The hub hands back the void* it was given. That pointer must have been made from a
// OneClickInterAppHandler*, since the cast back adjusts nothing.
OneClickInterAppHandler& handlerOf(void* self) {
  return *static_cast<OneClickInterAppHandler*>(self);
}

}  // namespace

// While a former partner is heard it is the present one, so that it gets the answers.
class OneClickInterAppHandler::Hearing {
 public:
  Hearing(OneClickInterAppHandler& handler, TdxHandle link)
      : m_handler(handler),
        m_link(handler.firstLinkBeside(link)),
        m_present(handler._appLink.handle()) {
    if (m_link != m_present) handler.switchTo(m_link);
  }
  ~Hearing() {
    const TdxHandle now = m_handler._appLink.handle();  // others if a link was started meanwhile
    // The way back is taken only if the heard link is still the present one or there is none (-1),
    // and if the earlier link is still kept among the former ones.
    if ((now == m_link || now == -1) && m_handler._formerLinks.contains(m_present))
      m_handler.switchTo(m_present);
  }
  Hearing(const Hearing&) = delete;

 private:
  OneClickInterAppHandler& m_handler;
  const TdxHandle m_link, m_present;
};

// What a partner refuses because its link has just ended goes over a new one.
bool OneClickInterAppHandler::connectAndSend(OutputEntry entry, const ConnectionRequest& to) {
  // The new entry counts together with what is queued: with kTdxMostUnsent - 10 bytes waiting, an
  // entry of 10 is accepted and one of 11 is refused before a link is initiated.
  std::size_t waiting = entry.memory();
  for (const OutputEntry& other : _outputQueue) waiting += other.memory();
  if (waiting > kTdxMostUnsent) return false;

  ConnectionRequest partner = to;
  while (ensureConnectionIsInitiated(partner)) {
    entry.partnerName = getRemoteAppName();
    entry.partnerProcessId = to.remoteAppProcessId;
    if (queue(entry)) return true;
    if (_appLink.start()) return false;  // it has too much to read already
    // The next round must reach the same partner. The pointer borrows from entry.partnerName, so
    // it is taken after queue has moved the string out and back.
    partner.remoteAppName = entry.partnerName.c_str();
  }
  trace("Connection is not initiated, and cannot be started.");
  return false;
}

// Otherwise it stays with the caller.
bool OneClickInterAppHandler::queue(OutputEntry& entry) {
  // True does not mean sent: the entry may stay queued until its link has started. After true the
  // caller's entry is moved from, after false it is whole again and can be retried.
  _outputQueue.push_back(std::move(entry));
  if (flushOutputQueue()) return true;
  // The flush stops at the first failure and erases nothing behind it, so the last element is
  // still this entry, even if an older one was refused.
  entry = std::move(_outputQueue.back());
  _outputQueue.pop_back();
  return false;
}

bool OneClickInterAppHandler::sendMessage(const XmlDocument& message, const ConnectionRequest& to) {
  const HandlerScope scope("sendMessage");
  OutputEntry entry{.data = xmlToString(message, kXmlCompact), .type = OutputEntry::kMessage};
  if (!XmlDocument::parse(entry.data.c_str()).isValid()) return false;  // nor could the partner
  // Arguments are evaluated before the trace level tests itself, so without this check the message
  // would be formatted a second time for nothing.
  if (traceContent.isEnabled())
    traceContent("Sending message:\n", xmlToString(message, kXmlIndented));
  return connectAndSend(std::move(entry), to);
}

bool OneClickInterAppHandler::sendFeedback(const char* text, const ConnectionRequest& to) {
  const HandlerScope scope("sendFeedback");
  traceContent("Sending feedback:\n", text);
  return connectAndSend({.data = text, .type = OutputEntry::kFeedback}, to);
}

bool OneClickInterAppHandler::raiseRemoteAppWindow(const ConnectionRequest& to) {
  const HandlerScope scope("raiseRemoteAppWindow");
  // Events share the queue with messages and feedback, so a request to raise the window does not
  // overtake what was queued earlier for that partner.
  return connectAndSend({.event = kTdxRaiseWindow, .type = OutputEntry::kEvent}, to);
}

// True while a former link to the entry's partner is still starting, which is why flushOutputQueue
// keeps such an entry.
bool OneClickInterAppHandler::isAwaited(const OutputEntry& entry) const {
  return std::ranges::any_of(_formerLinks, [&](const auto& former) {
    const AppLink link(former.first);
    return link.state() == kTdxStarting && link.isTo(entry.partnerName, entry.partnerProcessId);
  });
}

// Sends what belongs to the present partner. Say the queue holds A for this partner, B for one
// whose former link is starting and C for one without such a link: A is sent and erased, B stays,
// C is dropped. False means that a send failed; that entry and those behind it stay queued.
bool OneClickInterAppHandler::flushOutputQueue() {
  const HandlerScope scope("flushOutputQueue");
  trace("_outputQueue.size(): ", _outputQueue.size());
  if (!isLinkStarted()) {
    trace("Not connected.  Nothing to do for now.");
    return true;
  }
  for (auto entry = _outputQueue.begin(); entry != _outputQueue.end();) {
    const bool isHere = _appLink.isTo(entry->partnerName, entry->partnerProcessId);
    // An entry for another partner gets 1, which passes as success without sending anything.
    if (const int result = isHere ? send(*entry) : 1; result <= 0) {
      trace("Send error (", result, ").");
      return false;
    }
    const bool isDone = isHere || !isAwaited(*entry);  // or left from a link that has ended
    entry = isDone ? _outputQueue.erase(entry) : entry + 1;
  }
  return true;
}

int OneClickInterAppHandler::send(const OutputEntry& entry) {
  if (entry.type == OutputEntry::kEvent) {
    trace("Sending pending event: ", entry.event);
    return TdxHub_AppLink_sendEvent(_appLink.handle(), entry.event);
  }
  const bool isFeedback = entry.type == OutputEntry::kFeedback;
  // The terminating null is counted: a text of 5 bytes is sent as a message of 6. Feedback goes
  // without a size.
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
  // The text is read up to its terminating null; the size given is only traced.
  const XmlDocument message = XmlDocument::parse(text);
  if (!message.isValid()) {
    trace("Invalid XML document received from ", AppLink(link).remoteAppName());
    return;
  }
  if (traceContent.isEnabled())
    traceContent("Received message:\n", xmlToString(message, kXmlIndented));
  // Busy states leave before the guard below. With it, each would be answered by a busy state, and
  // two partners running this code would keep answering each other.
  if (isOneClickBusyState(message)) return handlerOf(self).followBusyState(link, message);
  // Hearing comes first so that the guard's announcement goes to the partner being heard.
  // Destruction runs the other way round, so the guard finishes before the link is switched back.
  const Hearing hearing(handlerOf(self), link);
  const BusyGuard busy(handlerOf(self), nullptr);
  handlerOf(self).handleMessage(message);
}

void OneClickInterAppHandler::followBusyState(TdxHandle link, const XmlDocument& document) {
  bool busy = false;
  decodeBusyFlag(document, busy);
  const std::int32_t partner = AppLink(link).remoteProcessId();
  // Partners are matched by process, not by link handle, so every former link to that process gets
  // the new state.
  for (auto& [former, isBusy] : _formerLinks)
    if (AppLink(former).remoteProcessId() == partner) isBusy = busy;
  // A report from a former partner, or one that repeats the known state, must not signal a
  // connection change.
  if (partner != getRemoteAppProcessId() || busy == _remoteAppBusy) return;
  trace("remoteAppBusy: ", busy);
  _remoteAppBusy = busy;
  handleConnectionStateChange();
}

void OneClickInterAppHandler::feedbackCallback(void* self, TdxHandle link, const char* text) {
  const HandlerScope scope("feedbackCallback");
  trace("feedback: ", text);
  const Hearing hearing(handlerOf(self), link);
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
  // Every code gets here, including the two treated above, so handleEvent runs after the window
  // was raised or the link state was taken in.
  handlerOf(self).handleEvent(code);
}

void OneClickInterAppHandler::handleEvent(std::int32_t) { const HandlerScope scope("handleEvent"); }

BusyGuard::BusyGuard(OneClickInterAppHandler& handler, const char* remoteAppName)
    : m_handler(handler) {
  // A null or empty name means whichever partner is present.
  const bool isMeant =
      !remoteAppName || !*remoteAppName || handler._appLink.isTo(remoteAppName, -1);
  // The depth is raised first, whatever the other conditions say, because the destructor always
  // lowers it. With two nested guards it goes 0, 1, 2, 1, 0: only the first step announces busy
  // and only the last one ready.
  if (handler._busyDepth++ == 0 && isMeant && announce(true)) m_told = handler._appLink.handle();
}

BusyGuard::~BusyGuard() {
  if (--m_handler._busyDepth > 0 || m_told == -1) return;
  // The present link may have changed since the constructor, but ready must go to the partner that
  // was told busy.
  const OneClickInterAppHandler::Hearing hearing(m_handler, m_told);
  announce(false);
}

// Tells the partner, if there is one: being busy is no reason to make a link.
bool BusyGuard::announce(bool busy) {
  if (!m_handler.isLinkStarting() && !m_handler.isLinkStarted()) return false;
  XmlDocument document = XmlDocument::create();
  encodeBusyState(document, busy);
  OneClickInterAppHandler::OutputEntry entry{.data = xmlToString(document, kXmlCompact),
                                             .type = OneClickInterAppHandler::OutputEntry::kMessage,
                                             .partnerName = m_handler.getRemoteAppName(),
                                             .partnerProcessId = m_handler.getRemoteAppProcessId()};
  // Queued directly, since connectAndSend would start a link. While the link is still starting,
  // the entry waits in the queue.
  m_handler.queue(entry);
  return true;
}

}  // namespace Tandema
