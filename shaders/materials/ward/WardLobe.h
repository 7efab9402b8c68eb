#pragma once

#include "shaders/shared/Microfacet.h"

// The diffuse and anisotropic glossy reflectance of metals, paints and the Ward materials. Local
// directions: the ray arrives, so that ray.z < 0 above the surface; all others leave it.
namespace zbq::shading {

struct WardColors {
  Vec3f diffuse, specular;
  float alphaX = 0.01f, alphaY = 0.01f;  // widths of the lobe along the tangent and bitangent
};

struct WardValue {
  Vec3f value;     // reflectance, without cosine
  float pdf = -1;  // of wardSampleDirection; -1: no light goes this way, 0: only diffuse light
};

WardValue wardBrdfAndPdf(const Vec3f& ray, const Vec3f& toLight, const WardColors& colors);
inline Vec3f wardBrdf(const Vec3f& ray, const Vec3f& toLight, const WardColors& colors) {
  return wardBrdfAndPdf(ray, toLight, colors).value;
}
// Draws a direction from the lobe.
WardValue wardSampleDirection(const Vec3f& ray, const WardColors& colors, Vec2f sample,
                              Vec3f& direction);
// A square mapped to the unit disk, and from there to directions that favour the normal.
Vec2f concentricDiskSample(Vec2f sample);
Vec3f cosineHemisphereSample(Vec2f sample);

inline float luminance(const Vec3f& c) {
  return 0.212671f * c.x + 0.71516f * c.y + 0.072169f * c.z;
}

// sampleScattering of the materials above the surface: picks a direction from the diffuse part,
// the lobe or both, and writes the sample into the context.
struct WardSampler {
  bool cosineFromFrame;  // rather than from the unbumped normal

  void operator()(ShadingServices& services, ShadingContext& context, const Frame& frame,
                  const Vec3f& localRay, const WardColors& colors) const;
};

// Light on a surface of this colour, from the sky and from other surfaces. The latter comes from
// what hides the sky, so occlusion doesn't darken it. Asks for nothing that is multiplied with
// black.
Vec3f ambientLighting(ShadingServices& services, const Vec3f& color, const Vec3f& point,
                      const Vec3f& normal, bool withoutOcclusion);
Vec3f indirectLighting(ShadingServices& services, const Vec3f& color, const Vec3f& point,
                       const Vec3f& normal);

// Brightness of the sparkling flecks in a lattice of this cell size.
float flecksNoise(ShadingServices& services, const Vec3f& point, float size, float density);

}  // namespace zbq::shading
