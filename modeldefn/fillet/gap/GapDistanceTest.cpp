/*
 * Tests the gap between two outlines by brute force. Random pairs in the plane z = 0 are broken
 * into points, and the least distance between the points of one and the other must agree with the
 * computed gap. The fixed seed repeats the same pairs on each run.
 */
#include <gtest/gtest.h>

#include <random>

#include "modeldefn/fillet/gap/GapDistance.h"

namespace msf {
namespace {

std::vector<Vector> pointsOf(const zs_msf_panelGap_side& side) {
  constexpr int kSteps = 150;
  std::vector<Vector> points;
  for (int i = 0; i <= kSteps; ++i) {
    points.push_back(side.centre + side.r * side.radialAt(side.theta * i / kSteps));
    if (side.ext_len > 0) points.push_back(side.closeOut().at(double(i) / kSteps));
  }
  return points;
}

// Among them are outlines that cross and arcs inside each other.
TEST(GapDistance, AgreesWithTryingAllPairsOfPoints) {
  std::mt19937 random(1);
  const auto upTo = [&](double most) { return most * (random() / 4294967296.0); };
  const auto outline = [&] {
    const double start = upTo(7), sense = random() % 2 ? 1 : -1;
    const Vector radial(std::cos(start), std::sin(start), 0);
    return zs_msf_panelGap_side{{upTo(4), upTo(4), 0}, radial,  sense * cross({0, 0, 1}, radial),
                                0.2 + upTo(3),         upTo(5), random() % 2 ? upTo(4) : 0};
  };
  for (int i = 0; i < 200; ++i) {
    const zs_msf_panelGap_side one = outline(), other = outline();
    const std::vector<Vector> others = pointsOf(other);
    double least = INFINITY;
    for (const Vector& P : pointsOf(one))
      for (const Vector& Q : others) least = std::min(least, (P - Q).length2());
    const double gap = zs_msf_panelGap_gap(one, other);
    // The samples lie on the outlines, so the true gap cannot exceed their least distance.
    EXPECT_LE(gap, std::sqrt(least) + NQ_tol_dist) << i;
    // Samples can miss the nearest spot: a radius of 3.2 turning by 5 puts them about 0.107 apart.
    EXPECT_GE(gap, std::sqrt(least) - 0.1) << i;
  }
}

}  // namespace
}  // namespace msf
