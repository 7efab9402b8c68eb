#include "QVR/LayeredTexture.h"

#include <algorithm>
#include <cmath>

namespace QVR::QMX {
namespace {

constexpr float kPixel = 0.002f;  // about that of a pattern, in its repeats

// So far inside a repeat that neither the pixels beside it nor those around them lie beyond.
float offSeam(float place) {
  const float begin = std::floor(place);
  return begin + std::clamp(place - begin, 1.5f * kPixel, 1 - 1.5f * kPixel);
}

}  // namespace

LayeredTexture::LayeredTexture(Pattern pattern, Conversion convert)
    : Texture(std::move(pattern.shares), pattern.settings),
      m_layers(std::move(pattern.layers)),
      m_convert(std::move(convert)) {}

void LayeredTexture::lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const {
  const zbq::Vec3f shares = sharesAt(at);
  const auto light = [&](int i, float share) {
    return share == 0 ? zbq::Vec3f() : share * colorOf(i, at);
  };
  const zbq::Vec3f color = light(0, shares.x) + light(1, shares.y) + light(2, shares.z);
  out = {color, 1};
  if (m_convert) out = {m_convert(color.x), m_convert(color.y), m_convert(color.z), 1};
}

zbq::Vec3f LayeredTexture::sharesAt(const zbq::Vec2f& at) const {
  zbq::Vec4f shares;
  Texture::lookup(shares, at);
  return shares.rgb();
}

zbq::Vec3f LayeredTexture::colorOf(int layer, const zbq::Vec2f& at) const {
  const auto& [color, map, placement] = m_layers[layer];
  if (!map.valid()) return color;
  return zbq::lookupTexture(map.handle(), zbq::transformTexture(at, placement)).rgb();
}

void LayeredSlopes::lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const {
  const zbq::Vec2f here = m_meetsItself ? at : zbq::Vec2f(offSeam(at.x), offSeam(at.y));
  const auto fall = [&](const zbq::Vec2f& step) {
    return (sharesAt(here - step) - sharesAt(here + step)) / (2 * kPixel);
  };
  const zbq::Vec3f shares = sharesAt(here), along = fall({kPixel, 0}), up = fall({0, kPixel});
  zbq::Vec3f sum;
  const auto add = [&](int i, float share, float fallAlong, float fallUp) {
    if (share == 0 && fallAlong == 0 && fallUp == 0) return;
    const zbq::Vec3f layer = colorOf(i, at);
    const zbq::Vec2f step = layer.z * m_slopes(fallAlong, fallUp);
    sum += share * layer + zbq::Vec3f(step.x, step.y, 0);
  };
  add(0, shares.x, along.x, up.x);
  add(1, shares.y, along.y, up.y);
  add(2, shares.z, along.z, up.z);
  out = {sum, 1};
}

}  // namespace QVR::QMX
