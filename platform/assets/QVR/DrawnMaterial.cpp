// The model of the ray-traced materials, without rays: Lambert's diffuse light under Ward's
// highlight, split by Schlick's approximation of the Fresnel term. The environment stands in for
// what is mirrored, and blending for what is seen through.
#include "QVR/DrawnMaterial.h"

#include "QVR/MapGraph.h"

namespace QVR::QMX {
namespace {

// How much higher a surface is one pixel further, to either side. The changes within pairs of
// pixels miss steps that lie between two pairs, so those of patterns are found between a pixel's
// corners.
constexpr char kClimb[] =
    "float3 assetClimb(float height) { return float3(ddx(height), ddy(height), 0.0); }";
constexpr char kClimbInPixel[] =
    R"(float3 assetClimbInPixel(float corner, float besideX, float besideY) {
  return float3(besideX - corner, besideY - corner, 0.0);
})";
// The surface gradient of a height from its change between pixels (Mikkelsen). The height is
// given in repeats of the map, whose length follows from how far `at` moves.
constexpr char kBump[] =
    R"(float3 assetBump(float3 climb, float3 at, float amount, float3 Pw, float3 Nw) {
  float3 px = ddx(Pw), py = ddy(Pw), acrossY = cross(py, Nw), acrossX = cross(Nw, px);
  float area = dot(px, acrossY);
  float repeat = (length(px) + length(py)) / max(length(ddx(at)) + length(ddy(at)), 1e-20);
  float3 gradient = (climb.x * acrossY + climb.y * acrossX) * amount * repeat;
  return area == 0.0 ? Nw : unit(Nw - gradient / area);
})";
constexpr char kRipples[] = "float assetRipples(float3 at) { return assetNoise(at); }";
constexpr char kWorldPlace[] =
    "float3 assetWorldPlace(float3 Pw, float size) { return Pw / size; }";

constexpr char kFresnel[] =
    R"(float assetFresnel(float facing, float grazing, float3 Nw, float3 Vw) {
  return lerp(facing, max(facing, grazing), pow(saturate(1.0 - abs(dot(Nw, Vw))), 5.0));
})";
constexpr char kDiffuse[] = R"(float3 assetDiffuse(float3 light, float3 L, float3 Nw) {
  return light * saturate(dot(Nw, L));
})";
// The traced materials' lobe, so that a highlight is as bright in either picture.
constexpr char kHighlight[] = R"(float3 assetHighlight(float3 light, float3 L, float roughness,
    float narrowest, float anisotropy, float3 Nw, float3 Tw, float3 Vw) {
  float3 H = unit(L + Vw);
  float NL = dot(Nw, L), NV = dot(Nw, Vw), NH = dot(Nw, H), TH = dot(Tw, H);
  if (NL <= 0.0 || NV <= 0.0) return float3(0.0);
  float along = max(roughness * roughness, narrowest), across = max(along * anisotropy, narrowest);
  float off = TH * TH / (along * along) + max(1.0 - NH * NH - TH * TH, 0.0) / (across * across);
  return light * exp(-off / max(NH * NH, 1e-6)) * sqrt(NL / max(NV, 0.05)) / (12.566372 * along * across);
})";
// The environment is kept blurred by cosine powers from 1 (gloss 0) to 256 (gloss 0.5), and sharp
// (gloss 1). A lobe of width w has the power 1 / (2 w²), so 256 is a width of 0.0442.
// Of a brushed surface it is the mean of both widths.
constexpr char kGloss[] = R"(float assetGloss(float roughness, float anisotropy) {
  float width = roughness * roughness * sqrt(anisotropy);
  if (width < 0.0442) return 1.0 - 0.5 * width / 0.0442;
  return saturate(log2(0.5 / (width * width)) / 16.0);
})";

// Half of a highlight comes from the flecks: few are bright, and white ones give back as much as
// the paint without them. Flecks smaller than a pixel give their mean.
constexpr char kFlecks[] = R"(float3 assetFlecks(float3 at, float3 color) {
  float sparkle = pow(assetHash(floor(at)), 7.0);
  float blur = saturate(length(ddx(at)) + length(ddy(at)) - 1.0);
  return 0.5 + 4.0 * color * lerp(sparkle, 1.0 / 8.0, blur);
})";
constexpr char kPearl[] =
    R"(float3 assetPearl(float3 color, float3 pearl, float amount, float3 Nw, float3 Vw) {
  return lerp(color, pearl, amount * saturate(1.0 - abs(dot(Nw, Vw))));
})";

// The light that passes through a surface, as its tint leaves it. The clearer a cloudy one is, the
// less of its colour it gives to that, as in the traced materials.
constexpr char kCloudyPassing[] =
    R"(float4 assetCloudyPassing(float transparency, float3 color, float3 tint) {
  return float4(transparency * lerp(color, float3(1.0), transparency) * tint, 1.0);
})";
constexpr char kClearPassing[] =
    R"(float4 assetClearPassing(float3 color, float layers, float3 tint) {
  return float4(pow(saturate(color), float3(layers)) * tint, 1.0);
})";
// The body of a surface: the colour that it scatters, and as w the share of light that passes in
// the clearest colour. Blending takes all colours alike, so a pass before it takes the rest.
constexpr char kCloudy[] = R"(float3 assetCloudy(float3 color, float transparency) {
  return color * (1.0 - transparency);
})";
constexpr char kBody[] = R"(float4 assetBody(float3 color, float3 passing) {
  return float4(color, saturate(max(passing.r, max(passing.g, passing.b))));
})";

constexpr char kMatt[] = R"(float4 assetMatt(float4 body, float3 light, float3 AmbientEnv) {
  return float4(body.rgb * (light + AmbientEnv), body.w);
})";
// "gloss" is never read: connecting it makes the environment's gloss part of the graph.
constexpr char kShiny[] = R"(float4 assetShiny(float4 below, float reflected, float3 color,
    float3 highlights, float3 flecks, float gloss, float3 SpecularEnv) {
  return below * (1.0 - reflected) +
         float4(reflected * color * (highlights * flecks + SpecularEnv), 0.0);
})";
constexpr char kPixel[] =
    R"(float4 assetPixel(float4 light, float3 emission, float emissionScale, float3 tint) {
  return float4((light.rgb + emission * emissionScale) * tint, 1.0 - light.w);
})";
constexpr char kCutout[] = R"(float4 assetCutout(float4 color, float coverage) {
  clip(coverage - 0.5);
  return color;
})";

AFragment* newFragment(const char16_t* name, EFragmentType type) {
  auto* const fragment = new ShadeFragment;
  fragment->Name(Intern(name));
  fragment->FragmentType(type);
  return fragment;
}

AFragment* newLightSelector() {
  AFragment* const selector = newFragment(u"assetLightSelector", kSelectorFragment);
  auto* const first = new InParameter(selector, Intern(u"light0"), AParameter::kStruct, 0);
  auto* const chosen = new OutParameter(selector, selector->Name(), AParameter::kStruct, 0);
  first->StructName("irradiance");
  chosen->StructName("irradiance");
  selector->AddInput(
      new InParameter(selector, Intern(u"light1selectionIndex"), AParameter::kInt, 0));
  selector->AddInput(first);
  selector->AddOutput(chosen);
  return selector;
}

// Sums diffuse light and highlights over the lights.
AFragment* newLightSum(const AFragment& selector) {
  AFragment* const sum = newFragment(u"assetLightSum", kAccumulatorFragment);
  for (const char16_t* name : {u"assetDiffuseSum", u"assetHighlightSum"}) {
    auto* const term = new InParameter(sum, Intern(name), AParameter::kFloat3, 0);
    sum->AddInput(term);
    sum->AddOutput(new AliasParameter(sum, term));
  }
  sum->AddInput(new InParameter(sum, Intern(u"selector"), AParameter::kString, 0));
  sum->Input(2)->AsString(selector.Name()->String());
  return sum;
}

AFragment* fromLibrary(const char16_t* name) {
  return ObjModel::Factory().CreateAs<AFragment>(Intern(name));
}

class Builder {
 public:
  Builder(AVirtualDevice& device, const char* owner, const Surface& surface, const Look& look)
      : mGraph(device, owner),
        mMaps(mGraph),
        mSurface(surface),
        mAsset(surface.asset),
        mLook(look) {}

  EffectInstance* build() {
    if (mLook.lit && mLook.maps) mNormal = bumpedNormal();
    Operand color = valueOf(mSurface.color);
    if (mLook.lit && mAsset.flag(u"material_Pearl"))
      color = mGraph.add(kPearl, {color, colorOf(u"material_PearlColor"),
                                  mAsset.number(u"material_PearlAmount", 0), mNormal});
    const Operand light = mLook.lit ? lit(color) : body(color);
    EffectInstance* const instance = mGraph.instantiate(pixel(light), mNormal, mGloss);
    instance->IsTransparent(mSurface.isTransparent());
    return instance;
  }

  EffectInstance* buildPassing() {
    AFragment* const light = mSurface.isClear() ? passing(valueOf(mSurface.color), {})
                                                : passing({}, valueOf(mSurface.transparency));
    return mGraph.instantiate(cutOut(light), nullptr, nullptr);
  }

 private:
  Operand valueOf(const Channel& channel) {
    return mLook.maps ? mMaps.valueOf(channel) : channel.value;
  }
  float anisotropy() const { return mAsset.number(u"material_Anisotropy", 1, 0.01f, 100); }
  Operand colorOf(const char16_t* name) {
    return valueOf({mAsset.color(name, {1, 1, 1, 1}, true), mAsset.map(name), true});
  }

  AFragment* bumpedNormal() {
    if (mSurface.bump.map)
      return mGraph.add(
          kBump, {climb(), mMaps.repeatsOf(*mSurface.bump.map), mSurface.bumpAmount * kBumpHeight});
    const float ripples = mAsset.number(u"material_RippleAmount", 0);
    if (ripples == 0) return nullptr;
    AFragment* const at = mGraph.add(kWorldPlace, {{}, mAsset.extent(u"material_RippleSize")});
    return mGraph.add(kBump, {mGraph.add(kClimb, {mGraph.add(kRipples, {at})}), at, ripples});
  }

  AFragment* climb() {
    const Operand height = mMaps.valueOf(mSurface.bump);
    if (!mMaps.hasSteps()) return mGraph.add(kClimb, {height});
    constexpr float kFrom = -0.47f, kTo = 0.53f;  // steps just between two pixels count in one
    const auto heightAt = [&](float x, float y) {
      return MapGraph(mGraph, vec3<float>{x, y, 0}).valueOf(mSurface.bump);
    };
    return mGraph.add(kClimbInPixel,
                      {heightAt(kFrom, kFrom), heightAt(kTo, kFrom), heightAt(kFrom, kTo)});
  }

  // A solid is drawn twice, its back and its front.
  AFragment* passing(Operand color, Operand transparency) {
    if (!mSurface.isClear())
      return mGraph.add(kCloudyPassing, {transparency, mSurface.color.value, mSurface.tint});
    const float layers = mSurface.family == Surface::kPane ? float(mSurface.sheets) : 0.5f;
    return mGraph.add(kClearPassing, {color, layers, mSurface.tint});
  }

  Operand body(Operand color) {
    if (!mSurface.isTransparent()) return mGraph.add(kBody, {color, 0.f});
    if (mSurface.isClear()) return mGraph.add(kBody, {0.f, passing(color, {})});
    const Operand transparency = valueOf(mSurface.transparency);
    AFragment* const scattered = mGraph.add(kCloudy, {color, transparency});
    return mGraph.add(kBody, {scattered, passing(color, transparency)});
  }

  Operand lit(Operand color) {
    AFragment* const selector = mGraph.add(newLightSelector(), {});
    AFragment* const light = mGraph.add(fromLibrary(u"irradiance"), {selector});
    const auto field = [&](const char16_t* name) { return light->Output(Intern(name)); };
    AFragment* const diffuse = mGraph.add(kDiffuse, {field(u"diffuseI"), field(u"L"), mNormal});
    if (!mLook.reflects)
      return mGraph.add(kMatt, {body(color), mGraph.add(newLightSum(*selector), {diffuse, 0.f})});

    const Operand roughness = valueOf(mSurface.roughness);
    const Operand tangent = anisotropy() == 1 ? Operand(0.f) : Operand();
    AFragment* const highlight =
        mGraph.add(kHighlight, {field(u"specularI"), field(u"L"), roughness, kNarrowestHighlight,
                                anisotropy(), mNormal, tangent});
    AFragment* const sum = mGraph.add(newLightSum(*selector), {diffuse, highlight});
    return withReflection(mGraph.add(kMatt, {body(color), sum}), color, sum->Output(1), roughness);
  }

  // Paint has the wide highlight of its base and the sharp reflections of its coat.
  Operand withReflection(Operand below, Operand color, Operand highlights, Operand roughness) {
    if (mSurface.family == Surface::kPaint) roughness = mAsset.number(u"material_CoatRoughness", 0);
    mGloss = mGraph.add(fromLibrary(u"glossPassThrough"),
                        {mGraph.add(kGloss, {roughness, anisotropy()})});
    AFragment* const reflected = mGraph.add(
        kFresnel, {valueOf(mSurface.reflectance), mSurface.grazingReflectance(), mNormal});
    Operand flecks = 1.f;
    if (mAsset.flag(u"material_Flecks"))
      flecks =
          mGraph.add(kFlecks, {mGraph.add(kWorldPlace, {{}, mAsset.extent(u"material_FleckSize")}),
                               colorOf(u"material_FleckColor")});
    return mGraph.add(kShiny, {below, reflected, mSurface.isMetallic ? color : Operand(1.f),
                               highlights, flecks, mGloss});
  }

  AFragment* pixel(Operand light) {
    return cutOut(mGraph.add(kPixel, {light, valueOf(mSurface.emission),
                                      emissionScale(mAsset.settings()), mSurface.tint}));
  }

  AFragment* cutOut(AFragment* color) {
    if (!mSurface.cutout.map) return color;
    return mGraph.add(kCutout, {color, mMaps.valueOf(mSurface.cutout)});  // shape, so in every look
  }

  ShaderGraph mGraph;
  MapGraph mMaps;
  const Surface& mSurface;
  const AssetValues& mAsset;
  const Look mLook;
  AFragment *mNormal = nullptr, *mGloss = nullptr;
};

}  // namespace

EffectInstance* drawnMaterial(AVirtualDevice& device, const Surface& surface, const Look& look) {
  return Builder(device, "asset", surface, look).build();
}

EffectInstance* passingLight(AVirtualDevice& device, const Surface& surface, const Look& look) {
  return Builder(device, "passing", surface, look).buildPassing();
}

bool passesAllColorsAlike(const Surface& surface, const Look& look) {
  const auto isGrey = [](const vec4<float>& c) { return c.x == c.y && c.y == c.z; };
  const bool isPatterned = surface.isClear() && look.maps && surface.color.map;
  return isGrey(surface.tint) && isGrey(surface.color.value) && !isPatterned;
}

}  // namespace QVR::QMX
