#pragma once

#include "zbq/shader.h"

// Procedures that only the metal material draws on.
namespace zbq::shading {

// Perforated sheet. Sizes are in units of the pattern, which is repeated every space + size.
struct Cutouts {
  enum Pattern { kStaggeredHoles = 1, kHoles, kStaggeredSquares, kWireMesh, kHoneycomb = 6, kMap };
  int pattern;
  float scale, center, space, size;

  float cutoutCoverage(Vec2f uv) const;  // 1: metal, 0: a hole
};

Vec3f anodizedNoiseColor(ShadingServices& services, const Vec3f& point);

float patinaNoise(ShadingServices& services, Vec2f at);  // in [0, 1]
// The noise's upper `percent` is covered; below it the patina fades out.
float patinaCoverage(float noise, float percent);

// Slope of square pyramids, two units wide.
Vec2f rampBumpGradient(Vec2f at);

}  // namespace zbq::shading
