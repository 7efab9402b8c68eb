#include "shaders/shared/Blocks.h"

namespace zbq::shading {

MapCoordinates Projection::operator()(Vec2f uv, const Vec3f& objectPoint,
                                      const Vec3f& objectNormal) const {
  if (mode == kUV) return {transformTexture(uv, uvMatrix), {}};

  const Vec3f p = transformPoint(objectPoint, matrix);
  if (mode == kCylindrical) {
    const float turns = std::atan2(p.x - 0.5f, p.y - 0.5f) * 0.1591549f;
    return {{(turns + 0.5f) * angularRepeat, p.z}, p};
  }
  if (mode == kSpherical) return {directionToLatLong(normalize(p - Vec3f(0.5f))), p};
  if (mode == kBox) {
    const Vec3f n = abs(transformVector(objectNormal, matrix));
    if (n.x >= n.y && n.x > n.z) return {{p.z, p.y}, p};
    if (n.y > n.x && n.y >= n.z) return {{p.x, p.z}, p};
  }
  return {{p.x, p.y}, p};
}

Vec3f Occlusion::evaluateAmbientOcclusion(ShadingServices& services, const Hit& hit,
                                          const Vec3f& transmissionWeight, float maskWeight) const {
  const float weight = 1 - maxComponent(transmissionWeight);
  const float strength = weight * ambientOcclusionFactor;
  Vec3f visibility;
  if (usePrecalcAO && ambientOcclusionMode == 1) {
    visibility = Vec3f(lookupTexture(ambientOcclusionTexture, hit.uv1).x);
  } else if (usePrecalcAO && ambientOcclusionMode == 2) {
    visibility = Vec3f(hit.vertexRed);
  } else {
    const Vec3f towardRay = flipToward(hit.normal, hit.ray, hit.geometricNormal);
    visibility = services.ambientOcclusion(hit.point, towardRay, strength * maskWeight);
  }
  return lerp(Vec3f(1), ambientOcclusionColor, (Vec3f(1) - visibility) * strength);
}

Vec3f Masking::evaluateMasking(Vec2f uv, const Vec3f& objectPoint,
                               const Vec3f& objectNormal) const {
  if (!hasMap()) return withoutMap();
  const MapCoordinates map = projection()(uv, objectPoint, objectNormal);
  return isBeyondSlab(map) ? Vec3f(1) : mapAmount(map);
}

Vec3f Masking::mapAmount(const MapCoordinates& map) const {
  const Vec4f texel = lookupTexture(maskingTexture, map.at);
  const Vec3f amount = maskingFromAlpha ? Vec3f(texel.w) : texel.rgb();
  return maskingInvertTexture ? Vec3f(1) - amount : amount;
}

bool passesClippingMap(const Vec3f& point, const Texture1D& map) {
  const float count = lookupTexture(map, 0.f).x;
  for (int i = 1; i <= count && i <= 256; ++i) {  // a texel may hold anything
    const Vec4f plane = lookupTexture(map, (i + 0.5f) / (count + 1));
    if (dot(plane.rgb(), point) <= -plane.w) return false;
  }
  return true;
}

}  // namespace zbq::shading
