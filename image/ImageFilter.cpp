#include "image/ImageFilter.h"

#include <cmath>
#include <numeric>
#include <vector>

#include "krLinear/tolerances.h"

namespace krImage {
namespace {

// Blurring works on the plain components of the pixels. Bytes are summed exactly; all others as
// doubles, which forget nothing as long as a sum stays below 2^30 times what it is to resolve.
template <class C>
using Sum = std::conditional_t<std::is_same_v<C, unsigned char>, unsigned, double>;

constexpr double kOrdinary = 1 << 30;

// Larger and undefined samples would never leave a running sum again: they count as 0 here and are
// added afterwards, by `addStrays`.
template <class C>
Sum<C> ordinary(C c) {
  if constexpr (std::is_same_v<C, unsigned char>)
    return c;
  else
    return std::abs(double(c)) <= kOrdinary ? double(c) : 0;
}

struct Boxes {
  int reach[4];  // ascending: a box covers a pixel and this many to either side

  explicit Boxes(int radius) {
    const float e = float(std::clamp(radius, 0, 1 << 23)) * 0.5f + 0.5f;
    reach[0] = int(e * 65 + 128) >> 8;
    reach[1] = int(e * 122 + 128) >> 8;
    reach[2] = int(e * 176 + 128) >> 8;
    reach[3] = int(e);
  }
  // Samples in the boxes around x, those of several boxes counted for each.
  std::int64_t count(int x, int n) const {
    std::int64_t sum = 0;
    for (const int r : reach)
      sum += std::min<std::int64_t>(x + std::int64_t(r) + 1, n) - std::max(x - r, 0);
    return sum;
  }
  int boxesWith(int distance) const {
    int boxes = 0;
    for (const int r : reach) boxes += distance <= r;
    return boxes;
  }
};

template <class C>
void divide(const Sum<C>* sums, C* out, int n, std::int64_t count) {
  if constexpr (!std::is_same_v<C, unsigned char>) {
    const double share = 1.0 / double(count);
    for (int i = 0; i < n; ++i) out[i] = C(float(sums[i] * share));
  } else if (count < 16000) {  // then the floats' error can't reach the next whole number
    const float share = 1.0f / float(count);
    for (int i = 0; i < n; ++i) out[i] = C(int((float(int(sums[i])) + 0.5f) * share));
  } else {
    for (int i = 0; i < n; ++i) out[i] = C(sums[i] / count);
  }
}

// Adds the samples of a line that `ordinary` left out; `stride` leads to the next sample.
template <class C>
void addStrays(const C* in, C* out, int n, std::ptrdiff_t stride, const Boxes& boxes) {
  if constexpr (!std::is_same_v<C, unsigned char>) {
    for (int s = 0; s < n; ++s) {
      const double stray = double(in[s * stride]);
      if (std::abs(stray) <= kOrdinary) continue;
      const int end = int(std::min<std::int64_t>(n - 1, s + std::int64_t(boxes.reach[3])));
      for (int x = std::max(0, s - boxes.reach[3]); x <= end; ++x)
        out[x * stride] =
            C(float(double(out[x * stride]) +
                    stray * boxes.boxesWith(std::abs(x - s)) / double(boxes.count(x, n))));
    }
  }
}

template <class C>
bool hasStrays(const C* in, std::int64_t n) {
  if constexpr (std::is_same_v<C, unsigned char>) return false;
  bool found = false;
  for (std::int64_t i = 0; i < n; ++i) found |= !(std::abs(float(in[i])) <= float(kOrdinary));
  return found;
}

// A row of n pixels with the given number of channels. The sum of a box is the difference of two
// sums from the row's start.
template <class C>
void blurRow(const C* in, C* out, int n, int channels, const Boxes& boxes,
             std::vector<Sum<C>>& work) {
  const int length = n * channels;
  work.resize(2 * std::size_t(length) + channels);
  Sum<C>* upTo = work.data();  // upTo[i]: of all before pixel i
  Sum<C>* sums = upTo + length + channels;
  std::fill_n(upTo, channels, 0);
  for (int i = 0; i < length; ++i) upTo[i + channels] = upTo[i] + ordinary(in[i]);

  const auto atEnd = [&](int begin, int end) {
    for (int x = begin; x < end; ++x) {
      for (int c = 0; c < channels; ++c) {
        sums[c] = 0;
        for (const int r : boxes.reach)
          sums[c] += upTo[std::min<std::int64_t>(x + std::int64_t(r) + 1, n) * channels + c] -
                     upTo[std::max(x - r, 0) * channels + c];
      }
      divide(sums, out + x * channels, channels, boxes.count(x, n));
    }
  };
  const int widest = boxes.reach[3];
  if (n <= 2 * std::int64_t(widest)) {
    atEnd(0, n);
  } else {
    atEnd(0, widest);
    atEnd(n - widest, n);
    const int first = widest * channels, count = length - 2 * first;
    const Sum<C>* from[8];
    for (int k = 0; k < 4; ++k) {
      from[k] = upTo + first + (boxes.reach[k] + 1) * channels;
      from[k + 4] = upTo + first - boxes.reach[k] * channels;
    }
    for (int i = 0; i < count; ++i)
      sums[i] = ((from[0][i] - from[4][i]) + (from[1][i] - from[5][i])) +
                ((from[2][i] - from[6][i]) + (from[3][i] - from[7][i]));
    divide(sums, out + first, count, boxes.count(widest, n));
  }
  if (hasStrays(in, length))
    for (int c = 0; c < channels; ++c) addStrays(in + c, out + c, n, channels, boxes);
}

// All columns at once, one running sum for each component of a row.
template <class C>
void blurColumns(const C* in, C* out, int length, int n, const Boxes& boxes) {
  std::vector<Sum<C>> sums(length);
  const auto row = [&](std::int64_t y) { return in + y * length; };
  for (const int r : boxes.reach)
    for (int y = 0; y < std::min(r, n); ++y)
      for (int i = 0; i < length; ++i) sums[i] += ordinary(row(y)[i]);

  for (int y = 0; y < n; ++y) {
    for (const int r : boxes.reach) {
      const std::int64_t enters = y + std::int64_t(r), leaves = y - std::int64_t(r) - 1;
      if (enters < n && leaves >= 0) {
        const C *a = row(enters), *b = row(leaves);
        for (int i = 0; i < length; ++i) sums[i] += ordinary(a[i]) - ordinary(b[i]);
      } else if (enters < n) {
        const C* a = row(enters);
        for (int i = 0; i < length; ++i) sums[i] += ordinary(a[i]);
      } else if (leaves >= 0) {
        const C* b = row(leaves);
        for (int i = 0; i < length; ++i) sums[i] -= ordinary(b[i]);
      }
    }
    divide(sums.data(), out + std::int64_t(y) * length, length, boxes.count(y, n));
  }
  if (hasStrays(in, std::int64_t(length) * n))
    for (int i = 0; i < length; ++i) addStrays(in + i, out + i, n, length, boxes);
}

// On an axis that wraps: the mean of the samples at the ends of the four boxes.
template <class C>
C meanOf8(Sum<C> sum) {
  if constexpr (std::is_same_v<C, unsigned char>)
    return C(sum / 8);
  else
    return C(float(sum * 0.125));
}

template <class C>
void blurRowAround(const C* in, C* out, int n, int channels, const Boxes& boxes,
                   std::vector<Sum<C>>& work) {
  const int length = n * channels;
  work.resize(2 * std::size_t(length));  // the row twice, so that no sample lies beyond its end
  for (int i = 0; i < length; ++i) work[i] = work[i + length] = Sum<C>(in[i]);
  const Sum<C>* from[8];
  for (int k = 0; k < 4; ++k) {
    const int ahead = boxes.reach[k] % n;
    from[k] = work.data() + ahead * channels;
    from[k + 4] = work.data() + (n - ahead) % n * channels;
  }
  for (int i = 0; i < length; ++i)
    out[i] = meanOf8<C>(((from[0][i] + from[4][i]) + (from[1][i] + from[5][i])) +
                        ((from[2][i] + from[6][i]) + (from[3][i] + from[7][i])));
}

template <class C>
void blurColumnsAround(const C* in, C* out, int length, int n, const Boxes& boxes) {
  for (int y = 0; y < n; ++y) {
    const C* from[8];
    for (int k = 0; k < 4; ++k) {
      const int ahead = boxes.reach[k] % n;
      from[k] = in + (y + std::int64_t(ahead)) % n * length;
      from[k + 4] = in + (y + std::int64_t(n) - ahead) % n * length;
    }
    C* to = out + std::int64_t(y) * length;
    for (int i = 0; i < length; ++i) {
      Sum<C> sum = 0;
      for (const C* row : from) sum += Sum<C>(row[i]);
      to[i] = meanOf8<C>(sum);
    }
  }
}

template <class C>
void blur(const void* src, void* between, void* dst, int width, int height, int channels,
          const Boxes& boxes, bool wrapX, bool wrapY) {
  const C* in = static_cast<const C*>(src);
  C* rows = static_cast<C*>(between);
  std::vector<Sum<C>> work;
  const int length = width * channels;
  for (int y = 0; y < height; ++y)
    (wrapX ? blurRowAround<C> : blurRow<C>)(in + std::int64_t(y) * length,
                                            rows + std::int64_t(y) * length, width, channels, boxes,
                                            work);
  (wrapY ? blurColumnsAround<C> : blurColumns<C>)(rows, static_cast<C*>(dst), length, height,
                                                  boxes);
}

}  // namespace

void imageBlur(const Image& src, Image& dst, int radius, bool wrapX, bool wrapY) {
  if (src.pixelTypeId() != dst.pixelTypeId()) return;
  if (&src != &dst) dst.setSize(src.xSize(), src.ySize());
  if (src.area() == 0) return;
  visit(src, [&](const auto& typed) {
    using T = Pixel<decltype(typed)>;
    using C =
        std::conditional_t<kIsOneOf<T, unsigned char, Byte4>, unsigned char,
                           std::conditional_t<std::is_same_v<T, FloatPixel4<half>>, half, float>>;
    if constexpr (kIsOneOf<T, unsigned char, Byte4, FloatPixel4<half>, float, FloatPixel3<float>>) {
      TypedImage<T> between(src.xSize(), src.ySize());
      blur<C>(src.data(), between.data(), dst.data(), src.xSize(), src.ySize(),
              int(sizeof(T) / sizeof(C)), Boxes(radius), wrapX, wrapY);
    }
  });
}

int suggestFilterDiamater(const Image& image, int width, int height) {
  if (width <= 0 || height <= 0 || image.xSize() < width || image.ySize() < height) return 0;
  return int(std::max(float(image.xSize()) / float(width), float(image.ySize()) / float(height)) +
             1);
}

namespace {

// Where a sample lies along an axis: between a pixel and its right or lower neighbour.
struct Place {
  int first, second;
  float share;  // of the second

  Place(float coord, int size) {
    const float position =
        std::clamp(coord, 0.0f, 1.0f) * (1 - krLinear::epsilonTolFlt) * float(size);
    first = std::min(int(position), size - 1);  // NaN stays below 0 as an int
    first = std::max(first, 0);
    second = first + 1;
    share = position - float(first);
  }
};

unsigned char blendBytes(int a, int b, int c, int d, float tx, float ty) {
  const int top = int(float(a) * (1 - tx)) + int(float(b) * tx);
  const int bottom = int(float(c) * (1 - tx)) + int(float(d) * tx);
  return toByte(int(float(top) * (1 - ty)) + int(float(bottom) * ty));
}

// Between a, b in the upper and c, d in the lower row.
template <class T>
T blend(const T& a, const T& b, const T& c, const T& d, float tx, float ty) {
  if constexpr (std::is_same_v<T, Byte4>) {
    return {blendBytes(a.r, b.r, c.r, d.r, tx, ty), blendBytes(a.g, b.g, c.g, d.g, tx, ty),
            blendBytes(a.b, b.b, c.b, d.b, tx, ty), blendBytes(a.a, b.a, c.a, d.a, tx, ty)};
  } else {
    float left = 1 - tx, right = tx;
    if constexpr (std::is_same_v<T, FloatPixel4<half>>) left = half(left), right = half(right);
    return (b * right + a * left) * (1 - ty) + (d * right + c * left) * ty;
  }
}

template <class T>
inline constexpr bool kBlends =
    kIsOneOf<T, Byte4, FloatPixel4<half>, float, FloatPixel3<float>, FloatPixel4<float>>;

}  // namespace

Image* resize(const Image& src, int width, int height, bool bilinear) {
  Image* result = nullptr;
  visit(src, [&](const auto& typed) {
    using T = Pixel<decltype(typed)>;
    if constexpr (kBlends<T>) {
      auto* out = new TypedImage<T>(width, height);
      result = out;
      if (out->area() == 0 || src.area() == 0) return;
      const float xStep = 1 / float(width), yStep = 1 / float(height);
      std::vector<Place> columns;
      columns.reserve(width);
      int unused = 0;
      for (int i = 0; i < width; ++i) {
        columns.emplace_back((float(i) + 0.5f) * xStep, src.xSize());
        src.frame(columns.back().second, unused);
      }
      for (int j = 0; j < height; ++j) {
        Place row((float(j) + 0.5f) * yStep, src.ySize());
        src.frame(unused = 0, row.second);
        const T *upper = &typed.pixel(0, row.first), *lower = &typed.pixel(0, row.second);
        T* to = &out->pixel(0, j);
        for (const Place& column : columns)
          *to++ = bilinear ? blend(upper[column.first], upper[column.second], lower[column.first],
                                   lower[column.second], column.share, row.share)
                           : upper[column.first];
      }
    }
  });
  return result;
}

namespace {

// The neighbours for blending. Beside an empty cell of a cross lies no light: there the pixel at
// the face's own edge takes the neighbour's place.
template <class T>
T sample(const TypedImage<T>& image, const CrossMap* cross, float u, float v) {
  const Place column(u, image.xSize()), row(v, image.ySize());
  const int cellWidth = cross ? image.xSize() / cross->columns() : 0;
  const int cellHeight = cross ? image.ySize() / cross->rows() : 0;
  const auto neighbour = [&](int wantedX, int wantedY) -> const T& {
    int x = wantedX, y = wantedY;
    image.frame(x, y);
    if (cellWidth > 0 && cellHeight > 0) {
      float s, t;
      image.pixelToCoord(x, y, s, t);
      if (!cross->isValidCoord(s, t)) {
        const int left = column.first / cellWidth * cellWidth;
        const int top = row.first / cellHeight * cellHeight;
        x = std::clamp(wantedX, left, left + cellWidth - 1);
        y = std::clamp(wantedY, top, top + cellHeight - 1);
      }
    }
    return image.pixel(x, y);
  };
  return blend(image.pixel(column.first, row.first), neighbour(column.second, row.first),
               neighbour(column.first, row.second), neighbour(column.second, row.second),
               column.share, row.share);
}

}  // namespace

void remap(const EnvironmentMap& src, EnvironmentMap& dst) {
  if (!src.image() || !dst.image() || src.image()->area() == 0 ||
      src.image()->pixelTypeId() != dst.image()->pixelTypeId())
    return;
  const auto* cross =
      src.type() == EnvironmentMap::kCross ? static_cast<const CrossMap*>(&src) : nullptr;
  visit(*dst.image(), [&](auto& out) {
    using T = Pixel<decltype(out)>;
    if constexpr (kBlends<T> && !std::is_same_v<T, Byte4>) {
      const auto& in = static_cast<const TypedImage<T>&>(*src.image());
      for (int y = 0; y < out.ySize(); ++y)
        for (int x = 0; x < out.xSize(); ++x) {
          float u, v, omega;
          krLinear::VectorFlt direction;
          out.pixelToCoord(x, y, u, v);
          T& pixel = out.pixel(x, y);
          pixel = T(0.0f);
          if (!dst.coordToDir(u, v, direction, omega, false)) continue;
          src.dirToCoord(direction, u, v);
          pixel = sample(in, cross, u, v);
        }
    }
  });
}

}  // namespace krImage
