/*
 * Draws a texture through a short-lived icon and looks up colours in pictures held in memory. A
 * picture whose size is refused, or that was given null pixels, stays empty, and GetColor then
 * finds nothing.
 */
#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {

void drawTexture(Renderer& renderer, TextureID texture, const Box2& bounds, double opacity) {
  ResourceIcon2D icon(texture);
  icon.SetBounds(bounds);
  icon.SetOpacity(opacity);
  renderer.RenderResourceIcon2D(&icon);
}

PixelIcon2D::PixelIcon2D(int width, int height, PixelFormat format)
    : m_width(width), m_height(height), m_format(format) {
  // Checked before multiplying; the largest picture takes 4 * 4096 * 4096 = 67108864 bytes. The
  // new bytes are zero, hence clear.
  if (std::min(width, height) >= 1 && std::max(width, height) <= kLargestSide)
    m_pixels.resize(std::size_t{4} * width * height);
}

PixelIcon2D::PixelIcon2D(int width, int height, const unsigned char* pixels, PixelFormat format)
    : PixelIcon2D(width, height, format) {
  if (pixels)
    std::copy_n(pixels, m_pixels.size(), m_pixels.begin());
  else
    m_pixels = {};
}

bool PixelIcon2D::GetColor(const Vector2& point, Vector3& rgb) const {
  const Vector2 inside = point - GetBounds().Min();
  const double column = std::ceil(m_width * (inside.x / GetWidth()));
  const double row = std::floor(m_height * (1 - inside.y / GetHeight()));
  // Written as a negation so that NaN, as from 0 / 0 in bounds without size, also counts as
  // outside.
  if (m_pixels.empty() || !(column >= 0 && column < m_width && row >= 0 && row < m_height))
    return false;
  const unsigned char* pixel = &m_pixels[4 * static_cast<std::size_t>(row * m_width + column)];
  if (pixel[3] == 0) return false;
  rgb = {pixel[0] / 255.0, pixel[1] / 255.0, pixel[2] / 255.0};
  if (m_format == BGRA) std::swap(rgb.x, rgb.z);
  return true;
}

}  // namespace Orbitor
