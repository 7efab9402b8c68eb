#include <gtest/gtest.h>

#include "shaders/TestHost.h"

namespace zbq {
namespace {

// Materials that reflect, scatter and let through no more than they get, as their parameters say.
std::vector<std::pair<std::string, TestShader>> whiteMaterials() {
  std::vector<std::pair<std::string, TestShader>> materials;
  const auto add = [&](const char* name, const char* shader) -> TestShader& {
    return materials.emplace_back(name, TestShader(shader)).second;
  };
  const Vec3f white(1);
  for (const char* ward : {"halcyon_Mtl_Ward", "halcyon_Mtl_Ward_ccb3a2e6"}) {
    add("matt", ward).set("u_diffuseColor", white).set("u_brdf90Reflectivity", 0.f);
    add("glossy", ward)
        .set("u_diffuseColor", white)
        .set("u_brdf00Reflectivity", 0.3f)
        .set("u_brdfCurvePower", 5.f)
        .set("u_roughValue", 0.3f);
    add("metal", ward)
        .set("u_diffuseColor", white)
        .set("u_isMetal", true)
        .set("u_roughValue", 0.2f);
    add("clear", ward)
        .set("u_diffuseColor", white)
        .set("u_brdf90Reflectivity", 0.1f)
        .set("u_transparency", true)
        .set("u_transparencyValue", 0.7f);
  }
  add("glass", "halcyon_Mtl_Dielectric");
  add("frosted glass", "halcyon_Mtl_Dielectric").set("u_roughValue", 0.3f);
  add("pane", "halcyon_Mtl_Glazing").set("u_reflectance", 0.6f);
  add("mirror", "halcyon_Mtl_Mirror").set("u_tintColor", white);
  add("metal", "halcyon_Mtl_Metal")
      .set("u_diffuseColor", white)
      .set("u_roughValue", 0.2f)
      .set("u_anisotropyValue", 3.f)
      .set("u_brdf00Reflectivity", 0.8f)
      .set("u_brdf90Reflectivity", 1.f)
      .set("u_brdfCurvePower", 5.f);
  add("matt metal", "halcyon_Mtl_Metal").set("u_diffuseColor", white);
  add("paint", "halcyon_Mtl_MetallicPaint")
      .set("u_topcoatEnable", true)
      .set("u_baseCurvePower", 5.f)
      .set("u_baseRoughValue", 0.3f);
  add("matt paint", "halcyon_Mtl_MetallicPaint").set("u_base90Reflectivity", 0.f);
  add("classic", "LumivistLegacy")
      .set("diffuseColor", white)
      .set("transparencyColor", Vec3f(0.2f))
      .set("reflectivityColor", Vec3f(0.4f))
      .set("specular2Color", Vec3f())
      .set("reflectAbsorb", 0.1f)
      .set("IBLDiffMode", 0);
  return materials;
}

TEST(Furnace, WhiteSurroundingsLookNoBrighterOnASurface) {
  TestServices white = TestServices::whiteFurnace();
  for (auto& [name, shader] : whiteMaterials())
    for (const bool front : {true, false})
      for (float cosine : {1.f, 0.7f, 0.3f, 0.05f}) {
        ShadingContext context = hitAt(cosine, front);
        setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
        shader->shade(white, context);
        EXPECT_LE(maxComponent(context.color.rgb()), 1.0001f) << name << ' ' << cosine << front;
        EXPECT_GE(minComponent(context.color.rgb()), 0) << name << ' ' << cosine;
      }
}

// Lamps in all directions, one after the other. Each alone lights a white matt surface that faces
// it with 1, all together on the average with one half.
TEST(Furnace, LampsAllAroundGiveNoMoreThanTheySend) {
  std::mt19937 random(3);
  const auto uniform = [&] { return static_cast<float>(random() >> 8) * 0x1p-24f; };
  for (auto& [name, shader] : whiteMaterials())
    for (float cosine : {1.f, 0.5f, 0.2f}) {
      double sum = 0;
      constexpr int lamps = 5000;
      for (int i = 0; i < lamps; ++i) {
        const float z = uniform(), around = 6.2831853f * uniform(), side = std::sqrt(1 - z * z);
        TestServices services;
        services.addLight({side * std::cos(around), side * std::sin(around), z});
        ShadingContext context = hitAt(cosine);
        setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
        shader->shade(services, context);
        sum += maxComponent(context.color.rgb());
      }
      EXPECT_LE(2 * sum / lamps, 1.03) << name << ' ' << cosine;
    }
}

// As much as the eye sees, except for what wide highlights lose, the more the steeper one looks.
TEST(Furnace, PathsKeepTheirWeightOnTheAverage) {
  TestServices services = TestServices::whiteFurnace();
  for (auto& [name, shader] : whiteMaterials())
    for (const bool front : {true, false})
      for (float cosine : {1.f, 0.7f, 0.3f}) {
        double sum = 0;
        constexpr int samples = 5000;
        for (int i = 0; i < samples; ++i) {
          ShadingContext context = hitAt(cosine, front);
          setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
          context.allowDiffuseSample = context.allowGlossySample = context.allowMirrorSample = true;
          for (bool& allow : context.allowTransmission) allow = true;
          shader->sampleScattering(services, context);
          if (context.sampleKind == kNoLobe) continue;
          const Vec3f weight =
              context.sampleValue * context.sampleCosine * context.sampleInversePdf;
          ASSERT_GE(minComponent(weight), 0) << name;
          sum += maxComponent(weight);
        }
        EXPECT_LE(sum / samples, 1.05) << name << ' ' << cosine << ' ' << front;
        if (!front || cosine < 1) continue;
        ShadingContext context = hitAt(cosine);
        shader->shade(services, context);
        EXPECT_GE(sum / samples, 0.7 * context.color.x) << name;
      }
}

}  // namespace
}  // namespace zbq
