/*
 * Sums the light of environment maps into nine coefficients of spherical harmonics and turns them
 * into a 4 x 4 matrix for each colour channel. `accumulate` adds to `m_coefficients`, so the light
 * of several maps adds up, and the getters read what is there so far. The order of the nine is
 * shared by `accumulate`, which fills them, and `matrixOf`, which picks them by index.
 */
#include "image/Irradiance.h"

#include <algorithm>
#include <numbers>

namespace krImage {

void IrradianceAlg::accumulate(const EnvironmentMap& map) {
  if (!map.image()) return;
  FloatPixel3<double> sums[9] =
      {};  // floats would take no more from the small pixels of large maps
  visit(*map.image(), [&](const auto& image) {
    using T = Pixel<decltype(image)>;
    // For other pixel types the body is empty, so the sums stay zero and the coefficients as they
    // were.
    if constexpr (kIsOneOf<T, FloatPixel3<float>, FloatPixel4<half>>) {
      for (int j = 0; j < image.ySize(); ++j)
        for (int i = 0; i < image.xSize(); ++i) {
          float u, v, omega;
          krLinear::VectorFlt direction;
          image.pixelToCoord(i, j, u, v);
          if (!map.coordToDir(u, v, direction, omega, true)) continue;
          const T& pixel = image.pixel(i, j);
          // With 1 / pi in here the matrices give the light sent back, not the light received. If
          // the omegas add up to 4 pi and all light is 1, l[0] is 4 * 0.282095 = 1.128 and k4 *
          // l[0] is 1.
          const FloatPixel3<float> light = FloatPixel3<float>(pixel.r, pixel.g, pixel.b) *
                                           (omega * std::numbers::inv_pi_v<float>);
          // The matrices take normals as (-x, -y, z), so the basis must use the same signs.
          const float x = -direction.x, y = -direction.y, z = direction.z;
          constexpr float c0 = 0.282095f, c1 = 0.488603f, c2 = 1.092548f, c3 = 0.315392f,
                          c4 = 0.546274f;
          // Band by band, and from order -l to l within a band, hence y, z, x in band 1.
          const float basis[9] = {c0,
                                  c1 * y,
                                  c1 * z,
                                  c1 * x,
                                  c2 * x * y,
                                  c2 * y * z,
                                  c3 * (3 * z * z - 1),
                                  c2 * x * z,
                                  c4 * (x * x - y * y)};
          for (int k = 0; k < 9; ++k)
            sums[k] += FloatPixel3<double>(light.r, light.g, light.b) * basis[k];
        }
    }
  });
  for (int k = 0; k < 9; ++k)
    m_coefficients[k] += FloatPixel3<float>(float(sums[k].r), float(sums[k].g), float(sums[k].b));
}

void IrradianceAlg::getCoefficients(FloatPixel3<float>* nine) const {
  std::copy_n(m_coefficients, 9, nine);
}

void IrradianceAlg::getIrradiance(Irradiance& irradiance) const {
  irradiance.red = matrixOf(&FloatPixel3<float>::r);
  irradiance.green = matrixOf(&FloatPixel3<float>::g);
  irradiance.blue = matrixOf(&FloatPixel3<float>::b);
}

krLinear::ProjMatrix IrradianceAlg::matrixOf(float FloatPixel3<float>::*channel) const {
  constexpr float k1 = 0.429043f, k2 = 0.511664f, k3 = 0.743125f, k4 = 0.886227f, k5 = 0.247708f;
  float l[9];
  for (int i = 0; i < 9; ++i) l[i] = m_coefficients[i].*channel;
  // The matrix is symmetric. The 3 * z * z - 1 of l[6] is split: k3 goes with z * z, and k5 = k3 /
  // 3 is taken from the constant.
  const double values[16] = {k1 * l[8], k1 * l[4],  k1 * l[7], k2 * l[3],
                             k1 * l[4], -k1 * l[8], k1 * l[5], k2 * l[1],
                             k1 * l[7], k1 * l[5],  k3 * l[6], k2 * l[2],
                             k2 * l[3], k2 * l[1],  k2 * l[2], k4 * l[0] - k5 * l[6]};
  return krLinear::ProjMatrix(values);
}

}  // namespace krImage
