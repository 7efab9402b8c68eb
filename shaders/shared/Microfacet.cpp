#include "shaders/shared/Microfacet.h"

#include <cmath>

namespace zbq::shading {

// The bent direction s * ray + t * normal has a cosine of 0.05 with the geometric normal and unit
// length; the second condition is the quadratic equation for t.
Vec3f reflectAboveSurface(const Vec3f& ray, const Vec3f& geometricNormal, const Vec3f& normal) {
  const Vec3f mirrored = reflectVector(ray, normal);
  if (dot(mirrored, geometricNormal) >= 0.05f) return mirrored;

  const float a = dot(geometricNormal, ray), b = dot(normal, geometricNormal);
  const float c = dot(normal, ray);
  if (std::fabs(a) < 1e-6f) return normal;  // a ray along the surface
  const float A = b * b + a * a - 2 * a * b * c;
  const float B = 0.1f * (a * c - b);
  const float C = 0.0025f - a * a;
  float t;
  if (A != 0) {
    const float discriminant = B * B - 4 * A * C;
    if (discriminant < 0) return normal;
    const float root = std::sqrt(discriminant);
    t = max((-B + root) / (2 * A), (-B - root) / (2 * A));
  } else {
    if (B == 0) return normal;
    t = -C / B;
  }
  return normalize((0.05f - t * b) / a * ray + t * normal);
}

Vec3f refractVector(const Vec3f& ray, const Vec3f& normal, float eta) {
  const float c = std::fabs(dot(normal, ray));
  const float k = (c * c - 1) * eta * eta + 1;
  return k <= 1e-6f ? Vec3f() : eta * ray + (eta * c - std::sqrt(k)) * normal;
}

float ggxDistribution(float cosTheta, float a2) {
  if (cosTheta <= 0) return 0;
  a2 = max(a2, 1e-6f);  // a width of 0 would give infinity
  const float c2 = cosTheta * cosTheta;
  const float slope = a2 + (1 - c2) / c2;
  return a2 / (3.141593f * c2 * c2 * slope * slope);
}

float smithG1Ggx(const Vec3f& v, const Vec3f& microfacet, float a2) {
  if (dot(v, microfacet) * v.z <= 0) return 0;
  const float tan2 = max(0, 1 - v.z * v.z) / (v.z * v.z);
  return 2 / (1 + std::sqrt(1 + a2 * tan2));
}

DielectricLobes evaluateDielectricLobes(const Vec3f& wo, const Vec3f& wi, float etaO, float etaI,
                                        float a2) {
  DielectricLobes lobes{0, 0};
  const float cosines = std::fabs(wi.z * wo.z);
  if (cosines < 1e-6f) return lobes;
  const Vec3f h = sign(wo.z) * normalize(wo + wi);
  const float shadowingI = smithG1Ggx(wi, h, a2);
  lobes.reflected = smithG1Ggx(wo, h, a2) * shadowingI * ggxDistribution(h.z, a2) / (4 * cosines);

  const Vec3f ht = -normalize(etaO * wo + etaI * wi);
  const float toI = dot(ht, wi), toO = dot(ht, wo);
  const float spread = etaI * toI + etaO * toO;
  if (spread != 0)
    lobes.transmitted = smithG1Ggx(wo, ht, a2) * shadowingI * ggxDistribution(ht.z, a2) *
                        std::fabs(toI * toO) * etaI * etaI / (cosines * spread * spread);
  return lobes;
}

}  // namespace zbq::shading
