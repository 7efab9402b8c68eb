/*
 * Turns a reflection map, which holds 121 colour coefficients for each direction of a grid, into
 * pictures and coefficient files. A pixel of a picture is the sum of a direction's coefficients
 * times the basis functions at the viewer, so the basis is computed once for each picture and only
 * the direction varies. `interpolate` reads between grid directions, `drawBall` renders the balls,
 * and `writePicture` and `writeCoefficients` do the output. The functions that take a map first
 * ask `isComplete`, since the code counts on a fixed grid.
 */
#include "image/LightingDumps.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "krString/CString.h"

namespace {

using krImage::GridPosition;
using krImage::toByte;
using Double3 = krImage::FloatPixel3<double>;
using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

// Bands 0 to 10 make 121 coefficients, as many as an `SH10` has. Loops up to `kCoefficients` index
// its array, so the two must change together.
constexpr int kBands = 11, kCoefficients = kBands * kBands, kBall = 256;

// Writes a binary PPM, top row first. `pixels` needs width * height entries, already scaled to 0
// ... 255; `toByte` cuts the rest. The file is opened in binary mode so that no byte is changed as
// a line end.
void writePicture(const std::string& name, int width, int height,
                  const std::vector<Double3>& pixels) {
  const File file(std::fopen(name.c_str(), "wb"), std::fclose);
  if (!file) return;
  std::fprintf(file.get(), "P6\n%d %d\n255\n", width, height);
  for (const Double3& p : pixels)
    for (const double channel : {p.r, p.g, p.b}) std::fputc(toByte(channel), file.get());
}

// The basis functions at a viewing direction, in the order of the coefficients.
std::vector<double> viewBasis(const GridPosition& view) {
  // Pushing q from -p to p within each band puts a function at p * (p + 1) + q, where its
  // coefficient stands.
  std::vector<double> basis;
  for (int p = 0; p < kBands; ++p)
    for (int q = -p; q <= p; ++q)
      basis.push_back(krImage::basisValue(p, q, view.polar, view.azimuth));
  return basis;
}

// The coefficients of a direction, between the four normals around it.
void interpolate(const ReflectionMapImage& map, const GridPosition& at, int count, Double3* out) {
  // The next column and row are read as well, so x + 1 and y + 1 have to lie within the map. With
  // tx = 0.25 and ty = 0 a result is 0.75 of the first column and 0.25 of the next.
  const int x = int(at.azimuth), y = int(at.polar);
  const double tx = at.azimuth - x, ty = at.polar - y;
  for (int i = 0; i < count; ++i) {
    const auto value = [&](int dx, int dy) { return map.pixel(x + dx, y + dy).coefficients[i]; };
    out[i] = (value(0, 0) * (1 - tx) + value(1, 0) * tx) * (1 - ty) +
             (value(0, 1) * (1 - tx) + value(1, 1) * tx) * ty;
  }
}

struct Direction {
  double x, y, z;
  double dot(const Direction& d) const { return x * d.x + y * d.y + z * d.z; }
};

// Mirrors `view` about `normal`, both pointing away from the surface; the result has unit length
// if they have. For the normal (0, 0, 1) and the view (0.6, 0, 0.8), twice is 1.6 and the result
// is (-0.6, 0, 0.8).
Direction reflected(const Direction& normal, const Direction& view) {
  const double twice = 2 * normal.dot(view);
  return {twice * normal.x - view.x, twice * normal.y - view.y, twice * normal.z - view.z};
}

// `rows` x `columns` sets of coefficients, scaled to 16 bits by their largest value.
void writeCoefficients(const std::string& name, int highestBand, double scale,
                       const std::vector<std::vector<Double3>>& texels) {
  const File file(std::fopen(name.c_str(), "wb"), std::fclose);
  if (!file) return;
  const int count = (highestBand + 1) * (highestBand + 1);
  // Largest absolute value of each coefficient over all texels, the reds first, then the greens
  // and the blues.
  std::vector<double> largest(3 * count);
  for (const auto& texel : texels)
    for (int i = 0; i < count; ++i) {
      const double channels[3] = {texel[i].r, texel[i].g, texel[i].b};
      for (int c = 0; c < 3; ++c)
        largest[c * count + i] = std::max(largest[c * count + i], std::abs(channels[c]));
    }
  // Three lines of text, one for each channel, come before the binary words. `scale` goes into
  // these numbers only; the words are relative to the unscaled maximum, so a reader gets scaled
  // values by multiplying.
  for (int c = 0; c < 3; ++c) {
    for (int i = 0; i < count; ++i) {
      krString::CString number;  // with a point in every locale
      number.format("%f ", scale * largest[c * count + i]);
      std::fputs(number.asChar(), file.get());
    }
    std::fputc('\n', file.get());
  }
  for (const auto& texel : texels)
    for (int c = 0; c < 3; ++c)
      for (int i = 0; i < count; ++i) {
        const double value = c == 0 ? texel[i].r : c == 1 ? texel[i].g : texel[i].b;
        const double most = largest[c * count + i];
        // Maps -1 ... 1 to 0 ... 65535. The .999 lets 1 reach 65535 without going over, and 0
        // becomes 32767. A coefficient that is zero in all texels has no maximum to divide by and
        // counts as 0.
        const auto word = std::uint16_t(((most > 0 ? value / most : 0) + 1) * 0.5 * 65535.999);
        // High byte first, whatever the machine's own order.
        std::fputc(word >> 8, file.get());
        std::fputc(word & 255, file.get());
      }
}

// A mirroring ball seen from a direction, `border` pixels away from the picture's edge: one picture
// for each highest band from 0 on.
std::vector<std::vector<Double3>> drawBall(const ReflectionMapImage& map, const Direction& view,
                                           int border, int highestBand, double scale) {
  const GridPosition at = GridPosition::of(view.x, view.y, view.z);
  const std::vector<double> basis = viewBasis(at);
  // Rounding can leave view.z just above 1, where `acos` would give no number.
  const double theta = std::acos(std::clamp(view.z, -1.0, 1.0)), phi = std::atan2(view.y, view.x);
  // With a unit `view`, e1 and e2 are the picture's right and up axes, at right angles to it and
  // to each other. For the view (0, 0, 1) they are the x and y axes.
  const Direction e1{std::cos(theta) * std::cos(phi), std::cos(theta) * std::sin(phi),
                     -std::sin(theta)};
  const Direction e2{-std::sin(phi), std::cos(phi), 0};
  // The centre, 127.5, is between two pixels. A border of 31 gives a radius of 96.5, so pixel 31
  // is exactly at -1.
  const double centre = (kBall - 1) / 2.0, radius = centre - border;

  // The clamp leaves at least one picture, so callers can take `back()`, and at most one for each
  // band.
  std::vector<std::vector<Double3>> pictures(std::clamp(highestBand, 0, kBands - 1) + 1);
  for (auto& picture : pictures) picture.resize(kBall * kBall, Double3(0));
  for (int i = border; i < kBall - border; ++i)
    for (int j = border; j < kBall - border; ++j) {
      const double x = (j - centre) / radius, y = (centre - i) / radius, z2 = 1 - x * x - y * y;
      // Pixels beside the ball keep the black they were filled with.
      if (z2 < 0) continue;
      const double z = std::sqrt(z2);
      // z is positive or zero, so the normal is on the half of the ball that faces the viewer.
      const Direction normal{x * e1.x + y * e2.x + z * view.x, x * e1.y + y * e2.y + z * view.y,
                             x * e1.z + y * e2.z + z * view.z};
      const Direction r = reflected(normal, view);
      Double3 coefficients[kCoefficients], sum(0);
      interpolate(map, GridPosition::of(r.x, r.y, r.z), kCoefficients, coefficients);
      // `k` and `sum` run on from band to band: picture 2 adds coefficients 4 to 8 to the four
      // that picture 1 has. So all pictures cost one pass over the coefficients.
      for (int p = 0, k = 0; p < std::ssize(pictures); ++p) {
        for (; k < (p + 1) * (p + 1); ++k) sum += coefficients[k] * (basis[k] * scale);
        pictures[p][i * kBall + j] = sum;
      }
    }
  return pictures;
}

// One column for each pi / 100 of azimuth and one row for each pi / 100 of polar angle, the steps
// that `dumpimage` uses. Maps of another size give no files.
bool isComplete(const ReflectionMapImage& map) { return map.xSize() == 200 && map.ySize() == 100; }

}  // namespace

// The file of the whole map has every band; `highestBand`, cut to 0 ... 10, limits just the six
// faces.
void printshrms(const char* prefix, const char*, int highestBand, const ReflectionMapImage& map,
                double scale) {
  if (!isComplete(map)) return;
  const std::string name = prefix;
  std::vector<std::vector<Double3>> texels;
  for (const krImage::SH10 *p = map.pixels(), *end = p + map.area(); p != end; ++p)
    texels.emplace_back(p->coefficients, p->coefficients + kCoefficients);
  writeCoefficients(name + ".shrm", kBands - 1, scale, texels);

  constexpr int kFace = 64;
  constexpr const char* kFaces[6] = {"_nx", "_px", "_ny", "_py", "_nz", "_pz"};
  const int band = std::clamp(highestBand, 0, kBands - 1);
  for (int face = 0; face < 6; ++face) {
    // `interpolate` fills all 121 coefficients, so the texels need room for them even when fewer
    // are written.
    texels.assign(kFace * kFace, std::vector<Double3>(kCoefficients, Double3(0)));
    for (int i = 0; i < kFace; ++i)
      for (int j = 0; j < kFace; ++j) {
        // Runs from 1 at row 0 to -1 at row 63, so the outer texels lie right on the cube's edges.
        const double s = (31.5 - i) / 31.5, t = (j - 31.5) / 31.5;
        // In the order of `kFaces`, which names the files.
        const Direction directions[6] = {{-1, s, t}, {1, s, -t},  {t, -1, s},
                                         {t, 1, -s}, {-t, s, -1}, {t, s, 1}};
        const Direction& d = directions[face];
        const double length = std::sqrt(d.dot(d));
        interpolate(map, GridPosition::of(d.x / length, d.y / length, d.z / length), kCoefficients,
                    texels[i * kFace + j].data());
      }
    writeCoefficients(name + kFaces[face] + ".shrm", band, scale, texels);
  }
}

// Has a pixel for each normal of the grid. The view should have unit length, as `reflected`
// doesn't normalize.
void dumpimage(const ReflectionMapImage& map, double x, double y, double z, double scale) {
  if (!isComplete(map)) return;
  const Direction view{x, y, z};
  const std::vector<double> basis = viewBasis(GridPosition::of(x, y, z));
  std::vector<Double3> pixels;
  for (int t = 0; t < map.ySize(); ++t)
    for (int k = 0; k < map.xSize(); ++k) {
      const double theta = t * M_PI / 100, phi = k * M_PI / 100;
      const Direction normal{std::sin(theta) * std::cos(phi), std::sin(theta) * std::sin(phi),
                             std::cos(theta)};
      // Added before the test below, so that normals facing away still have their black pixel and
      // the rows stay in line.
      pixels.emplace_back(0);
      if (normal.dot(view) < 0) continue;
      const Direction r = reflected(normal, view);
      const GridPosition at = GridPosition::of(r.x, r.y, r.z, false);
      // Takes the grid direction at the whole part of the position, without interpolating.
      const auto& pixel = map.pixel(int(at.azimuth), int(at.polar));
      for (int i = 0; i < kCoefficients; ++i)
        pixels.back() += pixel.coefficients[i] * (basis[i] * scale);
    }
  writePicture("tmp.ppm", map.xSize(), map.ySize(), pixels);
}

void dumpimageref(const ReflectionMapImage& map, double x, double y, double z, double scale) {
  if (!isComplete(map)) return;
  const std::vector<double> basis = viewBasis(GridPosition::of(x, y, z));
  std::vector<Double3> pixels;
  for (int i = 0; i < map.ySize(); ++i)
    for (int j = 0; j < 2 * map.xSize(); ++j) {
      // Even columns show a column of the map, odd ones the mean of two: j = 5 uses columns 2 and
      // 3. The last one, 399, has no right neighbour and uses 199 twice.
      const auto& left = map.pixel(j / 2, i);
      const auto& right = map.pixel(std::min(j / 2 + j % 2, map.xSize() - 1), i);
      pixels.emplace_back(0);
      for (int k = 0; k < kCoefficients; ++k)
        pixels.back() += (left.coefficients[k] + right.coefficients[k]) * (basis[k] * scale * 0.5);
    }
  writePicture("tmpref.ppm", 2 * map.xSize(), map.ySize(), pixels);
}

void dumpreflectionsphere(const ReflectionMapImage& map, double x, double y, double z,
                          int highestBand, double scale) {
  if (!isComplete(map)) return;
  // No border, so the ball touches the picture's edges; the last picture has all bands up to
  // `highestBand`.
  writePicture("tmpvexosphere.ppm", kBall, kBall,
               drawBall(map, {x, y, z}, 0, highestBand, scale).back());
}

void dumpimagesphere(const void*, const void*, const void*, const ReflectionMapImage& map, double x,
                     double y, double z, bool flag, int, double scale) {
  if (!isComplete(map)) return;
  // The flag chooses just the file's name; the picture is the same.
  writePicture(flag ? "tmp3D.ppm" : "tmpfreq.ppm", kBall, kBall,
               drawBall(map, {x, y, z}, 31, kBands - 1, scale).back());
}

void dumpimagesphereall(const void*, const void*, const void*, const ReflectionMapImage& map,
                        double x, double y, double z, bool flag, int, double scale) {
  if (!isComplete(map)) return;
  int band = 0;
  // Pictures come lowest band first, so the counter is the highest band in each.
  for (const auto& picture : drawBall(map, {x, y, z}, 31, kBands - 1, scale))
    writePicture((flag ? "tmp3D" : "tmpfreq") + std::to_string(band++) + ".ppm", kBall, kBall,
                 picture);
}

void dumpImage(const char* name, const krImage::TypedImage<krImage::FloatPixel3<float>>& image,
               bool scaled) {
  std::vector<Double3> pixels;
  // Image rows are walked from the last to the first, as the file starts at the top.
  for (int y = image.ySize() - 1; y >= 0; --y)
    for (int x = 0; x < image.xSize(); ++x) {
      const auto& p = image.pixel(x, y);
      pixels.push_back(Double3(p.r, p.g, p.b) * (scaled ? 255 : 1));
    }
  writePicture(std::string(name) + ".ppm", image.xSize(), image.ySize(), pixels);
}
