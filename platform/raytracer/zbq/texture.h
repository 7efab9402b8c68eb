#pragma once

#include <compare>
#include <cstdint>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "krPicture/Picture.h"
#include "zbq/shader.h"

namespace zbq {

float displayToLight(float value);  // the sRGB curve

enum Wrap { kRepeat = 0, kEdge = 1, kBorder = 2 };

struct TextureSettings {
  std::u16string file;
  bool invert = false;     // the colours, not alpha
  bool cube = false;       // looked up by direction
  bool panorama = false;   // shows all directions, and is looked up by latitude and longitude
  bool linearize = false;  // the picture holds display colours; those with light values stay
  int wrapU = kRepeat, wrapV = kRepeat;
  float border[4] = {0, 0, 0, 1};
  auto operator<=>(const TextureSettings&) const = default;
};

// A picture that shaders can look up: bilinear, v = 0 at the bottom row; by one number the nearest
// texel, since such textures hold numbers. Coordinates that aren't finite read the texel at (0, 0).
class Texture : public HostTexture, public std::enable_shared_from_this<Texture> {
 public:
  // Null when the file can't be read. While anybody holds a texture, asking again for the same file
  // and settings gives the same one, unless the file has changed. Cubes and panoramas may come in
  // any layout of krPicture/Panorama.h.
  static std::shared_ptr<const Texture> open(const TextureSettings& settings);

  // From a picture in memory, whose floats are what lookups give. `file` isn't read, and a panorama
  // has to be one.
  Texture(std::shared_ptr<const krPicture::Picture> picture, const TextureSettings& settings);
  virtual ~Texture() = default;

  bool isCube() const { return m_cube; }
  bool isPanorama() const { return m_panorama; }
  TextureHandle handle() const { return {this, m_id}; }

  void lookup(Vec4f& out, float u) const override;
  void lookup(Vec4f& out, const Vec2f& uv) const override;
  void lookup(Vec4f& out, const Vec3f& direction) const override;  // (x, z, -y) of the world's

  // A panorama as the light that matt surfaces get from it, which sums up all its texels.
  const HostTexture& soft() const;

  // While it lives, this thread looks panoramas up by their mean over about that part of the
  // sphere.
  class Blur {
   public:
    explicit Blur(float steradians) : m_outer(sBlur) { sBlur = steradians; }
    ~Blur() { sBlur = m_outer; }
    Blur(const Blur&) = delete;

   private:
    const float m_outer;
  };

 private:
  static thread_local float sBlur;

  void addLevels();
  void lookupBlurred(Vec4f& out, const Vec2f& uv) const;
  Vec4f texel(int x, int row) const;  // row 0 at the bottom
  Vec4f blend(int x0, int x1, int row0, int row1, float fx, float fy) const;
  Vec4f lookupPart(const Vec3f& direction) const;

  std::shared_ptr<const krPicture::Picture> m_picture;
  bool m_cube, m_panorama;
  int m_wrap[2];
  Vec4f m_border;
  std::int32_t m_id;
  float m_values[256];                                   // what the bytes of the picture stand for
  std::vector<std::shared_ptr<const Texture>> m_levels;  // of a panorama: ever smaller ones
  float m_leastBlur = std::numeric_limits<float>::infinity();  // for which they are read
  mutable std::shared_ptr<const HostTexture> m_soft;           // once it was asked for
};

}  // namespace zbq
