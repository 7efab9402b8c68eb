#pragma once

#include "zbq/math.h"

// Pseudo-random functions of a point, the same on every machine. Points that aren't finite give 0.
namespace zbq {

// Gradient noise in [-1, 1], 0 at whole numbers.
float gradientNoise(const Vec2f& point);
float gradientNoise(const Vec3f& point);
float gradientNoise(const Vec4f& point);

// Smooth between random values at whole numbers, in [0, 1].
float valueNoise(float x);
float valueNoise(const Vec2f& point);

// Values in [-1, 1] of the cell with this corner.
float cellValue(const Vec3f& cell);
Vec3f cellVector(const Vec3f& cell);

}  // namespace zbq
