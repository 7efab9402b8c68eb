#pragma once

// A private record of Appearance, for the source files that make up that class.

#include "scene/appearance/Appearance.h"
#include "scene/light/ShadowCaster.h"

namespace krScene {

// Everything that is kept by the id of a light. Few appearances have any.
struct Appearance::Links {
  LightMap lights;
  LightMap clipLights;
  kr::map<IString, kr::Reference<ShadowReceiver>> shadowing;

  bool operator==(const Links&) const = default;
};

}  // namespace krScene
