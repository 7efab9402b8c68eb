#pragma once

#include "drawbridge/mirror/UpdateObjectManager.h"
#include "scene/light/Light.h"

namespace krDrawBridge {

// What the mirror needs to know about looks; the effect factory is the source of the viewer. The
// results are borrowed from its caches, or new, and may be null.
class EffectSource : public kr::Thing {
 public:
  using AppearanceRef = kr::Reference<krScene::Appearance>;

  virtual AVirtualDevice& getVirtualDevice() const = 0;

  virtual EffectInstance* create(AppearanceRef appearance, bool layersOnly) = 0;
  virtual EffectInstance* createLayer(AppearanceRef appearance, int layer) = 0;  // 0: the base
  virtual GraphicScheme* createGraphicScheme(AppearanceRef appearance) = 0;
  virtual void updateLightInstances(krScene::Light& light) = 0;

  virtual void createsRayTracingMaterial(bool on) = 0;  // for the effects that are made from now on
  // The manager is null for a node that lies in a group.
  virtual void updateRTMaxAODistance(ARenderNode* node, kr::Reference<UpdateObjectManager> manager,
                                     AppearanceRef appearance) = 0;

  virtual void clearGraphicEffectCache(bool all) = 0;  // or only what no node uses
  virtual int getEffectInstanceCount() const = 0;
  virtual int getGraphicSchemeCount() const = 0;
};

}  // namespace krDrawBridge
