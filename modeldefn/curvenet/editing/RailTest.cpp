/*
 * Sweeps the same few curves in every mix of directions and checks that the boundaries reported
 * fit the surface and the curves given. The bits of each loop counter say which curves are
 * reversed.
 */
#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/editing/Rail.h"

namespace krModeling::test {
namespace {

Rail::Curve bezier(std::vector<std::vector<double>> points, bool reversed = false) {
  // A Bezier curve with its points in reverse order has the same shape and runs the other way.
  if (reversed) std::ranges::reverse(points);
  return shapes::bezier(3, points).release();
}

Rail::Curve rib() { return bezier({{0, 0, 0}, {0, 1, 2}, {0, 2, 0}}); }

TEST(Rail, EachLineOfAMonorailLiesUnderItsCurve) {
  // Bit 1 turns the rail and bit 2 the rib.
  for (int reversed = 0; reversed < 4; ++reversed) {
    Rail rail;
    kr::vector<Rail::Curve> lines;
    const Rail::Curve across = bezier({{0, 0, 0}, {0, 1, 2}, {0, 2, 0}}, reversed & 2);
    const auto surface = rail.computeMonoRail(
        across, bezier({{0, 0, 0}, {9, 0, 0}, {9, -9, 3}}, reversed & 1), lines);
    ASSERT_TRUE(surface);
    const Rail::Curve curves[] = {rail.getRib1(), rail.getRail1(), rail.getRib2(), rail.getRail2()};
    for (int k = 0; k < 4; ++k)
      for (double f : {0.0, 0.3, 1.0}) {
        // Line and curve are compared at the same f, so a line that runs the wrong way fails at 0
        // and 1.
        const Vector uv = at(lines[k].get(), f);
        EXPECT_LT(distance(nqv::pointAt(surface.get(), uv.x, uv.y), at(curves[k].get(), f)), 1e-3);
      }
    // The far rib meets the rail's far end at its start, or at its end if the rib is reversed: 2 /
    // 2 and 3 / 2 are both 1.
    EXPECT_LT(distance(at(rail.getRib2().get(), reversed / 2), {9, -9, 3}), 1e-9);
    EXPECT_TRUE(Rail::areCurvesParallel(rail.getRail1(), rail.getRail2()));
  }
}

TEST(Rail, TheFarRibOfABirailJoinsTheRailsEnds) {
  // Bit 1 turns the first rail, bit 2 the second and bit 4 the rib.
  for (int reversed = 0; reversed < 8; ++reversed) {
    Rail rail;
    const Rail::Curve across = bezier({{0, 0, 0}, {0, 1, 2}, {0, 2, 0}}, reversed & 4);
    const auto surface =
        rail.computeBiRail(across, bezier({{0, 0, 0}, {5, 0, 1}, {9, 0, 0}}, reversed & 1),
                           bezier({{0, 2, 0}, {9, 6, 0}}, reversed & 2));
    ASSERT_TRUE(surface);
    // The middle of the rib, which is the same point in either direction.
    EXPECT_LT(distance(at(surface.get(), 0, 0.5), {0, 1, 1}), 1e-9);
    EXPECT_LT(distance(at(surface.get(), 1, 0), {9, 0, 0}), 1e-9);
    EXPECT_LT(distance(at(rail.getRib2().get(), 0), {9, 0, 0}), 1e-9);
    EXPECT_LT(distance(at(rail.getRib2().get(), 1), {9, 6, 0}), 1e-9);
    // True for remainders 0 and 3, where neither or both of the rails are reversed.
    EXPECT_EQ(Rail::areCurvesParallel(rail.getRail1(), rail.getRail2()), reversed % 4 % 3 == 0);
  }
}

TEST(Rail, AMissingCurveGivesNoSurface) {
  Rail rail;
  EXPECT_FALSE(rail.computeMonoRail(nullptr, rib()));
  EXPECT_FALSE(rail.computeBiRail(rib(), nullptr, rib()));
  // Neither sweep succeeded, so no far rib was ever set.
  EXPECT_FALSE(rail.getRib2());
}

}  // namespace
}  // namespace krModeling::test
