// Shadow maps: the passes that draw them, and the terms by which a lit surface reads them.
#include <cmath>

#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Devices {
namespace {

AutoPtr<AFragment> create(const char16_t* name) {
  return AutoPtr<AFragment>(ObjModel::Factory().CreateAs<AFragment>(Intern(name)));
}

// The place in the light's view, the share of light that arrives there, and the colour of the rest.
void registerShadower(const char16_t* name, const AutoPtr<AFragment>& term) {
  const AutoPtr<AFragment> combine(create(u"shadowColorCombine"));
  const AutoPtr<AFragment> place(create(u"lightSpacePosition"));
  if (InParameter* input = term->Input(Intern(u"Pl")))
    FragmentGraph::Connect(place->Output(0), input);
  FragmentGraph::Connect(term->Output(0), combine->Input(Intern(u"shadowIn")));
  auto* graph = new FragmentGraph;
  graph->AddGraph(combine->Output(0), true);
  graph->Name(Intern(name));
  ObjModel::Factory().AddObject(graph);
}

void registerShadowers() {
  FragmentBuilder(
      u"shadowColorCombine",
      R"(float3 shadowColorCombine(float shadowIn, float3 shadowColor, float shadowDensity) {
  return 1.0 - shadowDensity * (1.0 - shadowIn) * (1.0 - shadowColor);
})")
      .Default("shadowIn", {1})
      .Default("shadowColor", {0, 0, 0})
      .Default("shadowDensity", {1})
      .Register();
  FragmentBuilder(u"lightSpacePosition",
                  R"(float4 lightSpacePosition(float3 Pw, float4x4 shadowMapTransform) {
  return mul(shadowMapTransform, float4(Pw, 1.0));
})")
      .Register();

  // The mean of four comparisons, weighed by the place between the texels.
  static const char* const compare =
      R"(float fourTexels(sampler2D map, float2 uv, float depth, float size) {
  float2 place = uv * size - 0.5, part = frac(place);
  float2 corner = (floor(place) + 0.5) / size;
  float4 lit;
  for (int i = 0; i < 4; ++i)
    lit[i] = tex2D(map, corner + float2(i & 1, i >> 1) / size).r < depth ? 0.0 : 1.0;
  return lerp(lerp(lit.x, lit.y, part.x), lerp(lit.z, lit.w, part.x), part.y);
}
float insideBorder(float2 uv, float border) {
  float2 side = min(uv, 1.0 - uv);
  return border > 0.0 ? saturate(min(side.x, side.y) / border) : 1.0;
})";
  const auto withCompare = [](FragmentBuilder& builder) {
    builder.Fragment()->Implementation(0)->AddDeclaration(Intern(u"fourTexels"), compare);
    return AutoPtr<AFragment>(builder.Fragment());
  };
  FragmentBuilder single(u"shadowTermPCF",
                         R"(float shadowTermPCF(texture2D shadowMap, sampler2D shadowSamp,
    int shadowMapSize, float border, float4 Pl) {
  float3 p = Pl.xyz / Pl.w;
  float2 uv = float2(0.5 + 0.5 * p.x, 0.5 - 0.5 * p.y);
  if (any(greaterThan(abs(p.xy), float2(1.0))) || p.z <= 0.0 || p.z >= 1.0) return 1.0;
  float lit = fourTexels(shadowSamp, uv, p.z, float(max(shadowMapSize, 1)));
  return lerp(1.0, lit, insideBorder(uv, border));
})");
  registerShadower(u"shadowerPCF4", withCompare(single));

  // Each quarter of the map shows a larger part of the scene than the one before: the first that
  // holds the place has the most detail.
  FragmentBuilder cascades(u"shadowTermCSM",
                           R"(float shadowTermCSM(texture2D shadowMap, sampler2D shadowSamp,
    int shadowMapSize, float border, float4x4 lightViewProj[4], float3 Pw) {
  float size = float(max(shadowMapSize, 2));
  for (int i = 0; i < 4; ++i) {
    float4 place = mul(lightViewProj[i], float4(Pw, 1.0));
    float3 p = place.xyz / place.w;
    if (any(greaterThan(abs(p.xy), float2(1.0 - 4.0 / size))) || p.z <= 0.0 || p.z >= 1.0) continue;
    float2 uv = float2(0.5 + 0.5 * p.x, 0.5 - 0.5 * p.y);
    float lit = fourTexels(shadowSamp, 0.5 * (uv + float2(i & 1, i >> 1)), p.z, size);
    return i < 3 ? lit : lerp(1.0, lit, insideBorder(uv, border));
  }
  return 1.0;
})");
  registerShadower(u"shadowerCSM4", withCompare(cascades));

  // From the mean and the variance of the depths about the place, after a steep exponential curve,
  // follows how much of them lies behind it at most.
  FragmentBuilder soft(u"shadowTermExpVar",
                       R"(float shadowTermExpVar(texture2D shadowMap, sampler2D shadowSamp,
    float border, float2 expFactor, float threshold, float4 Pl) {
  float3 p = Pl.xyz / Pl.w;
  float2 uv = float2(0.5 + 0.5 * p.x, 0.5 - 0.5 * p.y);
  if (any(greaterThan(abs(p.xy), float2(1.0))) || p.z <= 0.0 || p.z >= 1.0) return 1.0;
  // Interpolated here: callers give this map a point sampler.
  float2 size = float2(textureSize(shadowSamp, 0)), place = uv * size - 0.5, part = frac(place);
  float2 moments = float2(0.0);
  for (int i = 0; i < 4; ++i) {
    float2 corner = float2(i & 1, i >> 1), weight = lerp(1.0 - part, part, corner);
    ivec2 texel = ivec2(clamp(floor(place) + corner, float2(0.0), size - 1.0));
    moments += weight.x * weight.y * texelFetch(shadowSamp, texel, 0).rg;
  }
  float depth = exp(min(expFactor.x, 42.0) * p.z);
  if (depth <= moments.x) return 1.0;
  float spread = max(moments.y - moments.x * moments.x, 1e-4 * depth * depth);
  float gap = depth - moments.x;
  float lit = saturate((spread / (spread + gap * gap) - threshold) / max(1.0 - threshold, 0.001));
  return lerp(1.0, lit, insideBorder(uv, border));
})");
  soft.Default("expFactor", {40, 5});
  registerShadower(u"shadowerExpVar4", withCompare(soft));
}

void registerMapEffects() {
  FragmentBuilder(u"shadowDepth", R"(float4 shadowDepth(float3 Pw, float4x4 lightMatrix, float bias,
    bool useSlopeBias, float exponent) {
  float4 p = mul(lightMatrix, float4(Pw, 1.0));
  float depth = p.z / p.w;
  float slope = max(abs(dFdx(depth)), abs(dFdy(depth)));
  depth = saturate(depth + bias + (useSlopeBias ? 1.5 * slope : 0.0));
  if (exponent == 0.0) return float4(depth, 0.0, 0.0, 1.0);
  float curved = exp(exponent * depth);
  return float4(curved, curved * curved, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"shadowBlur",
                  R"(float4 shadowBlur(texture2D source, sampler2D samp, float2 texel, int softness,
    float3 U0) {
  float4 sum = float4(0.0);
  float weights = 0.0;
  for (int i = -softness; i <= softness; ++i) {
    float place = float(i) / float(softness + 1), weight = 1.0 - place * place;
    sum += weight * tex2D(samp, U0.xy + float(i) * texel);
    weights += weight;
  }
  return sum / weights;
})")
      .Register();

  // The shadows of an environment's light: the casters' depth, then how far the shadow of each
  // receiving place is blurred and how dark it is, then the shadow itself.
  FragmentBuilder(u"CastersDepthMap", R"(float4 castersDepth(float3 Pw, float4x4 gLightViewMatrix,
    float4 gDepthRangeInfo, float facingFactor) {
  float z = mul(gLightViewMatrix, float4(Pw, 1.0)).z;
  // An underside that rests on a receiver hides it: by twice the margin that receivers keep.
  // A mirrored view, as ComputeViewMatrix gives it, shows undersides as fronts.
  float lift = facingFactor * determinant(float3x3(gLightViewMatrix)) > 0.0 ? 0.004 : 0.0;
  return float4(saturate((z - gDepthRangeInfo.z) * gDepthRangeInfo.y - lift), 0.0, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"ComputeBlurRadius",
                  R"(float4 blurRadius(texture2D gCasterDepthMapTex, sampler2D samp,
    float3 Pw, float4x4 gLightProjMatrix, float4x4 gLightViewMatrix, float4 gDepthRangeInfo,
    float4 gShadowParameters) {
  float4 view = mul(gLightViewMatrix, float4(Pw, 1.0)), p = mul(gLightProjMatrix, view);
  float2 uv = float2(0.5 + 0.5 * p.x / p.w, 0.5 - 0.5 * p.y / p.w);
  float depth = (view.z - gDepthRangeInfo.z) * gDepthRangeInfo.y - 0.002;
  float sum = 0.0, count = 0.0;
  for (int i = 0; i < 32; ++i) {
    float round = 2.4 * float(i), reach = 0.5 * gShadowParameters.z * sqrt(float(i) / 32.0);
    float caster = tex2D(samp, uv + reach * float2(cos(round), sin(round))).r;
    if (caster <= 0.0 || caster >= depth) continue;
    sum += caster;
    count += 1.0;
  }
  if (count == 0.0) return float4(0.0, 0.0, 0.0, 1.0);
  float mean = sum / count, gap = depth - mean;
  float radius = gShadowParameters.z * gap / (mean + gDepthRangeInfo.z * gDepthRangeInfo.y);
  float caster = tex2D(samp, uv).r;
  float fall = 1.0 - saturate((depth - caster) / max(gShadowParameters.x, 1e-6));
  bool isHidden = caster > 0.0 && caster < depth;
  float dark = isHidden ? gShadowParameters.w * pow(fall, gShadowParameters.y) : 0.0;
  return float4(radius, dark, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"BlurTheRadius",
                  R"(float4 blurTheRadius(texture2D gBlurRadiusMapTex, sampler2D samp,
    float2 gKernel9sArray[9], float3 U0) {
  float4 here = tex2D(samp, U0.xy);
  float reach = max(here.r, 4.0 / float(textureSize(samp, 0).x)), sum = 0.0;
  for (int i = 0; i < 9; ++i) sum += tex2D(samp, U0.xy + gKernel9sArray[i] * reach).r;
  return float4(sum / 9.0, here.g, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"BlurTheShadow",
                  R"(float4 blurTheShadow(texture2D gBlurShadowMapTex, sampler2D samp,
    float2 gKernel25sArray[25], float3 U0) {
  float radius = tex2D(samp, U0.xy).r, sum = 0.0;
  for (int i = 0; i < 25; ++i) sum += tex2D(samp, U0.xy + gKernel25sArray[i] * radius).g;
  return float4(1.0 - sum / 25.0, 0.0, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"SmoothTheShadow",
                  R"(float4 smoothTheShadow(texture2D gBlurShadowMapTex, sampler2D samp,
    float2 gScaledKernel25sArray[25], float3 U0) {
  float sum = 0.0;
  for (int i = 0; i < 25; ++i) sum += tex2D(samp, U0.xy + gScaledKernel25sArray[i]).r;
  return float4(sum / 25.0, 0.0, 0.0, 1.0);
})")
      .Register();
}

}  // namespace
}  // namespace QVR::Devices

namespace QVR::Graphics {
namespace {

// Draws how far the casters lie from the light, into the whole map or, in cascades, its quarters.
class ShadowMapPass : public NativePass {
 public:
  explicit ShadowMapPass(const char16_t* name) : NativePass(name) {
    Add(u"shadowMapTarget", AParameter::kTarget);
    AddInput(new InParameter(this, Intern(u"lightCameras"), AParameter::kCamera, kCascades));
    Add(u"lightCamera", AParameter::kCamera);
    Add(u"useCascades", AParameter::kBool);
    Add(u"Exponential", AParameter::kBool);
    Add(u"Border", AParameter::kFloat);
    Add(u"ExpFactor", AParameter::kFloat2).AsFloat2({40, 5});
    Add(u"SoftenFlag", AParameter::kBool);
    Add(u"Softness", AParameter::kInt);
    Add(u"constantBias", AParameter::kFloat);
    Add(u"useSlopeBias", AParameter::kBool).AsBool(true);
  }
  ShadowMapPass(const ShadowMapPass& other) : NativePass(other) {}
  IClone* Clone() override { return new ShadowMapPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    ATarget* target = Value(u"shadowMapTarget").AsTarget();
    if (!target) target = interpreter.TargetOf(Input(Intern(u"final")));
    IWorld* world = interpreter.WorldOf(Input(Intern(u"world")));
    IRenderCamera* camera = Value(u"lightCamera").AsCamera();
    if (!camera) camera = interpreter.CameraOf(Input(Intern(u"camera")));
    if (!target || !world) return false;
    const bool isSoft = Value(u"Exponential").AsBool();
    const float exponent = isSoft ? std::min(Value(u"ExpFactor").AsFloat2().x, 42.0f) : 0;
    const float farthest = isSoft ? std::exp(exponent) : 1;
    device.SetTargets(1, &target, nullptr);
    device.Viewport({0, 0, 1, 1});
    device.Clear(kClearColor | kClearDepth, {farthest, farthest * farthest, 0, 1}, 1, 0);

    ARenderer* renderer = Value(u"renderer").AsRenderer();
    const AutoPtr<ARenderer> hold(renderer ? renderer
                                           : interpreter.Renderer(u"::StdShadowMapAgents"));
    if (!Value(u"useCascades").AsBool()) {
      if (!camera) return false;
      Draw(interpreter, *hold, *world, *camera, exponent);
    } else {
      for (int i = 0; i < kCascades; ++i) {
        IRenderCamera* part = Value(u"lightCameras").CameraAt(i);
        if (!part) continue;
        device.Viewport({0.5f * float(i & 1), i < 2 ? 0.5f : 0.0f, 0.5f, 0.5f});
        Draw(interpreter, *hold, *world, *part, exponent);
      }
      device.Viewport({0, 0, 1, 1});
    }
    if (isSoft && Value(u"SoftenFlag").AsBool()) Blur(interpreter, target);
    Output(0)->AsTarget(target);
    return true;
  }

 private:
  static constexpr int kCascades = 4;

  // The light's camera may begin behind some casters: they are drawn too, at its nearest depth.
  void Draw(ScriptInterpreter& interpreter, ARenderer& renderer, IWorld& world,
            IRenderCamera& camera, float exponent) {
    ADrawContext& context = *interpreter.DrawContext();
    const AutoPtr<ARenderCamera> all(
        new ARenderCamera(new SharedMatrix(camera.ViewMatrix()->mMatrix),
                          new SharedMatrix(camera.ProjMatrix()->mMatrix)));
    SBox3 box = world.WorldBox(0);
    if (!box.IsEmpty()) {
      box.TransformAndRebox(*camera.ViewMatrix());
      box.mMin[2] = std::min(box.mMin[2], double(camera.NearClip()));
      box.mMax[2] = std::max(box.mMax[2], double(camera.FarClip()));
      Utilities::ViewHelper::FitNearFarToBox(*all, box, false);
    }
    PassEffect effect(*context.VirtualDevice(), u"shadowDepth");
    effect.Values().AsMatrix(
        effect.At(u"lightMatrix"),
        ADevMatrix::Multiply(camera.ViewMatrix()->mMatrix, camera.ProjMatrix()->mMatrix).mMatrix);
    effect.Values().AsFloat(effect.At(u"bias"), Value(u"constantBias").AsFloat());
    effect.Values().AsBool(effect.At(u"useSlopeBias"), Value(u"useSlopeBias").AsBool());
    effect.Values().AsFloat(effect.At(u"exponent"), exponent);
    context.OverrideEffectInstance(effect.Instance());
    DrawWorld(context, renderer, world, *all);
    context.OverrideEffectInstance(nullptr);
  }

  void Blur(ScriptInterpreter& interpreter, ATarget* target) {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    ATarget* between = interpreter.AcquireLike(target);
    const int softness = std::clamp(Value(u"Softness").AsInt(), 0, 64);
    if (!between || !softness) return;
    PassEffect blur(device, u"shadowBlur");
    blur.Values().AsInt(blur.At(u"softness"), softness);
    const float texel = 1.0f / float(target->Width());
    for (const bool isSecond : {false, true}) {
      blur.Texture(u"source", isSecond ? between : target);
      blur.Values().AsFloat2(blur.At(u"texel"),
                             isSecond ? vec2<float>{0, texel} : vec2<float>{texel, 0});
      ATarget* const into = isSecond ? target : between;
      device.SetTargets(1, &into, nullptr);
      DrawOver(interpreter, blur.Instance());
    }
  }
};

}  // namespace
}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerShadows() {
  registerShadowers();
  registerMapEffects();
  for (const char16_t* name : {u"VE_SharpShadowMap", u"VE_SoftShadows_Map"})
    ObjModel::Factory().AddObject(new Graphics::ShadowMapPass(name));
}

}  // namespace QVR::Devices
