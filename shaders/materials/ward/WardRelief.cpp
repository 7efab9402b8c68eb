/*
 * Turns a point on the mesh into a slope for the normal, with `kind` choosing the pattern. The
 * point is first scaled by the tiling, then noise or cell distances are read from the services,
 * and the result is scaled by the amount. Kind 2 is the one that mixes two patterns, dimples from
 * a cellular search and a smoke turbulence. A kind without a case, 0 and 4 among them, gives a
 * zero slope.
 */
#include "shaders/materials/ward/WardRelief.h"

#include <cmath>

namespace zbq::shading {
namespace {

// Noise pushed toward 0 and 1, which leaves bands between.
float bandedNoise(ShadingServices& services, const Vec3f& p) {
  constexpr float contrast = 0.1695186f;
  float v = 0.5f * services.noise({p, 0}) + 0.5f;
  // Both curves meet the untouched middle without a step, as the smoothstep is 1 at 0.4 and 0 at
  // 0.6. For example 0.2 sinks to 0.169 and 0.8 rises to 0.831.
  if (std::fabs(v) < 0.4f)
    v *= smoothstep(-0.4f, 0.4f, v);
  else if (v > 0.6f && v < 1.4f)
    v = lerp(v, 1, smoothstep(0.6f, 1.4f, v));
  return lerp(0.2160714f, v, contrast);
}

float smokeTurbulence(ShadingServices& services, Vec3f p) {
  float sum = 0, weight = 1;
  for (int octave = 0; octave < 5; ++octave, weight *= 0.5f, p *= 2)
    sum += std::fabs(services.noise3D(p)) * weight;
  // The weights add up to 1.9375, so the sum is capped. The fourth root lifts faint smoke: 0.0625
  // becomes 0.5.
  return sum > 1 ? 1 : std::sqrt(std::sqrt(sum));
}

struct CellularDistances {
  float first = 1e10f, second = 1e10f;  // squared, to the nearest feature points
  Vec3f fromNearest;
};

// One feature point lies in each unit cell; cells that are too far away aren't asked for theirs.
CellularDistances cellularDistances(ShadingServices& services, const Vec3f& p) {
  const Vec3f floor(std::floor(p.x), std::floor(p.y), std::floor(p.z));
  const Vec3f f = p - floor;
  const float x[3] = {f.x * f.x, 0, (1 - f.x) * (1 - f.x)};  // squared distances to the cells
  const float y[3] = {f.y * f.y, 0, (1 - f.y) * (1 - f.y)};
  const float z[3] = {f.z * f.z, 0, (1 - f.z) * (1 - f.z)};
  CellularDistances near;
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j)
      for (int k = 0; k < 3; ++k) {
        // The sum is the least squared distance to any point of the cell, so a cell this far away
        // can't improve either result.
        if (x[i] + y[j] + z[k] >= near.second) continue;
        const Vec3f center = floor + Vec3f(i - 0.5f, j - 0.5f, k - 0.5f);
        const Vec3f offset = p - (center + 0.5f * services.cellPoint(center));
        const float distance = dot(offset, offset);
        if (distance < near.first)
          near = {distance, near.first, offset};
        else if (distance < near.second)
          near.second = distance;
      }
  return near;
}

struct Dimples {
  Vec3f slope;  // along the three axes
  float mask;
};

Dimples cellDimples(ShadingServices& services, const Vec3f& p, const Frame& axes) {
  const CellularDistances near = cellularDistances(services, 0.285714f * p);
  const float border = 10 * (near.second - near.first);
  const float depth = 2.555556f * near.first;
  float weight = 2.555556f * min(border, 1);
  // The slope fades in from the feature point up to depth 0.2 and out between 1 and 1.2, with no
  // step at the joints: depth 1.1 gives 6 - 5.5 = 0.5.
  if (depth > 1.2f)
    weight = 0;
  else if (depth < 0.2f)
    weight *= 5 * depth;
  else if (depth > 1)
    weight *= 6 - 5 * depth;
  const Vec3f w = weight * near.fromNearest;
  const float mask = depth > 1 ? 1 : depth >= 0.3f ? (depth - 0.3f) / 0.7f : 1 - depth / 0.3f;
  return {{dot(w, axes.T), dot(w, axes.B), dot(w, axes.N)}, mask};
}

}  // namespace

Vec3f WardRelief::operator()(ShadingServices& services, const Vec3f& point, const Frame& frame,
                             const Frame& given) const {
  switch (kind) {
    case 1: {
      const Vec3f p = procedureCoordinates(point, tiling, {-0.6f, -0.6f, 0.5f});
      return 0.5f * amount * noiseBumpGradient(services, p, 1.3f, {.octaves = 2}, frame);
    }
    case 2: {
      const Vec3f p = point * tiling;
      const Dimples dimples = cellDimples(services, p, given);
      const auto smoke = [&](const Vec3f& at) { return smokeTurbulence(services, at); };
      const PatternSlope at = patternSlope(0.05f * p, given, smoke);
      // Dense smoke flattens the dimples. The smoke's own slope counts 0.9 where the mask is 0 and
      // turns round, to -0.1, where it is 1.
      return amount * (dimples.slope * (1 - at.value) + (0.9f - dimples.mask) * at.slope);
    }
    case 3: {
      const auto bands = [&](const Vec3f& at) { return bandedNoise(services, at); };
      return amount * patternSlope(0.2f * point * tiling, given, bands).slope;
    }
    case 5:
    case 6:
    case 7: {
      constexpr float contrast = 0.9019610f - 0.135294f;
      const FilteredNoise noise{
          .kind = kind - 5, .octaves = 5, .phase = 1.5f, .low = 0.2f, .high = 0.9f};
      const Vec3f p = 100 * point * tiling;
      return clamp(amount * contrast * noiseBumpGradient(services, p, 150, noise, frame), 0, 1);
    }
  }
  return {};
}

}  // namespace zbq::shading
