// The part of the UpdateVisitor that decides how nodes look.
#include "drawbridge/mirror/UpdateVisitor.h"
#include "drawbridge/nodes/LeafNodes.h"
#include "drawbridge/nodes/RPCNode.h"
#include "qvr/Textures.h"
#include "scene/appearance/MaterialCatalog.h"
#include "support/application/SystemInformation.h"
#include "support/parameters/ParameterConstants.h"

namespace krDrawBridge {

using krScene::Appearance;
using krScene::MaterialCatalog;
using krScene::Node;
using krScene::ObjectProperties;
using krSupport::ParameterConstants;

namespace {

// What lies in the other worlds is drawn over the finished picture, in display values.
bool holdsLightValues(WorldType type) {
  switch (type) {
    case kOverlayWorld:
    case kCrossSectionWorld:
    case kCrossSectionOutlineWorld:
    case kManipulatorWorld:
    case kLocatorWorld:
    case kSceneWidgetWorld:
      return false;
    default:
      return true;
  }
}

// Effects that are made during its life take colours as they are, not as light.
class DisplayColors {
 public:
  explicit DisplayColors(bool on) : m_switches(on && krQVR::isLinearizingInput()) {
    if (m_switches) linearizeInput(false);
  }
  DisplayColors(const DisplayColors&) = delete;
  ~DisplayColors() {
    if (m_switches) linearizeInput(true);
  }

 private:
  static void linearizeInput(bool on) {
    krSupport::SystemInformation::instance().setConfigSwitch(
        ParameterConstants::instance()[ParameterConstants::kLinearizeInput], on);
  }
  const bool m_switches;
};

// Keeps of all that the appearance says only what decides where the surface is and which way it
// faces. So few effects serve the whole scene.
kr::Reference<Appearance> normalDepthAppearance(const Appearance& source) {
  const kr::Reference<Appearance> appearance = new Appearance;
  appearance->setMaterial(MaterialCatalog::instance().getNormalAndDepthMaterial());
  if (const auto properties = source.getObjectProperties()) {
    const auto own = appearance->createObjectProperties(u"", u"");
    for (const int word : {ParameterConstants::kNormal, ParameterConstants::kSided})
      if (const auto parameter = properties->getParameterByConstant(word))
        own->addParameter(parameter);
  }
  appearance->setStyleProperties(source.getStyleProperties());
  appearance->setClipLightMap(source.getClipLightMap());
  return appearance;
}

kr::Reference<ObjectProperties> withOcclusion(const kr::Reference<ObjectProperties>& look,
                                              const ObjectProperties& baked) {
  const kr::Reference<ObjectProperties> all =
      look ? new ObjectProperties(*look)
           : new ObjectProperties(u"", ObjectProperties::getDrawType());
  for (const int word :
       {ParameterConstants::kOcclusionSource, ParameterConstants::kOcclusionTexture,
        ParameterConstants::kOcclusionEnable, ParameterConstants::kOcclusionFactor,
        ParameterConstants::kOcclusionColor})
    if (const auto parameter = baked.getParameterByConstant(word)) {
      all->removeParameterByName(parameter->getName());
      all->addParameter(parameter);
    }
  return all;
}

// Of the environment, and of each light that the look has.
std::vector<const krScene::ShadowReceiver*> shadowsOn(const Appearance& part,
                                                      const Appearance& look) {
  if (!part.hasShadowing()) return {};
  std::vector<const krScene::ShadowReceiver*> shadows = {part.getEnvShadowing().get()};
  for (const auto& light : look.getLightMap())
    shadows.push_back(part.getShadowing(light.first).get());
  return shadows;
}

Appearance::Material selectionMaterial(const TraversalState& state, const Node& node) {
  MaterialCatalog& catalog = MaterialCatalog::instance();
  if (!state.isVisible()) return nullptr;
  if (state.isHighlighted()) return catalog.getHighlightMaterial();
  if (state.isAffected()) return catalog.getAffectedMaterial();
  if (!state.isSelected()) return nullptr;
  return node.hasProperty(Node::kSelected) ? catalog.getSelectedMaterial()
                                           : catalog.getSelectedParentMaterial();
}

}  // namespace

// Turns a colour on the screen into what the node's world needs for it.
vec3<float> UpdateVisitor::colorOf(const Node& node, const vec3<float>& given) const {
  const bool isLight =
      krQVR::isLinearizingInput() && holdsLightValues(m_worlds.getWorldKey(node).first);
  return isLight ? SRGBToLinear(given) : given;
}

// What the material leaves out is 1 and white, whatever the node had before.
void UpdateVisitor::updateStroke(const Node& node, const krSupport::ParameterGroup& material,
                                 LineNodeChangePacket& packet) const {
  const auto value = [&](int name, int i) {
    const auto parameter = material.getParameterByConstant(name);
    return float(parameter ? parameter->getValueAsDoubleWithDefault(i, 1) : 1);
  };
  const auto channel = [&](int i) { return value(ParameterConstants::kColor, i); };
  const vec3<float> color = colorOf(node, {channel(0), channel(1), channel(2)});
  packet.setWeight(value(ParameterConstants::kLineWeight, 0));
  packet.setColor(color.x, color.y, color.z, channel(3));
  announce(packet, kChangeOther);
}

void UpdateVisitor::updateNodeState(const Node& node, NodeChangePacket& packet,
                                    UpdateObjectManager* manager) {
  const AppearanceRef appearance =
      m_state.isDirty(Node::kDirtyAppearance) ? lookOfPart(node) : nullptr;
  if (auto* line = appearance ? queryAs<LineNodeChangePacket>(&packet) : nullptr) {
    updateStroke(node, *appearance->getMaterial(), *line);
  } else if (appearance && queryAs<RenderNode>(packet.Node())) {
    const bool isTraced = m_rtUpdateMode && (m_worlds.getObjectManager(node)->isRayTracing() ||
                                             node.hasProperty(Node::kUnderlay));
    m_effects->createsRayTracingMaterial(isTraced);
    updateAppearance(node, packet, appearance);
    if (isTraced && !node.hasProperty(Node::kEnvironment))
      m_effects->updateRTMaxAODistance(packet.Node(), manager, appearance);
    m_effects->createsRayTracingMaterial(false);
  }

  for (const int flag : {Node::kDirtyIsVisible, Node::kDirtyIsSelected, Node::kDirtyNodeFlag2,
                         Node::kDirtyNodeFlag3})
    if (m_state.isDirty(flag)) return updateSelectionEffect(node, packet);
  if (appearance && selectionMaterial(m_state, node)) updateSelectionEffect(node, packet);
}

// A null scheme is sent too: the node must not keep the lights of its former material.
void UpdateVisitor::updateAppearance(const Node& node, NodeChangePacket& packet,
                                     const AppearanceRef& appearance) {
  const Look& look = findLook(node, appearance);
  packet.NewLocalGraphicScheme(look.scheme);
  packet.setEffectInst(look.effect);
  announce(packet, kChangeScheme | kChangeEffects);
  addNormalDepthEffects(packet, appearance);
}

// A part that has its look from a group still has shadows and baked occlusion of its own.
UpdateVisitor::AppearanceRef UpdateVisitor::lookOfPart(const Node& part) {
  const AppearanceRef look = m_state.getAppearance();
  if (!look || part.hasMaterial() || !part.hasAppearance()) return look;
  const AppearanceRef own = part.getAppearance();
  const auto properties = own->getObjectProperties();
  const bool isBaked =
      properties && (properties->hasOcclusionTexture() || properties->hasOcclusionPerVertexData());
  if (!isBaked && !own->hasShadowing()) return look;
  if (m_shadowed.ofGroup != look) m_shadowed = {look, {}};
  AppearanceRef unshared;
  AppearanceRef& both = isBaked ? unshared : m_shadowed.ofParts[shadowsOn(*own, *look)];
  if (both) return both;

  both = new Appearance(*own);
  *both = *look;  // but for the shadows
  if (isBaked) both->setObjectProperties(withOcclusion(look->getObjectProperties(), *properties));
  both->clearDirtyFlags();
  return both;
}

const UpdateVisitor::Look& UpdateVisitor::findLook(const Node& node,
                                                   const AppearanceRef& appearance) {
  const WorldKey world = m_worlds.getWorldKey(node);
  Look& look =
      m_looks[{appearance->getMaterial().get(), shadowsOn(*appearance, *appearance), world}];
  // The ray tracer shows the backplate whose look was asked for last.
  const bool isBackplate = world.first == kUnderlayWorld;
  // Listeners may change the material meanwhile, which marks all appearances that hold it.
  const bool isUpToDate =
      look.appearance && !look.appearance->isFlagDirty(Appearance::kDirtyParameters);
  if (!isBackplate && isUpToDate && look.appearance->looksLike(*appearance)) return look;
  look.scheme = m_effects->createGraphicScheme(appearance);
  const DisplayColors asTheyAre(!holdsLightValues(world.first));
  look.effect = m_effects->create(appearance, false);
  look.appearance = appearance;
  return look;
}

// The appearance of RPC content has no base material, as the content brings its own.
void UpdateVisitor::updateRPCAppearance(RPCNodeChangePacket& packet,
                                        const AppearanceRef& appearance) {
  addNormalDepthEffects(packet, appearance);
  if (appearance->isOnlyStylistic() || appearance->getLayerMaterialCount() > 0)
    packet.setEffectInst(m_effects->create(appearance, !appearance->isOnlyStylistic()));
  announce(packet, kChangeEffects);
  if (GraphicScheme* scheme = m_effects->createGraphicScheme(appearance)) {
    packet.NewLocalGraphicScheme(scheme);
    packet.setEnvMapInst(RPCNode::FindSharpMap(*scheme));
    announce(packet, kChangeScheme);
  }
}

void UpdateVisitor::addNormalDepthEffects(NodeChangePacket& packet,
                                          const AppearanceRef& appearance) {
  if (appearance->getDrawState(Appearance::kDrawScreenSpaceOcclusion))
    packet.setSSAONormalDepthInst(m_effects->create(normalDepthAppearance(*appearance), false));
  if (appearance->getDrawState(Appearance::kDrawObjectId)) {
    const AppearanceRef copy = new Appearance(*appearance);
    copy->setMaterial(MaterialCatalog::instance().getNormalDepthIDMaterial());
    packet.setNPRNormalDepthIDInst(m_effects->createLayer(copy, 0));
  }
}

void UpdateVisitor::updateSelectionEffect(const Node& node, NodeChangePacket& packet) {
  const Appearance::Material material = selectionMaterial(m_state, node);
  announce(packet, material ? kChangeSelect : kChangeDeselect);
  if (!material) return;
  const AppearanceRef appearance = new Appearance;
  appearance->setMaterial(material);
  if (const AppearanceRef own = m_state.getAppearance())  // what is cut off must not light up
    appearance->setClipLightMap(own->getClipLightMap());
  packet.setSelectionEffectInst(m_effects->create(appearance, false));
}

}  // namespace krDrawBridge
