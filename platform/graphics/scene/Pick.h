#pragma once

#include "QVR/Scene.h"

namespace QVR::Graphics {

// The sides of a view volume, pointing inwards.
struct ViewPlanes {
  vec4<double> planes[6];
  int count = 0;

  static ViewPlanes of(const mat4<double>& viewProjection);
  bool Meets(const SBox3& box) const;  // true also for some boxes just outside
};

void registerAgent(const char16_t* name, AAgent* agent);  // takes it over
void registerPickAgents();

}  // namespace QVR::Graphics
