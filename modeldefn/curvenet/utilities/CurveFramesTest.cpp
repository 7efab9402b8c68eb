/*
 * Checks frames along curves, and curves moved between two points, against results worked out by
 * hand. Vectors are rows here: times a frame they go from its coordinates into space, times its
 * inverse they come back. Degenerate input has cases of its own.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"
#include "modeldefn/curvenet/utilities/CurveFrames.h"
#include "modeldefn/curvenet/utilities/SplineFit.h"

namespace krModeling::test {
namespace {

using krLinear::AffineMatrix;

// Against the helix's own normal such a frame turns back by the torsion times the length.
TEST(CurveFrames, TurnBackAlongAHelix) {
  // Radius 3 and a rise of 24 / 6 = 4 per radian give a length of 5 and a torsion of 4 / 25, so
  // the normal gains 5 * 4 / 25 = 0.8 radians on the frame per radian.
  const auto helix = [](double f) {
    return Vector(3 * std::cos(6 * f), 3 * std::sin(6 * f), 24 * f);
  };
  nqCompactSpline curve;
  interpolatePoints(3, 3, 0, samplesOf(helix, 201), curve);
  kr::vector<double> params;
  for (int k = 0; k <= 200; k += 10) params.append(k);
  kr::vector<AffineMatrix> frames;
  generateRotationMinimizingFrames(1e-6, curve, {-2, 0, 0}, params, frames);
  ASSERT_EQ(frames.size(), 21);
  for (int i = 0; i <= 20; ++i) {
    const double angle = 0.3 * i;
    const Vector inwards = Vector(-std::cos(angle), -std::sin(angle), 0) * frames[i].inverse();
    EXPECT_LT(distance(inwards, {std::cos(0.8 * angle), std::sin(0.8 * angle), 0}), 1e-3) << i;
    EXPECT_LT(distance((Point() * frames[i]).asVector(), helix(i / 20.0)), 1e-9);
  }
}

TEST(CurveFrames, SurviveEndsAtRestAndAnUpAlongTheCurve) {
  const Point a{0, 0, 0}, b{0, 5, 0};
  kr::vector<AffineMatrix> frames;
  // The repeated control points make the first derivative vanish at both ends. 0.005 is within the
  // tolerance, so frame 1 has to repeat frame 0.
  generateRotationMinimizingFrames(0.01, splineOnPoints({{a, a, a, b, b}}, 4), {0, 1, 0},
                                   {0, 0.005, 0.5, 0.5, 1}, frames);
  EXPECT_EQ(frames[1], frames[0]);
  for (const AffineMatrix& frame : frames) {
    EXPECT_NEAR(frame.det3x3(), 1, 1e-12);
    EXPECT_LT(distance(Vector(1, 0, 1) * frame, Vector::xAxis * frames[0] + Vector::yAxis), 1e-12);
  }
}

TEST(CurveFrames, ScaleRotatePutsTheEndsOnTwoPoints) {
  // The chord grows from 2 to 6, so the middle's height of 1 becomes 3, or stays 1 with
  // `alongChord`: z is 8 or 6.
  const nqCompactSpline given = splineOnPoints({{{1, 0, 0}, {2, 0, 1}, {3, 0, 0}}}, 1);
  for (bool alongChord : {false, true}) {
    nqCompactSpline curve = given;
    EXPECT_EQ(zsCurveScaleRotate(curve, {5, 5, 5}, {5, 5, 5.05}, 0.1, alongChord), 1);
    ASSERT_EQ(zsCurveScaleRotate(curve, {5, 5, 5}, {5, 11, 5}, 0.1, alongChord), 0);
    EXPECT_LT(distance(pointOf(curve, 1), {5, 8, alongChord ? 6.0 : 8.0}), 1e-12);
    EXPECT_LT(distance(pointOf(curve, 2), {5, 11, 5}), 1e-12);
  }
  nqCompactSpline closed(arc(1, 2 * kPi));
  EXPECT_EQ(zsCurveScaleRotate(closed, {}, {1, 0, 0}, 0.1, false), 1);
}

}  // namespace
}  // namespace krModeling::test
