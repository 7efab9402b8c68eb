#include "image/ImageFilter.h"

#include <cmath>
#include <memory>
#include <vector>

#include "krLinear/tolerances.h"

namespace krImage {
namespace {

// Blurring works on the plain components of the pixels. Bytes are summed exactly; all others as
// doubles, which forget nothing as long as a sum stays below 2^30 times what it is to resolve.
template <class C>
using Sum = std::conditional_t<std::is_same_v<C, unsigned char>, unsigned, double>;

// Larger and undefined samples, strays, would never leave a running sum again. Lines that hold one
// are summed by `blurWithStrays`.
template <class C>
bool isStray(C sample) {
  return !std::is_same_v<C, unsigned char> && !(std::abs(float(sample)) <= float(1 << 30));
}
template <class C>
bool hasStrays(const C* in, int n) {
  bool found = false;
  for (int i = 0; i < n; ++i) found |= isStray(in[i]);
  return found;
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

// One line; `stride` leads to the next sample. No sum is made by subtracting: a box is as long as a
// block, so it is the end of one and the start of the next.
template <class C>
void blurWithStrays(const C* in, C* out, int n, std::ptrdiff_t stride, const Boxes& boxes) {
  std::vector<double> sums(n), toHere, fromHere;
  for (const int reach : boxes.reach) {
    const int r = std::min(reach, n - 1), block = 2 * r + 1, length = n + 2 * r;
    toHere.assign(length, 0);
    for (int i = 0; i < n; ++i) toHere[r + i] = double(in[i * stride]);
    fromHere = toHere;
    for (int begin = 0; begin < length; begin += block) {
      const int end = std::min(begin + block, length);
      for (int i = begin + 1; i < end; ++i) toHere[i] += toHere[i - 1];
      for (int i = end - 1; --i > begin;) fromHere[i] += fromHere[i + 1];
      fromHere[begin] = 0;  // the box that starts here is the block itself
    }
    for (int x = 0; x < n; ++x) sums[x] += fromHere[x] + toHere[x + 2 * r];
  }
  for (int x = 0; x < n; ++x) out[x * stride] = C(float(sums[x] / double(boxes.count(x, n))));
}

// upTo[i]: the sum of each channel before pixel i.
template <int channels, class C>
void sumUp(const C* in, Sum<C>* upTo, int n) {
  Sum<C> sum[channels] = {};
  for (int i = 0; i < n; ++i, in += channels, upTo += channels)
    for (int c = 0; c < channels; ++c) upTo[c] = sum[c], sum[c] += Sum<C>(in[c]);
  std::copy_n(sum, channels, upTo);
}

// A row of n pixels with the given number of channels. The sum of a box is the difference of two
// sums from the row's start.
template <class C>
void blurRow(const C* in, C* out, int n, int channels, const Boxes& boxes,
             std::vector<Sum<C>>& work) {
  const int length = n * channels;
  if (hasStrays(in, length)) {
    for (int c = 0; c < channels; ++c) blurWithStrays(in + c, out + c, n, channels, boxes);
    return;
  }
  work.resize(2 * std::size_t(length) + channels);
  Sum<C>* upTo = work.data();
  Sum<C>* sums = upTo + length + channels;
  (channels == 1 ? sumUp<1, C> : channels == 3 ? sumUp<3, C> : sumUp<4, C>)(in, upTo, n);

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
}

// All columns at once, one running sum for each component of a row. row(y) gives a row of the input
// and is asked for each in order before it is asked for an earlier one again.
template <class C, class Row>
void blurColumns(Row row, C* out, int length, int n, const Boxes& boxes) {
  std::vector<Sum<C>> sums(length);
  const std::vector<C> none(length, C(0));
  Sum<C>* sum = sums.data();
  for (int y = 0; y < std::min(boxes.reach[3], n); ++y) {
    const C* in = row(y);
    const int times = boxes.boxesWith(y + 1);
    for (int i = 0; i < length; ++i) sum[i] += Sum<C>(in[i]) * Sum<C>(times);
  }
  for (int y = 0; y < n; ++y) {
    const C *enters[4], *leaves[4];
    for (int k = 3; k >= 0; --k) {
      const std::int64_t below = y + std::int64_t(boxes.reach[k]);
      const std::int64_t above = y - std::int64_t(boxes.reach[k]) - 1;
      enters[k] = below < n ? row(int(below)) : none.data();
      leaves[k] = above >= 0 ? row(int(above)) : none.data();
    }
    for (int i = 0; i < length; ++i) {
      const auto change = [&](int k) { return Sum<C>(enters[k][i]) - Sum<C>(leaves[k][i]); };
      sum[i] += (change(0) + change(1)) + (change(2) + change(3));
    }
    divide(sum, out + std::int64_t(y) * length, length, boxes.count(y, n));
  }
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
void blur(const C* in, C* out, int width, int height, int channels, const Boxes& boxes, bool wrapX,
          bool wrapY) {
  const int length = width * channels;
  std::vector<Sum<C>> work;
  const auto blurRowInto = [&](int y, C* to) {
    (wrapX ? blurRowAround<C> : blurRow<C>)(in + std::int64_t(y) * length, to, width, channels,
                                            boxes, work);
  };

  // The columns' boxes reach over few rows as a rule: these are kept, each in the place of the one
  // that no box needs any more.
  const std::int64_t kept = 2 * std::int64_t(boxes.reach[3]) + 2;
  bool strays = false;
  if (!wrapY && kept < height) {
    const auto rows = std::make_unique_for_overwrite<C[]>(kept * length);
    int made = 0;
    const auto row = [&](int y) {
      C* at = rows.get() + y % kept * length;
      if (y == made) {
        blurRowInto(made++, at);
        strays |= hasStrays(at, length);
      }
      return at;
    };
    blurColumns<C>(row, out, length, height, boxes);
    if (!strays) return;
  }

  const std::int64_t total = std::int64_t(length) * height;
  const auto rows = std::make_unique_for_overwrite<C[]>(total);
  for (int y = 0; y < height; ++y) blurRowInto(y, rows.get() + std::int64_t(y) * length);
  if (wrapY) return blurColumnsAround<C>(rows.get(), out, length, height, boxes);
  blurColumns<C>([&](int y) { return &rows[std::int64_t(y) * length]; }, out, length, height,
                 boxes);
  std::vector<char> strayColumns(length);
  for (std::int64_t i = 0; i < total; ++i) strayColumns[i % length] |= isStray(rows[i]);
  for (int i = 0; i < length; ++i)
    if (strayColumns[i]) blurWithStrays(&rows[i], out + i, height, length, boxes);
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
      const kr::Reference<Image> copy(&src == &dst ? src.clone() : nullptr);
      blur<C>(static_cast<const C*>(copy ? copy->data() : src.data()), static_cast<C*>(dst.data()),
              src.xSize(), src.ySize(), int(sizeof(T) / sizeof(C)), Boxes(radius), wrapX, wrapY);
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

// Between two neighbours in a row, then between what two rows gave. Bytes are rounded in the end.
template <class T>
auto blendAcross(const T& a, const T& b, float share) {
  if constexpr (std::is_same_v<T, Byte4>) {
    const auto mix = [&](float x, float y) { return x + (y - x) * share; };
    return FloatPixel4<float>(mix(a.r, b.r), mix(a.g, b.g), mix(a.b, b.b), mix(a.a, b.a));
  } else if constexpr (std::is_same_v<T, FloatPixel4<half>>) {
    return b * float(half(share)) + a * float(half(1 - share));
  } else {
    return b * share + a * (1 - share);
  }
}
template <class T, class Row>
T blendDown(const Row& upper, const Row& lower, float share) {
  if constexpr (std::is_same_v<T, Byte4>) {
    const auto mix = [&](float x, float y) { return int(x + (y - x) * share + 0.5f); };
    return {mix(upper.r, lower.r), mix(upper.g, lower.g), mix(upper.b, lower.b),
            mix(upper.a, lower.a)};
  } else {
    return upper * (1 - share) + lower * share;
  }
}

template <class T, class Row>
void blendRowDown(const Row* upper, const Row* lower, float share, T* to, int width) {
  if constexpr (kIsOneOf<T, float, FloatPixel3<float>, FloatPixel4<float>>) {
    const float *a = reinterpret_cast<const float*>(upper),
                *b = reinterpret_cast<const float*>(lower);
    float* out = reinterpret_cast<float*>(to);
    const float rest = 1 - share;
    for (std::int64_t i = 0, n = width * std::int64_t(sizeof(T) / sizeof(float)); i < n; ++i)
      out[i] = a[i] * rest + b[i] * share;
  } else {
    for (int x = 0; x < width; ++x) to[x] = blendDown<T>(upper[x], lower[x], share);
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
      if (src.area() == 0) return fillBlack(*out);
      if (out->area() == 0) return;
      const float xStep = 1 / float(width), yStep = 1 / float(height);
      std::vector<Place> columns;
      columns.reserve(width);
      int unused = 0;
      for (int i = 0; i < width; ++i) {
        columns.emplace_back((float(i) + 0.5f) * xStep, src.xSize());
        src.frame(columns.back().second, unused);
      }

      // The two source rows last blended: most serve more than one row of the result.
      using Row = std::vector<decltype(blendAcross(T(), T(), 0))>;
      Row rows[2] = {Row(width), Row(width)};
      int sources[2] = {-1, -1};
      const auto blended = [&](int y, int keep) -> const Row& {
        for (int i = 0; i < 2; ++i)
          if (sources[i] == y) return rows[i];
        const int i = sources[0] == keep ? 1 : 0;
        sources[i] = y;
        const T* from = &typed.pixel(0, y);
        for (int x = 0; x < width; ++x)
          rows[i][x] =
              blendAcross(from[columns[x].first], from[columns[x].second], columns[x].share);
        return rows[i];
      };

      for (int j = 0; j < height; ++j) {
        Place place((float(j) + 0.5f) * yStep, src.ySize());
        src.frame(unused = 0, place.second);
        T* to = &out->pixel(0, j);
        if (!bilinear) {
          const T* from = &typed.pixel(0, place.first);
          for (int x = 0; x < width; ++x) to[x] = from[columns[x].first];
          continue;
        }
        const auto* upper = blended(place.first, place.second).data();
        const auto* lower = blended(place.second, place.first).data();
        blendRowDown(upper, lower, place.share, to, width);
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
  return blendDown<T>(blendAcross(image.pixel(column.first, row.first),
                                  neighbour(column.second, row.first), column.share),
                      blendAcross(neighbour(column.first, row.second),
                                  neighbour(column.second, row.second), column.share),
                      row.share);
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
