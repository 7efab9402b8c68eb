/*
 * Checks the side geometry on shapes whose answers are known by hand: a sphere, planes and a
 * curved hill. The sphere shows that normals, their partials and curvatures change sign together
 * under a face's reversal and an entry's flip. Planes give the contact directions of a growing
 * ball and the choice between two entries of a side. The hill tests the searches that iterate,
 * once far from the origin.
 */
#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_topo.h"

namespace msf::test {
namespace {

TEST(SideSurface, NormalsAndCurvaturesFollowBothReversals) {
  const shapes::Owned<nq_face> face(nq_face_srf(nq_srf_sph(Triple(), 4, nullptr)));
  const auto [us, vs] = surfaceDomainOf(face);
  const double uv[] = {us.at(0.3), vs.at(0.6)};
  const SurfacePoint S = *evalSurface(face, uv, 1);
  // Whether the surface's own normal points away from the centre is measured, so the test does not
  // depend on how the sphere is parametrized.
  const double outwards = cross(S.Su, S.Sv) * S.P > 0 ? 1 : -1;
  zs_msf_multiSrf_srf entry;
  entry.srf = face;
  for (int reversals = 0; reversals < 4; ++reversals) {
    face->rev = reversals & 1;
    entry.flip = reversals & 2;
    const double sign = reversals == 1 || reversals == 2 ? -outwards : outwards;
    double N[3], Nu[3], Nv[3], k;
    ASSERT_EQ(zs_msf_obj_nrm_eval(&entry, uv[0], uv[1], {}, {}, {}, N, Nu, Nv), 0);
    // On a sphere of radius 4 about the origin the outward normal is P / 4, so its partials are Su
    // / 4 and Sv / 4. The surface bends away from that normal, which makes the curvature towards
    // it -1/4.
    EXPECT_TRUE(near(Vector(N), sign / 4 * S.P));
    EXPECT_TRUE(near(Vector(Nu), sign / 4 * S.Su));
    EXPECT_TRUE(near(Vector(Nv), sign / 4 * S.Sv));
    ASSERT_EQ(zs_msf_srf_kN_ortho_rail(face, uv[0], uv[1], N, Triple(S.along(1, 1)), &k), 0);
    EXPECT_NEAR(k, -sign / 4, 1e-9);
    ASSERT_EQ(
        zs_msf_curva_srf_dir(0, &entry, uv, Triple(S.P), Triple(2 * S.P), Triple(S.P + S.Su), &k),
        0);
    EXPECT_NEAR(k, -sign / 4, 1e-9);
  }
  // A boundary loop is neither a face nor a surface, so there is no normal to evaluate.
  entry.srf = face->bnd;
  EXPECT_EQ(zs_msf_obj_nrm_eval(&entry, 0, 0, {}, {}, {}, {}, {}, {}), -1);
}

TEST(SideSurface, ContactsOfAGrowingBallMoveApart) {
  const Surface floor = plane(), wall = plane({}, {0, 0, 1}, {1, 0, 0});
  const double uv0[] = {0, 2}, uv1[] = {2, 0};
  double duv[2][2], dir[2][3];
  const auto move = [&](const nq_surface* other, int sign) {
    return zs_msf_set_duv_dV(floor, 1, uv0, other, sign, uv1, 2, 0.5, Triple({0, 2, 2}),
                             Triple({1, 0, 0}), Triple(), duv[0], dir[0], duv[1], dir[1]);
  };
  // The ball of radius 2 touches at (0, 2, 0) and (0, 0, 2). Along the rail both contacts advance
  // by 1 in x, while the radius growing by 0.5 moves each away from the corner by 0.5.
  ASSERT_EQ(move(wall, 1), 0);
  EXPECT_TRUE(near(Vector(dir[0]), unit({1, 0.5, 0})));
  EXPECT_TRUE(near(Vector(dir[1]), unit({1, 0, 0.5})));
  EXPECT_EQ(move(floor, -1), -1);
}

TEST(SideSurface, PointsFindTheirEntry) {
  // The floor is trimmed to 20 by 20; the ceiling is whole.
  const shapes::Owned<nq_face> floor(nq_face_srf(plane({}, {1, 0, 0}, {0, 1, 0}, 10).release()));
  nq_srf_transfer(plane(), floor->srf);
  const Surface ceiling = plane({0, 0, 10});
  const OwnedHeader header = newHeader();
  zs_msf_add_srf_to_multiSrf(header.get(), floor, 0, kBorrowed, 0);
  zs_msf_add_srf_to_multiSrf(header.get(), ceiling, 0, kBorrowed, 0);
  // At height 5 floor and ceiling tie and the first entry wins; at 6 the ceiling is nearer. A
  // limit of 1 finds nothing at height 2. x = 10.0005 is within tol of the trim, though the limit
  // is 0. From x = 12 the floor's nearest place is its edge, which is not perpendicular, so the
  // ceiling 8 away is taken.
  const struct {
    Vector P;
    double maxDist;
    int index;
    double u;
  } cases[] = {{{3, 1, 2}, 50, 0, 3},  {{3, 1, 5}, 50, 0, 3},       {{3, 1, 6}, 50, 1, 3},
               {{3, 1, 2}, 1, -1, -1}, {{10.0005, 1, 0}, 0, 0, 10}, {{12, 1, 2}, 50, 1, 12}};
  zs_msf_multiSrf_srf* entry;
  double uv[2];
  for (const auto& c : cases) {
    EXPECT_EQ(zs_msf_pt_to_multiSrf(header.get(), 0, Triple(c.P), 1e-3, c.maxDist, 0, &entry, uv),
              c.index >= 0);
    EXPECT_EQ(zs_msf_srf_to_index(entry, header->multiSrf[0]), c.index) << "case " << &c - cases;
    EXPECT_NEAR(uv[0], c.u, 1e-9) << "case " << &c - cases;
  }
  // The point lies on the floor, but entry is still the ceiling from the last case, and a hint
  // confines the search to it.
  EXPECT_EQ(zs_msf_pt_to_multiSrf(header.get(), 0, Triple({3, 1, 0}), 1e-3, 50, 1, &entry, uv), 1);
  EXPECT_EQ(entry->srf, +ceiling);
  const double outside[] = {10.5, 0};
  EXPECT_EQ(zs_msf_f_uv_act(floor, outside, 0.1), 0);
  EXPECT_EQ(zs_msf_f_uv_act(floor, outside, 0.6), 1);
}

TEST(SideSurface, DistantPointsHaveFeetFarFromTheOrigin) {
  const Surface side = hill();
  nq_scale(side, Triple(), 100);
  nq_translate(side, Triple({3e6, -2e6, 1e6}));
  const OwnedHeader header = newHeader();
  zs_msf_add_srf_to_multiSrf(header.get(), side, 0, kBorrowed, 0);
  for (int i = 1; i < 200; ++i) {
    double uv[] = {i / 200.0, 0.4};
    zs_msf_multiSrf_srf* entry = header->multiSrf[0]->first;
    // The point stands 300 off along the normal, so its foot must pass as perpendicular although
    // coordinates in the millions limit the precision.
    const Triple P(evalSurface(side, uv, 0)->P + 300 * *orientedNormal(entry, uv));
    ASSERT_TRUE(zs_msf_pt_to_multiSrf(header.get(), 0, P, NQ_tol_dist, 400, 0, &entry, uv)) << i;
  }
}

TEST(SideSurface, CurveMeetsSurface) {
  const Surface side = hill();
  const Spline ray(nq_bs_line_t2pt(0, 40, Triple({15, 15, -20}), Triple({17, 18, 20}), 3));
  // Both limits lead to the same meeting point; with 1 it is too far from the start at t = 5, so
  // the result is 0 while t and uv still hold the point.
  for (double maxStep : {40, 1}) {
    double t = 5, uv[] = {0.5, 0.5};
    EXPECT_EQ(zs_msf_crv_srf_it(ray, side, &t, uv, 1e-9, maxStep, 10) > 0, maxStep > 1);
    EXPECT_TRUE(near(curvePoint(ray, t), evalSurface(side, uv, 0)->P));
  }
}

}  // namespace
}  // namespace msf::test
