/*
 * Extends hills, cylinders and flat shapes through `extended`, which also checks that the status
 * agrees with the result, and then measures lengths, joints and the gap to the original. The flat
 * shapes have control points at chosen places, so that turning back, folding or refitting shows up
 * as a wrong position or direction.
 */
#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/extend/CutBack.h"
#include "modeldefn/surfalign/extend/Extension.h"

namespace surfalign::test {
namespace {

struct How {
  int pieceOnly = 0, refitRows = 0, strip = 0, bothEnds = 0, mode = kCutByLength;
};

OwnedSurface extended(const nq_surface* surface, const How& how, double f, double g) {
  OwnedSurface result;
  const int status = zs_srf_xtd_nonP_pos(surface, how.pieceOnly, how.refitRows, how.strip,
                                         how.bothEnds, how.mode, f, g, result.address());
  EXPECT_EQ(status, result ? 0 : -1);
  return result;
}

// Edges are numbered round the surface: 0 is v = vmin and 2 is v = vmax, while 1 and 3 are the
// ends in u.
double sideLength(const nq_surface* surface, int side) {
  return nq_len_bs(OwnedSpline(zs_get_CV_row_from_srf(surface, 2 * side, 0)), 0, nullptr);
}

TEST(Extension, PiecesHaveTheirLengthsAndJoinSmoothly) {
  const OwnedSurface hills = hillMaster(), round = cylinder(100, 1, 50);
  for (const nq_surface* surface : {hills.get(), round.get()})
    for (int strip : {0, 1})
      for (double f : {10.0, 0.0}) {
        SCOPED_TRACE(testing::Message() << surface->ratu << " strip " << strip << " f " << f);
        const OwnedSurface piece = extended(surface, {.pieceOnly = 1, .strip = strip}, f, 15);
        ASSERT_TRUE(piece);
        EXPECT_NEAR(sideLength(piece, 0), f, 0.01);
        EXPECT_NEAR(sideLength(piece, 1), 15, 0.01);
        const Joint joint = measureJoint(surface, piece, 3);
        EXPECT_LT(joint[0], 1e-3);
        // With f = 0 the side v = vmin shrinks to the corner and has no direction there, so
        // tangents and curvature are not compared. A strip is straight across the edge and can't
        // take over curvature, hence its wide limit below.
        if (f == 0) continue;
        EXPECT_LT(joint[1], 1e-3);
        EXPECT_LT(joint[2], strip ? 1 : 1e-3);
      }
}

TEST(Extension, TheWholeKeepsItsNetAndCoversTheOriginal) {
  const OwnedSurface hills = hillMaster(), round = cylinder(100, 1, 50);
  for (const nq_surface* surface : {hills.get(), round.get()})
    for (int variant = 0; variant < 5; ++variant) {
      SCOPED_TRACE(testing::Message() << surface->ratu << " variant " << variant);
      // Variants 0 to 3 combine refitRows and strip, and 4 is bothEnds alone, which the other
      // switches would cancel. A strip of 2 is accepted because pieceOnly is off.
      const How how{.refitRows = variant & 1, .strip = variant & 2, .bothEnds = variant == 4};
      const OwnedSurface whole = extended(surface, how, 8, 8);
      ASSERT_TRUE(whole);
      EXPECT_EQ(pointsOf(whole).size(), pointsOf(surface).size());
      for (int side : {0, 1})
        EXPECT_NEAR(sideLength(whole, side) - sideLength(surface, side), how.bothEnds ? 16 : 8,
                    0.2);
      EXPECT_LT(gap(surface, whole), how.strip || how.refitRows ? 0.3 : 0.02);
    }
}

// Its rows slow down towards both ends, and as polynomials they would stop at 11.5 and turn back.
TEST(Extension, WhatSlowsDownGoesOnForwards) {
  constexpr double kPlaces[] = {0, 2.5, 7.5, 10};
  const OwnedSurface flat = surfaceLike(
      [&](double u, double v) { return Vec(kPlaces[std::lround(3 * u)], 5 * v, 0); }, 3, 1, 1);
  for (const How& how : {How{}, {.pieceOnly = 1}, {.refitRows = 1}, {.bothEnds = 1}})
    for (double added : {2.0, 8.0}) {
      SCOPED_TRACE(testing::Message() << how.pieceOnly << how.refitRows << how.bothEnds);
      const OwnedSurface longer = extended(flat, how, added, added);
      ASSERT_TRUE(longer);
      EXPECT_NEAR(at(longer, 0, 0.5).x, how.pieceOnly ? 10 : how.bothEnds ? -added : 0, 1e-6);
      EXPECT_NEAR(at(longer, 1, 0.5).x, 10 + added, 1e-6);
      double before = -HUGE_VAL;
      for (double u : Interval{}.divide(50)) {
        const double x = at(longer, u, 0.5).x;
        EXPECT_GT(x, before);
        before = x;
      }
    }
}

// If only the last three points followed, the second of these would overtake the third.
TEST(Extension, ALongStripDoesNotFoldTheSurface) {
  // The last two points are 2 apart over a span of 0.5, so the surface ends at speed 3 * 2 / 0.5 =
  // 12. Another 20 then take 20 / 12 = 1.67 of the parameter, over three times the last span.
  constexpr double kPlaces[] = {0, 8, 16, 28, 30};
  OwnedSurface flat = surfaceLike(plane, 3, 2, 1);
  const ControlNet net(flat);
  for (int i = 0; i < net.count(0); ++i)
    for (int j = 0; j < net.count(1); ++j) store(Vec(kPlaces[i], 5 * j, 0), net.at(i, j));
  const OwnedSurface longer = extended(flat, {.strip = 1}, 20, 20);
  ASSERT_TRUE(longer);
  EXPECT_NEAR(at(longer, 1, 0.5).x, 50, 1e-6);
  for (double u : Interval{}.divide(100))
    EXPECT_GT(evaluate(longer, domainOf(longer, 0).at(u), 0.5, 1).Su.x, 0) << u;
}

// Its own creases are no folds, after which the whole surface would be fitted anew.
TEST(Extension, AStripLeavesSharpCreasesWhereTheyAre) {
  // Neighbouring segments run (10, 0, 20) and (10, 0, -20), whose product is 100 - 400 = -300.
  // Tangents thus turn back at each crease of the original too, and the fold check has to discount
  // that.
  const OwnedSurface zigzag = surfaceLike(
      [](double u, double v) { return Vec(40 * u, 10 * v, 20 * (std::lround(4 * u) % 2)); }, 1, 4,
      1);
  const OwnedSurface longer = extended(zigzag, {.strip = 1}, 5, 5);
  ASSERT_TRUE(longer);
  EXPECT_LT(gap(zigzag, longer), 1e-6);
}

TEST(Extension, MeasuresAndRefusals) {
  const OwnedSurface flat = surfaceLike(plane);
  const How strip{.pieceOnly = 1, .strip = 1};
  // The plane is 100 long with a last span of 25, so 0.2 adds 0.2 as a length, 20 as a fraction
  // and 0.2 * 25 = 5 by the end span.
  for (auto [mode, x] :
       {std::pair(kCutByLength, 100.2), {kCutByFraction, 120}, {kCutByEndSpan, 105}})
    EXPECT_NEAR(at(extended(flat, {.mode = mode}, 0.2, 0.2), 1, 0.5).x, x, 1e-6);
  EXPECT_NEAR(at(extended(flat, strip, -5, -5), 1, 0.5).x, 95, 1e-9);
  EXPECT_NEAR(at(extended(flat, strip, 9000, 9000), 1, 0.5).x, 9100, 1e-6);

  EXPECT_FALSE(extended(flat, {}, -5, -5));
  EXPECT_FALSE(extended(flat, strip, -5, 5));
  EXPECT_FALSE(extended(flat, strip, 0, 0));
  EXPECT_FALSE(extended(flat, strip, NAN, 1));
  EXPECT_FALSE(extended(flat, {.mode = 4}, 1, 1));
  // The full circle is only 2 pi long, so no continued arc reaches 100.
  EXPECT_FALSE(extended(cylinder(1, 1, 1), {}, 100, 100));
  EXPECT_FALSE(extended(nullptr, {}, 1, 1));
}

}  // namespace
}  // namespace surfalign::test
