#pragma once

#include <vector>

#include "image/Image.h"
#include "krUtil/values.h"

namespace krUtil {
class Progress;
}

// Environment light on glossy surfaces, after Ramamoorthi and Hanrahan: light and reflectance are
// projected onto spherical harmonics, multiplied, and turned to every normal of a grid. The result,
// a spherical-harmonic reflection map, holds for each normal the light as a function of the viewing
// direction.
//
// The grid has 100 polar angles, t * pi / 100, and 200 azimuths, k * pi / 100. Tables are built on
// first use; loading and freeing the rotation matrices must not run beside anything else here.
namespace krImage {

// Coefficients up to a band; band l, order m stands at l * (l + 1) + m.
template <class T>
struct SphericalHarmonics {
  int order;
  std::vector<T> coefficients;

  explicit SphericalHarmonics(int order)
      : order(order), coefficients(std::size_t(order + 1) * (order + 1)) {}
  T& operator()(int l, int m) { return coefficients[l * (l + 1) + m]; }
  const T& operator()(int l, int m) const { return coefficients[l * (l + 1) + m]; }
};

using LightCoefficients = SphericalHarmonics<FloatPixel3<double>>;
using ReflectanceArray = krUtil::ArrayN<3, FloatPixel3<double>>;

// Loads the rotation matrices from a text file, once; false, with a message, when it is missing or
// doesn't hold every number. The host supplies the file. For each band l = 0..20, and within it for
// each polar angle a = 0..99, it holds two whole numbers that are passed over, then (2 l + 1)^2
// numbers R[i][j], row after row, i and j from -l to l. They turn the basis of basisValue():
// Y(l, i)(T w) = sum over j of R[i][j] Y(l, j)(w), where T turns z towards x by a * pi / 100.
bool initializeReflectance(const char* path, krUtil::Progress* progress);
void finalizeReflectance();

// From a latitude-longitude image of 100 rows to coefficients of order 20.
void computeLightCoeffs(const TypedImage<FloatPixel3<float>>& image, LightCoefficients& light);

// From 100 x 100 x 200 samples (incident and outgoing polar angle, difference of azimuths) to
// 21 x 21 x 21 coefficients, with azimuthal orders up to maxOrder.
void computeBrdfCoeffs(const ReflectanceArray& samples, ReflectanceArray& coefficients,
                       int maxOrder);

// The order at which the reflectance holds 97 % of its energy, and prints what it found.
void computeOrder(const LightCoefficients& light, const ReflectanceArray& coefficients,
                  const FloatPixel3<double>& energy, int& lightOrder, int& brdfOrder);

// Makes the reflection map, 200 x 100. Without rotation matrices nothing happens.
void computeReflectionCoeffs(const LightCoefficients& light, const ReflectanceArray& coefficients,
                             int lightOrder, int brdfOrder, TypedImage<SH10>& map,
                             krUtil::Progress* progress);

// The light toward a viewer, up to a band.
void computeSpecularMap(const TypedImage<SH10>& map, const double* view, int order, double scale,
                        TypedImage<FloatPixel3<float>>& image);

// Grid positions of a direction: its angles in steps of the grid, always on it, and with room for a
// neighbour when they are to be interpolated.
struct GridPosition {
  double polar, azimuth;
  static GridPosition of(double x, double y, double z, bool interpolated = true);
};

// Basis function of band l, order m at a position of the grid.
double basisValue(int l, int m, double polar, double azimuth);

}  // namespace krImage

// Does nothing: a place to stop or to measure at. The steps of the lighting call it with null when
// they begin and with their name when they end.
void checkpoint(const char* label);
