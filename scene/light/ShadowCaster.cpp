#include "scene/light/ShadowCaster.h"

#include <cmath>

#include "scene/light/Light.h"
#include "scene/node/keepAlive.h"
#include "scene/visitors/LeafNodeCollector.h"

namespace krScene {

using krString::IString;
using krSupport::Parameter;

const IString& ShadowCaster::kShadowEnabled = *new IString(u"enabled");
const IString& ShadowCaster::kShadowMapSize = *new IString(u"shadowMapSize");
const IString& ShadowCaster::kShadowMapConstBias = *new IString(u"shadowMapConstBias");
const IString& ShadowCaster::kShadowMapUseSlopeBias = *new IString(u"shadowMapUseSlopeBias");
const IString& ShadowCaster::kShadowColour = *new IString(u"shadowColour");
const IString& ShadowCaster::kShadowDensity = *new IString(u"shadowDensity");
const IString& ShadowCaster::kShadowSoftEdgeEnabled = *new IString(u"shadowSoftEdgeFlag");
const IString& ShadowCaster::kShadowSoftness = *new IString(u"shadowSoftness");
const IString& ShadowCaster::kShadowExpFactor = *new IString(u"shadowExpFactor");
const IString& ShadowCaster::kShadowThreshold = *new IString(u"shadowThreshold");
const IString& ShadowCaster::kShadowSoftBorder = *new IString(u"shadowSoftBorder");
const IString& ShadowCaster::kShadowLightRadius = *new IString(u"lightRadius");
const IString& ShadowCaster::kShadowFalloffRange = *new IString(u"falloffRange");
const IString& ShadowCaster::kShadowFalloffPower = *new IString(u"falloffPower");

namespace {

bool changesShadows(int nodeFlag) {
  return nodeFlag == Node::kDirtyChildren || nodeFlag == Node::kDirtyMatrix ||
         nodeFlag == Node::kDirtyIsVisible || nodeFlag == Node::kDirtyStructure;
}

// By clip planes and boxes, or by the openings in the picture of a leaf or a perforated sheet.
bool isCutByLook(const Appearance& appearance) {
  if (appearance.getNumClipLights() > 0) return true;
  const auto valueOf = [&](const char16_t* name) {
    const auto material = appearance.getMaterial();
    const auto parameter = material ? material->getParameterByName(name) : nullptr;
    return parameter ? parameter->getValueAsString() : IString();
  };
  return valueOf(u"transparencySource") == u"alpha" ||
         !valueOf(u"material_Cutout_source").isEmpty();
}

// What one caster has given up may also lie below a receiver of the light's other ones. They link
// it with their next update.
void offerReceiversOf(const ShadowCaster& giver) {
  const kr::Reference<Node> node = Node::getNodeById(giver.getLightId());
  if (const auto* light = dynamic_cast<const Light*>(node.get()))
    for (const auto& caster : light->getShadowCasters())
      if (caster.get() != &giver) caster->setDirty(ShadowCaster::kDirtyReceivers, true);
}

}  // namespace

ShadowCaster::ShadowCaster()
    : NodeDirtyListener(true),
      m_parameters(new krSupport::ValueParameterGroup(u"shadow", u"shadow", u"shadow")) {
  setIsEnabled(true);
  setShadowMapSize(1024);
  setShadowMapConstBias(0);
  setUseShadowMapSlopeBias(true);
  setShadowColour(0, 0, 0);
  setShadowDensity(0.7f);
  setIsSoftEdgesEnabled(true);
  setShadowSoftness(7);
  setShadowExpFactor(40, 5);
  setShadowThreshold(0.15f);
  setShadowSoftBorder(0.05f);
  setShadowFalloffRange(1000);
  setShadowFalloffPower(2);
  setLightRadius(-1);
  m_receiver->setShadowCaster(this);
}

ShadowCaster::ShadowCaster(const ShadowCaster& other)
    : Thing(),
      DeletionSignaller(),
      NodeDirtyListener(true),
      NodeDeletionListener(),
      m_shadowType(other.m_shadowType),
      m_parameters(new krSupport::ValueParameterGroup(*other.m_parameters)),
      m_envLight(other.m_envLight),
      m_isOffWithLight(other.m_isOffWithLight),
      m_viewportIndex(other.m_viewportIndex),
      m_visibilityMask(other.m_visibilityMask) {
  for (const IString& id : other.m_casterNodeIds) addCasterNode(id);
  for (const IString& id : other.m_receiverNodeIds) addReceiverNode(id);
  setLight(other.m_lightId);
  m_receiver->setShadowCaster(this);
}

// The appearances keep their entry for the receiver; without a caster it counts for nothing.
ShadowCaster::~ShadowCaster() {
  clearMonitoredDirty();
  clearMonitoredDeletions();
  sendDeletionSignal();
}

// Settings

double ShadowCaster::read(const IString& name, int index) const {
  return m_parameters->getParameterByName(name)->getValueAsDoubleWithDefault(index, 0);
}

void ShadowCaster::write(const IString& name, std::initializer_list<double> values) {
  constexpr Parameter::Type kTypes[] = {Parameter::kDouble, Parameter::kDouble2,
                                        Parameter::kDouble3};
  bool changed = m_parameters->createParameter(name, kTypes[values.size() - 1], u"") != nullptr;
  for (int i = 0; double value : values)
    changed |= !(std::abs(value - read(name, i++)) < krLinear::epsilonTolFlt);
  if (!changed) return;
  const kr::Reference<Parameter> parameter = m_parameters->getParameterByName(name);
  for (int i = 0; double value : values) parameter->setValueAsDouble(i++, value);
  onParameterChanged(name);
  setDirty(kDirtyShadowParameters, true);
}

void ShadowCaster::setShadowType(ShadowType type) {
  if (std::exchange(m_shadowType, type) != type) setDirty(kDirtyShadowType, true);
}

void ShadowCaster::setIsEnabled(bool on) {
  m_isOffWithLight = false;
  writeSwitch(kShadowEnabled, on);
}

void ShadowCaster::followLight(bool isShown) {
  if (isShown ? !m_isOffWithLight : !isEnabled()) return;
  setIsEnabled(isShown);
  m_isOffWithLight = !isShown;
}

void ShadowCaster::getShadowColour(float& r, float& g, float& b) const {
  r = read(kShadowColour, 0);
  g = read(kShadowColour, 1);
  b = read(kShadowColour, 2);
}

void ShadowCaster::setShadowSoftness(int softness) {
  write(kShadowSoftness, {double(softness)});
  if (isInELGS_Mode()) setDirty(kDirtyLight, true);
}

void ShadowCaster::getShadowExpFactor(float& positive, float& negative) const {
  positive = read(kShadowExpFactor, 0);
  negative = read(kShadowExpFactor, 1);
}

float ShadowCaster::getLightRadius() const {
  const float radius = read(kShadowLightRadius);
  return radius >= 0 ? radius : getShadowSoftness() / 32.0f;
}

void ShadowCaster::setExposureScale(float scale) {
  m_exposureScale = scale;
  setDirty(kDirtyShadowParameters, true);
}

void ShadowCaster::setViewportIndexAndVisibilityMask(int index, unsigned mask) {
  m_viewportIndex = index;
  m_visibilityMask = mask;
}

void ShadowCaster::setDirty(DirtyFlag flag, bool on) {
  m_dirtyFlags = on ? m_dirtyFlags | 1u << flag : m_dirtyFlags & ~(1u << flag);
}

// The light

bool ShadowCaster::setLight(const IString& id) {
  if (id == m_lightId) return false;
  const auto self = keepAlive(this);  // the old light may be the only one to hold it
  linkReceivers(false);
  m_lightId = id;
  linkReceivers(true);
  const kr::Reference<Node> light = Node::getNodeById(m_lightId);
  if (!light && !m_lightId.isEmpty()) return false;
  attachToLight(light.get());
  setDirty(kDirtyLight, true);
  return true;
}

void ShadowCaster::attachToLight(Node* node) {
  const IString oldId = std::exchange(m_attachedLightId, node ? node->getUniqueId() : IString());
  m_envLight = node && node->hasProperty(Node::kEnvironment);
  if (node) monitorDirty(*node);
  if (auto* light = dynamic_cast<Light*>(node)) {
    light->addShadowCaster(this);
    followLight(light->isWorking());
  }
  if (oldId == m_attachedLightId) return;
  unwatchIfUnused(oldId);
  if (auto* light = dynamic_cast<Light*>(Node::getNodeById(oldId).get()))
    light->removeShadowCaster(keepAlive(this));
}

// All but the quiet mark: the light may move before the renderer visits it, and must still tell.
void ShadowCaster::notifyParentLight() {
  const kr::Reference<Node> light = Node::getNodeById(m_lightId);
  if (!light) return;
  for (int flag = 0; flag < Node::kDirtyQuietSomething; ++flag) light->setDirty(flag);
}

// Casting and receiving nodes

void ShadowCaster::watch(const Node& node) {
  monitorDirty(node);
  monitorDeletion(node);
}

void ShadowCaster::unwatchIfUnused(const IString& id) {
  const kr::Reference<Node> node = Node::getNodeById(id);
  if (!node || m_casterNodeIds.contains(id) || m_receiverNodeIds.contains(id)) return;
  cancelMonitoredDeletion(*node);
  if (id != m_attachedLightId) cancelMonitoredDirty(*node);
}

bool ShadowCaster::addCasterNode(const IString& id) {
  const kr::Reference<Node> node = Node::getNodeById(id);
  if (!node || !m_casterNodeIds.insert(id).second) return false;
  watch(*node);
  setDirty(kDirtyCasters, true);
  return true;
}

bool ShadowCaster::removeCasterNode(const IString& id) {
  const IString removed = id;  // the argument may be the element
  if (!m_casterNodeIds.eraseMatching(removed)) return false;
  unwatchIfUnused(removed);
  setDirty(kDirtyCasters, true);
  return true;
}

void ShadowCaster::resetCasterNodes() {
  for (const IString& id : std::exchange(m_casterNodeIds, {})) unwatchIfUnused(id);
  setDirty(kDirtyCasters, true);
}

bool ShadowCaster::addReceiverNode(const IString& id) {
  const kr::Reference<Node> node = Node::getNodeById(id);
  if (!node || !m_receiverNodeIds.insert(id).second) return false;
  watch(*node);
  updateReceiverAppearance(node.get(), true);
  setDirty(kDirtyReceivers, true);
  return true;
}

void ShadowCaster::resetReceiverNodes() {
  linkReceivers(false);
  for (const IString& id : std::exchange(m_receiverNodeIds, {})) unwatchIfUnused(id);
  setDirty(kDirtyReceivers, true);
}

void ShadowCaster::linkReceivers(bool add) {
  for (const IString& id : NodeIds(m_receiverNodeIds))  // a copy, as handlers may delete nodes
    if (const auto node = Node::getNodeById(id)) updateReceiverAppearance(node.get(), add);
  if (!add) offerReceiversOf(*this);
}

void ShadowCaster::updateReceiverAppearance(Node* node, bool add) {
  if (m_lightId.isEmpty()) return;
  LeafNodeCollector collector;
  node->accept(collector);
  for (const kr::Reference<Node>& leaf : collector.leafNodes()) {
    if (!add)
      leaf->getAppearance()->removeShadowing(m_receiver);
    else if (leaf->getVisibilityMask() & m_visibilityMask)
      leaf->getAppearance()->addShadowing(m_receiver);
  }
}

// One light may have several casters, of which the last to link a leaf has it. So a leaf that is
// linked stays as it is.
void ShadowCaster::updateReceivingLeaves() {
  if (m_lightId.isEmpty()) return;
  const auto self = keepAlive(this);
  LeafNodeCollector collector;
  for (const IString& id : m_receiverNodeIds)
    if (const auto node = Node::getNodeById(id)) node->accept(collector);
  kr::unordered_set<kr::Reference<Appearance>> receiving;
  for (const kr::Reference<Node>& leaf : collector.leafNodes())
    if (leaf->getVisibilityMask() & m_visibilityMask) receiving.insert(leaf->getAppearance());

  bool anyLeft = false;
  for (const auto& appearance : ownersOf<Appearance>(*m_receiver))
    if (!receiving.contains(appearance)) {
      appearance->removeShadowing(m_receiver);
      anyLeft = true;
    }
  if (anyLeft) offerReceiversOf(*this);
  for (const kr::Reference<Appearance>& appearance : receiving) {
    const kr::Reference<ShadowReceiver> held = appearance->getShadowing(m_lightId);
    if (!held || !held->getShadowCaster()) appearance->addShadowing(m_receiver);
  }
}

void ShadowCaster::notifyReceivers() {
  const auto self = keepAlive(this);
  m_receiver->onCasterDirty();
}

void ShadowCaster::rebind() {
  const auto self = keepAlive(this);
  clearMonitoredDirty();
  clearMonitoredDeletions();
  for (const NodeIds* ids : {&m_casterNodeIds, &m_receiverNodeIds})
    for (const IString& id : *ids)
      if (const auto node = Node::getNodeById(id)) watch(*node);
  linkReceivers(true);
  attachToLight(Node::getNodeById(m_lightId).get());
  setAllDirty(true);
}

// Runs for every change below a watched group.
void ShadowCaster::onNodeDirty(Node* node) {
  const IString& id = node->getUniqueId();
  if (id == m_lightId) return setDirty(kDirtyLight, true);
  if (isDirty(kDirtyCasters) && isDirty(kDirtyReceivers)) return;
  const Node* source = node->getLastDirtySource(true);
  if (dynamic_cast<const Light*>(source)) return;
  if (source->getLastDirtyFlag() == Node::kDirtyAppearance) {
    // The last clip may just have left.
    const bool isCut = isCutByLook(*source->getAppearance());
    if (m_isCut || isCut) setDirty(kDirtyRefresh, true);
    m_isCut |= isCut;
  }
  if (!changesShadows(source->getLastDirtyFlag())) return;
  if (m_casterNodeIds.contains(id)) setDirty(kDirtyCasters, true);
  if (m_receiverNodeIds.contains(id)) setDirty(kDirtyReceivers, true);
}

void ShadowCaster::onNodeDeleted(Node* node) {
  cancelMonitoredDirty(*node);
  if (m_casterNodeIds.eraseMatching(node->getUniqueId())) setDirty(kDirtyCasters, true);
  if (m_receiverNodeIds.eraseMatching(node->getUniqueId())) setDirty(kDirtyReceivers, true);
}

}  // namespace krScene
