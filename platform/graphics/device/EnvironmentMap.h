#pragma once

#include "QVR/Textures.h"

namespace QVR::Devices {

// A picture of light: four floats a pixel, top row first.
struct LightPicture {
  int width = 0, height = 0;
  std::vector<float> pixels;
};

// The light from a direction of the world, z up. The picture's shape tells how it is laid out:
// a ball when square, else latitude and longitude, else a standing or a lying cross of cube faces.
vec4<float> lightFrom(const LightPicture& picture, const vec3<float>& direction);

// Latitude and longitude, +y at the left edge, +x a quarter in, +z on top.
ASimpleTexture* toLatLong(const LightPicture& picture);
// A cube that is read with (x, z, -y) of the direction.
ASimpleTexture* toCube(const LightPicture& picture);
// Bytes on the device that the one or the other takes.
std::size_t environmentSize(int width, int height, bool asCube);

}  // namespace QVR::Devices
