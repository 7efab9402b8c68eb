#pragma once

#include <cstdint>
#include <span>
#include <vector>

// Scan lines of Radiance files. A pixel is four bytes: the mantissas of red, green and blue, and
// their one exponent. A line holds them pixel by pixel ("flat"), or as four run-length coded
// planes.
namespace krPicture::rgbe {

using Bytes = std::span<const std::uint8_t>;

// Negative values and NaN become 0, and what is too large becomes the largest.
void float2rgbe(const float* rgb, std::uint8_t* rgbe);
void rgbe2float(const std::uint8_t* rgbe, float* rgb);

// Makes the line of `width` pixels of three floats. Widths outside 8 to 32767 are always flat.
void encodeLine(const float* rgb, int width, bool runLength, std::vector<std::uint8_t>& line);

// Takes a coded line off the front of `input`: its width, which must be this one, and its planes
// one after the other. False if it is cut short or damaged.
bool decodePlanes(Bytes& input, std::size_t width, std::uint8_t* planes);

// Reads the lines of one picture in turn. From the first that is flat on, all are.
class LineDecoder {
 public:
  explicit LineDecoder(int width);

  std::size_t longestLine() const;  // in bytes
  // Takes a line off the front of `input`; false if it is cut short or damaged.
  bool decode(Bytes& input, float* rgb);

 private:
  bool decodeFlat(Bytes& input, float* rgb) const;

  const std::size_t m_width;
  bool m_flat;
  std::vector<std::uint8_t> m_planes;
};

}  // namespace krPicture::rgbe
