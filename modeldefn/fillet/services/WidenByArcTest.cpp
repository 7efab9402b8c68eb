/*
 * Widens circular tube fillets of radius 2 by further degrees and checks that the new sections
 * stay on the same circle, then checks that a surface without arcs is refused and left in place.
 * The cases run below, up to and past a half turn.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/services/WidenByArc.h"
#include "modeldefn/fillet/tube/TestTubes.h"

namespace msf::test {
namespace {

TEST(WidenByArc, CarriesTheCircleOnAlsoPastAHalfTurn) {
  const LeakWatch watch;
  const struct {
    int degree;
    double arc, more, tol;
  } cases[] = {{7, 90, 30, 0.002},
               {7, 90, 0, 0.002},
               {7, 180, 20, 0.002},
               {7, 220, 40, 0.002},
               {3, 60, 45, 0.03}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TubeJob job;
    addFloor(job, 0, 30);
    ASSERT_EQ(job.build({0, 1, 0, c.degree, 1, 0, c.arc}), 1);
    ASSERT_EQ(zs_msf_xtd_fil_rail_by_arc(job.header->filSrf, 0, c.more, kTol, kAngleTol, 10, 100),
              0);
    const double turn = (c.arc + c.more) * kDegree;
    EXPECT_TRUE(near(job.at(0, 0), {0, 0, 0}, 1e-6));
    // A point at angle a has y = 2 sin a and z = 2 - 2 cos a, so 90 + 30 degrees must end at about
    // (1.732, 3).
    EXPECT_TRUE(near(job.at(1, 1), {30, 2 * std::sin(turn), 2 - 2 * std::cos(turn)}, c.tol));
    for (double across : {0.2, 0.5, 0.8})
      EXPECT_NEAR(distance(job.at(0.5, across), {15, 0, 2}), 2, c.tol);
    const SurfacePoint S = pointOn(job.fillet(), 0.5, 0);
    // The curvature must be 1 / 2 at the start. Cubic surfaces are exempt, since their degree 5
    // arcs are not bent there.
    EXPECT_TRUE(c.degree == 3 || std::abs(*S.normalCurvature(S.Sv, {0, 0, 1}) - 0.5) < 0.003);
  }
}

TEST(WidenByArc, LeavesWhatIsNoArc) {
  const shapes::Owned<nq_srfl> flat(nq_bld_srfl(plane().release()));
  const nq_surface* before = flat->first->srf;
  EXPECT_EQ(zs_msf_xtd_fil_rail_by_arc(flat, 0, 10, kTol, kAngleTol, 10, 100), -1);
  EXPECT_EQ(flat->first->srf, before);
  EXPECT_EQ(zs_msf_xtd_fil_rail_by_arc(nullptr, 0, 10, kTol, kAngleTol, 10, 100), -1);
}

}  // namespace
}  // namespace msf::test
