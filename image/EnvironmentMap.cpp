/*
 * Converts between points of an image and directions in space for three layouts: a disc, a
 * latitude and longitude grid, and the unfolded faces of a cube. In each one coordToDir and
 * dirToCoord are a pair, so a change to one formula needs its match in the other. The constructors
 * work out the constant part of a pixel's solid angle, which coordToDir scales by the place on the
 * map.
 */
#include "image/EnvironmentMap.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "image/ImageConvert.h"

namespace krImage {
namespace {

constexpr float kPi = std::numbers::pi_v<float>;

// Rounding can push a component slightly past 1, where acos would give NaN.
float arcCosine(float x) { return std::acos(std::clamp(x, -1.0f, 1.0f)); }

}  // namespace

bool EnvironmentMap::coordToDir(float u, float v, krLinear::VectorFlt& direction) const {
  float omega;
  return coordToDir(u, v, direction, omega, false);
}

// The angle from -Y grows evenly with the distance from the centre, up to pi at the rim. A pixel's
// solid angle is therefore this factor times sin(theta) / theta.
SphereMap::SphereMap(int width, int height)
    : EnvironmentMap(kSphere),
      m_omegaFactor((2 * kPi / float(width)) * (2 * kPi / float(height))) {}

bool SphereMap::isValidCoord(float u, float v) const {
  return (u - 0.5f) * (u - 0.5f) + (v - 0.5f) * (v - 0.5f) <= 0.25f;
}

bool SphereMap::coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                           bool wantOmega) const {
  const float a = 2 * u - 1, b = 2 * v - 1, r = std::sqrt(a * a + b * b);
  omega = 0;
  if (!(r <= 1)) return false;
  const float theta = kPi * r, phi = std::atan2(b, a), sine = std::sin(theta);
  direction = {std::cos(phi) * sine, -std::cos(theta), std::sin(phi) * sine};
  // At the centre the quotient would be 0 / 0; its limit is 1.
  if (wantOmega) omega = m_omegaFactor * (theta < 0.0001f ? 1 : sine / theta);
  return true;
}

void SphereMap::dirToCoord(const krLinear::VectorFlt& d, float& u, float& v) const {
  const float rho = std::sqrt(d.x * d.x + d.z * d.z);
  // For a unit direction rho is the sine of the angle from the Y axis. (1, 0, 0) has the angle pi
  // / 2, so q is 0.25 and the point is (0.75, 0.5). With rho 0 the division has to be avoided.
  const float q = rho == 0 ? 0 : arcCosine(-d.y) * 0.5f / (rho * kPi);
  u = q * d.x + 0.5f, v = q * d.z + 0.5f;
}

LatLongMap::LatLongMap(int width, int height)
    : EnvironmentMap(kLatLong), m_omegaFactor((2 * kPi / float(width)) * (kPi / float(height))) {}

bool LatLongMap::isValidCoord(float, float) const { return true; }

bool LatLongMap::coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                            bool wantOmega) const {
  // Both edges of the seam give the same direction.
  if (u == 0)
    u = 1;
  else if (u == 1)
    u = 0;
  const float latitude = (2 * v - 1) * (kPi / 2), longitude = (2 * u - 1) * kPi;
  // In float, pi / 2 lies a little above the true value, so the cosine at the poles can come out
  // below 0 and would make the solid angle negative.
  const float cosine = std::max(std::cos(latitude), 0.0f);
  direction = {-std::sin(longitude) * cosine, -std::cos(longitude) * cosine, std::sin(latitude)};
  omega = wantOmega ? m_omegaFactor * cosine : 0;
  return true;
}

void LatLongMap::dirToCoord(const krLinear::VectorFlt& d, float& u, float& v) const {
  u = (std::atan2(-d.x, -d.y) / kPi + 1) * 0.5f;
  v = (std::asin(std::clamp(d.z, -1.0f, 1.0f)) * 2 / kPi + 1) * 0.5f;
}

namespace {

// The cell of each face along the cross's long and its short side.
constexpr int kLongCell[6] = {2, 2, 1, 3, 2, 0};
constexpr int kShortCell[6] = {2, 0, 1, 1, 1, 1};
// crossToCube, cubeToCross, copyFace and pasteFace must all make the same half turn for it.
constexpr int kTurnedFace = 5;  // stored upside down

}  // namespace

CrossMap::CrossMap(int faceWidth, int faceHeight, bool horizontal)
    : EnvironmentMap(kCross),
      m_horizontal(horizontal),
      m_faceColumn(horizontal ? kLongCell : kShortCell),
      m_faceRow(horizontal ? kShortCell : kLongCell),
      m_omegaFactor((2 * kPi / float(faceWidth)) * (2 * kPi / float(faceHeight)) / 6 * 0.5f) {}

int CrossMap::faceAt(int column, int row) const {
  for (int face = 0; face < 6; ++face)
    if (m_faceColumn[face] == column && m_faceRow[face] == row) return face;
  // Six of the twelve cells are empty, and u = 1 or v = 1 leads to a column or row past the last
  // one.
  return -1;
}

bool CrossMap::crossToCube(float u, float v, int& face, float& s, float& t) const {
  s = u * float(columns()), t = v * float(rows());
  face = -1;
  // Also stops NaN, before the conversion to int.
  if (!(s >= 0 && s <= float(columns()) && t >= 0 && t <= float(rows()))) return false;
  const int column = int(s), row = int(t);
  s -= float(column), t -= float(row);
  face = faceAt(column, row);
  if (face == kTurnedFace) s = 1 - s, t = 1 - t;
  return face >= 0;
}

void CrossMap::cubeToCross(float s, float t, int face, float& u, float& v) const {
  if (face == kTurnedFace) s = 1 - s, t = 1 - t;
  u = (float(m_faceColumn[face]) + s) / float(columns());
  v = (float(m_faceRow[face]) + t) / float(rows());
}

bool CrossMap::isValidCoord(float u, float v) const {
  int face;
  float s, t;
  return crossToCube(u, v, face, s, t);
}

bool CrossMap::coordToDir(float u, float v, krLinear::VectorFlt& direction, float& omega,
                          bool wantOmega) const {
  int face;
  float s, t;
  omega = 0;
  if (!crossToCube(u, v, face, s, t)) return false;
  s = 2 * s - 1, t = 2 * t - 1;
  // Each entry has the face's axis at -1 or 1, and its signs of s and t must agree with those in
  // dirToCoord.
  const krLinear::VectorFlt directions[6] = {{-1, s, t}, {1, -s, t},  {-s, -t, -1},
                                             {-s, t, 1}, {-s, -1, t}, {s, 1, t}};
  direction = directions[face];
  direction.normalize();
  if (wantOmega) omega = m_omegaFactor / (1 + s * s + t * t);
  return true;
}

void CrossMap::dirToCoord(const krLinear::VectorFlt& d, float& u, float& v) const {
  const float x = std::abs(d.x), y = std::abs(d.y), z = std::abs(d.z);
  int face;
  float s, t, size;
  if (x >= y && x >= z) {
    // A zero vector points at no face; (0, 0) lies in an empty cell of either cross.
    if (x == 0) return u = v = 0, void();
    face = d.x > 0, s = d.x > 0 ? -d.y : d.y, t = d.z, size = x;
  } else if (y >= z) {
    face = d.y > 0 ? 5 : 4, s = d.y > 0 ? d.x : -d.x, t = d.z, size = y;
  } else {
    face = d.z > 0 ? 3 : 2, s = -d.x, t = d.z > 0 ? d.y : -d.y, size = z;
  }
  // A point on the border would belong to the next cell, which may lie elsewhere on the cube.
  const auto inFace = [size](float x) {
    // Between 2 and 4, floats lie about 2.4e-7 apart, so a much smaller margin would be lost when
    // cubeToCross adds the cell number.
    constexpr float kMargin = 1e-6f;
    return std::clamp((x / size + 1) * 0.5f, kMargin, 1 - kMargin);
  };
  cubeToCross(inFace(s), inFace(t), face, u, v);
}

bool CrossMap::faceSize(const Image& cross, int& width, int& height) const {
  width = cross.xSize() / columns(), height = cross.ySize() / rows();
  // Multiplying back finds a remainder: 25 pixels in 3 columns give 8, and 24 is not 25.
  return cross.area() > 0 && width * columns() == cross.xSize() && height * rows() == cross.ySize();
}

void CrossMap::copyFace(const Image& cross, Image& faceImage, int face) const {
  int width, height;
  if (face < 0 || face > 5 || !faceSize(cross, width, height)) return;
  faceImage.setSize(width, height);
  imageCopyOut(cross, faceImage, m_faceColumn[face] * width, m_faceRow[face] * height);
  if (face == kTurnedFace) imageFlipVertical(faceImage), imageFlipHorizontal(faceImage);
}

void CrossMap::pasteFace(const Image& faceImage, int face) {
  int width, height;
  if (face < 0 || face > 5 || !image() || !faceSize(*image(), width, height)) return;
  kr::Reference<Image> turned;
  if (face == kTurnedFace) {
    // Turned in a copy, so the caller's image stays as it was.
    turned = faceImage.clone();
    imageFlipVertical(*turned), imageFlipHorizontal(*turned);
  }
  imageCopyIn(turned ? *turned : faceImage, *image(), m_faceColumn[face] * width,
              m_faceRow[face] * height);
}

EnvironmentMap* newEnvironmentMap(Image& image) {
  const int w = image.xSize(), h = image.ySize();
  if (w <= 0 || h <= 0) return nullptr;
  EnvironmentMap* map;
  // The remainder tests keep integer division from passing near misses: 5 by 2 would otherwise
  // count as twice as wide as high.
  if (w == h)
    map = new SphereMap(w);
  else if (w % 2 == 0 && w / 2 == h)
    map = new LatLongMap(w, h);
  else if (w % 3 == 0 && h % 4 == 0 && w / 3 == h / 4)
    map = new CrossMap(w / 3, false);
  else
    return nullptr;
  // A latitude and longitude map goes on round its seam but ends at the poles, so its rows don't
  // repeat.
  image.setWrap(true, map->type() != EnvironmentMap::kLatLong);
  map->setImage(&image);
  return map;
}

}  // namespace krImage
