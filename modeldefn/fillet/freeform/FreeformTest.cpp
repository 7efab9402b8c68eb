/*
 * Runs free-form fillets between drawn rails on small corners of planes or curved faces and checks
 * the return code together with the geometry. Most tests fill an input with `inputFor`, change a
 * few options and run it on a corner that keeps its header between calls, so that a second run
 * also shows what is rebuilt. Normals, contact points and the largest step between neighbouring
 * sections then reveal folds and flips. The result 2 is expected where a fillet can be built but
 * has to be warned about.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/freeform/Freeform.h"
#include "modeldefn/fillet/records/SectionKinds.h"

namespace msf::test {
namespace {

// Full length for both arms. The input's default, null, would make both factors 0, and sections
// without arms can't be tangent.
constexpr double kFullArms[] = {1, 1};

FreeformInput inputFor(const RailedCorner& c) {
  return {.sides = {c.side(0), c.side(1)},
          .dist_tol = kTol,
          .angle_tol = kAngleTol,
          .ends = kBothEnds,
          .crv_opt = {1, 1},
          .centralK = kFullArms};
}

TEST(Freeform, EveryContinuityOnCurvedSides) {
  // Declared before the corner, so it is destroyed after the corner and its header.
  const LeakWatch leaks;
  RailedCorner c = railedCurvedCorner();
  FreeformInput in = inputFor(c);
  // Counts through all pairs from G0 to G3: i = 6 is G1 on side 0 and G2 on side 1. The header
  // stays from pair to pair, so each run must also replace the sections of the one before.
  for (int i = 0; i < 16; ++i) {
    const int continuity[] = {i / 4, i % 4};
    SCOPED_TRACE(testing::Message() << "G" << i / 4 << " G" << i % 4);
    in.xsectType = zs_msf_get_freeform_xsectType(continuity[0], continuity[1], 0);
    ASSERT_EQ(c.run(freeform, in), 1);
    EXPECT_EQ(c.run(freeform, in), 0);
    const FilletMeasure m = measure(c.header.get(), 0, 23);
    EXPECT_LT(m.gap(), kTol);
    for (int side : {0, 1}) {
      // Compared both ways: a G0 side must really show a kink and a G1 side a jump in curvature,
      // or the type would have had no effect.
      EXPECT_EQ(m.sides[side].sine < kAngleTol, continuity[side] >= 1);
      EXPECT_EQ(m.sides[side].curvature < 2e-3, continuity[side] >= 2);
    }
  }
}

// Without fairing some sections of wavy corners swing out.
TEST(Freeform, AFinerKernelToleranceTakesNoFairingAway) {
  Vector usual;
  for (double share : {1.0, 0.1, 0.01}) {
    // The second tolerance is the square of the first, so its share is squared as well. The corner
    // is made inside this scope and thus feels the changed values.
    const ScopedValue tol(NQ_tol_dist, share * NQ_tol_dist),
        tol2(NQ_tol_dist2, share * share * NQ_tol_dist2);
    RailedCorner c = railedCurvedCorner();
    const FreeformInput in = inputFor(c);
    ASSERT_EQ(c.run(freeform, in), 1);
    const Vector P = c.at(0.37, 0.4);
    if (share == 1) usual = P;
    EXPECT_LT(distance(P, usual), 1e-12) << share;
  }
}

TEST(Freeform, SectionsChangeSteadilyOnATwistedCorner) {
  RailedCorner c = railedCurvedCorner();
  FreeformInput in = inputFor(c);
  in.xsectType = zs_msf_get_freeform_xsectType(3, 3, 0);
  ASSERT_EQ(c.run(freeform, in), 1);
  EXPECT_LT(largestStep(c.header.get()), 0.06);
}

// A floor and a wall that leans over it, with a straight rail above x = 5.
RailedCorner leaningWall() {
  RailedCorner c;
  // A unit vector, as 0.75 + 0.25 = 1, that rises 30 degrees above the floor. Dividing by its x
  // puts the rail at x = 5, where the wall is 2.887 high.
  const Vector up(std::sqrt(0.75), 0, 0.5);
  c.add(0, plane().release());
  c.add(1, plane({}, {0, 1, 0}, up).release(), 1);
  c.addRail(1, 0, uvLine(0, 5 / up.x, 30, 5 / up.x));
  return c;
}

// The lower rail crosses to the other side of the upper one. Sections that are tangent to both
// planes leave the floor to one side all the same; others turn with the chord, and show the floor
// now their front, now their back.
TEST(Freeform, ARailMayPassBelowTheOther) {
  for (bool corner : {false, true})
    for (int wallG : {0, 1}) {
      RailedCorner c = leaningWall();
      if (corner) c.addRail(0, 0, uvLine(0, 0, 0, 15));
      // The upper rail stands over x = 5. The straight lower rail passes under it at y = 17.1, the
      // one with a corner at y = 22.5.
      c.addRail(0, 0, corner ? uvLine(0, 15, 10, 30) : uvLine(1, 0, 8, 30));
      FreeformInput in = inputFor(c);
      in.xsectType = zs_msf_get_freeform_xsectType(1, wallG, 0);
      in.fit.pass_max = 4;
      ASSERT_EQ(c.run(freeform, in), wallG == 0 ? 2 : 1);
      EXPECT_LT(largestStep(c.header.get()), 0.04);
      if (wallG == 0) continue;
      // Starts inside out, so the first normal sets both bounds.
      Range upwards{1, -1};
      for (int i = 0; i <= 50; ++i)
        upwards.widen(normalOf(pointOn(c.header->filSrf, i / 50.0, 0)).z);
      // The product of the lowest and highest z is near 1 only if all the normals point up or all
      // point down. Which of the two doesn't matter, but a single flip makes it negative.
      EXPECT_GT(upwards.lo * upwards.hi, 0.99);
    }
}

// Between two of the places that are looked at, and so narrowly that only a folded fillet shows it.
TEST(Freeform, ARailMayPassBelowTheOtherByAHair) {
  RailedCorner c = leaningWall();
  constexpr int kSpans = 100;
  Spline rail(nq_bld_bs_kn(2, nullptr, nullptr, 0, 3, kSpans, 0, 0, 0));
  int i = 0;
  for (nq_cnd* node = rail->first; node; node = node->next, ++i) {
    // Three control points out of about a hundred reach 0.05 past x = 5, near y = 16, and the
    // others stay 0.1 short of it.
    node->crd[0] = i >= 53 && i <= 55 ? 5.05 : 4.9;
    node->crd[1] = 30.0 * i / (kSpans + 2);
  }
  c.addRail(0, 0, nq_crv_bs(rail.release()));
  FreeformInput in = inputFor(c);
  ASSERT_EQ(c.run(freeform, in), 1);
  // The first run may have had to change the directions after building. They are remembered with
  // the rail, so the same input finds nothing to do.
  EXPECT_EQ(c.run(freeform, in), 0);
  for (int j = 0; j <= 500; ++j)
    EXPECT_GT(normalOf(pointOn(c.header->filSrf, j / 500.0, 0)).z *
                  normalOf(pointOn(c.header->filSrf, 0, 0)).z,
              0.9);
}

// At its end it bends towards the wall, along the border and a little beyond it.
TEST(Freeform, ARailMayEndAtTheBorderOfItsFace) {
  RailedCorner c(wedge());
  const double points[][2] = {{0, 5}, {15, 5}, {29, 5}, {30.2, 4}, {30, 3}};
  Spline rail(nq_bld_bs_kn(2, nullptr, nullptr, 0, 3, 2, 0, 0, 0));
  const double* point = points[0];
  // Takes one point per control point, so the table must have as many rows as the spline has
  // nodes. The divisors turn lengths into the parameters of a face 30 by 40 in size.
  for (nq_cnd* node = rail->first; node; node = node->next, point += 2) {
    node->crd[0] = point[0] / 30;
    node->crd[1] = point[1] / 40;
  }
  c.addRail(0, 0, nq_crv_bs(rail.release()));
  c.addRail(1, 0, uvLine(0, 0.125, 1, 0.125));
  ASSERT_EQ(c.run(freeform, inputFor(c)), 1);
  EXPECT_LT(largestStep(c.header.get()), 0.04);  // twice that where it folds
}

// The rail on the wall goes through the floor, on the side that the sections leave.
TEST(Freeform, WarnsWhereItPassesThroughItsOwnEdge) {
  RailedCorner c;
  c.add(0, plane().release());
  c.add(1, plane({}, {0, 1, 0}, {std::sqrt(0.75), 0, 0.5}).release(), 1);
  c.addRail(0, 0, uvLine(0, 0, 4, 30));
  // The height on the wall falls from 6 to -5 and so passes through the floor at y = 16.4.
  c.addRail(1, 0, uvLine(0, 6, 30, -5));
  EXPECT_EQ(c.run(freeform, inputFor(c)), 2);
}

// Sections at right angles turn all at once there, and cross each other.
TEST(Freeform, WarnsWhereItRunsBackAtACorner) {
  RailedCorner c = leaningWall();
  c.addRail(0, 0, uvLine(0, 0, 0, 15));
  c.addRail(0, 0, uvLine(0, 15, 10, 30));
  FreeformInput in = inputFor(c);
  in.leaving[0].mode = 1;
  in.fit.pass_max = 4;
  EXPECT_EQ(c.run(freeform, in), 2);
}

TEST(Freeform, WarnsWhereNoSideOfARailWillDo) {
  RailedCorner c;
  for (int side : {0, 1}) {
    c.add(side, plane({0, 0, 5.0 * side}).release(), side);
    // Seen from above, the first pieces cross at (50, 40), where the other rail changes sides.
    // Then both rails turn back sharply, so neither side suits the whole length.
    c.addRail(side, 0, uvLine(40, 40 + side, 60, 40 - side));
    c.addRail(side, 0, uvLine(60, 40 - side, 40, 50));
  }
  FreeformInput in = inputFor(c);
  in.fit.pass_max = 4;
  EXPECT_EQ(c.run(freeform, in), 2);
}

TEST(Freeform, GoesBackWhereItsRailsDo) {
  RailedCorner c;
  for (int side : {0, 1}) {
    c.add(side, plane({0, 0, 5.0 * side}).release(), side);
    c.addRail(side, 0, uvLine(40, 40, 60, 40));
    c.addRail(side, 0, uvLine(60, 40, 40, 43));
  }
  FreeformInput in = inputFor(c);
  in.crv_opt[0] = in.crv_opt[1] = 0;
  // With G0 on both sides no tangent plane binds the sections, so turning back with the rails
  // isn't a fold.
  in.xsectType = zs_msf_get_freeform_xsectType(0, 0, 0);
  in.fit.pass_max = 4;
  EXPECT_EQ(c.run(freeform, in), 1);
}

TEST(Freeform, FacesOfASideMayBeOrientedUnequally) {
  RailedCorner c;
  for (int flip : {0, 1}) {
    // The second floor face has its normal reversed. At y = 15 the rail passes from one to the
    // other, and the sections mustn't turn over there.
    c.add(0, plane().release(), flip);
    c.addRail(0, flip, uvLine(8, 15 * flip, 8, 15 * flip + 15));
  }
  c.add(1, plane({}, {0, 1, 0}, {0, 0, 1}).release(), 1);
  c.addRail(1, 0, uvLine(0, 5, 30, 5));
  ASSERT_EQ(c.run(freeform, inputFor(c)), 1);
  EXPECT_LT(largestStep(c.header.get()), 0.04);
}

TEST(Freeform, LeavesItsRailsAsAsked) {
  RailedCorner c(wedge());
  c.addRail(0, 0, uvLine(0, 0.2, 0.8, 0.3));
  c.addRail(1, 0, uvLine(0.2, 0.25, 1, 0.25));
  FreeformInput in = inputFor(c);
  const auto leaving = [&](int side) { return unit(pointOn(c.header->filSrf, 0, side).Sv); };
  ASSERT_EQ(c.run(freeform, in), 1);
  // The chord from (0, 8) on the floor to x = 6 on the wall runs along (6, -8), which is (0.6,
  // -0.8) as a unit vector.
  EXPECT_TRUE(near(leaving(0), {0.6, -0.8, 0}, 1e-6));
  in.leaving[0] = in.leaving[1] = {.mode = 2, .fallback = 1};
  ASSERT_EQ(c.run(freeform, in), 1);
  // The floor's rail runs along (24, 4) and follows no iso-line, so the fallback applies and the
  // sections leave at right angles to it. The wall's rail does follow one, hence its code above 2.
  EXPECT_TRUE(near(leaving(0), unit({4, -24, 0}), 1e-6));
  EXPECT_TRUE(near(leaving(1), {0, 0, 1}, 1e-6));
  EXPECT_EQ(c.header->freeRail->side1 > 2, true);

  in.ends = kNoEnd;  // only where both rails are
  in.ff_opt[3] = 1;
  ASSERT_EQ(c.run(freeform, in), 1);
  // The floor's rail covers x from 0 to 24 and the wall's from 6 to 30, so the shared stretch
  // begins at 6.
  EXPECT_NEAR(c.at(0, 1).x, 6, kTol);
  EXPECT_GT(c.at(0, 0).x, 4);
}

TEST(Freeform, ARefusedShoulderStaysRefused) {
  for (bool crosses : {false, true}) {
    RailedCorner c;
    c.add(0, plane().release());
    c.add(1, plane({}, {1, 0, 0}, {0, 0, 1}).release(), 1);
    c.addRail(0, 0, uvLine(0, 8, 30, 8));
    // From 4 to -3 the wall's rail sinks through the floor at x = 17.1, which rules out shoulders;
    // from 4 to 3 it stays above.
    c.addRail(1, 0, uvLine(0, 4, 30, crosses ? -3 : 3));
    FreeformInput in = inputFor(c);
    in.shoulder = kShoulderMode;
    ASSERT_GE(c.run(freeform, in), 1);
    EXPECT_EQ(c.run(freeform, in), 0);
    EXPECT_EQ(c.header->xsect_mode, crosses ? 0 : kShoulderMode);
    const auto arm = [&](int side) { return pointOn(c.header->filSrf, 0, side).Sv.length(); };
    // At the start the contacts are 8 and 4 away from the edge between the planes. With a shoulder
    // the arms keep that ratio of 2, without one they are equally long.
    EXPECT_NEAR(arm(0) / arm(1), crosses ? 1 : 2, 1e-3);
  }
}

TEST(Freeform, IsTangentOnlyWithAnArm) {
  RailedCorner c = railedCurvedCorner();
  FreeformInput in = inputFor(c);
  const double oneArm[] = {1, 0};
  in.centralK = oneArm;
  for (int continuity : {0, 1, 2, 3})
    for (int alt : {0, 1}) {
      in.xsectType = zs_msf_get_freeform_xsectType(1, continuity, alt);
      // Side 1 has no arm. That suits G0, but tangency or more can't be met, so no sections come
      // about.
      EXPECT_EQ(c.run(freeform, in), continuity == 0 ? 1 : -2) << continuity;
    }
}

TEST(Freeform, Refusals) {
  const LeakWatch leaks;
  RailedCorner c = railedCurvedCorner();
  FreeformInput in = inputFor(c);
  in.xsectType = 99;
  EXPECT_EQ(c.run(freeform, in), -2);
  in = inputFor(c);
  // The options for the rails are unchanged, so without `reset` the missing rail wouldn't be
  // noticed.
  in.reset = 1;
  in.sides[1].nRails = 0;
  EXPECT_EQ(c.run(freeform, in), -2);
  c.railSrfIdx[0][1] = 2;
  // Bad rails free the header, while the -2 results above keep it.
  EXPECT_EQ(c.run(freeform, in), -1);
  EXPECT_FALSE(c.header);
}

}  // namespace
}  // namespace msf::test
