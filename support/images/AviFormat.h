#pragma once

#include <cstdint>

// What the writer and the reader of AVI files share. Such a file is a tree of RIFF chunks, each a
// four-character code, its size and its bytes, filled up to an even number. Numbers are
// little-endian.
//
//   RIFF 'AVI '
//     LIST 'hdrl': avih (the movie), and for each stream
//       LIST 'strl': strh (its timing) and strf (a bitmap header)
//     LIST 'movi': the frames, for stream 0 as "00db" (plain) or "00dc" (compressed)
//     idx1: where each frame lies
namespace krSupport::avi {

constexpr std::uint32_t fourCC(const char (&text)[5]) {
  return text[0] | text[1] << 8 | text[2] << 16 | text[3] << 24;
}

constexpr std::uint32_t u16(const std::uint8_t* bytes) { return bytes[0] | bytes[1] << 8; }
constexpr std::uint32_t u32(const std::uint8_t* bytes) { return u16(bytes) | u16(bytes + 2) << 16; }

inline constexpr std::uint32_t kUncompressed = fourCC("DIB ");
inline constexpr std::uint32_t kMotionJpeg = fourCC("MJPG");
inline constexpr std::uint32_t kChunkHeaderSize = 8;
inline constexpr std::uint32_t kBitmapHeaderSize = 40;

// The rows of a bitmap are filled up to a multiple of four bytes.
constexpr std::uint64_t rowBytes(std::uint64_t width, int bitsPerPixel) {
  return (width * bitsPerPixel + 31) / 32 * 4;
}

}  // namespace krSupport::avi
