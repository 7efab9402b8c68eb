/*
 * Pins down how limits turn into yes or no answers and how the size of a model fills those left
 * unset. The first test drives one object through a chain of setters, so later checks rest on what
 * earlier calls left in it and in the running extremes. The second adjusts differently prepared
 * objects to one box and compares their reports as a single text.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "tessellation/TessellationProperties.h"
#include "tessellation/TestOutput.h"

namespace krTess {
namespace {

using krLinear::Normal;
using Properties = TessellationProperties;

TEST(TessellationProperties, TestsFollowTheLimits) {
  Properties p(Properties::kTessellationOn);
  double largest = -1, cosine = 1;
  EXPECT_FALSE(p.testMaxChord({0, 0, 0}, {1e9, 0, 0}));
  EXPECT_FALSE(p.testChordDev({0, 0, 0}, {1, 9, 0}, {2, 0, 0}, 1, largest));
  EXPECT_FALSE(p.testNormalDev(Normal::xAxis, Normal::yAxis, cosine));

  // The maximum of 2 lowers the minimum from 1 to 0.5, the factor 0 changes nothing, and the
  // factor 2 leaves minimum 0.25, maximum 1 and deviation 0.1.
  p.setMinChordLength(1);
  p.setMaxChordLength(2);
  p.setChordalDeviation(0.2);
  p.setNormalTolerance(30);
  p.scaleTolerances(0);
  p.scaleTolerances(2);
  EXPECT_EQ(p.getMinChordLength(), 0.25);
  EXPECT_TRUE(p.testMaxChord({0, 0, 0}, {1.1, 0, 0}));
  EXPECT_FALSE(p.testMinChord({0, 0, 0}, {0.2, 0, 0}));
  EXPECT_FALSE(p.testChordDev({0, 0, 0}, {1, 0.15, 0}, {2, 0, 0}, 2, largest));
  // With both chord ends in one place the distance to that point counts: 0.12 exceeds 0.1, but the
  // larger 0.15 stays recorded.
  EXPECT_TRUE(p.testChordDev({1, 0, 0}, {1, 0.12, 0}, {1, 0, 0}, 1, largest));
  EXPECT_DOUBLE_EQ(largest, 0.15);
  EXPECT_TRUE(p.testChordDev({0, 0, 0}, {3, 0, 0}, {2, 0, 0}, 1, largest));
  EXPECT_TRUE(p.testChordDev({0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 9}, {.5, .5, -1}, 1, largest));
  EXPECT_DOUBLE_EQ(largest, -1);
  EXPECT_TRUE(p.testNormalDev(Normal::xAxis, Normal(1, 1, 0), cosine));
  EXPECT_FALSE(p.testNormalDev(Normal::xAxis, -Normal::xAxis, cosine));
  EXPECT_DOUBLE_EQ(cosine, std::sqrt(0.5));

  Properties other = p;
  other.setChordalDeviationMultiplier(2);
  EXPECT_TRUE(equivalent(p, other));
  for (double none : {double(NAN), 0.0}) {
    other.setChordalDeviation(none);
    other.setMaxChordLength(none);
    EXPECT_EQ(other.getChordalDeviation(), -1);
    EXPECT_EQ(other.getMaxChordLength(), -1);
  }
  EXPECT_FALSE(equivalent(p, other));
}

TEST(TessellationProperties, AdjustsToAModelAndReports) {
  // The diagonal is 100, so an unset deviation becomes 1, a hundredth of it.
  const krLinear::Range3d box({0, 0, 0}, {60, 80, 0});
  Properties unset(Properties::kTessellationOn), given = unset, coarse = unset, fixed = unset,
                                                 small = unset;
  given.setChordalDeviation(0.5);
  given.setMaxChordLength(0.1);
  coarse.setMinChordLength(7);
  fixed.setIsAdaptive(false);
  small.setChordalDeviation(50);  // it suits a larger assembly

  test::CapturedOutput output(0);
  for (Properties* p : {&unset, &given, &coarse, &fixed, &small}) {
    adjustProperties(*p, box);
    reportProperties(*p, output.stream());
  }
  // The normal tolerance of 10 is filled in only where no deviation was given.
  EXPECT_EQ(output.text(),
            "Tessellation settings: \n    adaptive; chord deviation = 1.000; min chord = 0.100; "
            "normal tol = 10.0; max span subdivisions = 10\n"
            "Tessellation settings: \n    adaptive; chord deviation = 0.500; min chord = 0.050; "
            "max chord = 0.400; max span subdivisions = 10\n"
            "Tessellation settings: \n    adaptive; chord deviation = 1.000; min chord = 7.000; "
            "normal tol = 10.0; max span subdivisions = 10\n"
            "Tessellation settings: \n    non-adaptive; type = per span; num samples = 2 "
            "(knot values)\n"
            "Tessellation settings: \n    adaptive; chord deviation = 50.000; min chord = 0.100; "
            "max span subdivisions = 10\n");
}

}  // namespace
}  // namespace krTess
