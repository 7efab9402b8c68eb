/*
 * Evaluates and samples a Ward lobe over a diffuse part, and holds the ambient, indirect and fleck
 * helpers that go with it. wardBrdfAndPdf and wardSampleDirection compute the same density in two
 * ways and have to agree, because WardSampler mixes them with the cosine density of
 * cosineHemisphereSample. Directions are local to a frame, with the ray arriving.
 */
#include "shaders/materials/ward/WardLobe.h"

#include <cmath>

namespace zbq::shading {
namespace {

constexpr float kInversePi = 0.3183099f;

// Widths as the lobe needs them: a map without an image gives 0.
float width(float alpha) { return max(alpha, 0.001f); }

}  // namespace

WardValue wardBrdfAndPdf(const Vec3f& ray, const Vec3f& toLight, const WardColors& colors) {
  // Written as a negation so that NaN is turned away too. Past this line h.z is positive and can
  // be divided by.
  if (!(ray.z <= -0.0001f && toLight.z > 0)) return {};
  // The half vector, left unnormalised: the exponent uses only ratios to h.z, and the pdf makes up
  // for the length.
  const Vec3f h = toLight - ray;
  WardValue result{colors.diffuse * kInversePi, 0};
  const float x = width(colors.alphaX), y = width(colors.alphaY);
  const float slopeX = h.x / x, slopeY = h.y / y;
  const float lobe = std::exp(-(slopeX * slopeX + slopeY * slopeY) / (h.z * h.z));
  // The highlight is dropped here with pdf 0, which callers must tell apart from -1, where even
  // diffuse light is missing.
  if (lobe <= 1e-6f) return result;

  const float density = lobe / (12.566372f * x * y);
  result.value += density / std::sqrt(-ray.z * toLight.z) * colors.specular;
  // With h of unit length: density / (-(h.ray) h.z^3).
  const float length2 = dot(h, h);
  // The divisor grows with the fourth power of h's length, hence length2 squared. For ray (0.6, 0,
  // -0.8) and its mirror direction, h is (0, 0, 1.6) and the factor is 6.5536 / (1.28 * 4.096) =
  // 1.25, the 1 / 0.8 of a unit h.
  result.pdf = density * length2 * length2 / (-dot(h, ray) * h.z * h.z * h.z);
  return result;
}

// Inverts the lobe: sample.x turns the half vector around the normal, sample.y tilts it, and the
// ray is mirrored at it. sample.y must stay below 1, as the logarithm of 0 is infinite.
WardValue wardSampleDirection(const Vec3f& ray, const WardColors& colors, Vec2f sample,
                              Vec3f& direction) {
  const float x = width(colors.alphaX), y = width(colors.alphaY);
  const float angle = 6.283185f * sample.x;
  const float s = std::sin(angle), c = std::cos(angle);
  // Tangent of the half vector's angle, stretched by the widths. It may become huge near a quarter
  // turn; cos2Phi then goes to 0.
  const float t = s * y / (c * x);
  const float cos2Phi = min(1, 1 / (t * t + 1)), sin2Phi = 1 - cos2Phi;
  // This is also the value of the exponential for the drawn half vector, so it needs no second
  // evaluation. At sample.y = 0 it is 1 and the half vector is the normal.
  const float lobe = 1 - sample.y;
  const float tan2 = -std::log(lobe) / (cos2Phi / (x * x) + sin2Phi / (y * y));
  const float cos2 = min(1, 1 / (tan2 + 1));
  const float cosTheta = std::sqrt(cos2), sinTheta = std::sqrt(1 - cos2);
  // The squares have lost the quadrant; the signs of c and s restore it.
  const Vec3f h(sinTheta * std::copysign(std::sqrt(cos2Phi), c),
                sinTheta * std::copysign(std::sqrt(sin2Phi), s), cosTheta);

  const float toHalf = dot(ray, h);
  direction = ray - 2 * toHalf * h;
  // Rejected draws return pdf -1, though direction has been written. A direction that passes
  // implies a negative toHalf, which makes the pdf positive.
  if (!(direction.z > 0 && ray.z <= -0.0001f && std::fabs(toHalf) >= 0.0001f)) return {};
  const float density = lobe / (12.566372f * x * y);
  return {colors.diffuse * kInversePi + density / std::sqrt(-ray.z * direction.z) * colors.specular,
          density / (-toHalf * cos2 * cosTheta)};
}

Vec2f concentricDiskSample(Vec2f sample) {
  const float a = 2 * sample.x - 1, b = 2 * sample.y - 1;
  float r, eighth;  // radius, and angle in eighths of a turn
  if (a > -b) {
    r = max(a, b);
    // Sample (1, 1) gives a = b = 1, so 2 - 1 = 1 eighth, the diagonal.
    eighth = a > b ? b / a : 2 - a / b;
  } else {
    r = max(-a, -b);
    // b is 0 here only at the centre, where the division would be 0 / 0.
    eighth = b > a ? 4 + b / a : b != 0 ? 6 - a / b : 0;
  }
  r -= 1e-6f;  // so that the direction above never lies in the surface
  const float angle = eighth * 0.78539824f;
  return {r * std::cos(angle), r * std::sin(angle)};
}

// Lifting evenly spread disk points onto the sphere gives the density z / pi, which WardSampler
// relies on.
Vec3f cosineHemisphereSample(Vec2f sample) {
  const Vec2f disk = concentricDiskSample(sample);
  return {disk.x, disk.y, std::sqrt(max(0, 1 - disk.x * disk.x - disk.y * disk.y))};
}

void WardSampler::operator()(ShadingServices& services, ShadingContext& context, const Frame& frame,
                             const Vec3f& localRay, const WardColors& colors) const {
  // Stands for every early return below: no sample.
  context.sampleKind = kNoLobe;
  const bool lobeOnly = !context.allowDiffuseSample && !context.allowGlossySample;
  float diffuseShare = 0;
  // The diffuse part gets no draws when black, all when there is no specular colour, else half.
  if (!lobeOnly && maxComponent(colors.diffuse) != 0)
    diffuseShare = maxComponent(colors.specular) == 0 ? 1 : 0.5f;

  Vec3f local;
  WardValue ward;
  if (lobeOnly || services.randomFloat() > diffuseShare) {
    ward = wardSampleDirection(localRay, colors, services.randomSample2D(), local);
    if (ward.pdf <= 0) return;
  } else {
    local = cosineHemisphereSample(services.randomSample2D());
    ward = wardBrdfAndPdf(localRay, local, colors);
    // Unlike above, pdf 0 is kept: the direction lies outside the lobe but still carries diffuse
    // light.
    if (ward.pdf < 0) return;
  }
  const Vec3f direction = frameToWorld(frame, local);
  const float cosine = cosineFromFrame ? local.z : dot(direction, context.shadingNormal);
  float pdf = ward.pdf;
  if (lobeOnly) {
    // wardSampleDirection adds the diffuse part, which isn't wanted when only the lobe may be
    // sampled.
    ward.value -= colors.diffuse * kInversePi;
  } else {
    // Both densities count, whichever drew the direction. With share 0.5, lobe density 2 and z
    // 0.8: 1 + 0.5 * 0.8 / pi = 1.127.
    pdf = (1 - diffuseShare) * ward.pdf + diffuseShare * local.z * kInversePi;
    if (cosine < 0 || !(pdf > 0)) return;
  }
  context.sampleDirection = direction;
  context.sampleValue = ward.value;
  context.sampleCosine = cosine;
  context.sampleInversePdf = 1 / pdf;
  context.sampleKind = lobeOnly ? kMirror : kMixture;
}

Vec3f ambientLighting(ShadingServices& services, const Vec3f& color, const Vec3f& point,
                      const Vec3f& normal, bool withoutOcclusion) {
  if (color == Vec3f()) return {};
  Vec3f light = services.ambientLight(point, normal);
  if (!withoutOcclusion && light != Vec3f())
    light *= services.ambientOcclusion(point, normal, maxComponent(color));
  return light * color;
}

Vec3f indirectLighting(ShadingServices& services, const Vec3f& color, const Vec3f& point,
                       const Vec3f& normal) {
  if (color == Vec3f()) return {};
  return color * services.indirectDiffuse(point, normal, maxComponent(color));
}

namespace {

struct SplineNoise {
  float value;
  Vec3f gradient;
};

// Lattice noise smoothed by a quadratic spline over 3 x 3 x 3 values.
SplineNoise splineNoise3(ShadingServices& services, const Vec3f& p) {
  float cell[3], weight[3][3], slope[3][3];
  const float coordinates[3] = {p.x, p.y, p.z};
  for (int axis = 0; axis < 3; ++axis) {
    const float c = coordinates[axis];  // moved into the positive range
    // The two branches meet at c = -39999, where both give 1. The half step centres the three
    // weights on the nearest value.
    const float shifted = (c >= -39999 ? c + 40000 : -39998 - c) - 0.5f;
    cell[axis] = std::floor(shifted);
    const float t = shifted - cell[axis];
    // The weights sum to 1 and their derivatives, the slopes, to 0. For t = 0.5 they are 0.125,
    // 0.75, 0.125 and -0.5, 0, 0.5.
    weight[axis][0] = 0.5f * (1 - t) * (1 - t);
    weight[axis][1] = 0.75f - (t - 0.5f) * (t - 0.5f);
    weight[axis][2] = 0.5f * t * t;
    slope[axis][0] = t - 1;
    slope[axis][1] = 1 - 2 * t;
    slope[axis][2] = t;
  }
  SplineNoise noise{0, {}};
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      for (int k = 0; k < 3; ++k) {
        const float v = services.latticeNoise3({cell[0] + i, cell[1] + j, cell[2] + k});
        noise.value += weight[0][i] * weight[1][j] * weight[2][k] * v;
        noise.gradient += v * Vec3f(slope[0][i] * weight[1][j] * weight[2][k],
                                    weight[0][i] * slope[1][j] * weight[2][k],
                                    weight[0][i] * weight[1][j] * slope[2][k]);
      }
  return noise;
}

}  // namespace

// The noise gradient shifts the point before it is rounded down, which makes the cell borders
// irregular; the brightness is read at the cell's corner and so is constant within it. A higher
// density exponent leaves fewer bright flecks: 0.25 to the power 2.5 is 0.031. The lower bound on
// size keeps the division finite at 0, and fabs keeps pow from NaN.
float flecksNoise(ShadingServices& services, const Vec3f& point, float size, float density) {
  const Vec3f p = point / max(size, 1e-5f);
  const Vec3f moved = p + 2 * splineNoise3(services, p).gradient;
  const Vec3f cell(std::floor(moved.x), std::floor(moved.y), std::floor(moved.z));
  return std::pow(std::fabs(splineNoise3(services, cell).value), density);
}

}  // namespace zbq::shading
