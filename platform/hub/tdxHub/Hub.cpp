// The calls that concern links; Applications.cpp, Xml.cpp and Trace.cpp have the others.
#include "tdxHub/Hub.h"

#include <algorithm>

#include "tdxHub/Exchange.h"

using tdxHub::Link;
using tdxHub::Packet;

namespace {

constexpr TdxHandle kToken = 1;

tdxHub::Exchange& exchange() { return tdxHub::Exchange::instance(); }

template <class Function>
int setCallback(TdxHandle handle, tdxHub::Callbacks<Function> Link::*callbacks, void* user,
                Function function, bool present) {
  return exchange().with(handle, [&](Link& link) {
    return link.process >= 0 && (link.*callbacks).set({user, function}, present);
  });
}

int copyText(const std::string& text, char* buffer, int size) {
  if (!buffer) return int(text.size()) + 1;
  if (size < 1) return 0;
  const std::size_t length = text.copy(buffer, size - 1);
  buffer[length] = 0;
  return int(length) + 1;
}

std::span<const char* const> texts(const char* const* first, int count) {
  return {first, std::size_t(first ? std::max(count, 0) : 0)};
}

}  // namespace

TdxHandle TdxHub_Init_initialize(const char*) {
  exchange().retain();
  return kToken;
}

void TdxHub_Init_finalize(TdxHandle token) {
  if (token == kToken) exchange().release();
}

int TdxHub_Dispatcher_setNotificationCallback(void* user, TdxNotificationCallback function) {
  return exchange().setNotification(user, function, true);
}

int TdxHub_Dispatcher_clearNotificationCallback(void* user, TdxNotificationCallback function) {
  return exchange().setNotification(user, function, false);
}

int TdxHub_Dispatcher_dispatch() { return exchange().dispatch(); }

int TdxHub_AppLink_startServerOnPort(std::uint16_t port) {
  return port == 0 && exchange().startServer();
}

void TdxHub_AppLink_stopServer() { exchange().stopServer(); }

int TdxHub_AppLink_addLinkStartedCallback(void* user, TdxLinkStartedCallback function) {
  return exchange().setLinkStarted(user, function, true);
}

int TdxHub_AppLink_removeLinkStartedCallback(void* user, TdxLinkStartedCallback function) {
  return exchange().setLinkStarted(user, function, false);
}

int TdxHub_AppLink_addMessageCallback(TdxHandle link, void* user, TdxMessageCallback function) {
  return setCallback(link, &Link::onMessage, user, function, true);
}

int TdxHub_AppLink_removeMessageCallback(TdxHandle link, void* user, TdxMessageCallback function) {
  return setCallback(link, &Link::onMessage, user, function, false);
}

int TdxHub_AppLink_addFeedbackCallback(TdxHandle link, void* user, TdxFeedbackCallback function) {
  return setCallback(link, &Link::onFeedback, user, function, true);
}

int TdxHub_AppLink_removeFeedbackCallback(TdxHandle link, void* user,
                                          TdxFeedbackCallback function) {
  return setCallback(link, &Link::onFeedback, user, function, false);
}

int TdxHub_AppLink_addEventCallback(TdxHandle link, void* user, TdxEventCallback function) {
  return setCallback(link, &Link::onEvent, user, function, true);
}

int TdxHub_AppLink_removeEventCallback(TdxHandle link, void* user, TdxEventCallback function) {
  return setCallback(link, &Link::onEvent, user, function, false);
}

int TdxHub_AppLink_getState(TdxHandle handle) {
  return exchange().with(handle, [](const Link& link) {
    if (link.phase == Link::kAwaited) return kTdxStarting;
    return link.phase == Link::kOpen || link.undelivered > 0 ? kTdxStarted : kTdxStopped;
  });
}

int TdxHub_AppLink_start(TdxHandle link, std::int32_t) { return exchange().start(link); }

int TdxHub_AppLink_stop(TdxHandle link) { return exchange().stop(link); }

int TdxHub_AppLink_getInitiator(TdxHandle handle) {
  return exchange().with(handle, [](const Link& link) { return link.remotelyStarted; });
}

std::int32_t TdxHub_AppLink_getRemoteAppProcessId(TdxHandle handle) {
  return exchange().with(handle, [](const Link& link) { return link.process; });
}

int TdxHub_AppLink_getRemoteAppName(TdxHandle handle, char* buffer, int size) {
  return exchange().with(handle,
                         [&](const Link& link) { return copyText(link.name, buffer, size); });
}

int TdxHub_AppLink_getRemoteAddress(TdxHandle link, char* buffer, int size) {
  return copyText(TdxHub_AppLink_getRemoteAppProcessId(link) >= 0 ? "localhost" : "", buffer, size);
}

TdxHandle TdxHub_AppLink_getRemoteAppLink(const char*, const char*, std::uint16_t) { return -1; }

int TdxHub_AppLink_getExistingAppLinks(TdxHandle info, TdxHandle* links, int capacity) {
  const std::vector<TdxHandle> found = exchange().findLinks(tdxHub::applicationNamedBy(info));
  const int count = int(found.size());
  if (links) std::copy_n(found.begin(), std::clamp(capacity, 0, count), links);
  return count;
}

int TdxHub_AppLink_sendMessage(TdxHandle link, const char* text, std::uint64_t size) {
  return text && exchange().send(link, Packet::kMessage, {text, size});
}

int TdxHub_AppLink_sendFeedback(TdxHandle link, const char* text) {
  return text && exchange().send(link, Packet::kFeedback, text);
}

int TdxHub_AppLink_sendEvent(TdxHandle link, std::int32_t code) {
  return exchange().send(link, Packet::kEvent, Packet::ofEvent(code).bytes);
}

TdxHandle TdxHub_AppProcess_start(TdxHandle info, const char* const* arguments, int argumentCount,
                                  const char* const* environment, int environmentCount) {
  return exchange().launch(tdxHub::applicationNamedBy(info), texts(arguments, argumentCount),
                           texts(environment, environmentCount));
}
