#pragma once

#include "kr/map.h"
#include "kr/vector.h"
#include "krString/IString.h"
#include "viewing/link/PropertyData.h"

namespace krViewing {

class Viewer;

// A partner asks the host to run a command.
struct OneClickExecuteMessageData {
  krString::IString command;
  krString::IString id;  // given by the link, for `endMessage`
  kr::vector<krString::IString> params;
};

// Of a list or a map only the kind is known.
struct WorkflowPropertyValue {
  Tandema::PropertyKind kind = Tandema::PropertyKind::Bool;
  Tandema::PropertyScalar scalar;
  krString::IString text;
};

// A partner asks for a piece of work and waits for feedback.
struct FerroWorkflowMessageData {
  krString::IString name;
  krString::IString messageId;  // the partner's own
  // As the system knows the sender, whatever the message says. No name: not a known application.
  krString::IString remoteAppName;
  std::int32_t remoteAppProcessId = 0;
  krString::IString id;  // given by the link
  kr::map<krString::IString, WorkflowPropertyValue> properties;
};

// The host's end of the link to partner applications of the same user on this machine. The host
// derives from it, has one at a time, and makes and deletes it while no viewer steps. Its handlers
// run inside `dispatch`, and the other members are called on that thread too; the static ones on
// any.
class OneClickHandler {
 public:
  // With `useScriptLock` the handlers run under the lock of the host's scripts.
  explicit OneClickHandler(bool useScriptLock);
  virtual ~OneClickHandler();
  OneClickHandler(const OneClickHandler&) = delete;
  void operator=(const OneClickHandler&) = delete;

  // A partner can't hand on its right to the foreground, so a window manager may refuse.
  virtual void onRaiseLocalAppWindow() {}
  // The records are the host's from here on: it deletes them.
  virtual void onOneClickExecuteMessage(const OneClickExecuteMessageData*) {}
  virtual void onFerroWorkflowMessage(const FerroWorkflowMessageData*) {}

  // The viewer to wake when something comes in, or null. It counts until the handler ends.
  static void setViewer(Viewer* viewer);
  static void forgetViewer(Viewer* viewer);  // if it is that one
  // Delivers what has come in. Every step of a viewer begins with it.
  static void dispatch();

  void endMessage(const krString::IString& id);
  // They print the text and, with a message, send it to that message's sender. The last two end it.
  void ferroWorkflowProgress(const FerroWorkflowMessageData* message,
                             const krString::IString& text);
  void ferroWorkflowFinished(const FerroWorkflowMessageData* message,
                             const krString::IString& text);
  void ferroWorkflowFailed(const FerroWorkflowMessageData* message, const krString::IString& text);
};

}  // namespace krViewing
