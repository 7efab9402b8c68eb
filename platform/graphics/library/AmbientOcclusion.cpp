// Ambient occlusion in screen space.
#include <algorithm>

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Devices {
namespace {

void registerOcclusionEffects() {
  // How much of the half-space above a place is free, by the places about it on the screen. The
  // normals lie between 0 and 1; depth 0 means that nothing is there.
  FragmentBuilder(u"ambientOcclusion",
                  R"(float4 ambientOcclusion(texture2D normals, sampler2D normalSamp,
    texture2D depths, sampler2D samp, float4x4 projection, float radius, int count, float2 origin,
    float3 U0) {
  float2 size = float2(textureSize(samp, 0));
  float depth = tex2D(samp, U0.xy).r;
  if (depth <= 0.0) return float4(1.0);
  #define placeAt(uv, z) float3((float2(2.0, -2.0) * (uv) + float2(-1.0, 1.0)) * \
      ((z) * projection[2][3] + projection[3][3]) - (z) * projection[2].xy - projection[3].xy, z) / \
      float3(projection[0][0], projection[1][1], 1.0)
  float3 place = placeAt(U0.xy, depth), normal = unit(2.0 * tex2D(normalSamp, U0.xy).xyz - 1.0);
  float reach = radius * 2.0 * (depth * projection[2][3] + projection[3][3]) /
                (abs(projection[1][1]) * size.y);
  // Neighbours look into other directions; the blur that follows takes their mean.
  float2 pixel = floor(U0.xy * size) + origin;
  float turn = 6.2831853 * frac(52.9829189 * frac(dot(pixel, float2(0.06711056, 0.00583715))));
  float hidden = 0.0;
  for (int i = 0; i < count; ++i) {
    float part = (float(i) + 0.5) / float(count), round = turn + 2.3999632 * float(i);
    float2 away = radius * part * float2(cos(round), sin(round));
    float2 uv = (floor(U0.xy * size) + floor(away + 0.5) + 0.5) / size;  // a texel's middle
    float there = tex2D(samp, uv).r;
    if (there <= 0.0 || uv != saturate(uv)) continue;
    float3 way = placeAt(uv, there) - place;
    float far = dot(way, way), limit = reach * reach;
    float above = dot(way, normal) * inversesqrt(far + 1e-4 * limit);
    hidden += max(above - 0.1, 0.0) * saturate(1.0 - far / limit);
  }
  #undef placeAt
  return float4(saturate(1.0 - 2.0 * hidden / float(max(count, 1))));
})")
      .Register();
  // A mean that stops where the depth jumps.
  FragmentBuilder(u"occlusionBlur",
                  R"(float4 occlusionBlur(texture2D source, sampler2D samp, texture2D depths,
    sampler2D depthSamp, float2 texel, int reach, float3 U0) {
  float depth = tex2D(depthSamp, U0.xy).r, sum = 0.0, weights = 0.0;
  for (int i = -reach; i <= reach; ++i) {
    float2 uv = U0.xy + float(i) * texel;
    float weight = abs(tex2D(depthSamp, uv).r - depth) < 0.02 * depth ? 1.0 : 0.0;
    sum += weight * tex2D(samp, uv).r;
    weights += weight;
  }
  return weights > 0.0 ? float4(sum / weights) : tex2D(samp, U0.xy);
})")
      .Register();
  FragmentBuilder(u"occlusionComposite",
                  R"(float4 occlusionComposite(texture2D source, sampler2D samp,
    float3 CompositeColor, float CompositeFactor, float4 toSource, float3 U0) {
  float free = tex2D(samp, U0.xy * toSource.zw + toSource.xy).r;
  return float4(lerp(CompositeColor, float3(1.0), pow(free, CompositeFactor)), 1.0);
})")
      .Register();
}

}  // namespace
}  // namespace QVR::Devices

namespace QVR::Graphics {
namespace {

// Darkens corners in a finished picture, in place. For a tile it draws as much of the view around
// it as its samples reach, so tiles need no margin however large the radius is.
class AmbientOcclusionPass : public NativePass {
 public:
  AmbientOcclusionPass() : NativePass(u"VE_ScreenSpaceAmbientOcclusion") {
    Add(u"input", AParameter::kTarget);
    Add(u"SampleCount", AParameter::kInt).AsInt(16);
    Add(u"SampleRadius", AParameter::kFloat).AsFloat(0.1f);
    Add(u"BlurAmount", AParameter::kInt).AsInt(3);
    Add(u"BlurDouble", AParameter::kBool);
    Add(u"CompositeFactor", AParameter::kFloat).AsFloat(2);
    Add(u"CompositeColor", AParameter::kFloat3);
    AddOutput(new OutParameter(this, Intern(u"TileMargin"), AParameter::kFloat2, 0));
  }
  AmbientOcclusionPass(const AmbientOcclusionPass& other) : NativePass(other) {}
  IClone* Clone() override { return new AmbientOcclusionPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    ADrawContext& context = *interpreter.DrawContext();
    AVirtualDevice& device = *context.VirtualDevice();
    ATarget* picture = interpreter.TargetOf(Input(Intern(u"input")));
    if (!picture) picture = interpreter.TargetOf(Input(Intern(u"final")));
    IRenderCamera* camera = interpreter.CameraOf(Input(Intern(u"camera")));
    IWorld* world = interpreter.WorldOf(Input(Intern(u"world")));
    const AutoPtr<ARenderer> renderer(Value(u"renderer").AsRenderer());
    Output(0)->AsTarget(picture);
    if (!picture || !camera) return false;
    if (!world || !renderer) return true;  // nothing tells where the surfaces are

    const ViewArea view(context, *picture, Viewport());
    const float radius = std::clamp(Value(u"SampleRadius").AsFloat() * float(view.whole.height) / 2,
                                    0.0f, kLargestRadius);
    const PixelRect blurred = view.Shown().Grown(BlurReach() * BlurRounds()).Within(view.whole);
    const PixelRect sampled = blurred.Grown(int(radius) + 1).Within(view.whole);
    if (view.Shown().IsEmpty() || !(radius > 0)) return true;

    const int width = sampled.width, height = sampled.height;
    ATarget* const surfaces[] = {interpreter.AcquireTarget(width, height, kFormatRGBA16F, 1),
                                 interpreter.AcquireTarget(width, height, kFormatR32F, 1)};
    ATarget* const free = interpreter.AcquireTarget(width, height, kFormatR32F, 1);
    if (!surfaces[0] || !surfaces[1] || !free) return false;
    device.SetTargets(2, surfaces, nullptr);
    device.Viewport({0, 0, 1, 1});
    device.Clear(kClearColor | kClearDepth, {}, 1, 0);
    const AutoPtr<ARenderCamera> wider = view.CameraFor(sampled, *camera);
    DrawWorld(context, *renderer, *world, *wider);

    PassEffect occlusion(device, u"ambientOcclusion");
    occlusion.Texture(u"normals", surfaces[0]);
    occlusion.Texture(u"depths", surfaces[1]);
    occlusion.Values().AsMatrix(occlusion.At(u"projection"), wider->ProjMatrix()->mMatrix.mMatrix);
    occlusion.Values().AsFloat(occlusion.At(u"radius"), radius);
    occlusion.Values().AsInt(occlusion.At(u"count"),
                             std::clamp(Value(u"SampleCount").AsInt(), 1, 256));
    const vec4<float> inView = sampled.From(view.whole).AsFloat4();
    occlusion.Values().AsFloat2(occlusion.At(u"origin"), {inView.x, inView.y});
    device.SetTargets(1, &free, nullptr);
    const vec4<float> area = blurred.From(sampled).AsViewport(width, height);
    device.Viewport(area);
    DrawOver(interpreter, occlusion.Instance());
    if (!Blur(interpreter, free, surfaces[1], area)) return false;

    device.SetTargets(1, &picture, nullptr);
    device.Viewport(view.Shown().AsViewport(picture->Width(), picture->Height()));
    const vec4<float> from = sampled.AsFloat4();
    Darken(interpreter, free,
           {-from.x / from.z, -from.y / from.w, float(picture->Width()) / from.z,
            float(picture->Height()) / from.w});
    return true;
  }

  bool Evaluate(OutParameter& output) override {
    if (&output != Output(1)) return false;
    output.AsFloat2({0, 0});
    return true;
  }

 private:
  static constexpr float kLargestRadius = 4096;  // pixels; the targets grow by it on each side
  static constexpr int kLargestBlur = 32;

  int BlurReach() { return std::clamp(Value(u"BlurAmount").AsInt(), 0, kLargestBlur); }
  int BlurRounds() { return BlurReach() == 0 ? 0 : Value(u"BlurDouble").AsBool() ? 2 : 1; }

  // Blurs the occlusion along the rows, then along the columns.
  bool Blur(ScriptInterpreter& interpreter, ATarget* free, ATarget* depths,
            const vec4<float>& area) {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    ATarget* const between = interpreter.AcquireLike(free);
    if (!between) return false;
    PassEffect blur(device, u"occlusionBlur");
    blur.Texture(u"depths", depths);
    blur.Values().AsInt(blur.At(u"reach"), BlurReach());
    for (int i = 0; i < 2 * BlurRounds(); ++i) {
      blur.Texture(u"source", i % 2 ? between : free);
      blur.Values().AsFloat2(blur.At(u"texel"), i % 2 ? vec2<float>{0, 1.0f / free->Height()}
                                                      : vec2<float>{1.0f / free->Width(), 0});
      ATarget* const into = i % 2 ? free : between;
      device.SetTargets(1, &into, nullptr);
      device.Viewport(area);
      DrawOver(interpreter, blur.Instance());
    }
    return true;
  }

  // `toSource`: offset and scale from the coordinates of the bound target to those of `free`.
  void Darken(ScriptInterpreter& interpreter, ATarget* free, const vec4<float>& toSource) {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    PassEffect composite(device, u"occlusionComposite");
    composite.Texture(u"source", free);
    composite.Values().Assign(composite.At(u"CompositeColor"), Value(u"CompositeColor"));
    composite.Values().Assign(composite.At(u"CompositeFactor"), Value(u"CompositeFactor"));
    composite.Values().AsFloat4(composite.At(u"toSource"), toSource);
    StateSetter multiply(&device);
    for (const char16_t* name : {u"FillNoCull", u"ZOff"}) multiply.RenderState(Intern(name));
    multiply.BlendEnable(true, 0);
    multiply.SourceBlend(kBlendZero, 0);
    multiply.DestinationBlend(kBlendSourceColor, 0);
    multiply.AlphaSourceBlend(kBlendZero, 0);
    multiply.AlphaDestinationBlend(kBlendOne, 0);
    multiply.Commit();
    interpreter.DrawQuad(composite.Instance());
    multiply.Restore();
  }
};

}  // namespace
}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerAmbientOcclusion() {
  registerOcclusionEffects();
  ObjModel::Factory().AddObject(new Graphics::AmbientOcclusionPass);
}

}  // namespace QVR::Devices
