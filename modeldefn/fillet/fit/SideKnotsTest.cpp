/*
 * Checks that fillets take over the iso-lines their rails follow, with knots and degree, and fall
 * back to a fit within tolerance where they cannot. Blend sets up two hills with a rail on each
 * and can be built again after its input was changed. The tests tell a taken edge from a fitted
 * one by the size of the gap.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/fit/SideKnots.h"
#include "modeldefn/fillet/freeform/Freeform.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "modeldefn/fillet/wall/RailWall.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

// A gap below this shows that an edge was taken over, as a mere fit only has to stay within kTol.
constexpr double kExact = kTol / 100;

// The hill with further knots in u, and its points moved so that they are needed.
nq_surface* hillWith(std::initializer_list<double> knots, const Vector& shift = {}) {
  nq_surface* srf = hill().release();
  for (double u : knots) nq_srf_add_knu(u, 1, srf, NQ_tol_knot);
  for (nq_snd* node = srf->first->nu; node; node = node->nv) node->crd[2] += 0.5;
  nq_translate(srf, Triple(shift));
  return srf;
}

// A blend from the edge v = 1 of one surface to the edge v = 0 of the next.
struct Blend : RailedCorner {
  static constexpr double kArms[] = {1, 1};
  FreeformInput in{.sides = {},
                   .dist_tol = kTol,
                   .angle_tol = kAngleTol,
                   .ends = kBothEnds,
                   .crv_opt = {4, 2},
                   .centralK = kArms};

  Blend(nq_surface* first, nq_surface* second) {
    add(0, first);
    add(1, second);
    for (int i : {0, 1}) {
      addRail(i, 0, uvLine(0, 1 - i, 1, 1 - i));
      in.leaving[i] = {.mode = 2, .code = 1 + i};
    }
  }
  FilletMeasure build() {
    for (int i : {0, 1}) in.sides[i] = side(i);
    EXPECT_EQ(run(freeform, in), 1);
    return header->filSrf ? measure(header.get(), 0) : FilletMeasure();
  }
};

TEST(SideKnots, ABlendHasItsSidesEdgesAndContinuesTheirNets) {
  const LeakWatch watch;
  for (int continuity : {1, 2, 3}) {
    SCOPED_TRACE(continuity);
    // The second surface's only inner knot is also one of the first's, so both edges can be taken
    // and the fillet has 0.3 and 0.6 inside.
    Blend blend(hillWith({0.3, 0.6}), hillWith({0.6}, {0, 50, 4}));
    blend.in.xsectType = zs_msf_get_freeform_xsectType(continuity, continuity, 0);
    blend.in.ff_opt[0] = 1;
    const FilletMeasure m = blend.build();
    EXPECT_LT(m.gap(), kExact);
    EXPECT_LT(m.sine(), kAngleTol);
    // With continuity 1 the curvatures must differ, which shows that their agreement for 2 and 3
    // comes from the section type.
    EXPECT_EQ(m.sides[0].curvature<1e-3, continuity> 1);
    const std::vector<double> knots = distinctKnotsInU(blend.fillet());
    ASSERT_EQ(knots.size(), 4u);
    EXPECT_NEAR(knots[1], 0.3, 1e-9);
    EXPECT_NEAR(knots[2], 0.6, 1e-9);
    blend.in.ff_opt[0] = 0;  // the rows are only fitted
    EXPECT_GT(blend.build().sine(), 2 * m.sine());
  }
}

TEST(SideKnots, NoSpansAreSpentOnTheDirectionAtASideThatIsOnlyTouched) {
  Blend blend(hillWith({}), hillWith({}, {0, 50, 4}));
  // Side 0 is met in position only, side 1 up to third order.
  blend.in.xsectType = zs_msf_get_freeform_xsectType(0, 3, 0);
  blend.in.ff_opt[0] = 1;
  EXPECT_LT(blend.build().sides[1].sine, kAngleTol);
  EXPECT_LE(blend.fillet()->nsu, 4);
}

TEST(SideKnots, AreTakenOnlyWhereTheyServe) {
  // 0.5 is not among 0.3 and 0.6, so side 0 leads with 6 points against 5, and side 1 is only
  // fitted.
  Blend unlike(hillWith({0.3, 0.6}), hillWith({0.5}, {0, 50, 4}));
  FilletMeasure m = unlike.build();
  EXPECT_LT(m.sides[0].gap, kExact);
  EXPECT_TRUE(m.sides[1].gap > kExact && m.sides[1].gap < kTol) << m.sides[1].gap;

  unlike.in.fit.u_degree = 5;  // raising would repeat the knots
  m = unlike.build();
  EXPECT_TRUE(m.sides[0].gap > kExact && m.gap() < kTol) << m.gap();
  unlike.in.fit.u_degree = -1;
  EXPECT_LT(unlike.build().sides[0].gap, kExact);
  EXPECT_EQ(unlike.fillet()->degu, 3);

  // Without inner knots there is nothing to repeat, so the cubic edges can be raised to degree 5
  // and stay exact.
  Blend plain(hillWith({}), hillWith({}, {0, 50, 4}));
  plain.in.fit.u_degree = 5;
  EXPECT_LT(plain.build().gap(), kExact);
  EXPECT_EQ(plain.fillet()->degu, 5);
}

TEST(SideKnots, AWallOnAnIsoLineStandsOnItExactlyUnlessThatHasWeights) {
  const LeakWatch watch;
  // A circular arc needs unequal weights, so the surface swept from it has iso-lines that cannot
  // be taken.
  const Spline arc(nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({1, 0, 0}), 0, 1, 3));
  for (int bezier : {0, 1})
    for (bool weights : {false, true}) {
      RailedCorner c;
      nq_surface* base = weights ? nq_srf_extr_bs(arc, Triple({0, 0, 1}), 5, 0, 1) : hillWith({});
      c.add(0, base);
      // The rail runs from u = 0.9 down to 0.1, against the surface's parameter, so the iso-line
      // has to be reversed.
      c.addRail(0, 0, uvLine(0.9, 0.4, 0.1, 0.4));
      const OneRailInput in{.side = c.side(0),
                            .dist_tol = kTol,
                            .angle_tol = kAngleTol,
                            .crv_opt = 1,
                            .radius = 3,
                            .fit = {kSplitIntoPieces, 3, 0.1, 10, 100, 0, 1, bezier}};
      ASSERT_EQ(c.run([](auto& input, auto** address) { return railWall(input, {}, address); }, in),
                1);
      for (int i = 0; i <= 30; ++i) {
        EXPECT_LT(distanceTo(base, c.at(i / 30.0, 0)), weights ? kTol : kExact);
        // The far edge is only fitted, hence the wider bound around the radius of 3.
        EXPECT_NEAR(distanceTo(base, c.at(i / 30.0, 1)), 3, 100 * kTol);
      }
    }
}

}  // namespace
}  // namespace msf::test
