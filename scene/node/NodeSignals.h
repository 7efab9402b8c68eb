#pragma once

#include "scene/node/Node.h"
#include "support/paging/SignalListener.h"

// Listeners to the five signals of nodes. Each watches any number of nodes without holding them
// and is called on the thread that changes the node, inside the script lock if it asks for that.
// A one-shot listener stops watching a node just before its handler runs. Monitoring and
// cancelling tell whether they changed anything.
namespace krScene {

using NodeSignalListener = krSupport::SignalListener<Node>;

// Hears nothing of a node while its kDirtyQuietSomething is set, as it is in a new one.
class NodeDirtyListener : public NodeSignalListener {
 public:
  explicit NodeDirtyListener(bool useScriptLock = false)
      : NodeSignalListener(false, useScriptLock) {}

  bool monitorDirty(const Node& node) { return monitorSignal(node); }
  bool cancelMonitoredDirty(const Node& node) { return cancelMonitoredSignal(node); }
  void clearMonitoredDirty() { clearMonitoredSignals(); }
  int getMonitoredDirtyCount() const { return getMonitoredSignalCount(); }

  virtual void onNodeDirty(Node* node) = 0;

 private:
  kr::Reference<NodeSignal> getSignal(const Node& node) override { return node.getDirtySignal(); }
  void onSignalCallback(Node* node) override { onNodeDirty(node); }
};

// The node still has its id, appearance and bridge, but may not be held any more.
class NodeDeletionListener : public NodeSignalListener {
 public:
  explicit NodeDeletionListener(bool useScriptLock = false)
      : NodeSignalListener(true, useScriptLock) {}

  bool monitorDeletion(const Node& node) { return monitorSignal(node); }
  bool cancelMonitoredDeletion(const Node& node) { return cancelMonitoredSignal(node); }
  void clearMonitoredDeletions() { clearMonitoredSignals(); }
  int getMonitoredDeletionCount() const { return getMonitoredSignalCount(); }

  virtual void onNodeDeleted(Node* node) = 0;

 private:
  kr::Reference<NodeSignal> getSignal(const Node& node) override {
    return node.getDeletionSignal();
  }
  void onSignalCallback(Node* node) override { onNodeDeleted(node); }
};

// Called when a box has been computed or set.
class NodeBoundingBoxListener : public NodeSignalListener {
 public:
  explicit NodeBoundingBoxListener(bool acceptZeroBox = false, bool oneShot = true,
                                   bool useScriptLock = false)
      : NodeSignalListener(oneShot, useScriptLock), m_acceptZeroBox(acceptZeroBox) {}

  bool monitorBoundingBox(const Node& node) { return monitorSignal(node); }
  bool cancelMonitoredBoundingBox(const Node& node) { return cancelMonitoredSignal(node); }
  void clearMonitoredBoundingBoxes() { clearMonitoredSignals(); }
  int getMonitoredBoundingBoxCount() const { return getMonitoredSignalCount(); }

  virtual void onNodeBoundingBoxChanged(Node* node) = 0;

 private:
  kr::Reference<NodeSignal> getSignal(const Node& node) override {
    return node.getBoundingBoxSignal();
  }
  void onSignalCallback(Node* node) override { onNodeBoundingBoxChanged(node); }
  bool invokeCallback(Node& node) const override {
    krSupport::BoundingBox box;
    node.getBoundingBox(box);
    return m_acceptZeroBox || !box.isZero();
  }

  bool m_acceptZeroBox;
};

// Called when a node has got a bridge.
class NodeBridgeChangedListener : public NodeSignalListener {
 public:
  explicit NodeBridgeChangedListener(bool oneShot = true, bool useScriptLock = false)
      : NodeSignalListener(oneShot, useScriptLock) {}

  bool monitorBridge(const Node& node) { return monitorSignal(node); }
  bool cancelMonitoredBridge(const Node& node) { return cancelMonitoredSignal(node); }
  void clearMonitoredBridges() { clearMonitoredSignals(); }
  int getMonitoredBridgeCount() const { return getMonitoredSignalCount(); }

  virtual void onNodeBridgeChanged(Node* node) = 0;

 private:
  kr::Reference<NodeSignal> getSignal(const Node& node) override {
    return node.getBridgeChangedSignal();
  }
  void onSignalCallback(Node* node) override { onNodeBridgeChanged(node); }
  bool invokeCallback(Node& node) const override { return node.getBridge() != nullptr; }
};

// Called by Node::send3DTriggerSignal.
class Node3dTriggerListener : public NodeSignalListener {
 public:
  explicit Node3dTriggerListener(bool useScriptLock = false)
      : NodeSignalListener(false, useScriptLock) {}

  bool monitor3dTrigger(const Node& node) { return monitorSignal(node); }
  bool cancelMonitored3dTrigger(const Node& node) { return cancelMonitoredSignal(node); }
  void clearMonitored3dTriggers() { clearMonitoredSignals(); }
  int getMonitored3dTriggerCount() const { return getMonitoredSignalCount(); }

  virtual void onNode3dTrigger(Node* node) = 0;

 private:
  kr::Reference<NodeSignal> getSignal(const Node& node) override {
    return node.get3DTriggerSignal();
  }
  void onSignalCallback(Node* node) override { onNode3dTrigger(node); }
};

}  // namespace krScene
