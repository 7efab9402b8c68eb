#pragma once

#include "qvr/Types.h"

// Textures from memory and from files, shared samplers, and pixels read back. Failures are null or
// false and are not reported.
namespace krQVR {

// A new texture without a name, which no cache holds. The pixels are copied, the top row first.
ASimpleTexture* CreateTexture(AVirtualDevice* device, int width, int height, EFormat format,
                              const void* pixels, EResourceUsage usage);

// Keeps the pixels in the device's cache under the name, in place of any texture that had it.
bool SetDynamicTexture(AVirtualDevice* device, const KString& name, int width, int height,
                       EFormat format, const void* pixels);
// The cache's texture of that name, else its render target.
IBaseRaster* GetDynamicTexture(AVirtualDevice* device, const KString& name);

// A new instance of a picture file, without mip maps, with a named sampler.
TextureInstance* CreateTextureInstance(AVirtualDevice* device, UString* texture, UString* sampler);

// When a file was last written, in nanoseconds; 0 where there is none.
std::int64_t fileTimeOf(const char16_t* path);

// The name of the device's sampler with these settings; equal settings give the same name.
// `linearize` counts only while isLinearizingInput().
UString* CreateTextureSampler(AVirtualDevice* device, ETextureFilter filter,
                              ETextureAddress address, bool linearize);
UString* CreateTextureSampler(AVirtualDevice* device, ASamplerState* wanted, bool linearize);

// Whether the colours of materials and textures are display values, to be turned into light: the
// configuration switch "LinearizeInput".
bool isLinearizingInput();

// Both copy the pixels from `min` up to, not including, `max` into rows without gaps. False when
// the raster cannot be read or the rectangle doesn't lie in it.
//
// Pixels of four bytes or four floats; channels that are not in the mask stay as they are.
bool CopyRaster(IBaseRaster* raster, void* destination, const vec2<int>& min, const vec2<int>& max,
                EColorWriteEnable channels, bool floatPixels);
// Pixels of four floats become four bytes each: three mantissas and their common exponent (RGBE).
bool CopyRasterHDR(IBaseRaster* raster, unsigned char* destination, const vec2<int>& min,
                   const vec2<int>& max);

}  // namespace krQVR
