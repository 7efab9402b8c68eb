#pragma once

#include "QVR/Effects.h"
#include "QVR/Fragments.h"
#include "QVR/Geometry.h"
#include "QVR/States.h"
#include "QVR/Textures.h"

namespace QVR::Devices {

class ADrawContext;
class DeviceData;
class DrawManager;

struct ACreationParameters {
  UString* mDeviceName = nullptr;
  int mDisplayDeviceType = 0;
  int mWidth = 0, mHeight = 0;
  void* mWindow = nullptr;
  int mMultiSampleType = 1, mMultiSampleQuality = 0;
  int mWindowed = 1, mBuffers = 1, mDepthBits = 0;
  EFormat mFormat = kFormatBGRA8, mDepthFormat = kFormatDepthStencil;
  bool mStereo = false;
};

struct DeviceDescription {
  EFormat mPresentableFormat = kFormatBGRA8, mDepthFormat = kFormatDepthStencil;
  bool mStereo = false;
};

class DevCacheManager {
 public:
  explicit DevCacheManager(AVirtualDevice& device)
      : mEffects(device), mTextures(device), mTargets(device) {}
  EffectCache* Effects() { return &mEffects; }
  TextureCache* Textures() { return &mTextures; }
  TargetCache* Targets() { return &mTargets; }
  RenderStateCache* RenderStates() { return &mRenderStates; }
  SamplerStateCache* SamplerStates() { return &mSamplerStates; }
  FormatCache* Formats() { return &mFormats; }
  BufferCache* Buffers() { return &mBuffers; }

 private:
  EffectCache mEffects;
  TextureCache mTextures;
  TargetCache mTargets;
  RenderStateCache mRenderStates;
  SamplerStateCache mSamplerStates;
  FormatCache mFormats;
  BufferCache mBuffers;
};

enum EClearFlags : int { kClearColor = 1, kClearDepth = 2 };

// A drawing context of its own, current on the thread that last began a frame.
class AVirtualDevice : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(AVirtualDevice, IBaseInterface, u"VirtualDeviceGL")
  explicit AVirtualDevice(const ACreationParameters& parameters);
  ~AVirtualDevice() override;

  bool IsOpen() const { return mData != nullptr; }  // false when no context could be made
  int FeatureLevel() const { return 50; }
  const ACreationParameters& Parameters() const { return mParameters; }
  DeviceDescription Description() const { return {}; }
  void* WindowHandle() const { return mParameters.mWindow; }
  DevCacheManager* Caches() { return &mCaches; }
  void Close();  // frees everything on the device; it draws no more

  // Frames may nest; the outer one makes the context current on this thread.
  void BeginFrame();
  void EndFrame();
  void ReleaseThread();  // so that another thread's BeginFrame can take the context
  bool IsReady() const { return IsOpen(); }
  int UpdateStamp() const;      // counts the frames
  int StateGeneration() const;  // changes only with a new context

  using RestoredFunction = void (*)(void* data, AVirtualDevice* device);
  class RestoredCallbacks {
   public:
    void Add(RestoredFunction function, void* data) { mCallbacks.emplace_back(function, data); }

   private:
    std::vector<std::pair<RestoredFunction, void*>> mCallbacks;
  };
  RestoredCallbacks& Restored() { return mRestored; }

  void SetTargets(int n, ATarget* const* colors, ATarget* depth);
  ATarget* Target(int i) const;
  ATarget* DepthTarget() const;
  void Clear(int flags, const vec4<float>& color, float depth, int stencil);
  // Where to draw, and where the scissor cuts: x, y, width and height as fractions of the target,
  // y from the bottom.
  void Viewport(const vec4<float>& area);
  vec4<float> Viewport() const;
  void ScissorRect(const vec4<float>& area);
  vec4<float> ScissorRect() const;

  ARasterizerState* RasterizerState() const;
  void RasterizerState(ARasterizerState* state);
  ADepthStencilState* DepthStencilState() const;
  void DepthStencilState(ADepthStencilState* state);
  ABlendState* BlendState() const;
  void BlendState(ABlendState* state);
  void PushRasterizerState();
  void PopRasterizerState(int = 0);
  void PushDepthStencilState();
  void PopDepthStencilState(int = 0);
  void PushBlendState();
  void PopBlendState(int = 0);
  void OpenStates();
  void CloseStates();
  void BeginDraw();
  void EndDraw();

  bool IsLinearizable(EFormat format) const;
  bool SynchronizedSwap(bool on);
  void CopyTexture(ASimpleTexture* from, int fromLevel, ASimpleTexture* to, int toLevel);
  // Compiles a text that FragmentCompiler wrote; false, with a report, when it is wrong.
  bool CompileEffect(const char* text, int length, int, int);

  DeviceData& Data() { return *mData; }

 private:
  ACreationParameters mParameters;
  std::unique_ptr<DeviceData> mData;
  DevCacheManager mCaches;
  RestoredCallbacks mRestored;
};

// What the functions of system shader parameters answer through.
class IParameterActivationTarget {
 public:
  virtual ~IParameterActivationTarget() = default;
  void Set(AParameter* parameter, bool value) { Set(parameter, float(value)); }
  void Set(AParameter* parameter, int value) { Set(parameter, float(value)); }
  void Set(AParameter* parameter, float value) { SetNumbers(parameter, &value, 1); }
  void Set(AParameter* parameter, const vec2<float>& v) { SetNumbers(parameter, &v.x, 2); }
  void Set(AParameter* parameter, const vec3<float>& v) { SetNumbers(parameter, &v.x, 3); }
  void Set(AParameter* parameter, const vec4<float>& v) { SetNumbers(parameter, &v.x, 4); }
  void Set(AParameter* parameter, const mat4<float>& v) { SetNumbers(parameter, v.m, 16); }
  virtual void SetSampler(AParameter* parameter, ASamplerState* sampler) = 0;
  virtual void SetTexture(AParameter* parameter, IBaseRaster* raster, bool linearize) = 0;

 protected:
  virtual void SetNumbers(AParameter* parameter, const float* values, int n) = 0;
};

enum EParameterActivationGroup : int { kEachPass = 1, kEachObject = 3 };

struct SystemShaderParameter {
  UString* mName = nullptr;
  void (*mFunction)(ADrawContext*, AParameter*, ParameterValues*, int,
                    IParameterActivationTarget*) = nullptr;
  EParameterActivationGroup mGroup = kEachPass;
};

class Win32MemoryQuery {
 public:
  std::uint64_t TotalMemory() const;
  std::uint64_t AvailableMemory() const;
};

class Sys {
 public:
  static AVirtualDevice* CreateVirtualDevice(const ACreationParameters& parameters);  // or null
  static void RemoveVirtualDevice(AVirtualDevice* device);
  static int FrameStamp();
  static int NextFrameStamp();  // advances it
  static std::map<UString*, SystemShaderParameter>& ShaderParameters();
  static IImageHandler* ImageHandler();
  static void ImageHandler(IImageHandler* handler);  // null: the built-in one
  static const KString& ApplicationTempDirectory();
  static void ApplicationTempDirectory(const KString& folder);

  static DrawManager* mDrawManager;
  static Win32MemoryQuery* mMemoryQueryHandler;
};

// A camera looks along z of its view space: x to the right, y up. Setting a matrix, also the same
// object again, renews what is derived from it.
class IRenderCamera : public ARefCounted, public IClone, public IBaseInterface {
 public:
  QVR_INTERFACE(IRenderCamera, IBaseInterface, u"QVR.Devices.IRenderCamera")
  virtual SharedMatrix* ViewMatrix() const = 0;
  virtual void ViewMatrix(SharedMatrix* matrix) = 0;
  virtual SharedMatrix* ProjMatrix() const = 0;
  virtual void ProjMatrix(SharedMatrix* matrix) = 0;
  virtual SharedMatrix* WorldMatrix() const = 0;  // the inverse of the view matrix
  virtual void WorldMatrix(SharedMatrix* matrix) = 0;
  virtual float TargetDistance() const = 0;
  virtual void TargetDistance(float distance) = 0;
  virtual bool IsPerspective() const = 0;
  virtual vec3<float> Position() const = 0;
  virtual float NearClip() const = 0;
  virtual float FarClip() const = 0;
  virtual void Activate(ADrawContext& context) = 0;  // gives the context its matrices
  virtual void Prepare(ADrawContext& context, ATarget* target, ATarget* depth) = 0;
};

class ARenderCamera : public IRenderCamera {
 public:
  QVR_INTERFACE(ARenderCamera, IRenderCamera, u"QVR.Devices.ARenderCamera")
  ARenderCamera();
  ARenderCamera(SharedMatrix* view, SharedMatrix* projection);  // null: identity
  ARenderCamera(const ARenderCamera& other);                    // with matrices of its own
  ARenderCamera& operator=(const ARenderCamera& other);
  IClone* Clone() override { return new ARenderCamera(*this); }

  SharedMatrix* ViewMatrix() const override { return mView; }
  void ViewMatrix(SharedMatrix* matrix) override;
  SharedMatrix* ProjMatrix() const override { return mProjection; }
  void ProjMatrix(SharedMatrix* matrix) override;
  SharedMatrix* WorldMatrix() const override { return mWorld; }
  void WorldMatrix(SharedMatrix* matrix) override;
  float TargetDistance() const override { return mTargetDistance; }
  void TargetDistance(float distance) override { mTargetDistance = distance; }
  bool IsPerspective() const override { return mProjection->M34() != 0; }
  vec3<float> Position() const override;
  float NearClip() const override;
  float FarClip() const override;
  void Activate(ADrawContext& context) override;
  void Prepare(ADrawContext& context, ATarget* target, ATarget* depth) override;

 private:
  AutoPtr<SharedMatrix> mView, mProjection, mWorld;
  float mTargetDistance = 1;
};

// A camera that is moved by a part of a pixel, another one for each pass.
class JitteredCamera : public ARenderCamera {
 public:
  QVR_INTERFACE(JitteredCamera, ARenderCamera, u"QVR.Devices.JitteredCamera")
  IClone* Clone() override { return new JitteredCamera(*this); }
  void SetJitterMode(int mode, int count, const vec2<float>* offsets);
  void CopyView(IRenderCamera* camera);
  void CopyJitter(IRenderCamera* camera);  // from another jittered camera
  int JitterIndex() const { return mIndex; }
  void JitterIndex(int index) { mIndex = index; }
  void Activate(ADrawContext& context) override;

 private:
  std::vector<vec2<float>> mOffsets;  // in pixels
  int mIndex = 0;
  AutoPtr<SharedMatrix> mMoved;
};

class CameraList {
 public:
  explicit CameraList(int n) {
    for (int i = 0; i < n; ++i) mCameras.emplace_back(new ARenderCamera);
  }
  int Count() const { return int(mCameras.size()); }
  ARenderCamera* operator[](int i) const { return mCameras[i]; }

 private:
  std::vector<AutoPtr<ARenderCamera>> mCameras;
};

// What is being drawn, with what and from where.
class ADrawContext : public ARefCounted, public AAttachable {
 public:
  explicit ADrawContext(AVirtualDevice* device = nullptr) : mDevice(device) {}
  ~ADrawContext() override;

  AVirtualDevice* VirtualDevice() const { return mDevice; }
  void VirtualDevice(AVirtualDevice* device) { mDevice = device; }
  SharedMatrix* WorldMatrix() const { return mWorld; }
  void WorldMatrix(SharedMatrix* matrix) { mWorld = matrix; }
  SharedMatrix* ViewMatrix() const { return mView; }
  void ViewMatrix(SharedMatrix* matrix);
  SharedMatrix* ProjMatrix() const { return mProjection; }
  void ProjMatrix(SharedMatrix* matrix, SharedMatrix* = nullptr);
  IRenderCamera* Camera() const { return mCamera; }
  void Camera(IRenderCamera* camera) { mCamera = camera; }
  GraphicScheme* GlobalGraphicScheme() const { return mScheme; }
  void GlobalGraphicScheme(GraphicScheme* scheme) { mScheme = scheme; }
  GraphicScheme* LocalGraphicScheme() const { return mLocalScheme; }  // of the object being drawn
  void LocalGraphicScheme(GraphicScheme* scheme) { mLocalScheme = scheme; }
  EffectInstance* ActiveEffectInstance() const { return mActiveEffect; }
  void ActiveEffectInstance(EffectInstance* instance) { mActiveEffect = instance; }
  IRenderGeom* ActiveGeometry() const { return mActiveGeometry; }
  void ActiveGeometry(IRenderGeom* geometry) { mActiveGeometry = geometry; }
  IRenderItem* ActiveItem() const { return mActiveItem; }
  void ActiveItem(IRenderItem* item) { mActiveItem = item; }
  EffectInstance* OverrideEffectInstance() const { return mOverrideEffect; }
  void OverrideEffectInstance(EffectInstance* instance) { mOverrideEffect = instance; }
  vec2<float> TileScale() const { return mTileScale; }
  void TileScale(const vec2<float>& scale) { mTileScale = scale; }
  vec2<float> TileOffset() const { return mTileOffset; }
  void TileOffset(const vec2<float>& offset) { mTileOffset = offset; }
  // What "DrawAgent" leaves out.
  struct Omissions {
    bool text = false, transparent = false;
  };
  Omissions Omitted() const { return mOmitted; }
  void Omitted(Omissions omitted) { mOmitted = omitted; }
  vec4<float> BackgroundColor() const { return mBackgroundColor; }
  void BackgroundColor(const vec4<float>& color) { mBackgroundColor = color; }
  bool Perspective() const { return mPerspective; }
  void Perspective(bool on) { mPerspective = on; }
  int TextureLOD() const { return mTextureLOD; }  // only stored
  void TextureLOD(int level) { mTextureLOD = level; }
  static int SizeToLOD(int size);            // the level that holds a picture of that many pixels
  unsigned Flags() const { return mFlags; }  // 0x2: the effect must be activated again
  void Flags(unsigned flags) { mFlags = flags; }
  bool UserActivity() const { return mUserActivity; }  // from any thread
  void UserActivity(bool on) { mUserActivity = on; }
  const vec4<float>* PassData() const { return nullptr; }
  void Invalidate(int) { mFlags |= 2; }

  // Makes the effect of the active instance the active one, and draws the active geometry with
  // all its passes.
  void DrawActive();
  void TerminateEffect();  // lets the active effect go

 private:
  friend class DrawManager;
  template <class Draw>
  void RunPasses(Draw draw);

  AutoPtr<AVirtualDevice> mDevice;
  AutoPtr<SharedMatrix> mWorld, mView, mProjection;
  AutoPtr<IRenderCamera> mCamera;
  AutoPtr<GraphicScheme> mScheme, mLocalScheme;
  AutoPtr<EffectInstance> mActiveEffect, mOverrideEffect;
  AutoPtr<ARenderEffect> mActivated;
  AutoPtr<IRenderGeom> mActiveGeometry;
  AutoPtr<IRenderItem> mActiveItem;
  vec2<float> mTileScale{1, 1}, mTileOffset;
  Omissions mOmitted;
  vec4<float> mBackgroundColor;
  bool mPerspective = true;
  int mTextureLOD = 15;
  unsigned mFlags = 0;
  std::atomic<bool> mUserActivity{false};
};

// Draws what has no render item: the geometry that the context holds, or loose vertices.
class DrawManager {
 public:
  AVirtualDevice* VirtualDevice() const { return mDevice; }
  void VirtualDevice(AVirtualDevice* device) { mDevice = device; }
  void AddDynamicBufferSet(int, int, int, bool) {}    // the buffers grow by themselves
  vec4<float> Viewport() const { return mViewport; }  // left, top, right, bottom in pixels
  void Viewport(const vec4<float>& area) { mViewport = area; }
  bool ViewportSet() const { return mViewportSet; }
  void ViewportSet(bool on) { mViewportSet = on; }

  void StdDraw(ADrawContext& context);
  // Positions and normals have three floats, colours four, each set of coordinates its width.
  bool DrawIndexedPrimitive(ADrawContext& context, EPrimitiveType type, int vertices,
                            const float* positions, EffectInstance* effect, bool,
                            const unsigned* indices, int count, const float* normals,
                            const float* colors, int sets, const float* const* coordinates,
                            const int* widths);

 private:
  AVirtualDevice* mDevice = nullptr;
  vec4<float> mViewport;
  bool mViewportSet = false;
};

}  // namespace QVR::Devices
