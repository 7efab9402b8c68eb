/*
 * Tells metal from hole on a perforated sheet and supplies noise and bump values for the finish.
 * cutoutCoverage maps a texture coordinate to a place in a repeated cell and tests it against the
 * chosen pattern; staggered holes and honeycomb get their nearest cell centres from
 * cellNeighbours. The other exported functions are independent of it and keep no state.
 */
#include "shaders/materials/physical/MetalPatterns.h"

#include <cmath>

#include "shaders/shared/Frame.h"

namespace zbq::shading {
namespace {

float frac(float x) { return x - std::floor(x); }
float length(Vec2f v) { return std::sqrt(v.x * v.x + v.y * v.y); }

float segmentDistance(Vec2f p, Vec2f a, Vec2f b) {
  const Vec2f along = b - a, toP = p - a;
  const float t = (toP.x * along.x + toP.y * along.y) / (along.x * along.x + along.y * along.y);
  return length(toP - along * clampUnit(t));
}

struct Neighbours {
  Vec2f first, second;  // cell centres
  float toFirst = 1000, toSecond = 1000;
};

// The nearest centres of unit cells of which every second column is moved up by half a cell.
Neighbours cellNeighbours(Vec2f q) {
  Neighbours near;
  for (int i = -1; i <= 1; ++i)
    for (int j = -1; j <= 1; ++j) {
      Vec2f center(std::floor(q.x) + 0.5f + i, std::floor(q.y) + 0.5f + j);
      // A centre at x = 0.5 gives 0.25 and moves up; its neighbour at 1.5 gives 0.75 and stays.
      if (frac(center.x / 2) < 0.5f) center.y += 0.5f;
      const float distance = length(center - q);
      if (distance < near.toFirst)
        near = {center, near.first, distance, near.toFirst};
      else if (distance < near.toSecond)
        near = {near.first, center, near.toFirst, distance};
    }
  return near;
}

}  // namespace

float Cutouts::cutoutCoverage(Vec2f uv) const {
  const float period = space + size;
  // Written as a negation so that a NaN period also leaves the sheet whole.
  if (!(period > 0)) return 1;
  const float wall = space / period, hole = size / period;
  Vec2f stretch(scale / period, scale / period);
  // Makes the lattice regular: neighbours at (1, 0.5) and (0, 1) in q lie at (1, 0.577) and (0,
  // 1.155) before the stretch, both 1.155 away.
  if (pattern == kHoneycomb) stretch.y *= 0.8660254f;
  const Vec2f q = uv * stretch - Vec2f(center - 0.5f, center - 0.5f);
  const Vec2f f(frac(q.x), frac(q.y));

  switch (pattern) {
    case kStaggeredHoles:
      return cellNeighbours(q).toFirst > hole / 2;
    case kHoles:
      return length(f - Vec2f(0.5f, 0.5f)) > hole / 2;
    case kStaggeredSquares: {
      const float x = frac(q.y / 2) > 0.5f ? frac(q.x - 0.5f) : f.x;
      const auto open = [&](float c) { return c > wall / 2 && c < 1 - wall / 2; };
      return !(open(x) && open(f.y));
    }
    case kWireMesh: {
      const Vec2f wires[][2] = {
          {{0, 0}, {0, 1}}, {{0, 1}, {1, 1}}, {{1, 1}, {1, 2}}, {{0, 0}, {1, 1}}, {{0, 1}, {1, 0}}};
      float open = 1;
      for (const auto& [a, b] : wires)
        open *= smoothstep(wall / 2 - 0.001f, wall / 2, segmentDistance(f, a, b));
      return 1 - open;
    }
    case kHoneycomb: {
      const Neighbours near = cellNeighbours(q);
      const float apart = length(near.first - near.second);
      const float between = near.toFirst + near.toSecond;
      // The distance to the border between two cells is (toSecond - toFirst) * between / (2 *
      // apart). Requiring it to be under wall / 2 gives this test, so walls have the same width
      // all along.
      return near.toSecond - near.toFirst < apart / between * wall;
    }
  }
  return 1;
}

Vec3f anodizedNoiseColor(ShadingServices& services, const Vec3f& point) {
  constexpr FilteredNoise noise{.kind = FilteredNoise::kTurbulence,
                                .octaves = 5,
                                .phase = 1.5f,
                                .low = 0.4f,
                                .high = 0.45f,
                                .fuzz = 0.001f};
  return Vec3f(lerp(0.501961f, 0.098f, noise(services, point)));
}

float patinaNoise(ShadingServices& services, Vec2f at) {
  float sum = 0, weight = 1, frequency = 0.1f;
  for (int octave = 0; octave < 4; ++octave, weight *= 0.7f, frequency *= 3)
    sum += weight * services.noise2D(at * frequency);
  return std::sin(sum) * 0.5f + 0.5f;
}

float patinaCoverage(float noise, float percent) {
  const float below = 1 - percent - noise;
  if (below <= 0) return percent;
  // With percent 0.5 the band is 0.1 wide: noise 0.45 lies 0.05 below the edge and gives 0.25. A
  // percent of 0 fails the next test, so the division by a zero band is not reached.
  const float band = 0.2f * percent;
  return below <= band ? (1 - below / band) * percent : 0;
}

Vec2f rampBumpGradient(Vec2f at) {
  const auto height = [](float s, float t) {
    return 2 * max(std::fabs(frac(s) - 0.5f), std::fabs(frac(t) - 0.5f));
  };
  const float s = at.x * 0.5f, t = at.y * 0.5f, here = height(s, t);
  // Forward differences over 0.001, halved because s and t run at half the speed of at: 0.5 /
  // 0.001 = 500.
  return Vec2f(height(s + 0.001f, t) - here, height(s, t + 0.001f) - here) * 500;
}

}  // namespace zbq::shading
