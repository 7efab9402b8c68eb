#include "QVR/LayeredTexture.h"

#include <algorithm>
#include <cmath>

namespace QVR::QMX {

LayeredTexture::LayeredTexture(Pattern pattern, Conversion convert)
    : MapTexture(std::move(pattern.shares), pattern.settings, pattern.repeats),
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
  MapTexture::lookup(shares, at);
  return shares.rgb();
}

zbq::Vec3f LayeredTexture::colorOf(int layer, const zbq::Vec2f& at) const {
  const auto& [color, map, placement] = m_layers[layer];
  if (!map.valid()) return color;
  return zbq::lookupTexture(map.handle(), zbq::transformTexture(at, placement)).rgb();
}

// So far inside the picture that neither the pixels beside it nor those around them lie beyond.
float LayeredSlopes::offSeam(float place) const {
  const float begin = std::floor(place / m_repeats) * m_repeats, rim = 1.5f * m_pixel;
  return begin + std::clamp(place - begin, rim, m_repeats - rim);
}

void LayeredSlopes::lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const {
  const zbq::Vec2f here = m_meetsItself ? at : zbq::Vec2f(offSeam(at.x), offSeam(at.y));
  const auto fall = [&](const zbq::Vec2f& step) {
    return (sharesAt(here - step) - sharesAt(here + step)) / (2 * m_pixel);
  };
  const zbq::Vec3f shares = sharesAt(here), along = fall({m_pixel, 0}), up = fall({0, m_pixel});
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
