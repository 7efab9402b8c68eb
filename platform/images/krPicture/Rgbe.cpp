// The format of G. Ward, "Real Pixels" (Graphics Gems II). A coded line begins with 2, 2 and its
// width in 16 bits. In its planes a byte c above 128 repeats the next one c - 128 times, and any
// other has c bytes follow as they are.

#include "krPicture/Rgbe.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>

namespace krPicture::rgbe {
namespace {

// A run of 127 gives the count byte 255, the largest there is. Literals may have 128 bytes,
// because 128 itself still counts as a literal.
constexpr std::size_t kShortestRun = 4, kLongestRun = 127, kLongestLiteral = 128;
constexpr int kRunMark = 128;
constexpr int kExponentBias = 128;

// What a mantissa of 1 stands for, by exponent byte.
const std::array<float, 256> kUnits = [] {
  std::array<float, 256> units{};
  // The 8 makes mantissas fractions of 256: byte 129 gives 1/128, so mantissa 128 stands for 1.0.
  // Entry 0 stays 0, which makes every pixel with exponent byte 0 black.
  for (int e = 1; e < 256; ++e) units[e] = std::ldexp(1.0f, e - kExponentBias - 8);
  return units;
}();

bool canBeCoded(int width) { return width >= 8 && width <= 32767; }

// Length of the run of equal bytes at `begin`, from 1 to 127. `begin` must lie inside the plane.
std::size_t runAt(Bytes plane, std::size_t begin) {
  const std::size_t limit = std::min(kLongestRun, plane.size() - begin);
  std::size_t run = 1;
  while (run < limit && plane[begin + run] == plane[begin]) ++run;
  return run;
}

// Each round finds the next run of at least four bytes, writes what lies before it and then the
// run itself. 5 5 9 9 9 9 becomes 130 5 132 9: the pair is all there is before the long run, so it
// is coded as a run too.
void encodePlane(Bytes plane, std::vector<std::uint8_t>& line) {
  const auto putRun = [&](std::size_t begin, std::size_t count) {
    line.insert(line.end(), {std::uint8_t(kRunMark + count), plane[begin]});
  };
  for (std::size_t done = 0; done < plane.size();) {
    std::size_t next = done, run = 0, runBefore = 0;  // where the next long run begins
    for (; next < plane.size() && (run = runAt(plane, next)) < kShortestRun; next += run)
      runBefore = run;

    // The two are equal only if a single run fills the gap. A lone byte is left to the literals,
    // where it takes two bytes as well.
    if (runBefore > 1 && runBefore == next - done) {  // a short run is all there is before it
      putRun(done, runBefore);
      done = next;
    }
    // Longer stretches are split: 300 bytes become literals of 128, 128 and 44.
    while (done < next) {
      const Bytes literal = plane.subspan(done, std::min(next - done, kLongestLiteral));
      line.push_back(std::uint8_t(literal.size()));
      line.insert(line.end(), literal.begin(), literal.end());
      done += literal.size();
    }
    // Without a long run the search ends at the plane's end, and `run` is then a leftover that
    // must not be written.
    if (next < plane.size()) {
      putRun(next, run);
      done += run;
    }
  }
}

// Fills exactly `room` bytes. Only complete packets are taken off `input`, so after a failure it
// stands at the bad one.
bool decodePlane(Bytes& input, std::uint8_t* out, std::size_t room) {
  while (room > 0) {
    if (input.size() < 2) return false;
    const bool isRun = input[0] > kRunMark;
    const std::size_t count = isRun ? input[0] - kRunMark : input[0];
    const std::size_t packetSize = 1 + (isRun ? 1 : count);
    // A count of 0 would take input without filling anything, and a count above `room` would write
    // past this plane.
    if (count == 0 || count > room || packetSize > input.size()) return false;
    isRun ? std::memset(out, input[1], count) : std::memcpy(out, &input[1], count);
    input = input.subspan(packetSize);
    out += count;
    room -= count;
  }
  return true;
}

}  // namespace

void float2rgbe(const float* rgb, std::uint8_t* rgbe) {
  // 255 * 2^119, the largest mantissa times the unit of exponent byte 255. Anything larger would
  // need an exponent that the byte can't hold.
  constexpr float kLargest = 0x1.fep126f;  // mantissa and exponent are 255
  constexpr float kSmallest = 1e-32f;
  float values[3];
  // A comparison with NaN is false, so NaN takes the same way to 0 as negative values.
  for (int c = 0; c < 3; ++c) values[c] = rgb[c] > 0 ? std::min(rgb[c], kLargest) : 0;
  const float brightest = std::max({values[0], values[1], values[2]});
  std::fill_n(rgbe, 4, 0);
  // The four zeros already written stand for black.
  if (brightest < kSmallest) return;
  int exponent;
  std::frexp(brightest, &exponent);
  rgbe[3] = std::uint8_t(exponent + kExponentBias);
  // The brightest value gets a mantissa from 128 to 255. For 1.0 frexp gives exponent 1, so the
  // byte is 129, the unit 1/128 and the mantissa 128; 0.3 in the same pixel is cut from 38.4 to
  // 38.
  for (int c = 0; c < 3; ++c) rgbe[c] = std::uint8_t(values[c] / kUnits[rgbe[3]]);
}

void rgbe2float(const std::uint8_t* rgbe, float* rgb) {
  const float unit = kUnits[rgbe[3]];
  for (int c = 0; c < 3; ++c) rgb[c] = rgbe[c] * unit;
}

void encodeLine(const float* rgb, int width, bool runLength, std::vector<std::uint8_t>& line) {
  const std::size_t count = width;
  line.resize(4 * count);
  for (std::size_t x = 0; x < count; ++x) float2rgbe(rgb + 3 * x, &line[4 * x]);
  if (!runLength || !canBeCoded(width)) return;

  std::vector<std::uint8_t> planes(4 * count);
  // i % 4 is the plane and i / 4 the pixel: byte 6, the blue of pixel 1, goes to 2 * count + 1.
  for (std::size_t i = 0; i < planes.size(); ++i) planes[i % 4 * count + i / 4] = line[i];
  // Replaces the flat bytes, which are in `planes` by now. A width of 1000 is written as 3, 232.
  line = {2, 2, std::uint8_t(width >> 8), std::uint8_t(width)};
  for (int plane = 0; plane < 4; ++plane) encodePlane({&planes[plane * count], count}, line);
}

bool decodePlanes(Bytes& input, std::size_t width, std::uint8_t* planes) {
  // Only the width is compared here; decode() tests the two leading 2s before it calls this.
  if (input.size() < 4 || input[2] * 256u + input[3] != width) return false;
  input = input.subspan(4);
  for (int plane = 0; plane < 4; ++plane)
    if (!decodePlane(input, planes + plane * width, width)) return false;
  return true;
}

LineDecoder::LineDecoder(int width)
    : m_width(width), m_flat(!canBeCoded(width)), m_planes(m_flat ? 0 : 4 * m_width) {}

// At worst every byte of a plane is a packet.
std::size_t LineDecoder::longestLine() const { return m_flat ? 4 * m_width : 4 + 8 * m_width; }

bool LineDecoder::decode(Bytes& input, float* rgb) {
  if (input.size() < 4) return false;
  // Once set, m_flat stays set for the rest of the picture. A third byte of 128 or more would mean
  // a width above 32767, which no coded line has.
  m_flat = m_flat || input[0] != 2 || input[1] != 2 || input[2] >= 128;
  if (m_flat) return decodeFlat(input, rgb);
  if (!decodePlanes(input, m_width, m_planes.data())) return false;

  const std::uint8_t* plane = m_planes.data();
  const std::size_t width = m_width;
  for (std::size_t x = 0; x < width; ++x, rgb += 3) {
    // The planes lie one after the other, each `width` bytes long, with the exponents last.
    const float unit = kUnits[plane[3 * width + x]];
    rgb[0] = plane[x] * unit;
    rgb[1] = plane[width + x] * unit;
    rgb[2] = plane[2 * width + x] * unit;
  }
  return true;
}

bool LineDecoder::decodeFlat(Bytes& input, float* rgb) const {
  // Tested before anything is taken, so `input` is unchanged on failure.
  if (input.size() < 4 * m_width) return false;
  for (std::size_t x = 0; x < m_width; ++x) rgbe2float(&input[4 * x], rgb + 3 * x);
  input = input.subspan(4 * m_width);
  return true;
}

}  // namespace krPicture::rgbe
