/*
 * Rolls fillets along a rail given on side 0 and compares contacts, radii and lengths with values
 * that follow from plain geometry. The fixture's build() starts from an empty corner and ends in
 * again(), which runs with whatever header the corner holds, so a first run returns 1 and a repeat
 * 0. The seam test fills the corner itself and calls again() directly.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rolling/SymmetricRail.h"
#include "modeldefn/fillet/rolling/TestCorners.h"

namespace msf::test {
namespace {

// A floor whose (u, v) are x and y, with a straight rail on it.
class SymmetricRail : public testing::Test {
 protected:
  int build(nq_ob* other, int flip, nq_curve* rail) {
    m_rail = rail;
    m_c = {};
    m_c.add(0, plane().release());
    m_c.add(1, other, flip);
    return again();
  }
  int again() {
    RollingInput in = m_c.input(0);
    in.sides[0].nRails = 1;
    in.sides[0].railSrfIdx = &m_index;
    in.sides[0].rails = m_rail.address();
    return m_c.run(symmetricFillet, in);
  }

  // Declared first, so destroyed last, after the corner and the rail.
  LeakWatch m_watch;
  Corner m_c;
  Curve m_rail;
  int m_index = 0;
};

TEST_F(SymmetricRail, TheBallGrowsWithTheRailEitherWayAndOnEitherFlip) {
  for (int flip : {0, 1})
    for (double start : {5, 25}) {
      nq_surface* wall = parallelogram({}, {30, 0, 0}, {0, 0, 40});
      ASSERT_EQ(build(wall, flip, uvLine(start, 2, 30 - start, 5)), 1);
      // A ball touching the floor at y = 2 and the wall y = 0 has radius 2, so it meets the wall
      // at height 2; at the other end both are 5.
      EXPECT_TRUE(near(m_c.at(0, 1), {start, 0, 2}, kTol));
      EXPECT_TRUE(near(m_c.at(1, 1), {30 - start, 0, 5}, kTol));
      EXPECT_LT(measure(m_c.header.get(), 0).sine(), kAngleTol);
      EXPECT_EQ(again(), 0);
    }
}

TEST_F(SymmetricRail, ParallelPlanesGetAHalfCylinder) {
  ASSERT_EQ(build(plane({0, 0, 6}).release(), 0, uvLine(0, 0, 20, 0)), 1);
  EXPECT_NEAR(std::abs(m_c.at(0.5, 0.5).y), 3, kTol);
  EXPECT_NEAR(m_c.at(0.5, 0.5).z, 3, kTol);
}

TEST_F(SymmetricRail, OneCurveMayCrossASeam) {
  m_c = boss();
  std::swap(m_c.srfs[0], m_c.srfs[1]);
  const SurfaceDomain wall = surfaceDomainOf(m_c.srfs[0][0]);
  const double v = wall.v.at(0.15);
  m_rail = uvLine(wall.u.at(0.75), v, wall.u.t1, v);
  // One curve in two pieces, with u jumping from the end of its range to the start. A quarter and
  // a half turn at radius 10 make the length 15 pi.
  nq_crv_app_bs(m_rail, nq_bs_copy(Curve(uvLine(wall.u.t0, v, wall.u.middle(), v))->first));
  ASSERT_EQ(again(), 1);
  EXPECT_EQ(m_c.header->cenRail->count, 2);
  const FilletMeasure m = measure(m_c.header.get(), 3);
  EXPECT_NEAR(m.length, 15 * std::numbers::pi, 0.1);
  EXPECT_NEAR(m.ball.hi, 3, 0.01);
}

TEST_F(SymmetricRail, ABallLargerThanTheSideItTouches) {
  // For a centre (x, 6, r), x^2 + 36 + (r - 3)^2 = (r + 2)^2 gives r = 4.5 at the ends and 4.1 in
  // the middle.
  ASSERT_EQ(build(nq_srf_sph(Triple({0, 0, 3}), 2, nullptr), 0, uvLine(-2, 6, 2, 6)), 1);
  const FilletMeasure m = measure(m_c.header.get(), 0);
  EXPECT_LT(m.gap(), kTol);
  EXPECT_NEAR(m.length, 4, kTol);
}

TEST_F(SymmetricRail, AChannelRoundTheRailIsTouchedWhereTheBallGetsFirst) {
  // Of radius 3 about (y, z) = (0, 2.4); its nearest point lies below the floor.
  const Spline arc(nq_bs_carc_ang(Triple({0, 0, 2.4}), Triple(Vector::xAxis), 3,
                                  Triple(Vector::yAxis), -60 * kDegree, 90 * kDegree, 3));
  ASSERT_EQ(build(nq_srf_extr_bs(arc, Triple(Vector::xAxis), 20, 0, 1), 0, uvLine(2, 1, 18, 1)), 1);
  // Inside the channel the centre (1, r) is 3 - r from (0, 2.4), so 1 + (r - 2.4)^2 = (3 - r)^2
  // and r = 2.24 / 1.2.
  EXPECT_NEAR(m_c.header->xsections->first->r, 28 / 15.0, kTol);
  EXPECT_LT(measure(m_c.header.get(), 0).gap(), kTol);
}

TEST_F(SymmetricRail, WithoutABallThereIsNoHeader) {
  EXPECT_EQ(build(plane({0, 0, -6}).release(), 0, uvLine(0, 0, 20, 0)), -1);
  EXPECT_FALSE(m_c.header);
  EXPECT_EQ(build(plane({0, 0, 6}).release(), 0, nullptr), -1);
  EXPECT_EQ(build(plane({0, 0, 6}).release(), 0, uvLine(0, 0, 300, 0)), -1);  // beyond the floor
  // Side 0 has one surface, so only index 0 exists.
  m_index = 3;
  EXPECT_EQ(build(plane({0, 0, 6}).release(), 0, uvLine(0, 0, 20, 0)), -1);
}

}  // namespace
}  // namespace msf::test
