/*
 * Times computeLightCoeffs against libsharp on the same noise image and on one thread, with 200
 * projections in each measured run.
 */
#include <libsharp/sharp_cxx.h>
#include <omp.h>

#include <complex>
#include <vector>

#include "image/ReflectionMap.h"
#include "tools/Compare.h"

using namespace krImage;

// Light coefficients of a probe against a general spherical-harmonic transform of the same grid.
int main() {
  omp_set_num_threads(1);
  constexpr int kWidth = 200, kHeight = 100, kOrder = 20;
  TypedImage<FloatPixel3<float>> image(kWidth, kHeight);
  std::vector<double> channels[3];
  for (int i = 0; i < kWidth * kHeight; ++i) {
    // The top eight bits of the product give repeatable noise from 0 to 255; the first three
    // pixels are 0, 158 and 60.
    const float value = float(i * 2654435761u >> 24);
    image.pixels()[i] = FloatPixel3<float>(value);
    for (auto& channel : channels) channel.push_back(value);
  }
  LightCoefficients light(kOrder);

  sharp_cxxjob<double> job;
  job.set_ECP_geometry(kHeight, kWidth);
  job.set_triangular_alm_info(kOrder, kOrder);
  std::vector<std::complex<double>> peer((kOrder + 1) * (kOrder + 2) / 2);
  bench::compare(
      "200 computeLightCoeffs / libsharp", 3,
      [&] {
        for (int i = 0; i < 200; ++i) computeLightCoeffs(image, light);
      },
      [&] {
        // Three transforms a round, since computeLightCoeffs handles all three channels in one
        // call.
        for (int i = 0; i < 200; ++i)
          for (auto& channel : channels) job.map2alm(channel.data(), peer.data(), false);
      });
}
