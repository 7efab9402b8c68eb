#pragma once

#include "shaders/shared/Frame.h"

// Reflection and refraction at smooth and rough surfaces. Directions point away from the surface
// and lie in its frame (z along the normal) where nothing else is said.
namespace zbq::shading {

// Mirrors a ray at the shading normal, bent so far that it leaves the geometric surface with a
// cosine of at least 0.05. World space.
Vec3f reflectAboveSurface(const Vec3f& ray, const Vec3f& geometricNormal, const Vec3f& normal);
inline Vec3f reflectVector(const Vec3f& ray, const Vec3f& normal) {
  return ray - 2 * dot(ray, normal) * normal;
}
// The ray behind a surface, eta being the index before it over the one behind; zero from the
// critical angle on. The normal faces the ray.
Vec3f refractVector(const Vec3f& ray, const Vec3f& normal, float eta);

// The GGX distribution and its shadowing; a2 is the squared width.
float ggxDistribution(float cosTheta, float a2);
float smithG1Ggx(const Vec3f& v, const Vec3f& microfacet, float a2);

// Reflection and transmission of a rough boundary between etaO (the viewer's side) and etaI,
// still without the Fresnel share of each.
struct DielectricLobes {
  float reflected, transmitted;
  float weighted(float fresnel) const { return fresnel * reflected + (1 - fresnel) * transmitted; }
};
DielectricLobes evaluateDielectricLobes(const Vec3f& wo, const Vec3f& wi, float etaO, float etaI,
                                        float a2);

// Lets light fade in between cosines of 0.05 and 0.25, which hides the edges of coarse meshes.
inline float grazingFade(const Vec3f& toLight, const Vec3f& normal, float scale) {
  return scale * smoothstep(0, 0.2f, dot(toLight, normal) - 0.05f);
}

inline float schlickGeneral(float cosTheta, float exponent, float f0, float f90) {
  return f0 + (f90 - f0) * std::pow(1 - clampUnit(cosTheta), exponent);
}

}  // namespace zbq::shading
