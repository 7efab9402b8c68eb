/*
 * Checks centre rails on two levels. The chain tests hang straight pieces into a bare header and
 * call the chain functions directly, to see them sorted, mended or refused. The others roll whole
 * fillets in corners built from simple surfaces and measure the rail, the contacts and the chords.
 * Their sizes are chosen so that the expected numbers follow from plain geometry.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/CentreRail.h"
#include "modeldefn/fillet/rolling/CentreRailChain.h"
#include "modeldefn/fillet/rolling/TestCorners.h"

namespace msf::test {
namespace {

using Segment = std::pair<Vector, Vector>;

// The pieces have neither curves on surfaces nor surfaces, so the functions under test must cope
// with null there.
OwnedHeader withPieces(const std::vector<Segment>& segments) {
  OwnedHeader header = newHeader(kCentreRail);
  for (const auto& [a, b] : segments)
    zs_msf_add_cenRail_piece(header.get(), nq_crv_line_2pt(Triple(a), Triple(b), 3), nullptr,
                             nullptr, nullptr, nullptr);
  return header;
}

TEST(CentreRailChain, OrdersPiecesAndMendsTheirJoints) {
  const LeakWatch watch;
  // Out of order, with a gap, an overlap, a kink of 3 degrees and a crumb on the first.
  const OwnedHeader header = withPieces({{{19.8, 0, 0}, {30, 0.5, 0}},
                                         {{3, 0, 0}, {3.01, 0, 0}},
                                         {{0, 0, 0}, {9.8, 0, 0}},
                                         {{10, 0, 0}, {20, 0, 0}}});
  // The crumb of 0.01 is below a hundredth of 9.8. The three others differ too little in length to
  // be dropped.
  EXPECT_EQ(zs_msf_cenRail_drop_duplicates(header.get()), 1);
  ASSERT_EQ(zs_msf_cenRail_chain(header.get()), 3);
  for (const zs_msf_cenRail_piece* piece : *header->cenRail) {
    if (piece == header->cenRail->first) continue;
    const double u = domainOf(piece->crv).t0;
    EXPECT_NEAR(domainOf(piece->prev->crv).t1, u, 1e-12);
    Triple P[2], T[2];
    nq_eval1_1(u, piece->prev->crv, P[0], T[0]);
    nq_eval1_1(u, piece->crv, P[1], T[1]);
    // Compared along the tangent only, as mending makes an end level but may leave it shifted
    // sideways.
    EXPECT_NEAR((Vector(P[0].xyz) - Vector(P[1].xyz)) * Vector(T[1].xyz), 0, 1e-5);
    EXPECT_TRUE(near(unit(Vector(T[0].xyz)), unit(Vector(T[1].xyz))));
  }
  // Only the end bends towards the kink.
  const nq_curve* middle = header->cenRail->first->next->crv;
  // The middle piece is cut back from 20 to about 19.8, so nine tenths of it lie near 10 + 0.9 *
  // 9.8 = 18.82. An exact 0 for y shows that the bent stretch begins later.
  EXPECT_TRUE(near(curvePoint(middle, domainOf(middle).at(0.9)), {19, 0, 0}, 0.2));
  EXPECT_EQ(curvePoint(middle, domainOf(middle).at(0.9)).y, 0);
}

TEST(CentreRailChain, RefusesGapsKinksAndBranches) {
  const Segment first{{0, 0, 0}, {10, 0, 0}};
  // The first leaves a gap of 2 where 2 percent of 18, or 0.36, is allowed. The second has a kink
  // of about 8.5 degrees. The third repeats the piece, whose start is 10 away from its end.
  for (const Segment& second :
       {Segment{{12, 0, 0}, {20, 0, 0}}, Segment{{10, 0, 0}, {20, 1.5, 0}}, first}) {
    const OwnedHeader header = withPieces({first, second});
    EXPECT_EQ(zs_msf_cenRail_chain(header.get()), 0);
    EXPECT_FALSE(header->cenRail);
  }
}

TEST(CentreRail, SetbacksFollowTheCommonEdgeOfSeveralSurfaces) {
  const LeakWatch watch;
  for (int outside : {0, 1}) {  // a hollow, and the same with both normals turned over
    Corner c;
    // The farther half is added first, so the rail comes out right only if its pieces are sorted.
    for (double x : {15, 0}) {
      const Vector along(outside ? -15 : 15, 0, 0), start(x + 15 * outside, 0, 0);
      c.add(0, parallelogram(start, along, {0, 40, 0}), outside);
      c.add(1, parallelogram(start, along, {0, 0, 40}), !outside);
    }
    RollingInput in = c.input(0);
    in.size = {0, nullptr, 5, 4};
    ASSERT_EQ(c.roll(in), 1);
    EXPECT_EQ(c.header->cenRail->count, 2);
    EXPECT_TRUE(near(curvePoint(c.header->cenRail->first->crv, 0), {}, kTol));
    // The contact on the upright side lies the setback of 4 above the end of the edge.
    EXPECT_TRUE(near(c.at(1, 1), {30, 0, 4}, kTol));
  }
}

TEST(CentreRail, SetbacksFollowARoundEdgeOfTwoSurfacesSteadily) {
  for (double radius : {4, 40}) {
    Corner c;
    for (double start : {0, 180}) {
      const auto arc = [&](double r) {
        return Spline(nq_bs_carc_ang(Triple(), Triple(Vector::zAxis), r, Triple(Vector::xAxis),
                                     start * kDegree, (start + 180) * kDegree, 3));
      };
      c.add(1, nq_srf_rule(arc(2 * radius), arc(radius), 0, 1, 1));
      c.add(0, nq_srf_extr_bs(arc(radius), Triple(Vector::zAxis), 20, 0, 1));
    }
    RollingInput in = c.input(0);
    in.size = {0, nullptr, 2, 2};
    ASSERT_EQ(c.roll(in), 1);
    const FilletMeasure m = measure(c.header.get(), 0, 200);
    // A full turn along the edge, 2 pi times its radius. Two setbacks of 2 at a right angle span a
    // chord of sqrt(4 + 4), and the contacts stay 2 from the edge however tight the circle is.
    EXPECT_NEAR(m.length, radius * 360 * kDegree, 0.1);
    EXPECT_NEAR(m.chord.hi, std::sqrt(8), 0.01);
    for (const zs_msf_xsection* x : *c.header->xsections) {
      EXPECT_NEAR(x->point(0)[2], 2, kTol) << x->u;
      EXPECT_NEAR(std::hypot(x->point(1)[0], x->point(1)[1]), radius + 2, kTol) << x->u;
    }
  }
}

// Where the sides end before they meet, as much of it as the longer chords reach.
TEST(CentreRail, AChordThatGrowsRoundsTheWholeEdge) {
  const Spline law = shapes::bezier(1, {{1}, {6}});
  // The ball for the shortest chord has the radius 0.4 and touches both sides up to a gap of 0.4.
  // At 0.8 just the larger ball of about 0.875 still does, and chords below 2.19 can't lie on its
  // rail, so the lower end is not checked there.
  for (double gap : {0.0, 0.3, 0.8}) {
    Corner c;
    c.add(0, parallelogram({0, gap, 0}, {30, 0, 0}, {0, 40, 0}));
    c.add(1, parallelogram({0, 0, gap}, {30, 0, 0}, {0, 0, 40}), 1);
    RollingInput in = c.input(0);
    in.size = {0, law, kChord};
    ASSERT_EQ(c.roll(in), 1);
    const FilletMeasure m = measure(c.header.get(), 0);
    EXPECT_NEAR(m.chord.hi, 6, kTol) << gap;
    EXPECT_TRUE(gap > 0.5 || std::abs(m.chord.lo - 1) < kTol) << gap;
  }
}

TEST(CentreRail, AChordGrowsBetweenSidesThatPart) {
  const Spline law = shapes::bezier(1, {{1}, {6}});
  Corner c;
  // The gap widens from 0.2 to 1.2 over a length of 30. The ball of 0.4 loses the sides at x = 6,
  // that of 0.875 at about 20.25, so a length above 20 shows that the larger one was taken.
  c.add(0, parallelogram({0, 0.2, 0}, {30, 1, 0}, {0, 40, 0}));
  c.add(1, parallelogram({0, 0, 0.2}, {30, 0, 1}, {0, 0, 40}), 1);
  RollingInput in = c.input(0);
  in.size = {0, law, kChord};
  ASSERT_EQ(c.roll(in), 1);
  EXPECT_GT(measure(c.header.get(), 0).length, 20);
}

TEST(CentreRail, ABallLargerThanTheHollowHasNone) {
  Corner c = boss();
  // Turns that side over, so the ball rolls in the hollow, where a radius of 4 has room and 12 has
  // not.
  c.flips[1][0] = 1;  // inside the cylinder
  EXPECT_EQ(c.roll(c.input(4)), 1);
  EXPECT_EQ(c.roll(c.input(12)), -1);
}

}  // namespace
}  // namespace msf::test
