#include <chrono>
#include <cstdio>

#include "shaders/TestHost.h"
#include "tools/Compare.h"

// What a hit costs in the shader alone: the ray tracer answers at once.
namespace zbq {
namespace {

constexpr int kHits = 20000;

struct PlainTexture final : HostTexture {
  Vec4f color;
  explicit PlainTexture(const Vec4f& color) : color(color) {}
  void lookup(Vec4f& out, float) const override { out = color; }
  void lookup(Vec4f& out, const Vec2f&) const override { out = color; }
  void lookup(Vec4f& out, const Vec3f&) const override { out = color; }
};

void measure(const char* name, double atMostMicroseconds, TestShader& shader,
             TestServices& services,
             void (MaterialShader::*call)(ShadingServices&, ShadingContext&)
                 const = &MaterialShader::shade) {
  ShadingContext hit = hitAt(0.7f);
  setVarying(hit, shader, "tangent", Vec3f(1, 0, 0));
  setVarying(hit, shader, "bitangent", Vec3f(0, 1, 0));
  const MaterialShader& material = *shader.operator->();
  double best = 1e9;
  for (int round = 0; round < 9; ++round) {
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < kHits; ++i) {
      ShadingContext context = hit;
      context.position = {0.01f * i, 0.3f, 0.001f * i};
      (material.*call)(services, context);
      bench::keep(context);
    }
    const std::chrono::duration<double, std::micro> time = std::chrono::steady_clock::now() - start;
    best = std::min(best, time.count() / kHits);
  }
  std::printf("%-40s %7.3f us  at most %5.1f us  %s\n", name, best, atMostMicroseconds,
              best <= atMostMicroseconds ? "ok" : "MISSED");
}

}  // namespace
}  // namespace zbq

int main() {
  using namespace zbq;
  TestServices services = TestServices::whiteFurnace();
  services.addLight({0, 0, 1});
  services.addLight({1, 0, 1}, Vec3f(1), 1);

  TestShader classic("LumivistLegacy"), ward("halcyon_Mtl_Ward"), metal("halcyon_Mtl_Metal");
  TestShader paint("halcyon_Mtl_MetallicPaint"), measured("XRite");
  classic.set("transparencyColor", Vec3f()).set("IBLDiffMode", 0).set("IBLSpecMode", 0);
  measure("LumivistLegacy", 0.4, classic, services);
  measure("LumivistLegacy, shadow ray", 0.1, classic, services, &MaterialShader::transmission);

  ward.set("u_diffuseColor", Vec3f(0.5f)).set("u_brdfCurvePower", 5.f).set("u_roughValue", 0.3f);
  measure("Ward", 0.4, ward, services);
  measure("Ward, shadow ray", 0.1, ward, services, &MaterialShader::transmission);

  metal.set("u_flecksEnable", true).set("u_diffuseColor", Vec3f(0.5f)).set("u_roughValue", 0.3f);
  metal.set("u_anisotropyValue", 1.f).set("u_brdf00Reflectivity", 0.5f);
  measure("Metal with flecks", 2, metal, services);
  paint.set("u_flecksEnable", true).set("u_flecksSize", 0.1f).set("u_topcoatEnable", true);
  measure("MetallicPaint with flecks", 2, paint, services);

  const PlainTexture flake({0.5f, 0.4f, 0.9f, 1}), sky(Vec4f(1.5f));
  measured.set("flakeNormalTexture", TextureHandle{&flake, 1});
  for (const char* cube : {"diffuseCube", "specularCube", "reflectCube"})
    measured.set(cube, TextureHandle{&sky, 2});
  measure("XRite with 784 flakes", 25, measured, services);
}
