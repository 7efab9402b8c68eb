/*
 * Checks alignment of a surface's edge to a curve, the laying of curves onto a master surface, and
 * the helpers that tell directions and compare rows. The results are mostly measured anew from the
 * geometry, and reported distances are compared with those measurements. The curves on the pipe
 * and the ball share one helper, which looks at the result from both sides: how far it is from the
 * master, and how far the slave's feet are from it.
 */
#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/driver/AlignToCurve.h"
#include "modeldefn/surfalign/driver/IntervalChecks.h"
#include "modeldefn/surfalign/driver/StripAlign.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"
#include "modeldefn/surfalign/rows/TurnedSurface.h"

namespace surfalign::test {
namespace {

// A line of the hill near v = 0.97, swayed in y by up to 1 and raised by 1, so that the edge has
// to move and bend to meet it.
OwnedSpline rim() {
  return curveLike([](double t) { return hill(t, 0.97) + Vec(0, std::sin(4 * t), 1); }, 5, 3);
}

TEST(AlignToCurve, EdgeMeetsTheCurveAndKeepsItsCrossShape) {
  const OwnedSpline curve = rim();
  for (int mode : {kCurveByCrossPlanes, kCurveByParameter, kRefitThenToCurve}) {
    const OwnedSurface slave = hillSlave();
    const Vec arm = evaluate(slave, 1, 0, 1).Sv;
    // Swapping u and v turns edge 0 into edge 3. The arm taken at (1, 0) along v is therefore
    // looked up at (0, 1) along u below.
    nq_srf_trns(slave);
    zs_alignSlider options;
    double distance = -1;
    ASSERT_EQ(zs_srf_align_crv(slave, 3, curve, 0, 1, 2, 0, 10, 100, 1e-3, 0.01, mode, &options, 0,
                               &distance, nullptr),
              0);
    const double left = gap(weightedRow(slave, 3, 0), curve);
    EXPECT_LT(left, 1e-3) << mode;
    // The reported distance may differ from the measured one by a twentieth, as the two need not
    // sample the same points.
    EXPECT_NEAR(distance, left, 0.05 * left + 1e-7);
    EXPECT_LT(nqv::distance(evaluate(slave, 0, 1, 1).Su, arm), 1e-6);
  }
}

TEST(AlignToCurve, ArmsAreLengthenedOnTheirOwnSide) {
  const OwnedSurface slave = hillSlave();
  const Vec arm = evaluate(slave, 0.4, 0, 1).Sv;
  // The lengths are factors here and not absolute, so 2 at both ends doubles the arm everywhere,
  // with its direction kept.
  zs_alignSlider options{.tanArmMode = 1, .tanArmLen = {2, 2}, .tanArmLenIsAbs = 0};
  ASSERT_EQ(zs_srf_align_crv(slave, 0, rim(), 0, 1, 1, 0, 1, 100, 0.01, 0.01, kCurveByParameter,
                             &options, 0, nullptr, nullptr),
            0);
  EXPECT_LT(distance(evaluate(slave, 0.4, 0, 1).Sv, 2.0 * arm), 1e-9);
  EXPECT_EQ(zs_srf_align_crv(slave, 0, nullptr, 0, 1, 1, 0, 1, 100, 0.01, 0.01, 0, &options, 0,
                             nullptr, nullptr),
            1);
}

TEST(StripAlign, LaysACurveOntoTheMaster) {
  const OwnedSurface master = hillMaster();
  const OwnedSpline slave =
      curveLike([](double t) { return Vec(10 + 80 * t, 40 + 10 * std::sin(3 * t), 9); }, 3, 4);
  for (int smooth : {0, 1, 2}) {
    OwnedCurve contact;
    OwnedSpline aligned;
    double reported;
    // Smoothness 2 is not accepted: the call gives -1 and both results stay empty.
    const int result = zs_crv_align_srf_projNormal(slave, master, smooth, 10, 100, 1e-3,
                                                   contact.address(), aligned.address(), &reported);
    ASSERT_EQ(result, smooth == 2 ? -1 : 0);
    ASSERT_EQ(contact && aligned, smooth != 2);
    if (smooth == 2) continue;
    const double left = largestAlong([&](double f) { return distanceTo(master, at(aligned, f)); });
    EXPECT_LT(left, 1e-3);
    EXPECT_NEAR(reported, left, 0.05 * left);
  }
}

TEST(StripAlign, AnArcStaysAnArc) {
  // The master is the plane z = -3, wide enough for the whole arc. The feet of an arc parallel to
  // it are the same arc 3 lower.
  const OwnedSurface master =
      surfaceLike([](double u, double v) { return Vec(99 * u - 9, 99 * v - 9, -3); });
  const OwnedSpline slave = arc(50, 1.5);
  OwnedSpline aligned;
  ASSERT_EQ(zs_crv_align_srf_projNormal(slave, master, 0, 1, 100, 1e-3, nullptr, aligned.address(),
                                        nullptr),
            0);
  // Points are compared at equal parameters, so the arc must keep its pace as well as its shape.
  EXPECT_LT(
      largestAlong([&](double f) { return distance(at(aligned, f), at(slave, f) - Vec(0, 0, 3)); }),
      1e-6);
}

// The distance reported says that the result lies on the master, but not that it covers the whole
// slave. So the foot of each sampled slave point must also have the result near it, at whatever
// parameter.
void expectLaidOnFeet(const nq_spline* slave, const nq_surface* master) {
  OwnedSpline aligned;
  double left;
  ASSERT_EQ(zs_crv_align_srf_projNormal(slave, master, 1, 1, 100, 1e-3, nullptr, aligned.address(),
                                        &left),
            0);
  EXPECT_LT(left, 1e-3);
  EXPECT_LT(largestAlong([&](double t) {
              const Vec uv = footOn(master, at(slave, t));
              return distanceTo(aligned, pointAt(master, uv.x, uv.y));
            }),
            0.01);
}

// From here on the master repeats itself. Lines and rings begin before its seam, and end behind it.
TEST(StripAlign, CurvesAreFollowedOverTheSeam) {
  const double centre[3] = {};
  const OwnedSurface pipe = cylinder(20, 2 * kPi, 50), ball(nq_srf_sph(centre, 20, nullptr));
  // The angles are in radians. The first case only crosses angle 0, the second makes one full
  // turn, and the third covers 8, more than the 6.28 of a turn, and so overlaps itself in angle.
  const struct {
    const char* name;
    double from, to;
  } cases[] = {{"a short piece", -0.3, 0.3}, {"a ring", -2, 2 * kPi - 2}, {"more", -1, 7}};
  for (const nq_surface* master : {pipe.get(), ball.get()})
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << c.name << (master == ball ? " on a ball" : " on a pipe"));
      const auto place = [&](double t) {
        // The height climbs from 3 to 7, so even after a full turn the curve does not close or run
        // over itself.
        const double angle = std::lerp(c.from, c.to, t), z = 3 + 4 * t;
        // On the ball the circle shrinks with the height: at z = 3 its radius is the root of 400 -
        // 9, about 19.8.
        const double radius = master == ball ? std::sqrt(400 - z * z) : 20;
        return Vec(radius * std::cos(angle), radius * std::sin(angle), z);
      };
      // The factor 1.02 lifts the slave off the master by about 0.4, as 20 becomes 20.4.
      const OwnedSpline slave = curveLike([&](double t) { return 1.02 * place(t); }, 5, 24);
      expectLaidOnFeet(slave, master);
    }
}

// The planes across it meet such a curve more than once.
TEST(StripAlign, CurvesThatTurnBackAreFollowed) {
  const OwnedSurface master = cylinder(20, 3, 50);
  const OwnedSpline slave = curveLike(
      [](double t) {
        const double angle = 1 + 0.2 * t;
        // The height rises to about 31.4 near t = 0.29, falls to 23.9 near 0.76 and rises again,
        // while the angle changes by only 0.2.
        return Vec(20.4 * std::cos(angle), 20.4 * std::sin(angle),
                   25 + 5 * t + 5 * std::sin(6 * t));
      },
      5, 24);
  expectLaidOnFeet(slave, master);
}

TEST(IntervalChecks, TellTheDirectionAndCompareRows) {
  const OwnedSurface master = hillMaster(), slave = hillSlave(), moved = hillSlave();
  // With `against` 1 the interval runs from 1 to 0, which the checks must report as 1.
  for (int against : {0, 1}) {
    const double t0 = against, t1 = 1 - against;
    EXPECT_EQ(zs_align_verify_master_crv_params(slave, 0, rim(), t0, t1), against);
    EXPECT_EQ(zs_align_verify_master_edge_params(slave, 1, master, 3, nullptr, t0, t1), against);
    // This line in the master's parameters runs from u = 1 back to 0, so the expected answers are
    // the other way round.
    EXPECT_EQ(
        zs_align_verify_master_edge_params(slave, 0, master, -1, uvLine(1, 1, 0, 0.8), t0, t1),
        !against);
    // There is no edge 4, and the answer is 0 for either direction.
    EXPECT_EQ(zs_align_verify_master_edge_params(slave, 0, master, 4, nullptr, t0, t1), 0);
  }
  // A shift by (0, 3, 4) moves every control point by 5, the distance expected below.
  nq_translate(moved, Triple({0, 3, 4}));
  double distance;
  EXPECT_EQ(zs_srf_compare_common_CV_rows(slave, moved, 1, 2, &distance), 0);
  EXPECT_NEAR(distance, 5, 1e-12);
  // Slaves with different layouts have no rows to pair, which gives -1.
  EXPECT_EQ(zs_srf_compare_common_CV_rows(slave, hillSlave(5, 5), 0, 0, &distance), -1);
}

}  // namespace
}  // namespace surfalign::test
