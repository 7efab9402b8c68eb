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

// Where one looks from, or for w = 0 the direction toward it.
vec4<double> eyeOf(const IRenderCamera& camera);

// Whether a mesh is met from a point in its own space, against the ray and along it.
struct MetSides {
  bool before = false, behind = false;
};
MetSides meetFrom(const vec3<double>& point, const vec3<double>& ray, SimpleMesh& mesh);

void registerAgent(const char16_t* name, AAgent* agent);  // takes it over
void registerPickAgents();

}  // namespace QVR::Graphics
