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

// Registers a shadower around a shadow term: the place in the light's view goes into the term, and
// the share of light that the term finds is mixed with the colour of the shadow.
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

  // The mean of four comparisons, weighed by the place between the texels. A surface that slopes
  // comes nearer to the light by the next texel, and must not shadow itself there, nor by rounding.
  static const char* const compare =
      R"(float2 depthSlope(float3 alongX, float3 alongY) {
  float area = alongX.x * alongY.y - alongX.y * alongY.x;
  return area == 0.0 ? float2(0.0) : float2(alongX.z * alongY.y - alongX.y * alongY.z,
                                            alongX.x * alongY.z - alongX.z * alongY.x) / area;
}
float fourTexels(sampler2D map, float3 place, float2 slope, float size) {
  float2 part = frac(place.xy * size - 0.5);
  float4 lit;
  for (int i = 0; i < 4; ++i) {
    float2 away = (float2(i & 1, i >> 1) - part) / size;
    float depth = place.z - 1e-5 + min(dot(slope, away), 0.0);
    lit[i] = tex2D(map, place.xy + away).r < depth ? 0.0 : 1.0;
  }
  return lerp(lerp(lit.x, lit.y, part.x), lerp(lit.z, lit.w, part.x), part.y);
}
float litAtMost(float2 moments, float here, float steepness) {
  float gap = max(here - moments.x, 0.0), least = 0.00025 * max(steepness, 1.0) * here;
  float spread = max(moments.y - moments.x * moments.x, least * least);
  return spread / (spread + gap * gap);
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
  float3 p = float3(0.5, -0.5, 1.0) * Pl.xyz / Pl.w + float3(0.5, 0.5, 0.0);
  float2 slope = depthSlope(dFdx(p), dFdy(p));
  if (any(lessThan(p, float3(0.0))) || any(greaterThan(p, float3(1.0)))) return 1.0;
  float lit = fourTexels(shadowSamp, p, slope, float(max(shadowMapSize, 1)));
  return lerp(1.0, lit, insideBorder(p.xy, border));
})");
  registerShadower(u"shadowerPCF4", withCompare(single));

  // Each quarter of the map shows a larger part of the scene than the one before: the first that
  // holds the place has the most detail.
  FragmentBuilder cascades(u"shadowTermCSM",
                           R"(float shadowTermCSM(texture2D shadowMap, sampler2D shadowSamp,
    int shadowMapSize, float border, float4x4 lightViewProj[4], float3 Pw) {
  float size = float(max(shadowMapSize, 2));
  float3 alongX = dFdx(Pw), alongY = dFdy(Pw);
  for (int i = 0; i < 4; ++i) {
    float3 p = mul(lightViewProj[i], float4(Pw, 1.0)).xyz;
    if (any(greaterThan(abs(p.xy), float2(1.0 - 4.0 / size))) || p.z <= 0.0 || p.z >= 1.0) continue;
    float3 toMap = float3(0.25, -0.25, 1.0);
    float2 slope = depthSlope(toMap * mul(lightViewProj[i], float4(alongX, 0.0)).xyz,
                              toMap * mul(lightViewProj[i], float4(alongY, 0.0)).xyz);
    float3 quarter = float3(0.25 + 0.5 * float2(i & 1, i >> 1), 0.0);
    float lit = fourTexels(shadowSamp, toMap * p + quarter, slope, size);
    return i < 3 ? lit : lerp(1.0, lit, insideBorder(float2(0.5, -0.5) * p.xy + 0.5, border));
  }
  return 1.0;
})");
  registerShadower(u"shadowerCSM4", withCompare(cascades));

  // From the mean and the variance of the depths about the place follows how much of them lies
  // behind it at most. Depths are taken after two steep curves: one tells near depths apart, but a
  // single far one outweighs them; with the other it is the near ones that count.
  FragmentBuilder soft(u"shadowTermExpVar",
                       R"(float shadowTermExpVar(texture2D shadowMap, sampler2D shadowSamp,
    float border, float2 expFactor, float threshold, float4 Pl) {
  float3 p = Pl.xyz / Pl.w;
  float2 uv = float2(0.5 + 0.5 * p.x, 0.5 - 0.5 * p.y);
  if (any(greaterThan(abs(p.xy), float2(1.0))) || p.z <= 0.0 || p.z >= 1.0) return 1.0;
  // Interpolated here: callers give this map a point sampler.
  float2 size = float2(textureSize(shadowSamp, 0)), place = uv * size - 0.5, part = frac(place);
  float4 moments = float4(0.0);
  for (int i = 0; i < 4; ++i) {
    float2 corner = float2(i & 1, i >> 1), weight = lerp(1.0 - part, part, corner);
    ivec2 texel = ivec2(clamp(floor(place) + corner, float2(0.0), size - 1.0));
    moments += weight.x * weight.y * texelFetch(shadowSamp, texel, 0);
  }
  float2 steepness = clamp(expFactor, float2(1.0, 0.0), float2(42.0));
  float lit = min(litAtMost(moments.xy, exp(steepness.x * p.z), steepness.x),
                  litAtMost(moments.zw, -exp(-steepness.y * p.z), steepness.y));
  lit = saturate((lit - threshold) / max(1.0 - threshold, 0.001));
  return lerp(1.0, lit, insideBorder(uv, border));
})");
  soft.Default("expFactor", {40, 5});
  registerShadower(u"shadowerExpVar4", withCompare(soft));
}

void registerMapEffects() {
  // The margin by slope keeps a surface from shadowing what it meets within a texel.
  FragmentBuilder(u"shadowDepth", R"(float4 shadowDepth(float3 Pw, float4x4 lightMatrix, float bias,
    float mostSlope, float2 exponents) {
  float4 p = mul(lightMatrix, float4(Pw, 1.0));
  float depth = p.z / p.w;
  float slope = abs(dFdx(depth)) + abs(dFdy(depth));
  depth = saturate(depth + bias + min(slope, mostSlope));
  if (exponents.x == 0.0) return float4(depth, 0.0, 0.0, 1.0);
  float2 curved = float2(exp(exponents.x * depth), -exp(-exponents.y * depth));
  return float4(curved.x, curved.x * curved.x, curved.y, curved.y * curved.y);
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
    float4 gDepthRangeInfo, float4x4 world, float facingFactor) {
  float z = mul(gLightViewMatrix, float4(Pw, 1.0)).z;
  // An underside that rests on a receiver hides it: by twice the margin that receivers keep.
  // A mirrored view, as ComputeViewMatrix gives it, shows undersides as fronts, and so does a
  // mirrored part.
  float turned = determinant(float3x3(gLightViewMatrix)) * determinant(float3x3(world));
  float lift = facingFactor * turned > 0.0 ? 0.004 : 0.0;
  return float4(saturate((z - gDepthRangeInfo.z) * gDepthRangeInfo.y - lift), 0.0, 0.0, 1.0);
})")
      .Semantic("world")
      .Register();
  FragmentBuilder(u"ComputeBlurRadius",
                  R"(float4 blurRadius(texture2D gCasterDepthMapTex, sampler2D samp,
    float3 Pw, float4x4 gLightProjMatrix, float4x4 gLightViewMatrix, float4 gDepthRangeInfo,
    float4 gShadowParameters) {
  float4 view = mul(gLightViewMatrix, float4(Pw, 1.0)), p = mul(gLightProjMatrix, view);
  float2 uv = float2(0.5 + 0.5 * p.x / p.w, 0.5 - 0.5 * p.y / p.w);
  float depth = max((view.z - gDepthRangeInfo.z) * gDepthRangeInfo.y - 0.002, 0.0);
  // Casters count whose penumbra reaches this place; that of the nearest to the light is the
  // widest. Few samples meet a small caster, so the middle of all casters counts as one more. What
  // hides the place itself, at the first sample, counts most: shadows begin sharp at a wall's foot.
  float toCasters = gDepthRangeInfo.z * gDepthRangeInfo.y;
  float widest = gShadowParameters.z * depth / toCasters;
  float sum = clamp(gDepthRangeInfo.w * gDepthRangeInfo.y - toCasters, 0.0, depth), count = 1.0;
  for (int i = 0; i < 32; ++i) {
    float round = 2.4 * float(i), away = widest * float(i) / 32.0;
    float caster = tex2D(samp, uv + away * float2(cos(round), sin(round))).r;
    bool reaches = away * (caster + toCasters) <= gShadowParameters.z * (depth - caster);
    if (caster <= 0.0 || caster >= depth || !reaches) continue;
    float weight = i == 0 ? 8.0 : 1.0;
    sum += weight * caster;
    count += weight;
  }
  float mean = sum / count;
  float radius = gShadowParameters.z * max(depth - mean, 0.0) / (mean + toCasters);
  float caster = tex2D(samp, uv).r;
  float fall = 1.0 - saturate((depth - caster) / max(gShadowParameters.x, 1e-6));
  bool isHidden = caster > 0.0 && caster < depth;
  float dark = isHidden ? pow(fall, gShadowParameters.y) : 0.0;  // whoever reads it has the density
  return float4(radius, dark, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"BlurTheRadius",
                  R"(float4 blurTheRadius(texture2D gBlurRadiusMapTex, sampler2D samp,
    float2 gKernel9sArray[9], float3 U0) {
  // Hidden places ask only hidden ones, as the lit ground before a wall knows nothing of its foot.
  float4 here = tex2D(samp, U0.xy);
  float reach = max(here.r, 4.0 / float(textureSize(samp, 0).x));
  float sum = here.r, count = here.r > 0.0 ? 1.0 : 0.0;
  for (int i = 0; i < 9; ++i) {
    float2 there = tex2D(samp, U0.xy + gKernel9sArray[i] * reach).rg;
    float weight = there.r > 0.0 ? lerp(1.0, there.g, here.g) : 0.0;
    sum += weight * there.r;
    count += weight;
  }
  return float4(sum / max(count, 0.001), here.g, 0.0, 1.0);
})")
      .Register();
  // 50 samples leave gaps in a wide blur, and thin casters streaks. So neighbours look into 16
  // directions, any four that share a corner into widely spread ones. Of these the smoothing that
  // follows takes the mean: it samples at corners, where each sample is that of four texels.
  FragmentBuilder(u"BlurTheShadow",
                  R"(float4 blurTheShadow(texture2D gBlurShadowMapTex, sampler2D samp,
    float2 gKernel25sArray[25], bool isSmoothed, float3 U0) {
  float radius = tex2D(samp, U0.xy).r, sum = 0.0;
  ivec2 texel = ivec2(U0.xy * float2(textureSize(samp, 0))), odd = texel & 1, far = texel >> 1 & 1;
  int direction = 8 * odd.x + 4 * odd.y + 2 * far.x + far.y;
  float turn = isSmoothed ? 1.5707963 * float(direction) / 16.0 : 0.0;
  float2 side = radius * float2(cos(turn), sin(turn)), up = float2(-side.y, side.x);
  for (int i = 0; i < 25; ++i) {
    float2 away = gKernel25sArray[i].x * side + gKernel25sArray[i].y * up;
    sum += tex2D(samp, U0.xy + away).g + tex2D(samp, U0.xy + float2(-away.y, away.x)).g;
  }
  return float4(1.0 - sum / 50.0, 0.0, 0.0, 1.0);
})")
      .Register();
  FragmentBuilder(u"SmoothTheShadow",
                  R"(float4 smoothTheShadow(texture2D gBlurShadowMapTex, sampler2D samp,
    float2 gScaledKernel25sArray[25], float3 U0) {
  float2 size = float2(textureSize(samp, 0));
  float sum = 0.0;
  for (int i = 0; i < 25; ++i)
    sum += tex2D(samp, round((U0.xy + gScaledKernel25sArray[i]) * size) / size).r;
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
    const vec2<float> exponents = isSoft ? Exponents() : vec2<float>{0, 0};
    const float far = std::exp(exponents.x), near = -std::exp(-exponents.y);
    device.SetTargets(1, &target, nullptr);
    device.Viewport({0, 0, 1, 1});
    device.Clear(kClearColor | kClearDepth, {far, far * far, near, near * near}, 1, 0);

    ARenderer* renderer = Value(u"renderer").AsRenderer();
    const AutoPtr<ARenderer> hold(renderer ? renderer
                                           : interpreter.Renderer(u"::StdShadowMapAgents"));
    if (!Value(u"useCascades").AsBool()) {
      if (!camera) return false;
      Draw(interpreter, *hold, *world, *camera, exponents, 2.0f / float(target->Width()));
    } else {
      for (int i = 0; i < kCascades; ++i) {
        IRenderCamera* part = Value(u"lightCameras").CameraAt(i);
        if (!part) continue;
        device.Viewport({0.5f * float(i & 1), i < 2 ? 0.5f : 0.0f, 0.5f, 0.5f});
        Draw(interpreter, *hold, *world, *part, exponents, 4.0f / float(target->Width()));
      }
      device.Viewport({0, 0, 1, 1});
    }
    if (isSoft && Value(u"SoftenFlag").AsBool()) Blur(interpreter, target);
    Output(0)->AsTarget(target);
    return true;
  }

 private:
  static constexpr int kCascades = 4;

  vec2<float> Exponents() {
    const vec2<float> set = Value(u"ExpFactor").AsFloat2();
    return {std::clamp(set.x, 1.0f, 42.0f), std::clamp(set.y, 0.0f, 42.0f)};
  }

  // The depth that a surface of slope 16 gains over a texel. Steeper ones get hardly any light, and
  // with a margin as large as theirs they would miss what lies behind them.
  static float MostSlope(const IRenderCamera& camera, float texel) {
    const mat4<float>& projection = camera.ProjMatrix()->mMatrix.mMatrix;
    const float width = std::min(std::abs(projection.m[0]), std::abs(projection.m[5]));
    return 16 * texel * std::abs(projection.m[10]) / width;
  }

  // The light's camera may begin behind some casters: they are drawn too, at its nearest depth. The
  // margin keeps a sheet that faces the light from lying on the near plane itself.
  void Draw(ScriptInterpreter& interpreter, ARenderer& renderer, IWorld& world,
            IRenderCamera& camera, const vec2<float>& exponents, float texel) {
    ADrawContext& context = *interpreter.DrawContext();
    const AutoPtr<ARenderCamera> all(
        new ARenderCamera(new SharedMatrix(camera.ViewMatrix()->mMatrix),
                          new SharedMatrix(camera.ProjMatrix()->mMatrix)));
    SBox3 box = world.WorldBox(0);
    if (!box.IsEmpty()) {
      box.TransformAndRebox(*camera.ViewMatrix());
      box.mMin[2] = std::min(box.mMin[2], double(camera.NearClip()));
      box.mMax[2] = std::max(box.mMax[2], double(camera.FarClip()));
      box.mMin[2] -= 0.01 * (box.mMax[2] - box.mMin[2]);
      Utilities::ViewHelper::FitNearFarToBox(*all, box, false);
    }
    PassEffect effect(*context.VirtualDevice(), u"shadowDepth");
    effect.Values().AsMatrix(
        effect.At(u"lightMatrix"),
        ADevMatrix::Multiply(camera.ViewMatrix()->mMatrix, camera.ProjMatrix()->mMatrix).mMatrix);
    effect.Values().AsFloat(effect.At(u"bias"), Value(u"constantBias").AsFloat());
    effect.Values().AsFloat(effect.At(u"mostSlope"),
                            Value(u"useSlopeBias").AsBool() ? MostSlope(camera, texel) : 0);
    effect.Values().AsFloat2(effect.At(u"exponents"), exponents);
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
