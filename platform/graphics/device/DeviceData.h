#pragma once

#include "platform/graphics/device/BoundTargets.h"
#include "platform/graphics/device/ClearSurfaces.h"
#include "platform/graphics/device/GlContext.h"
#include "platform/graphics/device/StreamRing.h"
#include "platform/graphics/fragments/Program.h"

namespace QVR::Devices {

class SchemeData;

// A linked program and what the device remembers of it.
struct GlProgram {
  GLuint id = 0;  // 0: the text is wrong
  Program program;
  bool usesInverse = false, usesObjectID = false;
  int systemPass = -1;  // the pass for which the pass values were asked
};

// How the next draws are made.
struct DrawState {
  AutoPtr<ARasterizerState> rasterizer{new ARasterizerState};
  AutoPtr<ADepthStencilState> depthStencil{new ADepthStencilState};
  AutoPtr<ABlendState> blend{new ABlendState};
  vec4<float> viewport{0, 0, 1, 1}, scissor{0, 0, 1, 1};
};

// Up to 16 older states to come back to. Further ones are only counted.
template <class State>
class StateStack {
 public:
  void Push(const AutoPtr<State>& current) {
    if (mCount < kRoom) mSaved[mCount] = current;
    ++mCount;
  }
  void Pop(AutoPtr<State>& current) {
    if (mCount > 0 && --mCount < kRoom) current = std::exchange(mSaved[mCount], nullptr);
  }

 private:
  static constexpr int kRoom = 16;
  AutoPtr<State> mSaved[kRoom];
  int mCount = 0;
};

// The device's context and what is set in it. Every function makes the context current.
class DeviceData {
 public:
  explicit DeviceData(AVirtualDevice& device);
  ~DeviceData();
  bool IsOpen() const { return mContext.IsOpen(); }
  void Use();
  bool IsInUse() const;  // on this thread
  void ReleaseThread();
  bool HasWindow() const { return mContext.HasWindow(); }
  void Present(GlTexture& frame, int width, int height);
  const std::shared_ptr<GlTrash>& Trash() const { return mTrash; }
  void EmptyTrash();

  void BindTargets();
  void ApplyStates();  // to the targets that are bound
  void ForgetStates() { mAppliedStates.Forget(); }
  PixelArea ToPixels(const vec4<float>& area) const;

  GlProgram* Link(Program program);  // one for equal texts; null when it doesn't compile
  int ProgramCount() const { return int(mPrograms.size()); }
  GLuint Compile(GLenum stage, const std::string& text);  // 0 and a report when it is wrong
  void UseProgram(const GlProgram& program);
  void BindTexture(int unit, GlTexture* texture, GLuint sampler);
  GLuint Sampler(const ASamplerState::Settings& settings, bool linearize);
  GlTexture& BlackTexture(GLenum target);
  void BindBlock(int binding, const GlBuffer& buffer);
  void BindValues(const EffectInstance& instance);  // unless equal ones are bound
  // What is drawn next: vertices of the format, from the offset on, and the indices' buffer or 0.
  void BindGeometry(const AVertexFormat& format, GLuint vertices, std::size_t offset,
                    GLuint indices);
  // Draws squares over the area, whatever the states are. The program makes each of four vertices
  // and one number, which stand in the buffer from the offset on.
  void DrawSquares(const GlProgram& program, const GlBuffer& numbers, std::size_t offset, int count,
                   const PixelArea& area);

  // The camera's values, written when the view changed.
  void UpdatePass(const ADrawContext& context);
  void NewPass() { ++mPass; }

  AVirtualDevice& mDevice;
  int mFrameDepth = 0, mFrames = 0, mGeneration = 0, mPass = 0;
  int mSchemeStamp = 0;                 // changes when lights and environment are to be read anew
  GlProgram* mActiveProgram = nullptr;  // of the active pass; null: nothing can be drawn
  float mStrokeWidth = 1;               // in pixels, for programs that draw strokes

  BoundTargets mTargets;
  StreamRing mStream;
  ClearSurfaces mClearSurfaces{*this};
  DrawState mState;
  StateStack<ARasterizerState> mRasterizerStates;
  StateStack<ADepthStencilState> mDepthStencilStates;
  StateStack<ABlendState> mBlendStates;
  std::optional<vec4<float>> mPixelViewport;  // left, top, right, bottom; instead of the state's
  float ViewportHeight() const { return std::max(mState.viewport.w * mTargets.Height(), 1.0f); }

 private:
  static constexpr int kUnits = 32;
  struct SamplerEntry {
    ASamplerState::Settings settings;
    bool linearize;
    GLuint id;
  };
  struct VertexArray {
    AutoPtr<AVertexFormat> format;
    GLuint id;
  };
  GLuint FindVertexArray(const AVertexFormat& format);

  GlContext mContext;
  std::shared_ptr<GlTrash> mTrash = std::make_shared<GlTrash>();
  AppliedStates mAppliedStates;

  std::unordered_map<std::string, std::unique_ptr<GlProgram>> mPrograms;
  std::vector<VertexArray> mVertexArrays;
  GLuint mProgram = 0, mVertexArray = 0, mNumberArray = 0;
  GLuint mTextures[kUnits] = {}, mSamplers[kUnits] = {};
  GLuint mBlocks[3] = {};
  std::vector<float> mEffectValues;  // in block 2
  std::vector<SamplerEntry> mSamplerObjects;
  std::unique_ptr<GlTexture> mBlack[3];

  std::unique_ptr<GlBuffer> mPassBlock;
  float mPassValues[72] = {};
};

}  // namespace QVR::Devices
