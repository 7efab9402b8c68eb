#pragma once

#include <map>
#include <tuple>
#include <unordered_map>
#include <utility>
#include <vector>

#include "drawbridge/mirror/EffectSource.h"
#include "drawbridge/mirror/TraversalState.h"
#include "drawbridge/mirror/WorldManager.h"
#include "drawbridge/nodes/ChangePackets.h"
#include "scene/node/NodeVisitor.h"

namespace krDrawBridge {

// Brings the worlds up to date with the dirty parts of a scene, and clears the flags that it has
// dealt with. Every leaf gets a render node that lies directly in its world, with the full world
// matrix; groups get none. All that has changed about a node goes into one packet, and the last
// packets wait for WorldManager::syncChanges. A visitor serves one frame.
class UpdateVisitor : public krScene::NodeVisitor {
 public:
  UpdateVisitor(WorldManager& worlds, kr::Reference<EffectSource> effects, bool rtUpdateMode);

  void visit(krScene::Node& root);

  // Marks the nodes dirty again that could not be finished, which a walk cannot do: it would clear
  // the marks on its way up. These are collapses that wait for data and, the first time only,
  // locators whose template had not been mirrored yet. False if there are none.
  bool markWaitingNodes();

  using NodeVisitor::apply;
  void apply(krScene::Node& node) override;
  void apply(krScene::Import& import) override;
  void apply(krScene::LodGroup& group) override;
  void apply(krScene::LodCollapse& collapse) override;
  void apply(krScene::MeshGeometry& mesh) override;
  void apply(krScene::LineGeometry& lines) override;
  void apply(krScene::PointGeometry& point) override;
  void apply(krScene::CircleGeometry& circle) override;
  void apply(krScene::ImageGeometry& image) override;
  void apply(krScene::TextGeometry& text) override;
  void apply(krScene::RpcGeometry& rpc) override;
  void apply(krScene::Locator& locator) override;
  void apply(krScene::Light& light) override;

 private:
  using AppearanceRef = kr::Reference<krScene::Appearance>;
  using BridgeRef = kr::Reference<QVRBridge>;
  using PacketRef = AutoPtr<ChangePacket>;
  using Shadows = std::vector<const krScene::ShadowReceiver*>;

  // What an appearance has come to.
  struct Look {
    AppearanceRef appearance;
    AutoPtr<GraphicScheme> scheme;
    AutoPtr<EffectInstance> effect;
  };

  void visitNode(krScene::Node& node);
  void visitChildren(krScene::Node& parent);
  bool isVisitedElsewhere(const krScene::Node& child, const krScene::Node& parent) const;

  BridgeRef findBridge(krScene::Node& node);
  BridgeRef addRenderNode(krScene::Node& node, AutoPtr<ARenderNode> renderNode);
  void finishNode(krScene::Node& node, QVRBridge* bridge, PacketRef packet = nullptr);
  bool isCut(EffectInstance* effect);
  bool changesShadow(ChangePacket& packet);
  void updateMatrix(ChangePacket& packet) const;
  void updateVisibility(ChangePacket& packet, UpdateObjectManager& manager) const;

  kr::Reference<SharedGeomList> convertMeshGeometry(krScene::MeshGeometry& mesh, int level = -1);
  void updateOnlyLevel(krScene::LodGroup& group, bool isNew, MeshNodeChangePacket& packet);
  void updateLevels(krScene::LodGroup& group, bool isNew, LodNodeChangePacket& packet);
  ARenderNode* createGrip(krScene::Locator& locator);

  // In UpdateVisitorEffects.cpp.
  vec3<float> colorOf(const krScene::Node& node, const vec3<float>& given) const;
  // Without a manager the packet's node is a clone in a group.
  void updateNodeState(const krScene::Node& node, NodeChangePacket& packet,
                       UpdateObjectManager* manager);
  void updateStroke(const krScene::Node& node, const krSupport::ParameterGroup& material,
                    LineNodeChangePacket& packet) const;
  void updateAppearance(const krScene::Node& node, NodeChangePacket& packet,
                        const AppearanceRef& appearance);
  AppearanceRef lookOfPart(const krScene::Node& part);
  const Look& findLook(const krScene::Node& node, const AppearanceRef& appearance);
  void updateRPCAppearance(RPCNodeChangePacket& packet, const AppearanceRef& appearance);
  void addNormalDepthEffects(NodeChangePacket& packet, const AppearanceRef& appearance);
  void updateSelectionEffect(const krScene::Node& node, NodeChangePacket& packet);

  TraversalState m_state;
  WorldManager& m_worlds;
  kr::Reference<EffectSource> m_effects;
  bool m_rtUpdateMode;
  // The last look of each material in each world under the same shadows, which most of its nodes
  // share. Good for one walk, as lights and shadows come and go between two.
  std::map<std::tuple<const krSupport::ParameterGroup*, Shadows, WorldKey>, Look> m_looks;
  struct {
    AppearanceRef ofGroup;
    std::map<Shadows, AppearanceRef> ofParts;
  } m_shadowed;  // the last group's, as its parts share them
  std::unordered_map<const EffectInstance*, bool> m_areCut;
  const krScene::Node* m_root = nullptr;
  std::vector<std::pair<kr::Reference<krScene::Node>, int>> m_waiting;  // with the flag to set
  bool m_locatorsMayWait = true;
};

}  // namespace krDrawBridge
