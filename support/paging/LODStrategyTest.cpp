#include <gtest/gtest.h>

#include "support/paging/LODStrategy.h"

namespace krSupport {
namespace {

struct Screen : LODStrategy {
  using LODStrategy::calculateNormalizedScreenData;
  using LODStrategy::transformToScreenSpace;
};

TEST(LODStrategy, MeasuresABoxOnTheScreen) {
  krLinear::ProjMatrix perspective;  // w = z
  perspective(2, 3) = 1;
  perspective(3, 3) = 0;
  const struct {
    BoundingBox box;
    float size, distance;
  } cases[] = {
      {{{-1, -1, 2}, {1, 1, 4}}, 0.25f, 0},
      {{{0.6, 0.8, 1}, {0.6, 0.8, 1}}, 0, 0.5f},
      {{{0, 0, 1}, {9, 9, 1}}, 1, 1},
      {{{0, 0, 0}, {1, 1, 1}}, 1, 1},  // a corner at the eye
  };
  for (const auto& c : cases) {
    BoundingBox screen;
    float size, distance;
    Screen::transformToScreenSpace(c.box, perspective, screen);
    Screen::calculateNormalizedScreenData(screen, size, distance);
    EXPECT_NEAR(size, c.size, 1e-6);
    EXPECT_NEAR(distance, c.distance, 1e-6);
  }
}

}  // namespace
}  // namespace krSupport
