#include <gtest/gtest.h>
#include <unistd.h>

#include <cstring>
#include <filesystem>

#include "krPicture/Picture.h"
#include "platform/graphics/device/EnvironmentMap.h"
#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

// A picture with a red upper and a blue lower half.
struct PictureFile {
  PictureFile(int width, int height)
      : path(std::filesystem::temp_directory_path() /
             ("halves" + std::to_string(width) + "_" + std::to_string(getpid()) + ".png")) {
    krPicture::Picture picture;
    picture.width = width;
    picture.height = height;
    for (int i = 0; i < width * height; ++i) {
      const bool isUpper = i < width * height / 2;
      for (const int channel : {isUpper ? 255 : 0, 0, isUpper ? 0 : 255, 255})
        picture.bytes.push_back(std::uint8_t(channel));
    }
    krPicture::save(path.u16string().c_str(), picture);
  }
  ~PictureFile() { std::filesystem::remove(path); }
  UString* Name() const { return Intern(path.u16string().c_str()); }
  std::filesystem::path path;
};

Pixel firstPixel(ASimpleTexture& texture) {
  const auto* p = static_cast<const unsigned char*>(texture.Surface(0)->Lock(kLockRead, nullptr));
  const Pixel pixel = texture.Format() == kFormatRGBA8 ? Pixel{p[0], p[1], p[2], p[3]}
                                                       : Pixel{p[2], p[1], p[0], p[3]};
  texture.Surface(0)->Unlock();
  return pixel;
}

// The fragments that sample turn v over themselves.
TEST(Textures, FilesAreStoredTopRowFirst) {
  const PictureFile file(8, 8);
  TextureCache& cache = *device()->Caches()->Textures();
  ASimpleTexture* surface = nullptr;
  ASimpleTexture* widget = nullptr;
  ASSERT_EQ(cache.Acquire(surface, file.Name(), 1, 0, 0, 0), 0);
  ASSERT_EQ(cache.Acquire(widget, file.Name(), 4, 4, 0, kFormatBGRA8, 0, 1, kUsageDefault, 0), 0);
  EXPECT_EQ(firstPixel(*surface), (Pixel{255, 0, 0, 255}));
  EXPECT_EQ(firstPixel(*widget), (Pixel{255, 0, 0, 255}));
  EXPECT_EQ(widget->Width(), 4);
  EXPECT_EQ(widget->Format(), kFormatBGRA8);  // callers read the bytes themselves
  ASimpleTexture* again = nullptr;
  EXPECT_EQ(cache.Acquire(again, file.Name(), 1, 0, 0, 0), 0);
  EXPECT_EQ(again, surface);

  EXPECT_NE(cache.Acquire(again, Intern(u"/no/such/picture.png"), 1, 0, 0, 0), 0);
  EXPECT_EQ(again, nullptr);
  std::filesystem::resize_file(file.path, std::filesystem::file_size(file.path) / 2);
  ASimpleTexture* half = nullptr;
  cache.Acquire(half, file.Name(), 2, 2, 0, kFormatBGRA8, 0, 1, kUsageDefault,
                0);  // must not crash
}

// The handler of the system stops the load of large environment pictures that way.
TEST(Textures, FilesTooWideForTheDeviceShrink) {
  const PictureFile file(16385, 2);
  ASimpleTexture* texture = nullptr;
  ASSERT_EQ(device()->Caches()->Textures()->Acquire(texture, file.Name(), 1, 0, 0, 0), 0);
  EXPECT_EQ(texture->Width(), 8193);
}

TEST(Textures, AHandlerMayStopALoad) {
  class Stops : public IErrorHandler {
    void LogError(KString*, KString*, KString* message, KString*, const char16_t*, int) override {
      text = *message;
      throw 1;
    }

   public:
    KString text;
  } stops;
  const PictureFile file(16, 8);
  TextureCache& cache = *device()->Caches()->Textures();
  IErrorHandler* const before = ObjModel::ErrorHandler();
  ObjModel::ErrorHandler(&stops);
  ObjModel::WarningLogEnabled(true);
  const int count = cache.Count();
  IBaseRaster* raster = nullptr;
  EXPECT_THROW(cache.AcquireEnvironmentMap(raster, file.Name(), kLatLong, 1, 0), int);
  ObjModel::ErrorHandler(before);
  ObjModel::WarningLogEnabled(false);
  EXPECT_TRUE(KString(stops.text) == u"LargeTextureSize(2730)")
      << OS::wcstombs(stops.text.String());
  EXPECT_EQ(cache.Count(), count);
  EXPECT_EQ(cache.AcquireEnvironmentMap(raster, file.Name(), kLatLong, 1, 0), 0);
  EXPECT_TRUE(raster);
  // The handler reads 32 bits, whatever the picture's size.
  for (const bool asCube : {false, true})
    EXPECT_LE(environmentSize(32768, 16384, asCube), UINT32_MAX);
}

TEST(Textures, TargetsAreUsedAgain) {
  TargetCache& targets = *device()->Caches()->Targets();
  const auto take = [&](int width, int samples) {
    return targets.AcquireTarget(width, 20, kFormatRGBA16F, EMultiSampleType(samples), 0, 1, false,
                                 0, false, false, false);
  };
  ATarget* const first = take(33, 1);
  ATarget* const second = take(33, 1);
  EXPECT_NE(first, second);
  first->EndUse();
  EXPECT_NE(take(33, 4), first);
  EXPECT_EQ(take(33, 1), first);
  EXPECT_FALSE(take(0, 1));
  EXPECT_FALSE(take(1 << 20, 1));
  EXPECT_FALSE(targets.AcquireTarget(16384, 16384, kFormatRGBA32F, EMultiSampleType(4), 0, 1, false,
                                     0, false, false, false));  // 16 GB

  // What is written comes back, in any format.
  const float light[] = {0.25f, 0.5f, 1, 0.75f};
  second->Write(light, 32, 19, 1, 1);
  second->Write(light, 32, 19, 2, 1);  // beyond the edge: nothing
  int pitch = 0;
  const auto* halves =
      static_cast<const std::uint16_t*>(second->Surface(0)->Lock(kLockRead, &pitch));
  EXPECT_EQ(pitch, 33 * 8);
  EXPECT_EQ(halves[19 * 33 * 4 + 32 * 4], 0x3400);  // a quarter
  second->Surface(0)->Unlock();
}

}  // namespace
}  // namespace QVR::Devices
