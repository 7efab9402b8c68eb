#pragma once

#include <deque>
#include <unordered_map>

#include "QVR/Fragments.h"

namespace QVR::Devices {

class GlTexture;

enum ETextureFilter : int {  // bits
  kFilterNearest = 0,
  kFilterBetweenLevels = 1,
  kFilterEnlarged = 4,
  kFilterReduced = 16,
  kFilterLinear = 20,
  kFilterTrilinear = 21,
  kFilterSharper = 64,  // by one level: text at a slant stays readable
  // Keeps floors sharp in the distance, where a pixel shows a long strip of the picture. Maps of
  // the surroundings would lose their blur by it.
  kFilterAlongStrips = 128,
  kFilterOnParts = kFilterTrilinear | kFilterAlongStrips,
};
enum ETextureAddress : int {
  kAddressRepeat = 1,
  kAddressMirror = 2,
  kAddressClamp = 3,
  kAddressBorder = 4,
};
enum EMultiSampleType : int { kMultiSampleNone = 1 };  // n: n samples
enum EResourceUsage : int { kUsageDefault = 0 };       // the values have no effect
enum EEnvMapType : int {
  kMirrorBall = 1,
  kLatLong = 3,
  kUprightCross = 4,
  kLyingCross = 5,
  kOtherEnvMap = 7,
};
enum EColorWriteEnable : int {  // bits, for the channels 0, 1, 2, 3
  kWriteNone = 0,
  kWriteChannel0 = 4,
  kWriteChannel1 = 2,
  kWriteChannel2 = 1,
  kWriteChannel3 = 8,
  kWriteAll = 15,
};
enum ELockMode : int { kLockRead = 1, kLockWrite = 2 };

// Pixels in the raster's format, the top row first.
class ISurface {
 public:
  virtual ~ISurface() = default;
  // The pitch is in bytes. Null when the pixels can't be had.
  virtual void* Lock(int mode, int* pitch) = 0;
  virtual void Unlock() = 0;
};

class IBaseRaster : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(IBaseRaster, IBaseInterface, u"QVR.Devices.IBaseRaster")

  UString* Name() const { return mName; }
  void Name(UString* name) { mName = name; }
  int Width() const { return mWidth; }
  int Height() const { return mHeight; }
  EFormat Format() const { return mFormat; }

  // What to bind for sampling: made, resolved or filled now if it has to be.
  virtual GlTexture* SamplingTexture(AVirtualDevice& device) = 0;

 protected:
  IBaseRaster(int width, int height, EFormat format)
      : mWidth(width), mHeight(height), mFormat(format) {}
  UString* mName = nullptr;
  int mWidth, mHeight;
  EFormat mFormat;
};

// A texture in memory: one or more levels, depth slices or six cube faces. The memory copy is the
// truth; the device gets its copy at the first draw.
class ASimpleTexture : public IBaseRaster {
 public:
  QVR_INTERFACE(ASimpleTexture, IBaseRaster, u"QVR.Devices.ASimpleTexture")

  enum Kind { kFlat, kVolume, kCube };
  struct Shape {
    int width = 0, height = 0, depth = 1;  // depth 6 for a cube
    EFormat format = kFormatBGRA8;
    int levels = 1;
    bool makeLevels = false;  // the smaller levels come from the first
    Kind kind = kFlat;
  };
  explicit ASimpleTexture(const Shape& shape);
  ~ASimpleTexture() override;

  const Shape& TheShape() const { return mShape; }
  ISurface* Surface(int level);  // owned by the texture; null when there is no such level
  UString* FilePath() const { return mFilePath; }  // null for textures from memory
  void FilePath(UString* path) { mFilePath = path; }
  std::size_t SizeInMemory() const;
  unsigned char* Pixels(int level);  // all slices; call Changed after writing
  void Changed() { ++mVersion; }
  GlTexture* SamplingTexture(AVirtualDevice& device) override;

 private:
  class LevelSurface;
  Shape mShape;
  UString* mFilePath = nullptr;
  std::vector<std::unique_ptr<LevelSurface>> mLevels;
  std::unique_ptr<GlTexture> mTexture;
  unsigned mVersion = 1, mUploaded = 0;
};

// Something to draw into, and to sample afterwards.
class ATarget : public IBaseRaster {
 public:
  QVR_INTERFACE(ATarget, IBaseRaster, u"QVR.Devices.ATarget")

  ATarget(AVirtualDevice& device, int width, int height, EFormat format, int samples, int quality);
  ~ATarget() override;

  EMultiSampleType MultiSampleType() const { return EMultiSampleType(mSamples); }
  int MultiSampleQuality() const { return mQuality; }
  ISurface* Surface(int level);  // owned by the target; null for any level but 0
  void EndUse();                 // gives the target back to the cache it came from

  // Puts pixels (red, green, blue, alpha; top row first) into a part of the target.
  void Write(const float* rgba, int x, int y, int width, int height);

  GlTexture* SamplingTexture(AVirtualDevice& device) override;
  GlTexture& DrawingTexture() { return *mTexture; }
  void MarkDrawn() { mDrawn = true; }
  bool HoldsMarkers() const { return mHoldsMarkers; }  // among its depths, since they were cleared
  void HoldsMarkers(bool holds) { mHoldsMarkers = holds; }
  AVirtualDevice* Device() const { return mDevice; }

 protected:
  GlTexture& Resolved();

 private:
  class ReadBack;
  friend class TargetCache;
  bool IsFree() const { return !mInUse && RefCount() == 1; }  // only the cache holds it
  void Put(const void* pixels, unsigned format, unsigned type, int x, int y, int width, int height);

  AVirtualDevice* mDevice;  // null once the device is gone
  int mSamples, mQuality;
  bool mDrawn = false;  // since the last resolve
  bool mInUse = false, mHoldsMarkers = false;
  int mFreeSince = 0, mLastFrame = 0;
  std::unique_ptr<GlTexture> mTexture, mResolvedTexture;
  std::unique_ptr<ReadBack> mSurface;
};

// The target that stands for a window.
class ASwapChain : public ATarget {
 public:
  QVR_INTERFACE(ASwapChain, ATarget, u"QVR.Devices.ASwapChain")

  using ATarget::ATarget;
  // Shows what was drawn in the device's window. Without one on a display it only counts.
  virtual void Present();
  int PresentCount() const { return mPresentCount; }
  int StereoActiveBuffer() const { return mStereoActiveBuffer; }
  void StereoActiveBuffer(int buffer) { mStereoActiveBuffer = buffer; }

 protected:
  int mPresentCount = 0, mStereoActiveBuffer = 0;
};

class ASamplerState : public ARefCounted {
 public:
  struct Settings {
    int filter = kFilterTrilinear;
    int address[3] = {kAddressRepeat, kAddressRepeat, kAddressRepeat};
    bool linearizeInput = false;
    vec4<float> borderColor;
    bool operator==(const Settings&) const = default;
  };
  explicit ASamplerState(AVirtualDevice* = nullptr) {}
  ASamplerState(AVirtualDevice*, ETextureFilter filter, ETextureAddress address);
  ~ASamplerState() override;

  UString* Name() const { return mName; }
  void Name(UString* name) { mName = name; }
  ETextureFilter Filter() const { return ETextureFilter(mSettings.filter); }
  void Filter(ETextureFilter filter) { mSettings.filter = filter; }
  ETextureAddress AddressU() const { return ETextureAddress(mSettings.address[0]); }
  void AddressU(ETextureAddress address) { mSettings.address[0] = address; }
  ETextureAddress AddressV() const { return ETextureAddress(mSettings.address[1]); }
  void AddressV(ETextureAddress address) { mSettings.address[1] = address; }
  ETextureAddress AddressW() const { return ETextureAddress(mSettings.address[2]); }
  void AddressW(ETextureAddress address) { mSettings.address[2] = address; }
  bool LinearizeInput() const { return mSettings.linearizeInput; }
  void LinearizeInput(bool on) { mSettings.linearizeInput = on; }
  vec4<float> BorderColor() const { return mSettings.borderColor; }
  void BorderColor(const vec4<float>& color) { mSettings.borderColor = color; }
  const Settings& TheSettings() const { return mSettings; }

 private:
  UString* mName = nullptr;
  Settings mSettings;
};

// A raster with the way in which it is read.
class TextureInstance : public ARefCounted, public AAttachable {
 public:
  explicit TextureInstance(IBaseRaster* raster = nullptr) : mRaster(raster) {}

  IBaseRaster* TheTexture() const { return mRaster; }
  void TheTexture(IBaseRaster* raster) { mRaster = raster; }
  ASamplerState* Sampler() const { return mSampler; }
  void Sampler(ASamplerState* sampler) { mSampler = sampler; }
  bool LinearizeSRGB() const { return mLinearize; }
  void LinearizeSRGB(bool on) { mLinearize = on; }

 private:
  AutoPtr<IBaseRaster> mRaster;
  AutoPtr<ASamplerState> mSampler;
  bool mLinearize = false;
};

struct TextureAttribute {
  int width, height, depth;
  int reserved0, reserved1;
  EFormat format;
  int levels, samples;
  int usage, access, kind, flags;
};

// Textures by name. Acquire answers 0 for success; the texture is borrowed, and stays as long as
// the cache has room or somebody holds it.
class TextureCache {
 public:
  explicit TextureCache(AVirtualDevice& device) : mDevice(device) {}

  // A picture file for surfaces: v grows upwards.
  int Acquire(ASimpleTexture*& texture, UString* file, int resize, int, int, int noLevels);
  // From pixels, the top row first; null pixels leave it black. Without a name it is not kept.
  int Acquire(ASimpleTexture*& texture, UString* name, const TextureAttribute& attribute,
              const void* pixels, int resize, ASimpleTexture* lod);
  // A picture file as it is, the top row first, no larger than asked. Of the formats those with
  // blue first are followed; any other gives bytes with red first, or floats for light values.
  int Acquire(ASimpleTexture*& texture, UString* file, int maxWidth, int maxHeight, int, EFormat,
              int, int resize, EResourceUsage usage, int access);
  // A cube for layout 4, else a latitude-longitude picture of floats, whatever the file shows.
  int AcquireEnvironmentMap(IBaseRaster*& raster, UString* file, int layout, int resize,
                            int noLevels);

  IBaseRaster* Find(const KString& name) const;
  int IndexOf(const IBaseRaster* raster) const;  // -1: not here
  bool RemoveAt(int index);
  bool Remove(UString* name);
  void Add(IBaseRaster* raster);
  int Count() const { return int(mRasters.size()); }
  void Lock() { mGuard.lock(); }
  void Unlock() { mGuard.unlock(); }
  unsigned Limit() const { return mLimit; }  // bytes; beyond it, unused textures go
  void Limit(unsigned bytes) { mLimit = bytes; }
  void Clear();

 private:
  // What was loaded from the file that way, else what `load` makes of it.
  template <class Load>
  IBaseRaster* Loaded(UString* file, const char16_t* way, Load load);
  void Trim();

  struct Entry {
    UString* key;       // the file and how it was loaded, or null for named textures
    std::int64_t time;  // of the file's last change
    AutoPtr<IBaseRaster> raster;
  };
  AVirtualDevice& mDevice;
  std::vector<Entry> mRasters;
  unsigned mLimit = 0x3FFFFFFF;
  mutable std::recursive_mutex mGuard;
};

struct ACreationParameters;

class TargetCache {
 public:
  explicit TargetCache(AVirtualDevice& device) : mDevice(device) {}

  // A free target equal in the first five, else a new one; null when it can't be made.
  ATarget* AcquireTarget(int width, int height, EFormat format, EMultiSampleType samples,
                         int quality, int, bool, int, bool, bool, bool);
  ASwapChain* AcquirePresentableTarget(const ACreationParameters& parameters, bool, bool, bool);
  void ReleaseTarget(ATarget* target);
  ATarget* Find(const KString& name) const;
  void Purge(int stamp);  // deletes targets that are free since before then
  int Stamp() const { return mStamp; }
  // A free target goes after so many takes of others, and as many frames: one frame may take any
  // number of targets, and the next needs them all again.
  int FrameUses() const { return mFrameUses; }
  void FrameUses(int takes) { mFrameUses = takes; }
  void Clear();

 private:
  ATarget* Keep(ATarget* made);  // null, and deleted, when there was no memory for it

  AVirtualDevice& mDevice;
  std::vector<AutoPtr<ATarget>> mTargets;
  int mStamp = 0;  // counts the takes
  int mFrameUses = 200;
};

class SamplerStateCache {
 public:
  SamplerStateCache();
  ASamplerState* Acquire(UString* name) const;   // null for an unknown name
  ASamplerState* Acquire(ASamplerState* state);  // the shared state equal to it

 private:
  std::vector<AutoPtr<ASamplerState>> mStates;
};

// All answer null on failure.
ASimpleTexture* AcquireTexture(AVirtualDevice* device, UString* file, int resize, int, int,
                               int noLevels);
ASamplerState* AcquireSamplerState(AVirtualDevice* device, UString* name);
ASamplerState* AcquireSamplerState(AVirtualDevice* device, ASamplerState* state);
ASamplerState* AcquireSamplerState(AVirtualDevice* device, ETextureFilter filter,
                                   ETextureAddress address);

float SRGBToLinear(float value);
vec3<float> SRGBToLinear(const vec3<float>& color);
vec4<float> SRGBToLinear(const vec4<float>& color);  // the fourth value stays

struct ImageInfo {
  int width = 0, height = 0;
  EFormat format = kFormatNone;
  bool isLinear = false;  // light values instead of display values
};

class IImageHandler {
 public:
  virtual ~IImageHandler() = default;
  virtual bool Describe(const KString& file, ImageInfo& info) = 0;
  // Fills the pixels, the top row first: 4 bytes or 4 floats each, as `info.format` tells.
  virtual bool Load(const KString& file, ImageInfo& info, std::vector<unsigned char>& pixels) = 0;
};

// Reads PNG, JPEG, TIFF, BMP and Radiance pictures.
class XvimImageHandler : public IImageHandler {
 public:
  explicit XvimImageHandler(int = 1, void* = nullptr) {}
  bool Describe(const KString& file, ImageInfo& info) override;
  bool Load(const KString& file, ImageInfo& info, std::vector<unsigned char>& pixels) override;
};

class LightUtil {
 public:
  // The colour of a black body, its largest channel 1, times the intensity.
  static vec3<double> ConvertKelvinToRGB(double kelvin, double intensity);
};

}  // namespace QVR::Devices
