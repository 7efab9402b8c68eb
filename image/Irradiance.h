#pragma once

#include "image/EnvironmentMap.h"
#include "krLinear/Matrix.h"

namespace krImage {

// Diffuse light: for a unit normal n, given as (-x, -y, z) of the map's frame, the row (n, 1) times
// a colour's matrix times its transpose is the light that a white surface sends back.
struct Irradiance {
  krLinear::ProjMatrix red{0.0}, green{0.0}, blue{0.0};

  void clear() { *this = {}; }
};

// Projects environment maps onto the first nine spherical harmonics.
class IrradianceAlg {
 public:
  // Adds the light of a map with half or float colours; others have none.
  void accumulate(const EnvironmentMap& map);
  void getCoefficients(FloatPixel3<float>* nine) const;
  void getIrradiance(Irradiance& irradiance) const;

 private:
  krLinear::ProjMatrix matrixOf(float FloatPixel3<float>::*channel) const;

  FloatPixel3<float> m_coefficients[9] = {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0},
                                          {0, 0, 0}, {0, 0, 0}, {0, 0, 0}, {0, 0, 0}};
};

}  // namespace krImage
