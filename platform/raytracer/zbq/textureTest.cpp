#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <limits>
#include <random>

#include "zbq/texture.h"

namespace zbq {
namespace {

using krPicture::Picture;

// Red grows with the column, green with the row from the top.
std::shared_ptr<Picture> ramp(int width, int height) {
  auto picture = std::make_shared<Picture>();
  picture->width = width;
  picture->height = height;
  picture->isFloat = picture->isLinear = true;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      picture->floats.insert(picture->floats.end(), {float(x), float(y), 0, 1});
  return picture;
}

template <class At>
Vec4f look(const Texture& texture, const At& at) {
  return lookupTexture(texture.handle(), at);
}

TEST(Texture, PlacesAndWraps) {
  constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
  const struct {
    const char* name;
    int wrap;
    Vec2f uv, expected;  // red and green
  } cases[] = {
      {"first texel, lower left", kRepeat, {0.125f, 0.25f}, {0, 1}},
      {"last one", kRepeat, {0.875f, 0.75f}, {3, 0}},
      {"half way", kRepeat, {0.25f, 0.5f}, {0.5f, 0.5f}},
      {"far out", kRepeat, {-6.875f, 5.25f}, {0, 1}},
      {"over the seam", kRepeat, {0, 0.25f}, {1.5f, 1}},
      {"held at the edge", kEdge, {7, -7}, {3, 1}},
      {"border", kBorder, {7, 0.25f}, {-1, -1}},
      {"half border", kBorder, {0, 0.25f}, {-0.5f, 0}},
      {"not a number", kEdge, {kNaN, 0.9f}, {0, 1}},
      {"huge", kRepeat, {3e38f, 0.25f}, {1.5f, 1}},
  };
  for (const auto& c : cases) {
    TextureSettings settings;
    settings.wrapU = settings.wrapV = c.wrap;
    std::fill_n(settings.border, 4, -1.f);
    const auto texture = std::make_shared<const Texture>(ramp(4, 2), settings);
    const Vec4f seen = look(*texture, c.uv);
    EXPECT_NEAR(seen.x, c.expected.x, 1e-5f) << c.name;
    EXPECT_NEAR(seen.y, c.expected.y, 1e-5f) << c.name;
  }
  const auto texture = std::make_shared<const Texture>(ramp(4, 2), TextureSettings());
  EXPECT_EQ(look(*texture, 0.49f).x, 1);  // one number: no blending
  EXPECT_EQ(look(*texture, 0.51f).x, 2);
  EXPECT_EQ(look(*texture, kNaN).x, 0);
}

// Both layouts of a picture of all directions that holds in each texel its own direction.
TEST(Texture, BothCubeLayoutsShowEveryDirection) {
  constexpr int kFace = 32;
  auto cross = std::make_shared<Picture>(*ramp(3 * kFace, 4 * kFace));
  const auto put = [&](int column, int row, int x, int y, Vec3f d) {  // rows from the bottom
    d = normalize(d);
    const int line = 4 * kFace - 1 - (row * kFace + y);
    float* to = &cross->floats[4 * (line * 3 * kFace + column * kFace + x)];
    to[0] = d.x, to[1] = d.y, to[2] = d.z;
  };
  for (int y = 0; y < kFace; ++y)
    for (int x = 0; x < kFace; ++x) {
      const float s = (2 * x + 1.f) / kFace - 1, t = (2 * y + 1.f) / kFace - 1;
      put(1, 3, x, y, {-s, t, 1});
      put(0, 2, x, y, {1, -s, t});
      put(1, 2, x, y, {-s, -1, t});
      put(2, 2, x, y, {-1, s, t});
      put(1, 1, x, y, {-s, -t, -1});
      put(1, 0, x, y, {-s, 1, -t});
    }
  auto latLong = ramp(128, 64);
  for (int y = 0; y < 64; ++y)
    for (int x = 0; x < 128; ++x) {
      const float longitude = ((x + 0.5f) / 128 - 0.25f) * 6.2831853f;
      const float latitude = (0.5f - (y + 0.5f) / 64) * 3.1415927f;
      float* to = &latLong->floats[4 * (128 * y + x)];
      to[0] = std::cos(latitude) * std::cos(longitude);
      to[1] = -std::cos(latitude) * std::sin(longitude);
      to[2] = std::sin(latitude);
    }

  TextureSettings settings;
  settings.cube = true;
  std::mt19937 random(1);
  std::normal_distribution<float> normal;
  for (const auto& picture : {cross, latLong}) {
    const auto texture = std::make_shared<const Texture>(picture, settings);
    for (int i = 0; i < 1000; ++i) {
      const Vec3f d = normalize({normal(random), normal(random), normal(random)});
      const Vec3f seen = look(*texture, Vec3f(d.x, d.z, -d.y)).rgb();
      EXPECT_LT(length(seen - d), 0.06f) << d.x << " " << d.y << " " << d.z;
    }
    look(*texture, Vec3f());
  }
}

TEST(Texture, FilesAreSharedUntilTheyChange) {
  char folder[] = "/tmp/zbqTextureXXXXXX";
  const std::filesystem::path file = std::filesystem::path(mkdtemp(folder)) / "map.png";
  Picture picture{.width = 1, .height = 1, .bytes = {188, 0, 0, 255}, .floats = {}};
  krPicture::save(file.u16string().c_str(), picture);
  TextureSettings settings{.file = file.u16string()};
  const auto first = Texture::open(settings);
  ASSERT_TRUE(first);
  EXPECT_EQ(Texture::open(settings), first);

  settings.linearize = true;
  EXPECT_NEAR(look(*Texture::open(settings), Vec2f()).x, 0.5f, 0.01f);
  settings.invert = true;
  EXPECT_NEAR(look(*Texture::open(settings), Vec2f()).y, 1, 1e-6f);
  settings.cube = true;
  EXPECT_FALSE(Texture::open(settings)) << "1 x 1 shows no directions";

  settings = {.file = file.u16string()};
  picture.width = 2;
  picture.bytes.resize(8);
  krPicture::save(file.u16string().c_str(), picture);
  EXPECT_NE(Texture::open(settings), first);
  std::filesystem::remove_all(folder);
  EXPECT_FALSE(Texture::open(settings));
}

}  // namespace
}  // namespace zbq
