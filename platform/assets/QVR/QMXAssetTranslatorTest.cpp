// What the ray tracer gets. How assets look in real time is tested with the effect factory.
#include <gtest/gtest.h>

#include <cmath>

#include "QVR/Brixtel.h"
#include "QVR/QMXAssetTranslator.h"
#include "tremvale/assets.h"

namespace QVR::QMX {
namespace {

using namespace BrixtelShaderInterface;
using Asset = kr::Reference<assets::IAssetInstance>;

// Lets a test read what its native shader would get.
class NamedMaterial : public GenericWardMaterial {
 public:
  std::string proposedShader() {
    UnicodeString name = "plain";
    generateProceduralShader(name);
    return name.c_str();
  }
  template <class T>
  T uniform(const char* name) const {
    Parameter<T> parameter;
    EXPECT_TRUE(getParameter(name, parameter)) << name;
    return parameter.value;
  }
  // What a shader reads at these texture coordinates.
  zbq::Vec4f sample(const std::string& name, const zbq::Vec2f& uv) const {
    return zbq::lookupTexture(
        uniform<TextureRef>((name + "Map").c_str()).handle(),
        zbq::transformTexture(uv, uniform<zbq::Mat3f>((name + "Transform").c_str())));
  }
};

Devices::AVirtualDevice* device() {
  static Devices::AVirtualDevice* const made = [] {
    Objects::Toolkit::Initialize();
    std::atexit(Objects::Toolkit::Shutdown);
    assets::GetIAssetLibraryManager()->initialize();
    Devices::ACreationParameters parameters;
    parameters.mDeviceName = Objects::Intern(u"VirtualDeviceGL");
    return Devices::Sys::CreateVirtualDevice(parameters);
  }();
  return made;
}

class Translator : public testing::Test {
 protected:
  Translator() {
    InterfaceFactory::initialize();
    translator.RayTracing(true);
    auto& manager = *assets::GetIAssetLibraryManager();
    for (const auto& location : manager.libraryLocations())
      if (!m_library) m_library = manager.loadLibrary(location.path);
  }
  ~Translator() override {
    assets::GetIAssetLibraryManager()->unloadLibrary(m_library);
    InterfaceFactory::shutdown();
  }

  Asset make(const char16_t* kind) const {
    return assets::adopt(
        m_library->createInstance(assets::adopt(m_library->findDefinition(kind)).get()));
  }
  Asset connect(const Asset& asset, const char16_t* name, const char16_t* kind) const {
    const Asset map = make(kind);
    asset->findProperty(name)->connect(map.get());
    asset->findProperty(name)->setConnected(true);
    return map;
  }
  static void set(const Asset& asset, const char16_t* name, double value) {
    asset->findProperty(name)->valueAs<assets::IScalarValue>()->set(value, 0);
  }

  NamedMaterial& traced(const Asset& asset) {
    const std::string kind = AssetValues(*asset, {}).kind();
    InterfaceFactory::getRef()->registerInterface(
        kind.c_str(), []() -> AShader* { return new NamedMaterial; },
        [](AShader* shader) { delete shader; }, "brixShaders64");
    m_instance = translator.translate(asset.get(), false, true, true);
    return dynamic_cast<NamedMaterial&>(
        *Objects::Singleton<Brixtel::BrixtelPalette>::Instance()->MaterialInterface(m_instance));
  }

  QMXAssetTranslator translator{device()};

 private:
  const assets::IAssetLibrary* m_library = nullptr;
  Objects::AutoPtr<Devices::EffectInstance> m_instance;
};

TEST_F(Translator, EachFamilyGetsItsColourAsLight) {
  translator.LinearizeInput(true);
  const struct {
    const char16_t* kind;
    const char* uniform;
    float red;
  } cases[] = {{u"Hardwood", "u_diffuseColor", 0.263f},
               {u"Metal", "u_specularColor", 0.692f},
               {u"Mirror", "u_tintColor", 0.890f},
               {u"Glazing", "u_refractColor", 0.787f},
               {u"Water", "u_absorptionCoef", -std::log10(0.5225f) / 1000}};
  for (const auto& c : cases)
    EXPECT_NEAR(traced(make(c.kind)).uniform<zbq::Vec3f>(c.uniform).x / c.red, 1, 0.005)
        << c.uniform;
  EXPECT_EQ(translator.translate(make(u"Checker").get(), false, true, true), nullptr);
}

TEST_F(Translator, OnlyWaterIsTracedAsALiquid) {
  constexpr int kRippledLiquid = 3;
  EXPECT_EQ(traced(make(u"Water")).uniform<int>("u_procedureMapEnable"), kRippledLiquid);
  EXPECT_EQ(traced(make(u"SolidGlass")).uniform<int>("u_procedureMapEnable"), 0);
}

TEST_F(Translator, MapsAreBakedAndLaidByTheUnit) {
  const Asset stone = make(u"Stone");
  const Asset checker = connect(stone, u"material_Color", u"Checker");
  set(checker, u"map_Width", 200);
  set(checker, u"map_Angle", 90);
  set(checker, u"map_OffsetU", 10);
  translator.Unit(assets::kMillimeter);
  const NamedMaterial& material = traced(stone);
  // The map's u runs along v, and its v against u, from u = 10 on.
  EXPECT_EQ(material.sample("u_diffuse", {5, 50}).x, 0);
  EXPECT_EQ(material.sample("u_diffuse", {5, 150}).x, 1);
  EXPECT_EQ(material.sample("u_diffuse", {15, 50}).x, 1);
}

// Such as a picture that goes on over the joints of tiles.
TEST_F(Translator, AMapRepeatsNoSoonerThanThoseThatFeedIt) {
  const struct {
    const char16_t *kind, *onlyFirst;
    double value;
  } cases[] = {{u"Tile", u"map_GapShare", 0}, {u"Noise", u"map_ThresholdLow", 1}};
  for (const auto& c : cases) {
    const Asset stone = make(u"Stone"), map = connect(stone, u"material_Color", c.kind);
    set(map, c.onlyFirst, c.value);
    set(connect(map, u"map_Color1", u"Checker"), u"map_Width", 300);
    const NamedMaterial& material = traced(stone);
    for (const auto& [u, isWhite] : {std::pair(1, false), {11, false}, {21, true}, {31, false}})
      EXPECT_EQ(material.sample("u_diffuse", {float(u), 1}).x > 0.5f, isWhite) << u;
  }
}

TEST_F(Translator, InAPatternAMapLiesAsItDoesAlone) {
  const std::pair<const char16_t*, const char*> channels[] = {
      {u"material_Color", "u_diffuse"},
      {u"material_Roughness", "u_rough"},
      {u"material_Cutout", "u_cutout"},
      {u"material_Transparency", "u_transparency"},
      {u"material_Bump", "u_normal0"}};
  const zbq::Vec2f places[] = {{1.2f, 2}, {37.3f, 5}, {300, -200}, {-555, 1234}, {20, 3}, {81, 60}};
  for (const auto& [property, uniform] : channels) {
    const Asset generic = make(u"Generic");
    const auto connectNarrow = [&](const char16_t* kind) {
      const Asset map = connect(generic, property, kind);
      set(map, u"map_Width", 230);
      set(map, u"map_Height", 7);
      return map;
    };
    const Asset alone = connectNarrow(u"Gradient");
    const int fromCentre = 1;  // so it falls to another side at each place
    alone->findProperty(u"map_Shape")->valueAs<assets::IChoiceListValue>()->set(fromCentre, 0);
    set(alone, u"map_Angle", 30);
    std::vector<zbq::Vec4f> texels;
    for (const zbq::Vec2f& at : places) texels.push_back(traced(generic).sample(uniform, at));
    const Asset tiles = connectNarrow(u"Tile");
    set(tiles, u"map_GapShare", 0);
    set(tiles, u"map_ColorVariance", 0);
    tiles->findProperty(u"map_Color1")->connect(alone.get());
    tiles->findProperty(u"map_Color1")->setConnected(true);
    for (std::size_t i = 0; i < texels.size(); ++i) {
      const zbq::Vec4f texel = traced(generic).sample(uniform, places[i]);
      EXPECT_NEAR(texel.x, texels[i].x, 0.02 * std::abs(texels[i].x) + 1e-4) << uniform << i;
      EXPECT_NEAR(texel.y, texels[i].y, 0.02 * std::abs(texels[i].y) + 1e-4) << uniform << i;
    }
  }
}

// Also at joints, and where a map ends that is laid once.
TEST_F(Translator, AReliefClimbsAsHighAsItsColoursSay) {
  const Asset stone = make(u"Stone");
  const auto connectChecker = [&](const Asset& to, const char16_t* name, double size, float first,
                                  float second) {
    const Asset map = connect(to, name, u"Checker");
    set(map, u"map_Width", size);
    set(map, u"map_Height", 1000);
    const auto setRed = [&](const char16_t* color, float red) {
      map->findProperty(color)->valueAs<assets::IColorValue>()->set({red, 0, 0, 1}, 0);
    };
    setRed(u"map_Color1", first);
    setRed(u"map_Color2", second);
    return map;
  };
  const Asset outer = connectChecker(stone, u"material_Bump", 1000, 0.5f, 0.9f);
  const Asset inner = connectChecker(outer, u"map_Color1", 200, 0.2f, 0.6f);
  inner->findProperty(u"map_RepeatU")->valueAs<assets::IBooleanValue>()->set(false, 0);

  const NamedMaterial& material = traced(stone);
  constexpr float kStep = 0.01f, kSlopeOfOne = 0.003f * 100;  // a repeat of `outer` is 100 long
  float height = 0.2f, u = 5;
  for (const auto& [to, expected] : {std::pair(15, 0.6f), {30, 0.5f}, {75, 0.9f}}) {
    for (; u < to; u += kStep)
      height -= material.sample("u_normal0", {u, 2}).x / kSlopeOfOne * kStep;
    EXPECT_NEAR(height, expected, 0.05) << to;
  }
}

// Else grains form a lattice that is seen from afar.
TEST_F(Translator, TracedGrainsGoOnForLong) {
  const Asset stone = make(u"Stone");
  for (const char16_t* channel : {u"material_Color", u"material_Bump"})
    set(connect(stone, channel, u"Speckle"), u"map_Size", 10);
  const NamedMaterial& material = traced(stone);
  for (const char* map : {"u_diffuse", "u_normal0"}) {
    float change = 0, whole = 0;
    for (float u = 0.25f; u < 8; ++u)
      for (float v = 0.25f; v < 8; ++v) {
        const float here = material.sample(map, {u, v}).x;
        change += std::abs(here - material.sample(map, {u + 8, v + 8}).x);
        whole += std::abs(here);
      }
    EXPECT_GT(change, 0.1f * whole) << map;
  }
}

TEST_F(Translator, WoodBeginsAnewOnlyWhereItsPlanksDo) {
  const Asset stone = make(u"Stone"), planks = connect(stone, u"material_Color", u"Tile");
  connect(planks, u"map_Color1", u"Wood");
  const NamedMaterial& material = traced(stone);
  for (float u = 0.3f; u < 10; ++u)
    EXPECT_NEAR(material.sample("u_diffuse", {u, 4}).x, material.sample("u_diffuse", {u + 10, 4}).x,
                1e-3)
        << u;
}

TEST_F(Translator, AMapThatAShaderLacksCountsByItsMean) {
  for (const char16_t* kind : {u"Metal", u"MetallicPaint"}) {
    const Asset asset = make(kind);
    set(asset, u"material_Reflectance", 0.9);
    connect(asset, u"material_Reflectance", u"Checker");
    EXPECT_NEAR(traced(asset).uniform<float>(kind == std::u16string_view(u"Metal")
                                                 ? "u_brdf00Reflectivity"
                                                 : "u_base00Reflectivity"),
                0.5, 0.01);
  }
  const Asset metal = make(u"Metal");
  connect(metal, u"material_Roughness", u"Checker");
  EXPECT_NEAR(traced(metal).uniform<float>("u_glossyValueU"), lobeWidth(0.5f), 0.01);
  const Asset mirror = make(u"Mirror"), tiles = connect(mirror, u"material_Color", u"Tile");
  set(tiles, u"map_GapShare", 0);
  const Asset broad = connect(tiles, u"map_Color1", u"Gradient");
  set(broad, u"map_Width", 1e5);
  EXPECT_NEAR(traced(mirror).uniform<zbq::Vec3f>("u_tintColor").x, 0.5, 0.01);
  // Black where the outer one is black, and where it shows the inner one, that is black, too.
  connect(connect(mirror, u"material_Color", u"Checker"), u"map_Color2", u"Checker");
  EXPECT_NEAR(traced(mirror).uniform<zbq::Vec3f>("u_tintColor").x, 0.5, 0.01);
  // Joints count by their share, also where they are much finer than the outer map.
  const Asset broadest = connect(mirror, u"material_Color", u"Checker");
  set(connect(broadest, u"map_Color2", u"Tile"), u"map_Width", 1);
  EXPECT_NEAR(traced(mirror).uniform<zbq::Vec3f>("u_tintColor").x, 0.316, 0.01);
}

// Heights count by the mean size of a repeat.
TEST_F(Translator, TheNormalLeansAwayFromRisingGround) {
  const Asset stone = make(u"Stone");
  const Asset gradient = connect(stone, u"material_Bump", u"Gradient");
  set(stone, u"material_BumpAmount", 1);
  const struct {
    float angle, height, u, v;
  } cases[] = {{0, 100, -1, 0}, {90, 100, 0, -1}, {180, 100, 1, 0}, {0, 25, -0.4f, 0}};
  for (const auto& c : cases) {
    set(gradient, u"map_Angle", c.angle);
    set(gradient, u"map_Height", c.height);
    const NamedMaterial& material = traced(stone);
    const float amount = 3.33f * material.uniform<float>("u_normal0Amount");
    const zbq::Vec4f slope = material.sample("u_normal0", {5, 5});
    EXPECT_NEAR(amount * slope.x, c.u * kBumpHeight, 1e-3) << c.angle << ' ' << c.height;
    EXPECT_NEAR(amount * slope.y, c.v * kBumpHeight, 1e-3) << c.angle << ' ' << c.height;
  }
}

TEST_F(Translator, TheCutThroughASolidBumpMapHasNoSeam) {
  const Asset stone = make(u"Stone"), noise = connect(stone, u"material_Bump", u"Noise");
  for (const bool isLayered : {false, true}) {
    if (isLayered) set(connect(noise, u"map_Color1", u"Gradient"), u"map_Width", 1e5);
    const zbq::TextureHandle slopes = traced(stone).uniform<TextureRef>("u_normal0Map").handle();
    const auto steepest = [&](float u) {
      float most = 0;
      for (float v = 0; v < 1; v += 0.01f)
        most = std::max(most, std::abs(zbq::lookupTexture(slopes, zbq::Vec2f(u, v)).x));
      return most;
    };
    EXPECT_LT(steepest(0), steepest(0.56f)) << isLayered;
  }
}

TEST_F(Translator, AGenericNoiseTakesItsOwnShader) {
  const Asset generic = make(u"Generic");
  const Asset noise = connect(generic, u"material_Color", u"Noise");
  EXPECT_EQ(traced(generic).proposedShader(), "trvl_bxnc_Mtl_Ward_120b7820");
  connect(noise, u"map_Color1", u"Checker");
  EXPECT_EQ(traced(generic).proposedShader(), "plain");
}

TEST_F(Translator, OddValuesAndMissingPicturesGiveNumbers) {
  for (const double odd : {double(NAN), 0.0, -1e300, double(INFINITY)})
    for (const char16_t* kind : {u"UnifiedBitmap", u"Tile", u"Noise", u"Wood", u"Marble"}) {
      const Asset stone = make(u"Stone");
      const Asset map = connect(stone, u"material_Color", kind);
      for (const auto& property : map->properties()) {
        if (auto* number = property->valueAs<assets::IScalarValue>()) number->set(odd, 0);
        if (auto* file = property->valueAs<assets::IUriValue>()) file->set(u"/no/such.png", 0);
      }
      const NamedMaterial& material = traced(stone);
      if (Parameter<bool> mapped; material.getParameter("u_diffuseMapEnable", mapped))
        EXPECT_TRUE(std::isfinite(material.sample("u_diffuse", {0.3f, 0.3f}).x)) << odd;
      else
        EXPECT_EQ(kind, std::u16string(u"UnifiedBitmap"));
    }
}

}  // namespace
}  // namespace QVR::QMX
