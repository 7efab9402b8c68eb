#pragma once

#include "support/objects/BoundingBox.h"
#include "support/objects/Thing.h"
#include "support/paging/Signal.h"

namespace krScene {

// The renderer's peer of a node. Its deletion signal is sent by the thread that lets go last.
class Bridge : public kr::Thing, public krSupport::DeletionSignaller<Bridge> {
 public:
  // The box that the node may adopt; unbounded while there is none. Nodes cache it, so whoever
  // changes it calls the node's dirtyBoundingBox(true, false).
  virtual krSupport::BoundingBox getBoundingBox() = 0;

  // The node, or one above it, has been taken out of a group. The graph is being edited: take note
  // of it, no more.
  virtual void onUnlinked() {}

  // A mesh that is a child of the node has to be converted anew. Nothing else may mark the node.
  virtual void onStaleChild() {}

  // If not, the node moves the box by the world matrix of its parent.
  bool isWorldspaceBoundingBox() const { return m_worldspaceBoundingBox; }
  void setIsWorldspaceBoundingBox(bool on) { m_worldspaceBoundingBox = on; }

 protected:
  ~Bridge() override { sendDeletionSignal(); }

 private:
  bool m_worldspaceBoundingBox = true;
};

// Reports a box that somebody stored in it.
class BoundingBoxBridge : public Bridge {
 public:
  krSupport::BoundingBox getBoundingBox() override { return m_box; }
  void setBoundingBox(const krSupport::BoundingBox& box) { m_box = box; }

 private:
  krSupport::BoundingBox m_box;
};

}  // namespace krScene
