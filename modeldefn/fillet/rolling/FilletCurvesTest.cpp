/*
 * Rolls fillets along the edges of simple corners and checks the curves derived from them against
 * points known from geometry. The straight edge runs along x from 0 to 30, where a ball of radius
 * 2 touches the sides at y = 2 and at z = 2. Each test rolls first, since the curves are read from
 * the finished header.
 */
#include <filesystem>

#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rolling/FilletCurves.h"
#include "modeldefn/fillet/rolling/TestCorners.h"
#include "modeldefn/fillet/stages/DebugFiles.h"

namespace msf::test {
namespace {

TEST(FilletCurves, TheoreticalEdgeAndAnArcAcrossIt) {
  // Declared first, so that it goes last, after the owners below have freed their objects.
  const LeakWatch watch;
  Corner c = wedge();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  const Curve edge(zs_msf_fillet_theoretical(c.header.get(), 1));
  EXPECT_TRUE(near(curvePoint(edge, 0.5), {15, 0, 0}, kTol));
  // All three sizes mean the same arc: between sides at right angles a radius of 5 touches 5 away
  // from the edge, and the two contacts are then 5 * sqrt(2) apart.
  const std::pair<int, double> sizes[] = {{0, 5}, {1, 5 * std::sqrt(2)}, {5, 5}};
  for (const auto& [chordType, len] : sizes) {
    Spline arc;
    ASSERT_EQ(zs_msf_approx_fillet_arc(c.header->filSrf, edge, chordType, 0.5, len, arc.address()),
              0);
    EXPECT_TRUE(near(curvePoint(arc, 0), {15, 5, 0}, kTol));
    EXPECT_NEAR(distance(curvePoint(arc, 0.5), {15, 5, 5}), 5, kTol);
  }
  Spline none;
  EXPECT_EQ(zs_msf_approx_fillet_arc(c.header->filSrf, edge, 9, 0.5, 5, none.address()), -1);
}

TEST(FilletCurves, TheoreticalEdgeRoundABend) {
  Corner c = boss();
  ASSERT_EQ(c.roll(c.input(3)), 1);
  const Curve edge(zs_msf_fillet_theoretical(c.header.get(), 1));
  for (int i = 0; i <= 100; ++i) {
    const Vector P = curvePoint(edge, i / 100.0);
    // Scaling the flattened point to 10 tests two things at once, the distance from the axis and a
    // height of 0.
    EXPECT_TRUE(near(P, 10 * unit({P.x, P.y, 0}), 2 * kTol)) << i;
  }
}

TEST(FilletCurves, DefaultRailsIgnoreTheClip) {
  const LeakWatch watch;
  const double range[] = {0.2, 0.8};
  for (int clip : {0, 1}) {
    Corner c = wedge();
    RollingInput in = c.input(2);
    in.clip = clip;
    in.clip_range = range;
    ASSERT_EQ(c.roll(in), 1);
    Spline rails[2];
    ASSERT_EQ(
        zs_msf_get_default_fillet_rails(c.header.get(), rails[0].address(), rails[1].address()), 0);
    EXPECT_TRUE(near(curvePoint(rails[0], domainOf(rails[0]).t0), {0, 2, 0}, kTol));
    EXPECT_TRUE(near(curvePoint(rails[1], domainOf(rails[1]).t1), {30, 0, 2}, kTol));
  }
}

TEST(DebugFiles, CanBeReadBack) {
  Corner c = wedge();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  const std::string path = testing::TempDir() + "fillet-curves-" + std::to_string(getpid());
  const auto firstPoint = [&](auto write) {
    write(path.c_str(), c.header.get());
    FILE* file = std::fopen(path.c_str(), "rb");
    const shapes::Owned curve(nq_read(file));
    std::fclose(file);
    std::filesystem::remove(path);
    return curvePoint(curve, domainOf(curve).t0);
  };
  EXPECT_TRUE(near(firstPoint(zs_msf_write_cenRail_to_file), {0, 2, 2}, kTol));
  EXPECT_TRUE(near(firstPoint(zs_msf_write_xses_to_file), {0, 2, 0}, kTol));
}

}  // namespace
}  // namespace msf::test
