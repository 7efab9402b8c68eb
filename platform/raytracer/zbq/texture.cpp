#include "zbq/texture.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <map>

namespace zbq {

float displayToLight(float value) {
  return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}

namespace {

using krPicture::Picture;

float convert(float value, const TextureSettings& settings, bool isLinear) {
  if (settings.invert) value = 1 - value;
  return settings.linearize && !isLinear ? displayToLight(value) : value;
}

// Where a coordinate falls between two texels; -1 stands for the border colour.
struct Place {
  int first, second;
  float fraction;
};

int wrapped(int i, int size, int wrap) {
  if (i >= 0 && i < size) return i;
  if (wrap == kRepeat) return i < 0 ? i + size : i - size;
  return wrap == kBorder ? -1 : i < 0 ? 0 : size - 1;
}

Place place(float u, int size, int wrap) {
  if (wrap == kRepeat) u -= std::floor(u);
  const float x = clamp(u * size - 0.5f, -1, size);
  const float below = std::floor(x);
  const int i = static_cast<int>(below);
  return {wrapped(i, size, wrap), wrapped(i + 1, size, wrap), x - below};
}

struct Key {
  std::u16string file;
  std::filesystem::file_time_type time;
  std::uintmax_t size;
  TextureSettings settings;
  auto operator<=>(const Key&) const = default;
  bool hasSamePicture(const Key& other) const {
    return file == other.file && time == other.time && size == other.size;
  }
};

std::int32_t nextId() {
  static std::int32_t last = -1;
  return ++last;
}

}  // namespace

std::shared_ptr<const Texture> Texture::open(const TextureSettings& settings) {
  static std::map<Key, std::weak_ptr<const Texture>> textures;
  std::error_code missing;
  const std::filesystem::path path(krPicture::systemPath(settings.file.c_str()));
  const Key key{settings.file, std::filesystem::last_write_time(path, missing),
                std::filesystem::file_size(path, missing), settings};
  if (missing) return nullptr;
  if (const auto found = textures.find(key); found != textures.end())
    if (auto texture = found->second.lock()) return texture;
  std::erase_if(textures, [](const auto& entry) { return entry.second.expired(); });

  std::shared_ptr<const Picture> picture;
  for (auto i = textures.lower_bound({key.file, key.time, key.size, {}});
       i != textures.end() && i->first.hasSamePicture(key) && !picture; ++i)
    if (const auto texture = i->second.lock()) picture = texture->m_picture;
  if (!picture) {
    auto loaded = std::make_shared<Picture>();
    if (!krPicture::load(settings.file.c_str(), *loaded)) return nullptr;
    picture = std::move(loaded);
  }
  if (!isUsable(*picture, settings.cube)) return nullptr;
  const auto texture = std::make_shared<const Texture>(std::move(picture), settings);
  textures[key] = texture;
  return texture;
}

bool Texture::isUsable(const Picture& picture, bool cube) {
  const int w = picture.width, h = picture.height;
  return w > 0 && h > 0 && (!cube || w == 2 * h || (w % 3 == 0 && h % 4 == 0 && w / 3 == h / 4));
}

Texture::Texture(std::shared_ptr<const Picture> picture, const TextureSettings& settings)
    : m_picture(std::move(picture)),
      m_cube(settings.cube),
      m_wrap{settings.wrapU, settings.wrapV},
      m_border(settings.border[0], settings.border[1], settings.border[2], settings.border[3]),
      m_id(nextId()) {
  for (int i = 0; i < 256; ++i) m_values[i] = convert(i / 255.f, settings, m_picture->isLinear);
  if (m_picture->isFloat && (settings.invert || (settings.linearize && !m_picture->isLinear))) {
    auto converted = std::make_shared<Picture>(*m_picture);
    for (std::size_t i = 0; i < converted->floats.size(); ++i)
      if (i % 4 != 3)
        converted->floats[i] = convert(converted->floats[i], settings, m_picture->isLinear);
    m_picture = std::move(converted);
  }
}

Vec4f Texture::texel(int x, int row) const { return blend(x, x, row, row, 0, 0); }

// Shading spends much of its time here: all four channels go through one register.
Vec4f Texture::blend(int x0, int x1, int row0, int row1, float fx, float fy) const {
  using Quad [[gnu::vector_size(16)]] = float;
  const Picture& p = *m_picture;
  const auto at = [&](int x, int row) {
    Quad texel;
    const std::size_t i = 4 * (std::size_t(p.height - 1 - row) * p.width + x);
    if (x < 0 || row < 0)
      std::memcpy(&texel, &m_border, sizeof texel);
    else if (p.isFloat)
      std::memcpy(&texel, &p.floats[i], sizeof texel);
    else
      texel = Quad{m_values[p.bytes[i]], m_values[p.bytes[i + 1]], m_values[p.bytes[i + 2]],
                   p.bytes[i + 3] * (1 / 255.f)};
    return texel;
  };
  const Quad lower = at(x0, row0) * (1 - fx) + at(x1, row0) * fx;
  const Quad upper = at(x0, row1) * (1 - fx) + at(x1, row1) * fx;
  return std::bit_cast<Vec4f>(lower * (1 - fy) + upper * fy);
}

void Texture::lookup(Vec4f& out, float u) const {
  if (!std::isfinite(u)) u = 0;
  const int size = m_picture->width;
  if (m_wrap[0] == kRepeat) u -= std::floor(u);
  const int x = static_cast<int>(clamp(std::floor(u * size), -1, size));
  const int inside = x == size && m_wrap[0] == kRepeat ? size - 1 : wrapped(x, size, m_wrap[0]);
  out = inside < 0 ? m_border : texel(inside, 0);
}

void Texture::lookup(Vec4f& out, const Vec2f& uv) const {
  if (!std::isfinite(uv.x) || !std::isfinite(uv.y)) {
    out = texel(0, 0);
    return;
  }
  const Place x = place(uv.x, m_picture->width, m_wrap[0]);
  const Place y = place(uv.y, m_picture->height, m_wrap[1]);
  out = blend(x.first, x.second, y.first, y.second, x.fraction, y.fraction);
}

void Texture::lookup(Vec4f& out, const Vec3f& direction) const {
  const Vec3f d = normalize({direction.x, -direction.z, direction.y});
  if (!std::isfinite(dot(d, d))) {
    out = texel(0, 0);
  } else if (m_picture->width != 2 * m_picture->height) {
    out = lookupCross(d);
  } else {
    const Vec2f uv = directionToLatLong(d);
    const Place x = place(uv.x, m_picture->width, kRepeat);
    const Place y = place(uv.y, m_picture->height, kEdge);
    out = blend(x.first, x.second, y.first, y.second, x.fraction, y.fraction);
  }
}

// The faces of the upright cross, rows from the bottom: +Y (turned by 180 degrees), -Z, then
// +X, -Y, -X side by side, +Z on top.
Vec4f Texture::lookupCross(const Vec3f& d) const {
  const Vec3f a = abs(d);
  int column = 1, row;
  float s, t, divisor;
  if (a.x >= a.y && a.x >= a.z) {
    column = d.x > 0 ? 0 : 2;
    row = 2;
    s = d.x > 0 ? -d.y : d.y;
    t = d.z;
    divisor = a.x;
  } else if (a.y >= a.z) {
    row = d.y > 0 ? 0 : 2;
    s = d.y > 0 ? -d.x : -d.x;
    t = d.y > 0 ? -d.z : d.z;
    divisor = a.y;
  } else {
    row = d.z > 0 ? 3 : 1;
    s = -d.x;
    t = d.z > 0 ? d.y : -d.y;
    divisor = a.z;
  }
  const int size = m_picture->width / 3;
  const float scale = divisor > 0 ? 0.5f / divisor : 0;
  const Place x = place(s * scale + 0.5f, size, kEdge), y = place(t * scale + 0.5f, size, kEdge);
  return blend(column * size + x.first, column * size + x.second, row * size + y.first,
               row * size + y.second, x.fraction, y.fraction);
}

}  // namespace zbq
