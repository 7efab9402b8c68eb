#pragma once

#include "zbq/shader.h"

// The local frame that materials shade in, and what tilts its normal.
namespace zbq::shading {

// B points to where v grows. So the frame of a mirrored surface is left-handed, and its bumps stay
// bumps.
struct Frame {
  Vec3f T, B, N;
};

// Components along T, B and N, normalised.
Vec3f worldToFrame(const Frame& frame, const Vec3f& v);
inline Vec3f frameToWorld(const Frame& frame, const Vec3f& v) {
  return frame.T * v.x + frame.B * v.y + frame.N * v.z;
}
// Rebuilds T and B around N, which stays as it is, and keeps B's side.
void orthonormalizeFrame(Frame& frame);
// The frame of a surface whose tangents lie in object space.
Frame surfaceFrame(const Vec3f& tangent, const Vec3f& bitangent, const Mat4f& objectTransform,
                   const Vec3f& normal);
// Turns T toward B, and B with it.
void rotateFrame(Frame& frame, float angle);
// Adds to the normal, in the frame's own coordinates, and rebuilds the frame around the result.
void tiltFrame(Frame& frame, const Vec3f& by);
// The same by the slope of a height or normal map.
inline void tiltFrame(Frame& frame, Vec2f slope, float amount) {
  tiltFrame(frame, Vec3f(slope.x, slope.y, 0) * (3.33f * amount));
}

// How much lower a height map is one small step on, along u and along v; nothing for less than
// rounding. `height` gives the RGB at a place in the map, where `placement` leads.
template <class Height>
Vec2f heightMapSlope(Vec2f uv, const Mat3f& placement, const Height& height, float scale = 1) {
  const Vec2f at = transformTexture(uv, placement) * scale;
  const auto sum = [](const Vec3f& c) { return c.y + c.x + c.z; };
  const float here = sum(height(at));
  const Vec2f slope(here - sum(height(Vec2f(at.x + 0.001f, at.y))),
                    here - sum(height(Vec2f(at.x, at.y + 0.001f))));
  const bool flat = std::fabs(slope.x) < 1e-5f && std::fabs(slope.y) < 1e-5f;
  return flat ? Vec2f() : transformSlope(slope, placement);
}
void bumpFromHeightMap(Frame& frame, Vec2f uv, const TextureHandle& map, const Mat3f& uvMatrix,
                       float amount, float uvScale = 1);

// Noise with thresholds whose octaves fade out where they are finer than the footprint.
struct FilteredNoise {
  enum Kind { kPlain, kFractal, kTurbulence };
  int kind = kPlain;
  float octaves = 1;
  float phase = 0;  // fourth coordinate
  float low = 0, high = 1;
  float fuzz = 0.001f;  // half width of the thresholds' rounded corners

  float operator()(ShadingServices& services, const Vec3f& p) const;
};
float softThreshold(float x, float low, float high, float fuzz);

// Slope of the noise along three axes, for a relief of this size.
Vec3f noiseBumpGradient(ShadingServices& services, const Vec3f& p, float size, FilteredNoise noise,
                        const Frame& axes);
// A point scaled and turned for a procedural pattern. Angles are in radians.
Vec3f procedureCoordinates(const Vec3f& p, const Vec3f& scale, const Vec3f& angles);

// A pattern's value at a point and its slopes along three axes.
struct PatternSlope {
  float value;
  Vec3f slope;
};
template <class Pattern>
PatternSlope patternSlope(const Vec3f& p, const Frame& axes, const Pattern& pattern) {
  const float here = pattern(p);
  const auto along = [&](const Vec3f& axis) { return (pattern(p + 0.1f * axis) - here) * 10; };
  return {here, {along(axes.T), along(axes.B), along(axes.N)}};
}

}  // namespace zbq::shading
