#pragma once

#include <vector>

#include "support/environment/Resampling.h"

namespace krSupport {

// The light that a matte surface gets from an environment: the mean over the half of the sphere
// that it faces, each direction dimmed by its cosine. An even environment gives half its value.
class DiffuseLight {
 public:
  // Takes each pixel on the map as a light, so the image should be small.
  DiffuseLight(const HdrImage& image, const krImage::EnvironmentMap& map);

  // Each pixel gets the light for a surface that faces its direction, or black if it is off the
  // map. Runs on the installed thread pool; the time is pixels times lights.
  void fill(HdrImage& target, const krImage::EnvironmentMap& map, krUtil::Progress& progress) const;

 private:
  struct Light {
    float x, y, z;
    float red, green, blue;  // times the solid angle
    float solidAngle;
  };
  struct Batch;

  void shine(Batch& batch) const;

  std::vector<Light> m_lights;
};

}  // namespace krSupport
