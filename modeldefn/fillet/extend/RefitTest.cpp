/*
 * Tests the extension of fillets from the clip range of a rolling fillet down to the single steps.
 * Most cases build a small corner whose sides end at different places, run a fillet on it, and
 * compare its tips with positions that follow from the sides. Others measure the gap and angle to
 * a side, or count spans to see whether a joint is left. The last ones call the lower functions
 * directly: storing a piece, the codes of the ends, sections beyond both sides, and the blending
 * of two surfaces.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/extend/Combine.h"
#include "modeldefn/fillet/extend/EndPiece.h"
#include "modeldefn/fillet/extend/EndSections.h"
#include "modeldefn/fillet/extend/EndSurface.h"
#include "modeldefn/fillet/extend/Refit.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/records/SectionKinds.h"
#include "modeldefn/fillet/rolling/RoundEdge.h"
#include "modeldefn/fillet/rolling/SymmetricRail.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

// As fractions of the unextended fillet: half its length more at each end, which on the short wall
// is further than the floor goes.
const double kBeyond[] = {-0.5, 1.5};
const int kFirst[] = {0};

// The floor z = 0 from x = 0 to 30, and the wall y = 0 from 3 to 26.
Corner shortWall() {
  // A fillet between the two runs from x = 3 to 26, so the floor leaves it 3 to go on at the start
  // and 4 at the end.
  Corner c;
  c.add(0, parallelogram({}, {30, 0, 0}, {0, 40, 0}));
  c.add(1, parallelogram({3, 0, 0}, {23, 0, 0}, {0, 0, 40}), 1);
  return c;
}

// The short wall on a floor that is curved both ways.
Corner shortWallOnHill() {
  // The control points are at x = 0, 15, 30 and y = -5, 5, 15. The middle row in x is raised by 3
  // and the middle one in y lowered by 2, which bends the floor in both directions.
  Corner c = shortWall();
  nq_surface* floor = nq_bld_srf(3, 1, 1, 2, 2, 0);
  int i = 0;
  for (nq_snd* row = floor->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      store({15.0 * i, 10.0 * j - 5, 3.0 + (i == 1) * 3 - (j == 1) * 2}, node->crd);
  }
  c.owned[0] = c.srfs[0][0] = floor;
  return c;
}

// The end is used twice: to pick the outer surface, and as the fraction 0 or 1 along it.
Vector tip(const Corner& c, int end, double across) {
  return pointOn(endMember(c.header->filSrf, end)->srf, end, across).P;
}

TEST(Extension, GoesAsFarAsOneSideDoesAndNoFurtherThanTheClip) {
  const LeakWatch watch;
  const double endOnly[] = {0, 1.1};
  Corner c = shortWall();
  RollingInput in = c.input(2);
  in.clip = 1;
  in.clip_range = kBeyond;
  ASSERT_EQ(c.roll(in), 1);
  // The range would allow x = -8.5 to 37.5, so it is the floor that stops the fillet at 0 and 30.
  // The wall's side goes on at its height of 2 although the wall itself has ended.
  EXPECT_TRUE(near(tip(c, 0, 0), {0, 2, 0}, kTol));
  EXPECT_TRUE(near(tip(c, 1, 1), {30, 0, 2}, kTol));
  // Equal counts mean that no multiple knot is left where the extension was joined.
  EXPECT_EQ(c.fillet()->nsu, nq_n_spu_in_srf(c.fillet()));
  EXPECT_EQ(c.roll(in), 0);
  in.clip_range = endOnly;
  ASSERT_EQ(c.roll(in), 1);
  EXPECT_NEAR(tip(c, 0, 0).x, 3, 2 * kTol);
  // The fillet is 23 long, and a tenth more gives 26 + 2.3 = 28.3, before the floor ends.
  EXPECT_NEAR(tip(c, 1, 0).x, 28.3, 0.01);

  // Both sides of this corner end together, so a clip range beyond them adds nothing.
  Corner even = wedge();
  in = even.input(2);
  in.clip = 1;
  in.clip_range = kBeyond;
  ASSERT_EQ(even.roll(in), 1);
  EXPECT_NEAR(tip(even, 1, 0).x, 30, kTol);
}

TEST(Extension, StaysOnACurvedSideInEveryModeAndFromEveryEntry) {
  const LeakWatch watch;
  enum Entry { kRolling, kRoundEdge, kSymmetric };
  const int chamfer = zs_msf_get_freeform_xsectType(0, 0, 0);
  const struct {
    Entry entry;
    int split, bezier, type;
  } cases[] = {{kRolling, 0, 0, 0},   {kRolling, 1, 0, 0},       {kRolling, 2, 0, 26},
               {kRolling, 3, 1, 0},   {kRolling, 0, 1, 2},       {kRolling, 0, 2, 0},
               {kRolling, 4, 0, 0},   {kRolling, 0, 0, chamfer}, {kRoundEdge, 0, 0, 0},
               {kRoundEdge, 1, 0, 0}, {kRoundEdge, 3, 1, 0},     {kSymmetric, 0, 0, 0},
               {kSymmetric, 0, 1, 0}};
  const double centralK[] = {0.5, 0.5};
  for (const auto& t : cases) {
    SCOPED_TRACE(&t - cases);
    Corner c = shortWallOnHill();
    RollingInput in = c.input(2);
    in.shape = {t.type, centralK};
    in.fit = {t.split, 2, 0.1, 10, 100, 3, 1, t.bezier};
    in.clip = t.entry != kRoundEdge;
    in.clip_range = kBeyond;
    const auto* floor = static_cast<nq_surface*>(c.srfs[0][0]);
    // On this floor y = -5 + 20v and x = 30u. So v = 0.25 is the line y = 0 above the wall,
    // trimmed to x = 3 to 26, and v = 0.35 puts the rail at y = 2, the radius away from it.
    const Spline seam(nq_bs_srf_v(0.25, floor, nullptr));
    Curve edge(nq_crv_bs(nq_bs_trim(0.1, 26.0 / 30, seam))), rail(uvLine(0, 0.35, 1, 0.35));
    if (t.entry == kSymmetric)
      in.sides[0] = {1, c.srfs[0].data(), kFirst, 1, kFirst, rail.address()};
    const RoundEdgeInput round{in, {1, edge.address(), {kFirst, kFirst}}, kBothEnds, kAsFarAsSides};
    // The second run has the same input and must report that there was nothing to do.
    for (int expected : {1, 0})
      ASSERT_EQ(t.entry == kRoundEdge
                    ? c.run(roundEdge, round)
                    : c.run(t.entry == kRolling ? rollingFillet : symmetricFillet, in),
                expected);
    ASSERT_EQ(c.header->filSrf->n, 1);
    // The entries may run the fillet either way along x, hence the smaller and the larger of both
    // tips.
    EXPECT_NEAR(std::min(tip(c, 0, 0).x, tip(c, 1, 0).x), 0, 0.01);
    EXPECT_NEAR(std::max(tip(c, 0, 0).x, tip(c, 1, 0).x), 30, 0.01);
    const FilletMeasure m = measure(c.header.get(), 2, 120);
    EXPECT_LT(m.sides[0].gap, 2 * kTol);
    // A chamfer meets its sides at an angle, so only its gap is tested.
    EXPECT_TRUE(t.type == chamfer || m.sides[0].sine < 2 * kAngleTol) << m.sides[0].sine;
    // Bezier spans of degree 3 have triple inner knots: 4 spans give an nsu of 10, against 4 with
    // simple knots.
    EXPECT_EQ(c.fillet()->nsu, (nq_n_spu_in_srf(c.fillet()) - 1) * (t.bezier ? 3 : 1) + 1);
  }
}

// An extension is short beside its fillet, and each of them has few spans.
TEST(Extension, ARefitKeepsToItsSideBetweenTheSections) {
  const double range[] = {-0.1, 1.07};
  const struct {
    double scale;
    FitOptions fit;
  } cases[] = {{3000, {kSplitAtSurfaceChanges, 0, 150, 10, 100, 5, 1, 1}},
               {1, {kSplitAtSideKnots, 2, 0, 10, 100, 8}}};
  for (const auto& t : cases) {
    SCOPED_TRACE(t.scale);
    Corner c = curvedCorner(t.scale);
    RollingInput in = c.input(2 * t.scale);
    // Scale 3000 gives 1000 times kTol; scale 1 would give a third of it and is raised to kTol.
    in.dist_tol = std::max(kTol * t.scale / 3, kTol);
    in.fit = t.fit;
    in.clip = 1;
    in.clip_range = range;
    ASSERT_EQ(c.roll(in), 1);
    EXPECT_LT(measure(c.header.get(), 2 * t.scale, 200).sides[1].gap, 2 * in.dist_tol);
    // Goes through the last 3 hundredths in small steps. Normals that change by more than 0.01
    // from one step to the next show a surface that swings in its extension.
    for (double along = 0.97; along < 1; along += 0.001)
      EXPECT_TRUE(
          near(normalOn(c.fillet(), along, 0), normalOn(c.fillet(), along + 0.001, 0), 0.01));
  }
}

TEST(Extension, AtOtherScalesAndFarFromTheOrigin) {
  const Vector shift(2e5, -1e5, 3e4);
  for (double scale : {0.1, 300.0})
    for (const FitOptions& fit : {FitOptions(), {.split_mode = kSplitIntoPieces, .bez_spans = 1}}) {
      SCOPED_TRACE(scale + fit.split_mode);
      Corner c = shortWallOnHill();
      // Scaling about c = shift / (1 - scale) takes p to scale * p + (1 - scale) * c, which is
      // scale * p + shift. One call so does both, but a scale of 1 would divide by zero.
      for (int side : {0, 1}) nq_scale(c.srfs[side][0], Triple(shift / (1 - scale)), scale);
      RollingInput in = c.input(2 * scale);
      in.dist_tol = std::max(kTol * scale, kTol);
      in.fit = fit;
      in.clip = 1;
      in.clip_range = kBeyond;
      ASSERT_EQ(c.roll(in), 1);
      EXPECT_NEAR(tip(c, 0, 0).x - shift.x, 0, 10 * in.dist_tol);
      EXPECT_NEAR(tip(c, 1, 0).x - shift.x, 30 * scale, 10 * in.dist_tol);
      EXPECT_LT(measure(c.header.get(), 2 * scale, 120).sides[0].gap, 2 * in.dist_tol);
    }
}

// The fillet is a tenth long: edges that swing by degrees are still within the tolerance in
// position.
TEST(Extension, OfATinyFilletStaysTangent) {
  Corner c;
  c.add(0, parallelogram({-1, 0, -1}, {2, 0, 0}, {0, 0, 2}), 1);
  nq_surface* wall = nq_bld_srf(3, 1, 1, 2, 2, 0);
  int i = 0;
  for (nq_snd* row = wall->first; row; row = row->nu, ++i) {
    const double z[] = {i == 1 ? 0.086 : 0, (i == 1 ? 0.086 : 0) - 0.129, 0.004 + 0.042 * i};
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      store({0.1 * i + (j == 1) * 0.046, 0.15 * j, z[j]}, node->crd);
  }
  c.add(1, wall, 1);
  // The first row of the wall has y = 0, so its edge lies in the plane that is the other side.
  const Curve edge(nq_crv_bs(nq_bs_srf_v(0, wall, nullptr)));
  const nq_curve* const chain = edge;
  RoundEdgeInput in{c.input(0.062), {1, &chain, {kFirst, kFirst}}, kBothEnds, kAsFarAsSides};
  in.fillet.dist_tol = 2 * kTol;
  in.fillet.angle_tol = 0.5 * kDegree;
  ASSERT_EQ(c.run(roundEdge, in), 1);
  int touching = 0;  // the extension goes on where the wall has ended
  // A step of 1/256 is exact in binary, so the loop does reach 1.
  for (double along = 0; along <= 1; along += 1 / 256.0) {
    EdgeMeasure contact;
    measureContact(c.header->multiSrf[1], pointOn(c.header->filSrf, along, 1), kTol, contact);
    if (contact.gap > kTol) continue;
    EXPECT_LT(contact.sine, 1 * kDegree) << along;
    ++touching;
  }
  // Guards against a loop that has skipped nearly all of its points and so tested nothing.
  EXPECT_GT(touching, 50);
}

TEST(Extension, ARoundEdgeLeavesAnEndWhoseSideGoesOnForLong) {
  Corner c = shortWall();
  c.owned[0] = c.srfs[0][0] = parallelogram({}, {60, 0, 0}, {0, 40, 0});
  Curve edge(nq_crv_line_2pt(Triple({3, 0, 0}), Triple({26, 0, 0}), 3));
  RoundEdgeInput in{c.input(2), {1, edge.address(), {kFirst, kFirst}}, kNoEnd, kUpToLength, 1};
  ASSERT_EQ(c.run(roundEdge, in), 1);
  in.ends = kBothEnds;
  for (double length : {1, 2}) {
    in.xtd_len = length;
    ASSERT_EQ(c.run(roundEdge, in), 1);
    // The floor goes on for 3 at the start but for 34 at the end. The start moves out by the
    // length given, and the end stays at 26.
    EXPECT_NEAR(tip(c, 0, 0).x, 3 - length, 0.01);
    EXPECT_NEAR(tip(c, 1, 0).x, 26, 0.01);
  }
}

TEST(Extension, ATubeGoesOnUntilItHasLeftItsSurface) {
  const LeakWatch watch;
  TubeJob job;
  addFloor(job, 0, 30, 0.5);
  const TubeShape half{0, 0, 0, 5, 3, 80, 280};
  job.in.extended_ends = kStartOnly;
  ASSERT_EQ(job.build(half), 1);
  EXPECT_NEAR(tip(job, 0, 0).x, -1, 0.01);
  EXPECT_NEAR(tip(job, 1, 0).x, 30, kTol);
  job.in.extended_ends = kBothEnds;
  ASSERT_EQ(job.build(half), 1);
  EXPECT_NEAR(tip(job, 0, 0).x, -1, 0.01);
  EXPECT_NEAR(tip(job, 1, 0).x, 31, 0.01);
  EXPECT_EQ(job.build(half), 0);

  // The radius is 2 + 10t^7: still 2.08 half way, then up to 12 at the end. An end that widens so
  // fast isn't extended, although both are asked for.
  const Spline trumpet = shapes::bezier(1, {{2}, {2}, {2}, {2}, {2}, {2}, {2}, {12}});
  job.in.radius_law = trumpet;
  ASSERT_EQ(job.build(half), 1);
  EXPECT_NEAR(tip(job, 1, 0).x, 30, kTol);
}

TEST(Extension, StoresItsPieceAsAsked) {
  const LeakWatch watch;
  for (int store : {0, 1, 2})
    for (int end : {0, 1}) {
      Corner c = wedge();
      ASSERT_EQ(c.roll(c.input(2)), 1);
      ASSERT_EQ(zs_msf_xtd_filSrf(c.header.get(), end, store, kExactLength, 5), 1);
      EXPECT_TRUE(near(tip(c, end, 0), {end ? 35.0 : -5.0, 2, 0}, kTol));
      EXPECT_EQ(c.header->filSrf->n, store == 1 ? 2 : 1);
      // Only mode 0 leaves two spans, since nothing refits the joint here. In mode 1 the piece is
      // a surface of its own, and in mode 2 the straight fillet is simply continued.
      EXPECT_EQ(nq_n_spu_in_srf(c.fillet()), store == 0 ? 2 : 1);
    }
  Corner closed = boss();
  ASSERT_EQ(closed.roll(closed.input(2)), 1);
  EXPECT_EQ(zs_msf_xtd_filSrf(closed.header.get(), 1, 0, kExactLength, 5), 0);
}

// Side 1 is a wall that ends at x = 26 and a lid over the floor behind it, 4 above the fillet.
TEST(Extension, DoesNotJumpToAnotherPartOfItsSide) {
  Corner c = shortWall();
  c.add(1, parallelogram({28, 0, 6}, {32, 0, 0}, {0, 40, 0}), 1);
  c.owned[0] = c.srfs[0][0] = parallelogram({}, {60, 0, 0}, {0, 40, 0});
  RollingInput in = c.input(2);
  in.clip = 1;
  in.clip_range = kBeyond;
  ASSERT_EQ(c.roll(in), 1);
  EXPECT_GT(tip(c, 1, 0).x, 30);
  // The contact with the wall is at z = 2, and it must stay there beyond x = 28, where the lid at
  // z = 6 belongs to the same side.
  for (double along = 0; along <= 1; along += 0.02) EXPECT_NEAR(c.at(along, 1).z, 2, 2 * kTol);
}

TEST(Extension, EndsThatAreDoneMustBeAskedFor) {
  // The codes that 0 leaves out are 1 for both ends, and 2 and 3 for one each. The result names
  // just the ends that this call has extended.
  const struct {
    int asked, done, result;
  } cases[] = {{0, 0, 0}, {0, 2, -1}, {1, 1, 0}, {1, 2, 3}, {1, 0, 1}, {2, 3, -1}, {3, 0, 3}};
  for (const auto& t : cases) {
    Corner c = shortWall();
    ASSERT_EQ(c.roll(c.input(2)), 1);
    c.header->extended_ends = t.asked;
    int changed;
    EXPECT_EQ(zs_msf_extend_and_refit(c.header.get(), t.done, 0, 1, 1, 0, 0, -1, kTol, kAngleTol, 0,
                                      0, 0, 10, 100, &changed),
              t.result);
  }
}

TEST(Extension, BeyondBothSidesSectionsGoStraightOn) {
  Corner c = shortWallOnHill();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  const Surface strip(nq_srf_edge_dir(c.fillet(), 1, 8));
  nq_srf_chv_lnu(strip, 0, 8);
  // The fillet ends at x = 26, so u = 2 is near x = 28, where only the floor is left, and u = 6
  // near 32, beyond both sides. The step between them is then about 4, tangent to the floor, and
  // the same for both contacts.
  const EndSections sections(c.header.get(), strip, 1, 2, 0);
  const OwnedSection last = sections.zs_msf_xtd_xse_at_u(2), far = sections.zs_msf_xtd_xse_at_u(6);
  EXPECT_TRUE(last->srf0 && !last->srf1 && !far->srf0);
  const Vector step = Vector(far->point(0)) - Vector(last->point(0));
  EXPECT_NEAR(step.length(), 4, 0.2);
  EXPECT_NEAR(step * *orientedNormal(last->srf0, last->uv0), 0, 1e-9);
  EXPECT_TRUE(near(Vector(far->point(1)), Vector(last->point(1)) + step));
}

TEST(Combine, KeepsTheBodyAndEndsAsThePiece) {
  const LeakWatch watch;
  Surface A = hill(), B;
  // A keeps the part up to 0.6 and B gets the rest. Moving control points of B then makes it a
  // piece that doesn't simply continue A.
  nq_srf_div(0.6, 1, A.address(), B.address());
  for (nq_snd* node = lastColumn(B); node; node = node->nv) node->crd[2] += 1;
  B->first->nu->nu->crd[2] += 0.5;
  for (int mode : {1, 2}) {
    const Surface whole(zs_msf_combine_fillets_at_u(mode, A, B, kTol));
    ASSERT_TRUE(whole);
    EXPECT_EQ(whole->nsu, nq_n_spu_in_srf(whole));
    const nq_surface* body = mode == 1 ? A : B;
    // The body has to keep its parameters too: its own u serves as the fraction along the whole,
    // so the middle of A is looked up at 0.3.
    for (double along : {0.0, 0.5, 1.0})
      EXPECT_TRUE(near(pointOn(whole, surfaceDomainOf(body).u.at(along), 0.3).P,
                       pointOn(body, along, 0.3).P));
    EXPECT_TRUE(near(pointOn(whole, 0, 0.3).P, pointOn(A, 0, 0.3).P));
    EXPECT_TRUE(near(pointOn(whole, 1, 0.3).P, pointOn(B, 1, 0.3).P));
  }
  EXPECT_FALSE(zs_msf_combine_fillets_at_u(3, A, B, kTol));
  EXPECT_FALSE(zs_msf_combine_fillets_umax(1, A, B, kTol));
}

}  // namespace
}  // namespace msf::test
