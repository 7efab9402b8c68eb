#include "modeldefn/surfalign/TestJoints.h"
#include "modeldefn/surfalign/curve/CurveAlign.h"
#include "modeldefn/surfalign/curve/EndArms.h"
#include "modeldefn/surfalign/curve/ThirdOrder.h"
#include "modeldefn/surfalign/rows/MasterPoint.h"

namespace surfalign::test {
namespace {

OwnedSpline slaveCurve(bool rational = false, int degree = 5) {
  OwnedSpline curve = curveLike(
      [](double t) { return Vec(30 + 30 * t + 9 * t * t, 30 + 20 * t, 7 + 9 * t * t); }, degree, 2);
  if (rational) nq_bs_make_rat(curve);
  int i = 0;
  for (nq_cnd* node = curve->first; rational && node; node = node->next)
    node->crd[3] = 1 + 0.3 * std::sin(2.0 * i++);
  return curve;
}

// How the distance from the master grows with that from the end: 1 for G0, 2 for G1 and so on.
template <class Master>
double orderOfContact(const nq_spline* slave, int end, const Master& master) {
  const auto away = [&](double f) { return distanceTo(master, at(slave, end ? 1 - f : f)); };
  EXPECT_LT(away(0), 1e-9);
  return std::log2(away(0.004) / away(0.002));
}

TEST(CurveAlign, ReachesTheOrderOfContactOnASurface) {
  const OwnedSurface master = surfaceLike(hill, 5, 1, 1);
  const OwnedCurve path = uvLine(0.1, 0.2, 0.9, 0.9);
  for (int rule = kAlongU; rule <= kSlideAlongVector; ++rule)
    for (int continuity = 0; continuity <= 3; ++continuity)
      for (int variant = 0; variant < 3; ++variant) {
        SCOPED_TRACE(testing::Message() << "rule " << rule << " G" << continuity << " " << variant);
        const int end = variant == 1;
        const OwnedSpline slave = slaveCurve(variant == 2);
        if (end) nq_bs_rev_dir(slave);
        const Vec far = at(slave, 1 - end);
        zs_alignSlider options;
        double uv[2], t;
        int sense = kChooseSense;
        ASSERT_EQ(zs_crv_align_srf(slave, end, master, continuity, rule, path, Triple({0, 1, 5}),
                                   false, uv, &t, &sense, 15 * variant, variant, &options),
                  0);
        EXPECT_GT(orderOfContact(slave, end, master), continuity + 0.8);
        EXPECT_EQ(at(slave, 1 - end), far);
        EXPECT_EQ(domainOf(slave.get()).t0, -end);
      }
}

TEST(CurveAlign, FollowsACurve) {
  const OwnedSpline master = curveLike([](double t) { return wave(t) + Vec(0, 25, 0); }, 6, 1);
  for (int continuity = 1; continuity <= 3; ++continuity)
    for (bool rational : {false, true}) {
      const OwnedSpline slave = slaveCurve(rational);
      const double arm = zs_crv_align_crv_get_tan_CV_armLen(slave, 0);
      zs_alignSlider options;
      int sense = kChooseSense;
      ASSERT_EQ(
          zs_crv_align_crv(slave, 0, master, 0.3, continuity, kContinueMaster, &sense, &options),
          0);
      EXPECT_GT(orderOfContact(slave, 0, master), continuity + 0.8);
      EXPECT_NEAR(zs_crv_align_crv_get_tan_CV_armLen(slave, 0), arm, 1e-9);
      EXPECT_EQ(sense, kForward);
    }
}

TEST(CurveAlign, ContinuesACurveThatEndsWithoutAHandle) {
  const OwnedSpline master =
      curveLike([](double t) { return Vec(60 * std::round(t), 28, 6); }, 3, 1);
  const OwnedSpline beyond = curveLike([](double t) { return Vec(60 + 60 * t, 28, 6); }, 1, 1);
  for (int continuity = 1; continuity <= 3; ++continuity) {
    const OwnedSpline slave = slaveCurve();
    zs_alignSlider options;
    int sense = kChooseSense;
    ASSERT_EQ(zs_crv_align_crv(slave, 0, master, 1, continuity, kContinueMaster, &sense, &options),
              0);
    EXPECT_GT(orderOfContact(slave, 0, beyond), continuity + 0.8);
  }
}

TEST(CurveAlign, OtherRelationsKeepTheSlavesSide) {
  const OwnedSpline master = curveLike([](double t) { return Vec(60 - 60 * t, 28, 6); }, 1, 1);
  const Vec own = unit(evaluate(slaveCurve().get(), 0).derivative);
  for (int mode : {kAtRightAngles, kKeepOwnShape}) {
    const OwnedSpline slave = slaveCurve();
    zs_alignSlider options;
    int sense = kChooseSense;
    ASSERT_EQ(zs_crv_align_crv(slave, 0, master, 0.5, 3, mode, &sense, &options), 0);
    const CurvePoint start = evaluate(slave.get(), 0);
    EXPECT_LT(distance(start.point, {30, 28, 6}), 1e-9);
    EXPECT_LT(distance(unit(start.derivative),
                       mode == kKeepOwnShape ? own : unit(across(own, {1, 0, 0}))),
              1e-9);
  }
}

TEST(CurveAlign, ShapesArmsAndBlends) {
  const OwnedSpline master = arc(42, 2);
  for (int kArmMode : {1, 2}) {
    const OwnedSpline slave = slaveCurve();
    const std::vector<Vec> before = controlPoints(slave);
    zs_alignSlider options{.tanArmMode = 1,
                           .tanArmLen = {2, 0},
                           .kArmMode = kArmMode,
                           .kArmLen = {7, 0},
                           .blendOn = 1,
                           .blendRows = 1,
                           .blendPower = 1};
    int sense = kForward;
    ASSERT_EQ(
        zs_crv_align_crv(slave, 0, master, domainOf(master.get()).at(0.4), 2, 0, &sense, &options),
        0);
    Triple P, T, K;
    nq_eval1_0tk(0, slave, P, T, K);
    EXPECT_NEAR(Vec(K.xyz).length(), 1 / 42.0, 1e-9);
    EXPECT_NEAR(zs_crv_align_crv_get_tan_CV_armLen(slave, 0), 2, 1e-9);
    if (kArmMode == 2) {
      EXPECT_NEAR(zs_crv_align_crv_get_k_CV_armLen(slave, 0), 7, 1e-9);
    }
    const std::vector<Vec> after = controlPoints(slave);
    EXPECT_LT(distance(after[3] - before[3], (after[2] - before[2]) / 2), 1e-9);
  }
}

TEST(CurveAlign, FailuresLeaveTheSlave) {
  const OwnedSpline slave = slaveCurve(false, 2), same = slaveCurve(false, 2);
  const OwnedSurface flat = surfaceLike(plane);
  zs_alignSlider options;
  int sense = kChooseSense, noSense = 7;
  double uv[2] = {0.5, 0.5};
  EXPECT_EQ(zs_crv_align_crv(slave, 0, nullptr, 0, 1, 0, &sense, &options), 1);
  EXPECT_EQ(zs_crv_align_crv(slave, 0, same, NAN, 1, 0, &sense, &options), 1);
  EXPECT_EQ(zs_crv_align_crv(slave, 0, same, 0, 1, kAtRightAngles, &sense, &options), 2);
  EXPECT_EQ(zs_crv_align_crv(slave, 0, same, 0.5, 1, 3, &sense, &options), 2);
  EXPECT_EQ(zs_crv_align_crv(slave, 0, same, 0.5, 1, 0, &noSense, &options), 2);
  EXPECT_EQ(zs_crv_align_srf(slave, 0, flat, 1, kSlideAlongVector, nullptr, Triple({1, 0, 0}), true,
                             uv, nullptr, &sense, 0, 0, &options),
            2);
  EXPECT_EQ(zs_crv_align_crv_or_srf_G3(slave, 0, same, 0.5, nullptr, nullptr, nullptr, nullptr,
                                       nullptr, 0, nullptr),
            -1);
  EXPECT_EQ(controlPoints(slave), controlPoints(same));
}

TEST(EndArms, PullsSlideAlongTheTangent) {
  const OwnedSpline curve = uniformSpline(2, 1);
  setControlPoints(curve, std::vector<Vec>{{5, 1, 0}, {2, 0, 0}, {0, 0, 0}});
  Triple point;
  double scaled;
  zs_crv_align_crv_pull_tan_CV(curve, 5, 3, Triple({-4, 9, 9}), point, &scaled);
  EXPECT_EQ(Vec(point.xyz), Vec(-4, 0, 0));
  EXPECT_EQ(scaled, -6);
  zs_crv_align_crv_pull_k_CV(curve, 1, 3, Triple({10, 9, 9}), point, &scaled);
  EXPECT_EQ(Vec(point.xyz), Vec(10, 1, 0));
  EXPECT_EQ(scaled, 6);
  zs_crv_align_crv_pull_k_CV(uniformSpline(1, 1), 0, 3, Triple(), point, &scaled);
  EXPECT_EQ(scaled, 3);
}

}  // namespace
}  // namespace surfalign::test
