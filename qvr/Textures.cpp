#include "qvr/Textures.h"

#include <sys/stat.h>

#include <algorithm>
#include <cstring>

#include "krPicture/Rgbe.h"
#include "support/application/SystemInformation.h"
#include "support/parameters/ParameterConstants.h"

namespace krQVR {
namespace {

using Byte = unsigned char;
constexpr int kChannels = 4;

ASimpleTexture* makeTexture(AVirtualDevice& device, UString* name, int width, int height,
                            EFormat format, const void* pixels, EResourceUsage usage) {
  const TextureAttribute attribute{width, height, 1, 0, 0, format, 1, 1, usage, 3, 3, 0};
  ASimpleTexture* texture = nullptr;
  const int status =
      device.Caches()->Textures()->Acquire(texture, name, attribute, pixels, 0, nullptr);
  return status == 0 ? texture : nullptr;
}

ISurface* firstSurface(IBaseRaster* raster) {
  if (auto* target = dynamic_cast<ATarget*>(raster)) return target->Surface(0);
  if (auto* texture = dynamic_cast<ASimpleTexture*>(raster)) return texture->Surface(0);
  return nullptr;
}

// Calls `copy` with the first pixel of each row of the rectangle.
template <class Copy>
bool readRows(IBaseRaster* raster, vec2<int> min, vec2<int> max, std::size_t pixelSize, Copy copy) {
  ISurface* const surface = firstSurface(raster);
  if (!surface || min.x < 0 || min.y < 0 || max.x < min.x || max.y < min.y ||
      max.x > raster->Width() || max.y > raster->Height())
    return false;
  int pitch = 0;
  const auto* const pixels = static_cast<const Byte*>(surface->Lock(kLockRead, &pitch));
  if (!pixels) return false;
  const bool holdsSuchPixels = raster->Width() * pixelSize <= std::size_t(pitch);
  for (int y = min.y; holdsSuchPixels && y < max.y; ++y)
    copy(pixels + std::size_t(y) * pitch + min.x * pixelSize);
  surface->Unlock();
  return holdsSuchPixels;
}

}  // namespace

ASimpleTexture* CreateTexture(AVirtualDevice* device, int width, int height, EFormat format,
                              const void* pixels, EResourceUsage usage) {
  return device ? makeTexture(*device, nullptr, width, height, format, pixels, usage) : nullptr;
}

bool SetDynamicTexture(AVirtualDevice* device, const KString& name, int width, int height,
                       EFormat format, const void* pixels) {
  if (!device) return false;
  UString* const interned = Intern(name.String());
  device->Caches()->Textures()->Remove(interned);
  return makeTexture(*device, interned, width, height, format, pixels, kUsageDefault);
}

IBaseRaster* GetDynamicTexture(AVirtualDevice* device, const KString& name) {
  if (!device) return nullptr;
  IBaseRaster* const texture = device->Caches()->Textures()->Find(name);
  return texture ? texture : device->Caches()->Targets()->Find(name);
}

TextureInstance* CreateTextureInstance(AVirtualDevice* device, UString* texture, UString* sampler) {
  if (!device) return nullptr;
  ASimpleTexture* const raster = AcquireTexture(device, texture, 0, -1, 0, 1);
  ASamplerState* const state = AcquireSamplerState(device, sampler);
  if (!raster || !state) return nullptr;
  auto* const instance = new TextureInstance(raster);
  instance->Sampler(state);
  return instance;
}

UString* CreateTextureSampler(AVirtualDevice* device, ETextureFilter filter,
                              ETextureAddress address, bool linearize) {
  const AutoPtr<ASamplerState> wanted(new ASamplerState(device, filter, address));
  return CreateTextureSampler(device, wanted.Get(), linearize);
}

UString* CreateTextureSampler(AVirtualDevice* device, ASamplerState* wanted, bool linearize) {
  if (!device) return nullptr;
  wanted->LinearizeInput(linearize && isLinearizingInput());
  ASamplerState* const shared = AcquireSamplerState(device, wanted);
  if (!shared->Name()) shared->Name(UniqueStringTable::CreateUniqueName(u"Sampler"));
  return shared->Name();
}

std::int64_t fileTimeOf(const char16_t* path) {
  struct stat status;
  if (QVR::OS::wstat(path, &status) != 0) return 0;
  // Unsigned, as a file may claim any year.
  return std::int64_t(status.st_mtim.tv_sec * 1'000'000'000ull + status.st_mtim.tv_nsec);
}

bool isLinearizingInput() {
  using krSupport::ParameterConstants;
  return krSupport::SystemInformation::instance().isConfigSwitch(
      ParameterConstants::instance()[ParameterConstants::kLinearizeInput]);
}

bool CopyRaster(IBaseRaster* raster, void* destination, const vec2<int>& min, const vec2<int>& max,
                EColorWriteEnable channels, bool floatPixels) {
  constexpr int kBits[kChannels] = {kWriteChannel0, kWriteChannel1, kWriteChannel2, kWriteChannel3};
  const std::size_t channelSize = floatPixels ? sizeof(float) : 1;
  const std::size_t pixelSize = kChannels * channelSize;
  auto* out = static_cast<Byte*>(destination);
  return readRows(raster, min, max, pixelSize, [&](const Byte* row) {
    const std::size_t rowSize = (max.x - min.x) * pixelSize;
    if (channels == kWriteAll) {
      std::copy_n(row, rowSize, out);
    } else {
      for (int channel = 0; channel < kChannels; ++channel)
        if (channels & kBits[channel])
          for (std::size_t at = channel * channelSize; at < rowSize; at += pixelSize)
            std::copy_n(row + at, channelSize, out + at);
    }
    out += rowSize;
  });
}

bool CopyRasterHDR(IBaseRaster* raster, unsigned char* destination, const vec2<int>& min,
                   const vec2<int>& max) {
  constexpr std::size_t kPixelSize = kChannels * sizeof(float);
  return readRows(raster, min, max, kPixelSize, [&](const Byte* pixel) {
    for (int x = min.x; x < max.x; ++x, pixel += kPixelSize, destination += kChannels) {
      float color[3];
      std::memcpy(color, pixel, sizeof color);
      krPicture::rgbe::float2rgbe(color, destination);
    }
  });
}

}  // namespace krQVR
