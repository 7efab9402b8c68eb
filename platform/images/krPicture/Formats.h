#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "krPicture/Picture.h"

namespace krPicture {

using Bytes = std::span<const std::uint8_t>;

// Each reads a whole file from memory and returns false when it is damaged. Without `pixels` only
// size and kind are set, for which the file's beginning may be enough.
bool readPng(Bytes file, Picture& picture, bool pixels);
bool readJpeg(Bytes file, Picture& picture, bool pixels);
bool readTiff(Bytes file, Picture& picture, bool pixels);
bool readBmp(Bytes file, Picture& picture, bool pixels);
bool readHdr(Bytes file, Picture& picture, bool pixels);

std::vector<std::uint8_t> writePng(const Picture& picture);  // empty when it fails
std::vector<std::uint8_t> writeHdr(const Picture& picture);

inline bool setSize(Picture& picture, std::int64_t width, std::int64_t height, bool isFloat,
                    bool isLinear = false) {
  constexpr int kLargestSide = 32768;
  if (width < 1 || height < 1 || width > kLargestSide || height > kLargestSide) return false;
  picture.width = static_cast<int>(width);
  picture.height = static_cast<int>(height);
  picture.isFloat = isFloat;
  picture.isLinear = isLinear;
  return true;
}

inline void allocate(Picture& picture) {
  const std::size_t samples = std::size_t(4) * picture.width * picture.height;
  picture.isFloat ? picture.floats.resize(samples) : picture.bytes.resize(samples);
}

inline std::uint8_t* byteRow(Picture& picture, int y) {
  return picture.bytes.data() + std::size_t(4) * picture.width * y;
}
inline float* floatRow(Picture& picture, int y) {
  return picture.floats.data() + std::size_t(4) * picture.width * y;
}

// Whether so small a file can hold the picture, where a byte of it makes that many pixels at best.
// Keeps a few bytes from taking gigabytes of memory. One colour does fit into a few bytes: a file
// below 1 MB may fill 1 GB with it, but no more. Panoramas of 32768 x 16384 are longer.
inline bool canHold(Bytes file, const Picture& picture, double mostPixelsPerByte) {
  constexpr double kMostPixelsOfSmallFile = 1 << 28;
  const double pixels = double(picture.width) * picture.height;
  return pixels <= double(file.size()) * mostPixelsPerByte &&
         (pixels <= kMostPixelsOfSmallFile || file.size() >= 1 << 20);
}

inline constexpr int kMostJpegPixelsPerByte = 512;  // a block of 64 takes a bit at least

}  // namespace krPicture
