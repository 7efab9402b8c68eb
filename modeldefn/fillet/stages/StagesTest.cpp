#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/freeform/Freeform.h"

namespace msf::test {
namespace {

// Sections that leave the inside of an arc at right angles meet in its centre if they are too long.
TEST(Stages, ASurfaceThatTurnsOverIsNoPlainSuccess) {
  for (double height : {20, 50}) {
    RailedCorner c;
    for (int side : {0, 1}) {
      c.add(side, plane({0, 0, side * height}).release(), side);
      c.addRail(side, 0,
                nq_crv_carc_ang(Triple(), Triple(Vector::zAxis), 3 - side, Triple(Vector::xAxis), 0,
                                120 * kDegree, 2));
    }
    const double arms[] = {1, 1};
    const FreeformInput in{.sides = {c.side(0), c.side(1)},
                           .dist_tol = kTol,
                           .angle_tol = kAngleTol,
                           .leaving = {{1}, {1}},
                           .centralK = arms};
    EXPECT_EQ(c.run(freeform, in), height < 30 ? 1 : 2);
  }
}

TEST(Stages, AFilletNarrowerThanItsToleranceIsNoPlainSuccess) {
  for (double radius : {0.05, 0.5}) {
    Corner c = wedge();
    RollingInput in = c.input(radius);
    in.dist_tol = 0.1;
    EXPECT_EQ(c.roll(in), radius < in.dist_tol ? 2 : 1);
  }
}

// What the fit missed at first doesn't count.
TEST(Stages, CurvaturesAreReportedAsTheyAre) {
  Corner c = curvedCorner();
  RollingInput in = c.input(0);
  in.size = {0, nullptr, 1, 1};
  in.shape.xsectType = 2;
  ASSERT_EQ(c.roll(in), 1);
  for (int side : {0, 1}) EXPECT_LT(c.header->max_dev[kCurvatureDeviation + side], 1e-3);
}

}  // namespace
}  // namespace msf::test
