/*
 * Tests the maps by round trips, sums and known points. Directions go to the image and back, the
 * solid angles of each layout's pixels must add up to the whole sphere, and a few points are
 * compared with fixed directions. Layouts go by the numbers of EnvironmentMap::Type, where 2 makes
 * a horizontal cross and an extra 3 the vertical one. The rest covers the choice of layout by
 * image size and the copying of cube faces.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <random>

#include "image/EnvironmentMap.h"
#include "krLinear/operations.h"

namespace krImage {
namespace {

using krLinear::VectorFlt;

std::unique_ptr<EnvironmentMap> makeMap(int type) {
  if (type == EnvironmentMap::kSphere) return std::make_unique<SphereMap>(256);
  if (type == EnvironmentMap::kLatLong) return std::make_unique<LatLongMap>(256, 128);
  return std::make_unique<CrossMap>(64, type == EnvironmentMap::kCross);
}

TEST(EnvironmentMap, DirectionsComeBack) {
  // The fixed seed repeats the directions on each run; three normal values spread them evenly over
  // the sphere.
  std::mt19937 random(1);
  std::normal_distribution<float> normal;
  for (int type = 0; type < 4; ++type) {  // the last one: a vertical cross
    const auto map = makeMap(type);
    for (int i = 0; i < 1000; ++i) {
      VectorFlt direction(normal(random), normal(random), normal(random)), back;
      direction.normalize();
      float u, v, omega;
      map->dirToCoord(direction, u, v);
      ASSERT_TRUE(map->isValidCoord(u, v));
      ASSERT_TRUE(map->coordToDir(u, v, back, omega, true));
      ASSERT_TRUE(krLinear::equivalent(direction, back, 1e-4));
      ASSERT_GE(omega, 0);
    }
    float u, v;
    for (int k = 0; k < 27; ++k) {  // towards the middles of a cube's faces, edges and corners
      VectorFlt direction(float(k % 3 - 1), float(k / 3 % 3 - 1), float(k / 9 - 1)), back;
      // k = 13 is the zero vector, and k = 16 is +Y, which a sphere map spreads over its whole
      // rim.
      if (k == 13 || (k == 16 && type == EnvironmentMap::kSphere)) continue;
      direction.normalize();
      map->dirToCoord(direction, u, v);
      EXPECT_TRUE(map->coordToDir(u, v, back)) << type << " " << k;
      EXPECT_TRUE(krLinear::equivalent(direction, back, 1e-4)) << type << " " << k;
    }
    map->dirToCoord(VectorFlt(0, 0, 1.0001f), u, v);  // a little too long
    EXPECT_TRUE(std::isfinite(u) && std::isfinite(v));
  }
}

TEST(EnvironmentMap, SolidAnglesCoverTheSphere) {
  // Whole image sizes that match makeMap: a cross with faces of 64 is 4 * 64 by 3 * 64 or the
  // reverse.
  const int sizes[4][2] = {{256, 256}, {256, 128}, {256, 192}, {192, 256}};
  for (int type = 0; type < 4; ++type) {
    const auto map = makeMap(type);
    const auto [width, height] = sizes[type];
    double sum = 0;
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        VectorFlt direction;
        float omega;
        // Pixels off the map yield a solid angle of 0, so the result can go unchecked.
        map->coordToDir((float(x) + 0.5f) / float(width), (float(y) + 0.5f) / float(height),
                        direction, omega, true);
        sum += omega;
      }
    EXPECT_NEAR(sum, 4 * M_PI, 0.1) << type;
  }
}

TEST(EnvironmentMap, FixedPoints) {
  // In the vertical cross v = 0.625 is 2.5 of 4 rows, the middle of row 2, where -Y lies; v =
  // 0.125 is the middle of row 0, where +Y lies.
  const struct {
    int type;
    float u, v;
    VectorFlt direction;
  } cases[] = {{0, 0.5f, 0.5f, {0, -1, 0}},   {1, 0.5f, 0.5f, {0, -1, 0}},
               {1, 0.25f, 0.5f, {1, 0, 0}},   {1, 0.75f, 0.5f, {-1, 0, 0}},
               {1, 0, 0.5f, {0, 1, 0}},       {1, 0.5f, 1, {0, 0, 1}},
               {3, 0.5f, 0.625f, {0, -1, 0}}, {3, 0.5f, 0.125f, {0, 1, 0}}};
  for (const auto& c : cases) {
    VectorFlt direction;
    EXPECT_TRUE(makeMap(c.type)->coordToDir(c.u, c.v, direction));
    EXPECT_TRUE(krLinear::equivalent(direction, c.direction, 1e-6)) << c.type;
  }
  VectorFlt direction;
  // 0.45 * 0.45 taken twice is 0.405, more than the circle's 0.25.
  EXPECT_FALSE(makeMap(0)->coordToDir(0.95f, 0.95f, direction));
  EXPECT_FALSE(makeMap(3)->coordToDir(0.1f, 0.1f, direction));
}

TEST(EnvironmentMap, RecognisesShapes) {
  const struct {
    // 1024 by 768 has the shape of a horizontal cross, which newEnvironmentMap doesn't recognise.
    int width, height, type;
  } cases[] = {{512, 512, 0}, {1024, 512, 1}, {768, 1024, 2}, {1024, 768, -1}, {700, 300, -1}};
  for (const auto& c : cases) {
    const kr::Reference<Image> image(new TypedImage<unsigned char>(c.width, c.height));
    const kr::Reference<EnvironmentMap> map(newEnvironmentMap(*image));
    EXPECT_EQ(map ? map->type() : -1, c.type);
  }
}

TEST(CrossMap, FacesGoInAndOut) {
  for (const bool horizontal : {false, true}) {
    CrossMap map(8, horizontal);
    map.setImage(new TypedImage<unsigned char>(8 * map.columns(), 8 * map.rows()));
    for (int face = 0; face < 6; ++face) {
      TypedImage<unsigned char> in(8, 8), out;
      // The 64 values of a face all differ, so a missed or doubled turn would show.
      for (int i = 0; i < 64; ++i) in.pixels()[i] = static_cast<unsigned char>(i + face);
      map.pasteFace(in, face);
      map.copyFace(*map.image(), out, face);
      EXPECT_TRUE(std::equal(in.pixels(), in.pixels() + 64, out.pixels()));
    }
    TypedImage<unsigned char> out;
    // 25 divides by neither 3 nor 4, so nothing is copied from either cross.
    map.copyFace(TypedImage<unsigned char>(25, 33), out, 0);
    EXPECT_EQ(out.area(), 0);
  }
}

}  // namespace
}  // namespace krImage
