/*
 * Wraps the calls of the hub's C interface in values, strings and vectors. Lists and texts are
 * fetched by asking for the size first and then for the content. A link passes its calls on to its
 * handle; a managed one also records the callbacks added through it, so that release can take them
 * back before it stops the link. Links returned from here are unmanaged, so dropping one leaves
 * the connection as it is until the caller has set it managed.
 */
#include "viewing/link/AppLink.h"

#include <algorithm>

namespace Tandema {
namespace {

// Asks for the count, then for the items. There may be more or fewer by then.
template <class Item, class Query>
std::vector<Item> askTwice(Query query) {
  // A negative answer counts as an empty list, and then there is no second call.
  std::vector<Item> items(std::max(query(nullptr, 0), 0));
  const int capacity = int(items.size());
  // If 5 were announced and the second answer is 7, the 5 that had room are kept; if it is 3, the
  // two unused places are cut off.
  if (capacity > 0) items.resize(std::clamp(query(items.data(), capacity), 0, capacity));
  return items;
}

std::string textOf(TdxHandle link, int (*query)(TdxHandle, char*, int)) {
  const auto text = askTwice<char>([&](char* out, int size) { return query(link, out, size); });
  // The last character is the terminating null, which the count includes: "abc" comes as 4
  // characters and leaves as 3.
  return text.empty() ? std::string() : std::string(text.begin(), text.end() - 1);
}

// The pointers are borrowed from the strings, which must neither change nor go away while the
// pointers are in use.
std::vector<const char*> pointersTo(const std::vector<std::string>& texts) {
  std::vector<const char*> pointers;
  for (const std::string& text : texts) pointers.push_back(text.c_str());
  return pointers;
}

}  // namespace

AppInfo::Version AppInfo::version() const {
  Version numbers{};
  // The numbers start at zero, so what the hub doesn't fill in reads as 0.
  TdxHub_AppInfo_getNumericVersion(m_handle, numbers.data(), int(numbers.size()));
  return numbers;
}

std::vector<AppInfo> AppDir::getAllInfos() {
  const auto handles = askTwice<TdxHandle>(TdxHub_AppDir_getAllInfos);
  return std::vector<AppInfo>(handles.begin(), handles.end());
}

AppLink AppProcess::start(const AppInfo& info, const std::vector<std::string>& arguments,
                          const Environment& environment) {
  // The joined strings, such as "LANG=en", need a home of their own, because the call gets only
  // pointers into them. The temporary arrays of pointers last until the call has returned.
  std::vector<std::string> variables;
  for (const auto& [name, value] : environment) variables.push_back(name + '=' + value);
  return AppLink(TdxHub_AppProcess_start(info.handle(), pointersTo(arguments).data(),
                                         int(arguments.size()), pointersTo(variables).data(),
                                         int(variables.size())));
}

std::vector<AppLink> AppLink::getExistingAppLinks(const AppInfo& info) {
  const auto handles = askTwice<TdxHandle>([&](TdxHandle* out, int capacity) {
    return TdxHub_AppLink_getExistingAppLinks(info.handle(), out, capacity);
  });
  return std::vector<AppLink>(handles.begin(), handles.end());
}

AppLink AppLink::getRemoteAppLink(const char* name, const char* address, std::uint16_t port) {
  return AppLink(TdxHub_AppLink_getRemoteAppLink(name, address, port));
}

void AppLink::assign(TdxHandle handle) {
  // This must come before the new handle is stored, since release works on the one still held. The
  // managed flag stays as it is, so a managed object manages the new link too.
  release();
  m_handle = handle;
}

// Callbacks added before the link became managed are not recorded, so release won't remove them.
// Turning it off only drops the records: the callbacks stay with the hub and the link goes on.
void AppLink::setManaged(bool managed) {
  m_managed = managed;
  if (!managed) forgetCallbacks();
}

void AppLink::release() {
  if (!m_managed) return;
  for (const auto& [user, function] : m_messageCallbacks)
    TdxHub_AppLink_removeMessageCallback(m_handle, user, function);
  for (const auto& [user, function] : m_eventCallbacks)
    TdxHub_AppLink_removeEventCallback(m_handle, user, function);
  for (const auto& [user, function] : m_feedbackCallbacks)
    TdxHub_AppLink_removeFeedbackCallback(m_handle, user, function);
  // With the records emptied, a second release, such as the one in the destructor, doesn't remove
  // the same callbacks again.
  forgetCallbacks();
  TdxHub_AppLink_stop(m_handle);
}

void AppLink::forgetCallbacks() {
  m_messageCallbacks.clear();
  m_eventCallbacks.clear();
  m_feedbackCallbacks.clear();
}

void AppLink::addMessageCallback(void* user, TdxMessageCallback function) {
  if (m_managed) m_messageCallbacks.emplace(user, function);
  TdxHub_AppLink_addMessageCallback(m_handle, user, function);
}

void AppLink::removeMessageCallback(void* user, TdxMessageCallback function) {
  // Erasing a pair that was never recorded does nothing, so this also serves an unmanaged link.
  // The hub is told in either case.
  m_messageCallbacks.erase({user, function});
  TdxHub_AppLink_removeMessageCallback(m_handle, user, function);
}

void AppLink::addEventCallback(void* user, TdxEventCallback function) {
  if (m_managed) m_eventCallbacks.emplace(user, function);
  TdxHub_AppLink_addEventCallback(m_handle, user, function);
}

void AppLink::removeEventCallback(void* user, TdxEventCallback function) {
  m_eventCallbacks.erase({user, function});
  TdxHub_AppLink_removeEventCallback(m_handle, user, function);
}

void AppLink::addFeedbackCallback(void* user, TdxFeedbackCallback function) {
  if (m_managed) m_feedbackCallbacks.emplace(user, function);
  TdxHub_AppLink_addFeedbackCallback(m_handle, user, function);
}

void AppLink::removeFeedbackCallback(void* user, TdxFeedbackCallback function) {
  m_feedbackCallbacks.erase({user, function});
  TdxHub_AppLink_removeFeedbackCallback(m_handle, user, function);
}

bool AppLink::isTo(const std::string& name, std::int32_t processId) const {
  // The process id is asked for only if the name matches and the caller wants a certain instance.
  return name == remoteAppName() && (processId < 0 || processId == remoteProcessId());
}

// Empty if the hub reports no characters.
std::string AppLink::remoteAppName() const {
  return textOf(m_handle, TdxHub_AppLink_getRemoteAppName);
}

std::string AppLink::remoteAddress() const {
  return textOf(m_handle, TdxHub_AppLink_getRemoteAddress);
}

}  // namespace Tandema
