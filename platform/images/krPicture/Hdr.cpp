/*
 * Reads Radiance HDR files into float pictures and writes them back. Reading works on one
 * shrinking view of the file: text lines up to an empty one, the size line, then the rows, which
 * hold either four coded byte planes or plain pixels. The helpers move that view past what they
 * took, so they must run in file order. A pixel is three mantissas with a shared exponent; writing
 * turns display values into light first and drops alpha.
 */
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "krPicture/Formats.h"
#include "krPicture/Rgbe.h"
#include "krPicture/displayCurve.h"

namespace krPicture {
namespace {

// The next line of the text before the pixels, without its end; false when there is none.
bool takeLine(Bytes& rest, std::string& line) {
  const auto end = std::find(rest.begin(), rest.end(), '\n');
  if (end == rest.end()) return false;
  line.assign(rest.begin(), end);
  rest = rest.subspan(end - rest.begin() + 1);
  return true;
}

// Old files and odd widths have their rows pixel by pixel, where (1, 1, 1, n) repeats the last one.
bool takePixels(Bytes& rest, std::vector<std::uint8_t>& row) {
  // Repeat marks that follow each other are digits of one count to the base 256, lowest first: 44
  // and then 1 repeat the pixel 44 + 256 = 300 times.
  int shift = 0;
  for (std::size_t x = 0; x < row.size();) {
    if (rest.size() < 4) return false;
    const Bytes pixel = rest.first(4);
    rest = rest.subspan(4);
    if (pixel[0] == 1 && pixel[1] == 1 && pixel[2] == 1) {
      // A mark needs a pixel before it, and a count has three digits at most.
      if (x == 0 || shift > 16) return false;
      std::size_t count = std::size_t(pixel[3]) << shift;
      for (; count && x < row.size(); --count, x += 4) std::copy_n(&row[x - 4], 4, &row[x]);
      if (count) return false;
      shift += 8;
    } else {
      std::ranges::copy(pixel, &row[x]);
      x += 4;
      shift = 0;
    }
  }
  return true;
}

bool takeRow(Bytes& rest, std::vector<std::uint8_t>& row) {
  const std::size_t width = row.size() / 4;
  const bool isCoded = rest.size() >= 4 && rest[0] == 2 && rest[1] == 2 && width >= 8 &&
                       width < 32768 && std::size_t(rest[2] * 256 + rest[3]) == width;
  if (!isCoded) return takePixels(rest, row);
  std::vector<std::uint8_t> planes(row.size());
  if (!rgbe::decodePlanes(rest, width, planes.data())) return false;
  // The planes lie one after the other: in a row of 9 pixels, byte 6 is plane 2 of pixel 1 and
  // comes from 2 * 9 + 1 = 19.
  for (std::size_t i = 0; i < row.size(); ++i) row[i] = planes[i % 4 * width + i / 4];
  return true;
}

}  // namespace

bool readHdr(Bytes file, Picture& picture, bool pixels) {
  std::string line;
  do {
    if (!takeLine(file, line)) return false;
    if (line.starts_with("FORMAT=") && line != "FORMAT=32-bit_rle_rgbe") return false;
  } while (!line.empty());
  char sign = 0;
  int width = 0, height = 0;
  if (!takeLine(file, line) ||
      std::sscanf(line.c_str(), "%cY %d +X %d", &sign, &height, &width) != 3 ||
      (sign != '-' && sign != '+') || !setSize(picture, width, height, true, true))
    return false;
  // Up to here the beginning of a file is enough.
  if (!pixels) return true;
  // At best a wide row is one pixel and two codes that repeat it.
  const int smallestRow = width > 256 ? 12 : 4;
  // A row of 1000 pixels takes at least 12 bytes, so a byte brings 83 of them at best.
  if (!canHold(file, picture, double(width) / smallestRow)) return false;

  allocate(picture);
  std::vector<std::uint8_t> row(std::size_t(4) * width);
  for (int y = 0; y < height; ++y) {
    if (!takeRow(file, row)) return false;
    // Files with +Y begin with the bottom row.
    float* to = floatRow(picture, sign == '-' ? y : height - 1 - y);
    for (int x = 0; x < width; ++x, to += 4) {
      rgbe::rgbe2float(&row[4 * x], to);
      to[3] = 1;
    }
  }
  return true;
}

std::vector<std::uint8_t> writeHdr(const Picture& picture) {
  char text[100];
  const int length =
      std::snprintf(text, sizeof text, "#?RADIANCE\nFORMAT=32-bit_rle_rgbe\n\n-Y %d +X %d\n",
                    picture.height, picture.width);
  std::vector<std::uint8_t> file(text, text + length);
  const int width = picture.width;
  const bool planes = width >= 8 && width < 32768;
  std::vector<std::uint8_t> row(std::size_t(4) * width);
  for (int y = 0; y < picture.height; ++y) {
    const float* from = picture.floats.data() + std::size_t(4) * width * y;
    for (int x = 0; x < width; ++x, from += 4) {
      std::uint8_t* to = &row[4 * x];
      float light[3];
      for (int c = 0; c < 3; ++c) light[c] = picture.isLinear ? from[c] : displayToLight(from[c]);
      const float largest = std::max({light[0], light[1], light[2]});
      int exponent = 0;
      // The exponent brings the largest value to 128 ... 255: for 0.214 it is -2, which stores
      // 0.214 * 1024 as 219, with 126 as the fourth byte. So no pixel of a flat row can look like
      // the repeat mark (1, 1, 1, n).
      std::frexp(largest, &exponent);
      // Negated, so that NaN counts as black too.
      const bool black = !(largest > 1e-32f) || !std::isfinite(largest);
      for (int c = 0; c < 3; ++c)
        to[c] = black
                    ? 0
                    : static_cast<std::uint8_t>(std::max(0.f, std::ldexp(light[c], 8 - exponent)));
      to[3] = black ? 0 : static_cast<std::uint8_t>(exponent + 128);
    }
    if (!planes) {
      file.insert(file.end(), row.begin(), row.end());
      continue;
    }
    file.insert(file.end(), {2, 2, static_cast<std::uint8_t>(width >> 8),
                             static_cast<std::uint8_t>(width & 255)});
    for (int plane = 0; plane < 4; ++plane)
      for (int x = 0; x < width; ++x) {
        // Nothing is packed: a count of up to 128 announces as many plain bytes. A plane of 300
        // pixels gets the counts 128, 128 and 44.
        if (x % 128 == 0) file.push_back(static_cast<std::uint8_t>(std::min(128, width - x)));
        file.push_back(row[4 * x + plane]);
      }
  }
  return file;
}

}  // namespace krPicture
