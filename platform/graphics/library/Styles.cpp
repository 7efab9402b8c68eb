#include <algorithm>
#include <string>

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Builder.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Devices {
namespace {

constexpr int kRasters = 8, kPencils = 12;

std::string numbered(const char* name, int i, bool twoDigits = false) {
  return name + std::string(twoDigits && i < 10 ? "0" : "") + std::to_string(i);
}

// Where normals, depths or objects jump, as a share of ink.
void registerEdges() {
  FragmentBuilder(u"styleEdges",
                  R"(float4 styleEdges(texture2D ids, sampler2D idSamp, texture2D normals,
    sampler2D normalSamp, texture2D depths, sampler2D depthSamp, float normalEdgeMultiplier,
    float normalEdgeOffset, float depthEdgeMultiplier, float depthEdgeOffset, float3 U0) {
  float2 texel = 1.0 / float2(textureSize(depthSamp, 0));
  float depth = tex2D(depthSamp, U0.xy).r, bend = 0.0, turn = 0.0, other = 0.0;
  for (int i = 0; i < 2; ++i) {
    float2 way = i == 0 ? float2(texel.x, 0.0) : float2(0.0, texel.y);
    float before = tex2D(depthSamp, U0.xy - way).r, after = tex2D(depthSamp, U0.xy + way).r;
    bend = max(bend, abs(before + after - 2.0 * depth) / max(min(depth, min(before, after)), 1e-6));
    turn = max(turn, length(tex2D(normalSamp, U0.xy + way).xyz - tex2D(normalSamp, U0.xy).xyz));
    other = max(other, length(tex2D(idSamp, U0.xy + way) - tex2D(idSamp, U0.xy)));
  }
  float ink = max(saturate(normalEdgeMultiplier * turn - normalEdgeOffset),
                  saturate(20.0 * depthEdgeMultiplier * bend - depthEdgeOffset));
  return float4(max(ink, other > 0.001 ? 1.0 : 0.0));
})")
      .Register();
}

// The picture in flat steps of light or in pencil, with the edges over it.
void registerFill() {
  std::string arguments, rasters, pencils;
  for (int i = 1; i <= kRasters; ++i) {
    arguments += ", texture2D " + numbered("Graphite", i) + ", sampler2D " + numbered("raster", i);
    rasters += "  if (level == " + std::to_string(i - 1) + ") grain = tex2D(" +
               numbered("raster", i) + ", place).r;\n";
  }
  for (int i = 1; i <= kPencils; ++i) {
    arguments +=
        ", float " + numbered("primaryHue", i) + ", float3 " + numbered("pencilColor_", i, true);
    pencils += "    away = abs(frac((hue - " + numbered("primaryHue", i) +
               ") / 360.0 + 0.5) - 0.5);\n    if (away < nearest) { nearest = away; ink = " +
               numbered("pencilColor_", i, true) + "; }\n";
  }
  const std::string text =
      R"(float4 styleFill(texture2D source, sampler2D samp, texture2D edges, sampler2D edgeSamp,
    float blur, float reach, bool soften, bool toon, bool pencil, bool hasRasters,
    float4 edgeCompMapColor,
    float steps, float3 celLightColor, float3 celDarkColor, float2 textureScale, float postContrast,
    float postBrightness, float postPower, float3 U0)" +
      arguments + R"() {
  float2 size = float2(textureSize(samp, 0)), texel = 1.0 / size;
  float4 texelHere = tex2D(samp, U0.xy);
  float3 color = texelHere.rgb;
  if (blur > 0.0) {
    for (int i = 0; i < 16; ++i) {
      float round = 2.4 * float(i), away = blur * sqrt((float(i) + 0.5) / 16.0);
      color += tex2D(samp, U0.xy + away * texel * float2(cos(round), sin(round))).rgb;
    }
    color /= 17.0;
  }
  float light = dot(color, float3(0.2126, 0.7152, 0.0722));
  if (toon) {
    float stair = floor(saturate(light) * 0.999 * steps) / max(steps - 1.0, 1.0);
    color = color / max(light, 1e-4) * lerp(celDarkColor, celLightColor, stair);
  }
  if (pencil) {
    float most = max(color.r, max(color.g, color.b)), least = min(color.r, min(color.g, color.b));
    float span = max(most - least, 1e-4);
    float hue = most == color.r ? (color.g - color.b) / span
                                : most == color.g ? 2.0 + (color.b - color.r) / span
                                                  : 4.0 + (color.r - color.g) / span;
    hue = 60.0 * (hue < 0.0 ? hue + 6.0 : hue);
    float3 ink = float3(0.25);
    if (most - least > 0.15 * most) {
      float nearest = 1.0, away;
)" + pencils +
      R"(    }
    float dark = saturate(1.0 - light);
    int level = int(dark * )" +
      std::to_string(kRasters) + R"(.0 * 0.999);
    float2 place = U0.xy * textureScale;
    // Strokes in one direction, and across where it is dark.
    float2 at = U0.xy * size;
    float wobble = sin(at.x * 0.13 + 1.7 * sin(at.y * 0.07));
    float along = 0.5 + 0.5 * sin((at.x + at.y) * 1.1 + wobble);
    float across = 0.5 + 0.5 * sin((at.x - at.y) * 1.1 + wobble);
    float grain = 1.0 - smoothstep(0.0, 0.35, dark * 1.2 - along) -
                  0.6 * smoothstep(0.0, 0.35, dark * 1.2 - 0.6 - 0.4 * across);
    if (hasRasters) {
)" + rasters +
      R"(    }
    color = lerp(ink, float3(1.0), saturate(grain));
  }
  color = (color - 0.5) * (1.0 + postContrast) + 0.5 + postBrightness;
  color = pow(max(color, 0.0), float3(postPower));
  float drawn = 0.0, sum = 0.0, count = 0.0;
  int limit = int(ceil(reach));
  for (int y = -limit; y <= limit; ++y)
    for (int x = -limit; x <= limit; ++x) {
      float cover = saturate(reach + 0.5 - length(float2(x, y)));
      drawn = max(drawn, cover * tex2D(edgeSamp, U0.xy + texel * float2(x, y)).r);
    }
  if (soften) {  // half-way to the mean, where an edge has steps
    for (int i = 0; i < 4; ++i) {
      float2 way = float2(i < 2 ? 2 * i - 1 : 0, i < 2 ? 0 : 2 * i - 5);
      sum += tex2D(edgeSamp, U0.xy + texel * way).r;
    }
    drawn = 0.5 * drawn + 0.125 * sum;
  }
  return float4(lerp(color, edgeCompMapColor.rgb, drawn * edgeCompMapColor.a), texelHere.a);
})";
  FragmentBuilder(u"styleFill", text.c_str()).Register();
}

}  // namespace
}  // namespace QVR::Devices

namespace QVR::Graphics {
namespace {

// What the surfaces of a picture are like: objects, normals and depths, each a target. Drawn by
// "renderer", else by "drawAgents".
class SurfacesPass : public NativePass {
 public:
  explicit SurfacesPass(const char16_t* name) : NativePass(name) {
    Add(u"input", AParameter::kTarget);  // the picture
    Add(u"EnableTextNPR", AParameter::kBool);
    for (const char16_t* name : {u"objectIDs", u"normals", u"depths"})
      AddOutput(new OutParameter(this, Intern(name), AParameter::kTarget, 0));
  }
  IClone* Clone() override { return new SurfacesPass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    ADrawContext& context = *interpreter.DrawContext();
    AVirtualDevice& device = *context.VirtualDevice();
    ATarget* picture = interpreter.TargetOf(Input(Intern(u"input")));
    if (!picture) picture = interpreter.TargetOf(Input(Intern(u"final")));
    IRenderCamera* const camera = interpreter.CameraOf(Input(Intern(u"camera")));
    Output(0)->AsTarget(picture);
    if (!picture || !camera) return false;
    ATarget* targets[3];
    for (int i = 0; i < 3; ++i) {
      targets[i] = interpreter.AcquireTarget(picture->Width(), picture->Height(),
                                             i < 2 ? kFormatRGBA16F : kFormatR32F, 1);
      if (!targets[i]) return false;
      Output(i + 1)->AsTarget(targets[i]);
    }
    device.SetTargets(1, &targets[2], nullptr);
    device.Viewport({0, 0, 1, 1});
    device.Clear(kClearColor, {1e6f, 0, 0, 0}, 1, 0);  // far away where nothing is
    device.SetTargets(2, targets, nullptr);
    device.Clear(kClearColor, {}, 1, 0);
    IWorld* const world = interpreter.WorldOf(Input(Intern(u"world")));
    AutoPtr<ARenderer> renderer(Value(u"renderer").AsRenderer());
    const KString* agents = Value(u"drawAgents").AsString();
    if (!renderer && agents && !agents->IsEmpty()) renderer = interpreter.Renderer(*agents);
    if (!world || !renderer) return true;
    device.SetTargets(3, targets, nullptr);
    device.Clear(kClearDepth, {}, 1, 0);
    if (const AParameter& area = Value(u"viewport"); area.IsSet()) device.Viewport(area.AsFloat4());
    DrawWorld(context, *renderer, *world, *camera);
    return true;
  }
};

class StylePass : public NativePass {
 public:
  explicit StylePass(const Utilities::GraphBuildState& state)
      : NativePass(u"NPR_Compose"), mState(state) {
    for (const char16_t* name : {u"source", u"objectIDs", u"normals", u"depths"})
      Add(name, AParameter::kTarget);
    // The effects' own inputs, but for those that this pass works out.
    UString* const own[] = {Intern(u"ids"),    Intern(u"edges"),     Intern(u"blur"),
                            Intern(u"reach"),  Intern(u"soften"),    Intern(u"toon"),
                            Intern(u"pencil"), Intern(u"hasRasters")};
    for (const char16_t* name : {u"styleEdges", u"styleFill"}) {
      const AutoPtr<AFragment> fragment(ObjModel::Factory().CreateAs<AFragment>(Intern(name)));
      for (int i = 0; i < fragment->InputCount(); ++i) {
        const InParameter& input = *fragment->Input(i);
        if (input.Type() != AParameter::kSampler && originOf(input) == Origin::kParameter &&
            !Input(input.Name()) && std::find(own, std::end(own), input.Name()) == std::end(own))
          AddInput(new InParameter(this, input.Name(), input.Type(), 0));
      }
    }
    const std::pair<const char16_t*, float> numbers[] = {{u"useMLAA", 1},
                                                         {u"edgeWidth", 2},
                                                         {u"EdgeDilateRadius", 1},
                                                         {u"blurWidth", 0},
                                                         {u"ImageBlurWidth", 0},
                                                         {u"normalEdgeMultiplier", 4},
                                                         {u"normalEdgeOffset", 0.65f},
                                                         {u"depthEdgeMultiplier", 3},
                                                         {u"depthEdgeOffset", 0.9f},
                                                         {u"steps", 6},
                                                         {u"postContrast", 0},
                                                         {u"postBrightness", 0},
                                                         {u"postPower", 1}};
    for (const auto& [name, value] : numbers) {
      if (!Input(Intern(name))) Add(name, AParameter::kFloat);
      Value(name).AsFloat(value);
    }
    Value(u"edgeCompMapColor").AsFloat4({0, 0, 0, 1});
    Value(u"celLightColor").AsFloat3({1, 1, 1});
    Value(u"textureScale").AsFloat2({2, 2});
  }
  IClone* Clone() override { return new StylePass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    ATarget* targets[4];
    const char16_t* const names[] = {u"source", u"objectIDs", u"normals", u"depths"};
    for (int i = 0; i < 4; ++i) {
      targets[i] = interpreter.TargetOf(Input(Intern(names[i])));
      if (!targets[i]) return false;
    }
    ATarget* const edges =
        interpreter.AcquireTarget(targets[0]->Width(), targets[0]->Height(), kFormatR32F, 1);
    if (!edges) return false;
    PassEffect find(device, u"styleEdges");
    TakeValues(find);
    find.Texture(u"ids", targets[1]);
    find.Texture(u"normals", targets[2]);
    find.Texture(u"depths", targets[3]);
    device.SetTargets(1, &edges, nullptr);
    device.Viewport({0, 0, 1, 1});
    if (mState.mEdges.mStrokeGraph)
      device.Clear(kClearColor, {}, 1, 0);  // the strokes stand for them
    else
      DrawOver(interpreter, find.Instance());

    PassEffect fill(device, u"styleFill");
    TakeValues(fill);
    fill.Texture(u"source", targets[0]);
    fill.Texture(u"edges", edges);
    const float blur =
        mState.mImage.mPencil ? Value(u"ImageBlurWidth").AsFloat() : Value(u"blurWidth").AsFloat();
    fill.Values().AsFloat(fill.At(u"blur"), std::clamp(blur, 0.0f, 64.0f));
    const float reach =
        Value(u"EdgeDilateRadius").AsFloat() - 1 + Value(u"edgeWidth").AsFloat() / 2 - 1;
    fill.Values().AsFloat(fill.At(u"reach"), std::clamp(reach, 0.0f, 8.0f));
    fill.Values().AsBool(fill.At(u"soften"), mState.mEdges.mMLAA && Value(u"useMLAA").AsBool());
    fill.Values().AsBool(fill.At(u"toon"), mState.mFill.mToon);
    fill.Values().AsBool(fill.At(u"pencil"), mState.mImage.mPencil);
    fill.Values().AsBool(fill.At(u"hasRasters"), Value(u"Graphite1").AsTexture());
    if (!Bind(interpreter)) return false;
    DrawOver(interpreter, fill.Instance());
    return true;
  }

 private:
  void TakeValues(PassEffect& effect) {
    const AParameterSet& parameters = effect.Instance()->Effect()->Parameters();
    for (int i = 0; i < parameters.Count(); ++i)
      if (InParameter* input = Input(parameters.At(i)->Name());
          input && input->Type() == parameters.At(i)->Type())
        effect.Values().Assign(i, valueOf(*input));
  }
  Utilities::GraphBuildState mState;
};

}  // namespace
}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerStyles() {
  registerEdges();
  registerFill();
  ObjModel::Factory().AddObject(new Graphics::SurfacesPass(u"NPR_NormalDepthIDPassFragment_Imp"));
  const AutoPtr<AFragment> buffer(new Graphics::SurfacesPass(u"VE_ItemBufferRender_Imp"));
  ObjModel::Factory().AddObject(Utilities::ScriptFragmentHelper::FragmentToFragmentGraph(
      buffer, Intern(u"VE_ItemBufferRender")));
}

}  // namespace QVR::Devices

namespace QVR::Utilities {

using namespace Graphics;

namespace {

// The pass of that name draws into a target that callers give it by "<name>_final".
void giveOwnTarget(FragmentGraph& graph, UString* name) {
  for (int i = 0; i < graph.FragmentCount(); ++i) {
    auto* inner = dynamic_cast<FragmentGraph*>(graph.Fragment(i));
    if (!inner) continue;
    giveOwnTarget(*inner, name);
    InParameter* input = inner->Name() == name ? inner->Input(Intern(u"final")) : nullptr;
    if (!input) continue;
    input->Name(Intern((KString(name) + u"_final").String()));
    input->IsNotSharableParam(true);
  }
}

}  // namespace

FragmentGraph* ScriptFragmentHelper::AppendBeautyGraph(const GraphBuildState&, FragmentGraph*) {
  return FragmentToFragmentGraph(AcquireFragment(Intern(u"krSceneScript")), Intern(u"beauty"));
}

FragmentGraph* ScriptFragmentHelper::AppendNPRGraph(const GraphBuildState& state,
                                                    FragmentGraph* picture) {
  if (!picture || !picture->OutputCount()) return nullptr;
  const AutoPtr<AFragment> surfaces(AcquireFragment(Intern(u"NPR_NormalDepthIDPassFragment_Imp")));
  const AutoPtr<AFragment> style(new StylePass(state));
  FragmentGraph::Connect(picture->Output(0), surfaces->Input(Intern(u"input")));
  FragmentGraph::Connect(surfaces->Output(0), style->Input(Intern(u"source")));
  for (const char16_t* name : {u"objectIDs", u"normals", u"depths"})
    FragmentGraph::Connect(surfaces->Output(Intern(name)), style->Input(Intern(name)));
  AutoPtr<AFragment> last(style);
  if (state.mEdges.mStrokeGraph) {
    const AutoPtr<AFragment> strokes(AcquireFragment(Intern(u"NPR_StrokePass_Imp")));
    FragmentGraph::Connect(style->Output(0), strokes->Input(Intern(u"input")));
    strokes->Input(Intern(u"overrideStyleGraph"))->AsFragment(state.mEdges.mStrokeGraph);
    last = strokes;
  }
  FragmentGraph* graph = FragmentToFragmentGraph(last, Intern(u"NPR"));
  for (const char16_t* name : {u"QVR_SFH_Beauty", u"krSSAOSceneScript"})
    giveOwnTarget(*graph, Intern(name));
  return graph;
}

FragmentGraph* ScriptFragmentHelper::MakeImageLineAndMergeGraph(const GraphBuildState& state,
                                                                FragmentGraph* picture) {
  return AppendNPRGraph(state, picture);
}

}  // namespace QVR::Utilities
