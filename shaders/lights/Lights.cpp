/*
 * Two lights that answer for one point at a time: shade reads distance, direction and axis from
 * the context and writes lightTransmission and lightColor back. Points out of range or outside the
 * spot's cone return first, which leaves both fields as they came and saves the shadow query. The
 * colour is written without the shadow, which stays apart in the transmission.
 */
#include "shaders/shared/Parameters.h"

namespace zbq {

using namespace shading;

struct krPointLight final : Light<krPointLight> {
  Vec3f color{1, 0.5f, 0.1f};
  bool castShadows = true;
  float range = 10000;
  Vec3f attenuationFactors{1, 0, 0};  // light falls off as 1 - (distance / x)^y
  ZBQ_PARAMETERS(color, castShadows, range, attenuationFactors)

  void shade(ShadingServices& services, ShadingContext& context) const override;
};

struct krSpotLight final : Light<krSpotLight> {
  Vec3f color{0.1f, 1, 0.5f};
  float range = 10000;
  Vec3f attenuationFactors{1, 0, 0};  // as above, and to the side as cosine^z
  bool castShadows = true;
  float cosPenumbra = 0.9f;  // no light beyond this angle
  float cosUmbra = 0.95f;    // all of it within this one
  ZBQ_PARAMETERS(color, range, attenuationFactors, castShadows, cosPenumbra, cosUmbra)

  void shade(ShadingServices& services, ShadingContext& context) const override;
};

namespace {

float distanceFalloff(float distance, const Vec3f& factors) {
  // With x = 100 and y = 2 a point at distance 50 gets 1 - 0.25 = 0.75; beyond x the value is held
  // at 0.
  return clampUnit(1 - std::pow(distance / factors.x, factors.y));
}

Vec3f shadow(ShadingServices& services, const ShadingContext& context, bool castShadows) {
  return castShadows ? services.shadowTransmission(context.position, context.lightPosition)
                     : Vec3f(1);
}

}  // namespace

void krPointLight::shade(ShadingServices& services, ShadingContext& context) const {
  if (context.lightDistance > range) return;
  context.lightTransmission = shadow(services, context, castShadows);
  context.lightColor = distanceFalloff(context.lightDistance, attenuationFactors) * color;
}

void krSpotLight::shade(ShadingServices& services, ShadingContext& context) const {
  if (context.lightDistance > range) return;
  const float cosine = clampUnit(dot(context.lightDirection, context.spotAxis));
  if (cosine < cosPenumbra) return;
  context.lightTransmission = shadow(services, context, castShadows);
  // Between 0.9 and 0.95 a cosine of 0.925 is halfway and gets 0.5. The comparison also keeps
  // equal limits away from smoothstep, which would divide by their difference.
  const float edge = cosine < cosUmbra ? smoothstep(cosPenumbra, cosUmbra, cosine) : 1;
  context.lightColor = edge * distanceFalloff(context.lightDistance, attenuationFactors) *
                       std::pow(cosine, attenuationFactors.z) * color;
}

}  // namespace zbq

ZBQ_EXPORT_SHADER(krPointLight)
ZBQ_EXPORT_SHADER(krSpotLight)
