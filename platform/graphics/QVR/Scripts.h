#pragma once

#include "QVR/Scene.h"

namespace QVR {

namespace Graphics {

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
  void RemoveCommand(const char16_t* word);  // all that begin with it
  int CommandCount() const { return int(mCommands.size()); }
  void AddRenderParameter(InParameter* parameter);
  AParameterSet& ParameterSet() { return mRenderParameters; }  // what AddRenderParameter added

  class Command;  // its words, and what they mean once it has run

 protected:
  friend class ScriptInterpreter;
  virtual bool Run(ScriptInterpreter& interpreter);

 private:
  void AddStandard(const char16_t* name, AParameter::EType type);
  std::vector<std::unique_ptr<Command>> mCommands;
  AParameterSet mRenderParameters;
};

// A script fragment whose body is C++.
class NativeScriptFragment : public ScriptFragment {
 public:
  NativeScriptFragment() { AddStdPipelineParameters(); }

 protected:
  bool Run(ScriptInterpreter& interpreter) override = 0;
};

// Runs script fragments and graphs of them.
class ScriptInterpreter {
 public:
  explicit ScriptInterpreter(ADrawContext* context);
  ScriptInterpreter(const ScriptInterpreter& other);  // for the same context, without its state
  ScriptInterpreter& operator=(const ScriptInterpreter&) { return *this; }
  virtual ~ScriptInterpreter();

  ADrawContext* DrawContext() const { return mContext; }
  // Values that scripts read as "::name"; the context's agents find the pointers.
  void SetArgument(UString* name, void* pointer);
  void SetArgument(UString* name, const KString& text);
  void SetArgument(UString* name, const char16_t* text) { SetArgument(name, KString(text)); }
  AParameter* Argument(UString* name) const;

  // Open inputs "camera", "world" and "final" take the arguments where the fragment has no value
  // of its own. Afterwards states and override effect are as before. False when it can't run.
  bool RenderFragment(AFragment* fragment, IRenderCamera* camera = nullptr, IWorld* world = nullptr,
                      IBaseRaster* target = nullptr);

  // For fragments: what the call gives, or their own value.
  IRenderCamera* CameraOf(AFragment& fragment) const;
  IWorld* WorldOf(AFragment& fragment) const;
  ATarget* TargetOf(AFragment& fragment) const;  // of "final"
  // A target for this run, given back at its end unless "output" holds it.
  ATarget* AcquireTarget(int width, int height, EFormat format, int samples);
  // Draws the viewport's rectangle. U0 runs over the whole target, from the top left.
  void DrawQuad(EffectInstance* effect);

  class Script;  // the state of one running script

 protected:
  AutoPtr<ATarget> mTarget;                // that the last fragment drew into
  AParameter* mTargetParameter = nullptr;  // the input that named it

 private:
  friend class ScriptFragment;
  friend class Devices::FragmentGraph;
  bool RunGraph(AFragment& fragment, AParameter* until);
  bool RunScript(ScriptFragment& fragment);
  void GiveBackTargets();

  AutoPtr<ADrawContext> mContext;
  AParameterSet mArguments;
  struct Call {
    IRenderCamera* camera;
    IWorld* world;
    ATarget* target;
  } mCall{};
  std::vector<AutoPtr<ATarget>> mTargets;  // of this run
  std::vector<AFragment*> mFinished;       // of the graph that runs
  std::vector<std::unique_ptr<Script>> mScripts;  // kept for the fragments that ran
};

}  // namespace Graphics

namespace Utilities {

class ScriptFragmentHelper {
 public:
  static Devices::AFragment* AcquireFragment(Objects::UString* name);  // a clone, or null
  // A graph of its own around the fragment.
  static Devices::FragmentGraph* FragmentToFragmentGraph(Devices::AFragment* fragment,
                                                         Objects::UString* name);
  static void SetFinalToNULL(Devices::FragmentGraph* graph);
};

}  // namespace Utilities
}  // namespace QVR
