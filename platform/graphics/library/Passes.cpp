// The passes that clear, map tones and filter surroundings.
#include <algorithm>
#include <cstring>

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/ImageLight.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Graphics {
namespace {

class ClearPass : public NativePass {
 public:
  ClearPass() : NativePass(u"VE_ClearFragment") {
    Add(u"clearColor", AParameter::kFloat4);
    Add(u"clearFlag", AParameter::kInt).AsInt(kClearColor | kClearDepth);
  }
  IClone* Clone() override { return new ClearPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    if (!Bind(interpreter)) return false;
    interpreter.DrawContext()->VirtualDevice()->Clear(Value(u"clearFlag").AsInt(),
                                                      Value(u"clearColor").AsFloat4(), 1, 0);
    return true;
  }
};

// Turns light into display values as a camera with film would.
constexpr char kFilm[] = R"(struct Film {
  float exposure, crush, burn, saturation, gamma;
  float3 white;
};
float3 developed(float3 picture, Film film) {
  float3 light = max(picture, 0.0) * film.exposure / max(film.white, 1e-6);
  float3 v = light * (1.0 + light * film.burn) / (1.0 + light);
  float3 dark = lerp(pow(v, float3(1.0 + 2.0 * film.crush)), sqrt(v), v);
  v = lerp(dark, v, greaterThanEqual(v, float3(1.0)));
  float grey = dot(v, float3(0.2126, 0.7152, 0.0722));
  v = max(lerp(float3(grey), v, film.saturation), 0.0);
  return pow(v, float3(film.gamma));
}
float least(float3 v) { return min(v.r, min(v.g, v.b)); }
float largest(float3 v) { return max(v.r, max(v.g, v.b)); })";

// A cut-out was drawn on a page. From its display values the share of the page's colour that is
// seen through it is taken away, so that the rest, multiplied by its alpha already, gives the
// picture again when it is laid over that page. Coloured glass lets other shares of each colour
// pass: the largest is taken that leaves no colour below 0 or above its alpha.
void registerToneCurve() {
  FragmentBuilder curve(u"photographicToneCurve",
                        R"(float4 toneCurve(texture2D source, sampler2D samp,
    bool isActive, float cm2_factor, float4 whitepoint, float film_iso, float camera_shutter,
    float f_number, float vignetting, float crush_blacks, float burn_highlights, float saturation,
    float phototone_gamma, float aspect_ratio, float4 wholeView, bool isCutOut, bool isPageGone,
    float3 page, float3 U0) {
  float4 texel = tex2D(samp, U0.xy);
  if (!isActive && !isCutOut) return texel;
  float exposure = cm2_factor;
  if (film_iso > 0.0)
    exposure *= film_iso / camera_shutter * 0.16981132 / (15.4 * f_number * f_number);
  float2 fromCenter = ((U0.xy - wholeView.xy) / wholeView.zw - 0.5) * float2(1.0, aspect_ratio);
  float cosine = inversesqrt(1.0 + vignetting * dot(fromCenter, fromCenter));
  exposure *= cosine * cosine * cosine * cosine;
  Film film = Film(exposure, crush_blacks, burn_highlights, saturation, phototone_gamma,
                   whitepoint.rgb);
  if (!isCutOut) return float4(developed(texel.rgb, film), texel.a);

  float3 behind = (1.0 - texel.a) * page, light = texel.rgb + (isPageGone ? behind : float3(0.0));
  float3 shown = light, blank = page;
  float open = 1.0 - texel.a, rounding = 1.0 / 510.0;  // half a step of eight bits
  if (isActive) {
    shown = developed(light, film);
    blank = developed(page, film);
    rounding = 1e-9;
    open = largest((shown - developed(max(light - behind, 0.0), film)) / (blank + 1e-9));
  }
  float3 below = (shown + rounding) / (blank + 1e-9);
  float3 above = (max(1.0 - shown, 0.0) + rounding) / (max(1.0 - blank, 0.0) + 1e-9);
  float share = saturate(min(open, min(least(below), least(above))));
  return float4(max(shown - share * blank, 0.0), 1.0 - share);
})",
                        kTextureFunctionFragment);
  curve.Fragment()->Implementation(0)->AddDeclaration(Intern(u"developed"), kFilm);
  curve.Register();
}

class ToneMappingPass : public NativePass {
 public:
  ToneMappingPass() : NativePass(u"VE_PhotographicToneMapping") {
    Add(u"input", AParameter::kTarget);
    Add(u"active", AParameter::kBool).AsBool(true);
    Add(u"whitepoint", AParameter::kFloat4).AsFloat4({1, 1, 1, 1});
    Add(u"image_x_resolution", AParameter::kInt);
    Add(u"image_y_resolution", AParameter::kInt);
    Add(u"isCutOut", AParameter::kBool);
    Add(u"isPageGone", AParameter::kBool);  // a cut-out's page was taken away from the light before
    Add(u"page", AParameter::kFloat3);
    const std::pair<const char16_t*, float> settings[] = {
        {u"cm2_factor", 1},      {u"film_iso", 0},     {u"camera_shutter", 1},  {u"f_number", 1},
        {u"vignetting", 0},      {u"crush_blacks", 0}, {u"burn_highlights", 0}, {u"saturation", 1},
        {u"phototone_gamma", 1}, {u"aspect_ratio", 1}};
    for (const auto& [name, value] : settings) Add(name, AParameter::kFloat).AsFloat(value);
  }
  ToneMappingPass(const ToneMappingPass& other) : NativePass(other) {}
  IClone* Clone() override { return new ToneMappingPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    static UString* const input = Intern(u"input");
    static UString* const active = Intern(u"active");
    static UString* const isActive = Intern(u"isActive");
    static UString* const wholeView = Intern(u"wholeView");
    ATarget* source = interpreter.TargetOf(Input(input));
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    ATarget* const target = source ? Bind(interpreter) : nullptr;
    if (!target) return false;
    if (mGeneration != device.StateGeneration()) {
      mGeneration = device.StateGeneration();
      mEffect = fragmentEffect(device, Intern(u"photographicToneCurve"))->NewInstance();
      mSource = new TextureInstance;
      mSource->Sampler(AcquireSamplerState(&device, Intern(u"PointClamp")));
      mEffect->Values().AsTexture(mEffect->Effect()->Parameters().Find(Intern(u"source")), mSource);
    }
    mSource->TheTexture(source);
    const AParameterSet& parameters = mEffect->Effect()->Parameters();
    for (int i = 0; i < parameters.Count(); ++i) {
      UString* const name = parameters.At(i)->Name();
      if (InParameter* setting = Input(name == isActive ? active : name))
        mEffect->Values().Assign(i, valueOf(*setting));
    }
    const vec4<float> view =
        ViewArea(*interpreter.DrawContext(), *target, Viewport()).whole.AsFloat4();
    const float width = float(target->Width()), height = float(target->Height());
    mEffect->Values().AsFloat4(parameters.Find(wholeView),
                               {view.x / width, view.y / height, view.z / width, view.w / height});
    DrawOver(interpreter, mEffect);
    mSource->TheTexture(nullptr);
    return true;
  }

 private:
  int mGeneration = 0;  // of the device that the effect is for
  AutoPtr<EffectInstance> mEffect;
  AutoPtr<TextureInstance> mSource;
};

// Filters an environment picture for matt and for more or less glossy surfaces.
class ImageLightPass : public ScriptFragment {
 public:
  ImageLightPass() {
    Name(Intern(u"IBLImageGeneratorFragment"));
    const auto add = [&](const char16_t* name, AParameter::EType type) -> InParameter& {
      AddInput(new InParameter(this, Intern(name), type, 0));
      return *Input(Intern(name));
    };
    add(u"latLong", AParameter::kTexture2D);
    add(u"Cube", AParameter::kTextureCube);
    add(u"MinShininess", AParameter::kFloat).AsFloat(1);
    add(u"MaxShininess", AParameter::kFloat).AsFloat(256);
    add(u"ShininessCount", AParameter::kInt).AsInt(8);
    add(u"Dimension", AParameter::kInt);
    add(u"UseMRT", AParameter::kBool);
    AddOutput(new OutParameter(this, Intern(u"GlossyVolumeMap"), AParameter::kTexture3D, 0));
    AddOutput(new OutParameter(this, Intern(u"DiffuseMap"), AParameter::kTexture2D, 0));
  }
  ImageLightPass(const ImageLightPass& other) : ScriptFragment(other) {}
  IClone* Clone() override { return new ImageLightPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    const auto value = [&](const char16_t* name) -> AParameter& {
      return valueOf(*Input(Intern(name)));
    };
    const TextureInstance* given = value(u"latLong").AsTexture();
    if (!given) given = value(u"Cube").AsTexture();
    auto* environment = given ? dynamic_cast<ASimpleTexture*>(given->TheTexture()) : nullptr;
    if (!environment || environment->Format() != kFormatRGBA32F) return false;
    const LightPicture light = reducedLight(*environment);

    constexpr int kGlossyWidth = 128, kGlossyHeight = 64, kDiffuseWidth = 64, kDiffuseHeight = 32;
    const int count = std::clamp(value(u"ShininessCount").AsInt(), 1, 64);
    const float least = std::max(value(u"MinShininess").AsFloat(), 0.01f);
    const float most = std::max(value(u"MaxShininess").AsFloat(), least);
    const AutoPtr<ASimpleTexture> glossy(new ASimpleTexture({.width = kGlossyWidth,
                                                             .height = kGlossyHeight,
                                                             .depth = count,
                                                             .format = kFormatRGBA32F,
                                                             .kind = ASimpleTexture::kVolume}));
    unsigned char* out = glossy->Pixels(0);
    for (int i = 0; i < count; ++i) {
      const float power = least * std::pow(most / least, count > 1 ? float(i) / (count - 1) : 0);
      out = Put(glossyLight(light, power, kGlossyWidth, kGlossyHeight), out);
    }
    const AutoPtr<ASimpleTexture> diffuse(new ASimpleTexture(
        {.width = kDiffuseWidth, .height = kDiffuseHeight, .format = kFormatRGBA32F}));
    Put(diffuseLight(light, kDiffuseWidth, kDiffuseHeight), diffuse->Pixels(0));

    TextureCache& cache = *interpreter.DrawContext()->VirtualDevice()->Caches()->Textures();
    for (int i = 0; i < 2; ++i) {
      const AutoPtr<ASimpleTexture>& made = i ? diffuse : glossy;
      made->Name(UniqueStringTable::CreateUniqueName(Output(i)->Name()->String()));
      cache.Add(made);
      Output(i)->AsTexture(new TextureInstance(made));
    }
    return true;
  }

 private:
  static unsigned char* Put(const LightPicture& picture, unsigned char* out) {
    const std::size_t size = picture.pixels.size() * sizeof(float);
    std::memcpy(out, picture.pixels.data(), size);
    return out + size;
  }
};

}  // namespace
}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerPasses() {
  ObjModel::Factory().AddObject(new Graphics::ClearPass);
  Graphics::registerToneCurve();
  ObjModel::Factory().AddObject(new Graphics::ToneMappingPass);
  ObjModel::Factory().AddObject(new Graphics::ImageLightPass);
}

}  // namespace QVR::Devices
