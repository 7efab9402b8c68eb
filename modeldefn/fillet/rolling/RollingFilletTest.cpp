/*
 * Rolls balls between sides of simple shape and compares the fillets with what geometry says of
 * them: contacts, centres, lengths, chords and radii. A test builds a corner, changes the input
 * that the corner hands out, rolls, and measures the surface or checks the result code. The input
 * only points to laws, clip ranges and shape values, so these have to live until the roll is over.
 * Codes of 1 and 2 are told apart, because a fillet may be built and yet be no success. Rolling
 * again on the same header shows what a changed argument renews.
 */
#include <functional>

#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/rails/ClosedRail.h"
#include "modeldefn/fillet/records/ScopedValue.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/RollingFillet.h"
#include "modeldefn/fillet/rolling/TestCorners.h"
#include "modeldefn/fillet/sections/ChordalSolve.h"
#include "modeldefn/fillet/sections/SectionAt.h"
#include "modeldefn/fillet/sections/SectionFrame.h"
#include "modeldefn/fillet/stages/SurfaceLists.h"

namespace msf::test {
namespace {

TEST(RollingFillet, TwoPlanesGiveACylinder) {
  for (double degrees : {15, 60, 90, 135, 175}) {
    Corner c = wedge(degrees);
    const double radius = 2;
    zs_msf_header* header = nullptr;
    ASSERT_EQ(zs_msf(1, c.srfs[0].data(), c.flips[0].data(), 1, c.srfs[1].data(), c.flips[1].data(),
                     0, kTol, kAngleTol, radius, nullptr, 0, 0, 26, nullptr, 0, 0, kSplitAutomatic,
                     0, 0, 10, 100, 3, 1, 0, 0, nullptr, &header),
              1)
        << degrees;
    // The plain interface leaves the header to its caller; from here the corner frees it.
    c.header.reset(header);
    // The line on which the ball's centre runs, at height 2 and in the plane that halves the
    // angle. At 90 degrees y is 2 / tan 45 = 2, at 60 degrees it is 2 / tan 30 = 3.46.
    const Vector axis(0, radius / std::tan(degrees * kDegree / 2), radius);
    // Going along the diagonal samples the length and the width of the fillet at once.
    for (int j = 0; j <= 10; ++j)
      EXPECT_NEAR(across(c.at(0.1 * j, 0.1 * j) - axis, {1, 0, 0}).length(), radius, kTol)
          << degrees;
    const FilletMeasure m = measure(header, radius);
    EXPECT_LT(m.gap(), 1e-6);
    EXPECT_LT(m.sine(), 1e-6);
    EXPECT_NEAR(m.length, 30, kTol);
  }
}

TEST(RollingFillet, PlaneAndCylinderGiveATorus) {
  const LeakWatch watch;
  Corner c = boss();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  EXPECT_EQ(zs_msf_q_closed(c.header.get()), 3);
  for (int i = 0; i <= 97; ++i) {
    // The second parameter runs through 0, 0.25, 0.5, 0.75 and 1 again and again while the first
    // goes once round.
    const Vector P = c.at(i / 97.0, i % 5 / 4.0);
    // The wall has the radius 10, so a ball of radius 2 has its centre on a circle of radius 12 at
    // height 2, and each point of the fillet is 2 away from that circle.
    EXPECT_NEAR(std::hypot(std::hypot(P.x, P.y) - 12, P.z - 2), 2, 2 * kTol);
  }
  EXPECT_TRUE(near(c.at(0, 0.5), c.at(1, 0.5), kTol));
}

// Each quarter of the wall stands a little farther out than the one before, or turns a little less
// or more, so that a large ball leaps where they meet.
TEST(RollingFillet, ClosesRoundAWallInPiecesThatHardlyMiss) {
  const struct {
    // With 1.5 kTol the steps add up: the last quarter stands 4.5 kTol farther out than the first,
    // which it meets at the seam. With 0.1 degrees the normals differ by 0.0017 at a joint, which
    // moves the centre of a ball of radius 30 by 0.05.
    double farther, missingDegrees, radius;
  } cases[] = {{1.5 * kTol, 0, 2}, {0, 0.1, 30}, {0, -0.1, 30}};
  for (const auto& [farther, missing, radius] : cases) {
    SCOPED_TRACE(testing::Message() << farther << " " << missing);
    Corner c;
    c.add(0, nq_face_srf(plane().release()));
    for (int i = 0; i < 4; ++i) {
      const double angle = (90 - missing) * kDegree, from = (90 * i + 45) * kDegree - angle / 2;
      const Vector start(std::cos(90 * i * kDegree), std::sin(90 * i * kDegree), 0),
          out(std::cos(from), std::sin(from), 0);
      // The radius at which an arc of `angle` has the chord of a quarter of the circle of radius
      // 10, so that the ends stay where they were. For 89.9 degrees it is 7.0711 / 0.70649 =
      // 10.0087, with the centre moved to suit.
      const double r = 10 * std::sin(45 * kDegree) / std::sin(angle / 2);
      const Vector centre = 10 * start - r * out;
      const Spline quarter(nq_bs_carc_ang(Triple(centre), Triple({0, 0, 1}), r + i * farther,
                                          Triple(centre + out), 0, angle, 3));
      c.add(1, nq_face_srf(nq_srf_extr_bs(quarter, Triple({0, 0, 1}), 40, 0, 1)));
    }
    ASSERT_EQ(c.roll(c.input(radius)), 1);
    EXPECT_EQ(zs_msf_q_closed(c.header.get()), 3);
    // The gap may reach twice the tolerance because of the steps in the wall, but the two ends of
    // the fillet have to coincide far more closely.
    EXPECT_LT(measure(c.header.get(), radius).gap(), 2 * kTol);
    for (double across : {0.0, 0.5, 1.0})
      EXPECT_TRUE(near(c.at(0, across), c.at(1, across), NQ_tol_dist));
  }
}

// An approximated tube has creases of a hundredth of a degree, one of them at its seam. Between its
// parts the ball leaves the one before it reaches the other.
TEST(RollingFillet, RollsOverCreasesThatHardlyShow) {
  const double fromCreaseToCrease[] = {0.25, 0.75};
  for (double radius : {0.5, 3.0}) {
    Corner c = boss(), pushed;
    const nq_surface* wall = static_cast<const nq_face*>(+c.owned[1])->srf;
    // The floor changes hands, while `c` keeps the wall from which the tube is made.
    pushed.add(0, c.owned[0].release());
    pushed.add(1, nq_srf_offset(wall, 0.5, kTol, true, nullptr));
    RollingInput in = pushed.input(radius);
    ASSERT_EQ(pushed.roll(in), 1) << radius;
    EXPECT_EQ(pushed.fillet()->formu, 1);
    EXPECT_LT(measure(pushed.header.get(), radius).gap(), 2 * kTol);
    in.clip = 1;
    in.clip_range = fromCreaseToCrease;
    // The header has its surface already. The new clip must undo that, or the result would be 0.
    EXPECT_EQ(pushed.roll(in), 1) << radius;
  }
}

TEST(RollingFillet, EverySectionKindOnCurvedSidesOfSeveralSurfaces) {
  struct Kind {
    int type, mode = 0, mode_opt = 0;
    double a = 0.6, b = 0.5;
  };
  std::vector<Kind> kinds = {{0},
                             {1},
                             {3},
                             {6},
                             {7},
                             {6, 0, 0, 0.6, 0.35},
                             {7, 0, 0, 0.6, 0.65},
                             {24},
                             {25},
                             {26},
                             {27},
                             {25, 1},
                             {26, 2},
                             {2, 1, 1},
                             {2, 3, 2},
                             {2, 2, 3}};
  for (int mode = 0; mode <= 5; ++mode) kinds.push_back({2, mode});
  for (int type : {4, 5}) kinds.insert(kinds.end(), {{type}, {type, 4}, {type, 5}});
  for (int type = 11; type <= 36; ++type)
    if (zs_msf_q_freeform_xsectType(type)) kinds.push_back({type, 0, 0, 0.9, 0.8});

  Corner c = curvedCorner();
  for (const Kind& kind : kinds) {
    SCOPED_TRACE(testing::Message() << kind.type << " " << kind.mode << " " << kind.mode_opt);
    RollingInput in = c.input(3);
    const double centralK[] = {kind.a, kind.b};
    in.shape = {kind.type, centralK, kind.mode, kind.mode_opt};
    ASSERT_EQ(c.roll(in), 1);
    // The ball's radius is 3 for each kind, so that only the section differs from one round to the
    // next.
    const FilletMeasure m = measure(c.header.get(), 3, 23);
    EXPECT_GT(m.length, 38);
    for (int side : {0, 1}) {
      const bool tangent = !zs_msf_q_G0_freeform_xsectType_side(side, kind.type);
      const bool curved = zs_msf_q_G2_on_side_from_xsectType(side, kind.type);
      EXPECT_LT(m.sides[side].gap, kTol);
      // Tests both directions: a side that is meant to be tangent must be so, and one that isn't
      // must show an angle.
      EXPECT_EQ(m.sides[side].sine < kAngleTol, tangent) << m.sides[side].sine;
      // The huge bound switches the test off for sides that promise no curvature.
      EXPECT_LT(m.sides[side].curvature, curved ? 0.005 : 1e9);
    }
    // These kinds have to follow the ball itself, so the measured radius must be 3 all over. The
    // others may bulge or flatten between the same contacts.
    if (kind.type == 0 || (kind.type >= 24 && kind.type <= 27 && kind.mode == 0)) {
      EXPECT_NEAR(m.ball.lo, 3, 0.01);
      EXPECT_NEAR(m.ball.hi, 3, 0.01);
    }
  }
}

TEST(RollingFillet, ShapeValuesSetTheRadiusInTheMiddle) {
  const struct {
    int type, mode, mode_opt;
    // Throughout the table the radius in the middle is `a` times the ball's radius of 2: 0.7 gives
    // 1.4 and 1.5 gives 3.
    double a, middleRadius;
  } cases[] = {{1, 0, 0, 0.7, 1.4}, {1, 0, 0, 1.5, 3},   {3, 0, 0, 0.5, 1},  {2, 1, 0, 0.4, 0.8},
               {2, 3, 0, 0.3, 0.6}, {2, 1, 2, 0.8, 1.6}, {2, 4, 2, 0.6, 1.2}};
  for (const auto& k : cases) {
    Corner c = wedge();
    RollingInput in = c.input(2);
    const double centralK[] = {k.a, 0.5};
    in.shape = {k.type, centralK, k.mode, k.mode_opt};
    ASSERT_EQ(c.roll(in), 1);
    const double uv[] = {surfaceDomainOf(c.fillet()).u.middle(), 0.5};
    const SurfacePoint S = *evalSurface(c.fillet(), uv, 2);
    // The direction (0, 1, 1) points from the edge to the ball's centre, which makes the curvature
    // positive. Its inverse is the radius across the fillet.
    EXPECT_NEAR(1 / *S.normalCurvature(S.Sv, {0, 1, 1}), k.middleRadius, 0.01)
        << k.type << " " << k.mode << " " << k.mode_opt;
  }
}

TEST(RollingFillet, OtherScalesAndFarFromTheOrigin) {
  for (double scale : {0.1, 300.0}) {
    Corner c = curvedCorner(scale, {2e5, -1e5, 3e4});
    RollingInput in = c.input(3 * scale);
    // The tolerance grows with the model but doesn't shrink with it: at 0.1 it stays kTol, at 300
    // it is 300 kTol.
    in.dist_tol = std::max(kTol * scale, kTol);
    ASSERT_EQ(c.roll(in), 1) << scale;
    const FilletMeasure m = measure(c.header.get(), 3 * scale);
    EXPECT_LT(m.gap(), in.dist_tol);
    EXPECT_LT(m.sine(), kAngleTol);
    EXPECT_GT(m.length, 38 * scale);
  }
}

TEST(RollingFillet, InMetresAndKilometresItIsAsExact) {
  int inMillimetres = 0;
  for (double unit : {1.0, 1e-3, 1e-6}) {
    // Set before the corner is built, and restored at the end of each round, so that the units
    // don't multiply up.
    const ScopedValue tol(NQ_tol_dist, unit * NQ_tol_dist);
    Corner c = boss();
    for (const auto& side : c.owned) nq_scale(side, Triple(), unit);
    RollingInput in = c.input(2 * unit);
    in.dist_tol = unit * kTol;
    ASSERT_EQ(c.roll(in), 1);
    EXPECT_LT(measure(c.header.get(), 2 * unit).gap(), unit * kTol);
    const int spans = nq_n_spu_in_srf(c.fillet());
    // Millimetres have to come first in the list, as the other units are measured by their count.
    // A fit that depended on the unit would need many more spans.
    if (unit == 1) inMillimetres = spans;
    EXPECT_LE(spans, inMillimetres + 2);
  }
}

TEST(RollingFillet, ChordsAndSetbacksOnASteeplyBentSide) {
  for (int chordType : {4, 5}) {
    Corner c;
    c.add(0, plane().release());
    // The sphere meets the floor in a circle of radius 3, since 5 * 5 - 4 * 4 = 9, and only a cap
    // of height 1 stands above the floor.
    c.add(1, nq_srf_sph(Triple({0, 0, -4}), 5, nullptr));
    RollingInput in = c.input(0);
    in.size = {0, nullptr, chordType, chordType == 4 ? 3.75 : 2.5};
    ASSERT_EQ(c.roll(in), 1) << chordType;
    EXPECT_LT(measure(c.header.get(), 0).gap(), kTol);
  }
}

TEST(RollingFillet, ChordsAndSetbacks) {
  for (int chordType : {1, 2, 4, 5}) {
    for (bool curved : {false, true}) {
      Corner c = curved ? curvedCorner() : wedge(70);
      RollingInput in = c.input(0);
      // The radius is left at 0, because only the chord counts with these types.
      in.size = {0, nullptr, chordType, 4};
      ASSERT_EQ(c.roll(in), 1) << chordType << curved;
      const FilletMeasure m = measure(c.header.get(), 0);
      EXPECT_LT(m.gap(), kTol);
      EXPECT_LT(m.sine(), kAngleTol);
      EXPECT_GT(m.length, 29.99);
      // Type 2 measures from where the sides meet, which is the apex between planes only.
      EXPECT_NEAR(zs_msf_get_chordal_tanLen(chordType == 2 ? 5 : chordType, nullptr, nullptr,
                                            nullptr, nullptr, c.header->xsections->first->next),
                  4, chordType == 2 && curved ? 0.5 : 1e-4);
      const bool setback = chordType == 2 || chordType == 5;
      // Where the angle between the sides varies, a fixed setback gives a varying chord, so there
      // is no one value to expect.
      if (setback && curved) continue;
      // Two setbacks of 4 at an angle of 70 degrees span 2 * 4 * sin 35 = 4.59.
      const double chord = setback ? 8 * std::sin(35 * kDegree) : 4;
      EXPECT_NEAR(m.chord.lo, chord, 0.01);
      EXPECT_NEAR(m.chord.hi, chord, 0.01);
    }
  }
}

TEST(RollingFillet, ChordsReachBothEndsOfACurvedEdge) {
  Corner c;
  const double turn = 160 * kDegree, radius = 50;
  c.add(0, plane().release());
  const Spline arc(
      nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), radius, Triple({1, 0, 0}), 0, turn, 3));
  c.add(1, nq_srf_extr_bs(arc, Triple({0, 0, 1}), 20, 0, 1));
  RollingInput in = c.input(0);
  in.size = {0, nullptr, 1, 1};
  ASSERT_EQ(c.roll(in), 1);
  // The edge is 2.793 * 50 = 139.6 long, and the fillet has to be longer than that.
  EXPECT_GT(measure(c.header.get(), 0).length, turn * radius);
}

// The contact on the wall has the longer way round a corner, from one moment to the next.
TEST(RollingFillet, RoundsTheCornersOfABlockInOneSurface) {
  Corner c;
  c.add(0, parallelogram({}, {100, 0, 0}, {0, 100, 0}), 1);
  const double corner = 4, length = 60;
  const Triple down({0, 0, -1}), ahead({0, -1, 0});
  const Spline arc(nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), corner, ahead, 0, 90 * kDegree, 3));
  nq_surface* round = nq_srf_extr_bs(arc, down, 10, 0, 1);
  nq_translate(round, Triple({length, corner, 0}));
  c.add(1, parallelogram({}, {length, 0, 0}, {0, 0, -10}));
  c.add(1, round);
  c.add(1, parallelogram({length + corner, corner, 0}, {0, length, 0}, {0, 0, -10}));
  // Less than the corner's radius of 4, so the centre still turns on a circle of radius 4 - 3 = 1.
  const double radius = 3;
  RollingInput in = c.input(radius);
  in.fit.u_max = 20;
  ASSERT_EQ(c.roll(in), 1);
  // Straight parts and corner have to end up in a single surface, although the side has three.
  EXPECT_EQ(c.header->filSrf->n, 1);
  const FilletMeasure m = measure(c.header.get(), radius);
  EXPECT_LT(m.gap(), kTol);
  EXPECT_LT(m.sine(), kAngleTol);
  // Two straight parts of 60 and a quarter circle of radius 1 make 120 + 1.57 = 121.57.
  EXPECT_NEAR(m.length, 2 * length + (corner - radius) * std::numbers::pi / 2, 0.1);
}

TEST(RollingFillet, LinesBetweenItsSectionsAreStraightToATenthOfTheTolerance) {
  Corner c = curvedCorner(30);  // large enough for several halvings, and with inflections
  ASSERT_EQ(c.roll(c.input(60)), 1);
  double worst = 0;
  for (const zs_msf_xsection* a : *c.header->xsections) {
    const zs_msf_xsection* b = a->next;
    // The sections form a ring, so the last one is followed by the first, whose u is smaller. That
    // pair has no stretch between it.
    if (b->u < a->u) continue;
    // A true section half-way between two neighbours shows how far the line between them is off.
    const OwnedSection m = sectionAt(c.header.get(), (a->u + b->u) / 2, a, b);
    ASSERT_TRUE(m);
    for (int side : {0, 1})
      worst = std::max(
          worst, across(cv(m.get(), side) - cv(a, side), unit(cv(b, side) - cv(a, side))).length());
  }
  EXPECT_LT(worst, 0.1 * kTol);
  // The lower bound guards against the opposite fault, far more sections than the tolerance asks
  // for.
  EXPECT_GT(worst, 0.05 * kTol);
}

TEST(RollingFillet, EndsWhereAContactLeavesItsFace) {
  Corner c = wedge();
  // The floor becomes a triangle, so that a contact at y = 4 has only 27 of the 30.
  const Curve slant(
      uvLine(surfaceDomainOf(c.srfs[0][0]).u.t1, 0, 0, surfaceDomainOf(c.srfs[0][0]).v.t1));
  const shapes::Owned shell(
      nq_sh_face(nq_face_srf(nq_copy(static_cast<nq_surface*>(c.srfs[0][0])))));
  int added, e1, e2;
  ASSERT_GE(nq_f_split_t(shell->face, nullptr, slant, 0, kTol, 0, &added, &e1, &e2), 0);
  const double nearOrigin[] = {0.01, 0.01};
  nq_face* face = shell->face;
  // The split leaves two faces in the shell. The wanted one holds the corner at the origin, where
  // the edge begins. It is borrowed, so the shell has to outlive the rolls.
  c.srfs[0][0] = zs_msf_f_uv_act(face, nearOrigin, 0) ? face : face->next;
  ASSERT_EQ(c.roll(c.input(4)), 1);
  // The slanting edge cuts the floor of 30 by 40 from corner to corner, so at y = 4 there is 30 *
  // (1 - 4 / 40) = 27 left.
  EXPECT_NEAR(measure(c.header.get(), 4).length, 27, kTol);

  const Spline law = shapes::bezier(1, {{10}, {10}});
  RollingInput in = c.input(0);
  in.size.law = law;
  ASSERT_EQ(c.roll(in), 1);
  // The constant law takes the place of the radius. With its 10 the contact has 30 * (1 - 10 / 40)
  // = 22.5.
  EXPECT_NEAR(measure(c.header.get(), 10).length, 22.5, kTol);
}

TEST(RollingFillet, AChangedArgumentGivesWhatAFreshHeaderGives) {
  const LeakWatch watch;
  const Spline law = shapes::bezier(1, {{2}, {2}, {4}});
  const double range[] = {0.2, 0.7}, centralK[] = {0.6, 0.5};
  const int flipped[] = {1, 1};
  const std::function<void(RollingInput&)> changes[] = {
      [](RollingInput&) {},
      [&](RollingInput& in) { in.sides[0].flags = flipped; },
      [](RollingInput& in) { in.size.radius = 4; },
      [&](RollingInput& in) { in.size.law = law; },
      [&](RollingInput& in) { in.clip = 1, in.clip_range = range; },
      [&](RollingInput& in) {
        in.shape = {2, centralK, 1, 2};
      },
      [](RollingInput& in) { in.shape = {}; },
      [](RollingInput& in) {
        in.size = {0, nullptr, 1, 5};
      },
      [](RollingInput& in) { in.size.chord = 3; },
      [](RollingInput& in) { in.fit.u_degree = 5; },
      [](RollingInput& in) { in.fit.split_mode = kSplitAtSurfaceChanges; },
      [](RollingInput& in) { in.dist_tol = 0.01; }};
  Corner used = curvedCorner();
  RollingInput in = used.input(3);
  // The changes pile up in `in`, so each one starts from the state that the ones before it left.
  // `fresh` rolls on the same surfaces, and just its header is new.
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    change(in);
    Corner fresh;
    // A 1 proves that the change was noticed, as an old surface that was kept would give 0.
    ASSERT_EQ(used.roll(in), 1);
    ASSERT_EQ(fresh.roll(in), 1);
    const nq_surface* built = used.fillet();
    // The same input again must be recognised: the result is 0 and the surface is the very same
    // object.
    EXPECT_EQ(used.roll(in), 0);
    ASSERT_EQ(used.fillet(), built);
    EXPECT_LT(shapes::distance(built, fresh.fillet()), 1e-9);
  }
}

TEST(RollingFillet, LawAndClipCountAlongTheRail) {
  Corner c = wedge();
  const Spline law = shapes::bezier(1, {{2}, {4}});
  const double range[] = {0.25, 0.5};
  RollingInput in = c.input(3);
  in.size.law = law;
  in.clip = 1;
  in.clip_range = range;
  ASSERT_EQ(c.roll(in), 1);
  // The law belongs to the whole rail and not to the clip. At 0.25 of it the radius is 2 + 0.25 *
  // 2 = 2.5 and x is 7.5; at 0.5 they are 3 and 15.
  EXPECT_TRUE(near(c.at(0, 0), {7.5, 2.5, 0}, kTol));
  EXPECT_TRUE(near(c.at(1, 1), {15, 0, 3}, kTol));
}

TEST(RollingFillet, AClipGoesRoundAClosedEdge) {
  const Spline wave = shapes::bezier(1, {{2}, {2}, {4}, {2}, {2}});
  const Spline creased = shapes::bezier(1, {{2}, {6}, {2}});  // at the seam
  const struct {
    FilletSize size;
    // The wall's radius of 10 plus the setback on the floor. A radius of 2 gives 12, a chord of 3
    // at right angles gives 10 + 2.12, and a setback of 3 gives 13.
    double contact;  // the least radius of the contact on the floor
  } kinds[] = {{{2}, 12},
               {{3, wave}, 12},
               {{3, creased}, 12},
               {{0, nullptr, 1, 3}, 10 + 3 / std::sqrt(2)},
               {{0, nullptr, 2, 3}, 13}};
  const double clips[][2] = {{-0.1, 1.1}, {0, 0.95}, {0.2, 1.05}, {-0.3, 0.5}};
  for (const auto& kind : kinds)
    for (const auto& clip : clips) {
      SCOPED_TRACE(testing::Message() << &kind - kinds << ": " << clip[0] << " to " << clip[1]);
      Corner c = boss();
      RollingInput in = c.input(0);
      in.size = kind.size;
      in.clip = 1;
      in.clip_range = clip;
      ASSERT_EQ(c.roll(in), 1);
      // From -0.1 to 1.1 is more than one turn, which ends up as the plain rail from 0 to 1.
      const bool whole = clip[1] - clip[0] > 1;
      for (int i = 0; i <= 20; ++i) {
        const Interval range = whole ? Interval{0, 1} : Interval{clip[0], clip[1]};
        // The angle is negative because the rail runs clockwise seen from above.
        const double place = range.at(i / 20.0), turn = -360 * kDegree * place;
        // Beyond the seam the law starts again: a place of -0.3 reads it at 0.7. Taking off 2, the
        // value at the ends of both laws, leaves what is to be added to the contact.
        const double law =
            kind.size.law ? curvePoint(kind.size.law, place - std::floor(place)).x - 2 : 0;
        const Vector P = c.at(i / 20.0, 0);
        EXPECT_TRUE(near(P, (kind.contact + law) * Vector(std::cos(turn), std::sin(turn), 0), 0.02))
            << i;
      }
      const FilletMeasure m = measure(c.header.get(), 0);
      EXPECT_LT(m.gap(), kTol);
      EXPECT_LT(m.sine(), kAngleTol);
    }
}

TEST(RollingFillet, AClipBeyondTheLeastRadiusIsNoSuccess) {
  Corner c = boss();
  const Spline law = shapes::bezier(1, {{0.5}, {4}});
  const double clip[] = {-0.3, 0.5};  // at the start the radius would be -0.55
  RollingInput in = c.input(2);
  in.size.law = law;
  in.clip = 1;
  in.clip_range = clip;
  // The law is carried on in a straight line, 0.5 - 0.3 * 3.5 = -0.55. No ball fits there, so only
  // a part of the wanted rail can be covered.
  EXPECT_EQ(c.roll(in), 2);
}

TEST(RollingFillet, TooFewSpansAreReported) {
  Corner c = boss();
  RollingInput in = c.input(2);
  // Too few for the whole circle within the tolerance. The surface is built all the same, hence 2
  // and not a negative result.
  in.fit.u_max = 5;
  EXPECT_EQ(c.roll(in), 2);
}

TEST(RollingFillet, AStretchWithoutSectionsIsNoSuccess) {
  Corner c = wedge();
  // The radius is 2 - 9t + 9t^2, which is 0 at a third and at two thirds and -0.25 in the middle.
  // Between those places there is no ball.
  const Spline law = shapes::bezier(1, {{2}, {-2.5}, {2}});
  RollingInput in = c.input(2);
  in.size.law = law;
  // Wide tolerances, so that the 2 can't come from a poor fit and must come from the empty
  // stretch.
  in.dist_tol = 0.1;
  in.angle_tol = 0.5;
  EXPECT_EQ(c.roll(in), 2);
  EXPECT_LT(c.header->max_dev[kPositionDeviation], in.dist_tol);  // the sections are met
}

TEST(RollingFillet, ACreaseInASideIsNoSuccess) {
  Corner c;
  c.add(0, parallelogram({}, {15, 0, 0}, {0, 40, 0}));
  // This half of the floor falls by 1 in 10, or 5.7 degrees. At the crease the centre of a ball of
  // radius 0.05 moves by only 0.005, which is within the distance tolerance and must be reported
  // none the less.
  c.add(0, parallelogram({15, 0, 0}, {15, 0, -1.5}, {0, 40, 0}));
  c.add(1, parallelogram({0, 0, -5}, {30, 0, 0}, {0, 0, 40}), 1);
  RollingInput in = c.input(0.05);
  in.dist_tol = 0.01;
  EXPECT_EQ(c.roll(in), 2);
}

TEST(RollingFillet, RefusesBadInputAndLeavesTheSidesAlone) {
  const LeakWatch watch;
  const double nan = std::nan(""), backwards[] = {0.7, 0.2}, nans[] = {nan, nan};
  const Spline vanishing = shapes::bezier(1, {{-1}, {-2}});
  const Surface flush(parallelogram({0, -40, 0}, {30, 0, 0}, {0, 40, 0}));
  const Surface parallel(parallelogram({0, 0, 4}, {30, 0, 0}, {0, 40, 0}));
  // Starting one place further on, the cases take in turn a plane that continues the floor, one 4
  // above it whose offset by 2 coincides with the floor's, no object at all, and a curve.
  nq_ob* const others[] = {flush, parallel, nullptr, vanishing};
  const struct {
    int result;
    std::function<void(RollingInput&)> spoil;
  } cases[] = {{-1, [](auto& in) { in.size.radius = 0; }},
               {-1, [](auto& in) { in.size.radius = -2; }},
               {-1, [](auto& in) { in.size.radius = 50; }},
               {-1, [&](auto& in) { in.size.radius = nan; }},
               {-1, [](auto& in) { in.size.radius = INFINITY; }},
               {-1, [](auto& in) { in.sides[0].srfs = nullptr; }},
               {-1, [](auto& in) { in.sides[1].flags = nullptr; }},
               {-1, [](auto& in) { in.sides[1].nSrfs = -1; }},
               {-1, [&](auto& in) { in.sides[1].srfs = others; }},
               {-1, [&](auto& in) { in.sides[1].srfs = others + 1; }},
               {-1, [&](auto& in) { in.sides[1].srfs = others + 2; }},
               {-1, [&](auto& in) { in.sides[1].srfs = others + 3; }},
               {-2, [&](auto& in) { in.size.law = vanishing; }},
               {-2, [](auto& in) { in.clip = 1; }},
               {-2, [&](auto& in) { in.clip = 1, in.clip_range = backwards; }},
               {-2, [&](auto& in) { in.clip = 1, in.clip_range = nans; }},
               {-3, [&](auto& in) {
                  in.shape = {17, nans};
                }}};
  // A corner of its own for each case, so that nothing is left over from the one before. The
  // header exists even after a failure, but without a surface.
  for (const auto& bad : cases) {
    Corner c = wedge();
    // The sides are borrowed, so a failed call has to leave them exactly as they were.
    const shapes::Owned before(nq_copy(c.srfs[0][0]));
    RollingInput in = c.input(2);
    bad.spoil(in);
    EXPECT_EQ(c.roll(in), bad.result) << &bad - cases;
    EXPECT_FALSE(c.header->filSrf);
    EXPECT_EQ(nq_compare(before, c.srfs[0][0]), 0);
  }
  // Without an address there is no place for the header, which is refused before anything is
  // built.
  EXPECT_EQ(rollingFillet(wedge().input(2), nullptr), -1);
}

TEST(SurfaceLists, SpansComeApartAndTogetherAndTurnRound) {
  const LeakWatch watch;
  Corner c = boss();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  zs_msf_header* header = c.header.get();
  const Surface before(nq_copy(c.fillet()));
  header->bez_spans = 1;
  zs_msf_filSrf_to_bez_spans_u(header);
  zs_msf_filSrf_to_bezSrfsU(header);
  // Each span in u has become a surface of its own in the list.
  EXPECT_EQ(header->filSrf->n, nq_n_spu_in_srf(before));
  zs_msf_filSrf_bezSrfsU_to_srf(header);
  ASSERT_EQ(header->filSrf->n, 1);
  EXPECT_LT(shapes::distance(c.fillet(), +before), 1e-9);
  // Taken before the reversal, which moves the point from 0.25 to 0.75 and leaves its place across
  // the fillet alone.
  const Vector quarter = c.at(0.25, 0.3);
  zs_msf_rev_filSrf_in_u(header);
  EXPECT_TRUE(near(c.at(0.75, 0.3), quarter));

  EXPECT_EQ(zs_msf_check_fillet_rail_dirs(header), 1);
  // Two edges that run in opposite directions, x from 0 to 9 and from 9 to 0. The surface ruled
  // between them is twisted, and the check has to say so.
  const Spline there = shapes::bezier(3, {{0, 0, 0}, {9, 0, 0}}),
               back = shapes::bezier(3, {{9, 5, 0}, {0, 5, 1}});
  // The header owns its surfaces, so the old ones are freed before the pointer is replaced.
  nq_delete(&header->filSrf);
  header->filSrf = nq_bld_srfl(nq_srf_rule(there, back, 0, 1, 1));
  EXPECT_EQ(zs_msf_check_fillet_rail_dirs(header), 0);
}

}  // namespace
}  // namespace msf::test
