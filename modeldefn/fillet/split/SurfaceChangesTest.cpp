/*
 * Rolls fillets and tubes along sides made of several surfaces and checks where they are split,
 * how well the pieces meet and that the header's sections and entries are put back afterwards. The
 * cases cover curved corners, end patches, a closed rail, setbacks on a side that begins to bend,
 * a tube that cuts its floor, and rail pieces on one surface.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/split/ContactLengths.h"
#include "modeldefn/fillet/split/SurfaceChanges.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "nq/nq_curve.h"

namespace msf::test {
namespace {

// From the contact on a side to the nearest edge between two of that side's surfaces.
double distanceToSeam(const Corner& c, int side, const Vector& P) {
  double least = 1e300;
  // The last surface has no seam behind it; a side with a single surface therefore gives 1e300 and
  // never wins the minimum.
  for (size_t i = 0; i + 1 < c.srfs[side].size(); ++i) {
    const Curve seam(nq_crv_srf_e(static_cast<nq_surface*>(c.srfs[side][i]), 3));
    double t = 0;
    rma_clspt_crv(seam, Triple(P), 0, &t);
    least = std::min(least, distance(P, curvePoint(seam, t)));
  }
  return least;
}

TEST(SurfaceChanges, PiecesAndKnotsLieWhereTheSidesChange) {
  const LeakWatch watch;
  const struct {
    int side;
    double shortest;
    size_t changes;
  } cases[] = {{0, 0.1, 1}, {1, 0.1, 2}, {2, 0.1, 3}, {2, 10, 2}, {2, 30, 0}};
  Corner c = curvedCorner();
  for (const auto& [side, shortest, changes] : cases)
    for (int mode : {kSplitIntoPieces, kSplitAtSurfaceChanges}) {
      SCOPED_TRACE(testing::Message() << side << " " << shortest << " mode " << mode);
      RollingInput in = c.input(2);
      in.fit = {mode, side, shortest};
      // The corner is rolled again for every case, so a section left behind by an earlier split
      // would change this count. There is no header before the first roll.
      const int sections = c.header ? c.header->xsections->count : 0;
      ASSERT_EQ(c.roll(in), 1);
      EXPECT_TRUE(sections == 0 || c.header->xsections->count == sections);
      const FilletMeasure m = measure(c.header.get(), 2);
      EXPECT_LT(m.gap(), 1.1 * kTol);
      EXPECT_LT(m.sine(), 1.1 * kAngleTol);

      const auto pieces = surfacesOf(c.header->filSrf);
      EXPECT_EQ(pieces.size(), mode == kSplitIntoPieces ? changes + 1 : 1);
      for (size_t i = 1; i < pieces.size(); ++i) {
        // A piece may start at a change on either side, so only the nearer seam has to be hit.
        const auto off = [&](int s) { return distanceToSeam(c, s, pointOn(pieces[i], 0, s).P); };
        EXPECT_LT(std::min(off(0), off(1)), kTol);
        EXPECT_EQ(surfaceDomainOf(pieces[i - 1]).u.t1, surfaceDomainOf(pieces[i]).u.t0);
        // Neighbouring pieces share their parameter exactly, while points and normals need to
        // agree only within tolerances.
        EXPECT_TRUE(near(pointOn(pieces[i - 1], 1, 0.5).P, pointOn(pieces[i], 0, 0.5).P));
        EXPECT_TRUE(near(normalOn(pieces[i - 1], 1, 0.5), normalOn(pieces[i], 0, 0.5), kAngleTol));
      }
      if (mode == kSplitIntoPieces) continue;
      const std::vector<double> places = surfaceChanges(c.header.get(), side, shortest);
      EXPECT_EQ(places.size(), changes);
      // When the fillet stays one surface, each change must show as a knot at exactly the
      // parameter that the search reports.
      for (double u : places) EXPECT_EQ(std::ranges::count(distinctKnotsInU(c.fillet()), u), 1);
    }
}

TEST(SurfaceChanges, EndPatchesMakeNone) {
  Corner c = curvedCorner();
  ASSERT_EQ(c.roll(c.input(2)), 1);
  zs_msf_multiSrf_srf* entry = c.header->multiSrf[0]->first;
  // Marking one of the two surfaces on side 0 hides that side's only change, which leaves the two
  // of side 1.
  entry->owned = kEndPatch;
  EXPECT_EQ(surfaceChanges(c.header.get(), 2, 0.1).size(), 2u);
  // Put back before the corner is destroyed, so that the header is released with the entry as it
  // was.
  entry->owned = kBorrowed;
}

TEST(SurfaceChanges, PiecesRoundAClosedRailAreJoinedInARing) {
  Corner c;
  c.add(0, plane().release());
  // Three arcs of 120 degrees close the wall into a full cylinder of radius 10, so there are three
  // seams and the last piece meets the first.
  for (double start : {0, 120, 240}) {
    const Spline arc(nq_bs_carc_ang(Triple(), Triple({0, 0, 1}), 10, Triple({1, 0, 0}),
                                    start * kDegree, (start + 120) * kDegree, 3));
    c.add(1, nq_srf_extr_bs(arc, Triple({0, 0, 1}), 20, 0, 1));
  }
  for (int join : {1, -1}) {
    RollingInput in = c.input(2);
    in.fit = {kSplitIntoPieces, 1, 0.1, 10, 100, -1, join};
    ASSERT_EQ(c.roll(in), 1);
    const auto pieces = surfacesOf(c.header->filSrf);
    ASSERT_EQ(pieces.size(), 3u);
    EXPECT_EQ(pieces[0]->degu, 2);
    EXPECT_LT(measure(c.header.get(), 2).gap(), 1.1 * kTol);
    // The index wraps round, so piece 2 is compared with piece 0. Joined ends must coincide to
    // 1e-12, others only within the tolerance.
    for (int i = 0; i < 3; ++i)
      EXPECT_TRUE(near(pointOn(pieces[i], 1, 0.5).P, pointOn(pieces[(i + 1) % 3], 0, 0.5).P,
                       join == 1 ? 1e-12 : kTol));
    EXPECT_EQ(surfaceDomainOf(pieces[0]).u.t1 == surfaceDomainOf(pieces[1]).u.t0, join == 1);
  }
}

// Setbacks are measured on the tangent planes, and those of the slanted wall begin to turn there.
TEST(SurfaceChanges, SetbacksHaveNoCreaseWhereASideBeginsToBend) {
  // The line ends at the origin heading along x, where the arc starts in the same direction. The
  // wall is thus smooth there, but its curvature jumps from 0 to 1 / 4.
  const Spline line(nq_bs_line_t2pt(0, 1, Triple({-9, 0, 0}), Triple(), 3));
  const Spline arc(nq_bs_carc_ang(Triple({0, -4, 0}), Triple({0, 0, -1}), 4, Triple({0, 1, 0}), 0,
                                  70 * kDegree, 3));
  Corner c;
  c.add(0, plane({0, 0, 3}).release());
  for (const nq_spline* outline : {+line, +arc})
    c.add(1, nq_srf_extr_bs(outline, Triple(unit({0.4, 0, 1})), 9, 0, 1), 1);
  for (int chordType : {2, 5}) {
    RollingInput in = c.input(0);
    in.reset = 1;
    in.size = {0, nullptr, chordType, 1};
    in.fit = {kSplitIntoPieces, 2, 0.1};
    ASSERT_EQ(c.roll(in), 1);
    const auto pieces = surfacesOf(c.header->filSrf);
    ASSERT_EQ(pieces.size(), 2u);
    EXPECT_LT(measure(c.header.get(), 0).gap(), 2 * kTol);
    // The normals of the two pieces may differ by a tenth of a degree at most where they meet,
    // which would show a crease from a setback that jumps.
    for (double v : {0.2, 0.5, 0.8})
      EXPECT_LT(sineBetween(normalOf(pointOn(pieces[0], 1, v)), normalOf(pointOn(pieces[1], 0, v))),
                0.1 * kDegree);
  }
}

// The seam slants, so the tube's two cuts with the floor cross it 2 before and behind the rail.
TEST(SurfaceChanges, OfATubeThatCutsAreWhereItCuts) {
  const LeakWatch watch;
  TubeJob job;
  addFloor(job, 0, 15, 1);
  addFloor(job, 15, 30, 1);
  job.in.fit = {kSplitIntoPieces, 0, 0.1};
  ASSERT_EQ(job.build({0, 0, 0, 7, 1, 45, 315}), 1);
  const auto pieces = surfacesOf(job.header->filSrf);
  // One seam makes three pieces, because the two cuts cross it at different places: at x = 15 - 2
  // and 15 + 2.
  ASSERT_EQ(pieces.size(), 3u);
  EXPECT_NEAR(pointOn(pieces[1], 0, 0).P.x, 13, 0.01);
  EXPECT_NEAR(pointOn(pieces[2], 0, 0).P.x, 17, 0.01);
  // After the build each section has a surface on side 0 only, and its centre is still at y = 0.
  for (const zs_msf_xsection* x : *job.header->xsections) {
    ASSERT_TRUE(x->srf0 && !x->srf1);
    ASSERT_NEAR(x->centre[1], 0, 1e-9);
  }
}

TEST(SurfaceChanges, RailPiecesOnOneSurfaceCountWhenAskedFor) {
  const LeakWatch watch;
  TubeJob job;
  job.add(0, plane().release());
  // The three rail pieces run end to end along x, from 0 to 7, 14 and 21, all on the same plane.
  for (double x : {0, 7, 14}) job.addRail(0, 0, uvLine(x, 0, x + 7, 0));
  // Selector 3 counts the joints at 7 and 14 and gives three pieces; selector 0 sees one surface
  // and gives a single piece that ends at 21.
  for (int side : {3, 0}) {
    job.in.fit = {kSplitIntoPieces, side, 0.1};
    ASSERT_EQ(job.build({0, 1, 0, 5, 1, 0, 90}), 1);
    const auto pieces = surfacesOf(job.header->filSrf);
    ASSERT_EQ(pieces.size(), side == 3 ? 3u : 1u);
    EXPECT_NEAR(pointOn(pieces[0], 1, 0).P.x, side == 3 ? 7 : 21, kTol);
    // The duplicates that made the joints show must be gone again.
    EXPECT_EQ(job.header->multiSrf[0]->count, 1);
  }
  double d0, d1;
  const Interval rail{job.header->freeRail->u0, job.header->freeRail->u1};
  // The end at 2 lies beyond the rail and counts as its end, so the length is (1 - 0.11) * 21 =
  // 18.69.
  EXPECT_NEAR(zs_msf_d_u0_u1_filSrf(job.header.get(), rail.at(0.11), rail.at(2), &d0, &d1),
              0.89 * 21, kTol);
}

}  // namespace
}  // namespace msf::test
