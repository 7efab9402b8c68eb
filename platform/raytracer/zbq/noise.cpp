/*
 * Hashes the lattice cells around a point and blends what the hashes yield into smooth noise. Axis
 * finds the two cells and the weight along one coordinate, mix folds the cells into a hash one by
 * one, and finish stirs it. Gradient noise then takes signs from the bits, the others take numbers
 * through unit. Each function starts its hash from a number of its own, 1 to 7, so that none
 * repeats another's pattern.
 */
#include "zbq/noise.h"

#include <bit>
#include <cmath>
#include <cstdint>

namespace zbq {
namespace {

// Cells are told apart by the bits of their floats: converting large ones to integers would
// overflow. Adding 0 turns -0 into 0.
std::uint32_t bits(float cell) { return std::bit_cast<std::uint32_t>(cell + 0.f); }

// The order of calls matters, so cells (1, 2) and (2, 1) go different ways. From the same hash,
// different values never collide, as both steps can be undone.
std::uint32_t mix(std::uint32_t hash, std::uint32_t value) {
  hash = (hash ^ value) * 0x9E3779B1u;
  return hash ^ hash >> 15;
}

std::uint32_t finish(std::uint32_t hash) {
  hash *= 0x85EBCA77u;
  hash ^= hash >> 13;
  hash *= 0xC2B2AE3Du;
  return hash ^ hash >> 16;
}

float unit(std::uint32_t hash) { return (hash >> 8) * (1 / 16777215.f); }  // [0, 1]

// Slope and curvature are 0 at both 0 and 1, so neighbouring cells join without a crease.
float fade(float t) { return t * t * t * (t * (t * 6 - 15) + 10); }

// One axis of the lattice around a point.
struct Axis {
  std::uint32_t cell[2];
  float offset[2];  // from the two corners
  float weight;     // of the second

  explicit Axis(float x) {
    // For x = -1.25 the cells are -2 and -1, the offsets 0.75 and -0.25, the weight about 0.896.
    // From 2^23 on floats have no fractions, so the weight is 0 and the first corner decides.
    const float low = std::floor(x);
    cell[0] = bits(low);
    cell[1] = bits(low + 1);
    offset[0] = x - low;
    offset[1] = offset[0] - 1;
    weight = fade(offset[0]);
  }
};

float signedBy(std::uint32_t hash, int bit, float value) {
  return hash >> bit & 1 ? -value : value;
}

}  // namespace

// The gradients point to the corners of a square, to the middles of a cube's edges and, in four
// dimensions, to those of a hypercube's, as is usual for this kind of noise.
float gradientNoise(const Vec2f& p) {
  // A NaN or an infinity carries over into the sum. Finite coordinates whose sum overflows end
  // here too.
  if (!std::isfinite(p.x + p.y)) return 0;
  const Axis x(p.x), y(p.y);
  float rows[2];
  for (int j = 0; j < 2; ++j) {
    float corners[2];
    for (int i = 0; i < 2; ++i) {
      const std::uint32_t hash = finish(mix(mix(1, x.cell[i]), y.cell[j]));
      corners[i] = signedBy(hash, 0, x.offset[i]) + signedBy(hash, 1, y.offset[j]);
    }
    rows[j] = lerp(corners[0], corners[1], x.weight);
  }
  return clamp(lerp(rows[0], rows[1], y.weight), -1, 1);
}

float gradientNoise(const Vec3f& p) {
  if (!std::isfinite(p.x + p.y + p.z)) return 0;
  const Axis x(p.x), y(p.y), z(p.z);
  float planes[2];
  for (int k = 0; k < 2; ++k) {
    float rows[2];
    for (int j = 0; j < 2; ++j) {
      const std::uint32_t row = mix(mix(2, z.cell[k]), y.cell[j]);
      float corners[2];
      for (int i = 0; i < 2; ++i) {
        const std::uint32_t hash = finish(mix(row, x.cell[i]));
        const float offsets[3] = {x.offset[i], y.offset[j], z.offset[k]};
        // Taken from bits that the signs don't use. With 0 missing, the sum below takes y and z,
        // with 1 x and z, with 2 x and y.
        const int missing = (hash >> 8) % 3;  // the axis across the edge's direction
        corners[i] = signedBy(hash, 0, offsets[missing == 0]) +
                     signedBy(hash, 1, offsets[missing == 2 ? 1 : 2]);
      }
      rows[j] = lerp(corners[0], corners[1], x.weight);
    }
    planes[k] = lerp(rows[0], rows[1], y.weight);
  }
  return clamp(lerp(planes[0], planes[1], z.weight), -1, 1);
}

float gradientNoise(const Vec4f& p) {
  if (!std::isfinite(p.x + p.y + p.z + p.w)) return 0;
  const Axis axes[4] = {Axis(p.x), Axis(p.y), Axis(p.z), Axis(p.w)};
  float values[16];
  // Bit a of the number chooses the side on axis a: corner 5 is the second one in x and z, the
  // first in y and w.
  for (int corner = 0; corner < 16; ++corner) {
    std::uint32_t hash = 3;
    float offsets[4];
    for (int a = 0; a < 4; ++a) {
      hash = mix(hash, axes[a].cell[corner >> a & 1]);
      offsets[a] = axes[a].offset[corner >> a & 1];
    }
    hash = finish(hash);
    const int missing = hash >> 8 & 3;
    values[corner] = 0;
    for (int a = 0; a < 4; ++a)
      if (a != missing) values[corner] += signedBy(hash, a, offsets[a]);
  }
  // Each round blends the pairs that differ along one axis, x first, and halves the list from 16
  // down to 1. It can work in place because values[i] is written after its pair has been read, and
  // later pairs lie further on.
  for (int a = 0, count = 8; a < 4; ++a, count /= 2)
    for (int i = 0; i < count; ++i)
      values[i] = lerp(values[2 * i], values[2 * i + 1], axes[a].weight);
  // The clamp matters here: in the middle of a cell three offsets of 0.5 can add up to 1.5.
  return clamp(values[0], -1, 1);
}

float valueNoise(float p) {
  if (!std::isfinite(p)) return 0;
  const Axis x(p);
  return lerp(unit(finish(mix(4, x.cell[0]))), unit(finish(mix(4, x.cell[1]))), x.weight);
}

float valueNoise(const Vec2f& p) {
  if (!std::isfinite(p.x + p.y)) return 0;
  const Axis x(p.x), y(p.y);
  float rows[2];
  for (int j = 0; j < 2; ++j) {
    const std::uint32_t row = mix(5, y.cell[j]);
    rows[j] = lerp(unit(finish(mix(row, x.cell[0]))), unit(finish(mix(row, x.cell[1]))), x.weight);
  }
  return lerp(rows[0], rows[1], y.weight);
}

// Takes the coordinates as they are, without rounding down: 1 and 1.5 count as two cells.
float cellValue(const Vec3f& cell) {
  if (!std::isfinite(cell.x + cell.y + cell.z)) return 0;
  return 2 * unit(finish(mix(mix(mix(6, bits(cell.x)), bits(cell.y)), bits(cell.z)))) - 1;
}

Vec3f cellVector(const Vec3f& cell) {
  if (!std::isfinite(cell.x + cell.y + cell.z)) return {};
  const std::uint32_t hash = mix(mix(mix(7, bits(cell.x)), bits(cell.y)), bits(cell.z));
  return Vec3f(unit(finish(hash)), unit(finish(hash + 1)), unit(finish(hash + 2))) * 2 - Vec3f(1);
}

}  // namespace zbq
