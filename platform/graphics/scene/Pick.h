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

// Where a ray first and last meets something: 0 at the ray's start, 1 at its end.
struct MetRange {
  double first = 1, last = 0;
  int lastSide = 0;  // of what it last meets: above 0 the back, below 0 the front, 0 both at once
  bool IsEmpty() const { return first > last; }
};
// The ray is in the mesh's own space. It uses up tests, as a measure of the time.
MetRange meet(const vec3<double>& from, const vec3<double>& ray, SimpleMesh& mesh, int& testsLeft);

void registerAgent(const char16_t* name, AAgent* agent);  // takes it over
void registerPickAgents();

}  // namespace QVR::Graphics
