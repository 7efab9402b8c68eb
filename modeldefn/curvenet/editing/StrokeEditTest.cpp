/*
 * Pulls a straight line and an arc by points and strokes, fits curves to sampled strokes, and
 * measures the results at chosen parameters. The bounds are loose where a pull stops short of its
 * target, and tight where an end or a tangent must stay.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/StrokeEdit.h"

namespace krModeling::test {
namespace {

Vector straight(double t) { return {100 * t, 0, 0}; }

TEST(StrokeEdit, APointPullsTheCurveBetweenItsEnds) {
  for (bool keepTangents : {false, true}) {
    const CurveEdit edit(nqCompactSpline(curveLike(straight, 1, 2)), keepTangents);
    const auto curve = edit.edit({50, 10, 0}, 0.5);
    EXPECT_EQ(curve->deg, 3);
    // Of the 10 asked for, about 7 are reached, as the old shape resists.
    EXPECT_NEAR(pointOf(*curve, 0.5).y, 7, 0.5);
    EXPECT_LT(distance(pointOf(*curve, 1), {100, 0, 0}), 1e-9);
    EXPECT_EQ(std::abs(slopeOf(*curve, 0).y) < 1e-9, keepTangents);
  }
}

TEST(StrokeEdit, AQuarterArcIsPulledWhileItKeepsItsTangents) {
  const double centre[] = {0, 0, 0}, axis[] = {0, 0, 1}, start[] = {1, 0, 0};
  const OwnedSpline arc(nq_bs_carc_ang(centre, axis, 50, start, 0, kPi / 2, 3));
  const auto curve = CurveEdit(nqCompactSpline(arc.get()), true).edit({50, 50, 0}, kPi / 4);
  // The arc has radius 50 and its target lies 70.7 from the centre, so a length over 54 shows a
  // real pull.
  EXPECT_GT(pointOf(*curve, kPi / 4).length(), 54);
  EXPECT_NEAR(slopeOf(*curve, 0).x, 0, 1e-9);
  EXPECT_NEAR(slopeOf(*curve, kPi / 2).y, 0, 1e-9);
}

TEST(StrokeEdit, TheCurveFollowsAStrokeBesideIt) {
  const CurveEdit edit(nqCompactSpline(curveLike(straight, 3, 20)), false);
  // This stroke runs backwards, from x = 70 to 30, beside the parameters 0.7 to 0.3.
  const auto curve = edit.edit(samplesOf([](double f) { return Vector(70 - 40 * f, 5, 0); }, 30));
  for (double t : {0.4, 0.5, 0.6}) EXPECT_NEAR(pointOf(*curve, t).y, 5, 0.4);
  for (double t : {0.1, 0.9}) EXPECT_NEAR(pointOf(*curve, t).y, 0, 0.4);
  // A stroke of one point acts at the nearest parameter, here 0.2.
  EXPECT_GT(pointOf(*edit.edit({{20, 5, 0}}), 0.2).y, 2);
  EXPECT_EQ(pointOf(*edit.edit({}), 0.5).y, 0);
}

TEST(StrokeEdit, AStrokeBecomesACurve) {
  for (int count : {2, 200}) {
    const auto stroke = samplesOf(wave, count);
    const OwnedSpline curve(curveFromStroke(stroke)->toNQ());
    for (const Point& point : stroke) EXPECT_LE(distanceTo(curve, point.asVector()), 0.02);
  }
  std::mt19937 random(1);
  const auto stroke =
      samplesOf([&](double t) { return wave(t) + Vector(0, 0, random() % 3 * 0.1); }, 73);
  const OwnedSpline smooth = curveLike(wave, 3, 40);
  EXPECT_LT(gap(OwnedSpline(curveFromStroke(stroke)->toNQ()), smooth), 0.5);  // the hand's jitter
  EXPECT_FALSE(curveFromStroke({}));
  EXPECT_FALSE(curveFromStroke({{1, 2, 3}, {1, 2, 3}}));
}

}  // namespace
}  // namespace krModeling::test
