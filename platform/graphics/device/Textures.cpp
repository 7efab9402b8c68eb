// The textures of QVR/Textures.h: their files, uploads and cache.
#include <cstring>

#include "krPicture/Picture.h"
#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/device/EnvironmentMap.h"

namespace QVR::Devices {

// One level's pixels in memory. Lock hands them out directly and never touches the device; a lock
// for writing makes Unlock report the change, and the upload waits until SamplingTexture is
// called.
class ASimpleTexture::LevelSurface : public ISurface {
 public:
  LevelSurface(ASimpleTexture& texture, int width, std::size_t bytes)
      : mTexture(texture), mWidth(width), mPixels(bytes) {}
  void* Lock(int mode, int* pitch) override {
    if (pitch) *pitch = mWidth * glFormat(mTexture.Format(), true).bytes;
    mWrites = mode & kLockWrite;
    return mPixels.data();
  }
  void Unlock() override {
    // The exchange clears the flag, so a second Unlock without a Lock reports nothing.
    if (std::exchange(mWrites, false)) mTexture.Changed();
  }

  ASimpleTexture& mTexture;
  const int mWidth;
  std::vector<unsigned char> mPixels;
  bool mWrites = false;
};

ASimpleTexture::ASimpleTexture(const Shape& shape)
    : IBaseRaster(shape.width, shape.height, shape.format), mShape(shape) {
  // Each level has half the sides of the one before, but at least 1: 256 x 64 is followed by 128 x
  // 32 and 64 x 16. The depth halves only in a volume, while a cube keeps its number of faces at
  // each level.
  for (int i = 0; i < shape.levels; ++i) {
    const int width = std::max(shape.width >> i, 1), height = std::max(shape.height >> i, 1);
    const int depth = shape.kind == kVolume ? std::max(shape.depth >> i, 1) : shape.depth;
    mLevels.push_back(std::make_unique<LevelSurface>(
        *this, width, std::size_t(width) * height * depth * glFormat(shape.format, true).bytes));
  }
}

ASimpleTexture::~ASimpleTexture() = default;

ISurface* ASimpleTexture::Surface(int level) {
  return level >= 0 && level < int(mLevels.size()) ? mLevels[level].get() : nullptr;
}

std::size_t ASimpleTexture::SizeInMemory() const {
  std::size_t size = 0;
  for (const auto& level : mLevels) size += level->mPixels.size();
  return size;
}

// The level is not checked, unlike in Surface, so it must exist. Writing here doesn't report a
// change either.
unsigned char* ASimpleTexture::Pixels(int level) { return mLevels[level]->mPixels.data(); }

// Makes the device's texture at the first use, or again for another device, and uploads the levels
// only if the pixels have changed since the last upload. The pixels stay in memory, which is what
// makes a new texture possible at any time.
GlTexture* ASimpleTexture::SamplingTexture(AVirtualDevice& device) {
  const GlFormat gl = glFormat(mFormat, true);
  if (!mTexture || !mTexture->BelongsTo(device)) {
    // The kind is the index, so the order here must be that of the kinds: flat, volume, cube.
    static const GLenum targets[] = {GL_TEXTURE_2D, GL_TEXTURE_3D, GL_TEXTURE_CUBE_MAP};
    int levels = mShape.levels;
    // Adds a level for each halving down to 1: a side of 256 gives 8 more, 9 in all with the one
    // in memory. Storage for them has to be there before glGenerateTextureMipmap can fill them.
    if (mShape.makeLevels)
      for (int side = std::max(mShape.width, mShape.height); side > 1; side /= 2) ++levels;
    mTexture = std::make_unique<GlTexture>(device, GlTexture::Shape{.target = targets[mShape.kind],
                                                                    .internal = gl.internal,
                                                                    .width = mShape.width,
                                                                    .height = mShape.height,
                                                                    .depth = mShape.depth,
                                                                    .levels = levels,
                                                                    .bytesPerPixel = gl.bytes});
    // Formats without alpha may hold anything in the fourth byte, so sampling gives 1 instead.
    if (!hasAlpha(mFormat)) glTextureParameteri(mTexture->Id(), GL_TEXTURE_SWIZZLE_A, GL_ONE);
    // The version that was uploaded went into the former texture and doesn't count for this one.
    mUploaded = 0;
  }
  if (mUploaded == mVersion) return mTexture.get();
  mUploaded = mVersion;
  device.Data().Use();
  // Only levels with pixels in memory are uploaded, each of them in full. Generated levels must
  // come after this, as they are computed from the first one.
  for (int i = 0; i < int(mLevels.size()); ++i) {
    const int width = std::max(mShape.width >> i, 1), height = std::max(mShape.height >> i, 1);
    const int depth = mShape.kind == kVolume ? std::max(mShape.depth >> i, 1) : mShape.depth;
    const void* pixels = mLevels[i]->mPixels.data();
    if (mShape.kind == kFlat)
      glTextureSubImage2D(mTexture->Id(), i, 0, 0, width, height, gl.format, gl.type, pixels);
    else
      glTextureSubImage3D(mTexture->Id(), i, 0, 0, 0, width, height, depth, gl.format, gl.type,
                          pixels);
  }
  if (mShape.makeLevels) glGenerateTextureMipmap(mTexture->Id());
  return mTexture.get();
}

// The sRGB curve, with its straight piece near black: 0.5 becomes about 0.214. Negative values
// take the straight piece, so pow never gets a negative base, and values above 1 are not cut off.
float SRGBToLinear(float value) {
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}
vec3<float> SRGBToLinear(const vec3<float>& color) {
  return {SRGBToLinear(color.x), SRGBToLinear(color.y), SRGBToLinear(color.z)};
}
// Alpha is a coverage and not a display value, so it stays as it is.
vec4<float> SRGBToLinear(const vec4<float>& color) {
  return {SRGBToLinear(color.x), SRGBToLinear(color.y), SRGBToLinear(color.z), color.w};
}

bool XvimImageHandler::Describe(const KString& file, ImageInfo& info) {
  krPicture::Picture picture;
  if (!krPicture::describe(file.String(), picture)) return false;
  info = {picture.width, picture.height, picture.isFloat ? kFormatRGBA32F : kFormatRGBA8,
          picture.isLinear};
  return true;
}

bool XvimImageHandler::Load(const KString& file, ImageInfo& info,
                            std::vector<unsigned char>& pixels) {
  krPicture::Picture picture;
  if (!krPicture::load(file.String(), picture)) return false;
  info = {picture.width, picture.height, picture.isFloat ? kFormatRGBA32F : kFormatRGBA8,
          picture.isLinear};
  if (!picture.isFloat) {
    pixels = std::move(picture.bytes);
  } else {
    // Floats travel as raw bytes, four for each channel; the format in info tells the reader which
    // of the two it has.
    pixels.resize(picture.floats.size() * sizeof(float));
    std::memcpy(pixels.data(), picture.floats.data(), pixels.size());
  }
  return true;
}

namespace {

struct Loaded {
  ImageInfo info;
  std::vector<unsigned char> pixels;
};

// A picture without width or height counts as unreadable, so the steps after this can rely on at
// least one pixel.
bool load(const KString& path, Loaded& loaded) {
  if (Sys::ImageHandler()->Load(path, loaded.info, loaded.pixels) && loaded.info.width > 0 &&
      loaded.info.height > 0)
    return true;
  reportErrorOnce(KString(u"The picture can't be read: ") + path);
  return false;
}

// Turns display values with more than 8 bits into bytes, which the device can linearise for
// surfaces.
void reduce(Loaded& loaded) {
  if (loaded.info.format != kFormatRGBA32F || loaded.info.isLinear) return;
  // Each float of four bytes becomes one byte, so a pixel shrinks from 16 bytes to 4.
  std::vector<unsigned char> bytes(loaded.pixels.size() / 4);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    float value;
    // The vector holds plain bytes, so the float is copied out rather than read through a cast
    // pointer.
    std::memcpy(&value, &loaded.pixels[4 * i], 4);
    // Adding 0.5 rounds to the nearest byte, as the cast cuts off the fraction: 0.5 gives 127.5,
    // then 128.
    bytes[i] = static_cast<unsigned char>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
  }
  loaded.pixels = std::move(bytes);
  loaded.info.format = kFormatRGBA8;
}

constexpr int kLargestSide = 16384;  // what OpenGL 4.5 promises

// Leaves out every second row and column, until the picture is no larger than asked.
void shrink(Loaded& loaded, int maxWidth, int maxHeight) {
  const int pixelSize = loaded.info.format == kFormatRGBA32F ? 16 : 4;
  // Both sides are halved even if only one is too large, which roughly keeps the proportions: 4000
  // x 100 with a limit of 1024 goes to 2000 x 50 and then 1000 x 25. Limits below 1 count as 1, so
  // the loop always ends.
  while (loaded.info.width > std::clamp(maxWidth, 1, kLargestSide) ||
         loaded.info.height > std::clamp(maxHeight, 1, kLargestSide)) {
    // Rounding up keeps the last column of an odd width: of 5 columns, 0, 2 and 4 remain.
    const int width = loaded.info.width, half = (width + 1) / 2;
    const int rows = (loaded.info.height + 1) / 2;
    // Works in place. The target of a pixel never lies behind its source, so nothing is
    // overwritten before it has been read; the first pixel is copied onto itself, which memmove
    // allows.
    for (int y = 0; y < rows; ++y)
      for (int x = 0; x < half; ++x)
        std::memmove(&loaded.pixels[(std::size_t(y) * half + x) * pixelSize],
                     &loaded.pixels[(std::size_t(2 * y) * width + 2 * x) * pixelSize], pixelSize);
    loaded.info.width = half;
    loaded.info.height = rows;
  }
  loaded.pixels.resize(std::size_t(loaded.info.width) * loaded.info.height * pixelSize);
}

AutoPtr<ASimpleTexture> toTexture(const Loaded& loaded, bool levels) {
  const int width = loaded.info.width, height = loaded.info.height;
  AutoPtr<ASimpleTexture> texture(new ASimpleTexture(
      {.width = width, .height = height, .format = loaded.info.format, .makeLevels = levels}));
  // The pixels must fill exactly the first level. The callers see to that with shrink, which cuts
  // the vector to the final size.
  std::memcpy(texture->Pixels(0), loaded.pixels.data(), loaded.pixels.size());
  return texture;
}

// Gives four linear floats per pixel for the environment maps. Bytes are looked up in a table, as
// they have only 256 values, and 128 becomes about 0.216; alpha is only divided by 255. Floats are
// copied first and then converted in place, unless they are linear already.
LightPicture toLight(const Loaded& loaded) {
  LightPicture picture{loaded.info.width, loaded.info.height, {}};
  picture.pixels.resize(std::size_t(4) * picture.width * picture.height);
  const bool isFloat = loaded.info.format == kFormatRGBA32F;
  if (isFloat) std::memcpy(picture.pixels.data(), loaded.pixels.data(), loaded.pixels.size());
  float linear[256];
  for (int i = 0; i < 256; ++i) linear[i] = SRGBToLinear(i / 255.0f);
  for (std::size_t i = 0; i < picture.pixels.size(); ++i)
    if (!isFloat)
      picture.pixels[i] = i % 4 == 3 ? loaded.pixels[i] / 255.0f : linear[loaded.pixels[i]];
    else if (!loaded.info.isLinear && i % 4 != 3)
      picture.pixels[i] = SRGBToLinear(picture.pixels[i]);
  return picture;
}

// The time in nanoseconds, or 0 if the file can't be asked, which Loaded then compares like any
// other time.
std::int64_t changeTime(const KString& path) {
  struct ::stat status;
  return OS::wstat(path.String(), &status) == 0
             ? std::int64_t(status.st_mtim.tv_sec) * 1'000'000'000 + status.st_mtim.tv_nsec
             : 0;
}

}  // namespace

// Finds the raster for a file or makes it with load. The key joins the path with the way it is
// loaded, since one file can be held in several forms, and the time of change must match too, so
// that an edited file is read again. Returns null if the file is missing or load gives nothing.
template <class Load>
IBaseRaster* TextureCache::Loaded(UString* file, const char16_t* way, Load load) {
  KString path(file);
  if (!file || !ObjModel::FileHandler()->FindFile(path, 3)) {
    if (file) reportErrorOnce(KString(u"There is no texture file ") + path);
    return nullptr;
  }
  UString* key = Intern((path + u"|" + way).String());
  const std::int64_t time = changeTime(path);
  {
    // The lock ends with this block, so a slow read doesn't hold up other threads. Two of them may
    // therefore load the same file; the later one then replaces the entry of the earlier.
    const std::lock_guard lock(mGuard);
    for (const Entry& entry : mRasters)
      if (entry.key == key && entry.time == time) return entry.raster;
  }
  const AutoPtr<IBaseRaster> raster = load(path);  // may throw: nothing has changed yet
  if (!raster) return nullptr;
  // The name is the file as the caller wrote it, while FilePath below gets the path that was
  // looked up.
  raster->Name(file);
  if (auto* texture = dynamic_cast<ASimpleTexture*>(raster.Get()))
    texture->FilePath(Intern(path.String()));
  const std::lock_guard lock(mGuard);
  // Removes the entry with an older time. Whoever still uses that raster keeps it through their
  // own reference.
  std::erase_if(mRasters, [&](const Entry& entry) { return entry.key == key; });
  mRasters.push_back({key, time, raster});
  // Trim takes no lock itself and relies on the one held here. The new raster can't be dropped by
  // it, as it is the last entry.
  Trim();
  return raster;
}

// Returns 0 on success and 1 on failure, with texture null. Textures with and without levels have
// different keys, so asking for one never yields the other.
int TextureCache::Acquire(ASimpleTexture*& texture, UString* file, int, int, int, int noLevels) {
  IBaseRaster* raster =
      Loaded(file, noLevels ? u"surface" : u"surface with levels", [&](const KString& path) {
        Devices::Loaded loaded;
        if (!load(path, loaded)) return AutoPtr<IBaseRaster>();
        reduce(loaded);
        shrink(loaded, kLargestSide, kLargestSide);
        return AutoPtr<IBaseRaster>(toTexture(loaded, !noLevels).Get());
      });
  texture = static_cast<ASimpleTexture*>(raster);
  return texture ? 0 : 1;
}

int TextureCache::Acquire(ASimpleTexture*& texture, UString* file, int maxWidth, int maxHeight, int,
                          EFormat format, int, int, EResourceUsage, int) {
  const bool blueFirst = format == kFormatBGRA8 || format == kFormatBGRX8;
  // The limits belong to the key, because the same file shrunk to other sizes is another picture:
  // 512 and 256 give "picture 512 x 256".
  const KString way = KString(blueFirst ? u"picture, blue first, " : u"picture ") +
                      Intern(std::to_string(maxWidth).c_str()) + u" x " +
                      Intern(std::to_string(maxHeight).c_str());
  IBaseRaster* raster = Loaded(file, way.String(), [&](const KString& path) {
    Devices::Loaded loaded;
    if (!load(path, loaded)) return AutoPtr<IBaseRaster>();
    reduce(loaded);
    shrink(loaded, maxWidth, maxHeight);
    // Linear pictures with floats are left by reduce as they are, so they keep their format and
    // their order of channels.
    if (blueFirst && loaded.info.format == kFormatRGBA8) {
      loaded.info.format = format;
      for (std::size_t i = 0; i < loaded.pixels.size(); i += 4)
        std::swap(loaded.pixels[i], loaded.pixels[i + 2]);
    }
    return AutoPtr<IBaseRaster>(toTexture(loaded, false).Get());
  });
  texture = static_cast<ASimpleTexture*>(raster);
  return texture ? 0 : 1;
}

int TextureCache::Acquire(ASimpleTexture*& texture, UString* name,
                          const TextureAttribute& attribute, const void* pixels, int,
                          ASimpleTexture*) {
  texture = nullptr;
  // The last test refuses more levels than the larger side has halvings: 256 allows 9, as 256 >> 8
  // is 1, but not 10. The limits on levels come before it and keep the shift between 0 and 14.
  if (attribute.width < 1 || attribute.height < 1 || attribute.width > kLargestSide ||
      attribute.height > kLargestSide || attribute.levels < 1 || attribute.levels > 15 ||
      std::max(attribute.width, attribute.height) >> (attribute.levels - 1) == 0)
    return 1;
  auto* made = new ASimpleTexture({.width = attribute.width,
                                   .height = attribute.height,
                                   .format = attribute.format,
                                   .levels = attribute.levels});
  // Fills only the first level, for which pixels must hold enough bytes. Further levels stay zero
  // until someone writes them.
  if (pixels)
    std::memcpy(made->Pixels(0), pixels,
                std::size_t(made->Width()) * made->Height() * glFormat(made->Format(), true).bytes);
  texture = made;
  if (!name) return 0;
  made->Name(name);
  const std::lock_guard lock(mGuard);
  // Without a key the entry is never found by Loaded and never dropped by Trim, which is needed
  // since there is no file to read it from again.
  mRasters.push_back({nullptr, 0, made});
  return 0;
}

int TextureCache::AcquireEnvironmentMap(IBaseRaster*& raster, UString* file, int layout, int, int) {
  const bool asCube = layout == kUprightCross;
  // The layout is part of the key, as one picture can be turned into either kind of map. The
  // function runs only if no current entry exists, so the size is reported when a map is made and
  // not at each request.
  raster = Loaded(file, asCube ? u"cube" : u"latitude and longitude", [&](const KString& path) {
    ImageInfo info;
    if (Sys::ImageHandler()->Describe(path, info) && info.width > 0 && info.height > 0)
      reportWarning(
          KString(u"LargeTextureSize(") +
          Intern(std::to_string(environmentSize(info.width, info.height, asCube)).c_str()) + u")");
    Devices::Loaded loaded;
    if (!load(path, loaded)) return AutoPtr<IBaseRaster>();
    const LightPicture picture = toLight(loaded);
    return AutoPtr<IBaseRaster>(asCube ? toCube(picture) : toLatLong(picture));
  });
  return raster ? 0 : 1;
}

IBaseRaster* TextureCache::Find(const KString& name) const {
  const std::lock_guard lock(mGuard);
  for (const Entry& entry : mRasters)
    if (entry.raster->Name() && KString(entry.raster->Name()) == name) return entry.raster;
  return nullptr;
}

// The index holds only until the list changes: a removal or Trim moves the entries behind it
// forward.
int TextureCache::IndexOf(const IBaseRaster* raster) const {
  const std::lock_guard lock(mGuard);
  for (int i = 0; i < int(mRasters.size()); ++i)
    if (mRasters[i].raster == raster) return i;
  return -1;
}

bool TextureCache::RemoveAt(int index) {
  const std::lock_guard lock(mGuard);
  if (index < 0 || index >= int(mRasters.size())) return false;
  mRasters.erase(mRasters.begin() + index);
  return true;
}

bool TextureCache::Remove(UString* name) {
  const std::lock_guard lock(mGuard);
  return std::erase_if(mRasters, [&](const Entry& entry) {
           // Compares the string objects and not their text, as Find does, so name must be the
           // very string the raster was given.
           return name && entry.raster->Name() == name;
         }) > 0;
}

void TextureCache::Add(IBaseRaster* raster) {
  // IndexOf locks mGuard itself, so it has to be called before the lock below is taken.
  if (!raster || IndexOf(raster) >= 0) return;
  const std::lock_guard lock(mGuard);
  mRasters.push_back({nullptr, 0, raster});
}

void TextureCache::Clear() {
  const std::lock_guard lock(mGuard);
  mRasters.clear();
}

// Files that nobody uses can be read again: the oldest go first.
void TextureCache::Trim() {
  std::size_t size = 0;
  // Counts the pixels in memory. Rasters of other types count as 0, so dropping them would not
  // bring the sum down.
  const auto sizeOf = [](const Entry& entry) {
    const auto* texture = dynamic_cast<const ASimpleTexture*>(entry.raster.Get());
    return texture ? texture->SizeInMemory() : 0;
  };
  for (const Entry& entry : mRasters) size += sizeOf(entry);
  // Stops as soon as the sum is within the limit: with 100 allowed and unused files of 60, 30 and
  // 40, dropping the first leaves 70 and the others stay. The last entry is never looked at, so
  // one texture larger than the limit can still be kept.
  for (std::size_t i = 0; size > mLimit && i + 1 < mRasters.size();) {
    // A count of 1 is the list's own reference; more means that someone still uses the raster.
    if (!mRasters[i].key || mRasters[i].raster->RefCount() > 1) {
      ++i;
      continue;
    }
    size -= sizeOf(mRasters[i]);
    // The next entry moves to this index, so i stays.
    mRasters.erase(mRasters.begin() + std::ptrdiff_t(i));
  }
}

ASimpleTexture* AcquireTexture(AVirtualDevice* device, UString* file, int resize, int a, int b,
                               int noLevels) {
  ASimpleTexture* texture = nullptr;
  if (device) device->Caches()->Textures()->Acquire(texture, file, resize, a, b, noLevels);
  return texture;
}

// The usual fit of the black-body colours, from 1000 to 40000 kelvin; it gives display values.
vec3<double> LightUtil::ConvertKelvinToRGB(double kelvin, double intensity) {
  // The fit works in hundreds of kelvin: 6500 becomes 65.
  const double t = std::clamp(kelvin, 1000.0, 40000.0) / 100;
  // The fit gives display values up to 255, which are cut to 0 to 1 and made linear, as light is
  // reckoned in linear values.
  const auto fit = [](double value) {
    return double(SRGBToLinear(float(std::clamp(value / 255, 0.0, 1.0))));
  };
  const double red = t <= 66 ? 1 : fit(329.698727446 * std::pow(t - 60, -0.1332047592));
  const double green = t <= 66 ? fit(99.4708025861 * std::log(t) - 161.1195681661)
                               : fit(288.1221695283 * std::pow(t - 60, -0.0755148492));
  // Below 19 the fit is not used, and blue is 0; at 20 it gives about 13.9 of 255.
  const double blue = t >= 66   ? 1
                      : t <= 19 ? 0
                                : fit(138.5177312231 * std::log(t - 10) - 305.0447927307);
  // Can't be 0: red is 1 up to 66, and blue is 1 from there on. After the division the brightest
  // channel equals the intensity.
  const double largest = std::max({red, green, blue});
  return {red / largest * intensity, green / largest * intensity, blue / largest * intensity};
}

}  // namespace QVR::Devices
