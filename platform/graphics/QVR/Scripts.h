#pragma once

#include "QVR/Frames.h"

namespace QVR {

namespace Graphics {

class Script;

// A fragment whose body is a list of commands. Every one has the standard parameters "camera",
// "world", "drawAgents" and "multiThreaded".
class ScriptFragment : public AFragment {
 public:
  QVR_INTERFACE(ScriptFragment, AFragment, u"QVR.Graphics.ScriptFragment")
  explicit ScriptFragment(int = 0);
  ScriptFragment(const ScriptFragment& other);
  ~ScriptFragment() override;
  IClone* Clone() override { return new ScriptFragment(*this); }

  // "camera", "world", "drawAgents", "multiThreaded", "renderer", "final", "finalDesc",
  // "depthstencil" and "viewport", each only if it is missing.
  void AddStdPipelineParameters();
  // Up to seven words; null ends them.
  void AddCommand(const char16_t* w1, const char16_t* w2 = nullptr, const char16_t* w3 = nullptr,
                  const char16_t* w4 = nullptr, const char16_t* w5 = nullptr,
                  const char16_t* w6 = nullptr, const char16_t* w7 = nullptr);
  void InsertCommand(int place, const char16_t* w1, const char16_t* w2 = nullptr,
                     const char16_t* w3 = nullptr, const char16_t* w4 = nullptr,
                     const char16_t* w5 = nullptr, const char16_t* w6 = nullptr,
                     const char16_t* w7 = nullptr);
  void RemoveCommand(const char16_t* word);         // all that begin with it
  void AddRenderParameter(InParameter* parameter);  // an input that is in the parameter set too
  AParameterSet& ParameterSet() { return mRenderParameters; }

 protected:
  friend class ScriptInterpreter;
  friend class Devices::FragmentGraph;
  virtual bool Run(ScriptInterpreter& interpreter);
  // Finds an output's plain value without drawing; false when it has none.
  virtual bool Evaluate(OutParameter& output) { return output.IsSet(); }
  void AddStandard(const char16_t* name, AParameter::EType type);

 private:
  std::unique_ptr<Script> mScript;
  AParameterSet mRenderParameters;
};

// Runs script fragments and graphs of them.
class ScriptInterpreter {
 public:
  explicit ScriptInterpreter(ADrawContext* context);
  ScriptInterpreter(const ScriptInterpreter& other);  // for the same context, without its state
  ScriptInterpreter& operator=(const ScriptInterpreter&) { return *this; }
  virtual ~ScriptInterpreter();

  ADrawContext* DrawContext() const { return mContext; }
  // Values that scripts read as "::name". Agents find the pointers in the draw context.
  void SetArgument(UString* name, void* pointer);
  void SetArgument(UString* name, const KString& text);
  void SetArgument(UString* name, const char16_t* text) { SetArgument(name, KString(text)); }
  AParameter* Argument(UString* name) const { return mArguments.Get(name); }

  // Runs a script fragment, or those of a graph, each after what feeds it. Open inputs "camera",
  // "world" and "final" take the arguments where the fragment has no value of its own. Afterwards
  // targets and states are as before. False when there is nothing to run.
  bool RenderFragment(AFragment* fragment, IRenderCamera* camera = nullptr, IWorld* world = nullptr,
                      IBaseRaster* target = nullptr);

  // For fragments: the value of an input, also when another fragment or the call gives it.
  ATarget* TargetOf(InParameter* input) const;
  IRenderCamera* CameraOf(InParameter* input) const;
  IWorld* WorldOf(InParameter* input) const;
  // A target for this run like the described one, else like the call's; null without either.
  ATarget* AcquireLike(const ATarget* description);
  ATarget* AcquireTarget(int width, int height, EFormat format, int samples);
  ScriptPipeRenderer* Renderer(const KString& agents);  // without agents: the standard ones
  // Draws the viewport's rectangle. U0 runs over the whole target, from the top left.
  void DrawQuad(EffectInstance* effect);

 protected:
  AutoPtr<ATarget> mTarget;              // acquired by the last run, and held by its output
  AutoPtr<AParameter> mTargetParameter;  // the same as a value

 private:
  void RunAfterSources(AFragment& fragment);
  void GiveBackTargets(AFragment& fragment);

  AutoPtr<ADrawContext> mContext;
  AParameterSet mArguments;
  struct Call {
    IRenderCamera* camera;
    IWorld* world;
    ATarget* target;
  } mCall{};
  std::vector<AutoPtr<ATarget>> mTargets;  // of this run
  std::vector<AFragment*> mFinished;
  int mScriptCount = 0;  // that ran
  struct KnownRenderer {
    KString agents;
    AutoPtr<ScriptPipeRenderer> renderer;
  };
  std::vector<KnownRenderer> mRenderers;
};

// A step of the graph that turns the lines of a node into strokes.
class StyleFragment : public AFragment {
 public:
  QVR_INTERFACE(StyleFragment, AFragment, u"QVR.Graphics.StyleFragment")
  StyleFragment();
  IClone* Clone() override { return new StyleFragment(*this); }
  static UString* InputCacheID() { return Intern(u"InputCache"); }
  static UString* OutputCacheID() { return Intern(u"OutputCache"); }
  static void BuildCacheDependency(FragmentGraph*) {}  // strokes are made anew for each picture
};

// Finds which of the lines of a world's nodes can be seen, and keeps them as their "ItemBuffer".
class ItemBufferStage : public IStage {
 public:
  ItemBufferStage(AVirtualDevice* device, ScriptInterpreter* interpreter);
  void Initialize(bool) override;
  bool Run(double time, void* data) override;

 private:
  AutoPtr<AVirtualDevice> mDevice;
  ScriptInterpreter* mInterpreter;
  AutoPtr<AFragment> mSurfaces;
};

}  // namespace Graphics

namespace Utilities {

// What the graphs of a picture's passes are built for.
struct VisualEffectsBuildState {
  bool mSSAO = false;  // ambient occlusion
  int mMode = 1;       // only stored, as the other mode
};
struct FillBuildState {
  bool mBeauty = true;  // the scene as it is drawn without a style
  float mPastelBlur = 0;
  bool mToon = false;  // light in a few steps
};
struct ImageBuildState {
  float mPencilBlur = 0;
  bool mPencil = false;  // hatching instead of colours
  int mMode = 0;
};
struct EdgesBuildState {
  float mDilate = 0, mSilhouetteDilate = 0;
  bool mMLAA = false;                                       // smooth edges
  Objects::AutoPtr<Devices::FragmentGraph> mStrokeGraph{};  // strokes instead of edges
};
struct CurrentInternalState {
  int mValue = 0;
};
struct GraphBuildState {
  VisualEffectsBuildState mVisualEffects{};
  FillBuildState mFill{};
  ImageBuildState mImage{};
  EdgesBuildState mEdges{};
  CurrentInternalState mCurrent{};
};

class ScriptFragmentHelper {
 public:
  // A graph that darkens the corners of what the fragment drew, when the state asks for it.
  static Devices::FragmentGraph* AppendSSAOGraph(const GraphBuildState& state,
                                                 Devices::AFragment* scene);
  static Devices::FragmentGraph* CreateBackgroundGraph(const GraphBuildState&) { return nullptr; }
  // The scene by its script; there is no background to draw it over.
  static Devices::FragmentGraph* AppendBeautyGraph(const GraphBuildState&,
                                                   Devices::FragmentGraph* background = nullptr);
  // Draws the picture in the style that the state asks for. The passes "QVR_SFH_Beauty" and
  // "krSSAOSceneScript" in it get an input "<name>_final" for their target.
  static Devices::FragmentGraph* AppendNPRGraph(const GraphBuildState& state,
                                                Devices::FragmentGraph* picture);
  static Devices::FragmentGraph* MakeImageLineAndMergeGraph(const GraphBuildState& state,
                                                            Devices::FragmentGraph* picture);
  static Devices::AFragment* AcquireFragment(Objects::UString* name);  // a clone, or null
  // A graph of its own around the fragment.
  static Devices::FragmentGraph* FragmentToFragmentGraph(Devices::AFragment* fragment,
                                                         Objects::UString* name);
  // The graph draws into a target of its own, whatever the call gives.
  static void SetFinalToNULL(Devices::FragmentGraph* graph);
};

}  // namespace Utilities
}  // namespace QVR
