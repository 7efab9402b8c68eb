// Drawing styles that work on a finished picture, and the graphs of ScriptFragmentHelper in
// QVR/Scripts.h that use them.
#include <algorithm>
#include <string>

#include "platform/graphics/fragments/Inputs.h"
#include "platform/graphics/library/Library.h"
#include "platform/graphics/library/StyleEffects.h"
#include "platform/graphics/scripts/NativePass.h"

namespace QVR::Graphics {
namespace {

// What the surfaces of a picture are like: objects, normals and depths, each a target. Drawn by
// "renderer", else by "drawAgents". Texts count with "EnableTextNPR", transparent surfaces with
// "noculltransparency". A fourth target, "labels", has what "labelAgents" find and what lies before
// these surfaces and all that the picture's "depthstencil" holds: by its alpha it hides lines.
class SurfacesPass : public NativePass {
 public:
  explicit SurfacesPass(const char16_t* name) : NativePass(name) {
    Add(u"input", AParameter::kTarget);  // the picture
    Add(u"EnableTextNPR", AParameter::kBool);
    Add(u"noculltransparency", AParameter::kBool).AsBool(true);
    Add(u"labelAgents", AParameter::kString);
    for (const char16_t* name : {u"objectIDs", u"normals", u"depths", u"labels"})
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
    constexpr EFormat kFormats[] = {kFormatRGBA16F, kFormatRGBA16F, kFormatR32F, kFormatBGRA8};
    ATarget* targets[4];
    for (int i = 0; i < 4; ++i) {
      targets[i] = interpreter.AcquireTarget(picture->Width(), picture->Height(), kFormats[i], 1);
      if (!targets[i]) return false;
      Output(i + 1)->AsTarget(targets[i]);
    }
    device.SetTargets(1, &targets[2], nullptr);
    device.Viewport({0, 0, 1, 1});
    device.Clear(kClearColor, {1e6f, 0, 0, 0}, 1, 0);  // far away where nothing is
    device.SetTargets(1, &targets[3], nullptr);
    device.Clear(kClearColor, {}, 1, 0);
    device.SetTargets(2, targets, nullptr);
    device.Clear(kClearColor, {}, 1, 0);
    IWorld* const world = interpreter.WorldOf(Input(Intern(u"world")));
    AutoPtr<ARenderer> renderer(Value(u"renderer").AsRenderer());
    const KString* agents = Value(u"drawAgents").AsString();
    if (!renderer && agents && !agents->IsEmpty()) renderer = interpreter.Renderer(*agents);
    if (!world || !renderer) return true;
    ATarget* const depth =
        interpreter.AcquireTarget(picture->Width(), picture->Height(), kFormatDepthStencil, 1);
    if (!depth) return false;
    device.SetTargets(3, targets, depth);
    device.Clear(kClearDepth, {}, 1, 0);
    device.Viewport(Viewport());
    context.Omitted({.text = !Value(u"EnableTextNPR").AsBool(),
                     .transparent = !Value(u"noculltransparency").AsBool()});
    const bool hasObjects = Output(1)->ConnectionCount() > 0;
    if (hasObjects)
      DrawNearest(context, *renderer, *world, *camera);
    else
      DrawWorld(context, *renderer, *world, *camera);
    context.Omitted({});
    const KString* const labelAgents = Value(u"labelAgents").AsString();
    ATarget* const pictureDepth = interpreter.TargetOf(Input(Intern(u"depthstencil")));
    if (!pictureDepth || !labelAgents || labelAgents->IsEmpty()) return true;
    device.SetTargets(1, &targets[3], depth);
    TakeNearest(interpreter, targets[2], pictureDepth, *camera);
    DrawWorld(context, *interpreter.Renderer(*labelAgents), *world, *camera, u"ZLessNoW",
              u"BlendMultOver");
    return true;
  }

 private:
  // Into the depth buffer: the surfaces lack parts without outlines, and the picture's depths lack
  // clear parts.
  static void TakeNearest(ScriptInterpreter& interpreter, ATarget* depths, ATarget* pictureDepth,
                          const IRenderCamera& camera) {
    AVirtualDevice& device = *interpreter.DrawContext()->VirtualDevice();
    const float* const m = camera.ProjMatrix()->mMatrix.mMatrix.m;
    PassEffect effect(device, u"styleNearest");
    effect.Texture(u"depths", depths);
    effect.Texture(u"pictureDepth", pictureDepth);
    effect.Values().AsFloat4(effect.At(u"projection"), {m[10], m[11], m[14], m[15]});
    DrawOver(interpreter, effect.Instance(), u"ZAlways");
  }

  // Where parts overlap in one plane, rounding would choose between them for each pixel, and each
  // change would get a line. So the depths are drawn first, alone. Then of all that is as near as
  // the nearest the last one counts, by the order of the world, which is the same in each frame and
  // tile.
  static void DrawNearest(ADrawContext& context, ARenderer& renderer, IWorld& world,
                          IRenderCamera& camera) {
    constexpr float kRounding = 1.6e-5f;  // of the distance from the eye
    AVirtualDevice& device = *context.VirtualDevice();
    ATarget* const surfaces[] = {device.Target(0), device.Target(1), device.Target(2)};
    ATarget* const depth = device.DepthTarget();
    for (const bool isFirst : {true, false}) {
      device.SetTargets(isFirst ? 0 : 3, surfaces, depth);
      StateSetter states(&device);
      for (const char16_t* name : {u"FillNoCull", u"ZLessEqual", u"BlendOff"})
        states.RenderState(Intern(name));
      states.DepthWriteEnable(isFirst);
      states.Commit();
      camera.Activate(context);
      if (!isFirst) {
        const AutoPtr<SharedMatrix> nearer(new SharedMatrix(context.ProjMatrix()->mMatrix));
        float* const m = nearer->mMatrix.mMatrix.m;
        m[10] *= 1 - kRounding;  // what the distance adds to the depth
        if (m[14] > 0)
          m[14] *= 1 - kRounding;  // the depth at the eye, if the view begins behind it
        context.ProjMatrix(nearer);
      }
      renderer.Render(context, &world);
      states.Restore();
    }
  }
};

// Runs the effects of StyleEffects.h. Widths are in pixels until "invScreen", the share of the view
// that counts as one, covers more: lines then grow with the picture.
class StylePass : public NativePass {
 public:
  explicit StylePass(const Utilities::GraphBuildState& state)
      : NativePass(u"NPR_Compose"), mState(state) {
    for (const char16_t* name : {u"source", u"objectIDs", u"normals", u"depths", u"labels"})
      Add(name, AParameter::kTarget);
    const auto orOne = [](float radius) { return radius > 0 ? radius : 1; };
    const std::pair<const char16_t*, float> numbers[] = {
        {u"useMLAA", 1},
        {u"edgeWidth", 2},
        {u"silhouetteWidth", 2},
        {u"haloWidth", 5},
        {u"EdgeDilateRadius", orOne(state.mEdges.mDilate)},
        {u"SilhouetteDilateRadius", orOne(state.mEdges.mSilhouetteDilate)},
        {u"blurWidth", state.mFill.mPastelBlur},
        {u"ImageBlurWidth", state.mImage.mPencilBlur},
        {u"normalEdgeMultiplier", 4},
        {u"normalEdgeOffset", 0.65f},
        {u"normalWhiteLevel", 1},
        {u"depthEdgeMultiplier", 3},
        {u"depthEdgeOffset", 0.9f},
        {u"steps", 6},
        {u"posterizeSteps", 6},
        {u"posterizeOffset", 0},
        {u"gamma", 1},
        {u"multiply", 2},
        {u"ncolors", 3},
        {u"complement", 0.2f},
        {u"postContrast", 0},
        {u"postBrightness", 0},
        {u"postPower", 1}};
    for (const auto& [name, value] : numbers) Add(name, AParameter::kFloat).AsFloat(value);
    Add(u"invScreen", AParameter::kFloat2).AsFloat2({0.001f, 0.001f});
    Add(u"textureScale", AParameter::kFloat2).AsFloat2({2, 2});
    Add(u"edgeCompMapColor", AParameter::kFloat4).AsFloat4({0, 0, 0, 1});
    Add(u"celLightColor", AParameter::kFloat3).AsFloat3({1, 1, 1});
    Add(u"celDarkColor", AParameter::kFloat3);
    Add(u"useAnalyticPosterization", AParameter::kBool);
    Add(u"posterizeTexture", AParameter::kTexture2D);
    Add(u"ColorPencil_raster", AParameter::kTexture2D);
    for (int i = 1; i <= kNumRasters; ++i)
      for (const char* name : {"Graphite", "Grayscale"})
        Add(Numbered(name, i), AParameter::kTexture2D);
    for (int i = 1; i <= kNumPencils; ++i) {
      for (const char* name : {"primaryHue", "complementHue"})
        Add(Numbered(name, i), AParameter::kFloat);
      Add(Numbered("pencilColor_", i, true), AParameter::kFloat3);
    }
    AddOutput(new OutParameter(this, Intern(u"TileMargin"), AParameter::kFloat2, 0));
  }
  IClone* Clone() override { return new StylePass(*this); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override {
    ATarget* const source = interpreter.TargetOf(Input(Intern(u"source")));
    if (!source) return false;
    const ViewArea view(*interpreter.DrawContext(), *source, Viewport());
    const vec2<float> share = Value(u"invScreen").AsFloat2();
    const float scale =
        std::clamp(std::min(share.x * float(view.whole.width), share.y * float(view.whole.height)),
                   1.0f, kLargestScale);
    Steps steps{*this, interpreter, *source, view.whole};

    ATarget* const lines = DrawLines(steps, scale);
    ATarget* fill = DrawFill(steps);
    if (fill && mState.mImage.mPencil) fill = DrawPencil(steps, fill);
    if (!lines || !fill) return false;
    PassEffect ink = steps.Effect(u"styleInk");
    ink.Texture(u"source", fill);
    ink.Texture(u"edges", lines);
    ink.Values().AsFloat2(ink.At(u"widths"), Widths(scale));
    if (!Bind(interpreter)) return false;
    DrawOver(interpreter, ink.Instance());
    return true;
  }

  // The size of the picture isn't known yet, so this is for the widest lines.
  bool Evaluate(OutParameter& output) override {
    if (&output != Output(1)) return false;
    constexpr float kSearch = 3;  // pixels that finding and softening an edge look at
    const vec2<float> widths = Widths(kLargestScale);
    const float lines = std::max(widths.x, widths.y) / 2 + Halo(kLargestScale) + kSearch;
    const float margin = std::ceil(std::max(lines, Blur())) + 1;
    output.AsFloat2({margin, margin});
    return true;
  }

 private:
  // Limits of the widths, in pixels: the cost of a width grows with its square.
  static constexpr float kLargestScale = 4, kLargestWidth = 17, kLargestBlur = 64;

  // What the steps of one run share.
  struct Steps {
    StylePass& pass;
    ScriptInterpreter& interpreter;
    ATarget& source;
    PixelRect view;

    AVirtualDevice& Device() const { return *interpreter.DrawContext()->VirtualDevice(); }
    // The effect of that name, with the values of those inputs of the pass that are called like its
    // own.
    PassEffect Effect(const char16_t* name) const {
      PassEffect effect(Device(), name);
      const AParameterSet& parameters = effect.Instance()->Effect()->Parameters();
      for (int i = 0; i < parameters.Count(); ++i)
        if (InParameter* input = pass.Input(parameters.At(i)->Name());
            input && input->Type() == parameters.At(i)->Type())
          effect.Values().Assign(i, valueOf(*input));
      effect.Values().AsFloat4(effect.At(u"view"), view.AsFloat4());
      return effect;
    }
    ATarget* BindNew(EFormat format) const {  // null without memory
      ATarget* const target = interpreter.AcquireTarget(source.Width(), source.Height(), format, 1);
      if (!target) return nullptr;
      Device().SetTargets(1, &target, nullptr);
      Device().Viewport(pass.Viewport());
      return target;
    }
    ATarget* Draw(const PassEffect& effect, EFormat format) const {
      ATarget* const target = BindNew(format);
      if (target) DrawOver(interpreter, effect.Instance());
      return target;
    }
  };

  static const char16_t* Numbered(const char* name, int i, bool twoDigits = false) {
    return Intern(numbered(name, i, twoDigits).c_str())->String();
  }
  float Number(const char16_t* name) { return Value(name).AsFloat(); }
  float Blur() {
    return std::clamp(Number(mState.mImage.mPencil ? u"ImageBlurWidth" : u"blurWidth"), 0.0f,
                      kLargestBlur);
  }
  float Halo(float scale) {
    return std::clamp(scale * Number(u"haloWidth"), 0.0f, kLargestWidth) / 2;
  }
  vec2<float> Widths(float scale) {  // a radius of 1 is the pixel itself
    const auto width = [&](const char16_t* own, const char16_t* radius) {
      const float dilated =
          Number(own) > 0 ? Number(own) + 2 * std::max(Number(radius) - 1, 0.0f) : 0;
      return std::min(scale * dilated, kLargestWidth);
    };
    return {width(u"edgeWidth", u"EdgeDilateRadius"),
            width(u"silhouetteWidth", u"SilhouetteDilateRadius")};
  }

  ATarget* DrawLines(const Steps& steps, float scale) {
    if (mState.mEdges.mStrokeGraph) {  // the strokes stand for them
      ATarget* const none = steps.BindNew(kFormatRGBA16F);
      if (none) steps.Device().Clear(kClearColor, {}, 1, 0);
      return none;
    }
    PassEffect find = steps.Effect(u"styleEdges");
    for (const auto& [name, input] :
         {std::pair(u"ids", u"objectIDs"), std::pair(u"normals", u"normals"),
          std::pair(u"depths", u"depths"), std::pair(u"labels", u"labels")}) {
      ATarget* const target = steps.interpreter.TargetOf(Input(Intern(input)));
      if (!target) return nullptr;
      find.Texture(name, target);
    }
    ATarget* const edges = steps.Draw(find, kFormatRGBA32F);
    if (!edges) return nullptr;
    PassEffect lines = steps.Effect(u"styleLines");
    lines.Texture(u"edges", edges);
    lines.Values().AsFloat(lines.At(u"halo"), Halo(scale));
    lines.Values().AsBool(lines.At(u"soften"), mState.mEdges.mMLAA && Value(u"useMLAA").AsBool());
    return steps.Draw(lines, kFormatRGBA16F);
  }

  ATarget* DrawFill(const Steps& steps) {
    const bool posterize = mState.mImage.mMode == 1;
    if (Blur() == 0 && !mState.mFill.mToon && !posterize) return &steps.source;
    PassEffect fill = steps.Effect(u"styleFill");
    fill.Texture(u"source", &steps.source);
    fill.Values().AsFloat(fill.At(u"blur"), Blur());
    fill.Values().AsBool(fill.At(u"toon"), mState.mFill.mToon);
    fill.Values().AsBool(fill.At(u"posterize"), posterize);
    fill.Values().AsBool(fill.At(u"hasRamp"), Value(u"posterizeTexture").AsTexture() &&
                                                  !Value(u"useAnalyticPosterization").AsBool());
    return steps.Draw(fill, kFormatRGBA16F);
  }

  ATarget* DrawPencil(const Steps& steps, ATarget* fill) {
    ATarget* const target = steps.BindNew(kFormatRGBA16F);
    if (!target) return nullptr;
    for (const bool forGrey : {false, true}) {
      PassEffect pencil = steps.Effect(u"stylePencil");
      pencil.Texture(u"source", fill);
      bool hasRasters = true;
      for (int i = 1; i <= kNumRasters; ++i) {
        const AParameter& raster = Value(Numbered(forGrey ? "Grayscale" : "Graphite", i));
        hasRasters = hasRasters && raster.AsTexture();
        pencil.Values().Assign(pencil.At(Numbered("raster", i)), raster);
      }
      pencil.Values().AsBool(pencil.At(u"forGrey"), forGrey);
      pencil.Values().AsBool(pencil.At(u"hasRasters"), hasRasters);
      pencil.Values().AsBool(pencil.At(u"hasPaper"), Value(u"ColorPencil_raster").AsTexture());
      DrawOver(steps.interpreter, pencil.Instance());
    }
    return target;
  }

  Utilities::GraphBuildState mState;
};

}  // namespace
}  // namespace QVR::Graphics

namespace QVR::Devices {

void registerStyles() {
  registerStyleEffects();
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
  if (!state.mEdges.mStrokeGraph)
    for (const char16_t* name : {u"objectIDs", u"normals", u"depths", u"labels"})
      FragmentGraph::Connect(surfaces->Output(Intern(name)), style->Input(Intern(name)));
  AutoPtr<AFragment> last(style);
  if (state.mEdges.mStrokeGraph) {
    const AutoPtr<AFragment> strokes(AcquireFragment(Intern(u"NPR_StrokePass_Imp")));
    FragmentGraph::Connect(style->Output(0), strokes->Input(Intern(u"input")));
    FragmentGraph::Connect(surfaces->Output(Intern(u"labels")), strokes->Input(Intern(u"labels")));
    strokes->Input(Intern(u"overrideStyleGraph"))->AsFragment(state.mEdges.mStrokeGraph);
    last = strokes;
  }
  FragmentGraph* graph = FragmentToFragmentGraph(last, Intern(u"NPR"));
  graph->AddGraph(last->Output(Intern(u"TileMargin")), false);
  for (const char16_t* name : {u"QVR_SFH_Beauty", u"krSSAOSceneScript"})
    giveOwnTarget(*graph, Intern(name));
  return graph;
}

FragmentGraph* ScriptFragmentHelper::MakeImageLineAndMergeGraph(const GraphBuildState& state,
                                                                FragmentGraph* picture) {
  return AppendNPRGraph(state, picture);
}

}  // namespace QVR::Utilities
