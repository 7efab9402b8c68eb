#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "krPicture/Picture.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/ImageLight.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Graphics {
namespace {

using namespace Test;

// A sky with a sun, over green ground: red towards +x, and darker towards +y.
struct Sky {
  Sky() {
    EXPECT_TRUE(device());  // it registers the fragments
    krPicture::Picture picture;
    picture.width = 128;
    picture.height = 64;
    for (int y = 0; y < 64; ++y)
      for (int x = 0; x < 128; ++x) {
        const float red = std::max(0.0f, std::cos((x / 128.0f - 0.25f) * 6.2832f));
        const float bright = 0.75f - 0.25f * std::cos(x / 128.0f * 6.2832f);
        const bool isSun = std::abs(x - 50) < 5 && std::abs(y - 12) < 4;
        const float color[] = {isSun ? 1 : red * bright,
                               isSun    ? 1
                               : y > 32 ? 0.6f * bright
                                        : 0.4f,
                               isSun    ? 1
                               : y > 32 ? 0.1f
                                        : bright,
                               1};
        for (const float c : color) picture.bytes.push_back(std::uint8_t(255 * c));
      }
    path = std::filesystem::temp_directory_path() / ("sky" + std::to_string(getpid()) + ".png");
    krPicture::save(path.u16string().c_str(), picture);
  }
  ~Sky() { std::filesystem::remove(path); }
  AutoPtr<TextureInstance> Load(EEnvMapType layout) {
    IBaseRaster* raster = nullptr;
    EXPECT_EQ(device()->Caches()->Textures()->AcquireEnvironmentMap(
                  raster, Intern(path.u16string().c_str()), layout, 1, 0),
              0);
    AutoPtr<TextureInstance> texture(new TextureInstance(raster));
    texture->Sampler(AcquireSamplerState(device(), Intern(u"LinearClamp")));
    return texture;
  }
  std::filesystem::path path;
};

void draw(EffectInstance* look, GraphicScheme* scheme, const vec3<float>& place = {}) {
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  const AutoPtr<ARenderCamera> view(camera({3, -4, 2}));
  view->Activate(*context);
  context->GlobalGraphicScheme(scheme);
  const AutoPtr<ARenderList> world(new ARenderList);
  world->AddNode(node(ball(), look, place));
  const AutoPtr<ScriptPipeRenderer> renderer(new ScriptPipeRenderer(u"SwapAgent,DrawAgent"));
  renderer->Render(*context, world);
}

TEST(Environment, IsTheSameAsCubeAndAsLatLong) {
  Sky sky;
  const AutoPtr<TextureInstance> flat(sky.Load(kLatLong)), cube(sky.Load(kUprightCross));
  FragmentBuilder readFlat(u"readFlat",
                           R"(float3 readFlat(texture2D map, sampler2D samp, float3 Nw) {
  float2 uv = float2(atan2(-Nw.x, -Nw.y) / 6.2831853 + 0.5, 0.5 - asin(Nw.z) / 3.1415927);
  return tex2D(samp, uv, float2(0.0), float2(0.0)).rgb;
})");
  FragmentBuilder readCube(u"readCube",
                           R"(float3 readCube(textureCUBE map, samplerCUBE samp, float3 Nw) {
  return texCUBE(samp, float3(Nw.x, Nw.z, -Nw.y)).rgb;
})");
  std::vector<Pixel> drawn[2];
  for (int i = 0; i < 2; ++i) {
    const AutoPtr<EffectInstance> look(effect((i ? readCube : readFlat).Fragment()));
    look->Values().AsTexture(look->Effect()->Parameters().Find(Intern(u"map")), i ? cube : flat);
    Canvas canvas;
    draw(look, nullptr);
    drawn[i] = pixels(*canvas.color);
  }
  int far = 0;
  for (std::size_t i = 0; i < drawn[0].size(); ++i)
    far += std::abs(drawn[0][i].red - drawn[1][i].red) +
               std::abs(drawn[0][i].green - drawn[1][i].green) +
               std::abs(drawn[0][i].blue - drawn[1][i].blue) >
           60;
  EXPECT_LT(far, 60);  // where the colour jumps
  const LightPicture both[] = {reducedLight(static_cast<ASimpleTexture&>(*flat->TheTexture())),
                               reducedLight(static_cast<ASimpleTexture&>(*cube->TheTexture()))};
  for (const vec3<float>& d : {vec3<float>{1, 0.1f, 0.3f},
                               {-1, 0.1f, 0.3f},
                               {0.2f, 1, -0.3f},
                               {0.2f, -1, -0.3f},
                               {0.1f, 0.1f, 1},
                               {0.1f, 0.1f, -1}})
    for (int k = 0; k < 3; ++k)
      EXPECT_NEAR(lightFrom(both[0], normalize(d))[k], lightFrom(both[1], normalize(d))[k], 0.05f);
}

TEST(Environment, LightsMattAndGlossyBalls) {
  Sky sky;
  const AutoPtr<AFragment> generator(
      Utilities::ScriptFragmentHelper::AcquireFragment(Intern(u"IBLImageGeneratorFragment")));
  generator->Input(Intern(u"latLong"))->AsTexture(sky.Load(kLatLong));
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  ScriptInterpreter interpreter(context);
  ASSERT_TRUE(interpreter.RenderFragment(generator));

  const auto shader = [&](const char16_t* name, const char* text, const char16_t* output) {
    AutoPtr<AFragment> fragment(FragmentBuilder(name, text, kTextureFunctionFragment).Fragment());
    TextureInstance* map = generator->Output(Intern(output))->AsTexture();
    EXPECT_TRUE(map);
    if (map) map->Sampler(AcquireSamplerState(device(), Intern(u"LinearClamp")));
    fragment->Input(Intern(u"map"))->AsTexture(map);
    return fragment;
  };
  const AutoPtr<IBLInstance> light(new IBLInstance);
  light->AmbientShader(shader(u"matt", R"(float3 matt(texture2D map, sampler2D samp, float3 Nw) {
  float2 uv = float2(atan2(-Nw.x, -Nw.y) / 6.2831853, -asin(Nw.z) / 3.1415927) + 0.5;
  return tex2D(samp, uv).rgb;
})",
                              u"DiffuseMap"));
  light->SpecularShader(
      shader(u"glossy",
             R"(float3 glossy(texture3D map, sampler3D samp, float3 Nw, float3 Vw, float gloss) {
  float3 r = reflect(-Vw, Nw);
  float2 uv = float2(atan2(-r.x, -r.y) / 6.2831853, -asin(r.z) / 3.1415927) + 0.5;
  return tex3D(samp, float3(uv, gloss)).rgb;
})",
             u"GlossyVolumeMap"));
  const AutoPtr<GraphicScheme> scheme(new GraphicScheme);
  scheme->AddInstance(light);

  Canvas canvas(kFormatBGRA8, 4);
  const struct {
    const char* text;
    vec3<float> place;
  } looks[] = {{"float3 look(float3 AmbientEnv) { return AmbientEnv; }", {-0.9f, -0.7f, 0}},
               {"float3 look(float3 SpecularEnv) { return SpecularEnv; }", {0.9f, 0.7f, 0}}};
  for (const auto& [text, place] : looks)
    draw(effect(FragmentBuilder(u"look", text).Fragment()), scheme, place);
  expectPicture(*canvas.color, "environment");
}

}  // namespace
}  // namespace QVR::Graphics
