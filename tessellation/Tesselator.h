#pragma once

#include "tessellation/TessellationProperties.h"

namespace krTess {

// Base of the tessellators of curves, surfaces and shells: construct, compute, take the mesh. Each
// is its own copy of the properties and serves one thread at a time; tessellators of different
// geometry may run side by side. Meshes are shared and may outlive their tessellator.
class Tesselator : public TessellationProperties {
 public:
  Tesselator(const Tesselator&) = delete;
  Tesselator& operator=(const Tesselator&) = delete;

  virtual bool compute() = 0;

 protected:
  explicit Tesselator(const TessellationProperties& properties)
      : TessellationProperties(properties) {}
};

}  // namespace krTess
