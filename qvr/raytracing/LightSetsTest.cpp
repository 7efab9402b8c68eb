#include <gtest/gtest.h>

#include "qvr/raytracing/LightSets.h"

namespace krQVR {
namespace {

TEST(LightSets, ASpotLooksAlongItsDirectionWhereverItStands) {
  RenderDevice device;
  const struct {
    vec3<float> position, direction;
  } cases[] = {{{1, 2, 3}, {1, 0, 0}}, {{}, {0, 0, 0.5f}}, {{1e9f, 1e9f, 0}, {3, 4, 0}}};
  for (const auto& [position, direction] : cases) {
    LightInstance instance(kSpotLightKind);
    instance.LightProperties()->Position(position);
    instance.LightProperties()->Direction(direction);
    instance.LightProperties()->SpotlightCone({0.5f, 1});
    BrixtelSpotLight set(&device);
    EXPECT_TRUE(set.Update(instance, {}, nullptr));
    const zbq::Revision before = zbq::revision();
    EXPECT_FALSE(set.Update(instance, {}, nullptr));
    EXPECT_EQ(zbq::revision(), before);

    const auto row = [m = set.Root()->transform().m](int i) {
      return vec3<float>{m[4 * i], m[4 * i + 1], m[4 * i + 2]};
    };
    EXPECT_LT(length(row(2) + normalize(direction)), 1e-6);
    EXPECT_LT(length(cross(row(0), row(1)) - row(2)), 1e-6);
    EXPECT_EQ(row(3), position);
    EXPECT_EQ(set.Get(0)->getLightHandle()->parameter(zbq::Light::kConeAngle), 0.5f);
  }
}

}  // namespace
}  // namespace krQVR
