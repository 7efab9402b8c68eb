#pragma once

#include <algorithm>
#include <cstddef>
#include <limits>
#include <memory>
#include <new>

#include "kr/core.h"

namespace krUtil {

// A rectangle of whole numbers: corner and extent. Axis 0 is x, axis 1 is y.
struct IntRange2d {
  int x = 0, y = 0, width = 0, height = 0;

  int min(int axis) const { return axis == 0 ? x : y; }
  int size(int axis) const { return axis == 0 ? width : height; }
  int max(int axis) const { return min(axis) + size(axis) - 1; }
  bool contains(int axis, int v) const { return v >= min(axis) && v - min(axis) < size(axis); }

  // Both give the corner when the extent is empty.
  int clamp(int axis, int v) const { return std::max(min(axis), std::min(v, max(axis))); }
  int wrap(int axis, int v) const {  // repeats the range endlessly in both directions
    if (size(axis) <= 0) return min(axis);
    const int rest = (v - min(axis)) % size(axis);
    return min(axis) + (rest < 0 ? rest + size(axis) : rest);
  }

  bool operator==(const IntRange2d&) const = default;
};

// Maps texture coordinates: (u + offsetU) * scaleU when offsetFirst is not 0, else
// u * scaleU + offsetU; v alike.
struct Transform2d {
  float scaleU = 1, scaleV = 1, offsetU = 0, offsetV = 0;
  int offsetFirst = 1;

  bool operator==(const Transform2d&) const = default;
};

struct Color {
  float red = 0, green = 0, blue = 0, alpha = 0;

  bool operator==(const Color&) const = default;
};

struct Color8 {
  unsigned char red = 0, green = 0, blue = 0, alpha = 0;

  bool operator==(const Color8&) const = default;
};

// An N-dimensional array of zeros at first; the last index is contiguous.
template <int N, class T>
class ArrayN {
 public:
  template <class... Sizes>
  requires(sizeof...(Sizes) == N) explicit ArrayN(Sizes... sizes)
      : m_sizes{static_cast<int>(sizes)...} {
    std::size_t count = 1;
    for (int size : m_sizes) {
      KR_CHECK(size >= 0);
      if (size && count > std::numeric_limits<std::ptrdiff_t>::max() / sizeof(T) / size)
        throw std::bad_alloc();
      count *= size;
    }
    m_data = std::make_unique<T[]>(count);
  }

  template <class... Indices>
  requires(sizeof...(Indices) == N) T& operator()(Indices... indices) {
    return m_data[offset(indices...)];
  }
  template <class... Indices>
  requires(sizeof...(Indices) == N) const T& operator()(Indices... indices) const {
    return m_data[offset(indices...)];
  }

  int size(int axis) const { return m_sizes[axis]; }
  T* data() { return m_data.get(); }
  const T* data() const { return m_data.get(); }

 private:
  template <class... Indices>
  std::size_t offset(Indices... indices) const {
    std::size_t result = 0;
    int axis = 0;
    ((KR_CHECK(indices >= 0 && static_cast<int>(indices) < m_sizes[axis]),
      result = result * m_sizes[axis++] + indices),
     ...);
    return result;
  }

  int m_sizes[N];
  std::unique_ptr<T[]> m_data;
};

struct LinearUnits {
  enum System { kInch, kFoot, kYard, kMile, kMillimetre, kCentimetre, kMetre, kKilometre };

  static double convert(double value, System from, System to) {
    constexpr double kMillimetres[] = {25.4, 304.8, 914.4, 1609344, 1, 10, 1000, 1e6};
    return from == to ? value : value * kMillimetres[from] / kMillimetres[to];
  }
};

}  // namespace krUtil
