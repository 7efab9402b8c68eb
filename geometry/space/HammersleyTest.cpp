/*
 * Checks the sample tables against short lists worked out by hand, and the mappings by going to a
 * direction and back. Indexes outside the tables are used on purpose, as wrapping around is part
 * of what callers may rely on.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "geometry/space/Hammersley.h"

namespace krGeom {
namespace {

using krLinear::Vector;
using krLinear::VectorFlt;

TEST(Hammersley, Permutation) {
  HammersleyPermutation2 p;
  p.calculate(3);
  EXPECT_THAT(std::vector(p.data(), p.data() + 8), testing::ElementsAre(0, 4, 2, 6, 1, 5, 3, 7));
  EXPECT_EQ(p[-1], 7);
  p.calculate(2);
  // Place 9 in rows of 4 is x = 1, y = 2. The table for k = 2 is 0, 2, 1, 3, so the result is 1 *
  // 4 + 1.
  EXPECT_EQ(p.mapPeriodic(9, 4), 5);
  p.calculate(0);
  EXPECT_EQ(p[5], 0);
}

TEST(Hammersley, ScrambledSequences) {
  ScrambledHammersleySequence s;
  s.calculate(3, 9);
  // In base 3 the digits stay unscrambled: 5 is written 12, reversed 21, which gives 7/9.
  for (int i = 0; i < 9; ++i) EXPECT_FLOAT_EQ(s[i], (i % 3 * 3 + i / 3) / 9.f);
  s.calculate(5, 6);
  EXPECT_THAT(std::vector(s.data(), s.data() + 6),
              testing::ElementsAre(0, 0.6f, 0.4f, 0.2f, 0.8f, 0.12f));
  EXPECT_EQ(s[8], s[2]);
  EXPECT_EQ(s[-1], s[5]);
}

TEST(Hammersley, DirectionsAndBack) {
  VectorFlt d;
  mapSphericalCapToUniformCartesian(0.3f, 0, 0.7f, d);
  EXPECT_EQ(d, VectorFlt(0, 0, 1));
  mapSphericalCapToUniformCartesian(0.3f, 1, 2, d);
  EXPECT_EQ(d.z, -1);
  float u, v;
  mapUniformCartesianToSpherical({-1, 0, 0}, u, v);
  EXPECT_FLOAT_EQ(u, 0.5f);
  EXPECT_FLOAT_EQ(v, 0.5f);
  mapUniformCartesianToSpherical({0, 0, 1.0000001f}, u, v);  // rounded beyond the sphere
  EXPECT_EQ(u, 0);
  EXPECT_EQ(v, 1);
  // Stays off the poles, where u could not be recovered.
  for (const float a : {0.1f, 0.4f, 0.9f}) {
    mapSphericalToUniformCartesian(a, 1 - a, d);
    EXPECT_NEAR(d.length(), 1, 1e-6);
    mapUniformCartesianToSpherical(d, u, v);
    EXPECT_NEAR(u, a, 1e-6);
    EXPECT_NEAR(v, 1 - a, 1e-6);
  }
}

TEST(Hammersley, Hemispheres) {
  const Vector normal(1, -2, 0.5);
  // The length set here decides how many directions are made.
  kr::vector<Vector> directions(100);
  computeHemisphereVectors(normal, directions);
  for (const Vector& d : directions) {
    EXPECT_NEAR(d.length(), 1, 1e-12);
    EXPECT_GE(d * normal, 0);
  }
}

}  // namespace
}  // namespace krGeom
