/*
 * Checks the diffuse and specular light computation against integrals known in closed form, and
 * the probe and cache rules of ImageBasedLighting. The inputs are white images or low-order
 * polynomials of a cosine, for which the expected numbers can be worked out by hand. Tests that
 * need rotation matrices write them to a temporary file through RotationFile, load them with
 * initializeReflectance and free them when the file object goes. The loaded matrices and the
 * thread pool are global, so each test has to put them back.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>

#include "image/ImageBasedLighting.h"
#include "image/ImageConvert.h"
#include "krUtil/ThreadPool.h"

namespace krImage {
namespace {

using Float3 = FloatPixel3<float>;
using Double3 = FloatPixel3<double>;

// The proportions choose the kind of map: 200 by 100 is latitude-longitude, 96 by 128 a vertical
// cross, 64 by 64 a sphere, and 70 by 30 is none of them.
kr::Reference<TypedImage<Float3>> whiteProbe(int width, int height) {
  kr::Reference image(new TypedImage<Float3>(width, height));
  fillWhite(*image);
  return image;
}

// An entry of a true rotation matrix, by projecting the turned basis function on a coarse grid.
double rotationEntry(int l, int i, int j, int a) {
  const double step = M_PI / 100, c = std::cos(a * step), s = std::sin(a * step);
  double sum = 0;
  // The 25 rows lie at the middle of cells 4 steps high, and the 10 columns are 20 steps apart.
  // Ten columns suffice for bands up to 2, where the product of two basis functions has an azimuth
  // frequency of at most 4.
  for (int t = 2; t < 100; t += 4)
    for (int k = 0; k < 200; k += 20) {
      const double r = std::sin(t * step), x = r * std::cos(k * step), z = std::cos(t * step);
      // Turns the direction about the y axis by a * 1.8 degrees. For a = 50, c is 0 and s is 1, so
      // (0, 0, 1) becomes (1, 0, 0).
      const GridPosition to =
          GridPosition::of(x * c + z * s, r * std::sin(k * step), z * c - x * s);
      sum += basisValue(l, i, to.polar, to.azimuth) * basisValue(l, j, t, k) * r;
    }
  // The area of one cell in angles; the factor r in the sum supplies the sine of the polar angle
  // that makes it a solid angle.
  return sum * 4 * step * 20 * step;
}

// Rotations that turn the bands below `trueBands` and leave the others.
class RotationFile {
 public:
  // Writes for each band and each of 100 angles a line with both numbers, then (2l + 1)^2 entries.
  // That is 12341 entries for each angle, and a true one costs 250 samples, so only a few bands
  // are worth turning.
  explicit RotationFile(int trueBands = 0) {
    std::string text;
    for (int l = 0; l <= 20; ++l)
      for (int a = 0; a < 100; ++a) {
        text += std::to_string(l) + " " + std::to_string(a) + "\n";
        for (int i = -l; i <= l; ++i)
          for (int j = -l; j <= l; ++j)
            text += l < trueBands ? std::to_string(rotationEntry(l, i, j, a)) + " "
                    : i == j      ? "1.0 "
                                  : "0 ";
      }
    write(text);
  }
  // Frees the loaded matrices too, so that they don't carry over into the next test.
  ~RotationFile() {
    finalizeReflectance();
    std::filesystem::remove(path);
  }
  // The temporary stream closes at the end of the statement, so the file is complete before
  // anything reads it. Earlier content is replaced.
  void write(const std::string& text) const { std::ofstream(path) << text; }
  // With identity matrices in the last band, the 100 bytes hold its last 48 values, so the final
  // matrix is incomplete.
  void cut() const { std::filesystem::resize_file(path, std::filesystem::file_size(path) - 100); }

  // Initialized before the constructor body runs, which already writes to it. The name differs
  // only by process, so two objects alive at once would share one file.
  const std::string path =
      std::filesystem::temp_directory_path() / ("rotations" + std::to_string(getpid()));
};

TEST(Irradiance, OfWhiteLightIsWhite) {
  const auto probe = whiteProbe(200, 100);
  const kr::Reference<EnvironmentMap> map(newEnvironmentMap(*probe));
  IrradianceAlg alg;
  alg.accumulate(*map);
  Irradiance irradiance;
  alg.getIrradiance(irradiance);
  for (const krLinear::HPoint& n :
       {krLinear::HPoint(0, 0, 1, 1), krLinear::HPoint(0.6, 0.8, 0, 1)}) {
    // Evaluates n * M * n with w = 1. The matrices are scaled so that light of 1 from everywhere
    // gives 1, not pi.
    const krLinear::HPoint m = n * irradiance.green;
    EXPECT_NEAR(m.x * n.x + m.y * n.y + m.z * n.z + m.w, 1, 0.01);
  }

  // The map refers to the same image, so it sees the change without being made anew.
  for (int y = 0; y < 90; ++y)  // only light from above stays
    std::fill_n(&probe->pixel(0, y), 200, Float3(0));
  IrradianceAlg above;
  above.accumulate(*map);
  Float3 nine[9];
  above.getCoefficients(nine);
  EXPECT_GT(nine[2].r, 0);
  EXPECT_GT(nine[6].r, 0);
}

TEST(Irradiance, LargeMapsKeepTheirSmallPixels) {
  const auto probe = whiteProbe(2048, 1024);
  IrradianceAlg alg;
  alg.accumulate(*kr::Reference<EnvironmentMap>(newEnvironmentMap(*probe)));
  Float3 nine[9];
  alg.getCoefficients(nine);
  // The constant basis function is 0.282095. Its integral over the sphere is 4 * pi times that,
  // and the scaling by 1 / pi leaves about 1.12838. The narrow tolerance shows whether the tiny
  // contributions of over two million pixels get lost.
  EXPECT_NEAR(nine[0].r, 4 * 0.282095, 1e-5);
}

TEST(ReflectionMap, LightCoefficients) {
  LightCoefficients light(20);
  const auto probe = whiteProbe(200, 100);
  computeLightCoeffs(*probe, light);
  // Here nothing is divided by pi: 4 * pi * 0.282095 is the square root of 4 * pi, about 3.545.
  EXPECT_NEAR(light(0, 0).r, std::sqrt(4 * M_PI), 1e-3);
  for (int i = 1; i < 441; ++i) EXPECT_NEAR(light.coefficients[i].g, 0, 0.01) << i;

  // A basis function has itself as its only coefficient.
  for (const auto& [l, m] : {std::pair(3, 2), std::pair(5, -4)}) {
    for (int y = 0; y < 100; ++y)
      for (int x = 0; x < 200; ++x) probe->pixel(x, y) = Float3(float(basisValue(l, m, y, x)));
    computeLightCoeffs(*probe, light);
    EXPECT_NEAR(light(l, m).b, 1, 1e-3);
    EXPECT_NEAR(light(l, -m).b, 0, 1e-6);
    // Same azimuth part and same symmetry about the equator, so only the right weight for each row
    // makes this vanish.
    EXPECT_NEAR(light(l + 2, m).b, 0, 1e-3);
  }
}

// Reflects 1 + cos of the first angle, whatever the other two are. An energy of 0 makes it an
// unusable function.
struct Cosine : ReflectanceFunction {
  explicit Cosine(int key, double energy = 1) : energy(energy) { setKey(key); }
  void sampleBrdf(ReflectanceArray& samples, Double3& reference) const override {
    for (int i = 0; i < 100; ++i)
      for (int j = 0; j < 100; ++j)
        for (int n = 0; n < 200; ++n) samples(i, j, n) = Double3(1 + std::cos(i * M_PI / 100));
    reference = Double3(energy);
  }
  double energy;
};

// Runs eight slices in reverse order on the calling thread, so a result that depends on the
// slicing or its order shows up every time.
class EightSlices : public krUtil::ThreadPool {
 public:
  EightSlices() : ThreadPool(8) { install(this); }
  ~EightSlices() override { install(nullptr); }
  void execute(krUtil::ThreadedChunkAlg& alg) override { getSingleThreadedPool()->execute(alg); }
  void execute(krUtil::ThreadedAlg& alg) override {
    alg.initialize(8);
    for (int i = 0; i < 8; ++i) alg.execute(7 - i, 8);
    alg.finalize();
  }
};

TEST(ReflectionMap, LightTimesReflectanceOverTheSphere) {
  const RotationFile file;
  ASSERT_TRUE(initializeReflectance(file.path.c_str(), nullptr));
  LightCoefficients light(20);
  light(0, 0) = Double3(std::sqrt(4 * M_PI));      // 1 from everywhere
  light(1, 0) = Double3(std::sqrt(4 * M_PI / 3));  // and the cosine
  ReflectanceArray samples(100, 100, 200), coefficients(21, 21, 21);
  Double3 energy(0);
  Cosine(1).sampleBrdf(samples, energy);
  computeBrdfCoeffs(samples, coefficients, 10);

  TypedImage<SH10> map, sliced;
  computeReflectionCoeffs(light, coefficients, 20, 10, map, nullptr);
  {
    EightSlices pool;
    computeReflectionCoeffs(light, coefficients, 20, 10, sliced, nullptr);
  }
  for (int i = 0; i < map.area(); ++i)
    ASSERT_EQ(map.pixels()[i].coefficients[0], sliced.pixels()[i].coefficients[0]);

  TypedImage<Float3> image;
  constexpr double kView[3] = {0.6, 0, 0.8};
  computeSpecularMap(map, kView, 10, 1, image);
  // The integral of (1 + cos) * (1 + cos).
  for (const int x : {0, 57}) EXPECT_NEAR(image.pixel(x, 30).g, 4 * M_PI * 4 / 3, 0.02);
  // A view that isn't a number must still give finite pixels.
  const double undefined[3] = {std::nan(""), 0, 1};
  computeSpecularMap(map, undefined, 10, 1, image);
  EXPECT_TRUE(std::isfinite(image.pixel(0, 0).r));
}

// Light and reflectance are both (1 + cos)^2 = 4/3 + 2 P1 + 2/3 P2, about a slanted direction and
// about the normal. Their convolution is known band by band (Funk and Hecke).
TEST(ReflectionMap, TurnsWithTheNormal) {
  // A squared cosine has no bands above 2, so turning three bands is enough.
  const RotationFile file(3);
  ASSERT_TRUE(initializeReflectance(file.path.c_str(), nullptr));
  // The cosine of the angle to the unit vector (0.48, -0.64, 0.6); azimuth comes first, as in
  // pixel().
  const auto cosineTo = [](int k, int t) {
    const double polar = t * M_PI / 100, azimuth = k * M_PI / 100;
    return std::sin(polar) * (0.48 * std::cos(azimuth) - 0.64 * std::sin(azimuth)) +
           0.6 * std::cos(polar);
  };
  const auto probe = whiteProbe(200, 100);
  ReflectanceArray samples(100, 100, 200), coefficients(21, 21, 21);
  for (int t = 0; t < 100; ++t)
    for (int k = 0; k < 200; ++k) {
      probe->pixel(k, t) = Float3(float(std::pow(1 + cosineTo(k, t), 2)));
      const Double3 reflectance(std::pow(1 + std::cos(t * M_PI / 100), 2));
      for (int j = 0; j < 100; ++j) samples(t, j, k) = reflectance;
    }
  LightCoefficients light(20);
  computeLightCoeffs(*probe, light);
  computeBrdfCoeffs(samples, coefficients, 10);
  TypedImage<SH10> map;
  computeReflectionCoeffs(light, coefficients, 20, 10, map, nullptr);
  TypedImage<Float3> image;
  constexpr double kView[3] = {0.6, 0, 0.8};
  computeSpecularMap(map, kView, 10, 1, image);
  for (int t = 3; t < 100; t += 13)
    for (int k = 0; k < 200; k += 23) {
      // Band l contributes 4 * pi / (2l + 1) times both its coefficients: 4/3 * 4/3 = 16/9, then 2
      // * 2 / 3 = 4/3, then (2/3)^2 / 5 = 4/45. At c = 1 this gives 4 * pi * 3.2, about 40.2.
      const double c = cosineTo(k, t), second = (3 * c * c - 1) / 2;
      EXPECT_NEAR(image.pixel(k, t).r, 4 * M_PI * (16. / 9 + 4. / 3 * c + 4. / 45 * second), 0.15)
          << t << ' ' << k;
    }
}

TEST(ReflectionMap, BrokenRotationFiles) {
  const RotationFile file;
  file.cut();
  EXPECT_FALSE(initializeReflectance(file.path.c_str(), nullptr));
  file.write("0 0 nan");
  EXPECT_FALSE(initializeReflectance(file.path.c_str(), nullptr));
  EXPECT_FALSE(initializeReflectance("/no/such/file", nullptr));
}

TEST(ImageBasedLighting, TakesProbesOfTwoShapes) {
  ImageBasedLighting lighting;
  krUtil::Error error;
  lighting.setLightProbe(whiteProbe(64, 64).get(), error);
  EXPECT_STREQ(error.message(),
               "Image based lighting only supports vertical cross and latitude-longitude "
               "environment maps.");
  EXPECT_FALSE(lighting.haveUsableLightProbe());
  lighting.setLightProbe(nullptr, error);
  EXPECT_EQ(error.num(), 0);
  lighting.setLightProbe(whiteProbe(70, 30).get(), error);
  EXPECT_EQ(error.num(), 1);
  // A successful call leaves the error alone, so the old one has to be cleared here.
  error = {};
  lighting.setLightProbe(whiteProbe(96, 128).get(), error);
  EXPECT_EQ(error.num(), 0);
  EXPECT_EQ(lighting.getReflectionMap()->type(), EnvironmentMap::kCross);
}

TEST(ImageBasedLighting, ComputesOnceForEachKey) {
  const RotationFile file;
  ImageBasedLighting lighting;
  krUtil::Error error;
  // At 1600 pixels the probe is wide enough to be blurred before it is shrunk.
  lighting.setLightProbe(whiteProbe(1600, 800).get(), error);
  // Without matrices there is no light, and nothing that would stay after they are found.
  ImageBasedLighting::setRotationMatrixFilename(krOS::Filename(u"/no/such/file"));
  EXPECT_EQ(lighting.getSpecularMap(Cosine(1), nullptr), nullptr);

  ImageBasedLighting::setRotationMatrixFilename(
      krString::IString(file.path.c_str(), krString::kUTF8));
  EnvironmentMap* map = lighting.getSpecularMap(Cosine(1), nullptr);
  ASSERT_NE(map, nullptr);
  // Under white light the cosine part integrates to 0 and the 1 gives 4 * pi.
  EXPECT_NEAR(static_cast<TypedImage<Float3>&>(*map->image()).pixel(5, 50).r, 4 * M_PI, 0.1);
  EXPECT_EQ(lighting.getSpecularMap(Cosine(1), nullptr), map);
  EXPECT_EQ(lighting.getSpecularMap(Cosine(2, 0), nullptr), nullptr);
  Irradiance irradiance;
  lighting.getIrradiance(irradiance, nullptr);
  EXPECT_GT(irradiance.red(3, 3), 0);

  lighting.getSpecularMap(Cosine(3), nullptr);
  // Key 3 is swept while key 1 must survive with the same map, not a recomputed one.
  lighting.markAllSpecularMapsUnused();
  lighting.markSpecularMapUsed(1);
  lighting.deleteUnusedSpecularMaps();
  EXPECT_EQ(lighting.getSpecularMap(Cosine(1), nullptr), map);
}

}  // namespace
}  // namespace krImage
