/*
 * Converts, combines, averages, copies and flips images in memory. Where the pixel type is known
 * only at run time, visit hands the code a typed image, and if constexpr picks the types an
 * operation accepts. Input of an unsuitable type is skipped without a report, except by
 * convertToType, which returns false. The copies and the vertical flip move raw bytes and so don't
 * depend on the pixel type.
 */
#include "image/ImageConvert.h"

#include <cmath>
#include <cstring>
#include <vector>

namespace krImage {
namespace {

// Gives the target the size of the source and then maps pixel for pixel in storage order, so
// callers can pass an empty target.
template <class From, class To, class F>
void convertPixels(const TypedImage<From>& from, TypedImage<To>& to, F f) {
  to.setSize(from.xSize(), from.ySize());
  std::transform(from.pixels(), from.pixels() + from.area(), to.pixels(), f);
}

}  // namespace

void imageConvert(const TypedImage<float>& from, TypedImage<unsigned char>& to) {
  convertPixels(from, to, [](float v) { return toByte(v * 255); });
}
void imageConvert(const TypedImage<Byte4>& from, TypedImage<FloatPixel3<float>>& to) {
  // Dividing by 255.0 makes 255 exactly 1. Alpha is dropped here; the four-channel version below
  // keeps it.
  convertPixels(from, to, [](const Byte4& p) {
    return FloatPixel3<float>(float(p.r / 255.0), float(p.g / 255.0), float(p.b / 255.0));
  });
}
void imageConvert(const TypedImage<Byte4>& from, TypedImage<FloatPixel4<float>>& to) {
  convertPixels(from, to, [](const Byte4& p) {
    return FloatPixel4<float>(float(p.r / 255.0), float(p.g / 255.0), float(p.b / 255.0),
                              float(p.a / 255.0));
  });
}
void imageConvert(const TypedImage<FloatPixel3<float>>& from, TypedImage<FloatPixel4<float>>& to) {
  convertPixels(from, to, [](const FloatPixel3<float>& p) { return FloatPixel4<float>(p); });
}
void imageConvert(const TypedImage<FloatPixel3<float>>& from, TypedImage<Byte4>& to) {
  convertPixels(from, to, [](const FloatPixel3<float>& p) {
    // The source has no alpha, so the result is made opaque.
    return Byte4(toByte(p.r * 255), toByte(p.g * 255), toByte(p.b * 255), 255);
  });
}

// Replaces the caller's reference and leaves the old image unchanged for others who hold it. Only
// three conversions exist: bytes to three floats and back, and one float to one byte. A null or
// empty image gives false even if its type already matches.
bool convertToType(kr::Reference<Image>& image, PixelTypeId type) {
  if (!image || image->area() == 0) return false;
  if (image->pixelTypeId() == type) return true;
  const auto convert = [&]<class From, class To>(const From& from, kr::Reference<To> to) {
    // Must come before the assignment, which may release the image that from refers to.
    imageConvert(from, *to);
    image = to;
    return true;
  };
  const Image& from = *image;
  if (from.pixelTypeId() == kPixelByte4 && type == kPixelFloat3)
    return convert(static_cast<const TypedImage<Byte4>&>(from),
                   kr::Reference(new TypedImage<FloatPixel3<float>>));
  if (from.pixelTypeId() == kPixelFloat && type == kPixelUChar)
    return convert(static_cast<const TypedImage<float>&>(from),
                   kr::Reference(new TypedImage<unsigned char>));
  if (from.pixelTypeId() == kPixelFloat3 && type == kPixelByte4)
    return convert(static_cast<const TypedImage<FloatPixel3<float>>&>(from),
                   kr::Reference(new TypedImage<Byte4>));
  return false;
}

namespace {

bool sameSize(const Image& a, const Image& b) {
  return a.xSize() == b.xSize() && a.ySize() == b.ySize();
}

// f gets two pixels of one of the accepted types.
template <class... Accepted, class F>
void combine(const Image& a, const Image& b, Image& out, F f) {
  // All three types must agree, because the casts below read a and b with the pixel type that
  // visit finds in out.
  if (a.pixelTypeId() != b.pixelTypeId() || a.pixelTypeId() != out.pixelTypeId()) return;
  // An input keeps its pixels, whatever its size and whoever owns them.
  if (&out != &a && &out != &b) out.setSize(a.xSize(), a.ySize());
  if (!sameSize(a, b)) return;
  visit(out, [&](auto& typed) {
    using T = Pixel<decltype(typed)>;
    // Keeps f from being compiled for pixel types that lack the operator; for those the output
    // pixels aren't written.
    if constexpr (kIsOneOf<T, Accepted...>) {
      const T* pa = static_cast<const T*>(a.data());
      // Working in place is fine, since each pixel is read before the one at the same position is
      // written.
      std::transform(pa, pa + a.area(), static_cast<const T*>(b.data()), typed.pixels(), f);
    }
  });
}

using Half4 = FloatPixel4<half>;
using Float3 = FloatPixel3<float>;
using Float4 = FloatPixel4<float>;

}  // namespace

void imageAdd(const Image& a, const Image& b, Image& out) {
  combine<Half4, Float3, Float4>(a, b, out, [](const auto& p, const auto& q) { return p + q; });
}
void imageSub(const Image& a, const Image& b, Image& out) {
  combine<Half4, Float3, Float4>(a, b, out, [](const auto& p, const auto& q) { return p - q; });
}
void imageMult(const Image& a, const Image& b, Image& out) {
  combine<Half4, Float3, Float4>(a, b, out, [](const auto& p, const auto& q) { return p * q; });
}
void imageDiv(const Image& a, const Image& b, Image& out) {
  combine<unsigned char, Half4, Float3, Float4>(a, b, out, [](const auto& p, const auto& q) {
    // Single bytes are divided as fractions of 255: 50 / 100 gives 0.5 * 255 + 0.5 = 128. A
    // divisor of 0 keeps the dividend. Other pixels use their own division.
    if constexpr (std::is_class_v<std::remove_cvref_t<decltype(p)>>)
      return p / q;
    else
      return q ? toByte(float(p) / float(q) * 255 + 0.5f) : p;
  });
}

namespace {

template <class F>
void pick(const TypedImage<unsigned char>& a, const TypedImage<unsigned char>& b,
          TypedImage<unsigned char>& out, F f) {
  // Checked before out is resized, so on a mismatch out stays as it was.
  if (!sameSize(a, b)) return;
  if (&out != &a && &out != &b) out.setSize(a.xSize(), a.ySize());
  std::transform(a.pixels(), a.pixels() + a.area(), b.pixels(), out.pixels(), f);
}

}  // namespace

void imageMin(const TypedImage<unsigned char>& a, const TypedImage<unsigned char>& b,
              TypedImage<unsigned char>& out) {
  pick(a, b, out, [](unsigned char p, unsigned char q) { return std::min(p, q); });
}
void imageMax(const TypedImage<unsigned char>& a, const TypedImage<unsigned char>& b,
              TypedImage<unsigned char>& out) {
  pick(a, b, out, [](unsigned char p, unsigned char q) { return std::max(p, q); });
}

// One-channel images give their mean in r and leave the rest 0; bytes stay on the scale of 0 to
// 255. Types without a branch below, and empty images, give 0 throughout.
FloatPixel4<float> imageAverage(const Image& image) {
  FloatPixel4<float> result(0);
  if (image.area() == 0) return result;
  const double share = 1.0 / double(image.area());
  visit(image, [&](const auto& typed) {
    using T = Pixel<decltype(typed)>;
    const T *begin = typed.pixels(), *end = begin + typed.area();
    if constexpr (kIsOneOf<T, unsigned char, float>) {
      double sum = 0;
      for (const T* p = begin; p != end; ++p) sum += *p;
      result.r = float(sum * share);
    } else if constexpr (kIsOneOf<T, Byte4>) {
      // The sums need 64 bits: at 255 each, more than 8,421,504 pixels would overflow a signed
      // 32-bit integer. The division drops the fraction, so the mean of 1 and 2 is 1.
      std::int64_t r = 0, g = 0, b = 0, a = 0;
      for (const T* p = begin; p != end; ++p) r += p->r, g += p->g, b += p->b, a += p->a;
      const std::int64_t n = typed.area();
      result = {float(r / n), float(g / n), float(b / n), float(a / n)};
    } else if constexpr (kIsOneOf<T, Half4, Float3, Float4>) {
      double r = 0, g = 0, b = 0, a = 0;
      const auto value = [](auto x) {
        // An infinity or NaN in a half counts as 1, so that a single such pixel doesn't ruin the
        // whole mean. Full floats are summed as they are.
        if constexpr (std::is_same_v<decltype(x), half>)
          return x.isFinite() ? double(x) : 1.0;
        else
          return double(x);
      };
      for (const T* p = begin; p != end; ++p) {
        r += value(p->r), g += value(p->g), b += value(p->b);
        if constexpr (!std::is_same_v<T, Float3>) a += value(p->a);
      }
      result = {float(r * share), float(g * share), float(b * share), float(a * share)};
    }
  });
  return result;
}

namespace {

// Comparing with the difference avoids the overflow that x plus a width could have. An inner width
// of 10 in 16 allows x up to 6; a width of 20 gives a limit of -4, which no x passes.
bool liesInside(const Image& inner, const Image& outer, int x, int y) {
  return inner.pixelTypeId() == outer.pixelTypeId() && x >= 0 && y >= 0 &&
         x <= outer.xSize() - inner.xSize() && y <= outer.ySize() - inner.ySize();
}

// Works in bytes, so one function serves all pixel types, and the pointer is const when the image
// is.
template <class I>
auto rowOf(I& image, int x, int y) {
  using Byte = std::conditional_t<std::is_const_v<I>, const char, char>;
  return static_cast<Byte*>(image.data()) + image.index(x, y) * image.sizeofPixel();
}

}  // namespace

// The whole of src is copied or nothing is; a part that would stick out isn't clipped.
void imageCopyIn(const Image& src, Image& dst, int x, int y) {
  if (!liesInside(src, dst, x, y) || src.area() == 0) return;
  const std::size_t bytes = std::size_t(src.xSize()) * src.sizeofPixel();
  for (int r = 0; r < src.ySize(); ++r) std::memcpy(rowOf(dst, x, y + r), rowOf(src, 0, r), bytes);
}

// The size of dst decides how much is cut out of src, with (x, y) as the corner where it starts.
void imageCopyOut(const Image& src, Image& dst, int x, int y) {
  if (!liesInside(dst, src, x, y) || dst.area() == 0) return;
  const std::size_t bytes = std::size_t(dst.xSize()) * dst.sizeofPixel();
  for (int r = 0; r < dst.ySize(); ++r) std::memcpy(rowOf(dst, 0, r), rowOf(src, x, y + r), bytes);
}

void imageFlipVertical(Image& image) {
  if (image.area() == 0) return;
  const std::size_t bytes = std::size_t(image.xSize()) * image.sizeofPixel();
  // Swaps rows from the outside in. With 5 rows, 0 goes with 4 and 1 with 3, and the middle row
  // stays.
  for (int y = 0; y < image.ySize() / 2; ++y)
    std::swap_ranges(rowOf(image, 0, y), rowOf(image, 0, y) + bytes,
                     rowOf(image, 0, image.ySize() - 1 - y));
}

void imageFlipHorizontal(Image& image) {
  visit(image, [](auto& typed) {
    // Reversal needs whole pixels, since reversing bytes would also turn the channels around.
    // Images of three doubles are left as they are.
    if constexpr (!std::is_same_v<Pixel<decltype(typed)>, FloatPixel3<double>>) {
      if (typed.area() == 0) return;
      for (int y = 0; y < typed.ySize(); ++y)
        std::reverse(&typed.pixel(0, y), &typed.pixel(0, y) + typed.xSize());
    }
  });
}

// The count is in pixels of four bytes, not in bytes; zero or less does nothing.
void imageSwapRedBlue(char* data, int count) {
  for (; count > 0; --count, data += 4) std::swap(data[0], data[2]);
}

void imageSwapRedBlue(Image& image) {
  if (image.pixelTypeId() != kPixelByte4) return;
  auto& typed = static_cast<TypedImage<Byte4>&>(image);
  for (Byte4 *p = typed.pixels(), *end = p + typed.area(); p != end; ++p) std::swap(p->r, p->b);
}

// Works in place and leaves alpha alone. A color of 200 with alpha 128 becomes 200 * 128 / 255,
// about 100.4 before it is made a byte. Data with other than four channels isn't touched.
void convert2PreMultipliedAlpha(unsigned char* data, int width, int height, int channels) {
  if (channels != 4 || width <= 0 || height <= 0) return;
  // The widening to 64 bits comes before the product, so a large image doesn't overflow int.
  for (unsigned char* end = data + std::int64_t(width) * height * 4; data != end; data += 4) {
    const float alpha = float(data[3]) / 255;
    for (int i = 0; i < 3; ++i) data[i] = toByte(float(data[i]) * alpha);
  }
}

void convert2NonPreMultipliedAlpha(unsigned char* data, int width, int height, int channels) {
  if (channels != 4 || width <= 0 || height <= 0) return;
  for (unsigned char* end = data + std::int64_t(width) * height * 4; data != end; data += 4) {
    // Nothing can be recovered at alpha 0, and the scale would divide by zero, so the color stays.
    if (data[3] == 0) continue;
    // The inverse is only approximate, as the first step lost the fraction: 100 with alpha 128
    // gives about 199.2, not 200.
    const float scale = 255 / float(data[3]);
    for (int i = 0; i < 3; ++i) data[i] = toByte(scale * float(data[i]));
  }
}

}  // namespace krImage
