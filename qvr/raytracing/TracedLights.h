#pragma once

#include <map>

#include "qvr/raytracing/LightSets.h"
#include "scene/light/Light.h"

namespace krQVR {

// The lights of a BrixtelProxy, as a graphic scheme: the directional light of the surroundings
// (the "scene light"), then the point and spot lights that the host reports frame by frame.
class TracedLights {
 public:
  explicit TracedLights(RenderDevice* device);

  GraphicScheme* scheme() const { return m_scheme; }

  // `stamp` is the graphics device's. A hidden light or one that is off gives none.
  void setSceneLight(const krScene::Light& light, int stamp);
  void resetSceneLight();  // to white light from above, as at first
  // Other kinds of light are ignored; a hidden one is refreshed, but stays out of the scheme.
  void setExtraLight(const krScene::Light& light, int stamp);
  // The scheme gets the lights that were reported since the last call.
  void updateExtraLights();

 private:
  struct Key {
    IString id;
    krScene::Light::LightType type;
    const void* address;  // only of a light without an id: another one may take it over
    auto operator<=>(const Key&) const = default;
  };
  using Instances = std::map<Key, AutoPtr<LightInstance>>;

  LightInstance* makeInstance(krScene::Light::LightType type) const;
  void fillScheme();

  RenderDevice* m_device;
  AutoPtr<LightInstance> m_sceneLight;
  AutoPtr<GraphicScheme> m_scheme;
  Instances m_known, m_inScheme, m_reported;
};

}  // namespace krQVR
