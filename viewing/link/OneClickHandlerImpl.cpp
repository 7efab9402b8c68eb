#include "viewing/link/OneClickHandlerImpl.h"

#include <unistd.h>

#include <cstdio>
#include <mutex>
#include <thread>
#include <utility>

#include "krOS/Uuid.h"
#include "support/application/ApplicationSettings.h"
#include "viewing/link/LinkTrace.h"
#include "viewing/link/MessageDocuments.h"

namespace krViewing {
namespace {

using krString::IString;

const Tandema::TraceLevel kTrace("OneClickHandler", "OneClickHandler");

struct FrontScope : Tandema::TraceScope {
  explicit FrontScope(Tandema::TraceLevel::Lead operation)
      : TraceScope(kTrace, "krViewing::OneClickHandlerImpl::", operation) {}
};

// The mutex guards the variables below it and is never held while the host runs: a script that
// names the viewer holds the script lock, which a dispatch on another thread may be waiting for.
std::mutex sMutex;
OneClickHandlerImpl* sImpl = nullptr;
krInput::EventQueue* sViewerQueue = nullptr;
bool sDispatchRequested = false;
std::thread::id sDispatchingThread;

OneClickHandlerImpl* currentImpl() {
  std::lock_guard lock(sMutex);
  return sImpl;
}

// Called under the mutex.
void wakeViewerIfRequested() {
  if (sDispatchRequested && sViewerQueue)
    sViewerQueue->queueEvent(new krInput::Event(krInput::kActivity, 0));
}

IString fromUtf8(const std::string& text) { return IString(text.c_str(), krString::kUTF8); }

}  // namespace

OneClickHandlerImpl::OneClickHandlerImpl(OneClickHandler& handler, bool useScriptLock)
    : OneClickInterAppHandler(0), _handler(handler) {
  if (useScriptLock)
    _scriptLock = std::make_unique<krPython::Tunnel>(
        krSupport::ApplicationSettings::instance().getPythonHome());
}

OneClickHandlerImpl::~OneClickHandlerImpl() { stopListening(); }

void OneClickHandlerImpl::create(OneClickHandler& handler, bool useScriptLock) {
  auto* made = new OneClickHandlerImpl(handler, useScriptLock);
  if (const OneClickHandlerImpl* former = currentImpl()) destroy(former->_handler);
  {
    std::lock_guard lock(sMutex);
    sImpl = made;
  }
  made->startListening();
}

void OneClickHandlerImpl::destroy(const OneClickHandler& handler) {
  std::unique_lock lock(sMutex);
  if (!sImpl || &sImpl->_handler != &handler) return;
  const OneClickHandlerImpl* ending = std::exchange(sImpl, nullptr);
  sViewerQueue = nullptr;
  lock.unlock();  // the hub's thread may be waiting for it, and the destructor for that thread
  delete ending;
  lock.lock();
  sDispatchRequested = false;
}

void OneClickHandlerImpl::setViewerQueue(krInput::EventQueue* queue) {
  std::lock_guard lock(sMutex);
  if (!sImpl) return;
  sViewerQueue = queue;
  wakeViewerIfRequested();
}

void OneClickHandlerImpl::forgetViewerQueue(const krInput::EventQueue* queue) {
  std::lock_guard lock(sMutex);
  if (sViewerQueue == queue) sViewerQueue = nullptr;
}

void OneClickHandlerImpl::triggerDispatchFromMainThread() {
  const FrontScope scope("triggerDispatchFromMainThread");
  std::lock_guard lock(sMutex);
  sDispatchRequested = true;
  wakeViewerIfRequested();
}

// A handler may dispatch again. Another thread leaves the request standing, and the viewer is
// woken for it when this dispatch is over.
void OneClickHandlerImpl::dispatchIfRequested() {
  std::unique_lock lock(sMutex);
  const std::thread::id self = std::this_thread::get_id();
  const bool isFree = sDispatchingThread == std::thread::id() || sDispatchingThread == self;
  if (!sImpl || !sDispatchRequested || !isFree) return;
  sDispatchRequested = false;
  OneClickHandlerImpl& impl = *sImpl;

  struct Turn {
    ~Turn() {
      std::lock_guard lock(sMutex);
      sDispatchingThread = former;
      wakeViewerIfRequested();
    }
    std::thread::id former;
  } turn{std::exchange(sDispatchingThread, self)};
  lock.unlock();
  impl.dispatch();
}

void OneClickHandlerImpl::handleMessage(const Tandema::XmlDocument& message) {
  const FrontScope scope("handleMessage");
  if (isOneClickExecute(message))
    handleExecute(message);
  else if (isApplicationMessage(message))
    handleWorkflow(message);
}

IString OneClickHandlerImpl::openMessage(const void* record) {
  krOS::Uuid uuid;
  uuid.generate();
  const IString id(uuid.asString(), krString::kMultibyte);
  _openMessages.insert(id, record);
  return id;
}

void OneClickHandlerImpl::endMessage(const IString& id) {
  if (OneClickHandlerImpl* impl = currentImpl()) impl->_openMessages.eraseMatching(id);
}

void OneClickHandlerImpl::handleExecute(const Tandema::XmlDocument& document) {
  std::string command;
  std::vector<std::string> parameters;
  decodeOneClickExecute(document, command, parameters);

  auto record = std::make_unique<OneClickExecuteMessageData>();
  record->command = fromUtf8(command);
  for (const std::string& parameter : parameters) record->params.append(fromUtf8(parameter));
  record->id = openMessage(record.get());
  const krPython::Tunnel::Lock lock(_scriptLock.get());
  _handler.onOneClickExecuteMessage(record.release());
}

void OneClickHandlerImpl::handleWorkflow(const Tandema::XmlDocument& document) {
  Tandema::ApplicationMessageData message;
  decodeApplicationMessage(document, message);

  auto record = std::make_unique<FerroWorkflowMessageData>();
  record->name = fromUtf8(message.Name);
  record->messageId = fromUtf8(message.Id);
  record->remoteAppName = fromUtf8(getRemoteAppName());
  record->remoteAppProcessId = getRemoteAppProcessId();
  for (const auto& [name, value] : message.Data)
    record->properties[fromUtf8(name)] = {value.kind, value.scalar, fromUtf8(value.text)};
  record->id = openMessage(record.get());
  const krPython::Tunnel::Lock lock(_scriptLock.get());
  _handler.onFerroWorkflowMessage(record.release());
}

void OneClickHandlerImpl::raiseLocalAppWindow() {
  const FrontScope scope("raiseLocalAppWindow");
  const krPython::Tunnel::Lock lock(_scriptLock.get());
  _handler.onRaiseLocalAppWindow();
}

void OneClickHandlerImpl::handleConnectionStateChange() {
  const FrontScope scope("handleConnectionStateChange");
}

void OneClickHandlerImpl::sendWorkflowFeedback(const FerroWorkflowMessageData* message,
                                               bool isFinal, const IString& text,
                                               std::int32_t statusCode) {
  std::printf("%s\n", text.asUTF8());
  std::fflush(stdout);
  OneClickHandlerImpl* impl = currentImpl();
  if (!message || !impl) return;
  auto document = Tandema::XmlDocument::create();
  encodeWorkflowFeedback(getpid(), isFinal, message->messageId.asUTF8(), text.asUTF8(), statusCode,
                         document);
  impl->sendFeedback(xmlToString(document, Tandema::kXmlCompact).c_str(),
                     {message->remoteAppName.asUTF8(), message->remoteAppProcessId});
}

}  // namespace krViewing
