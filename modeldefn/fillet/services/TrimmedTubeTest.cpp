/*
 * Builds tubes on plane floors, trims them to curves at given angles and measures the new surfaces
 * against the circle the tube should follow. Most tests share a fixture whose set-up builds the
 * tube; they take curves from it, pass them to its trim and read the list that this leaves behind.
 * A separate test compares a long, winding tube with its own trimmed edge, and the last welds
 * pairs of flat surfaces with a chosen gap or kink.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/services/AngleCurves.h"
#include "modeldefn/fillet/services/TrimmedTube.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

using Curves = shapes::Owned<nq_crvl>;
using Surfaces = shapes::Owned<nq_srfl>;

// A tube that lies on the floor z = 0 along the x axis, in two surfaces, and turns towards y.
class HalfTube : public testing::Test {
 protected:
  void SetUp() override {
    addFloor(m_job, 0, 15);
    addFloor(m_job, 15, 30);
    m_job.in.fit = {kSplitIntoPieces, 0, 0.1};
    ASSERT_EQ(m_job.build({0, 1, 0, 7, 1, 0, 200}), 1);
  }
  // The checks here are EXPECT because the fatal ones need a function that returns void.
  Curves curvesAt(double degrees, const nq_spline* law = nullptr, int reverse = 0) {
    Curves curves;
    double extra;
    EXPECT_EQ(zs_msf_pcrvs_at_angle(m_job.header->filSrf, kTol, 0, degrees, law, nullptr, nullptr,
                                    reverse, 0, &extra, curves.address()),
              0);
    return curves;
  }
  int trim(const nq_crvl* curves, double v_keep, int type) {
    const double shape[] = {0.5, 0.5};
    // Frees the list of the trim before, as the call sets the pointer to null without looking at
    // it.
    m_trimmed = nullptr;
    return zs_msf_tube_trim_to_pcrvs(m_job.header.get(), 0, v_keep, curves, kTol, kAngleTol, type,
                                     shape, 0, m_trimmed.address());
  }
  // 0 degrees is the line on the floor, 90 gives (x, 2, 2) and 180 the top at (x, 0, 4).
  static Vector onCircle(double x, double degrees) {
    return {x, 2 * std::sin(degrees * kDegree), 2 - 2 * std::cos(degrees * kDegree)};
  }

  // Declared first and so destroyed last, after the job and the trimmed list have let go of what
  // they hold.
  LeakWatch m_watch;
  TubeJob m_job;
  Surfaces m_trimmed;
};

// Mode 1 counts back from the silhouette at 90 degrees, so 20 lands at 70 and -20 at 110. The tube
// ends at 200, so 230 fails and reports the 30 that are lacking.
TEST_F(HalfTube, AnglesCountRoundItOrFromASilhouette) {
  const double up[] = {0, 0, 2};
  const struct {
    int mode;
    double angle;
    int result;
    double degrees;  // round the tube, or those lacking
  } cases[] = {{0, 0, 0, 0},  {0, 130, 0, 130}, {0, 230, -1, 30},
               {1, 0, 0, 90}, {1, 20, 0, 70},   {1, -20, 0, 110}};
  const nq_surface* tube = m_job.fillet();
  for (const auto& c : cases) {
    double v, extra;
    ASSERT_EQ(zs_msf_v_at_angle(tube, 0, c.mode, c.angle, up, &v, &extra), c.result);
    if (c.result == 0)
      EXPECT_TRUE(near(pointOn(tube, 0, v).P, onCircle(0, c.degrees), 0.002)) << c.angle;
    else
      EXPECT_NEAR(extra, c.degrees, 0.1);
  }
  double v, extra;
  EXPECT_EQ(zs_msf_v_at_angle(tube, -1, 0, 10, up, &v, &extra), -2);
  Curves none;
  EXPECT_EQ(zs_msf_pcrvs_at_angle(m_job.header->filSrf, kTol, 0, 213, nullptr, nullptr, nullptr, 0,
                                  0, &extra, none.address()),
            -1);
  // 213 lacks 13 degrees, which come back as 20; the list still has an entry for each surface.
  EXPECT_EQ(extra, 20);
  EXPECT_TRUE(none->n == 2 && !none->first->crv);
}

TEST_F(HalfTube, IsTrimmedToAnAngleLawWithEveryKindOfSection) {
  // The angle grows evenly over the length of 30, so at x it is 60 + 2x, or 90 at the joint.
  const Spline law = shapes::bezier(1, {{60}, {120}});
  const Curves curves = curvesAt(0, law);
  for (int type : {-1, 0, 1, 2, 3, 24, 26}) {
    SCOPED_TRACE(type);
    ASSERT_EQ(trim(curves, 0, type), 0);
    const auto pieces = surfacesOf(m_trimmed);
    ASSERT_EQ(pieces.size(), 2u);
    EXPECT_TRUE(near(pointOn(pieces[0], 1, 0.4).P, pointOn(pieces[1], 0, 0.4).P));
    for (const nq_surface* piece : pieces)
      for (double along : {0.0, 0.37, 1.0}) {
        const SurfacePoint kept = pointOn(piece, along, 0), cut = pointOn(piece, along, 1);
        EXPECT_TRUE(near(kept.P, onCircle(kept.P.x, 0), kTol));
        EXPECT_TRUE(near(cut.P, onCircle(cut.P.x, 60 + 2 * cut.P.x), 3 * kTol));
        EXPECT_GT(normalOn(piece, along, 0).z, std::cos(kAngleTol));
        if (type == 1 || type == 3) continue;
        EXPECT_NEAR(*kept.normalCurvature(kept.Sv, {0, 0, 1}), type == 2 ? 0 : 0.5,
                    0.04);  // a cubic is flatter
      }
  }
}

TEST_F(HalfTube, TrimsTellTheirSideOrWhyThereAreNone) {
  // Reversed, 50 degrees count from the far end: 200 - 50 = 150. The curve lies below v_keep = 1,
  // hence the 1.
  ASSERT_EQ(trim(curvesAt(50, nullptr, 1), 1, -1), 1);
  EXPECT_TRUE(near(pointOn(m_trimmed->first->srf, 0, 1).P, onCircle(0, 150), 2 * kTol));
  EXPECT_EQ(trim(curvesAt(180), 0, 0), -2);
  const Spline law = shapes::bezier(1, {{21}, {170}});
  EXPECT_EQ(trim(curvesAt(0, law), 0.6, -1), -4);
  const Curves partial = curvesAt(90);
  // The first surface still has its curve, yet the whole trim must fail and leave no list.
  nq_delete(&partial->first->next->crv);
  EXPECT_EQ(trim(partial, 0, -1), -1);
  EXPECT_FALSE(m_trimmed);
}

TEST_F(HalfTube, ATrimKeepsTheKnotAtAChangeOfSurface) {
  m_job.in.fit.split_mode = kSplitAtSurfaceChanges;
  ASSERT_EQ(m_job.build({0, 1, 0, 7, 1, 0, 200}), 1);
  const nq_surface* tube = m_job.fillet();
  const std::vector<double> knots = distinctKnotsInU(tube);
  // Added after the list of knots was taken. It marks no change of surface, so the trimmed surface
  // must not have it.
  nq_srf_add_knu(knots[1] / 3, 1, m_job.header->filSrf->first->srf, NQ_tol_knot);
  ASSERT_EQ(trim(curvesAt(90), 0, 0), 0);
  EXPECT_EQ(distinctKnotsInU(m_trimmed->first->srf), knots);
  EXPECT_EQ(m_job.fillet(), tube);
}

// Such a tube has no simple knots, and needs more spans than a few passes make.
TEST(TrimmedTube, StaysOnALongTubeOfBezierSpans) {
  TubeJob job;
  job.add(0, plane().release());
  job.addRail(
      0, 0, nq_crv_bs(shapes::bezier(2, {{-90, -90}, {200, -90}, {-200, 90}, {90, 90}}).release()));
  job.in.fit.bez_spans = 1;
  ASSERT_EQ(job.build({0, 1, 0, 7, 1, 0, 170}), 1);
  Curves curves;
  Surfaces trimmed;
  double extra;
  ASSERT_EQ(zs_msf_pcrvs_at_angle(job.header->filSrf, kTol, 0, 80, nullptr, nullptr, nullptr, 0, 0,
                                  &extra, curves.address()),
            0);
  ASSERT_EQ(zs_msf_tube_trim_to_pcrvs(job.header.get(), 0, 0, curves, kTol, kAngleTol, -1, nullptr,
                                      0, trimmed.address()),
            0);
  for (int i = 0; i <= 400; ++i)
    EXPECT_LT(distanceTo(job.fillet(), pointOn(trimmed->first->srf, i / 400.0, 1).P), 2 * kTol);
}

// The kink of 0.01 is smoothed and that of 0.1 is left. For 0.01 the chord passes 0.005 above the
// joint, but the first point of the edge may rise by only a tenth of kTol.
TEST(TubeJoin, WeldsWhatIsNearAndSmoothsSmallKinks) {
  const struct {
    double gap, rise;
    int result;
  } cases[] = {{2 * kTol, 0, -1}, {kTol / 2, 0, 0}, {0, 0.01, 1}, {0, 0.1, -2}};
  for (const auto& c : cases) {
    const Surface A(parallelogram({}, {1, 0, 0}, {0, 1, 0}));
    const Surface B(parallelogram({1 + c.gap, 0, 0}, {1, 0, c.rise}, {0, 1, 0}));
    EXPECT_EQ(zs_msf_tube_join_ends(A, B, kTol, kAngleTol), c.result);
    EXPECT_EQ(distance(pointOn(A, 1, 0).P, pointOn(B, 0, 0).P) == 0, c.result != -1);
    EXPECT_NEAR(pointOn(B, 0, 0).P.z, c.result == 1 ? kTol / 10 : 0, 1e-7);
  }
}

}  // namespace
}  // namespace msf::test
