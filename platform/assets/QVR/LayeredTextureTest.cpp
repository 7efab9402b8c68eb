#include <gtest/gtest.h>

#include "QVR/LayeredTexture.h"

namespace QVR::QMX {
namespace {

using BrixtelShaderInterface::TextureRef;

// A row of pixels.
std::shared_ptr<const krPicture::Picture> row(const std::vector<zbq::Vec3f>& colors) {
  krPicture::Picture picture{int(colors.size()), 1, true, true, {}, {}};
  for (const zbq::Vec3f& c : colors)
    picture.floats.insert(picture.floats.end(), {c.x, c.y, c.z, 1});
  return std::make_shared<const krPicture::Picture>(std::move(picture));
}

zbq::Vec4f sample(const zbq::Texture& texture, float u) {
  return zbq::lookupTexture(texture.handle(), zbq::Vec2f(u, 0.5f));
}

TEST(LayeredTexture, ConvertsTheMixtureOfLayersThatGoOnUnderIt) {
  const TextureRef map(std::make_shared<zbq::Texture>(
      row({{0.2f, 0, 0}, {0.2f, 0, 0}, {0.6f, 0, 0}, {0.6f, 0, 0}}), zbq::TextureSettings()));
  const zbq::Mat3f halfAsDense{{0.5f, 0, 0, 0, 1, 0, 0.25f, 0, 1}};
  const auto texture = std::make_shared<LayeredTexture>(
      LayeredTexture::Pattern{row({{1, 0, 0}, {0.5f, 0.5f, 0}, {0, 1, 0}, {0, 0, 1}}),
                              1,
                              {},
                              {{{{}, map, halfAsDense}, {{0.8f, 0, 0}}, {{0.3f, 0, 0}}}}},
      [](float value) { return value * value; });
  const std::pair<float, float> placesAndRoots[] = {{0.125f, 0.2f}, {0.375f, 0.55f},
                                                    {0.625f, 0.8f}, {0.875f, 0.3f},
                                                    {1.125f, 0.6f}, {2.125f, 0.2f}};
  for (const auto& [u, root] : placesAndRoots)
    EXPECT_NEAR(sample(*texture, u).x, root * root, 1e-4) << u;
}

TEST(LayeredSlopes, ClimbFromLayerToLayerButNotWhereACutBeginsAnew) {
  constexpr float kRepeats = 2;
  std::vector<zbq::Vec3f> halves(512, {1, 0, 0});
  std::fill(halves.begin() + 256, halves.end(), zbq::Vec3f(0, 1, 0));
  for (const bool meetsItself : {true, false}) {
    const auto texture = std::make_shared<LayeredSlopes>(
        LayeredTexture::Pattern{row(halves), kRepeats, {}, {{{{0, 0, 0.2f}}, {{0, 0, 0.6f}}, {}}}},
        Slopes{{1, 0}, {0, 1}}, meetsItself);
    const auto climb = [&](float from, float to) {
      constexpr float kStep = 1e-4f;
      float height = 0;
      for (float u = from; u < to; u += kStep) height -= sample(*texture, u).x * kStep;
      return height;
    };
    EXPECT_NEAR(climb(0.8f, 1.2f), 0.4, 0.01);
    EXPECT_NEAR(climb(1.8f, 2.2f), meetsItself ? -0.4 : 0, 0.01);
  }
}

}  // namespace
}  // namespace QVR::QMX
