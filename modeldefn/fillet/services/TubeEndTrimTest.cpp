/*
 * Lays tubes along rails on floors of different outlines, cuts their ends off and checks that the
 * cuts stand on the boundary. Building a Trim runs the cut on a finished job and keeps both curves
 * and statuses. The curves are in the (u, v) of the end surfaces as the cut leaves them, so points
 * are evaluated on the job's header afterwards. The outlines go from one slanting edge through
 * strips and steps to a seam, and further tests cover ends that get no cut and the search for the
 * edge that a side crosses.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/fit/FittedSurfaces.h"
#include "modeldefn/fillet/services/TubeEndTrim.h"
#include "modeldefn/fillet/tube/TestTubes.h"
#include "modeldefn/fillet/tube/TubeCrossings.h"
#include "nq/nq_topo.h"

namespace msf::test {
namespace {

struct Trim {
  Curve curves[2];
  int status[2];

  // The job is const, but the header behind its pointer is not: an end with status 1 is left
  // extended.
  explicit Trim(const TubeJob& job) {
    zs_msf_non_tan_tube_end_trim(job.header.get(), curves[0].address(), curves[1].address(),
                                 &status[0], &status[1]);
  }

  // The cut goes round the tube, where x grows by half of y.
  void expectSlant(const TubeJob& job, int end) const {
    const nq_surface* srf = endMember(job.header->filSrf, end)->srf;
    for (int i = 0; i <= 20; ++i) {
      const Vector uv = curvePoint(curves[end], domainOf(curves[end]).at(i / 20.0));
      const Vector P = evalSurface(srf, Triple(uv), 0).value().P;
      EXPECT_NEAR(P.x - P.y / 2, 30 * end, 2 * kTol);
      // The integer division gives 0 at the first point and 1 at the last: the cut must reach both
      // ends of v exactly.
      EXPECT_TRUE(i % 20 != 0 || uv.y == i / 20);
    }
  }
};

TEST(TubeEndTrim, CutsAlongASlantingBoundary) {
  const LeakWatch watch;
  const TubeShape shapes[] = {
      {0, 0, 0, 5, 3, 0, 360}, {0, 0, 0, 7, 1, 0, 360}, {0, 0.5, 0, 7, 1, 50, 310}};
  for (const TubeShape& shape : shapes)
    for (int split : {kSplitAutomatic, kSplitIntoPieces}) {
      SCOPED_TRACE(testing::Message() << &shape - shapes << " " << split);
      TubeJob job;
      addFloor(job, 0, 15, 0.5);
      addFloor(job, 15, 30, 0.5);
      job.in.fit = {split, 0, 0.1};
      ASSERT_EQ(job.build(shape), 1);
      const Trim trim(job);
      for (int end : {0, 1}) {
        ASSERT_EQ(trim.status[end], 1);
        trim.expectSlant(job, end);
      }
    }
}

// Each joint divides the cut, as the tube's seam at y = 0 does. The rows of floors also meet where
// the tube passes.
TEST(TubeEndTrim, CutsAlongABoundaryWithJointsInTheTubesWidth) {
  // Strips side by side from y = -10 to 10, parted at the joints. Each is shifted and skewed by
  // half of its y, so that together they keep the slanting ends x = y / 2 and x = 30 + y / 2.
  const LeakWatch watch;
  const struct {
    std::vector<double> joints;
    int rows;
  } cases[] = {{{0.5}, 1}, {{-1.5}, 1}, {{-1.6, -0.7, 0.01, 1.1, 1.9}, 1}, {{-1.2, 0.3, 0.8}, 30}};
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    TubeJob job;
    const double length = 30.0 / c.rows;
    for (int row = 0; row < c.rows; ++row)
      for (size_t i = 0; i <= c.joints.size(); ++i) {
        const Interval y{i ? c.joints[i - 1] : -10, i < c.joints.size() ? c.joints[i] : 10};
        nq_surface* strip = parallelogram({row * length + y.t0 / 2, y.t0, 0}, {length, 0, 0},
                                          {y.length() / 2, y.length(), 0});
        // Makes v equal to y and u a length, so that the rail at v = 0 runs along y = 0 in the
        // strip that holds it.
        nq_srf_chv_lnu(strip, 0, length);
        nq_srf_chv_lnv(strip, y.t0, y.t1);
        // Must come before the strip is added, while the size of the list is still the index the
        // strip will get.
        if (y.t0 < 0 && y.t1 > 0) job.addRail(0, int(job.srfs[0].size()), uvLine(0, 0, length, 0));
        job.add(0, strip);
      }
    ASSERT_EQ(job.build({}), 1);
    const Trim trim(job);
    for (int end : {0, 1}) {
      ASSERT_EQ(trim.status[end], 1);
      trim.expectSlant(job, end);
    }
  }
}

// A face of the plane z = 0 inside a polygon.
nq_face* plateInside(const std::vector<Vector>& corners) {
  nq_face* face = nq_bld_face(nullptr, nullptr, nullptr, plane().release(), 0, 0, nullptr);
  face->bnd = nq_bld_bnd(nullptr, nullptr, face, 0, nullptr);
  nq_tedge* last = nullptr;
  for (size_t i = 0; i < corners.size(); ++i) {
    const Vector &a = corners[i], &b = corners[(i + 1) % corners.size()];
    last = nq_bld_te(nullptr, last, face->bnd, nq_crv_line_2pt(Triple(a), Triple(b), 3), 0, 0, -1,
                     0, uvLine(a.x, a.y, b.x, b.y), 0, nullptr);
    if (!face->bnd->te) face->bnd->te = last;
  }
  return face;
}

// Beside a step the cut runs along the tube, where its v tells no direction. Of boards side by side
// the long edges are free in part.
TEST(TubeEndTrim, CutsAlongABoundaryWithSteps) {
  // The start is the end turned half round about (15, 0), so one boundary serves for both. The
  // same outline is built as one plate and as five boards, of which the one at index 2 carries the
  // rail, from -0.4 to 30.4.
  const LeakWatch watch;
  const double joints[] = {-10, -2, -0.6, 0.6, 2, 10}, ends[] = {30, 29.5, 30.4, 29.8, 30.9};
  std::vector<Vector> boundary;
  for (int i = 0; i < 5; ++i)
    for (int k : {i, i + 1}) boundary.emplace_back(ends[i], joints[k], 0);
  for (bool asBoards : {false, true}) {
    SCOPED_TRACE(asBoards);
    TubeJob job;
    if (asBoards) {
      for (int i = 0; i < 5; ++i)
        job.add(0, plateInside({{30 - ends[4 - i], joints[i], 0},
                                {ends[i], joints[i], 0},
                                {ends[i], joints[i + 1], 0},
                                {30 - ends[4 - i], joints[i + 1], 0}}));
    } else {
      std::vector<Vector> outline = boundary;
      for (const Vector& corner : boundary) outline.push_back(Vector(30, 0, 0) - corner);
      job.add(0, plateInside(outline));
    }
    job.addRail(0, asBoards ? 2 : 0, uvLine(-0.4, 0, 30.4, 0));
    ASSERT_EQ(job.build({}), 1);
    const Trim trim(job);
    for (int at : {0, 1}) {
      ASSERT_EQ(trim.status[at], 1);
      for (int i = 0; i <= 100; ++i) {
        const Vector uv = curvePoint(trim.curves[at], domainOf(trim.curves[at]).at(i / 100.0));
        const Vector P = evalSurface(endMember(job.header->filSrf, at)->srf, Triple(uv), 0)->P;
        // A point at the start is turned over to the end: (x, y) becomes (30 - x, -y).
        const Vector foot = at ? Vector(P.x, P.y, 0) : Vector(30 - P.x, -P.y, 0);
        double off = HUGE_VAL;
        for (size_t k = 1; k < boundary.size(); ++k) {
          const Vector &a = boundary[k - 1], side = boundary[k] - a;
          // Clamping keeps the nearest point within the segment, so that a step counts only as far
          // as it reaches.
          const double share = std::clamp((foot - a) * side / side.length2(), 0.0, 1.0);
          off = std::min(off, distance(foot, a + share * side));
        }
        EXPECT_LT(off, 2 * kTol) << foot.x << " " << foot.y;
      }
    }
  }
}

// Beside the rail the plate goes on, with a seam in it.
TEST(TubeEndTrim, ASeamIsNoBoundary) {
  // The outline runs from the joint to the tip and straight back, which makes a slit. Linked as
  // twins, its two edges become a seam and get no wall, so beyond y = 0.5 nothing continues the
  // cut and it cannot go all the way round.
  const LeakWatch watch;
  const Vector joint(30, 0.5, 0), tip(29, 3, 0);
  nq_face* plate = plateInside(
      {{-9, -10, 0}, {30, -10, 0}, joint, tip, joint, {50, 0.5, 0}, {50, 10, 0}, {-9, 10, 0}});
  nq_tedge *there = plate->bnd->te->next->next, *back = there->next;
  const double length = distance(joint, tip), from[] = {tip.x, tip.y}, to[] = {joint.x, joint.y};
  nq_delete(&back->crv);
  nq_delete(&back->pcrv);
  // The way back is a reversed edge, with its parameter negated: the tip is at -length and the
  // joint at 0.
  back->pcrv = nq_crv_line_t2pt(-length, 0, from, to, 2);
  back->rev = 1;
  back->twin = there;
  there->twin = back;
  TubeJob job;
  job.add(0, plate);
  job.addRail(0, 0, uvLine(0, 0, 30, 0));
  ASSERT_EQ(job.build({}), 1);
  EXPECT_EQ(Trim(job).status[1], -3);
}

// With no slant the tube already ends on the cut; a rail that stops at 20 ends inside the floor.
// Only a status of 1 may move an end, and the tolerance must be back at its old value in each
// case.
TEST(TubeEndTrim, EndsWithoutACutStayAsTheyAre) {
  const LeakWatch watch;
  const struct {
    double slant, railEnd, w0;
    int start, end;
  } cases[] = {{0, 30, 0, 0, 0}, {0.5, 20, 0, 1, -2}, {2, 20, 0, -3, -2}, {0.5, 30, 1, -1, -1}};
  for (const auto& c : cases) {
    TubeJob job;
    addFloor(job, 0, 30, c.slant);
    job.rails[0][0] = job.ownedRails[0] = uvLine(0, 0, c.railEnd, 0);
    ASSERT_EQ(job.build({0, c.w0, 0}), 1);
    const Trim trim(job);
    EXPECT_EQ(trim.status[0], c.start) << &c - cases;
    EXPECT_EQ(trim.status[1], c.end) << &c - cases;
    EXPECT_EQ(bool(trim.curves[0]), c.start == 1);
    EXPECT_EQ(job.at(0, 0).x < -1, c.start == 1);
    EXPECT_NEAR(job.at(1, 0).x, c.railEnd, kTol);
    EXPECT_EQ(job.header->dist_tol, kTol);
  }
}

TEST(TubeCrossings, NameTheEdgeOfASurfaceOrFace) {
  for (bool asFace : {false, true}) {
    TubeJob job;
    addFloor(job, 0, 30, 0.5);
    if (asFace) {
      // The face holds a copy, since handing it to the job's owner releases the surface that was
      // there.
      job.srfs[0][0] = nq_face_srf(nq_srf_copy(static_cast<nq_surface*>(job.srfs[0][0])));
      job.owned[0] = job.srfs[0][0];
    }
    ASSERT_EQ(job.build({}), 1);
    double uv[2];
    zs_msf_multiSrf_srf* entry;
    nq_tedge* edge;
    int index;
    // With ends at x = y / 2 and x = 30 + y / 2, the side at y = 2 meets the start at x = 1 but
    // the end only at 31, beyond the tube. The side at y = -2 meets the end at 29 and the start at
    // -1.
    for (int side : {0, 1}) {  // each side is crossed at one end only
      ASSERT_EQ(zs_msf_non_tan_tube_find_edge(job.fillet(), job.header.get(), side, 1, uv, &entry,
                                              &edge, &index),
                1);
      EXPECT_TRUE(near(evalSurface(job.fillet(), uv, 0)->P,
                       side ? Vector(29, -2, 0) : Vector(1, 2, 0), 0.01));
      EXPECT_EQ(edge != nullptr, asFace);
      EXPECT_EQ(index, asFace ? -1 : side ? 1 : 3);
    }
  }
}

}  // namespace
}  // namespace msf::test
