#pragma once

#include "platform/graphics/device/Gl.h"
#include "platform/graphics/device/GlContext.h"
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

// The device's context and what is set in it. Every function makes the context current.
class DeviceData {
 public:
  static constexpr int kTargets = 4, kUnits = 32, kStates = 16;

  explicit DeviceData(AVirtualDevice& device);
  ~DeviceData();
  bool IsOpen() const { return mContext.IsOpen(); }
  void Use();
  void ReleaseThread();
  bool HasWindow() const { return mContext.HasWindow(); }
  void Present(GlTexture& frame, int width, int height);
  const std::shared_ptr<GlTrash>& Trash() const { return mTrash; }
  void EmptyTrash();

  // Binds the current targets, with a scratch depth target where none fits.
  void BindTargets();
  void ForgetTarget(const ATarget* target);
  void MarkDrawn();
  void ApplyStates();
  void ForgetStates() { mStatesKnown = false; }

  GlProgram* Link(Program program);  // one for equal texts; null when it doesn't compile
  int ProgramCount() const { return int(mPrograms.size()); }
  GLuint Compile(GLenum stage, const std::string& text);  // 0 and a report when it is wrong
  void UseProgram(GlProgram& program);
  void BindTexture(int unit, GlTexture* texture, GLuint sampler);
  GLuint Sampler(const ASamplerState::Settings& settings, bool linearize);
  GlTexture& BlackTexture(GLenum target);
  void BindBlock(int binding, const GlBuffer& buffer);
  // What is drawn next: vertices of the format, from the offset on, and indices or 0.
  void BindGeometry(const AVertexFormat& format, GLuint vertices, std::size_t offset,
                    GLuint indices);

  // The camera's values, written when the view changed.
  void UpdatePass(const ADrawContext& context);
  void NewPass() { ++mPass; }
  GlProgram* mActiveProgram = nullptr;  // of the active pass; null: nothing can be drawn
  float mStrokeWidth = 1;               // in pixels, for programs that draw strokes

  // Room for data that is drawn once; valid until the frame after the next.
  struct Stream {
    void* data;
    GLuint buffer;
    std::size_t offset;
  };
  Stream Allocate(std::size_t size);

  AVirtualDevice& mDevice;
  int mFrameDepth = 0, mFrames = 0, mGeneration = 0, mPass = 0;
  int mSchemeStamp = 0;  // changes when lights and environment are to be read anew

  AutoPtr<ATarget> mColors[kTargets];
  int mColorCount = 0;
  AutoPtr<ATarget> mDepth, mScratchDepth;
  bool mTargetsChanged = true;
  int mWidth = 1, mHeight = 1;  // of the bound targets
  float ViewportHeight() const { return std::max(mViewport.w * mHeight, 1.0f); }  // in pixels
  bool HasSamples() const { return mColors[0] && mColors[0]->MultiSampleType() > 1; }
  vec4<float> mViewport{0, 0, 1, 1}, mScissor{0, 0, 1, 1};
  vec4<float> mPixelViewport;  // left, top, right, bottom, when the draw manager sets one
  bool mHasPixelViewport = false;

  template <class State>
  struct States {
    AutoPtr<State> current{new State};
    AutoPtr<State> saved[kStates];
    int count = 0;
  };
  States<ARasterizerState> mRasterizer;
  States<ADepthStencilState> mDepthStencil;
  States<ABlendState> mBlend;

 private:
  struct Framebuffer {
    GLuint textures[kTargets + 1];
    GLuint id;
  };
  struct SamplerEntry {
    ASamplerState::Settings settings;
    bool linearize;
    GLuint id;
  };
  struct VertexArray {
    AutoPtr<AVertexFormat> format;
    GLuint id;
  };
  GLuint FindFramebuffer(const GLuint (&textures)[kTargets + 1]);
  GLuint FindVertexArray(const AVertexFormat& format);

  GlContext mContext;
  std::shared_ptr<GlTrash> mTrash = std::make_shared<GlTrash>();
  std::vector<Framebuffer> mFramebuffers;
  GLuint mFramebuffer = 0;

  RasterizerValues mAppliedRasterizer;
  DepthStencilValues mAppliedDepthStencil;
  BlendValues mAppliedBlend;
  bool mStatesKnown = false;
  int mAppliedViewport[4] = {}, mAppliedScissor[4] = {};

  std::unordered_map<std::string, std::unique_ptr<GlProgram>> mPrograms;
  std::vector<VertexArray> mVertexArrays;
  GLuint mProgram = 0, mVertexArray = 0;
  GLuint mTextures[kUnits] = {}, mSamplers[kUnits] = {};
  GLuint mBlocks[3] = {};
  std::vector<SamplerEntry> mSamplerObjects;
  std::unique_ptr<GlTexture> mBlack[3];

  std::unique_ptr<GlBuffer> mPassBlock;
  float mPassValues[72] = {};

  // The ring: a part for each of three frames.
  GLuint mRing = 0;
  unsigned char* mRingData = nullptr;
  std::size_t mRingPart = 0, mRingUsed = 0;
  int mRingFrame = 0;
  GLsync mFences[3] = {};
  void NextRingFrame();
  void MakeRing(std::size_t part);
  friend class AVirtualDevice;
};

}  // namespace QVR::Devices
