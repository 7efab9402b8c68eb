// The sending side. Every listener holds the signal it watches, so a count of 1 means that only
// the node is left.
#include "scene/node/NodeSignals.h"

#include "scene/node/NodeExtras.h"
#include "scene/node/keepAlive.h"

namespace krScene {
namespace {

// Creates the signal when it is first asked for. The returned reference adds to the count, so
// dropIfUnwatched leaves the signal alone while a listener holds it.
kr::Reference<NodeSignal> ensure(kr::Reference<NodeSignal>& signal) {
  if (!signal) signal = new NodeSignal;
  return signal;
}

void dropIfUnwatched(kr::Reference<NodeSignal>& signal) {
  if (signal && signal->refs() == 1) signal.reset();
}

}  // namespace

kr::Reference<NodeSignal> Node::getDirtySignal() const { return ensure(extras().dirtySignal); }

kr::Reference<NodeSignal> Node::getBoundingBoxSignal() const {
  return ensure(extras().boundingBoxSignal);
}

kr::Reference<NodeSignal> Node::getDeletionSignal() const {
  return ensure(extras().deletionSignal);
}

kr::Reference<NodeSignal> Node::getBridgeChangedSignal() const {
  return ensure(extras().bridgeChangedSignal);
}

kr::Reference<NodeSignal> Node::get3DTriggerSignal() const {
  return ensure(extras().triggerSignal);
}

void Node::send(const kr::Reference<NodeSignal>& signal) {
  if (!signal) return;
  // A handler may release the node or reset the field that the parameter refers to. These two
  // references keep node and signal alive until the call has returned.
  const auto self = keepAlive(this);
  const kr::Reference<NodeSignal> held = signal;
  held->send(this);
}

// A box that is still unbounded is not announced, so its listeners go on waiting.
void Node::sendBoundingBoxSignal() {
  if (!m_extras || m_box.isUnbounded()) return;
  dropIfUnwatched(m_extras->boundingBoxSignal);
  send(m_extras->boundingBoxSignal);
}

// Losing a bridge sends nothing.
void Node::sendBridgeChangedSignal() {
  if (m_extras && m_bridge) send(m_extras->bridgeChangedSignal);
}

void Node::releaseBridgeChangedSignal() {
  if (m_extras) dropIfUnwatched(m_extras->bridgeChangedSignal);
}

void Node::sendDeletionSignal() {
  if (!m_extras) return;
  send(m_extras->deletionSignal);
  m_extras->deletionSignal.reset();
}

// Drops an unwatched signal first, so one that remains means that somebody besides the node holds
// it.
bool Node::has3DTriggerSignal() {
  if (!m_extras) return false;
  dropIfUnwatched(m_extras->triggerSignal);
  return m_extras->triggerSignal != nullptr;
}

bool Node::send3DTriggerSignal() {
  if (!has3DTriggerSignal()) return false;
  send(m_extras->triggerSignal);
  return true;
}

}  // namespace krScene
