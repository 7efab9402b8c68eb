/*
 * Projects an environment image and reflectance samples onto spherical harmonics, multiplies the
 * two for a grid of normals, and evaluates the resulting map for one view. Both projections sum
 * over azimuths first and over polar angles afterwards, which saves a full double sum for each
 * coefficient. Cosines, sines and Legendre values come from one table that the steps share. The
 * rotation matrices in sRotations have to be loaded by initializeReflectance() before
 * computeReflectionCoeffs() can fill a map; computeSpecularMap() then needs only that map and the
 * table.
 */
#include "image/ReflectionMap.h"

#include <charconv>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <memory>
#include <numbers>
#include <string>

#include "krUtil/Progress.h"
#include "krUtil/ThreadPool.h"

void checkpoint(const char*) {}

namespace krImage {
namespace {

using Double3 = FloatPixel3<double>;

constexpr int kBands = 21, kRows = 100, kColumns = 200, kViewBands = 11;
// One step serves both angles: 100 of them cover pi from pole to pole, and 200 cover the full
// circle of azimuths.
constexpr double kStep = std::numbers::pi / 100;
constexpr double kSqrt2 = std::numbers::sqrt2;
// That of the basis functions always had eight digits, and maps stay equal to those made before.
constexpr double kBasisSqrt2 = 1.4142136;

struct Tables {
  double cosTheta[kRows], sinTheta[kRows];
  double cosPhi[kColumns], sinPhi[kColumns];
  double legendre[kBands][kBands][kRows];  // orthonormal, of band l, order m; 0 for m > l

  Tables() : legendre{} {
    for (int t = 0; t < kRows; ++t)
      cosTheta[t] = std::cos(t * kStep), sinTheta[t] = std::sin(t * kStep);
    for (int k = 0; k < kColumns; ++k)
      cosPhi[k] = std::cos(k * kStep), sinPhi[k] = std::sin(k * kStep);
    double norm = std::sqrt(1 / (4 * std::numbers::pi));
    for (int m = 0; m < kBands; ++m) {
      // Gives 0.2821 for m = 0 and -0.3455 for m = 1; the sign alternates with the order. It
      // belongs to the basis, so the rotation matrices must have been made with the same sign.
      if (m > 0) norm *= -std::sqrt((2.0 * m + 1) / (2 * m));
      for (int t = 0; t < kRows; ++t) {
        const double x = cosTheta[t];
        double before = 0, value = norm * std::pow(sinTheta[t], m);
        legendre[m][m][t] = value;
        // Climbs from band m upwards by a three-term recurrence. At l = m + 1 the factor of
        // `before` is zero, so no band below m is needed.
        for (int l = m + 1; l < kBands; ++l) {
          const double l2 = l * l, m2 = m * m;
          const double next =
              std::sqrt((4 * l2 - 1) / (l2 - m2)) * x * value -
              std::sqrt((2.0 * l + 1) * ((l - 1) * (l - 1) - m2) / ((2.0 * l - 3) * (l2 - m2))) *
                  before;
          before = value, value = next;
          legendre[l][m][t] = value;
        }
      }
    }
  }
};

const Tables& tables() {
  // Never freed, so it stays usable while other static objects are destroyed. Initialization of a
  // local static is guarded by the language, so the threads of CreateSHRM may come here together.
  static const Tables& sTables = *new Tables;
  return sTables;
}

// For each polar angle and band a matrix of 2l + 1 rows, stored by columns.
class Rotations {
 public:
  Rotations() : m_values(std::size_t(kRows) * offset(kBands)) {}
  double* column(int row, int l, int j) {
    return &m_values[std::size_t(row) * offset(kBands) + offset(l) + (j + l) * (2 * l + 1)];
  }

 private:
  // Sum of (2k + 1)^2 for k < l: offset(2) = 2 * 3 * 5 / 3 = 10 = 1 + 9, and offset(21) = 12341 is
  // the room that one polar angle takes.
  static int offset(int l) { return l * (2 * l - 1) * (2 * l + 1) / 3; }  // of the bands before

  std::vector<double> m_values;
};
std::unique_ptr<Rotations> sRotations;

// The numbers of a text, wherever the process lives: always with a decimal point.
class NumberReader {
 public:
  explicit NumberReader(const std::string& text) : m_at(text.data()), m_end(m_at + text.size()) {}
  bool read(double& value) {
    while (m_at != m_end && (*m_at == ' ' || (*m_at >= '\t' && *m_at <= '\r'))) ++m_at;
    if (m_at != m_end && *m_at == '+') ++m_at;
    const auto [end, error] = std::from_chars(m_at, m_end, value);
    m_at = end;
    // from_chars also accepts inf and nan, which would spread through later sums, so they count as
    // failures. After an error `value` may be unset, hence the error is tested first.
    return error == std::errc() && std::isfinite(value);
  }

 private:
  const char* m_at;
  const char* m_end;
};

// Reads in file order, band before polar angle and row before column, while column() stores by
// polar angle and column. A failure leaves the matrices partly filled, so the caller must discard
// them. Text after the last number is not looked at.
bool readRotations(const char* path, Rotations& rotations, krUtil::Progress* progress) {
  std::ifstream file(path, std::ios::binary);
  if (!file) return false;
  const std::string text{std::istreambuf_iterator<char>(file), {}};
  NumberReader numbers(text);
  for (int l = 0; l < kBands; ++l) {
    if (progress && l % 2 == 0) progress->set(l / double(kBands - 1));
    for (int a = 0; a < kRows; ++a) {
      double value;
      for (int i = 0; i < 2; ++i)  // two numbers that say what follows
        if (!numbers.read(value)) return false;
      for (int i = -l; i <= l; ++i)
        for (int j = -l; j <= l; ++j)
          if (!numbers.read(rotations.column(a, l, j)[i + l])) return false;
    }
  }
  if (progress) progress->set(1);
  return true;
}

}  // namespace

bool initializeReflectance(const char* path, krUtil::Progress* progress) {
  if (sRotations) return true;
  checkpoint(nullptr);
  // Filled apart and handed over only when complete, so after a failure sRotations stays null and
  // loading can be tried again.
  auto rotations = std::make_unique<Rotations>();
  if (!readRotations(path, *rotations, progress)) {
    std::printf("Failed to load spherical harmonic matrix file %s.\n", path);
    return false;
  }
  sRotations = std::move(rotations);
  checkpoint("spherical harmonics setup");
  return true;
}

void finalizeReflectance() { sRotations.reset(); }

namespace {

// Sums of eight at a time, or each would wait for the last.
double dot(const double* a, const double* b, int n) {
  double sums[8] = {};
  int i = 0;
  for (; i + 8 <= n; i += 8)
    for (int k = 0; k < 8; ++k) sums[k] += a[i + k] * b[i + k];
  for (; i < n; ++i) sums[0] += a[i] * b[i];
  return ((sums[0] + sums[1]) + (sums[2] + sums[3])) + ((sums[4] + sums[5]) + (sums[6] + sums[7]));
}

}  // namespace

// First every row against cosines and sines, then those sums against the polar functions.
void computeLightCoeffs(const TypedImage<FloatPixel3<float>>& image, LightCoefficients& light) {
  const int width = image.xSize();
  if (image.ySize() != kRows || width < 1 || light.order != kBands - 1) return;
  checkpoint(nullptr);
  const Tables& table = tables();
  std::vector<double> waves(std::size_t(2) * kBands * width);  // cosine and sine of each order
  for (int k = 0; k < width; ++k) {
    const double phi = 2 * std::numbers::pi * k / width;
    const double cosine = std::cos(phi), sine = std::sin(phi);
    double c = 1, s = 0;
    for (int m = 0; m < kBands; ++m) {
      waves[std::size_t(2 * m) * width + k] = c, waves[std::size_t(2 * m + 1) * width + k] = s;
      const double next = c * cosine - s * sine;
      s = s * cosine + c * sine, c = next;
    }
  }

  double rows[3][2 * kBands][kRows];
  std::vector<double> row(width);
  for (int t = 0; t < kRows; ++t) {
    // The area of a pixel on the unit sphere. The image may have a width other than 200, so the
    // azimuth step comes from the width and not from kStep.
    const double weight = kStep * (2 * std::numbers::pi / width) * table.sinTheta[t];
    const float* from = &image.pixel(0, t).r;
    for (int c = 0; c < 3; ++c) {
      for (int k = 0; k < width; ++k) row[k] = from[3 * k + c] * weight;
      for (int wave = 0; wave < 2 * kBands; ++wave)
        rows[c][wave][t] = dot(row.data(), &waves[std::size_t(wave) * width], width);
    }
  }
  for (int l = 0; l < kBands; ++l)
    for (int m = -l; m <= l; ++m) {
      // Even waves are cosines and odd ones sines: m = 3 reads wave 6, m = -3 reads wave 7.
      const int order = std::abs(m), wave = 2 * order + (m < 0);
      const double* polar = table.legendre[l][order];
      light(l, m) = Double3(dot(polar, rows[0][wave], kRows), dot(polar, rows[1][wave], kRows),
                            dot(polar, rows[2][wave], kRows)) *
                    (m ? kSqrt2 : 1);
    }
  checkpoint("lighting coeffs");
}

void computeBrdfCoeffs(const ReflectanceArray& samples, ReflectanceArray& coefficients,
                       int maxOrder) {
  if (samples.size(0) != kRows || samples.size(1) != kRows || samples.size(2) != kColumns ||
      coefficients.size(0) != kBands || coefficients.size(1) != kBands ||
      coefficients.size(2) != kBands)
    return;
  checkpoint(nullptr);
  const Tables& table = tables();
  // Orders above maxOrder are not written, nor are entries whose band l or p is below m; they keep
  // what the array held before.
  const int orders = std::clamp(maxOrder + 1, 0, kBands);

  // The cosine series over the azimuths of each pair of polar angles.
  ReflectanceArray series(orders, kRows, kRows);
  const double seriesScale = std::sqrt(std::numbers::pi) * kStep;
  for (int i = 0; i < kRows; ++i)
    for (int j = 0; j < kRows; ++j)
      for (int m = 0; m < orders; ++m) {
        const Double3* sample = &samples(i, j, 0);
        Double3 sum(0);
        for (int n = 0, turn = 0; n < kColumns; ++n) {
          sum += sample[n] * table.cosPhi[turn];
          // Keeps turn at m * n modulo 200. One subtraction is enough because m is at most 20: for
          // m = 20 the index runs 0, 20, up to 180, and is back at 0 for n = 10.
          turn += m;
          if (turn >= kColumns) turn -= kColumns;
        }
        series(m, i, j) = sum * seriesScale;
      }

  for (int m = 0; m < orders; ++m) {
    const double basisScale = m ? kBasisSqrt2 : 1;
    for (int p = m; p < kBands; ++p) {
      // Holds the sum over outgoing angles, made once for each p, so that each l below costs 100
      // terms instead of 10000.
      Double3 byIncident[kRows];
      for (int i = 0; i < kRows; ++i) {
        Double3 sum(0);
        for (int j = 0; j < kRows; ++j)
          sum += series(m, i, j) * (table.legendre[p][m][j] * table.sinTheta[j]);
        byIncident[i] = sum * (kStep * basisScale);
      }
      for (int l = m; l < kBands; ++l) {
        Double3 sum(0);
        for (int i = 0; i < kRows; ++i)
          sum += byIncident[i] * (table.legendre[l][m][i] * table.sinTheta[i]);
        // Apart from the three grid steps, order 0 is scaled by sqrt(2 pi) in all, and the others
        // by about 2 sqrt(pi), as kBasisSqrt2 enters twice.
        coefficients(l, p, m) = sum * (kStep * basisScale * (m ? 1 : kSqrt2));
      }
    }
  }
  checkpoint("brdf coeffs");
}

void computeOrder(const LightCoefficients& light, const ReflectanceArray& coefficients,
                  const FloatPixel3<double>& energy, int& lightOrder, int& brdfOrder) {
  checkpoint(nullptr);
  Double3 sum(0);
  int orders[3] = {};
  // The sum runs on from band to band, so the share at view band l counts all bands up to it. k
  // starts at p because a band below its order has no coefficient.
  for (int l = 0; l < kViewBands; ++l)
    for (int p = 0; p <= l; ++p)
      for (int k = p; k < kBands; ++k) {
        const Double3& value = coefficients(k, l, p);
        sum += value * value;
        const Double3 share = sum / energy;
        const double shares[3] = {share.r, share.g, share.b};
        for (int c = 0; c < 3; ++c)
          if (orders[c] == 0 && shares[c] > 0.97) orders[c] = l;
      }
  const int highest = std::max({orders[0], orders[1], orders[2]});
  brdfOrder = highest ? highest : kViewBands - 1;
  lightOrder = kBands - 1;

  Double3 lightSum(0);
  for (const Double3& value : light.coefficients) lightSum += value * value;
  const Double3 percent = sum / energy * 100;
  std::printf("Light coefficient norm is %lf %lf %lf\n", lightSum.r, lightSum.g, lightSum.b);
  std::printf("lightOrder is %d %d %d\n", lightOrder, lightOrder, lightOrder);
  std::printf("BRDF coefficient norm is %lf %lf %lf\n", sum.r, sum.g, sum.b);
  std::printf("Percentage accuracy is %lf %lf %lf\n", percent.r, percent.g, percent.b);
  std::printf("brdfOrder is %d %d %d\n", orders[0], orders[1], orders[2]);
  checkpoint("order analysis");
}

namespace {

// Turns the product of light and reflectance to the normals of the grid, a slice of rows on each
// thread.
class CreateSHRM : public krUtil::ThreadedAlg {
 public:
  CreateSHRM(const LightCoefficients& light, const ReflectanceArray& coefficients, int lightOrder,
             TypedImage<SH10>& map)
      : m_light(light), m_coefficients(coefficients), m_lightOrder(lightOrder), m_map(map) {}

  void execute(int thread, int numThreads) override {
    // The first `rest` threads take one row more. With 8 threads, slice is 12 and rest is 4:
    // threads 0 to 3 take 13 rows each, and thread 4 begins at 4 * 12 + 4 = 52. No row goes to two
    // threads, so the map needs no lock.
    const int slice = kRows / numThreads, rest = kRows % numThreads;
    const int begin = thread * slice + std::min(thread, rest);
    for (int row = begin; row < begin + slice + (thread < rest); ++row)
      for (int p = 0; p < kViewBands; ++p)
        for (int q = -p; q <= p; ++q) fill(row, p, q);
  }

 private:
  // One coefficient of all normals of a row: a Fourier series in their azimuth.
  void fill(int row, int p, int q) {
    // These sums don't depend on the azimuth, so they are made once and serve all 200 normals of
    // the row. With |q| above the light order they stay empty, and the coefficient becomes 0.
    double cosine[kBands][3] = {}, sine[kBands][3] = {};
    const int order = std::abs(q);
    const double scale = std::sqrt(std::numbers::pi) * (q ? 1 : kSqrt2);
    for (int l = order; l <= m_lightOrder; ++l) {
      const Double3 reflectance = m_coefficients(l, p, order) * scale;
      const double* turned = sRotations->column(row, l, q) + l;
      for (int m = -l; m <= l; ++m) {
        const Double3 value = m_light(l, m) * reflectance;
        // Turning about the z axis mixes m with -m. For m = 2 the cosine sum takes R[2][q] and the
        // sine sum -R[-2][q]; for m = -2 they take R[-2][q] and R[2][q]. For m = 0 the sine part
        // has no effect, as it is later multiplied by sin 0.
        const double u = turned[m], v = m < 0 ? turned[-m] : -turned[-m];
        const int k = std::abs(m);
        cosine[k][0] += value.r * u, cosine[k][1] += value.g * u, cosine[k][2] += value.b * u;
        sine[k][0] += value.r * v, sine[k][1] += value.g * v, sine[k][2] += value.b * v;
      }
    }
    const Tables& table = tables();
    const int index = p * (p + 1) + q;
    for (int b = 0; b < kColumns; ++b) {
      Double3 sum(0);
      for (int k = 0, turn = 0; k <= m_lightOrder; ++k) {
        const double c = table.cosPhi[turn], s = table.sinPhi[turn];
        sum.r += sine[k][0] * s + cosine[k][0] * c;
        sum.g += sine[k][1] * s + cosine[k][1] * c;
        sum.b += sine[k][2] * s + cosine[k][2] * c;
        turn += b;
        if (turn >= kColumns) turn -= kColumns;
      }
      m_map.pixel(b, row).coefficients[index] = sum;
    }
  }

  const LightCoefficients& m_light;
  const ReflectanceArray& m_coefficients;
  int m_lightOrder;
  TypedImage<SH10>& m_map;
};

}  // namespace

void computeReflectionCoeffs(const LightCoefficients& light, const ReflectanceArray& coefficients,
                             int lightOrder, int /*brdfOrder*/, TypedImage<SH10>& map,
                             krUtil::Progress* progress) {
  if (!sRotations) return;
  checkpoint(nullptr);
  if (progress) progress->set(0.5);
  map.setSize(kColumns, kRows);
  checkpoint("convolution");
  // The clamp keeps fill() within its arrays of 21 orders. The light must have coefficients up to
  // the order passed here.
  CreateSHRM create(light, coefficients, std::clamp(lightOrder, 0, kBands - 1), map);
  krUtil::ThreadPool::get()->execute(create);
  checkpoint("create shrm");
  if (progress) progress->set(0.75), progress->set(0.9);
  checkpoint("warped shrm");
}

GridPosition GridPosition::of(double x, double y, double z, bool interpolated) {
  double azimuth = std::atan2(y, x);
  if (azimuth < 0) azimuth += 2 * std::numbers::pi;
  const double rest = interpolated ? 1.0001 : 0.0001;  // an undefined angle gives the last place
  // The limit stands first because std::min returns its first argument when the other is NaN. With
  // interpolation the pole at z = -1 moves from 100 to 98.9999, so rows 98 and 99 are read. The
  // direction must have unit length, since z is taken as a cosine.
  return {std::min(kRows - rest, std::acos(std::clamp(z, -1.0, 1.0)) / kStep),
          std::min(kColumns - rest, azimuth / kStep)};
}

double basisValue(int l, int m, double polar, double azimuth) {
  const Tables& table = tables();
  const auto between = [](const double* values, int i, double share, int step, int n) {
    // The step lets one table serve all orders: order 3 at azimuth 70.25 reads places 210 % 200 =
    // 10 and 213 % 200 = 13, with shares 0.75 and 0.25. Wrapping suits azimuths only, so a
    // fractional polar position must lie below 99.
    const double value = values[i * step % n];
    return share < 0.0001 ? value : (1 - share) * value + share * values[(i + 1) * step % n];
  };
  const int t = int(polar), k = int(azimuth), order = std::abs(m);
  const double value =
      between(table.legendre[l][order], t, polar - t, 1, kRows) *
      between(m < 0 ? table.sinPhi : table.cosPhi, k, azimuth - k, order, kColumns);
  return m ? value * kBasisSqrt2 : value;
}

void computeSpecularMap(const TypedImage<SH10>& map, const double* view, int order, double scale,
                        TypedImage<FloatPixel3<float>>& image) {
  checkpoint(nullptr);
  const GridPosition position = GridPosition::of(view[0], view[1], view[2]);
  // The view is the same for all normals, so the basis is evaluated once. The loops fill it in the
  // order p * (p + 1) + q, which is that of the stored coefficients.
  double basis[kViewBands * kViewBands];
  int count = 0;
  for (int p = 0; p <= std::min(order, kViewBands - 1); ++p)
    for (int q = -p; q <= p; ++q)
      basis[count++] = basisValue(p, q, position.polar, position.azimuth);

  image.setSize(map.xSize(), map.ySize());
  const SH10* from = map.pixels();
  for (FloatPixel3<float>*to = image.pixels(), *end = to + image.area(); to != end; ++to, ++from) {
    // A series cut off at some band can dip below zero, so negative sums become black.
    Double3 sum(0);
    for (int i = 0; i < count; ++i) sum += from->coefficients[i] * basis[i];
    *to = {float(std::max(sum.r, 0.0) * scale), float(std::max(sum.g, 0.0) * scale),
           float(std::max(sum.b, 0.0) * scale)};
  }
  checkpoint("view-dependent texture");
}

}  // namespace krImage
