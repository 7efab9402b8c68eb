/*
 * Checks the surface builders against geometry that can be worked out independently: sums and
 * rulings of curves, spheres, tori, revolutions, boundary patches, offsets and strips. A surface
 * is built, then sampled at parameters spread over its domain, and points, normals or curvatures
 * are compared with a formula or with the curves it came from. Flags and span counts are checked
 * too, since a surface can have the right shape and still be marked or divided wrongly. Spline,
 * Surface and Curve wrap the raw pointers that the builders return.
 */
#include <algorithm>
#include <numbers>

#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Y[3] = {0, 1, 0}, Z[3] = {0, 0, 1};

TEST(SurfaceBuilding, SumAndRuling) {
  Spline a = spline({3, 3, 1, 1, 0}), b = spline({2, 2, 1, 1, 0}, 3, 7);
  Surface sum(nq_srf_sum(a, b));
  Surface u(nq_srf_rule(a, b, 0, 2, 1)), v(nq_srf_rule(a, b, 0, 2, 0));
  double da[2], db[2], A[3], B[3], B0[3], P[3];
  nq_domain(a, da);
  nq_domain(b, db);
  nq_eval1_0(db[0], b, B0);
  for (double f : {0.0, 0.2, 0.7, 1.0}) {
    // The curves have their own intervals, so equal fractions f are compared. The ruled surfaces
    // live on the interval of a, which is why b evaluated at t must appear at s.
    const double s = da[0] + f * (da[1] - da[0]), t = db[0] + f * (db[1] - db[0]);
    nq_eval1_0(s, a, A);
    nq_eval1_0(t, b, B);
    nq_eval2_0(s, t, sum, P);
    // At f = 0 the terms of b cancel and the sum must be a itself.
    for (int i = 0; i < 3; ++i) EXPECT_NEAR(P[i], A[i] + B[i] - B0[i], 1e-12);
    // With dir 1 the upper end of the ruling, v = 2, is b; with dir 0 the parameters are swapped
    // and the first one at 0 gives a.
    EXPECT_EQ(nq_eval2_0(s, 2, u, P), 0);
    EXPECT_LT(nq_v_dist(P, B, 3), 1e-12);
    EXPECT_EQ(nq_eval2_0(0, s, v, P), 0);
    EXPECT_LT(nq_v_dist(P, A, 3), 1e-12);
  }
}

// As those of two outlines that were traced at the same points.
TEST(SurfaceBuilding, RulingHasNoSliversBetweenKnotsThatAllButAgree) {
  Spline a = spline({3, 9, 1, 1, 0}), b(nq_bs_copy(a));
  nq_translate(b, Z);
  double d[2];
  nq_domain(b, d);
  // Equal knots share one cell, so the pointers are compared to nudge each cell once. The shift of
  // 1e-7 of the interval is below the 2e-7 within which a ruling merges knots.
  for (nq_cnd* node = b->first->next; node != b->end; node = node->next)
    if (node->kn != node->prev->kn) *node->kn += 1e-7 * (d[1] - d[0]);
  const Surface ruled(nq_srf_rule(a, b, 0, 1, 1));
  // A nudged knot that was not merged would show up as an additional span.
  EXPECT_EQ(nq_n_spu_in_srf(ruled), nq_n_sp_in_bs(a));
  for (int i = 0; i <= 100; ++i) {
    const double t = std::lerp(d[0], d[1], i / 100.0);
    double P[3], Q[3];
    nq_eval1_0(t, b, P);
    nq_eval2_0(t, 1, ruled, Q);
    // Merging moves the second curve a little, by less than the same share of its length.
    EXPECT_LT(nq_v_dist(P, Q, 3), 2e-7 * nq_len_bs(b, 0, nullptr));
  }
}

// Distance, curvatures and outward normals over the whole surface, seams and poles included.
TEST(SurfaceBuilding, SpheresAndTori) {
  const double C[3] = {1, 2, 3}, axis[3] = {1, 1, 1}, R = 5, r = 2;
  double unit[3];
  nq_V_unit(axis, unit, 3);
  int err = 1;
  Surface sphere(nq_srf_sph(C, R, &err)), torus(nq_srf_tor(C, axis, R, r, &err));
  EXPECT_EQ(err, 0);
  // Bit 1 marks a pole at the lower end and bit 2 one at the upper end, so 3 stands for both poles
  // of the sphere.
  EXPECT_EQ(sphere->poleu, 3);
  EXPECT_EQ(sphere->formv, 1);
  EXPECT_EQ(torus->formu, 1);
  EXPECT_EQ(torus->formv, 1);
  EXPECT_EQ(torus->poleu | torus->polev, 0);
  double ds[4], dt[4], P[3], N[3], k1, k2;
  nq_domain(sphere, ds);
  nq_domain(torus, dt);
  // At the pole v does not matter, so any value will do. The height is 3 + 5 = 8.
  nq_eval2_0(ds[0], 0, sphere, P);
  EXPECT_NEAR(P[2], 3 + R, 1e-14) << "from the north pole";
  for (int i = 0; i <= 24; ++i)
    for (int j = 0; j <= 24; ++j) {
      EXPECT_EQ(nq_eval2_0normal(ds[0] + i * pi / 24, ds[1] + j * pi / 12, sphere, 1, P, N), 0);
      // For a unit normal a product of R, with P at distance R, is possible only if N points
      // straight away from the centre; an inward normal would give -R.
      EXPECT_NEAR(nq_v_difdot(P, C, N, 3), R, 1e-13);
      EXPECT_NEAR(nq_v_dist(P, C, 3), R, 1e-13);

      const double u = dt[0] + i * pi / 12, v = dt[1] + j * pi / 12;
      nq_eval2_0normal(u, v, torus, 1, P, N);
      // Splits the vector from the centre into its height z along the axis and the rest across it.
      // On the torus, `distance - R` and z are then the two legs of a triangle whose hypotenuse is
      // the tube radius.
      const double z = nq_v_difdot(P, C, unit, 3);
      double radial[3];
      nq_V_AmB(P, C, radial, 3);
      nq_V_peq(-z, unit, radial, 3);
      const double distance = nq_v_len(radial, 3);
      EXPECT_NEAR(std::hypot(distance - R, z), r, 1e-13);
      EXPECT_NEAR(nq_v_dot(N, unit, 3), z / r, 1e-12) << "outwards";
      EXPECT_EQ(nq_curva_srf(u, v, torus, &k1, &k2), 0);
      // With outward normals the circle of the tube bends by -1 / 2 everywhere. The other
      // curvature changes sign: -1 / 7 at the outer equator, where the distance is 7, and 1 / 3 at
      // the inner one, where it is 3.
      const double expected[2] = {-1 / r, -(distance - R) / r / distance};
      // k1 is the larger of the two by value and not by size, so near the inner equator it is the
      // positive one.
      EXPECT_NEAR(k1, std::max(expected[0], expected[1]), 1e-11);
      EXPECT_NEAR(k2, std::min(expected[0], expected[1]), 1e-11);
    }
  // The parameters start at the outer equator, and a quarter turn in v leads to the top of the
  // tube.
  nq_eval2_0(dt[0], dt[1], torus, P);
  EXPECT_NEAR(nq_v_dist(P, C, 3), R + r, 1e-13);
  nq_eval2_0(dt[0], dt[1] + pi / 2, torus, P);
  EXPECT_NEAR(nq_v_difdot(P, C, unit, 3), r, 1e-13) << "towards the axis";
  EXPECT_EQ(nq_srf_sph(C, 0, &err), nullptr);
  EXPECT_NE(err, 0);
}

TEST(SurfaceBuilding, RevolutionsAreLeftHanded) {
  // The line lies in the plane y = 0, so its x is the radius and its z the height of each point on
  // the surface.
  const double A[3] = {2, 0, 0}, B[3] = {3, 0, 4};
  Spline line(nq_bs_line_2pt(A, B, 3));
  for (double tol : {0.0, 1e-5})
    for (double angle : {-1.0, 2.5, -2 * pi}) {
      Surface s(nq_srf_rev_seg_fit(line, O, Z, 0, angle, 0, tol, nullptr));
      double d[4];
      nq_domain(s, d);
      EXPECT_NEAR(d[3] - d[1], std::abs(angle), 1e-15);
      // Circles are exact only with weights; with a tolerance the surface is polynomial instead.
      EXPECT_EQ(s->ratv, tol == 0);
      // Of the three angles only the full turn lies below -6, and only it closes the surface.
      EXPECT_EQ(s->formv, angle < -6);
      for (double u : {d[0], 1.0, d[2]})
        for (int j = 0; j <= 20; ++j) {
          double P[3], Q[3];
          nq_eval1_0(u, line, Q);
          nq_eval2_0(u, d[1] + j * (d[3] - d[1]) / 20, s, P);
          EXPECT_NEAR(std::hypot(P[0], P[1]), Q[0], tol + 1e-14);
          EXPECT_NEAR(P[2], Q[2], 1e-14);
          // Between the ends just radius and height are checked, as v need not be the turned angle
          // there. At the end an angle of 2.5 must lead to -2.5 about Z.
          if (j == 0 || j == 20) {
            const double turned = j ? -angle : 0;
            EXPECT_NEAR(P[0], Q[0] * std::cos(turned), 1e-14);
            EXPECT_NEAR(P[1], Q[0] * std::sin(turned), 1e-14);
          }
        }
    }
  Surface even(nq_srf_arclen_rev_fit(line, O, Z, 0, 0, nullptr));
  double P[3];
  nq_eval2_0(0, 1, even, P);
  // Here v itself measures the turn, within 1e-4, so v = 1 lies at an angle of 1.
  EXPECT_NEAR(std::atan2(P[1], P[0]), 1, 1e-4) << "goes on as a falling angle does";

  Surface part(nq_srf_sph_seg_fit(O, 2, Z, X, 0.5, 1.5, 0, 1, 0, nullptr));
  double d[4];
  nq_domain(part, d);
  nq_eval2_0(d[2], d[3], part, P);
  // The segment ends at 1.5 from the axis and has turned by 1, which appears as -1 for the same
  // handedness as above. The height there is 2 cos 1.5, about 0.14.
  EXPECT_NEAR(std::atan2(P[1], P[0]), -1, 1e-14);
  EXPECT_NEAR(P[2], 2 * std::cos(1.5), 1e-14);
}

TEST(SurfaceBuilding, FourBoundariesInAnyOrder) {
  Surface patch = surface({3, 2, 1, 0, 0}, {2, 3, 1, 0, 0});
  nq_spline* sides[4];
  for (int edge = 0; edge < 4; ++edge) {
    Curve c(nq_crv_srf_e(patch, edge));
    // Edges 2 and 3 are turned round because NQI_createBoundarySurface wants opposite sides to run
    // the same way.
    if (edge >= 2) nq_crv_rev_dir(c);
    sides[edge] = nq_bs_crv(c);
  }
  nq_surface* first = nullptr;
  ASSERT_EQ(NQI_createBoundarySurface(sides[0], sides[1], sides[2], sides[3], 0, 0, &first), 0);
  Surface expected(first);
  double d[4], P[3], Q[3];
  nq_domain(expected, d);
  for (int edge = 0; edge < 4; ++edge)
    for (double f : {0.0, 0.3, 1.0}) {
      double range[2];
      nq_domain(sides[edge], range);
      nq_eval1_0(range[0] + f * (range[1] - range[0]), sides[edge], P);
      // Edges 0 and 2 run along u at the two ends of v, edges 1 and 3 along v at the two ends of
      // u. The side must appear at the same fraction f of its interval.
      const double u = edge == 1 ? d[2] : edge == 3 ? d[0] : d[0] + f * (d[2] - d[0]);
      const double v = edge == 0 ? d[1] : edge == 2 ? d[3] : d[1] + f * (d[3] - d[1]);
      nq_eval2_0(u, v, expected, Q);
      EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12) << edge;
    }

  // Side 0 stays first, as it fixes the directions of the result. The other three go through 6
  // orders with 8 choices of direction each, and all 48 must give the same patch. The array has to
  // start sorted for next_permutation to reach every order.
  int order[3] = {1, 2, 3};
  do {
    for (int reversed = 0; reversed < 8; ++reversed) {
      Spline others[3];
      for (int i = 0; i < 3; ++i) {
        others[i] = Spline(nq_copy(sides[order[i]]));
        // Bit i turns the curve in slot i and not a particular side, so over the loop each side
        // comes up both ways.
        if (reversed >> i & 1) nq_bs_rev_dir(others[i]);
      }
      Surface s(nq_srf_4bs(sides[0], others[0], others[1], others[2]));
      ASSERT_TRUE(s);
      EXPECT_LT(distance(s, expected), 1e-12);
    }
  } while (std::next_permutation(order, order + 3));
  for (nq_spline* s : sides) nq_db_bs(s);
}

TEST(SurfaceBuilding, BoundariesWithWeightsAndPoints) {
  // A quarter of a disc: an arc, two radii and a point.
  Spline arc(nq_bs_carc_ang(O, Z, 2, X, 0, pi / 2, 3));
  const double A[3] = {2, 0, 0}, B[3] = {0, 2, 0};
  Spline a(nq_bs_line_2pt(A, O, 3)), b(nq_bs_line_2pt(B, O, 3));
  // The radius from the far end of the arc is passed first, so the search has to swap the two. The
  // weights of the arc differ in shape from the constant ones of the point opposite, which leads
  // Side to multiply both curves by each other's weights.
  Surface s(nq_srf_4bs(arc, b, a, nullptr));
  ASSERT_TRUE(s);
  // Only the upper end of v shrinks to a point.
  EXPECT_EQ(s->polev, 2);
  EXPECT_EQ(s->poleu, 0);
  double d[4], P[3], Q[3];
  nq_domain(s, d);
  for (double f : {0.0, 0.2, 0.7, 1.0}) {
    nq_eval2_0(d[0] + f * (d[2] - d[0]), d[1], s, P);
    nq_eval1_0(f * pi / 2, arc, Q);
    EXPECT_LT(nq_v_dist(P, Q, 3), 1e-13) << "the arc stays exact";
    // The side at the lower end of u must be the radius on the x axis, from (2, 0, 0) to the
    // origin; with the radii exchanged y would not vanish.
    nq_eval2_0(d[0], d[1] + f * (d[3] - d[1]), s, P);
    EXPECT_NEAR(P[1], 0, 1e-13);
  }
}

TEST(SurfaceBuilding, OffsetsWithinTolerance) {
  const double C[3] = {1, 0, 0};
  Surface sphere(nq_srf_sph(C, 3, nullptr));
  Surface bump(nq_get_bi_Bez(5, 5, 0, 0, 3));  // it strays most near a corner
  int i = 0;
  // The 6 by 6 points form a flat grid with a spacing of 3, except that the inner neighbour of the
  // last corner is raised to 4. That gives a patch of one span whose curvature is very uneven.
  for (nq_snd* row = bump->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j) {
      node->crd[0] = 3 * i;
      node->crd[1] = 3 * j;
      node->crd[2] = i == 4 && j == 4 ? 4 : 0;
    }
  }
  const struct {
    const nq_surface* base;
    double d, tol;
  } cases[] = {{sphere, 0.5, 1e-4}, {bump, 0.1, 1e-3}};
  for (const auto& c : cases) {
    int err = 1;
    Surface s(nq_srf_offset(c.base, c.d, c.tol, 0, &err));
    EXPECT_EQ(err, 0);
    double d[4], P[3], Q[3], N[3];
    nq_domain(s, d);
    for (int i = 0; i <= 50; ++i)
      for (int j = 0; j <= 50; ++j) {
        const double u = d[0] + i * (d[2] - d[0]) / 50, v = d[1] + j * (d[3] - d[1]) / 50;
        nq_eval2_0(u, v, s, P);
        // The expected point comes from the base at the same parameters, so this checks that the
        // offset keeps the parametrization as well as the shape.
        nq_eval2_0normal(u, v, c.base, 1, Q, N);
        nq_V_peq(c.d, N, Q, 3);
        // Stops at the first miss, as 2601 samples for each surface could otherwise fill the log.
        ASSERT_LT(nq_v_dist(P, Q, 3), c.tol);
      }
  }
}

// Also its seam stays smooth then.
TEST(SurfaceBuilding, OffsetsOfRoundShapesAreExact) {
  const double A[3] = {5, 0, 0}, B[3] = {5, 0, 9}, C[3] = {8, 0, 9};
  // A full turn about Z: A to B is parallel to the axis and gives a cylinder, A to C leans
  // outwards and gives a cone.
  const auto turned = [&](const double* from, const double* to) {
    const Spline line(nq_bs_line_2pt(from, to, 3));
    return nq_srf_rev_seg_fit(line, O, Z, 0, 2 * pi, 0, 0, nullptr);
  };
  const Surface shapes[] = {Surface(turned(A, B)), Surface(turned(A, C)),
                            Surface(nq_srf_sph(O, 5, nullptr)),
                            Surface(nq_srf_tor(O, Z, 5, 2, nullptr)), Surface(nq_srf_pln(O, A, B))};
  for (const Surface& s : shapes) {
    const Surface pushed(nq_srf_offset(s, 0.7, 1e-3, 0, nullptr));
    // An exact offset needs no more spans than its base; refinement towards the tolerance would
    // add some.
    EXPECT_EQ(pushed->nsu * pushed->nsv, s->nsu * s->nsv);
    double d[4], P[3], Q[3], N[3], M[3];
    nq_domain(s, d);
    for (double f : {0.0, 0.03, 0.2, 0.61, 0.9})
      for (double g : {0.02, 0.33, 0.85, 1.0}) {
        // v starts right on the seam with f = 0, and u reaches the upper end with g = 1, which is
        // a pole on the sphere.
        const double u = std::lerp(d[0], d[2], g), v = std::lerp(d[1], d[3], f);
        nq_eval2_0normal(u, v, s, 1, P, N);
        nq_eval2_0normal(u, v, pushed, 1, Q, M);
        nq_V_peq(0.7, N, P, 3);
        // Points and normals are judged together, since a kink at the seam would show in the
        // normals first.
        EXPECT_LT(nq_v_dist(P, Q, 3) + nq_v_dist(M, N, 3), 1e-12);
      }
  }
}

TEST(SurfaceBuilding, StripBeyondAnEdge) {
  for (int rat : {0, 1})
    for (int edge : {1, 3}) {
      Surface s = surface({3, 3, 1, rat, 0}, {3, 2, 1, 0, 0});
      Surface strip(nq_srf_edge_dir(s, edge, 0.5));
      ASSERT_TRUE(strip);
      double d[4], e[4], length = 0;
      nq_domain(s, d);
      nq_domain(strip, e);
      // Edge 1 is the upper end of u and edge 3 the lower one. The strip goes on in u from the
      // value at the edge, so its far side is its own upper or lower end.
      const double u = edge == 1 ? d[2] : d[0], beyond = edge == 1 ? e[2] : e[0];
      for (int j = 0; j <= 20; ++j) {
        const double v = d[1] + j * (d[3] - d[1]) / 20;
        double P[3], Q[3], N[3], M[3], far[3];
        nq_eval2_0normal(u, v, s, 1, P, N);
        nq_eval2_0normal(u, v, strip, 1, Q, M);
        EXPECT_LT(nq_v_dist(P, Q, 3), 1e-12);
        // A product of one between unit normals means that the strip leaves the surface without a
        // kink.
        EXPECT_NEAR(nq_v_dot(N, M, 3), 1, 1e-9);
        nq_eval2_0(beyond, v, strip, far);
        // Adds up the mean over 21 rulings. Only this mean is held to 0.5 within a tenth, not each
        // single width.
        length += nq_v_dist(far, Q, 3) / 21;
      }
      EXPECT_NEAR(length, 0.5, 0.05);
    }
}

TEST(SurfaceBuilding, StripAlongAClosedCurve) {
  // A curve that leaves its plane, so that a frame carried around it comes back twisted.
  Spline c(nq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 12, 0, 2, 0));
  int i = 0;
  for (nq_cnd* node = c->first; node; node = node->next, ++i) {
    // The angle repeats after twelve points: point 12 takes the place of point 0 and so on, which
    // closes the curve.
    const double a = i % 12 * pi / 6;
    node->crd[0] = 10 * std::cos(a);
    node->crd[1] = 10 * std::sin(a);
    node->crd[2] = 4 * std::sin(2 * a) + 2 * std::cos(3 * a);
  }
  Surface s(nq_srf_parallel_ruled_srf(c, 1, 0, 0));
  ASSERT_TRUE(s);
  // Both rails must close, so the ruling has to come back to its first direction despite the
  // twist.
  EXPECT_EQ(s->formu, 1);
  double d[4];
  nq_domain(s, d);
  for (int k = 0; k <= 50; ++k) {
    const double u = d[0] + k * (d[2] - d[0]) / 50;
    double P[3], Q[3], C[3], T[3], ruling[3];
    nq_eval1_1(u, c, C, T);
    nq_eval2_0(u, d[1], s, P);
    nq_eval2_0(u, d[3], s, Q);
    EXPECT_LT(nq_v_dist(P, C, 3), 1e-12);
    nq_V_AmB(Q, P, ruling, 3);
    EXPECT_NEAR(nq_v_len(ruling, 3), 1, 1e-4);
    // Dividing by the length of T leaves the part of the ruling along the curve, which must vanish
    // for a ruling perpendicular to it.
    EXPECT_NEAR(nq_v_dot(ruling, T, 3) / nq_v_len(T, 3), 0, 1e-4);
  }
}

}  // namespace
