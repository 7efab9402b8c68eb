#include <gtest/gtest.h>

#include <limits>

#include "shaders/TestHost.h"

namespace zbq {
namespace {

// Parameters come from files and sliders. Whatever they hold, every call comes back.
TEST(OddInput, EveryCallEnds) {
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  const float floats[] = {0, 1, 0.5f, -1, 1e30f, -1e30f, 1e-30f, kInfinity, NAN};
  const int ints[] = {0, 1, 2, 3, 4, 5, 6, 7, -1, 100, std::numeric_limits<int>::min()};
  const float cosines[] = {1, 0.5f, 0};
  const TestTexture texture([](Vec3f at) { return Vec4f(at.x, 1e10f * at.y, NAN, -1); });
  std::mt19937 random(7);
  const auto pick = [&](const auto& values) { return values[random() % std::size(values)]; };

  for (const ShaderExports& exports : kShaders)
    for (int round = 0; round < 200; ++round) {
      TestShader shader(exports.name);
      for (const auto& p : shader.declared.parameters) {
        if (random() % 4 == 0) continue;  // some keep their defaults
        char* at = reinterpret_cast<char*>(shader.base()) + p.offset;
        const auto put = [&](const auto& value) { std::memcpy(at, &value, sizeof value); };
        if (p.kind == "Bool") put(random() % 2 == 0);
        if (p.kind == "Int") put(pick(ints));
        if (p.kind.starts_with("Texture")) put(static_cast<TextureHandle>(texture));
        if (p.kind == "Float") put(pick(floats));
        if (p.kind == "Float3") put(Vec3f(pick(floats), pick(floats), pick(floats)));
        if (p.kind == "Matrix3") put(Mat3f{{pick(floats), 1, 0, pick(floats), 1}});
        if (p.kind == "Matrix4") put(Mat4f{{pick(floats), 1, 0, 0, pick(floats), 1}});
      }
      TestServices services = TestServices::whiteFurnace();
      services.addLight({1, 1, 1}, Vec3f(1), round % 3);
      ShadingContext context = hitAt(pick(cosines), round % 2 == 0);
      setVarying(context, shader, "tangent", Vec3f(pick(floats), 0, 0));
      const int kind = shader.base()->getShaderKind();
      if (kind == 1) static_cast<LightShader*>(shader.base())->shade(services, context);
      if (kind == 2) static_cast<EnvironmentShader*>(shader.base())->shade(services, context);
      if (kind != 0) continue;
      shader->shade(services, context);
      shader->transmission(services, context);
      shader->evaluateScattering(services, context);
      shader->sampleScattering(services, context);
    }
}

}  // namespace
}  // namespace zbq
