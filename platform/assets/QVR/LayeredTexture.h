#pragma once

#include <array>
#include <functional>
#include <memory>

#include "QVR/BrixtelShaderInterface.h"
#include "zbq/texture.h"

namespace QVR::QMX {

using Conversion = std::function<float(float)>;  // from a map's value to the shader's

// So many repeats of a map as a picture; it is looked up by their number.
class MapTexture : public zbq::Texture {
 public:
  MapTexture(std::shared_ptr<const krPicture::Picture> picture,
             const zbq::TextureSettings& settings, float repeats)
      : Texture(std::move(picture), settings), m_repeats(repeats) {}

  using Texture::lookup;
  void lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const override {
    Texture::lookup(out, at / m_repeats);
  }

 protected:
  const float m_repeats;
};

// A pattern whose colours are maps: each keeps its own size and goes on under the pattern.
class LayeredTexture : public MapTexture {
 public:
  struct Layer {
    zbq::Vec3f color{};  // without a map
    BrixtelShaderInterface::TextureRef map{};
    zbq::Mat3f placement{};  // from the pattern's coordinates to those of the map
  };
  struct Pattern {
    std::shared_ptr<const krPicture::Picture> shares;  // of the layers, as red, green and blue
    float repeats;                                     // that the shares show
    zbq::TextureSettings settings;
    std::array<Layer, 3> layers;
  };

  explicit LayeredTexture(Pattern pattern, Conversion convert = nullptr);

  using MapTexture::lookup;
  void lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const override;

 protected:
  zbq::Vec3f sharesAt(const zbq::Vec2f& at) const;
  zbq::Vec3f colorOf(int layer, const zbq::Vec2f& at) const;

 private:
  const std::array<Layer, 3> m_layers;
  const Conversion m_convert;
};

// What a fall from 1 to 0 within a repeat, along its sides, is along u and v.
struct Slopes {
  zbq::Vec2f operator()(float along, float up) const { return along * perAlong + up * perUp; }

  zbq::Vec2f perAlong, perUp;
};

// The same for a relief: each layer has its slopes along u and v as red and green and its height as
// blue, and the pattern adds the steps from layer to layer.
class LayeredSlopes final : public LayeredTexture {
 public:
  // A picture of shares that doesn't meet itself at its edges has no steps there.
  LayeredSlopes(Pattern pattern, const Slopes& slopes, bool meetsItself)
      : LayeredTexture(std::move(pattern)),
        m_slopes(slopes),
        m_meetsItself(meetsItself),
        m_pixel(0.002f * m_repeats) {}

  using LayeredTexture::lookup;
  void lookup(zbq::Vec4f& out, const zbq::Vec2f& at) const override;

 private:
  float offSeam(float place) const;

  const Slopes m_slopes;
  const bool m_meetsItself;
  const float m_pixel;  // about that of a pattern, in its repeats
};

}  // namespace QVR::QMX
