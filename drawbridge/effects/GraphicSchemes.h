#pragma once

#include "drawbridge/effects/GraphicSchemeCreationData.h"
#include "drawbridge/effects/ImageLighting.h"
#include "scene/light/Light.h"

namespace krDrawBridge {

// The effect factory's lights: one instance for each light and shadow, and one scheme for each set
// of instances. Results are borrowed from these caches.
class GraphicSchemes {
 public:
  explicit GraphicSchemes(AVirtualDevice& device) : m_device(device), m_imageLighting(device) {}

  GraphicScheme* create(GraphicSchemeCreationData& request);  // null when it needs nothing
  void updateLightInstances(krScene::Light& light);           // those that there are
  void clear(bool all);                                       // or only what nobody else holds
  void cache(const IString& key, GraphicScheme* scheme);      // null is ignored
  GraphicScheme* retrieve(const IString& key) const;
  int count() const { return int(m_schemes.size()); }

 private:
  struct CachedLight {
    AutoPtr<LightInstance> instance;
    int type = -1;  // the light type that its fragment is for
  };

  void addLights(GraphicScheme& scheme, const GraphicSchemeCreationData& request);
  LightInstance* missingSun();  // gives no light, and keeps the others in their places
  // Without a light it only carries the shadow.
  LightInstance* getLightInstance(int index, krScene::Light* light, krScene::ShadowCaster* caster);
  void updateLightInstParameters(CachedLight& cached, krScene::Light* light,
                                 krScene::ShadowCaster* caster);

  AVirtualDevice& m_device;
  ImageLighting m_imageLighting;
  AutoPtr<LightInstance> m_missingSun;
  std::map<IString, CachedLight> m_lights;
  std::map<IString, AutoPtr<GraphicScheme>> m_schemes;
};

}  // namespace krDrawBridge
