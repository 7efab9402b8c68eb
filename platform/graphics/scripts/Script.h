#pragma once

#include <deque>
#include <string>

#include "QVR/Scripts.h"

namespace QVR::Graphics {

// The commands of a script fragment. They are read once; running them does no work on texts.
class Script {
 public:
  Script() = default;
  Script(const Script& other) : mCommands(other.mCommands) {}

  void Insert(int place, const std::vector<std::u16string>& words);
  void Add(const std::vector<std::u16string>& words) { Insert(int(mCommands.size()), words); }
  void Remove(const char16_t* word);  // all commands that begin with it
  void Run(ScriptFragment& fragment, ScriptInterpreter& interpreter);

 private:
  enum Property { kWhole, kSize, kFormat, kSamples, kViewMatrix, kProjectionMatrix };
  struct Word {
    enum Kind { kEmpty, kParameter, kArgument, kName } kind = kEmpty;
    UString* name = nullptr;
    Property property = kWhole;
    float numbers[4] = {};  // of a literal or a constant
    int count = 0;
  };
  struct Command {
    KString line;  // for reports
    void (Script::*run)(const Command&) = nullptr;
    std::vector<Word> words;
    std::size_t next = 0;  // where If and Else go on when they skip their block

    const Word& operator[](std::size_t i) const;  // an empty word behind the last
  };
  // What a script calls by a name of its own. Its storage is used again in the next run.
  struct Local {
    UString* name;
    TraversalStateList list;
    StateSetter setter;
    AutoPtr<ATarget> target;
    AutoPtr<EffectInstance> effect;
    std::vector<AutoPtr<TextureInstance>> textures;  // by the effect's parameter
  };
  struct Numbers {
    const float* values = nullptr;
    int count = 0;
  };

  static Word Read(const std::u16string& text);
  void Link();

  AVirtualDevice& Device() const;
  Local* Find(const Word& word);
  Local& Declared(const Word& word);
  AParameter* Parameter(const Word& word);
  InParameter* Input(const Word& word);
  bool IsTrue(const Word& word);
  Numbers NumbersOf(const Word& word);
  ATarget* TargetOf(const Word& word);
  IRenderCamera* CameraOf(const Word& word);
  IBaseRaster* RasterOf(const Word& word, bool& linearize);
  static int Place(const AParameterSet& parameters, const Command& command);
  void BindTargets();
  void PrepareCamera();

  void If(const Command& command);
  void Else(const Command& command);
  void EndIf(const Command&) {}
  void SetRenderer(const Command& command);
  void SetRenderParameter(const Command& command);
  void Declare(const Command& command);
  void AssignTarget(const Command& command);
  void AcquireTarget(const Command& command);
  void SetTarget(const Command& command);
  void SetDepthStencil(const Command& command);
  void Clear(const Command& command);
  void SetCamera(const Command& command);
  void SetViewport(const Command& command);
  void SetScissorRect(const Command& command);
  void SetStateParameter(const Command& command);
  void SetRenderState(const Command& command);
  void CommitNewState(const Command& command);
  void RestorePreviousState(const Command& command);
  void Render(const Command& command);
  void SortRenderListByZ(const Command& command);
  void SetEffect(const Command& command);
  void SetTexture(const Command& command);
  void SetEffectParameter(const Command& command);
  void SetParameter(const Command& command);
  void RestoreOverrideEffect(const Command& command);

  std::vector<Command> mCommands;
  bool mLinked = false;
  std::deque<Local> mLocals;  // stay in place
  int mGeneration = 0;        // of the device that they are for

  // What the current run works with.
  ScriptFragment* mFragment = nullptr;
  ScriptInterpreter* mInterpreter = nullptr;
  std::size_t mNext = 0;
  AutoPtr<ScriptPipeRenderer> mRenderer;
  AutoPtr<IRenderCamera> mCamera;
  AutoPtr<ATarget> mColors[4], mDepth;
  float mScratch[16] = {};
};

}  // namespace QVR::Graphics
