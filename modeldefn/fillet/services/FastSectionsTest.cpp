/*
 * Checks single sections of a tube and of a wall with its fillet on a straight rail along x, where
 * the expected points can be worked out by hand. The helpers fix most arguments and leave the
 * results in the fixture's members for the tests to read. The second test also puts a cylinder
 * under the rail's first half, to bring in curvature.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rolling/TestCorners.h"
#include "modeldefn/fillet/services/FastSections.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

constexpr double kCircleError = 0.02;  // of a quintic of radius 2
const double kUp[] = {0, 0, 1};

// A rail along the x axis from 0 to 20, whose second half lies on a surface that looks down.
class FastSections : public testing::Test {
 protected:
  // At u = 0.75 the rail is on the second surface, at x = 15. An angle of 0 asks for no trim.
  int tube(int arc_mode, double a, int pull_kind = 0, double angle = 0, int reverse = 0) {
    clear();
    return zs_msf_fast_tube_xse(0.75, 1, 2, m_srfs, m_flips, 2, m_index, m_rail, arc_mode, a, 0, 2,
                                nullptr, angle != 0, pull_kind, angle, kUp, nullptr, reverse, 1, 5,
                                m_section.address(), m_trimmed.address(), m_line.address());
  }
  int wall(double u, double draft, double radius, int trim_kind) {
    clear();
    return zs_msf_fast_rWall_fil_xse(u, 1, 2, m_srfs, m_flips, 2, m_index, m_rail, 6, nullptr, 1,
                                     draft, kUp, nullptr, 1, 1, 1, radius, nullptr, trim_kind, 0,
                                     45, nullptr, nullptr, 1, 5, m_wall.address(),
                                     m_section.address(), m_trimmed.address(), m_line.address());
  }
  // The functions set their outputs to null without freeing what these held, so earlier curves
  // have to go first.
  void clear() { m_wall = nullptr, m_section = nullptr, m_trimmed = nullptr, m_line = nullptr; }

  // Declared first so that it is destroyed last, after the members that own geometry.
  LeakWatch m_watch;
  Surface m_first = plane(), m_second = plane({}, {1, 0, 0}, {0, -1, 0});
  Curve m_pieces[2] = {uvLine(0, 0, 10, 0), uvLine(10, 0, 20, 0)};
  nq_ob* m_srfs[2] = {m_first, m_second};
  nq_curve* m_rail[2] = {m_pieces[0], m_pieces[1]};
  int m_flips[2] = {}, m_index[2] = {0, 1};
  Spline m_wall, m_section, m_trimmed, m_line;
};

TEST_F(FastSections, ATubesCircleItsArcsAndItsTrim) {
  ASSERT_EQ(tube(0, 1, 1, 30), 0);
  EXPECT_TRUE(near(curvePoint(m_section, 0.5), {15, 0, 4}, kCircleError));
  // The tangent is 30 degrees off the upright pull after a turn of 60 degrees from the bottom: y =
  // 2 sin 60 and z = 2 - 2 cos 60 = 1.
  EXPECT_TRUE(near(curvePoint(m_trimmed, 1), {15, std::sqrt(3), 1}, 2 * kCircleError));
  EXPECT_TRUE(
      near(curvePoint(m_line, 1) - curvePoint(m_line, 0), {0, 2.5, 2.5 * std::sqrt(3)}, kTol));
  ASSERT_EQ(tube(0, 1, 0, 90, 1), 0);
  EXPECT_TRUE(near(curvePoint(m_trimmed, 1), {15, -2, 2}, 2 * kCircleError));
  for (int mode : {1, 2}) {
    ASSERT_EQ(tube(mode, 0, 1, 30), 0);
    EXPECT_TRUE(near(curvePoint(m_section, 0.5), {15, 0, mode == 1 ? 2.0 : -2.0}, kCircleError));
    EXPECT_FALSE(m_trimmed);
  }
  // With a = 1 the whole tube lies above the surface, so nothing is left of the part below.
  EXPECT_EQ(tube(2, 1), -2);
  m_index[1] = 2;
  EXPECT_EQ(tube(0, 1), -1);
}

TEST_F(FastSections, AWallsFilletTouchesItAndACurvedSurface) {
  ASSERT_EQ(wall(0.75, 0, 2, 2), 0);
  EXPECT_TRUE(near(curvePoint(m_wall, 1), {15, 0, 6}));
  EXPECT_TRUE(near(curvePoint(m_trimmed, 0), {15, 2, 0}, 1e-6));
  EXPECT_TRUE(near(curvePoint(m_trimmed, 1), {15, 0, 2}, kCircleError));
  EXPECT_EQ(wall(0.75, 0, 0, 2), -3);
  EXPECT_TRUE(m_wall);

  // A cylinder of radius 10 with its crest on the x axis. The rail's first piece runs along v = 0,
  // which therefore has to be the middle of the arc.
  const Spline arc(
      nq_bs_carc_ang(Triple({0, 0, -10}), Triple({-1, 0, 0}), 10, Triple({0, 0, 0}), -1, 1, 3));
  m_first = nq_srf_extr_bs(arc, Triple({1, 0, 0}), 10, 0, 10);
  nq_srf_trns(m_first);
  nq_srf_chv_lnv(m_first, -1, 1);
  // The array still holds the surface that m_first had before.
  m_srfs[0] = m_first;
  ASSERT_EQ(wall(0.25, -10, 2, 1), 0);
  EXPECT_LT(distanceTo(m_first, curvePoint(m_section, 0)), 1e-6);
  double t = 0, nearest = 1e300;
  for (int i = 0; i <= 400; ++i) {
    const Vector P = curvePoint(m_section, i / 400.0);
    rma_clspt_crv(m_wall, Triple(P), 0, &t);
    nearest = std::min(nearest, distance(P, curvePoint(m_wall, t)));
  }
  EXPECT_LT(nearest, kCircleError);
}

}  // namespace
}  // namespace msf::test
