#pragma once

#include <array>
#include <optional>
#include <utility>
#include <vector>

#include "drawbridge/nodes/LodNode.h"

// The changes of render nodes. Ask a node for a packet (NewChangePacket), set the change word, fill
// in what that announces and hand the packet to the object manager of the node's world. That merges
// the packets of a node, the later values winning, and applies the result at its next SyncChanges.
namespace krDrawBridge {

class TextNode;

inline void announce(IChangePacket& packet, unsigned changes) {
  packet.Changes(packet.Changes() | changes);
}

// With kChangeEffects the packet's effects replace the node's, and with kChangeSelect or
// kChangeDeselect the selection effect does. Only the main effect must not be null: it then stays.
class NodeChangePacket : public ChangePacket {
 public:
  QVR_INTERFACE(NodeChangePacket, ChangePacket, u"krDrawBridge.NodeChangePacket")
  using ChangePacket::ChangePacket;

  EffectInstance* effectInst() const { return m_effect; }
  void setEffectInst(EffectInstance* instance) { m_effect = instance; }
  EffectInstance* selectionEffectInst() const { return m_selectionEffect; }
  void setSelectionEffectInst(EffectInstance* instance) { m_selectionEffect = instance; }
  EffectInstance* ssaoNormalDepthInst() const { return m_normalDepthEffect; }
  void setSSAONormalDepthInst(EffectInstance* instance) { m_normalDepthEffect = instance; }
  EffectInstance* nprNormalDepthIDInst() const { return m_normalDepthIdEffect; }
  void setNPRNormalDepthIDInst(EffectInstance* instance) { m_normalDepthIdEffect = instance; }

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  AutoPtr<EffectInstance> m_effect, m_selectionEffect, m_normalDepthEffect, m_normalDepthIdEffect;
};

// Hiding and showing reach all nodes below the group.
class GroupNodeChangePacket : public GroupChangePacket {
 public:
  QVR_INTERFACE(GroupNodeChangePacket, GroupChangePacket, u"krDrawBridge.GroupNodeChangePacket")
  using GroupChangePacket::GroupChangePacket;

  bool UpdateNode() override;
};

class MeshNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(MeshNodeChangePacket, NodeChangePacket, u"krDrawBridge.MeshNodeChangePacket")
  using NodeChangePacket::NodeChangePacket;

  // For kChangeGeometry; null empties the node.
  void setRenderGeoms(kr::Reference<SharedGeomList> list) { m_geometry = std::move(list); }

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  kr::Reference<SharedGeomList> m_geometry;
};

// Has a change word of its own, whose steps are applied in the order clear, resize, add, priority,
// lock. Merged toggles of the lock toggle once.
class LodNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(LodNodeChangePacket, NodeChangePacket, u"krDrawBridge.LodNodeChangePacket")
  enum LodChange : unsigned {
    LodAddDetails = 0x1,
    LodClear = 0x2,
    LodResize = 0x4,
    LodSetPriority = 0x8,
    LodToggleLock = 0x10,
  };

  explicit LodNodeChangePacket(ARenderNode* node, unsigned lodChanges = 0)
      : NodeChangePacket(node), m_lodChanges(lodChanges) {}

  // Each announces itself in that word.
  void queueDetail(int level, kr::Reference<SharedGeomList> list);
  void setSize(int levels);
  void setPriority(LodNode::LodPriority priority);

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  std::vector<std::pair<int, kr::Reference<SharedGeomList>>> m_details;  // each with its level
  LodNode::LodPriority m_priority = LodNode::kNormal;
  unsigned m_lodChanges;
  int m_size = 0;
};

class ImageNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(ImageNodeChangePacket, NodeChangePacket, u"krDrawBridge.ImageNodeChangePacket")
  using NodeChangePacket::NodeChangePacket;

  // Goes into "SwatchTexture" and "SwatchSampler" of the effect that the node has.
  void setSwatchTexture(TextureInstance* texture) { m_swatch = texture; }

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  AutoPtr<TextureInstance> m_swatch;
};

class RPCNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(RPCNodeChangePacket, NodeChangePacket, u"krDrawBridge.RPCNodeChangePacket")
  using NodeChangePacket::NodeChangePacket;

  void setEnvMapInst(TextureInstance* map) { m_environmentMap = map; }  // for kChangeScheme

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  AutoPtr<TextureInstance> m_environmentMap;
};

// A new matrix is raised by the height of the text, which then stands on its origin. So a packet
// that may change the height needs one too.
class TextNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(TextNodeChangePacket, NodeChangePacket, u"krDrawBridge.TextNodeChangePacket")
  using NodeChangePacket::NodeChangePacket;

  struct Block {
    int alignment = 0;  // of TextGeometry::Alignment
    vec4<float> color{};
    float height = 0;
    float width = 0;  // if above 0, a text of this packet is cut to it and ends in "..."
  };

  void setText(const IString& text) { m_text = text; }
  void setFont(const IString& font) { m_font = font; }
  void setBlock(const Block& block) { m_block = block; }

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  void applyStyle(TextNode& node) const;
  void applyText(TextNode& node) const;
  bool textFitsWidth(const TextNode& node) const;

  std::optional<IString> m_text, m_font;
  std::optional<Block> m_block;
};

class LineNodeChangePacket : public NodeChangePacket {
 public:
  QVR_INTERFACE(LineNodeChangePacket, NodeChangePacket, u"krDrawBridge.LineNodeChangePacket")
  using NodeChangePacket::NodeChangePacket;

  void setWeight(float pixels) { m_weight = pixels; }
  void setColor(double r, double g, double b, double a) { m_color = {r, g, b, a}; }  // 0 to 1
  void setRenderGeometry(IRenderGeom* geometry) { m_geometry = geometry; }  // for kChangeGeometry

  bool UpdateNode() override;
  IChangePacket& MergeChanges(IChangePacket& later) override;

 private:
  std::optional<float> m_weight;
  std::optional<std::array<double, 4>> m_color;
  AutoPtr<IRenderGeom> m_geometry;
};

}  // namespace krDrawBridge
