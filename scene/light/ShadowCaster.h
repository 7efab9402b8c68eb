#pragma once

#include <initializer_list>

#include "scene/light/ShadowReceiver.h"
#include "scene/node/NodeSignals.h"

namespace krScene {

// The shadow of one light: its settings, and the nodes that cast and receive it, which it knows by
// their ids and watches. Its flags tell the renderer, which derives its own class, what to rebuild.
// A point light that stands in the midst of its casters throws no drawn shadow, so leave walls and
// ceiling out of them. Leave out clear glass, too: its drawn shadow is that of an opaque body.
// The light holds its casters, so make them with `new`. One thread at a time.
class ShadowCaster : public kr::Thing,
                     public krSupport::DeletionSignaller<ShadowCaster>,
                     private NodeDirtyListener,
                     private NodeDeletionListener {
 public:
  using IString = krString::IString;
  using NodeIds = kr::unordered_set<IString>;

  // With kShadowTypeExpVariance, which it has at first, receivers cast, too, as far as the map
  // shows them, which is fitted to the casters. What stands up among them would so throw pieces of
  // a shadow that come and go as the casters move: name it as a caster, too, or take
  // kShadowTypePCF. The same goes for walls without thickness, beside which some centimetres of a
  // room's floor stay bright. But that type has rougher edges.
  enum ShadowType : int {
    kShadowTypePCF,       // percentage-closer filtering
    kShadowTypeCascaded,  // only for directional lights
    kShadowTypeExpVariance,
    kShadowTypeELGS,  // only for a light of the environment; falls from that light's position
  };

  enum DirtyFlag {
    kDirtyShadowType,
    kDirtyCasters,
    kDirtyReceivers,
    kDirtyLight,
    kDirtyRefresh,
    kDirtyShadowParameters,
  };

  // The names that onParameterChanged is told.
  static const IString& kShadowEnabled;
  static const IString& kShadowMapSize;
  static const IString& kShadowMapConstBias;
  static const IString& kShadowMapUseSlopeBias;
  static const IString& kShadowColour;
  static const IString& kShadowDensity;
  static const IString& kShadowSoftEdgeEnabled;
  static const IString& kShadowSoftness;
  static const IString& kShadowExpFactor;
  static const IString& kShadowThreshold;
  static const IString& kShadowSoftBorder;
  static const IString& kShadowLightRadius;
  static const IString& kShadowFalloffRange;
  static const IString& kShadowFalloffPower;

  ShadowCaster();
  ShadowCaster(const ShadowCaster& other);  // its receivers are linked only by rebind()
  ShadowCaster& operator=(const ShadowCaster&) = delete;
  ~ShadowCaster() override;

  const IString& getName() const { return m_parameters->getName(); }
  void setName(const IString& name) { m_parameters->setName(name); }

  // False for the present id and for one that no node has. That one is kept all the same, for
  // rebind() to find.
  bool setLight(const IString& id);
  const IString& getLightId() const { return m_lightId; }
  bool isEnvLight() const { return m_envLight; }
  bool isInELGS_Mode() const { return m_envLight && m_shadowType == kShadowTypeELGS; }

  // Adding is false for an id that is there or that no node has. Of a receiving subgraph the
  // leaves are linked whose visibility masks share a bit with the caster's; of those that come or
  // go later the renderer takes care.
  bool addCasterNode(const IString& id);
  bool removeCasterNode(const IString& id);
  void resetCasterNodes();
  const NodeIds& getCasterNodeIds() const { return m_casterNodeIds; }
  int getNumCasterNodes() const { return m_casterNodeIds.size(); }
  bool addReceiverNode(const IString& id);
  void resetReceiverNodes();
  const NodeIds& getReceiverNodeIds() const { return m_receiverNodeIds; }
  int getNumReceiverNodes() const { return m_receiverNodeIds.size(); }

  virtual void rebind();  // looks all ids up again, as after loading a scene

  ShadowType getShadowType() const { return m_shadowType; }
  void setShadowType(ShadowType type);

  bool isEnabled() const { return read(kShadowEnabled) > 0; }
  void setIsEnabled(bool on);
  void followLight(bool isShown);  // switches it off, and on again if it was on before
  int getShadowMapSize() const { return static_cast<int>(read(kShadowMapSize)); }
  void setShadowMapSize(int size) { write(kShadowMapSize, {double(size)}); }
  float getShadowMapConstBias() const { return read(kShadowMapConstBias); }
  void setShadowMapConstBias(float bias) { write(kShadowMapConstBias, {bias}); }
  bool getUseShadowMapSlopeBias() const { return read(kShadowMapUseSlopeBias) > 0; }
  void setUseShadowMapSlopeBias(bool on) { writeSwitch(kShadowMapUseSlopeBias, on); }
  void getShadowColour(float& r, float& g, float& b) const;
  void setShadowColour(float r, float g, float b) { write(kShadowColour, {r, g, b}); }
  // The share of the light that a drawn shadow takes away, at first 0.7.
  float getShadowDensity() const { return read(kShadowDensity); }
  void setShadowDensity(float density) { write(kShadowDensity, {density}); }
  bool getIsSoftEdgesEnabled() const { return read(kShadowSoftEdgeEnabled) > 0; }
  void setIsSoftEdgesEnabled(bool on) { writeSwitch(kShadowSoftEdgeEnabled, on); }
  int getShadowSoftness() const { return static_cast<int>(read(kShadowSoftness)); }
  void setShadowSoftness(int softness);
  void getShadowExpFactor(float& positive, float& negative) const;
  void setShadowExpFactor(float positive, float negative) {
    write(kShadowExpFactor, {positive, negative});
  }
  float getShadowThreshold() const { return read(kShadowThreshold); }
  void setShadowThreshold(float threshold) { write(kShadowThreshold, {threshold}); }
  float getShadowSoftBorder() const { return read(kShadowSoftBorder); }
  void setShadowSoftBorder(float border) { write(kShadowSoftBorder, {border}); }
  float getLightRadius() const;  // while a negative one is set, it follows the softness
  void setLightRadius(float radius) { write(kShadowLightRadius, {radius}); }
  float getShadowFalloffRange() const { return read(kShadowFalloffRange); }
  void setShadowFalloffRange(float range) { write(kShadowFalloffRange, {range}); }
  float getShadowFalloffPower() const { return read(kShadowFalloffPower); }
  void setShadowFalloffPower(float power) { write(kShadowFalloffPower, {power}); }
  float getExposureScale() const { return m_exposureScale; }
  void setExposureScale(float scale);

  int getViewportIndex() const { return m_viewportIndex; }
  unsigned getVisibilityMask() const { return m_visibilityMask; }
  void setViewportIndexAndVisibilityMask(int index, unsigned mask);

  bool isDirty() const { return m_dirtyFlags; }
  bool isDirty(DirtyFlag flag) const { return m_dirtyFlags >> flag & 1; }
  void setDirty(DirtyFlag flag, bool on);
  void setAllDirty(bool on) { m_dirtyFlags = on ? kAllFlags : 0; }

  void notifyReceivers();    // marks the appearances that are linked
  void notifyParentLight();  // marks the light, for the renderer to visit it

  // The renderer's side.
  bool isValid() const { return m_valid; }
  void setValid(bool valid) { m_valid = valid; }
  // Traced shadows of all lamps, too, are thrown only by what is among the casters of any drawn
  // one. Where they are to be thrown by everything, switch that off before nodes are added.
  void updateRTCasters(bool on) { m_updateRTCasters = on; }
  virtual void resetAllRTCasters() {}
  virtual bool update() { return true; }
  virtual void onParameterChanged(const IString& /*name*/) {}

 protected:
  void onNodeDirty(Node* node) override;
  void onNodeDeleted(Node* node) override;
  void updateReceiverAppearance(Node* node, bool add);
  // After changes below the receivers: links new leaves, and unlinks those that are gone.
  void updateReceivingLeaves();

  // For the renderer's class to keep.
  krLinear::Range3d m_casterBounds;
  krLinear::Range3d m_receiverBounds;
  bool m_isCut = false;  // a clip plane or box has cut one of the nodes
  bool m_updateRTCasters = true;

 private:
  static constexpr unsigned kAllFlags = (2u << kDirtyShadowParameters) - 1;

  double read(const IString& name, int index = 0) const;
  void write(const IString& name, std::initializer_list<double> values);
  void writeSwitch(const IString& name, bool on) { write(name, {on ? 1.0 : -1.0}); }

  void watch(const Node& node);
  void unwatchIfUnused(const IString& id);
  void linkReceivers(bool add);
  void attachToLight(Node* light);

  ShadowType m_shadowType = kShadowTypeExpVariance;
  IString m_lightId;
  IString m_attachedLightId;  // that holds this caster; lags behind while the other is unknown
  NodeIds m_casterNodeIds;
  NodeIds m_receiverNodeIds;
  kr::Reference<ShadowReceiver> m_receiver = new ShadowReceiver;
  kr::Reference<krSupport::ValueParameterGroup> m_parameters;
  unsigned m_dirtyFlags = kAllFlags;
  bool m_valid = false;
  bool m_envLight = false;
  bool m_isOffWithLight = false;
  int m_viewportIndex = 0;
  unsigned m_visibilityMask = 1;
  float m_exposureScale = 1;
};

}  // namespace krScene
