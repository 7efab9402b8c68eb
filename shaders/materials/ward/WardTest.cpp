#include <gtest/gtest.h>

#include "shaders/TestHost.h"
#include "shaders/materials/ward/WardNodes.h"

// The Ward material, its variants and their nodes.
namespace zbq {
namespace {

Vec4f shaded(TestShader& shader, TestServices& services, ShadingContext context,
             Vec2f uv = {0.25f, 0.5f}) {
  setVarying(context, shader, "tangent", Vec3f(1, 0, 0));
  setVarying(context, shader, "bitangent", Vec3f(0, 1, 0));
  setVarying(context, shader, "uv", uv);
  context.color = Vec4f(-1);
  shader->shade(services, context);
  return context.color;
}

// Without reflection, so that colours come back as they are.
TestShader matt(const char* name, const Vec3f& color) {
  TestShader shader(name);
  shader.set("u_diffuseColor", color).set("u_brdf90Reflectivity", 0.f);
  return shader;
}

const TestTexture kBlue(Vec4f(0, 0, 1, 0.5f)), kGreen(Vec4f(0, 1, 0, 1));

TEST(Ward, LightsMattSurfaces) {
  for (const char* name : {"halcyon_Mtl_Ward", "halcyon_Mtl_Ward_f05db29e"}) {
    TestShader ward = matt(name, {1, 0.5f, 0});
    TestServices services;
    services.addLight({0, 0, 1}, Vec3f(0.5f));
    EXPECT_EQ(shaded(ward, services, hitAt(0.7f)), Vec4f(0.5f, 0.25f, 0, 1));
    services.lights[0].direction = {std::sqrt(1 - 0.15f * 0.15f), 0, 0.15f};  // half faded
    EXPECT_NEAR(shaded(ward, services, hitAt(0.7f)).x, 0.15f * 0.25f, 1e-5);
    services.lights.clear();
    services.ambient = services.indirect = Vec3f(0.5f);
    // Of the sky alone, and twice: for the light, and for the material's own tint.
    services.open = Vec3f(0.5f);
    EXPECT_NEAR(shaded(ward, services, hitAt(0.7f)).x, 0.625f, 1e-6);
    ward.set("NacreneAODisable", true);
    EXPECT_NEAR(shaded(ward, services, hitAt(0.7f)).x, 0.75f, 1e-6);
  }
}

TEST(Ward, ReflectsByTheViewingAngle) {
  TestShader ward("halcyon_Mtl_Ward");
  ward.set("u_diffuseColor", Vec3f(1)).set("u_brdfCurvePower", 1.f);  // 0.1 to 1
  TestServices services;
  services.reflected = {0, 0, 1};
  services.ambient = {1, 0, 0};
  services.open = Vec3f(1);
  const Vec4f seen = shaded(ward, services, hitAt(0.5f));
  EXPECT_NEAR(seen.x, 0.45f, 1e-6);
  EXPECT_NEAR(seen.z, 0.55f, 1e-6);
  ward.set("u_reflectionHighlightOnly", true);
  EXPECT_EQ(shaded(ward, services, hitAt(0.5f)).z, 0);
}

TEST(Ward, LightComesThroughFromTheOtherSide) {
  TestShader paper = matt("halcyon_Mtl_Ward", Vec3f(1));
  paper.set("u_transparency", true)
      .set("u_transparencyValue", 0.5f)
      .set("u_translucencyValue", 0.8f);
  TestServices services;
  services.addLight({0, 0, -1});
  EXPECT_EQ(shaded(paper, services, hitAt(0.7f)), Vec4f(0, 0, 0, 1)) << "seen from outside";
  EXPECT_NEAR(shaded(paper, services, hitAt(0.7f, false)).x, 0.4f, 1e-6);
  EXPECT_EQ(services.asked.traceReflection, 0);

  ShadingContext shadow = hitAt(1);
  paper->transmission(services, shadow);
  EXPECT_EQ(shadow.transmission, Vec3f(0.5f));
}

TEST(Ward, ClearAndPiercedSheetsPassPathsAsTheyPassTheView) {
  for (const char* name : {"halcyon_Mtl_Ward", "halcyon_Mtl_Ward_f05db29e"}) {
    TestShader sheet = matt(name, {0.8f, 0.4f, 0});
    sheet.set("u_transparency", true).set("u_brdf90Reflectivity", 0.2f);
    sheet.set("u_cutoutMapEnable", true);
    for (const auto& [transparency, ior, coverage] :
         {std::tuple{1.f, 1.f, 1.f}, {0.6f, 1.f, 1.f}, {0.6f, 1.5f, 1.f}, {0.6f, 1.5f, 0.25f}})
      for (const bool front : {true, false}) {
        const TestTexture cutout{Vec4f(coverage)};
        sheet.set("u_transparencyValue", transparency).set("u_ior", ior);
        sheet.set<TextureHandle>("u_cutoutMap", cutout);
        Vec3f sum;
        constexpr int samples = 4000;
        TestServices services;
        for (int i = 0; i < samples; ++i) {
          ShadingContext context = hitAt(0.8f, front);
          setVarying(context, sheet, "tangent", Vec3f(1, 0, 0));
          context.allowDiffuseSample = context.allowTransmission[0] = true;
          sheet->sampleScattering(services, context);
          if (context.cutoutPassThrough)
            sum += Vec3f(1);
          else if (context.sampleKind == kStraight)
            sum += context.sampleValue * (context.sampleCosine * context.sampleInversePdf);
        }
        services.refracted = services.behind = Vec4f(1);
        const Vec4f seen = shaded(sheet, services, hitAt(0.8f, front));
        EXPECT_NEAR(length(sum / samples - seen.rgb()), 0, 0.03f)
            << name << ' ' << transparency << ' ' << ior << front;
      }
  }
}

TEST(Ward, CutoutsAndDecalsShowWhatLiesBehind) {
  TestShader ward = matt("halcyon_Mtl_Ward", Vec3f(1));
  TestServices services;
  services.addLight({0, 0, 1});
  services.behind = {0, 0, 1, 1};
  const TestTexture quarter(Vec4f(0.25f));
  ward.set("u_cutoutMapEnable", true).set<TextureHandle>("u_cutoutMap", quarter);
  EXPECT_EQ(shaded(ward, services, hitAt(1)), Vec4f(0.25f, 0.25f, 1, 1));
  ShadingContext shadow = hitAt(1);
  ward->transmission(services, shadow);
  EXPECT_EQ(shadow.transmission, Vec3f(0.75f));

  ward.set("u_transparency", true).set("u_transparencyValue", 0.6f);
  ward->transmission(services, shadow);
  EXPECT_NEAR(shadow.transmission.x, 0.75f + 0.25f * 0.6f, 1e-6);
  ward.set("u_transparency", false);

  ward.set("u_cutoutMapEnable", false).set("u_isDecal", true);
  EXPECT_EQ(shaded(ward, services, hitAt(1)), Vec4f(1));
  EXPECT_EQ(shaded(ward, services, hitAt(1), {1.1f, 0.5f}), Vec4f(0, 0, 1, 1));
}

TEST(Ward, BumpedNormalsNeverFaceAway) {
  TestShader ward = matt("halcyon_Mtl_Ward", Vec3f(1));
  ward.set("u_brdf90Reflectivity", 1.f).set("u_normal1MapEnable", true);
  ward.set("u_normal1Amount", 100.f).set("u_normal1AsShadingNormal", true);
  TestServices services = TestServices::whiteFurnace();
  for (int i = 0; i < 64; ++i) {
    const float angle = i * 0.1f;
    const TestTexture tilt(Vec4f(std::cos(angle), std::sin(angle), 0, 1));
    ward.set<TextureHandle>("u_normal1Map", tilt);
    const Vec4f seen = shaded(ward, services, hitAt(i % 2 ? 1 : 0.1f));
    EXPECT_NEAR(seen.x, 1, 1e-5) << i;
    EXPECT_GE(services.direction.z, 0.049f);
  }
}

TEST(Ward, EveryReliefTiltsTheNormal) {
  TestShader ward("halcyon_Mtl_Ward");
  TestServices services;
  for (int kind = 0; kind <= 8; ++kind) {
    ward.set("u_procedureMapEnable", kind).set("u_procedureMapAmount", 1.f);
    bool tilted = false;
    for (int i = 0; i < 10; ++i) {
      ShadingContext context = hitAt(1);
      context.position = {0.3f * i, 0.7f * i, 0.1f};
      shaded(ward, services, context);
      EXPECT_NEAR(length(services.direction), 1, 1e-4) << kind;
      tilted |= services.direction != Vec3f(0, 0, 1);
    }
    EXPECT_EQ(tilted, kind != 0 && kind != 4 && kind != 8) << kind;
  }
}

TEST(WardVariants, GraphsTakeThePlaceOfMaps) {
  const struct {
    const char* shader;
    std::vector<const char*> blue, green;  // textures and amounts of these nodes
    const char* noise;                     // mixes them half and half
  } cases[] = {
      {"halcyon_Mtl_Ward_ccb3a2e6",
       {"_ward_diffuse_color_Noise_color1_UnifiedBitmap_"},
       {"_ward_diffuse_color_Noise_color2_UnifiedBitmap_"},
       "_ward_diffuse_color_Noise_"},
      {"halcyon_Mtl_Ward_33632204",
       {"_ward_diffuse_color_Noise_color1_Noise_color1_UnifiedBitmap_",
        "_ward_diffuse_color_Noise_color1_Noise_color2_UnifiedBitmap_"},
       {"_ward_diffuse_color_Noise_color2_Noise_color1_UnifiedBitmap_",
        "_ward_diffuse_color_Noise_color2_Noise_color2_UnifiedBitmap_"},
       "_ward_diffuse_color_Noise_"},
  };
  for (const auto& c : cases) {
    TestShader ward = matt(c.shader, Vec3f(1));
    ward.set("u_diffuseMapEnable", true).set(c.noise + std::string("type"), 1);  // 0 levels: 0.5
    ward.set(c.noise + std::string("thresholdHigh"), 1.f);
    for (const auto& [nodes, texture] : {std::pair(c.blue, &kBlue), {c.green, &kGreen}})
      for (const std::string node : nodes)
        ward.set<TextureHandle>(node + "texture", *texture).set(node + "amount", 1.f);
    TestServices services;
    services.addLight({0, 0, 1});
    EXPECT_EQ(shaded(ward, services, hitAt(1)), Vec4f(0, 0.5f, 0.5f, 1)) << c.shader;
    ward.set("u_imageFadeEnable", 1);  // by the alpha of the graph: 0.75
    EXPECT_EQ(shaded(ward, services, hitAt(1)), Vec4f(0.25f, 0.625f, 0.625f, 1)) << c.shader;
  }
}

// A group scales the mesh from another unit.
TEST(WardVariants, NoiseHasItsSizeInTheScene) {
  const std::string noise = "_ward_diffuse_color_Noise_";
  TestShader ward = matt("halcyon_Mtl_Ward_120b7820", Vec3f(1));
  ward.set("u_diffuseMapEnable", true).set(noise + "size", 1.f).set(noise + "thresholdHigh", 1.f);
  ward.set(noise + "color2", Vec4f(1));
  TestServices services;
  services.addLight({0, 0, 1});
  ShadingContext hit = hitAt(1);
  hit.objectPosition = {10, 8, 6};
  hit.objectTransform.m[0] = 0.1f, hit.objectTransform.m[5] = 0.25f,
  hit.objectTransform.m[10] = 0.5f;
  EXPECT_NEAR(shaded(ward, services, hit).x, services.noise4({1, 2, 3, 0}), 1e-5);
}

TEST(WardVariants, CutoutGraph) {
  TestShader ward = matt("halcyon_Mtl_Ward_82261344", Vec3f(1));
  const TestTexture half(Vec4f(0.5f));
  ward.set("u_cutoutMapEnable", true).set<TextureHandle>("u_cutoutMap", kGreen);
  ward.set<TextureHandle>("_ward_cutout_map_UnifiedBitmap_texture", half);
  ward.set("_ward_cutout_map_UnifiedBitmap_amount", 0.5f);
  TestServices services;
  ShadingContext shadow = hitAt(1);
  ward->transmission(services, shadow);
  EXPECT_EQ(shadow.transmission, Vec3f(0.75f));
}

TEST(WardVariants, HeightGraphsTiltTheNormal) {
  const TestTexture ramp([](Vec3f at) { return Vec4f(at.x, 0, 0, 1); });
  for (const std::string node :
       {"halcyon_Mtl_Ward_b9aac246 _ward_normal0_map_UnifiedBitmap_",
        "halcyon_Mtl_Ward_aa598cb4 _ward_normal0_map_Noise_color2_UnifiedBitmap_",
        "halcyon_Mtl_Ward_82261344 u_normal0Map"}) {
    const auto space = node.find(' ');
    TestShader ward(node.substr(0, space));
    ward.set("u_normal0MapEnable", true).set("u_normal0Amount", 50.f);
    const std::string prefix = node.substr(space + 1);
    if (prefix == "u_normal0Map")
      ward.set<TextureHandle>(prefix, ramp);
    else
      ward.set<TextureHandle>(prefix + "texture", ramp).set(prefix + "amount", 1.f);
    TestServices services;
    shaded(ward, services, hitAt(1));
    EXPECT_LT(services.direction.x, -0.2f) << node << ": away from where it rises";
    EXPECT_NEAR(services.direction.y, 0, 1e-6);
  }
}

TEST(NoiseNode, ThresholdsAndLevels) {
  TestServices services;
  shading::NoiseNode node;
  node.size = 1;
  const float noise = services.noise4({1, 2, 3, 0});
  const auto share = [&] { return node.share(services, {1, 2, 3}); };
  node.thresholdHigh = 1;
  EXPECT_EQ(share(), noise);
  node.thresholdLow = noise + 0.01f;
  EXPECT_EQ(share(), 0);
  node.thresholdLow = node.thresholdHigh = noise - 0.01f;
  EXPECT_EQ(share(), 1);

  const struct {
    float levels;
    int octaves;
  } cases[] = {{0, 0}, {0.3f, 1}, {2.5f, 3}, {3, 3}, {-1, 0}, {1e30f, 24}, {NAN, 0}};
  for (const int type : {1, 2})
    for (const auto& c : cases) {
      node.type = type;
      node.levels = c.levels;
      services.asked = {};
      share();
      EXPECT_EQ(services.asked.noise, c.octaves) << c.levels;
    }
}

TEST(TileNode, LaysBricks) {
  TestServices services;
  shading::TileNode tile;
  tile.horizontalCount = 4;
  tile.verticalCount = 8;
  tile.horizontalGap = tile.verticalGap = 0.02f;
  const Vec4f brick(1, 0, 0, 1), mortar(0, 0, 1, 1);
  const auto at = [&](float u, float v) { return tile(services, {u, v}, brick, mortar); };
  // Cells are 1 / 4.02 wide and 1 / 8.02 high; odd rows are shifted by half a cell.
  const float width = 1 / 4.02f, height = 1 / 8.02f;
  EXPECT_EQ(at(0.5f * width, 0.5f * height), brick);
  EXPECT_EQ(at(1.01f * width, 0.5f * height), mortar);
  EXPECT_EQ(at(0.5f * width, 1.01f * height), mortar);
  EXPECT_EQ(at(0.51f * width, 1.5f * height), mortar);
  EXPECT_EQ(at(1.01f * width, 1.5f * height), brick);
  EXPECT_EQ(at(1.25f, 0.5f), Vec4f());
  tile.repeatX = true;
  EXPECT_EQ(at(1 + 0.5f * width, 0.5f * height), brick);

  tile.useRowEdit = true;  // bricks of double width in every second row
  tile.perRow = 2;
  tile.changeRow = 2;
  EXPECT_EQ(at(1.01f * width, 0.5f * height), mortar);
  EXPECT_EQ(at(1.01f * width, 1.5f * height), mortar);  // shifted by half of the double width
  EXPECT_EQ(at(2.01f * width, 1.5f * height), brick);

  tile.colorVariance = 1;
  const Vec4f one = at(0.3f * width, 0.5f * height), other = at(1.5f * width, 0.5f * height);
  EXPECT_EQ(one, at(0.7f * width, 0.5f * height));
  EXPECT_NE(one, other);
  tile.holes = 100;
  EXPECT_EQ(at(0.5f * width, 0.5f * height), mortar);

  // Settings without sense end in some colour between 0 and 1.
  for (const float odd : {0.f, -5.f, 1e30f, -1e30f, NAN}) {
    tile.horizontalCount = tile.edgeRoughness = tile.lineShift = odd;
    tile.perRow = 0;
    tile.holes = 3;
    const Vec4f color = at(0.3f, 0.3f);
    EXPECT_TRUE(color.x >= 0 && color.x <= 1) << odd;
  }
}

}  // namespace
}  // namespace zbq
