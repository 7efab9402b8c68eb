#include <gtest/gtest.h>

#include <numbers>

#include "modeldefn/surfalign/engine/FitStage.h"

namespace surfalign {
namespace {

// Arms that stand upright on a ring, or lie nearly flat in the plane of an arc.
TEST(FitStage, LockedArmsAreNeverThrownFarOut) {
  const struct {
    const char* name;
    double turn, lean, wave;  // the wave of the curvature points
  } cases[] = {{"a ring that rounding leaves open", 1, 0, 0}, {"half a turn", 0.5, 0.98, 3}};
  for (const auto& c : cases) {
    std::vector<Station> stations(41);
    for (int i = 0; i <= 40; ++i) {
      const double angle = 2 * std::numbers::pi * c.turn * i / 40;
      const Vec out(std::cos(angle), std::sin(angle), 0), up(0, 0, 1);
      const Vec arm = 10 * unit(c.lean * out + (1 - c.lean) * up), edge = 40 * out;
      stations[i].column = {{edge, edge + arm, edge + 2 * arm + c.wave * std::sin(angle) * up}};
    }
    stations.back().column.translate({-1e-10, 0, 1e-10});
    zs_align_xsections_flatten_rows(stations, 2);
    for (const Station& station : stations) EXPECT_LT(station.column.arm(2).length(), 40) << c.name;
  }
}

}  // namespace
}  // namespace surfalign
