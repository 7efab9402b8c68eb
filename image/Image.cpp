/*
 * Holds the parts of images that need no template: finding the pixel under a coordinate, creating
 * an image for a type number, filling with white or black, and a hook for debug pictures. Large
 * pixel memory goes through madvise, on the whole pages that pagesOf finds. Other fills go through
 * visit and so reach just the plain pixel types.
 */
#include "image/Image.h"

#include <sys/mman.h>

#include <atomic>
#include <cstdlib>
#include <span>

#include "krLinear/tolerances.h"

namespace krImage {

void Image::coordToPixel(float u, float v, int& x, int& y) const {
  // Scaled a little below 1, u = 1 on a width of 256 ends just under 256 and is cut to 255.
  const float below1 = 1 - krLinear::epsilonTolFlt;
  x = int(u * below1 * float(m_xSize)), y = int(v * below1 * float(m_ySize));
}

namespace {

// The whole pages within a piece of memory; none when it isn't worth a call to the system.
std::span<char> pagesOf(void* memory, std::int64_t bytes) {
  constexpr std::int64_t kPage = 4096, kLarge = 4 << 20;
  if (bytes < kLarge) return {};
  const auto address = reinterpret_cast<std::intptr_t>(memory);
  // Rounds inwards, to keep off bytes that belong to others: from address 4100 the first whole
  // page is at 8192.
  const auto begin = (address + kPage - 1) / kPage * kPage, end = (address + bytes) / kPage * kPage;
  return {reinterpret_cast<char*>(begin), std::size_t(end - begin)};
}

}  // namespace

void Image::preferLargePages(void* memory, std::int64_t bytes) {
  const std::span<char> pages = pagesOf(memory, bytes);
  if (!pages.empty()) madvise(pages.data(), pages.size(), MADV_HUGEPAGE);
}

Image* imageCreateByType(PixelTypeId type) {
  // A new pixel type needs a case here and in visit.
  switch (type) {
    case kPixelUChar:
      return new TypedImage<unsigned char>;
    case kPixelByte4:
      return new TypedImage<Byte4>;
    case kPixelUInt:
      return new TypedImage<unsigned int>;
    case kPixelInt4:
      return new TypedImage<Int4>;
    case kPixelHalf4:
      return new TypedImage<FloatPixel4<half>>;
    case kPixelFloat:
      return new TypedImage<float>;
    case kPixelFloat3:
      return new TypedImage<FloatPixel3<float>>;
    case kPixelFloat4:
      return new TypedImage<FloatPixel4<float>>;
    case kPixelDouble3:
      return new TypedImage<FloatPixel3<double>>;
    case kPixelSH10:
      break;
  }
  return nullptr;
}

namespace {

void fill(Image& image, bool white) {
  // White is 255 for integer pixels, even wide ones, and 1 for the others.
  visit(image, [&](auto& typed) {
    using T = Pixel<decltype(typed)>;
    T value;
    if constexpr (kIsOneOf<T, Byte4, Int4>)
      value = white ? T(255, 255, 255, 255) : T(0, 0, 0, 0);
    else if constexpr (std::is_integral_v<T>)
      value = white ? 255 : 0;
    else
      value = T(white ? 1.0f : 0.0f);
    std::fill_n(typed.pixels(), typed.area(), value);
  });
}

std::atomic<void (*)(const char*, const Image*)> sDebugImageFunction = nullptr;

}  // namespace

void fillWhite(Image& image) { fill(image, true); }
void fillBlack(Image& image) { fill(image, false); }

void fillBlackLater(Image& image) {
  char* const begin = static_cast<char*>(image.data());
  char* const end = begin + image.area() * image.sizeofPixel();
  const std::span<char> pages = pagesOf(begin, end - begin);
  // The system gives zeros for pages that it has taken back.
  if (pages.empty() || madvise(pages.data(), pages.size(), MADV_DONTNEED) != 0)
    return fillBlack(image);
  // The pages cover only the middle; the bytes before and after them still hold old pixels. Zero
  // bytes are black in each plain type, as a float 0 has no bits set.
  std::fill(begin, pages.data(), 0);
  std::fill(pages.data() + pages.size(), end, 0);
}

void setDebugImageFunction(void (*function)(const char* name, const Image* image)) {
  sDebugImageFunction = function;
}

void dumpDebugImage(const char* name, const Image& image) {
  // Read once, on the first call; the value doesn't matter, so even 0 switches it on.
  static const bool sSwitchedOn = std::getenv("KR_DEBUG_IMAGES") != nullptr;
  // Loaded once, so that the test and the call use the same function even if another thread
  // changes it.
  const auto function = sDebugImageFunction.load();
  if (sSwitchedOn && function) function(name, &image);
}

}  // namespace krImage
