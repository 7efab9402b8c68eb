#include "viewing/link/OneClickHandler.h"

#include "viewing/link/OneClickHandlerImpl.h"
#include "viewing/viewer/Viewer.h"

namespace krViewing {
namespace {

constexpr std::int32_t kSucceeded = 0, kFailed = -1;

void report(const FerroWorkflowMessageData* message, bool isFinal, const krString::IString& text,
            std::int32_t statusCode) {
  OneClickHandlerImpl::sendWorkflowFeedback(message, isFinal, text, statusCode);
  if (message && isFinal) OneClickHandlerImpl::endMessage(message->id);
}

}  // namespace

OneClickHandler::OneClickHandler(bool useScriptLock) {
  OneClickHandlerImpl::create(*this, useScriptLock);
}

OneClickHandler::~OneClickHandler() { OneClickHandlerImpl::destroy(*this); }

void OneClickHandler::setViewer(Viewer* viewer) {
  OneClickHandlerImpl::setViewerQueue(viewer ? &viewer->getEventQueue() : nullptr);
}

void OneClickHandler::forgetViewer(Viewer* viewer) {
  if (viewer) OneClickHandlerImpl::forgetViewerQueue(&viewer->getEventQueue());
}

void OneClickHandler::dispatch() { OneClickHandlerImpl::dispatchIfRequested(); }

void OneClickHandler::endMessage(const krString::IString& id) {
  OneClickHandlerImpl::endMessage(id);
}

void OneClickHandler::ferroWorkflowProgress(const FerroWorkflowMessageData* message,
                                            const krString::IString& text) {
  report(message, false, text, kSucceeded);
}

void OneClickHandler::ferroWorkflowFinished(const FerroWorkflowMessageData* message,
                                            const krString::IString& text) {
  report(message, true, text, kSucceeded);
}

void OneClickHandler::ferroWorkflowFailed(const FerroWorkflowMessageData* message,
                                          const krString::IString& text) {
  report(message, true, text, kFailed);
}

}  // namespace krViewing
