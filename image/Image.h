#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "image/PixelTypes.h"
#include "kr/ReferenceCount.h"
#include "krLinear/Tuple.h"
#include "krUtil/values.h"

namespace krImage {

// Pixels of one type in rows without gaps, row 0 first.
class Image : public kr::ReferenceCount {
 public:
  explicit Image(PixelTypeId type) : m_type(type) {}
  Image(const Image&) = default;

  virtual int sizeofPixel() const = 0;
  virtual std::int64_t memoryUsage() const = 0;
  virtual Image* createEmpty() const = 0;  // of the same type
  virtual Image* clone() const = 0;
  // Keeps the pixels as long as the area stays the same; else they are new and not set.
  virtual void setSize(int x, int y) = 0;
  virtual void* data() = 0;  // null without pixels
  virtual const void* data() const = 0;

  PixelTypeId pixelTypeId() const { return m_type; }
  int xSize() const { return m_xSize; }
  int ySize() const { return m_ySize; }
  krLinear::Tuple2 size() const { return {double(m_xSize), double(m_ySize)}; }
  std::int64_t area() const { return areaOf(m_xSize, m_ySize); }
  float xStep() const { return m_xStep; }  // size of a pixel when the image is 1 wide
  float yStep() const { return m_yStep; }

  // Beyond its ends an axis repeats the image, or else its last pixel.
  bool wrapX() const { return m_wrapX; }
  bool wrapY() const { return m_wrapY; }
  void setWrap(bool x, bool y) { m_wrapX = x, m_wrapY = y; }

  void range(krUtil::IntRange2d& range) const { range = {0, 0, m_xSize, m_ySize}; }
  bool contains(int x, int y) const { return 0 <= x && x < m_xSize && 0 <= y && y < m_ySize; }
  std::int64_t index(int x, int y) const { return x + y * std::int64_t(m_xSize); }
  void indexToPixel(std::int64_t i, int& x, int& y) const {
    x = int(i % m_xSize), y = int(i / m_xSize);
  }
  void pixelToCoord(int x, int y, float& u, float& v) const {  // the pixel's centre
    u = (float(x) + 0.5f) * m_xStep, v = (float(y) + 0.5f) * m_yStep;
  }
  void coordToPixel(float u, float v, int& x, int& y) const;  // 1 still gives the last pixel
  // Brings a pixel coordinate into the image.
  void frame(int& x, int& y) const {
    x = frameAxis(x, m_xSize, m_wrapX), y = frameAxis(y, m_ySize, m_wrapY);
  }

  // The first use of large memory is several times faster in large pages.
  static void preferLargePages(void* memory, std::int64_t bytes);

 protected:
  static std::int64_t areaOf(int x, int y) { return x > 0 && y > 0 ? std::int64_t(x) * y : 0; }
  void storeSize(int x, int y) {
    m_xSize = x, m_ySize = y;
    m_xStep = x > 0 ? 1.0f / float(x) : 1, m_yStep = y > 0 ? 1.0f / float(y) : 1;
  }

 private:
  static int frameAxis(int i, int size, bool wrap) {
    if (0 <= i && i < size) return i;
    if (!wrap || size <= 0) return i < 0 ? 0 : size - 1;
    return i % size < 0 ? i % size + size : i % size;
  }

  PixelTypeId m_type;
  int m_xSize = 0, m_ySize = 0;
  float m_xStep = 1, m_yStep = 1;
  bool m_wrapX = false, m_wrapY = false;
};

template <class T>
class TypedImage : public Image {
 public:
  TypedImage() : Image(kPixelTypeOf<T>) {}
  TypedImage(int x, int y) : TypedImage() { setSize(x, y); }
  TypedImage(const TypedImage& other) : Image(other) {
    storeSize(0, 0);
    setSize(other.xSize(), other.ySize());
    std::copy_n(other.m_pixels, other.area(), m_pixels);
  }
  TypedImage& operator=(const TypedImage&) = delete;
  ~TypedImage() override { freePixels(); }

  int sizeofPixel() const override { return sizeof(T); }
  std::int64_t memoryUsage() const override {
    return std::int64_t(sizeof *this) + (m_pixels ? area() * std::int64_t(sizeof(T)) : 0);
  }
  Image* createEmpty() const override { return new TypedImage; }
  Image* clone() const override { return new TypedImage(*this); }
  void setSize(int x, int y) override {
    if (areaOf(x, y) != area() || !m_ownsPixels) {
      bind(nullptr, 0, 0, true);  // stays empty when there is no memory for the new ones
      if (areaOf(x, y) > 0) m_pixels = new T[areaOf(x, y)];
      preferLargePages(m_pixels, areaOf(x, y) * std::int64_t(sizeof(T)));
    }
    storeSize(x, y);
  }

  // Takes over x * y pixels made elsewhere; with `owns` they are deleted by delete[].
  void bind(T* pixels, int x, int y, bool owns) {
    freePixels();
    m_pixels = pixels, m_ownsPixels = owns;
    storeSize(x, y);
  }

  void* data() override { return m_pixels; }
  const void* data() const override { return m_pixels; }
  T* pixels() { return m_pixels; }
  const T* pixels() const { return m_pixels; }
  T& pixel(int x, int y) { return m_pixels[index(x, y)]; }
  const T& pixel(int x, int y) const { return m_pixels[index(x, y)]; }

 private:
  void freePixels() {
    if (m_ownsPixels) delete[] m_pixels;
  }

  T* m_pixels = nullptr;
  bool m_ownsPixels = true;
};

// An empty image, or null for types without a plain pixel (9 and unknown ones).
Image* imageCreateByType(PixelTypeId type);

// Calls f with the image as what it is, for the plain types.
template <class I, class F>
void visit(I& image, F&& f) {
  const auto as = [&]<class T>(T*) {
    using Typed = std::conditional_t<std::is_const_v<I>, const TypedImage<T>, TypedImage<T>>;
    f(static_cast<Typed&>(image));
  };
  switch (image.pixelTypeId()) {
    case kPixelUChar:
      return as(static_cast<unsigned char*>(nullptr));
    case kPixelByte4:
      return as(static_cast<Byte4*>(nullptr));
    case kPixelUInt:
      return as(static_cast<unsigned int*>(nullptr));
    case kPixelInt4:
      return as(static_cast<Int4*>(nullptr));
    case kPixelHalf4:
      return as(static_cast<FloatPixel4<half>*>(nullptr));
    case kPixelFloat:
      return as(static_cast<float*>(nullptr));
    case kPixelFloat3:
      return as(static_cast<FloatPixel3<float>*>(nullptr));
    case kPixelFloat4:
      return as(static_cast<FloatPixel4<float>*>(nullptr));
    case kPixelDouble3:
      return as(static_cast<FloatPixel3<double>*>(nullptr));
    case kPixelSH10:
      return;
  }
}

template <class>
struct PixelOf;
template <class T>
struct PixelOf<TypedImage<T>> {
  using type = T;
};
// The pixel type of a typed image that `visit` hands over.
template <class I>
using Pixel = typename PixelOf<std::remove_cvref_t<I>>::type;

void fillWhite(Image& image);  // alpha included
void fillBlack(Image& image);
// The same, but large images take no memory for it until they are written.
void fillBlackLater(Image& image);

// A hook for looking at intermediate images. It gets them while debug images are switched on, by
// the environment variable KR_DEBUG_IMAGES.
void setDebugImageFunction(void (*function)(const char* name, const Image* image));
void dumpDebugImage(const char* name, const Image& image);

}  // namespace krImage
