/*
 * Checks texture lookups against pictures whose right answers can be worked out by hand. The tests
 * either build a Texture from a small ramp in memory, or save a picture to a fresh temporary
 * folder and go through Texture::open, which also covers reading, conversion and sharing. Each
 * sample is then taken through look() and compared within a tolerance that suits the picture's
 * format. Tests that write files remove their folder at the end.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <functional>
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
  // Floats, since the ramp goes above 1.
  picture->isFloat = picture->isLinear = true;
  for (int y = 0; y < height; ++y)
    for (int x = 0; x < width; ++x)
      picture->floats.insert(picture->floats.end(), {float(x), float(y), 0, 1});
  return picture;
}

// The type of `at` chooses the lookup: a float for a row of texels, a Vec2f for a picture, a Vec3f
// for a direction into a cube.
template <class At>
Vec4f look(const Texture& texture, const At& at) {
  return lookupTexture(texture.handle(), at);
}

TEST(Texture, PlacesAndWraps) {
  constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();
  // Texel centres lie at (i + 0.5) / size, and v counts from the bottom while green counts from
  // the top. So u = 0.125 of 4 columns is the centre of column 0, and v = 0.25 of 2 rows that of
  // the lower row, where green is 1. At u = 0 a repeated picture blends columns 3 and 0 into 1.5.
  const struct {
    const char* name;
    int wrap;
    // One coordinate that is not a number sends both to 0: v = 0.9 alone would show the top row,
    // whose green is 0, but 1 is expected. The huge u is a whole number, so it wraps to the seam;
    // multiplied by the width before wrapping, it would overflow.
    Vec2f uv, expected;  // red and green
  } cases[] = {
      {"first texel, lower left", kRepeat, {0.125f, 0.25f}, {0, 1}},
      {"last one", kRepeat, {0.875f, 0.75f}, {3, 0}},
      {"half way", kRepeat, {0.25f, 0.5f}, {0.5f, 0.5f}},
      {"far out", kRepeat, {-6.875f, 5.25f}, {0, 1}},
      {"over the seam", kRepeat, {0, 0.25f}, {1.5f, 1}},
      {"held at the edge", kEdge, {7, -7}, {3, 1}},
      {"border", kBorder, {7, 0.25f}, {-1, -1}},
      {"up to the border", kBorder, {-5e-6f, 1.000005f}, {0, 0}},  // but for rounding
      {"not a number", kEdge, {kNaN, 0.9f}, {0, 1}},
      {"huge", kRepeat, {3e38f, 0.25f}, {1.5f, 1}},
  };
  for (const auto& c : cases) {
    TextureSettings settings;
    settings.wrapU = settings.wrapV = c.wrap;
    // The ramp holds no negative number, so -1 can only come from the border.
    std::fill_n(settings.border, 4, -1.f);
    const auto texture = std::make_shared<const Texture>(ramp(4, 2), settings);
    const Vec4f seen = look(*texture, c.uv);
    EXPECT_NEAR(seen.x, c.expected.x, 1e-5f) << c.name;
    EXPECT_NEAR(seen.y, c.expected.y, 1e-5f) << c.name;
  }
  const auto texture = std::make_shared<const Texture>(ramp(4, 2), TextureSettings());
  // 0.49 * 4 = 1.96 lies in texel 1 and 0.51 * 4 = 2.04 in texel 2. Blended, they would give 1.46
  // and 1.54.
  EXPECT_EQ(look(*texture, 0.49f).x, 1);  // one number: no blending
  EXPECT_EQ(look(*texture, 0.51f).x, 2);
  EXPECT_EQ(look(*texture, kNaN).x, 0);
}

// What a standing cross shows in each cell, by column and row from the bottom; s and t from -1
// to 1.
Vec3f crossDirection(int column, int row, float s, float t) {
  if (row == 2)
    return column == 0 ? Vec3f(1, -s, t) : column == 1 ? Vec3f(-s, -1, t) : Vec3f(-1, s, t);
  // Cells beside the cross show no direction.
  if (column != 1) return {};
  return row == 3 ? Vec3f(-s, t, 1) : row == 1 ? Vec3f(-s, -t, -1) : Vec3f(-s, 1, -t);
}

// Each texel holds the direction d that it shows, as (d + 1) / 2.
TEST(Texture, EveryLayoutShowsEveryDirection) {
  // Splits u into the cell's index and the place within it, from -1 to 1: 0.5 of 3 cells gives
  // index 1 and place 0. Here u stays below 1, as it is taken at texel centres, so the index stays
  // below the count.
  const auto cell = [](float u, int count, int& index) {
    index = static_cast<int>(u * count);
    return 2 * (u * count - index) - 1;
  };
  using Direction = std::function<Vec3f(float u, float v)>;
  const struct {
    const char* name;
    int width, height;
    Direction at;
  } layouts[] = {{"latitude and longitude", 128, 64,
                  [](float u, float v) {
                    return latLongToDirection({u, v});
                  }},
                 {"standing cross", 96, 128,
                  [&](float u, float v) {
                    int column, row;
                    const float s = cell(u, 3, column), t = cell(v, 4, row);
                    return crossDirection(column, row, s, t);
                  }},
                 {"lying cross", 128, 96,
                  [&](float u, float v) {
                    int column, row;
                    const float s = cell(u, 4, column), t = cell(v, 3, row);
                    // The cells trade column for row, but s and t don't: each face keeps its
                    // orientation.
                    return crossDirection(row, column, s, t);
                  }},
                 {"ball", 128, 128, [](float u, float v) {
                    // The middle shows -y and the rim +y; half way out the angle is a quarter
                    // turn. The corners, beyond r = 1, are held at +y. With an even size no texel
                    // centre has r = 0, by which x and z are divided.
                    const float x = 2 * u - 1, z = 2 * v - 1, r = std::hypot(x, z),
                                angle = min(r, 1) * 3.1415927f;
                    return Vec3f(x / r * std::sin(angle), -std::cos(angle),
                                 z / r * std::sin(angle));
                  }}};
  // mkdtemp writes the folder's real name over the X's, so this must be a writable array, and it
  // names what is removed at the end.
  char folder[] = "/tmp/zbqTextureXXXXXX";
  const std::filesystem::path file = std::filesystem::path(mkdtemp(folder)) / "sky.hdr";
  for (const auto& layout : layouts) {
    Picture picture{layout.width, layout.height, true, true, {}, {}};
    for (int row = 0; row < layout.height; ++row)
      for (int x = 0; x < layout.width; ++x) {
        const Vec3f d =
            normalize(layout.at((x + 0.5f) / layout.width, 1 - (row + 0.5f) / layout.height));
        // An .hdr file holds no negative numbers, hence the shift, which the comparison below
        // undoes.
        picture.floats.insert(picture.floats.end(),
                              {d.x / 2 + 0.5f, d.y / 2 + 0.5f, d.z / 2 + 0.5f, 1});
      }
    krPicture::save(file.u16string().c_str(), picture);
    // The settings don't tell the layout; the four pictures differ in their proportions.
    const auto cube = Texture::open({.file = file.u16string(), .cube = true});
    const auto panorama = Texture::open({.file = file.u16string(), .panorama = true});
    ASSERT_TRUE(cube && panorama) << layout.name;
    // No direction has no right answer; the lookup only has to return.
    look(*cube, Vec3f());
    std::mt19937 random(1);
    // Three normal numbers, normalized, spread evenly over the sphere.
    std::normal_distribution<float> normal;
    for (int i = 0; i < 1000; ++i) {
      const Vec3f d = normalize({normal(random), normal(random), normal(random)});
      // The cube is asked with y up, so d = (0, 0, 1) becomes (0, 1, 0). The tolerance is about a
      // texel: 2 pi / 128 = 0.049.
      for (const Vec4f& seen :
           {look(*cube, Vec3f(d.x, d.z, -d.y)), look(*panorama, directionToLatLong(d))})
        EXPECT_LT(length(2 * seen.rgb() - Vec3f(1) - d), 0.06f)
            << layout.name << d.x << " " << d.y << " " << d.z;
    }
  }
  std::filesystem::remove_all(folder);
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
  // 188 / 255 = 0.737 is 0.5 in linear light.
  EXPECT_NEAR(look(*Texture::open(settings), Vec2f()).x, 0.5f, 0.01f);
  settings.invert = true;
  EXPECT_NEAR(look(*Texture::open(settings), Vec2f()).y, 1, 1e-6f);

  // Back to the settings of `first`, so that only the changed file can make a difference. As
  // `first` is still held, a new texture can't have its address by chance.
  settings = {.file = file.u16string()};
  picture.width = 2;
  picture.bytes.resize(8);
  krPicture::save(file.u16string().c_str(), picture);
  EXPECT_NE(Texture::open(settings), first);
  std::filesystem::remove_all(folder);
  // A missing file gives null, even while a texture made from it is alive.
  EXPECT_FALSE(Texture::open(settings));
}

// Samples of 16 bits are read as floats, and converted once.
TEST(Texture, FloatsOfOneFileSuitEachOfItsTextures) {
  char folder[] = "/tmp/zbqTextureXXXXXX";
  const std::filesystem::path file = std::filesystem::path(mkdtemp(folder)) / "grey.tif";
  // The pixel must start at byte 122, as its entry says: 8 bytes of header, 2 of count, 9 entries
  // of 12 and 4 that end the list. Another entry would move it.
  const std::uint16_t tiff[] = {0x4949, 42, 8, 0,   9,  // 9 entries: tag, SHORT, count, value
                                256,    3,  1, 0,   1,  0, 257, 3,   1, 0,   1, 0,  // one pixel
                                258,    3,  1, 0,   16, 0, 259, 3,   1, 0,   1, 0, 262, 3, 1,
                                0,      1,  0, 273, 3,  1, 0,   122, 0, 277, 3, 1, 0,   1, 0,
                                278,    3,  1, 0,   1,  0, 279, 3,   1, 0,   2, 0, 0,   0, 0x8000};
  // The stream is a temporary, so the file is closed before anything opens it.
  std::ofstream(file, std::ios::binary).write(reinterpret_cast<const char*>(tiff), sizeof tiff);
  // Keeps the earlier textures alive while later ones are opened from the same file.
  std::vector<std::shared_ptr<const Texture>> kept;
  // Converting 0.5 twice would give about 0.04 instead of 0.214. Inversion comes before
  // conversion: 1 - 0.5 gives 0.214 again, while the other order would give 0.786.
  for (const int wrap : {kRepeat, kEdge})
    for (const auto& [linearize, invert, value] :
         {std::tuple(true, false, 0.214f), {false, false, 0.5f}, {true, true, 0.214f}}) {
      kept.push_back(Texture::open(
          {.file = file.u16string(), .invert = invert, .linearize = linearize, .wrapU = wrap}));
      ASSERT_TRUE(kept.back());
      EXPECT_NEAR(look(*kept.back(), Vec2f()).x, value, 1e-3f) << wrap << linearize << invert;
    }
  std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace zbq
