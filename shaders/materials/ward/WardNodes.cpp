#include "shaders/materials/ward/WardNodes.h"

#include <cmath>

namespace zbq::shading {
namespace {

Vec2f transformNode(Vec2f uv, const Mat4f& xform) {
  const Vec4f at = Vec4f(uv.x, uv.y, 1, 1) * xform;
  return {at.x, at.y};
}

// Noise in octaves of doubling frequency; a fraction of a level counts as a whole one. After 24
// octaves floats have no more digits to give.
template <class Shape>
float octaveNoiseSum(ShadingServices& services, const Vec3f& p, float phase, float levels,
                     const Shape& shape) {
  float sum = 0, frequency = 1;
  for (int octave = 0; octave < levels && octave < 24; ++octave, frequency *= 2)
    sum += shape((2 * services.noise4({p * frequency, phase}) - 1) / frequency);
  return sum;
}

}  // namespace

Vec4f UnifiedBitmapNode::operator()(Vec2f uv) const {
  const Vec4f texel = lookupTexture(texture, transformNode(uv, xform));
  return {texel.rgb() * amount, texel.w};
}

float NoiseNode::share(ShadingServices& services, const Vec3f& point) const {
  const Vec3f p = transformPoint(point, xform) / size;
  float t = 0;
  if (type == 0) t = services.noise4({p, phase});
  if (type == 1)
    t = (octaveNoiseSum(services, p, phase, levels, [](float v) { return v; }) + 1) * 0.5f;
  if (type == 2)
    t = octaveNoiseSum(services, p, phase, levels, [](float v) { return std::fabs(v); });

  if (thresholdLow > t) return 0;
  if (t > thresholdHigh) return 1;
  const float range = thresholdHigh - thresholdLow;
  return range != 0 ? (t - thresholdLow) / range : t;
}

Vec4f TileNode::operator()(ShadingServices& services, Vec2f uv, const Vec4f& brickColor,
                           const Vec4f& mortarColor) const {
  Vec2f at = transformNode(uv, xform);
  const auto inside = [](float& x, bool repeat) {
    if (x >= 0 && x <= 1) return true;
    x -= std::floor(x);
    return repeat;
  };
  if (!inside(at.x, repeatX) || !inside(at.y, repeatY)) return {};

  const Brick brick = tilePattern(services, at);
  const float shade =
      max(brick.random * colorVariance + 1, 0) * max(brick.random * fadeVariance + 1, 0);
  const Vec4f color = lerp(mortarColor, brickColor * shade, brick.coverage);
  return {clamp(color.rgb(), 0, 1), clampUnit(color.w)};
}

namespace {

// Whether an edit applies to the row or column of this number, counted from 1. An edit that isn't
// wanted passes; one without a period applies nowhere.
bool passesEdit(bool use, float number, int period) {
  if (!use) return true;
  const float phase = std::trunc(number - std::floor(number / period) * period);
  return phase == 0 && (period == 1 || number != 1);
}

// 1 between the gaps at both ends of a cell, f being the place in the cell. Edges are as wide as
// `width`; a cell narrower than that shows its average.
float pulse(float f, float gap, float width) {
  if (width >= 1) return 1 - gap * 2;
  const auto step = [&](float edge) {
    const float start = edge - width;
    return clampUnit((f - start) / (edge - start));
  };
  const float least = max(1 - gap / width, 0);
  const float rise = min(max(step(gap), least), 1);
  return rise - min(step(1 - gap), gap * 2 / width);
}

}  // namespace

TileNode::Brick TileNode::tilePattern(ShadingServices& services, Vec2f at) const {
  const auto random = [&](float key) { return 2 * services.noise1(key) - 1; };
  float width = 1 / (horizontalCount + horizontalGap);
  float height = 1 / (verticalCount + verticalGap);
  float keyScale = 0;
  if ((useRowEdit || useColumnEdit) &&
      passesEdit(useRowEdit, std::floor(at.y / height) + 1, perRow) &&
      passesEdit(useColumnEdit, std::floor(at.x / width) + 1, perColumn)) {
    if (useRowEdit) width *= changeRow;
    if (useColumnEdit) {
      height *= changeColumn;
      keyScale = changeRow;
    }
  }

  Vec2f rough = at;
  if (edgeRoughness != 0) {
    const Vec2f cell(width / 17, height / 17);
    const float amplitude = edgeRoughness * 0.001f;
    rough.x += (2 * services.noise2(at / cell) - 1) * amplitude;
    rough.y += (2 * services.noise2(Vec2f(at.y, at.x) / cell) - 1) * amplitude;
  }
  // Edges are sharp inside the unit square; beyond it the pattern turns into its average.
  const float edge = max(std::fabs(std::trunc(rough.y)) + std::fabs(std::trunc(rough.x)), 1e-7f);

  const float y = rough.y / height, row = std::floor(y);
  float x = rough.x / width;
  if (randomShift != 0) x += (random(row + 0.5f + randomSeed) - 0.5f) * randomShift;
  if (y * 0.5f - std::floor(y * 0.5f) > 0.5f) x += lineShift + 0.5f;
  const float column = std::floor(x);

  Brick brick;
  brick.coverage = pulse(y - row, verticalGap / height, edge / height) *
                   pulse(x - column, horizontalGap / width, edge / width);

  // The brick that is cut off at the end of a row goes on in the first column.
  const float columns = 1 / width;
  float key = (column == std::trunc(columns) ? 0 : column) + columns;
  if (keyScale > 0 && keyScale != 1) key *= 1 - keyScale;
  brick.random = random(key * (row + 1) + randomSeed + 0.5f);

  if (holes > 0) {
    const float h = brick.random < 0 ? brick.random * brick.random : brick.random;
    const float solid = 1.f / (holes + 1.f);
    if (holes == 100 || h >= solid) brick.coverage = 0;
  }
  return brick;
}

}  // namespace zbq::shading
