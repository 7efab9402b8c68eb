#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rolling/SetUpQueries.h"
#include "modeldefn/fillet/rolling/SidePairs.h"
#include "modeldefn/fillet/rolling/TestCorners.h"

namespace msf::test {
namespace {

TEST(SidePairs, TellOrientationsLooseSurfacesAndCreases) {
  const LeakWatch watch;
  const Surface floor(parallelogram({}, {30, 0, 0}, {0, 40, 0}));
  const Surface upsideDown(parallelogram({}, {30, 0, 0}, {0, -40, 0}));
  const Surface wall(parallelogram({0, 40, 0}, {30, 0, 0}, {0, 0, 10}));
  const Surface loose(parallelogram({0, 0, 99}, {30, 0, 0}, {0, 40, 0}));
  nq_ob* const objects[] = {floor, loose, upsideDown, wall};
  std::vector<int> flags(4);
  EXPECT_FALSE(zs_msf_validate_multisrf(4, objects, 0, 0, kTol, kAngleTol, flags.data()));
  EXPECT_EQ(flags, (std::vector{0, 2, 1, 0}));
  const shapes::Owned creases(
      zs_msf_validate_multisrf(4, objects, 1, 1, kTol, kAngleTol, flags.data()));
  EXPECT_EQ(flags, (std::vector{1, 2, 0, 1}));
  ASSERT_TRUE(creases && creases->n == 2);  // from both faces
  EXPECT_NEAR(creases->first->crd[1], 40, 1e-9);
  EXPECT_EQ(int(creases->first->crd[13]), 3);
  zs_msf_validate_multisrf(2, objects, 10, 0, kTol, kAngleTol, flags.data());
  EXPECT_EQ(flags[0] + flags[1], 2);
}

TEST(SetUpQueries, ProposeASideAndARadiusThatWork) {
  for (int flips = 0; flips < 4; ++flips) {
    Corner c = wedge(70);
    c.flips[0][0] = flips & 1, c.flips[1][0] = flips >> 1;
    int f0, f1;
    ASSERT_GT(zs_msf_guess_multisrfs_side(1, c.srfs[0].data(), c.flips[0].data(), 1,
                                          c.srfs[1].data(), c.flips[1].data(), &f0, &f1),
              0);
    c.flips[0][0] ^= f0, c.flips[1][0] ^= f1;
    c.run(initRolling, c.input(1));
    EXPECT_EQ(c.roll(c.input(zs_msf_find_radius(c.header.get()))), 1);
  }
}

TEST(SetUpQueries, FindARadiusForSidesThatAreApartButNoneForParallelOnes) {
  Corner c;
  c.add(0, parallelogram({0, 3, 0}, {30, 0, 0}, {0, 5, 0}));
  c.add(1, parallelogram({0, 0, 3}, {30, 0, 0}, {0, 0, 40}), 1);
  c.run(initRolling, c.input(1));
  EXPECT_NEAR(zs_msf_find_radius(c.header.get()), 5.5, 2.5);
  Corner parallel;
  parallel.add(0, plane().release());
  parallel.add(1, plane({0, 0, 5}).release(), 1);
  parallel.run(initRolling, parallel.input(1));
  EXPECT_EQ(zs_msf_find_radius(parallel.header.get()), -1);
}

}  // namespace
}  // namespace msf::test
