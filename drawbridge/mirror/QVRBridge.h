#pragma once

#include "drawbridge/mirror/UpdateObjectManager.h"
#include "scene/lod/LodGroup.h"

namespace krDrawBridge {

// Ties a scene node, which owns it, to its render node, whose Owner() it is. When it ends, the
// render node leaves its world.
class QVRBridge : public krScene::Bridge, public IBaseInterface {
 public:
  QVR_INTERFACE(QVRBridge, IBaseInterface, u"krDrawBridge.QVRBridge")
  QVRBridge(krScene::Node& sceneNode, ARenderNode& renderNode);

  // Null when the node is not mirrored, and for the clones in a group.
  static QVRBridge* of(const krScene::Node& node);
  static QVRBridge* of(const ARenderNode& node) { return queryAs<QVRBridge>(node.Owner()); }

  krScene::Node* getSceneNode() const { return m_sceneNode; }
  ARenderNode* getRenderNode() const { return m_renderNode; }
  const kr::Reference<UpdateObjectManager>& getObjectManager() const { return m_manager; }
  void setObjectManager(kr::Reference<UpdateObjectManager> manager) { m_manager = manager; }

  // An outdated render node gets all of its state at the next visit, whatever the scene node's
  // flags say. New ones are, and those that have changed their world or their place in the graph.
  bool isOutdated() const { return m_outdated; }
  void setOutdated(bool on) { m_outdated = on; }
  bool hasAppearance() const { return m_hasAppearance; }  // the render node was given one
  void setHasAppearance(bool on) { m_hasAppearance = on; }

  // Of a level-of-detail group: the render node has all that the levels can give it. The next visit
  // then needn't look at them, unless the group is marked for something else than it inherits.
  bool hasAllLevels() const { return m_hasAllLevels; }
  void setHasAllLevels(bool on) { m_hasAllLevels = on; }

  krSupport::BoundingBox getBoundingBox() override;
  void onUnlinked() override;
  void onStaleChild() override { m_hasAllLevels = false; }

 protected:
  ~QVRBridge() override;

 private:
  AutoPtr<ARenderNode> m_renderNode;
  krScene::Node* m_sceneNode;
  kr::Reference<UpdateObjectManager> m_manager;
  bool m_outdated = true;
  bool m_hasAppearance = false;
  bool m_hasAllLevels = false;
};

// Tells a level-of-detail group which level its LodNode shows.
class QVRLodBridge : public QVRBridge, public krScene::LodBridgeMixin {
 public:
  using QVRBridge::QVRBridge;
  int getCurrentLevel() const override;
};

}  // namespace krDrawBridge
