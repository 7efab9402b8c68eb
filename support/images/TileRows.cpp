#include "support/images/TileRows.h"

#include <algorithm>

namespace krSupport {
namespace {

constexpr int kAlpha = 3, kCutOutChannels = 4;

double read(unsigned char value) { return value / 255.0; }
double read(float value) { return value; }
void write(double value, unsigned char& out) {
  out = static_cast<unsigned char>(std::clamp(value, 0.0, 1.0) * 255 + 0.5);
}
void write(double value, float& out) { out = float(value); }

// Divides the colours by alpha. A glow has less of that than it is bright, and gets more. Where
// nothing is, there is the page's colour, for readers that ignore the alpha or shrink the picture.
template <class Value>
void divideByAlpha(Value* pixel, int count, const std::array<double, 3>& page) {
  for (; count > 0; --count, pixel += kCutOutChannels) {
    const double given = read(pixel[kAlpha]);
    if (given == 1) continue;
    const double brightest = std::max({read(pixel[0]), read(pixel[1]), read(pixel[2])});
    const double alpha = std::min(std::max(given, brightest), 1.0);
    for (int i = 0; i < kAlpha; ++i) write(alpha > 0 ? read(pixel[i]) / alpha : page[i], pixel[i]);
    write(alpha, pixel[kAlpha]);
  }
}

// In place, as pixels without alpha are smaller.
template <class Value>
void layOverPage(Value* pixels, int count, int channels, const std::array<double, 3>& page) {
  Value* out = pixels;
  for (const Value* in = pixels; count > 0; --count, in += kCutOutChannels, out += channels) {
    const double seen = 1 - read(in[kAlpha]);
    for (int i = 0; i < channels; ++i) write(read(in[i]) + seen * page[i], out[i]);
  }
}

template <class Value>
void convertCutOut(Value* pixels, int count, int channels, const std::array<double, 3>& page) {
  if (channels == kCutOutChannels)
    divideByAlpha(pixels, count, page);
  else
    layOverPage(pixels, count, channels, page);
}

}  // namespace

const unsigned char* TileRows::row(int i) {
  KR_CHECK(fit());
  const TileSet::Page& page = m_tiles.getPage();
  const bool isCutOut = page && m_tiles.getChannelCount() == kCutOutChannels;
  const int channels = isCutOut ? kCutOutChannels : m_layout.channels;
  m_row.resize(std::size_t(m_layout.width) * channels * m_layout.channelByteWidth);
  m_tiles.fillScanline(m_bottomFirst ? m_layout.height - 1 - i : i, m_row.data(), channels);
  if (isCutOut && m_layout.channelByteWidth == 1)
    convertCutOut(m_row.data(), m_layout.width, m_layout.channels, *page);
  else if (isCutOut)
    convertCutOut(reinterpret_cast<float*>(m_row.data()), m_layout.width, m_layout.channels, *page);
  return m_row.data();
}

}  // namespace krSupport
