#include <array>
#include <map>
#include <numbers>
#include <random>
#include <utility>

#include "krNQ/nqCompactSurface.h"
#include "krNQ/shells.h"
#include "nq/Ring.h"
#include "nq/TestShapes.h"
#include "nq/nq_intersect.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};

Surface cylinder(const double* C, const double* axis, double r, double half) {
  double S[3], from[3];
  nq_V_basis_3d(axis, S, from);
  nq_V_ApbB(C, -half, axis, from, 3);
  nq_V_ApB(from, S, S, 3);
  Spline circle(nq_bs_carc_ang(from, axis, r, S, 0, 2 * pi, 3));
  return nq_srf_extr_bs(circle, axis, 2 * half, 0, 2 * half);
}
Surface plane(const double* C, const double* N, double half) {
  double U[3], V[3], P[3][3];
  nq_V_basis_3d(N, U, V);
  for (int i = 0; i < 3; ++i) {
    nq_V_ApbBpcC(C, i == 1 ? half : -half, U, i == 2 ? half : -half, V, P[i], 3);
  }
  return nq_srf_pln(P[0], P[1], P[2]);
}

// All three curves agree, run in the right direction and have the same pieces.
double checkedLength(const nq_Hsegs& h) {
  double all = 0;
  int count = 0;
  const nq_xseg* segment = h.first;
  for (int k = 0; k < h.n; ++k, segment = segment->next) {
    EXPECT_EQ(segment->crv->n, segment->uv0->n);
    EXPECT_EQ(segment->crv->n, segment->uv1->n);
    double d[2], e[2];
    EXPECT_EQ(nq_domain(segment->crv, d), 0);
    EXPECT_EQ(nq_domain(segment->uv0, e), 0);
    EXPECT_EQ(d[0], e[0]);
    EXPECT_EQ(d[1], e[1]);
    for (int i = 0; i <= 50; ++i) {
      const double t = d[0] + (i + 0.01) / 50.1 * (d[1] - d[0]);
      double P[3], T[3], Q[3], uv[2], N[2][3], W[3];
      nq_eval1_1(t, segment->crv, P, T);
      for (int s : {0, 1}) {
        EXPECT_EQ(nq_eval1_0(t, s ? segment->uv1 : segment->uv0, uv), 0);
        EXPECT_EQ(nq_eval2_0normal(uv[0], uv[1], s ? h.s1 : h.s0, 1, Q, N[s]), 0);
        EXPECT_LT(nq_v_dist(P, Q, 3), h.tol) << "surface " << s << " at " << t;
      }
      nq_V_AxB(N[1], N[0], W);
      EXPECT_GT(nq_v_dot(W, T, 3), -1e-3);
    }
    all += nq_len_crv(segment->crv, 1e-6);
    count += segment->crv->n;
  }
  return all;
}

TEST(SurfaceIntersection, ClosedForms) {
  int err = 0;
  const double up[3] = {0, 0, 1}, beside[3] = {3, 0, 0}, half[3] = {1, 0, 0},
               almost[3] = {0, 1.999999, 0}, aslant[3] = {0.3, 0.2, 0.93}, high[3] = {0, 0, 5},
               in[3] = {0, 1.5, 0}, out[3] = {0, 4, 0}, gone[3] = {0, 7.1, 0};
  double A[3];
  nq_V_unit(aslant, A, 3);
  struct Case {
    const char* name;
    Surface a, b;
    int curves;
    double length;
  };
  Case cases[] = {
      {"sphere and plane", nq_srf_sph(O, 2, &err), plane(up, Z, 5), 1, 2 * pi * std::sqrt(3)},
      {"sphere and plane through the poles", nq_srf_sph(O, 2, &err), plane(O, X, 5), 1, 4 * pi},
      {"sphere and slanting plane", nq_srf_sph(O, 2, &err), plane(O, A, 5), 1, 4 * pi},
      {"two spheres", nq_srf_sph(O, 2, &err), nq_srf_sph(beside, 2, &err), 1,
       2 * pi * std::sqrt(1.75)},
      {"apart", nq_srf_sph(O, 2, &err), plane(high, Z, 5), 0, 0},
      {"cylinders", cylinder(O, Z, 2, 5), cylinder(O, X, 1, 5), 2, 0},
      {"equal cylinders", cylinder(O, Z, 2, 5), cylinder(O, X, 2, 5), 4, 0},
      {"cylinder and plane across", cylinder(O, Z, 2, 5), plane(O, A, 9), 1, 0},
      {"cylinder and plane along", cylinder(O, Z, 2, 5), plane(half, X, 9), 2, 20},
      {"cylinder and plane, almost touching", cylinder(O, Z, 2, 5), plane(almost, Y, 9), 2, 20},
      {"torus and plane, two ovals", nq_srf_tor(O, Z, 5, 2, &err), plane(in, Y, 9), 2, 0},
      {"torus and plane, one oval", nq_srf_tor(O, Z, 5, 2, &err), plane(out, Y, 9), 1, 0},
      {"torus and plane, none", nq_srf_tor(O, Z, 5, 2, &err), plane(gone, Y, 9), 0, 0},
      {"torus cut in its middle", nq_srf_tor(O, Z, 5, 2, &err), plane(O, Z, 9), 2, 20 * pi},
      {"figure of eight", nq_srf_sph(O, 2, &err), cylinder(half, Z, 1, 5), 2, 2 * 7.640396},
      {"planes", plane(O, Z, 1), plane(O, X, 3), 1, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    for (double tol : {1e-5, 1e-3}) {
      nq_Hsegs h{+c.a, +c.b, 0, tol, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, c.curves);
      const double length = checkedLength(h);
      if (c.length > 0) {
        EXPECT_NEAR(length, c.length, 10 * tol);
      }
      nq_db_Hsegs_contents(&h);
    }
  }
}

// Procedural offsets: where a ball of radius 1 rolls along a cylinder and a plane across it.
TEST(SurfaceIntersection, Offsets) {
  Surface a = cylinder(O, Z, 3, 5), b = plane(O, Z, 9);
  for (double d : {1.0, -1.0})
    for (double e : {1.0, -1.0}) {
      nq_osrf *s = nq_srf_prc_off(a, d), *p = nq_srf_prc_off(b, e);
      nq_Hsegs h{s, p, 0, 1e-5, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, 1);
      double N[3];
      nq_eval2_0normal(0, 0, a, 1, nullptr, N);
      double P[3], S[3];
      nq_eval2_0(0, 0, a, S);
      const double r = nq_v_dot(S, N, 2) > 0 ? 3 + d : 3 - d;
      EXPECT_NEAR(checkedLength(h), 2 * pi * r, 1e-4);
      nq_set_pt_soe_crv(h.first->crv, 0, P);
      EXPECT_NEAR(std::abs(P[2]), 1, 1e-6);
      nq_db_Hsegs_contents(&h);
      nq_delete(&s);
      nq_delete(&p);
    }
}

// A large ball in the groove around a waist: the surfaces turn by a full round within little
// length.
TEST(SurfaceIntersection, OffsetsManyTimesTheSurfacesSize) {
  const double slope = 0.1, foot[3] = {94, 0, -110}, waist[3] = {83, 0, 0}, head[3] = {94, 0, 110};
  int err = 0;
  const Spline lower(nq_bs_line_2pt(foot, waist, 3)), upper(nq_bs_line_2pt(waist, head, 3));
  const Surface a = nq_srf_rev_seg_fit(lower, O, Z, 0, 2 * pi, 0, 0, &err),
                b = nq_srf_rev_seg_fit(upper, O, Z, 0, 2 * pi, 0, 0, &err);
  double P[3], N[3];
  nq_eval2_0normal(0, 0, a, 1, P, N);
  for (double r : {100, 500, 1000}) {
    SCOPED_TRACE(r);
    const Owned<nq_osrf> s(nq_srf_prc_off(a, N[0] > 0 ? r : -r)),
        t(nq_srf_prc_off(b, N[0] > 0 ? r : -r));
    nq_Hsegs h{s, t, 0, 0.01, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1);
    EXPECT_NEAR(checkedLength(h), 2 * pi * (83 + r * std::hypot(1, slope)), 0.1);
    nq_db_Hsegs_contents(&h);
  }
}

// Surfaces that share an edge, a part or a point.
TEST(SurfaceIntersection, Contacts) {
  int err = 0;
  Surface wave = surface({3, 5, 1, 0, 0}, {3, 5, 1, 0, 0});
  std::mt19937 random(1);
  int i = 0;
  for (nq_snd* row = wave->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      node->crd[0] = i, node->crd[1] = j, node->crd[2] = random() % 1000 * 0.001;
  }
  Curve edge(nq_crv_srf_e(wave, 0));
  const double length = nq_len_crv(edge, 1e-7), down[3] = {0, 0, -1}, beside[3] = {5, 0, 0},
               moved[3] = {0.5, 0.3, 0}, higher[3] = {0, 0, 1}, inside[3] = {0, 2, 0};
  // A strip that starts on the edge and one that has it in its middle.
  Surface up(nq_srf_extr_bs(edge->first, Z, 1, 0, 1)),
      both(nq_srf_extr_bs(edge->first, Z, 2, 0, 1));
  nq_translate(both, down);
  struct Case {
    const char* name;
    const nq_surface* a;
    Surface b;
    int curves;
    double length;
  };
  Surface sphere(nq_srf_sph(O, 2, &err)), flat = plane(O, Z, 2), tube = cylinder(O, Z, 2, 3);
  const double left[3] = {0, -1, 0};
  Spline arc(nq_bs_carc_ang(higher, left, 1, O, 0, 1.5, 3));
  Case cases[] = {
      {"strip from an edge", wave, std::move(up), 1, length},
      {"strip about an edge", wave, std::move(both), 1, length},
      {"touching spheres", sphere, nq_srf_sph(beside, 3, &err), 0, 0},
      {"plane along a cylinder", tube, plane(inside, Y, 2.5), 1, 5},
      {"cylinder around a sphere", sphere, cylinder(O, Z, 2, 3), 1, 4 * pi},
      {"fillet that starts on a plane", flat, nq_srf_extr_bs(arc, Y, 1, 0, 1), 1, 1},
      {"overlapping planes", flat, plane(moved, Z, 2), 0, 0},
      {"overlapping cylinders", tube, cylinder(higher, Z, 2, 3), 0, 0},
      {"the same sphere", sphere, nq_srf_sph(O, 2, &err), 0, 0},
      {"the same surface", wave, nq_srf_copy(wave), 0, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    nq_Hsegs h{const_cast<nq_surface*>(c.a), +c.b, 0, 1e-5, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, c.curves);
    EXPECT_NEAR(checkedLength(h), c.length, 1e-4);
    nq_db_Hsegs_contents(&h);
  }
}

// Rounding makes tiny loops there, which are no curves.
TEST(SurfaceIntersection, PlanesThatTouchALargeBall) {
  int err = 0;
  const Surface ball(nq_srf_sph(O, 200, &err));
  double d[4];
  nq_domain(ball, d);
  for (int i = 1; i < 10; ++i) {
    double P[3], N[3];
    nq_eval2_0normal(std::lerp(d[0], d[2], 0.1 * i), std::lerp(d[1], d[3], 0.07 * i), ball, 1, P,
                     N);
    const Surface flat = plane(P, N, 400);
    nq_Hsegs h{ball, flat, 0, 3e-7, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 0) << i;
    nq_db_Hsegs_contents(&h);
  }
}

// Across creases the curve has corners; in all three curves a piece ends there.
TEST(SurfaceIntersection, Creases) {
  nq_spline* zigzag = nq_bld_bs(3, nullptr, nullptr, 0, 1, 4, 0);
  int i = 0;
  for (nq_cnd* node = zigzag->first; node; node = node->next, ++i)
    node->crd[0] = i, node->crd[1] = i % 2;
  const double C[3] = {2, 0, 1};
  Surface folded(nq_srf_extr_bs(zigzag, Z, 4, 0, 1)), level = plane(C, Z, 7);
  nq_Hsegs h{+folded, +level, 0, 1e-5, 0, nullptr};
  ASSERT_EQ(nq_xss_3cvs(&h), 0);
  ASSERT_EQ(h.n, 1);
  EXPECT_EQ(h.first->crv->n, 4);
  EXPECT_NEAR(checkedLength(h), 4 * std::sqrt(2), 1e-6);
  nq_db_Hsegs_contents(&h);
  nq_delete(&zigzag);
}

// A copy somewhere else, whose control points are rounded.
Surface moved(const nq_surface* s, double by, double rounding) {
  Surface copy(nq_srf_copy(s));
  std::mt19937 random(1);
  for (nq_snd* row = copy->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv)
      for (int i : {0, 1, 2}) node->crd[i] += by + rounding * (random() / 4294967296.0 - 0.5);
  return copy;
}

// A gutter and a cup that a pen tool drew stand still where the base ends.
TEST(SurfaceIntersection, ProfilesThatStandStillAreCrossed) {
  const Spline profile = penLines({{1, 0, 0}, {5, 0, 0}, {7, 0, 8}});
  const double aslant[] = {0.1, 0.03, std::sqrt(1 - 0.1 * 0.1 - 0.03 * 0.03)};
  const Spline square = penLines({{0, 0, 0}, {10, 0, 0}, {10, 0, 10}, {0, 0, 10}, {0, 0, 0}});
  const Surface gutter(nq_srf_extr_bs(profile, Y, 9, 0, 1)),
      cup(nq_srf_rev_seg_fit(profile, O, Z, 0, 2 * pi, 0, 0, nullptr)),
      tube(nq_srf_extr_bs(square, Y, 4, 0, 1)),
      leaning(nq_srf_extr_bs(penLines({{0, 0, 0}, {6, 0, 0}}), aslant, 7, 0, 1)),
      large(nq_srf_extr_bs(penLines({{0, 0, 0}, {30.2, 0, 67.3}, {81.7, 0, 7.6}}), Y, 800, 0, 800)),
      hull(nq_srf_extr_bs(penLines({{0, 0, 0}, {1500, 0, 0}}), Y, 1000, 0, 1));
  const double side = std::hypot(2, 8);
  const struct {
    nq_surface* s;
    double C[3], N[3], length;
  } cases[] = {{gutter, {-2, 2, 0}, {0, -1, 0}, 4 + side},
               {gutter, {-2, 0, 4}, {0, 1, 1}, 4 + std::hypot(1, 4, 4)},
               {gutter, {-2, 0, 4}, {0, 1, 2}, 4 + std::hypot(1, 8, 4)},
               {cup, {-2, 2, 0}, {1, 1, 0}, 2 * (4 + side)},
               {tube, {5, 2, 5}, {0, 1, 0}, 40},
               {leaning, {3, 0.1, 3}, {0, 1, 0}, 6},
               {large, {0, 400, 0}, {-7, 5, 3}, 207.4434},
               {hull, {750, 500, 0}, {0, 1, 0}, 1500}};
  const struct {
    double tol, by, rounding;
  } places[] = {{1e-4, 0, 0}, {3e-7, 0, 0}, {1e-4, 0, 1e-7}, {1e-4, 1e5, 0}};
  for (const auto& c : cases)
    for (const auto& [tol, by, rounding] : places) {
      const Surface s = moved(c.s, by, rounding), cutter = moved(plane(c.C, c.N, 800), by, 0);
      nq_Hsegs h{+s, +cutter, 0, tol, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_NEAR(checkedLength(h), c.length, 1e-3)
          << &c - cases << ", " << tol << ", " << by << ", " << rounding;
      nq_db_Hsegs_contents(&h);
    }
}

// Handles far shorter than their lines change nothing.
TEST(SurfaceIntersection, ProfilesWithTinyHandles) {
  const auto dish = [](const Spline& profile) {
    return Surface(nq_srf_rev_seg_fit(profile, O, Z, 0, 2 * pi, 0, 0, nullptr));
  };
  const auto section = [](nq_surface* s, double slant) {
    const double C[3] = {0, 0.5, 0}, N[3] = {slant, 1, slant};
    const Surface cutter = plane(C, N, 30);
    nq_Hsegs h{s, +cutter, 0, 1e-5, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    const double length = checkedLength(h);
    nq_db_Hsegs_contents(&h);
    return length;
  };
  const std::vector<std::array<double, 3>> corners = {
      {3, 0, 0}, {4, 0, 2}, {6, 0, 2}, {7, 0, 2}, {9, 0, 2}};
  const Surface plain = dish(linesAlong(corners, 1));
  for (double share : {1e-7, 1e-4}) {
    const Spline profile = penLines(corners);
    nq_cnd* node = profile->first;
    for (size_t i = 1; i < corners.size(); ++i, node = node->next->next->next)
      for (int c : {0, 2}) {
        const double handle = share * (corners[i][c] - corners[i - 1][c]);
        node->next->crd[c] += handle;
        node->next->next->crd[c] -= handle;
      }
    const Surface drawn = dish(profile);
    for (double slant : {-0.3, -0.1, 0.0, 0.2})
      EXPECT_NEAR(section(drawn, slant), section(plain, slant), 1e-3) << share << ' ' << slant;
  }
}

// A short span beside a long one is no standstill.
TEST(SurfaceIntersection, WallsWithUnevenKnots) {
  const double knots[] = {0, 0, 0, 1e-5, 1, 1e4, 1e4, 1e4};
  const Spline profile(nq_bs_array(3, 3, knots, 3));
  nq_cnd* node = profile->first;
  for (const auto& [x, y] : {std::pair{-5, 0}, {-3, 3}, {-1, -2}, {1, 2}, {3, -3}, {5, 1}}) {
    node->crd[0] = x, node->crd[1] = y;
    node = node->next;
  }
  const Surface wall(nq_srf_extr_bs(profile, Z, 10, 0, 1));
  for (int i = -10; i <= 10; ++i) {
    const double C[3] = {0, 0, 5}, N[3] = {0.03 * i, 0.2, 1};
    const Surface cutter = plane(C, N, 60);
    nq_Hsegs h{+wall, +cutter, 0, 1e-5, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1) << i;
    EXPECT_GT(checkedLength(h), 10) << i;
    nq_db_Hsegs_contents(&h);
  }
}

// The parameter races there, and must not swing out.
TEST(SurfaceIntersection, ProfilesWhosePointsNearlyCoincide) {
  for (double apart : {1e-8, 1e-7}) {
    const Spline profile = bezier(3, {{0, 0, 0}, {apart, 0, 0}, {2 * apart, 0, 0}, {1, 0, 0}});
    const Surface wall(nq_srf_extr_bs(profile, Y, 1, 0, 1));
    const double C[3] = {0.5, 0.5, 0};
    const Surface cutter = plane(C, Y, 9);
    nq_Hsegs h{+wall, +cutter, 0, 3e-7, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    ASSERT_EQ(h.n, 1);
    const auto* uv = static_cast<const nq_spline*>(h.first->uv0->first);
    for (const nq_cnd* node = uv->first; node; node = node->next) EXPECT_LE(node->crd[0], 1);
    nq_db_Hsegs_contents(&h);
  }
}

// Before the joint the steps are as short as the tolerance, behind it they grow again.
TEST(SurfaceIntersection, AProfileThatStandsStillOnOneSideOfAJoint) {
  const double knots[] = {0, 0, 0, 1, 1, 1, 2, 2, 2};
  Spline profile(nq_bs_array(3, 4, knots, 3));
  nq_cnd* node = profile->first;
  for (const auto& [x, z] : {std::pair{0, 0}, {5, 8}, {9, 4}, {9, 4}, {10, 3}, {11, 2}, {12, 0}}) {
    node->crd[0] = 1000 * x, node->crd[2] = 1000 * z;
    node = node->next;
  }
  const Surface wall(nq_srf_extr_bs(profile, Y, 8000, 0, 8));
  for (int i = -10; i <= 10; ++i) {
    const double C[3] = {7000, 4000, 4000}, N[3] = {0.02 * i, 1, 0.01 * i};
    const Surface cutter = plane(C, N, 30000);
    nq_Hsegs h{+wall, +cutter, 0, 1e-5, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    ASSERT_EQ(h.n, 1) << i;
    double d[2], from[2], to[2];
    nq_domain(h.first->uv0, d);
    nq_eval1_0(d[0], h.first->uv0, from);
    nq_eval1_0(d[1], h.first->uv0, to);
    EXPECT_NEAR(std::abs(to[0] - from[0]), 2, 1e-6) << i;
    nq_db_Hsegs_contents(&h);
  }
}

// They hold the seam, which is known first, and the curve goes on from there past the axis.
TEST(SurfaceIntersection, PlanesThroughACupHardlyBesideItsAxis) {
  for (int degree : {1, 3}) {
    const Spline profile = linesAlong({{0, 0, 0}, {5, 0, 0}, {7, 0, 6}}, degree);
    const Surface cup(nq_srf_rev_seg_fit(profile, O, Z, 0, 2 * pi, 0, 0, nullptr));
    for (double beside : {0.0, 1e-6, -1e-6, -1e-5}) {
      const double C[3] = {0, beside, 3};
      const Surface cutter = plane(C, Y, 20);
      nq_Hsegs h{+cup, +cutter, 0, 1e-4, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_NEAR(checkedLength(h), 2 * (5 + std::hypot(2, 6)), 1e-3) << degree << ", " << beside;
      nq_db_Hsegs_contents(&h);
    }
  }
}

// The curve comes down one side, crosses a bit of the bottom at a small angle and goes up again.
TEST(SurfaceIntersection, PlanesThatHardlyCutTheBottomOfACup) {
  for (int degree : {1, 3}) {
    const Spline profile = linesAlong({{0, 0, 0}, {4, 0, 0}, {5, 0, 8}}, degree);
    const Surface cup(nq_srf_rev_seg_fit(profile, O, Z, 0, 2 * pi, 0, 0, nullptr));
    for (double half : {0.3, 0.1, 0.03, 0.01}) {
      SCOPED_TRACE(testing::Message() << degree << ' ' << half);
      const double r = std::sqrt(16 - half * half), C[3] = {0.6 * r, 0.8 * r, 0}, N[3] = {3, 4, 5};
      const Surface cutter = plane(C, N, 20);
      nq_Hsegs h{+cup, +cutter, 0, 1e-5, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, 1);
      checkedLength(h);
      nq_db_Hsegs_contents(&h);
    }
  }
}

// Both surfaces are folded where the curve passes.
TEST(SurfaceIntersection, CreasesThatMeet) {
  const double profile[][2] = {{0, 0}, {1, 1}, {3, 2}, {4, 5}};
  Surface gutters[2];
  for (int along : {0, 1}) {
    nq_spline* fold = nq_bld_bs(3, nullptr, nullptr, 0, 1, 3, 0);
    int i = 0;
    for (nq_cnd* node = fold->first; node; node = node->next, ++i)
      node->crd[1 - along] = profile[i][0], node->crd[2] = profile[i][1];
    gutters[along] = nq_srf_extr_bs(fold, along ? Y : X, 9, 0, 1);
    nq_delete(&fold);
  }
  nq_Hsegs h{gutters[0], gutters[1], 0, 1e-5, 0, nullptr};
  ASSERT_EQ(nq_xss_3cvs(&h), 0);
  EXPECT_EQ(h.n, 1);
  EXPECT_NEAR(checkedLength(h), std::sqrt(3) + 3 + std::sqrt(11), 1e-6);
  nq_db_Hsegs_contents(&h);
}

// A table on a ridge, and a roof that meets another one in the ridges of both.
TEST(SurfaceIntersection, ACurveAlongACreaseIsFoundOnce) {
  const auto roof = [](double left, double right) {
    const double profile[][3] = {{0, -2, left}, {0, 0, 0}, {0, 3, right}};
    const Spline fold(nq_bld_bs(3, nullptr, nullptr, 0, 1, 2, 0));
    int i = 0;
    for (nq_cnd* node = fold->first; node; node = node->next) nq_V_copy(profile[i++], node->crd, 3);
    return Surface(nq_srf_extr_bs(fold, X, 5, 0, 1));
  };
  const Surface ridge = roof(-1, -1);
  for (const auto& [left, right] : {std::pair(0, 0), {1, -3}, {-3, 0}}) {
    const Surface other = roof(left, right);
    nq_Hsegs h{+ridge, +other, 0, 1e-5, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1);
    EXPECT_NEAR(nq_len_crv(h.first->crv, 1e-6), 5, 1e-6) << left << ", " << right;
    nq_db_Hsegs_contents(&h);
  }
}

// Between an arc and a line the rulings are smooth, but the weights make the pace along them jump.
// The small one has a place hardly beside the jump.
TEST(SurfaceIntersection, AJumpOfThePaceDoesntPartTheCurve) {
  const double aslant[3] = {0.28, 0, 0.96};
  const struct { double radius, height, tol; } cases[] = {{1000, 0.3, 3e-7}, {0.01, 0.3902, 1e-7}};
  for (const auto& [r, height, tol] : cases) {
    SCOPED_TRACE(r);
    const double ends[2][3] = {{r, 0, r}, {-r, 0, r}}, C[3] = {0, 0, height * r};
    const Spline arc(nq_bs_carc_ang(O, Z, r, X, 0, pi, 3)),
        line(nq_bs_line_2pt(ends[0], ends[1], 3));
    const Surface ruled(nq_srf_rule(arc, line, 0, 1, 0)), cutter = plane(C, aslant, 3 * r);
    nq_osrf* offset = nq_srf_prc_off(ruled, 0.1 * r);
    for (nq_ob* s : {static_cast<nq_ob*>(+ruled), static_cast<nq_ob*>(offset)}) {
      nq_Hsegs h{s, +cutter, 0, tol, 0, nullptr};
      ASSERT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, 1);
      checkedLength(h);
      nq_db_Hsegs_contents(&h);
    }
    nq_delete(&offset);
  }
}

// z = x * x + y * y. Its parameters go on at another pace behind u = at.
Surface bowl(double at, double pace) {
  nq_surface* s = nq_get_bi_Bez(2, 2, 0, 0, 3);
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv, ++i) {
      const int x = i / 3 - 1, y = i % 3 - 1;
      node->crd[0] = x, node->crd[1] = y, node->crd[2] = (x ? 1 : -1) + (y ? 1 : -1);
    }
  nq_srf_add_knu(at, 2, s, NQ_tol_knot);
  *s->end->ku = at + pace * (1 - at);
  return s;
}

// Ellipses that begin hardly before the jump, or reach beyond it by less than a step.
TEST(SurfaceIntersection, AClosedCurveBesideAJumpOfThePaceEndsAtItsStart) {
  const struct {
    double at, pace, height, slope, tol;
  } cases[] = {
      {0.28, 5, 0.53, -0.11, 1e-4}, {0.28, 20, 0.33, -0.23, 1e-5}, {0.0263, 0.1, 0.9, 0, 1e-4}};
  for (const auto& [at, pace, height, slope, tol] : cases) {
    SCOPED_TRACE(height);
    const double C[3] = {0, 0, height}, N[3] = {0, -slope, 1};
    const Surface whole = bowl(at, pace), cutter = plane(C, N, 3);
    nq_Hsegs h{whole, cutter, 0, tol, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1);
    const double width = std::sqrt(height + slope * slope / 4),
                 length = std::hypot(1, slope) * width;
    EXPECT_NEAR(checkedLength(h),
                4 * length * std::comp_ellint_2(std::sqrt(1 - nq_pow(width / length, 2))),
                10 * tol);
    nq_db_Hsegs_contents(&h);
  }
}

// A plane about the one that touches a torus from inside: the section changes from two ovals over a
// figure of eight to a single loop.
TEST(SurfaceIntersection, CurvesThatNearlyCrossAreFoundOnce) {
  const double N[3] = {0.6, 0.8, 0};
  int err = 0;
  const Surface torus(nq_srf_tor(O, Z, 5, 2, &err));
  for (const auto& [beside, curves] :
       {std::pair(-1e-5, 2), {-3e-7, 2}, {0, 2}, {3e-7, 1}, {1e-5, 1}}) {
    SCOPED_TRACE(beside);
    double C[3];
    nq_V_aA(3 + beside, N, C, 3);
    const Surface cutter = plane(C, N, 9);
    nq_Hsegs h{torus, cutter, 0, 1e-5, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, curves);
    EXPECT_NEAR(checkedLength(h), 31.919, 0.03);
    nq_db_Hsegs_contents(&h);
  }
}

// A ring that is cut just below its top is all but parallel to the plane along a whole circle,
// where noise looks like saddles.
TEST(SurfaceIntersection, CirclesThatRunSideBySideStayWhole) {
  int err = 0;
  const double top[3] = {0, 0, 1 - 1e-6};
  const Surface torus(nq_srf_tor(O, Z, 2, 1, &err)), cutter = plane(top, Z, 4);
  nq_Hsegs h{torus, cutter, 0, 1e-4, 0, nullptr};
  EXPECT_EQ(nq_xss_3cvs(&h), 0);
  EXPECT_EQ(h.n, 2);
  EXPECT_NEAR(checkedLength(h), 8 * pi, 1e-3);
  nq_db_Hsegs_contents(&h);
}

// Two surfaces over one pattern of (x, y) meet where the difference of their heights is zero: as
// many curves as a fine grid has lines between its signs.
TEST(SurfaceIntersection, AsManyCurvesAsAGridHas) {
  for (int seed = 0; seed < 24; ++seed) {
    const Layout layout{seed < 12 ? 2 + seed % 3 : 1, 1 + seed % 4, 1, seed % 2, 0};
    std::mt19937 random(seed);
    Surface s[2] = {surface(layout, layout, seed), surface(layout, layout, seed)};
    for (Surface& each : s) {
      int i = 0;
      for (nq_snd* row = each->first; row; row = row->nu, ++i) {
        int j = 0;
        for (nq_snd* node = row; node; node = node->nv, ++j)
          node->crd[0] = i, node->crd[1] = j, node->crd[2] = random() % 1000 * 0.002;
      }
    }
    double d[4];
    nq_domain(s[0], d);
    const int n = 250;
    std::vector<bool> above((n + 1) * (n + 1));
    for (int i = 0; i <= n; ++i)
      for (int j = 0; j <= n; ++j) {
        double P[2][3];
        for (int k : {0, 1})
          nq_eval2_0(d[0] + i * (d[2] - d[0]) / n, d[1] + j * (d[3] - d[1]) / n, s[k], P[k]);
        above[i * (n + 1) + j] = P[0][2] > P[1][2];
      }
    // The places where a triangle's sides change their sign, joined inside each triangle.
    std::map<std::pair<int, int>, int> sides;
    std::vector<int> parent;
    const auto root = [&parent](int i) {
      while (parent[i] != i) i = parent[i];
      return i;
    };
    const auto cross = [&](std::array<int, 3> corners) {
      int found = -1;
      for (int k = 0; k < 3; ++k) {
        const int a = corners[k], b = corners[(k + 1) % 3];
        if (above[a] == above[b]) continue;
        const auto [at, fresh] = sides.try_emplace(std::minmax(a, b), int(parent.size()));
        if (fresh) parent.push_back(at->second);
        if (found >= 0) parent[root(found)] = root(at->second);
        found = at->second;
      }
    };
    for (int i = 0; i < n; ++i)
      for (int j = 0; j < n; ++j) {
        const int k = i * (n + 1) + j;
        cross({k, k + n + 1, k + n + 2});
        cross({k, k + n + 2, k + 1});
      }
    int expected = 0;
    for (int i = 0; i < int(parent.size()); ++i) expected += parent[i] == i;

    nq_Hsegs h{+s[0], +s[1], 0, 1e-5, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, expected) << "seed " << seed;
    checkedLength(h);
    nq_db_Hsegs_contents(&h);
  }
}

// A wild sheet against itself with a little noise: thousands of curves that hardly leave each
// other.
TEST(SurfaceIntersection, GivingUpIsAFailure) {
  const Layout layout{3, 3, 1, 0, 0};
  const Surface a = surface(layout, layout), b = surface(layout, layout);
  std::mt19937 random(1);
  for (nq_snd* row = b->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv)
      node->crd[2] += 1e-3 * (random() % 1000 / 500.0 - 1);
  nq_Hsegs h{a, b, 0, 1e-4, 0, nullptr};
  EXPECT_EQ(nq_xss_3cvs(&h), -1);
  EXPECT_GT(h.n, 0);
  nq_db_Hsegs_contents(&h);
}

Surface rectangle(std::array<double, 3> P, std::array<double, 3> U, std::array<double, 3> V) {
  return nq_srf_pln(P.data(), U.data(), V.data());
}
// In metres, where ends are exact enough to count as apart from the jump, though its knot doesn't.
TEST(SurfaceIntersection, ACurveMayBeginRightBesideAJumpOfThePace) {
  const double toleranceInMillimetres = std::exchange(NQ_tol_dist, 1e-3 * NQ_tol_dist);
  const Surface whole = bowl(0.5, 0.1);
  for (double before : {0.0, 6e-10, 1e-9, 1.5e-9, 1e-8}) {
    const Surface cutter = rectangle({-before, 0, -1}, {0.5, 0, -1}, {-before, 0, 5});
    nq_Hsegs h{whole, cutter, 0, 1e-8, 0, nullptr};
    EXPECT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1);
    for (const nq_xseg* segment : nqi::Ring(h.first))
      for (const nq_curve* c : {segment->crv, segment->uv0, segment->uv1})
        EXPECT_EQ(krNQ::nq_check(c, nullptr), 0) << before;
    nq_db_Hsegs_contents(&h);
  }
  NQ_tol_dist = toleranceInMillimetres;
}

// The other surface ends hardly before the crease, and stands upright on it or nearly lies in it.
TEST(SurfaceIntersection, AShortStretchBesideACreaseIsKept) {
  for (const double rise : {1.0, 0.02}) {
    const Spline bent = bezier(3, {{0, 0, 0}, {2, 0, 0}});
    nq_bs_add_knot(0.5, 1, bent, NQ_tol_knot);
    bent->first->next->crd[1] = 0.1;
    const double up[] = {0, std::sqrt(1 - rise * rise), rise};
    const Surface folded(nq_srf_extr_bs(bent, up, 4, 0, 1)),
        level = rectangle({0.995, -1, rise}, {9, -1, rise}, {0.995, 8, rise});
    nq_Hsegs h{+folded, +level, 0, 1e-3, 0, nullptr};
    ASSERT_EQ(nq_xss_3cvs(&h), 0);
    EXPECT_EQ(h.n, 1);
    EXPECT_NEAR(checkedLength(h), 1.005 * std::hypot(1, 0.1), 1e-5);
    nq_db_Hsegs_contents(&h);
  }
}

// One of a few tolerances, from which the wall goes on nearly as before it.
TEST(SurfaceIntersection, ASmallStepInAWallIsKept) {
  const double profile[][2] = {{-3, -1}, {0, 0}, {-0.001, 0.003}, {3, 0}};
  const Spline step(nq_bld_bs(3, nullptr, nullptr, 0, 1, 3, 0));
  int i = 0;
  for (nq_cnd* node = step->first; node; node = node->next, ++i)
    nq_V_copy(profile[i], node->crd, 2);
  const Surface wall(nq_srf_extr_bs(step, Z, 4, 0, 1)),
      level = rectangle({-9, -9, 1}, {9, -9, 1}, {-9, 9, 1});
  nq_Hsegs h{+wall, +level, 0, 1e-3, 0, nullptr};
  ASSERT_EQ(nq_xss_3cvs(&h), 0);
  EXPECT_EQ(h.n, 1);
  EXPECT_NEAR(checkedLength(h), nq_len_bs(step, 1e-6, &i), 1e-5);
  nq_db_Hsegs_contents(&h);
}

// As a scan or a map gives it: one surface with a crease around each cell.
TEST(SurfaceIntersection, ATerrainOfManyCellsIsCutAcross) {
  constexpr int kCells = 60, kRow = 20;
  constexpr double kShare = 0.3;
  krNQ::nqCompactSurface ground(kCells, kCells, 1, 1, 0, 0, 3, false);
  std::mt19937 random(1);
  for (int i = -1; i <= kCells + 1; ++i) ground.knotsU[i] = ground.knotsV[i] = i;
  for (int i = 0; i <= kCells; ++i)
    for (int j = 0; j <= kCells; ++j) {
      double* P = ground.cvs + i * ground.strideU + j * ground.strideV;
      P[0] = i, P[1] = j, P[2] = random() / 4294967296.0;
    }
  double length = 0;
  const auto heightAt = [&](int j) {
    const double* P = ground.cvs + kRow * ground.strideU + j * ground.strideV;
    return std::lerp(P[2], P[ground.strideU + 2], kShare);
  };
  for (int j = 1; j <= kCells; ++j) length += std::hypot(1, heightAt(j) - heightAt(j - 1));

  const Surface terrain(ground.toNQ());
  const double x = kRow + kShare;
  const Surface wall = rectangle({x, -1, -1}, {x, kCells + 1, -1}, {x, -1, 2});
  nq_Hsegs h{+terrain, +wall, 0, 1e-5, 0, nullptr};
  ASSERT_EQ(nq_xss_3cvs(&h), 0);
  EXPECT_EQ(h.n, 1);
  EXPECT_NEAR(checkedLength(h), length, 1e-4);
  nq_db_Hsegs_contents(&h);
}

// The part between shares of the domain.
Surface part(const Surface& whole, std::array<double, 2> u, std::array<double, 2> v) {
  double d[4];
  nq_domain(whole, d);
  const double lo[2] = {std::lerp(d[0], d[2], u[0]), std::lerp(d[1], d[3], v[0])};
  const double hi[2] = {std::lerp(d[0], d[2], u[1]), std::lerp(d[1], d[3], v[1])};
  return nq_srf_sub_uvbox(lo, hi, whole);
}

// Two twisted fields and a part of them, whose edges hide an end of the crease.
TEST(SurfaceIntersection, ACreaseThatIsHiddenInPartIsFollowedOnce) {
  const Surface folded = surface({1, 2, 1, 0, 0}, {1, 1, 1, 0, 0}),
                inner = part(folded, {0.2, 0.7}, {0.3, 0.8});
  nq_Hsegs h{folded, inner, 0, 1e-4, 0, nullptr};
  EXPECT_EQ(nq_xss_3cvs(&h), 0);
  checkedLength(h);
  nq_db_Hsegs_contents(&h);
}

// Moves the control points up and down in turn along the first direction, as fitting does.
Surface rippled(Surface s, double height) {
  double d[4];
  nq_domain(s, d);
  for (int i = 1; i < 8; ++i) nq_srf_add_knu(std::lerp(d[0], d[2], i / 8.0), 1, s, NQ_tol_knot);
  for (nq_snd* row = s->first; row; row = row->nu, height = -height)
    for (nq_snd* node = row; node; node = node->nv) node->crd[2] += height;
  return s;
}

// Surfaces that meet within the tolerance only, as the faces of real parts do.
TEST(SurfaceIntersection, Neighbours) {
  constexpr double kTol = 1e-3, g = 1e-5, down[3] = {0, 0, -1};
  int err = 0;
  const auto floor = [] { return rectangle({-5, -5, 0}, {15, -5, 0}, {-5, 5, 0}); };
  const auto level = [](double z) { return rectangle({-12, -12, z}, {12, -12, z}, {-12, 12, z}); };
  const auto upright = [](double y) { return rectangle({-5, y, -5}, {5, y, -5}, {-5, y, 5}); };
  const auto rod = [] { return cylinder(O, Z, 5, 100); };
  const auto torus = [&] { return Surface(nq_srf_tor(O, Z, 8, 1, &err)); };
  const auto ball = [&] { return Surface(nq_srf_sph(O, 2, &err)); };
  // A quarter of a cylinder that begins on y = 0.
  const auto round = [](std::array<double, 3> C, const double* axis, double r) {
    const double end[3] = {C[0], 0, C[2]};
    const Spline arc(nq_bs_carc_ang(C.data(), axis, r, end, 0, pi / 2, 3));
    return Surface(nq_srf_extr_bs(arc, axis, 5, 0, 5));
  };
  struct Case {
    const char* name;
    Surface a, b;
    int curves;
    double length;
  };
  const Case cases[] = {
      {"wall that lifts off", floor(), rectangle({0, 0, 0}, {10, 0, g}, {0, 0, 10}), 1, 10},
      {"wall that hovers", floor(), rectangle({0, 0, 8e-4}, {10, 0, 8e-4}, {0, 0, 10}), 1, 10},
      {"wall that leans", floor(), rectangle({0, 0, -3e-4}, {10, 0, 3e-4}, {0, 4, 0.4}), 1, 10},
      {"both end in the edge", rectangle({0, 0, 0}, {10, 0, 0}, {0, 10, 0}),
       rectangle({0, -g, g}, {10, -g, g}, {0, -g, 10}), 1, 10},
      {"side by side", floor(), rectangle({0, 5 + g, g}, {20, 5, 0}, {0, 9, g}), 1, 15},
      {"halves of a rod", part(rod(), {0, 0.5}, {0, 1}), part(rod(), {0.5, 1}, {0, 1}), 2, 400},
      {"parts of a rod that overlap", part(rod(), {0, 0.5}, {0, 1}),
       part(rod(), {0.3, 0.8}, {0, 1}), 0, 0},
      {"round that ends on a plane", part(torus(), {0, 1}, {0, 0.25}), level(1), 1, 16 * pi},
      {"rippled round that ends on a plane", rippled(part(torus(), {0, 1}, {0, 0.25}), 2e-4),
       level(1), 1, 16 * pi},
      {"rippled round that goes on", rippled(part(torus(), {0, 0.5}, {0.1, 0.4}), 2e-4), level(1),
       1, 8 * pi},
      {"rounds that end on one plane", round({1, 1, 2}, down, 1), round({-1, 0.5, 0.5}, X, 0.5), 1,
       1.178},
      {"just beside a seam", ball(), upright(1e-6), 1, 4 * pi},
      {"beside a seam", ball(), upright(-3e-4), 1, 4 * pi},
      {"a tolerance beside a seam", ball(), upright(9e-4), 1, 4 * pi},
      {"across a seam at a flat angle", ball(),
       rectangle({-5, -2.7e-3, -5}, {5, 2.71e-3, -5}, {-5, -2.7e-3, 5}), 1, 4 * pi},
      {"a hair beside a knot", ball(), upright(1.5e-9), 1, 4 * pi},
      {"through a noisy pole", sphereWithNoisyPole(), plane(O, X, 3), 1, 2 * pi},
      {"tangent through a noisy pole", part(sphereWithNoisyPole(), {0, 0.5}, {0, 0.25}),
       cylinder(O, Y, 1, 2), 1, pi / 2},
      {"a few tolerances long", floor(), rectangle({0, 0, -1}, {0.02, 0, -1}, {0, 0, 1}), 1, 0.02},
  };
  for (const auto& c : cases)
    for (bool exchanged : {false, true}) {
      SCOPED_TRACE(std::string(c.name) + (exchanged ? ", exchanged" : ""));
      nq_Hsegs h{exchanged ? +c.b : +c.a, exchanged ? +c.a : +c.b, 0, kTol, 0, nullptr};
      EXPECT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, c.curves);
      EXPECT_NEAR(checkedLength(h), c.length, 5 * kTol);
      nq_db_Hsegs_contents(&h);
    }
}

// Rims may lie within the tolerance beside the line in which a round touches a plane, or across it.
// Only that line is the curve.
TEST(SurfaceIntersection, ARoundThatGoesOnBehindItsTangentLine) {
  const double left[3] = {0, -1, 0};
  const Spline arc(nq_bs_carc_ang(Z, left, 1, O, -0.036, 1, 3));
  const Surface round(nq_srf_extr_bs(arc, Y, 4, 0, 4));
  const std::pair<Surface, double> floors[] = {
      {rectangle({-9, -9, 0}, {9, -9, 0}, {-9, 9, 0}), 4},
      {rectangle({0.02, 3, 0}, {-9, 0, 0}, {3, -6, 0}), 2.993}};
  for (const auto& [floor, length] : floors)
    for (bool exchanged : {false, true}) {
      nq_Hsegs h{exchanged ? +floor : +round, exchanged ? +round : +floor, 0, 1e-3, 0, nullptr};
      EXPECT_EQ(nq_xss_3cvs(&h), 0);
      EXPECT_EQ(h.n, 1) << length;
      EXPECT_NEAR(checkedLength(h), length, 5 * h.tol);
      for (const nq_xseg* segment : nqi::Ring(h.first)) {
        const nq_mmbox* box = nq_box(segment->crv);
        EXPECT_LT(std::max(-box->min[0], box->max[0]), h.tol) << length;
      }
      nq_db_Hsegs_contents(&h);
    }
}

}  // namespace
