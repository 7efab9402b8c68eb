#pragma once

#include <memory>

#include "krInput/Input.h"
#include "krPython/Tunnel.h"
#include "viewing/link/OneClickHandler.h"
#include "viewing/link/OneClickInterAppHandler.h"

namespace krViewing {

// Stands behind the host's OneClickHandler: wakes the viewer when something has come in, and turns
// documents into records. The process has one or none; the static members act on that one.
class OneClickHandlerImpl final : public Tandema::OneClickInterAppHandler {
 public:
  static void create(OneClickHandler& handler, bool useScriptLock);  // ends a former one
  static void destroy(const OneClickHandler& handler);               // if it is that handler's
  ~OneClickHandlerImpl() override;

  // The viewer to wake is known by its queue.
  static void setViewerQueue(krInput::EventQueue* queue);
  static void forgetViewerQueue(const krInput::EventQueue* queue);
  static void dispatchIfRequested();

  static void endMessage(const krString::IString& id);
  static void sendWorkflowFeedback(const FerroWorkflowMessageData* message, bool isFinal,
                                   const krString::IString& text, std::int32_t statusCode);

 private:
  OneClickHandlerImpl(OneClickHandler& handler, bool useScriptLock);

  void handleMessage(const Tandema::XmlDocument& message) override;
  void handleConnectionStateChange() override;
  void triggerDispatchFromMainThread() override;
  void raiseLocalAppWindow() override;

  void handleExecute(const Tandema::XmlDocument& document);
  void handleWorkflow(const Tandema::XmlDocument& document);
  krString::IString openMessage(const void* record);

  kr::map<krString::IString, const void*> _openMessages;  // by id; the records are the host's
  std::unique_ptr<krPython::Tunnel> _scriptLock;
  OneClickHandler& _handler;
};

}  // namespace krViewing
