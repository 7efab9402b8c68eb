#pragma once

#include "QVR/LayeredTexture.h"
#include "QVR/MapGraph.h"

// The maps of assets as the ray tracer's shaders take them: each is baked into a picture of one or
// more repeats and laid by the texture coordinates. The channels must have a map.
namespace QVR::QMX {

inline zbq::Vec3f rgb(const vec4<float>& c) { return {c.x, c.y, c.z}; }
inline zbq::Vec3f converted(const vec4<float>& c, const Conversion& convert) {
  return {convert(c.x), convert(c.y), convert(c.z)};
}
inline zbq::Mat3f matrix3(const Placement& p) {
  return {{p.u.x, p.v.x, 0, p.u.y, p.v.y, 0, p.u.z, p.v.z, 1}};
}

BrixtelShaderInterface::TextureRef tracedTexture(AVirtualDevice& device, const Channel& channel,
                                                 const Conversion& convert = nullptr);

// The slopes of a relief along u and v as red and green, and its height as blue. A fall of 1 over a
// repeat is a slope of kSlopeStep.
constexpr float kSlopeStep = 0.003f;
BrixtelShaderInterface::TextureRef tracedSlopes(AVirtualDevice& device, const Channel& relief);

// For what a shader takes no map.
zbq::Vec3f tracedMean(AVirtualDevice& device, const Channel& channel);

bool mayBeBrighterThanWhite(const Channel& channel);

}  // namespace QVR::QMX
