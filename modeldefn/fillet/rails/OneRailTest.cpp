/*
 * Checks the set-up of fillets along one rail: what a changed argument drops, how a wall along an
 * edge is turned, which input is refused, and how a tube uses the result. The tests share a
 * fixture of two planes with a rail across them and call initOneRail repeatedly on one header. The
 * first call builds it and later ones update it, so the order of calls within a test matters.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/rails/OneRail.h"
#include "modeldefn/fillet/tube/TubeProfile.h"
#include "modeldefn/fillet/tube/TubeTrim.h"
#include "nq/nq_topo.h"

namespace msf::test {
namespace {

// Two surfaces; the rails name them in the other order. The first rail follows an edge in v.
struct OneRail : testing::Test {
  // The floor covers y from -10 to 10 and the next plane 10 to 30. The rail runs along x = 10 up
  // to (10, 10, 0), then across the second plane to (0, 30, 0).
  Surface floor = plane({}, {1, 0, 0}, {0, 1, 0}, 10),
          next = plane({0, 20, 0}, {1, 0, 0}, {0, 1, 0}, 10);
  Curve alongEdge = uvLine(10, -10, 10, 10), onwards = uvLine(10, -10, 0, 10);
  nq_ob* srfs[2] = {next, floor};
  const nq_curve* rails[2] = {alongEdge, onwards};
  int flags[2] = {0, 0}, indices[2] = {1, 0};
  OneRailInput input{.side = {2, srfs, flags, 2, indices, rails},
                     .radius = 2,
                     .fit = {kSplitAtSurfaceChanges, 2},
                     .extended_ends = kStartOnly};
  zs_msf_header* header = nullptr;

  // Runs before the members are destroyed, so the header goes before the planes and curves it was
  // made from.
  ~OneRail() override { zs_msf_header_dbl(&header); }
};

TEST_F(OneRail, AChangeDropsWhatDependsOnIt) {
  // Each stage includes those before it, so the number of things lost names the stage: a new
  // radius costs the surface and the sections, which is 2.
  enum Stage { kNothing, kSurfaces, kSections, kRail };
  const Spline law = shapes::bezier(1, {{1}, {2}});
  const int turned[] = {0, 1};
  const std::pair<std::function<void(OneRailInput&)>, Stage> cases[] = {
      {[](auto&) {}, kNothing},
      {[](auto& in) { in.fit.split_side = 4; }, kNothing},
      {[](auto& in) { in.dist_tol = 1e-4; }, kNothing},  // below the floor, as before
      {[](auto& in) { in.extended_ends = kBothEnds; }, kSurfaces},
      {[](auto& in) { in.extended_ends = kEndOnly; }, kSurfaces},
      {[](auto& in) { in.fit.split_side = 3; }, kSurfaces},
      {[](auto& in) { in.fit.u_max = 5; }, kSurfaces},
      {[](auto& in) { in.radius = 3; }, kSections},
      {[&](auto& in) { in.radius_law = law; }, kSections},
      {[](auto& in) { in.angle_tol = 0.1; }, kRail},
      {[](auto& in) { in.crv_opt = 1; }, kRail},
      {[&](auto& in) { in.side.flags = turned; }, kRail},
      {[](auto& in) { in.reset = 1; }, kRail}};
  for (const auto& [change, dropped] : cases) {
    zs_msf_header_dbl(&header);
    ASSERT_EQ(initOneRail(input, &header), 0);
    header->freeRail->side1 = 9;  // marks this record
    // Puts in a section and a surface by hand, so that their loss can be seen.
    zs_msf_add_xsection(header, new zs_msf_xsection, nullptr);
    header->filSrf = nq_bld_srfl(plane().release());
    OneRailInput changed = input;
    change(changed);
    ASSERT_EQ(initOneRail(changed, &header), 1);
    EXPECT_EQ(!header->filSrf + !header->xsections + (header->freeRail->side1 != 9), dropped);
  }
}

TEST_F(OneRail, AWallAlongAnEdgeKeepsItsPlaceAndSide) {
  input.kind = kRailWall;
  // One header goes through all four steps: built unturned, turned for degree 0, given a new rail
  // on the turned copy when only the tolerance changes, and turned back.
  for (const auto& [degree, tol] : {std::pair{3, 1e-3}, {0, 1e-3}, {0, 1e-2}, {3, 1e-2}}) {
    input.fit.u_degree = degree;
    input.dist_tol = tol;
    ASSERT_GE(initOneRail(input, &header), 0);
    // The parameter is length here, so 5 lies at y = -10 + 5.
    const RailFrame frame = *railFrameAt(header, 0, 5);
    EXPECT_TRUE(near(frame.P, {10, -5, 0}));
    EXPECT_TRUE(near(frame.N, {0, 0, 1}));
    // The rail runs in v on the floor as given and in u on the turned copy. Place and normal must
    // be the same on both.
    EXPECT_EQ(frame.duv[1] == 0, degree == 0);
    EXPECT_TRUE(near(railFrameAt(header, 0, header->freeRail->u1)->P, {0, 30, 0}));
  }
}

TEST_F(OneRail, RailsThatNameNoSurfaceAreRefused) {
  for (int index : {-1, 2}) {
    indices[1] = index;
    EXPECT_EQ(initOneRail(input, &header), -1);
  }
  indices[1] = 0;
  // Leaves the domain, which ends at v = 10: the sample at 15 has the fraction 1.25, beyond the
  // 1.1 that is let through.
  const Curve beyond = uvLine(0, 0, 0, 30);
  rails[1] = beyond;
  EXPECT_EQ(initOneRail(input, &header), -1);
  rails[1] = onwards;
  // The refused calls have left their surfaces in the header, so flags and surfaces are read again
  // only with a reset.
  input.reset = 1;
  flags[0] = kLeaveOut;
  EXPECT_EQ(initOneRail(input, &header), -1);
  flags[0] = 0;
  srfs[0] = onwards;
  EXPECT_EQ(initOneRail(input, &header), -1);
  // No rails at all are accepted, and a tolerance of NAN ends up as the floor value.
  EXPECT_EQ(zs_msf_init_1rail(0, 1, srfs + 1, flags, 0, nullptr, nullptr, 1, NAN, 0, 0, 0, nullptr,
                              0, 0, 0.01, 1, 0, 3, 0, 0, 0, &header),
            1);
  EXPECT_EQ(header->dist_tol, 50 * NQ_tol_dist);
}

TEST_F(OneRail, ATubeThatCutsHasPointsInside) {
  const shapes::Owned<nq_face> face(nq_face_srf(nq_srf_copy(floor)));
  srfs[1] = face;
  input.side.nRails = 1;
  ASSERT_EQ(initOneRail(input, &header), 0);
  // The rail's middle is (10, 0, 0), and normal x tangent points into the floor.
  const struct { double w0, w1, u; } cases[] = {{0, 0, 9}, {0.6, 0.5, 8.7}, {0.6, 1, 8}};
  for (const auto& c : cases) {
    zs_msf_update_tube_data(header, c.w0, c.w1, 3, 4, 0, 360);
    shapes::Owned<nq_cpll> lists;
    ASSERT_EQ(zs_msf_tube_trim_pts(header, lists.address()), 0);
    ASSERT_EQ(lists->n, 2);
    // The first surface has no rail now and gets no point; the floor gets one.
    EXPECT_EQ(lists->first->cpl->n, 0);
    const nq_cpl* points = lists->first->next->cpl;
    ASSERT_EQ(points->n, 1);
    EXPECT_NEAR(points->first->crd[0], c.u, 1e-9);
  }
  for (double y : {0.0, 20.0})
    zs_msf_add_xsection(
        header, zs_msf_new_xsection(y, 2, 0, {}, {}, {}, {}, {}, Triple({10, y, 0})), nullptr);
  double tol;
  EXPECT_EQ(zs_msf_non_tan_tube_fit_tol(header, &tol), 1);
  EXPECT_NEAR(tol, 0.02 * std::hypot(1, 0.4), 1e-12);

  // Spans u from 8 to 12 round the rail at 10, and rises to 0.75 * 2.7, about the radius 2.
  const Spline arch = shapes::bezier(3, {{8, 0, 0}, {8, 0, 2.7}, {12, 0, 2.7}, {12, 0, 0}});
  for (int side : {0, 1}) {
    // Near the start of the arch the point belongs to side 0, near its end to side 1.
    const double ut[] = {10, side ? 0.9 : 0.1};
    EXPECT_EQ(zs_msf_non_tan_tube_pt_LR(header, ut, arch), side);
  }
  zs_msf_update_tube_data(header, 1, 0, 3, 4, 0, 360);
  nq_cpll* none;
  EXPECT_EQ(zs_msf_tube_trim_pts(header, &none), -1);
}

}  // namespace
}  // namespace msf::test
