#pragma once

#include "shaders/shared/Frame.h"

namespace zbq::shading {

// Built-in relief patterns of the Ward materials, kinds 1 to 7; others are flat.
struct WardRelief {
  int kind;
  Vec3f tiling;
  float amount;

  // What the pattern adds to the normal, in the frame's own coordinates. `given` holds the mesh's
  // tangent and bitangent as they come, and the unbumped normal.
  Vec3f operator()(ShadingServices& services, const Vec3f& point, const Frame& frame,
                   const Frame& given) const;
};

}  // namespace zbq::shading
