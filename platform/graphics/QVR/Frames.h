#pragma once

#include "QVR/Scene.h"

namespace QVR {

namespace Graphics {

class ScriptInterpreter;

// Draws a frame; its parameters say from where and into what.
class AFrameRenderer : public ARefCounted, public IClone {
 public:
  virtual bool RenderFrame() = 0;
  virtual AParameter* GetParameter(UString* name) = 0;  // null: none of that name
};

// Draws by a script fragment, its effect.
class FragmentRenderer : public AFrameRenderer {
 public:
  explicit FragmentRenderer(AVirtualDevice* device = nullptr) : mDevice(device) {}
  IClone* Clone() override { return new FragmentRenderer(*this); }
  bool RenderFrame() override;
  AParameter* GetParameter(UString* name) override {
    return mEffect ? mEffect->Input(name) : nullptr;
  }
  AFragment* Effect() const { return mEffect; }
  void Effect(AFragment* effect) { mEffect = effect; }

 protected:
  AutoPtr<AVirtualDevice> mDevice;
  ScriptInterpreter* mInterpreter = nullptr;  // the derived class's

 private:
  AutoPtr<AFragment> mEffect;
};

// Adds up pictures.
class AFrameAccumulator : public ARefCounted, public IClone {
 public:
  // The part of the targets that counts, as fractions, y from the bottom.
  void TargetArea(const Box2<float>& area) { mArea = area; }
  void TargetSize(int width, int height) { mSize = {width, height}; }
  EMultiSampleType MultiSampleType() const { return mSamples; }
  void MultiSampleType(EMultiSampleType samples) { mSamples = samples; }
  EFormat Format() const { return mFormat; }  // only stored: the sum is kept in floats
  void Format(EFormat format) { mFormat = format; }

  virtual bool AccumulateTargets(ATarget* const* targets, int count, float weight) = 0;
  virtual int MaxAccumTargetCount() const = 0;
  virtual bool ReadAccumBuffer(ATarget* into) = 0;
  virtual void ResetAccumBuffer() = 0;

 protected:
  Box2<float> mArea{{0, 0}, {1, 1}};
  vec2<int> mSize;
  EMultiSampleType mSamples = kMultiSampleNone;

 private:
  EFormat mFormat = kFormatRGBA32F;
};

class GeneralAccumulator : public AFrameAccumulator {
 public:
  explicit GeneralAccumulator(AVirtualDevice* device) : mDevice(device) {}
  ~GeneralAccumulator() override { GeneralAccumulator::ResetAccumBuffer(); }
  IClone* Clone() override { return new GeneralAccumulator(mDevice); }
  bool AccumulateTargets(ATarget* const* targets, int count, float weight) override;
  int MaxAccumTargetCount() const override { return 1; }
  bool ReadAccumBuffer(ATarget* into) override;
  void ResetAccumBuffer() override;

 protected:
  AutoPtr<TextureInstance> mTexture;  // shows what is added or copied
  AutoPtr<ATarget> mTarget;           // the sum

 private:
  bool Draw(ATarget* from, ATarget* into, float weight, bool add);

  AutoPtr<AVirtualDevice> mDevice;
  AutoPtr<ADrawContext> mContext;
  std::shared_ptr<ScriptInterpreter> mInterpreter;
  AutoPtr<EffectInstance> mEffect;
};

// Steps through the passes of a frame.
class MPAAIterator : public ARefCounted, public IClone {
 public:
  MPAAIterator(AVirtualDevice* device, AFrameAccumulator* accumulator)
      : mDevice(device), mAccumulator(accumulator) {}
  ~MPAAIterator() override {
    if (mPassTarget) mPassTarget->EndUse();
  }
  IClone* Clone() override { return new MPAAIterator(mDevice, mAccumulator); }

  int PassCount() const { return mCount; }
  void PassCount(int count) { mCount = count; }
  AFrameAccumulator* Accumulator() const { return mAccumulator; }
  virtual bool IsTerminated() const { return mPass >= mCount; }
  virtual bool IsFirstPass() const { return mPass == 0; }
  virtual void NextPass() { ++mPass; }
  virtual void PrevPass() { mPass = std::max(mPass - 1, 0); }
  virtual void Reset() { mPass = 0; }
  virtual void Stop() { mPass = mCount; }
  virtual bool Accumulate();  // adds the pass's picture
  // Gives the renderer's "camera" and "final" their values for the pass.
  virtual void UpdatePassParameters(AFrameRenderer& renderer, JitteredCamera* camera);
  virtual bool UpdateTarget(const ATarget& like);  // a pass target of that kind

 protected:
  AutoPtr<ATarget> mPassTarget;

 private:
  AutoPtr<AVirtualDevice> mDevice;
  AutoPtr<AFrameAccumulator> mAccumulator;
  int mPass = 0, mCount = 0;
};

// Draws a frame several times, each with the camera moved by a part of a pixel, and shows the mean.
class MPAARenderer : public ARefCounted {
 public:
  // The frame renderer must live as long as this; it is not counted.
  MPAARenderer(AVirtualDevice* device, MPAAIterator* iterator, AFrameRenderer* renderer);
  unsigned Flags() const { return mFlags; }  // only stored
  void Flags(unsigned flags) { mFlags = flags; }
  bool SetJitterMode(int mode, int count, const vec2<float>* offsets);  // offsets in pixels
  // False, and the target as it was, when a frame can't be drawn.
  bool RenderPasses(IRenderCamera* camera, IWorld* world, ATarget* target);

 private:
  AutoPtr<AVirtualDevice> mDevice;
  AutoPtr<MPAAIterator> mIterator;
  AFrameRenderer* mRenderer;
  AutoPtr<JitteredCamera> mCamera;
  unsigned mFlags = 0;
};

}  // namespace Graphics

namespace Devices {

// A part of a large picture, with the camera that shows it and what to draw it into.
class TileContext {
 public:
  ARenderCamera* Camera() const { return mCamera; }
  ATarget* ColorTarget() const { return mColor; }
  ATarget* DepthTarget() const { return mDepth; }
  // In pixels of the picture, from the top left.
  void Rect(int& x0, int& y0, int& x1, int& y1) const { x0 = mX0, y0 = mY0, x1 = mX1, y1 = mY1; }

 private:
  friend class UniformTileIterator;
  AutoPtr<ARenderCamera> mCamera;
  AutoPtr<ATarget> mColor, mDepth;
  int mX0 = 0, mY0 = 0, mX1 = 0, mY1 = 0;
};

class TileIterator {
 public:
  virtual ~TileIterator() = default;
  static vec2<float> RecommendedTileSize(AVirtualDevice*) { return {2048, 2048}; }
  virtual TileContext* Next() = 0;  // null behind the last
};

// Cuts a picture into tiles, row by row from the top left. Targets have the tile size; of each the
// margin is left out, so a tile shows less of the picture.
class UniformTileIterator : public TileIterator {
 public:
  explicit UniformTileIterator(AVirtualDevice* device) : mDevice(device) {}
  ~UniformTileIterator() override;
  UniformTileIterator(const UniformTileIterator&) = delete;
  // False, and no tiles, when the sizes make no sense or there is no memory for the targets.
  bool Initialize(IRenderCamera* camera, const vec2<int>& size, EFormat format,
                  EMultiSampleType samples, int quality, int margin, const vec2<int>& tile);
  vec2<int> GetTileNumber() const { return mTiles; }  // across and down
  int CurrentTile() const { return mNext; }           // how many were handed out
  TileContext* Next() override;

 private:
  void Release();
  AutoPtr<AVirtualDevice> mDevice;
  AutoPtr<IRenderCamera> mCamera;
  vec2<int> mSize, mTile, mShown, mTiles;
  int mMargin = 0, mNext = 0;
  TileContext mContext;
};

}  // namespace Devices
}  // namespace QVR
