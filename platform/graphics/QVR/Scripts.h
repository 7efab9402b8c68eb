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

}  // namespace Graphics

namespace Utilities {

// What the graphs of a picture's passes are built for.
struct VisualEffectsBuildState {
  bool mSSAO = false;  // ambient occlusion
  int mMode = 1;       // 0: colours as they are drawn, without shading steps
};
struct GraphBuildState {
  VisualEffectsBuildState mVisualEffects;
};

class ScriptFragmentHelper {
 public:
  // A graph that darkens the corners of what the fragment drew, when the state asks for it.
  static Devices::FragmentGraph* AppendSSAOGraph(const GraphBuildState& state,
                                                 Devices::AFragment* scene);
  static Devices::AFragment* AcquireFragment(Objects::UString* name);  // a clone, or null
  // A graph of its own around the fragment.
  static Devices::FragmentGraph* FragmentToFragmentGraph(Devices::AFragment* fragment,
                                                         Objects::UString* name);
  // The graph draws into a target of its own, whatever the call gives.
  static void SetFinalToNULL(Devices::FragmentGraph* graph);
};

}  // namespace Utilities
}  // namespace QVR
