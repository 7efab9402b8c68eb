/*
 * Defines the pixels that images are made of, their arithmetic and the number that names each type
 * at run time. The operators for `FloatPixel3` and `FloatPixel4` are written once, as templates
 * that hand a function to the type's own `combine`. `kPixelTypeOf` leads from a C++ type to its
 * `PixelTypeId`, so a new pixel type needs both an enumerator and a specialization.
 */
#pragma once

#include <Imath/half.h>

#include <type_traits>

namespace krImage {

using half = Imath::half;

// The values are stored in image packets.
enum PixelTypeId : int {
  // The numbers follow from the order, so a type put in between would change the meaning of stored
  // ones; new types belong at the end.
  kPixelUChar,
  kPixelByte4,
  kPixelUInt,
  kPixelInt4,
  kPixelHalf4,
  kPixelFloat,
  kPixelFloat3,
  kPixelFloat4,
  kPixelDouble3,
  kPixelSH10
};

struct Byte4 {
  unsigned char r, g, b, a;

  // Defaulted, so `Byte4 p;` leaves the channels unset while `Byte4()` makes them zero. The other
  // pixels here do the same.
  Byte4() = default;
  Byte4(int r, int g, int b, int a)  // keeps the low byte of each
      : r(static_cast<unsigned char>(r)),
        g(static_cast<unsigned char>(g)),
        b(static_cast<unsigned char>(b)),
        a(static_cast<unsigned char>(a)) {}

  friend bool operator==(const Byte4&, const Byte4&) = default;
};

// Room for sums of `Byte4` pixels: about 8.4 million of value 255 fit in a channel before it
// overflows.
struct Int4 {
  int r, g, b, a;

  Int4() = default;
  Int4(int r, int g, int b, int a) : r(r), g(g), b(b), a(a) {}

  Int4& operator+=(const Byte4& p) { return r += p.r, g += p.g, b += p.b, a += p.a, *this; }
  // Goes through float and cuts toward zero. Sums above 2^24 may lose their low bits on the way.
  friend Int4 operator*(const Int4& p, float s) {
    return {int(float(p.r) * s), int(float(p.g) * s), int(float(p.b) * s), int(float(p.a) * s)};
  }
  friend bool operator==(const Int4&, const Int4&) = default;
};

// Halves are computed with as floats and rounded after every operation.
template <class T>
using Wide = std::conditional_t<std::is_same_v<T, half>, float, T>;

template <class T>
struct FloatPixel3 {
  T r, g, b;

  FloatPixel3() = default;
  FloatPixel3(T r, T g, T b) : r(r), g(g), b(b) {}
  explicit FloatPixel3(T all) : FloatPixel3(all, all, all) {}

  // Calls `f` on each pair of matching components. The operators below rely on both pixel
  // templates having this function.
  template <class F>
  static FloatPixel3 combine(const FloatPixel3& p, const FloatPixel3& q, F f) {
    return {f(p.r, q.r), f(p.g, q.g), f(p.b, q.b)};
  }
  friend bool operator==(const FloatPixel3&, const FloatPixel3&) = default;
};

template <class T>
struct FloatPixel4 {
  T r, g, b, a;

  FloatPixel4() = default;
  FloatPixel4(T r, T g, T b, T a) : r(r), g(g), b(b), a(a) {}
  explicit FloatPixel4(T all) : FloatPixel4(all, all, all, all) {}
  // Colours without alpha become opaque.
  explicit FloatPixel4(const FloatPixel3<T>& p) : FloatPixel4(p.r, p.g, p.b, T(1.0f)) {}

  template <class F>
  static FloatPixel4 combine(const FloatPixel4& p, const FloatPixel4& q, F f) {
    return {f(p.r, q.r), f(p.g, q.g), f(p.b, q.b), f(p.a, q.a)};
  }
  friend bool operator==(const FloatPixel4&, const FloatPixel4&) = default;
};

// Component by component.
template <template <class> class Pixel, class T>
Pixel<T> operator+(const Pixel<T>& p, const Pixel<T>& q) requires requires {
  // Limits the operator to types with a component `r`; otherwise it would be considered for any
  // class template with one type argument.
  p.r;
}
{
  return Pixel<T>::combine(p, q, [](Wide<T> x, Wide<T> y) { return T(x + y); });
}
template <template <class> class Pixel, class T>
Pixel<T> operator-(const Pixel<T>& p, const Pixel<T>& q) requires requires {
  p.r;
}
{
  return Pixel<T>::combine(p, q, [](Wide<T> x, Wide<T> y) { return T(x - y); });
}
template <template <class> class Pixel, class T>
Pixel<T> operator*(const Pixel<T>& p, const Pixel<T>& q) requires requires {
  p.r;
}
{
  return Pixel<T>::combine(p, q, [](Wide<T> x, Wide<T> y) { return T(x * y); });
}
template <template <class> class Pixel, class T>
Pixel<T> operator/(const Pixel<T>& p, const Pixel<T>& q) requires requires {
  p.r;
}
{
  return Pixel<T>::combine(p, q, [](Wide<T> x, Wide<T> y) { return T(x / y); });
}
// `type_identity_t` keeps the factor out of deduction, so T comes from the pixel alone. A pixel of
// doubles can thus be multiplied by a float or an int, which is converted.
template <template <class> class Pixel, class T>
Pixel<T> operator*(const Pixel<T>& p, std::type_identity_t<Wide<T>> s) requires requires {
  p.r;
}
{
  return Pixel<T>::combine(p, p, [s](Wide<T> x, Wide<T>) { return T(x * s); });
}
// Divides once and multiplies by the reciprocal, so the last bit can differ from a division of
// each component. For halves the reciprocal stays a float.
template <template <class> class Pixel, class T>
Pixel<T> operator/(const Pixel<T>& p, std::type_identity_t<Wide<T>> s) requires requires {
  p.r;
}
{ return p * (1 / s); }
// Goes through `operator+`, so a sum of halves is rounded at every step and small terms can get
// lost; long sums need a wider type.
template <template <class> class Pixel, class T>
Pixel<T>& operator+=(Pixel<T>& p, const Pixel<T>& q) requires requires {
  p.r;
}
{ return p = p + q; }
template <template <class> class Pixel, class T>
Pixel<T>& operator-=(Pixel<T>& p, const Pixel<T>& q) requires requires {
  p.r;
}
{ return p = p - q; }
template <template <class> class Pixel, class T>
Pixel<T>& operator*=(Pixel<T>& p, std::type_identity_t<Wide<T>> s) requires requires {
  p.r;
}
{ return p = p * s; }

// Coefficients of spherical harmonics up to a band; band l, order m stands at l * (l + 1) + m.
template <class T, int N>
struct FixedOrderSphericalHarmonics {
  // Stored in every object, so both fields are part of its size and of an image's memory.
  int order = N;
  int count = (N + 1) * (N + 1);
  // All zero at first. Band 2, order -1 is at 2 * 3 - 1 = 5, and band l begins at l * l.
  T coefficients[(N + 1) * (N + 1)] = {};
};
using SH10 = FixedOrderSphericalHarmonics<FloatPixel3<double>, 10>;

// The initializer depends on T, so the error comes only when a type without a specialization is
// used.
template <class T>
inline constexpr PixelTypeId kPixelTypeOf = T::kIsNoPixel;  // other types don't compile
template <>
inline constexpr PixelTypeId kPixelTypeOf<unsigned char> = kPixelUChar;
template <>
inline constexpr PixelTypeId kPixelTypeOf<Byte4> = kPixelByte4;
template <>
inline constexpr PixelTypeId kPixelTypeOf<unsigned int> = kPixelUInt;
template <>
inline constexpr PixelTypeId kPixelTypeOf<Int4> = kPixelInt4;
template <>
inline constexpr PixelTypeId kPixelTypeOf<FloatPixel4<half>> = kPixelHalf4;
template <>
inline constexpr PixelTypeId kPixelTypeOf<float> = kPixelFloat;
template <>
inline constexpr PixelTypeId kPixelTypeOf<FloatPixel3<float>> = kPixelFloat3;
template <>
inline constexpr PixelTypeId kPixelTypeOf<FloatPixel4<float>> = kPixelFloat4;
template <>
inline constexpr PixelTypeId kPixelTypeOf<FloatPixel3<double>> = kPixelDouble3;
template <>
inline constexpr PixelTypeId kPixelTypeOf<SH10> = kPixelSH10;

// Compares exact types: a const or reference type matches none of the plain ones, so strip it
// first.
template <class T, class... Types>
inline constexpr bool kIsOneOf = (std::is_same_v<T, Types> || ...);

// Scaled to 0 ... 255 already; cut at both ends, with 0 for what is not a number.
inline unsigned char toByte(double value) {
  // Fractions are cut, so 127.5 gives 127. The limits are tested before the cast, which is
  // undefined for values out of range; a NaN fails both comparisons and ends at 0.
  return value >= 255 ? 255 : value > 0 ? static_cast<unsigned char>(value) : 0;
}

}  // namespace krImage
