/*
 * Times `imageBlur` and `resize` against their OpenCV counterparts on the same pixels. For a fair
 * match, the blur's kernel is measured first and its standard deviation handed to the Gaussian.
 * Each pair goes to `bench::compare` with a bound.
 */
#include <cmath>
#include <opencv2/imgproc.hpp>
#include <string>

#include "image/ImageConvert.h"
#include "image/ImageFilter.h"
#include "tools/Compare.h"

using namespace krImage;

namespace {

constexpr int kSize = 4096;

// The standard deviation of the four boxes' kernel.
double deviationOf(int radius) {
  // The line is long enough that no box around the centre is cut at an end.
  TypedImage<float> line(8 * radius + 1, 1), blurred;
  fillBlack(line);
  const int centre = 4 * radius;
  line.pixel(centre, 0) = 1;
  imageBlur(line, blurred, radius, false, false);
  // The weights add up to 1 and lie evenly around the centre, so the sum needs no division. Radius
  // 10 gives 200 / 30, a deviation of about 2.58.
  double variance = 0;
  for (int x = 0; x < line.xSize(); ++x)
    variance += blurred.pixel(x, 0) * (x - centre) * (x - centre);
  return std::sqrt(variance);
}

template <class T>
void compareBlur(const char* name, int cvType, int radius, double atMost) {
  TypedImage<T> image(kSize, kSize), out;
  auto* channels =
      reinterpret_cast<std::conditional_t<sizeof(T) == 1, unsigned char, float>*>(image.pixels());
  for (std::int64_t i = 0; i < image.area() * (sizeof(T) == 1 ? 1 : 3); ++i)
    channels[i] = static_cast<unsigned char>(i * 2654435761u >> 24);
  // Wraps the image's memory without a copy, so `image` must outlive it.
  const cv::Mat peer(kSize, kSize, cvType, image.pixels());
  cv::Mat peerOut;
  const double deviation = deviationOf(radius);
  bench::compare((name + std::string(", radius ") + std::to_string(radius)).c_str(), atMost,
                 [&] { imageBlur(image, out, radius, false, false); },
                 [&] { cv::GaussianBlur(peer, peerOut, cv::Size(), deviation); }, 3);
}

}  // namespace

int main() {
  // The blur and resize here run on the calling thread alone, so OpenCV gets one too.
  cv::setNumThreads(1);
  compareBlur<unsigned char>("blur 8 bits / OpenCV", CV_8UC1, 10, 2);
  compareBlur<unsigned char>("blur 8 bits / OpenCV", CV_8UC1, 50, 1);
  compareBlur<FloatPixel3<float>>("blur float3 / OpenCV", CV_32FC3, 10, 2);
  compareBlur<FloatPixel3<float>>("blur float3 / OpenCV", CV_32FC3, 50, 1);

  TypedImage<FloatPixel3<float>> image(kSize, kSize);
  fillWhite(image);
  const cv::Mat peer(kSize, kSize, CV_32FC3, image.pixels());
  cv::Mat peerOut;
  bench::compare(
      "bilinear resize float3 / OpenCV", 2,
      [&] { kr::Reference<Image>(resize(image, 3000, 3000, true)); },
      [&] { cv::resize(peer, peerOut, cv::Size(3000, 3000), 0, 0, cv::INTER_LINEAR); });
}
