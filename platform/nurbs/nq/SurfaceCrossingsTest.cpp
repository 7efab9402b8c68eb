/*
 * Checks the crossings of rays and curves with surfaces, partly against tables of simple shapes
 * and partly against many generated cases whose answer is known in another way: from a net of
 * triangles, from a point the ray was aimed at, or from a formula. Hits takes the ring that a
 * search returns, lists its parameters in ring order and frees it at the end of the scope. Random
 * numbers come from generators with fixed seeds, so a failing case can be repeated. Where a tree
 * is shared between rays, it belongs to a single surface and is deleted after the last of them.
 */
#include <algorithm>
#include <numbers>

#include "nq/TestShapes.h"
#include "nq/nq_intersect.h"

namespace {

using namespace shapes;
using std::numbers::pi;

constexpr double O[3] = {}, X[3] = {1, 0, 0}, Z[3] = {0, 0, 1};

struct Hits {
  nq_csx* first = nullptr;
  // The ring is owned here, so a Hits must not be copied: both copies would free the same records.
  ~Hits() { nq_db_csxdl_eps(&first); }
  std::vector<double> t() const {
    std::vector<double> all;
    // The ring has no null at its end; the walk stops when the next record is the first one again.
    for (const nq_csx* hit = first; hit; hit = hit->next == first ? nullptr : hit->next)
      all.push_back(hit->t);
    return all;
  }
};

TEST(SurfaceCrossings, Rays) {
  int err = 0;
  Surface torus(nq_srf_tor(O, Z, 5, 2, &err)), sphere(nq_srf_sph(O, 3, &err));
  const double A[3] = {-1, -1, 2}, B[3] = {1, -1, 2}, C[3] = {-1, 1, 2};
  Surface plane(nq_srf_pln(A, B, C));
  // The expected t are in the order of the ring. The torus has radii 5 and 2 and cuts the x axis
  // at -7, -3, 3 and 7, so a ray from x = -10 meets it at t = 3, 7, 13 and 17. The whole line from
  // x = 1 with D = 2 reaches x = 3, -3, 7 and -7 at t = 1, -2, 3 and -4, sorted by distance from
  // its origin.
  const struct {
    const char* name;
    const nq_surface* s;
    double O[3], D[3];
    int line;
    std::vector<double> t;
    // The line that clings to the top needs a wider bound: beside it the torus falls away only by
    // about y^4 / 400, so it stays within 1e-5 for |y| up to about 0.25 and its t is less sharply
    // defined.
    double within = 1e-6;
  } cases[] = {
      {"through all of a torus", torus, {-10, 0, 0}, {1, 0, 0}, 0, {3, 7, 13, 17}},
      {"from its middle", torus, {0, 0, 0}, {1, 0, 0}, 0, {3, 7}},
      {"the whole line", torus, {1, 0, 0}, {2, 0, 0}, 1, {1, -2, 3, -4}},
      {"through the tube", torus, {5, 0, 9}, {0, 0, -1}, 0, {7, 11}},
      {"past it", torus, {0, 0, 9}, {0, 0, -1}, 0, {}},
      {"touching its side", torus, {7, 10, 0}, {0, -1, 0}, 0, {10}},
      {"clinging to its top", torus, {5, 10, 2}, {0, -1, 0}, 0, {10}, 1e-2},
      {"just above", torus, {5, 10, 2.01}, {0, -1, 0}, 0, {}},
      {"touching a sphere", sphere, {-9, 0, 3}, {1, 0, 0}, 0, {9}},
      {"through both poles", sphere, {0, 0, 9}, {0, 0, -1}, 0, {6, 12}},
      {"from the surface", sphere, {3, 0, 0}, {-1, 0, 0}, 0, {0, 6}},
      {"across a plane", plane, {0.5, 0.5, 0}, {0, 0, 1}, 0, {2}},
      {"across its edge", plane, {1, 0, 0}, {0, 0, 1}, 0, {2}},
      {"away from it", plane, {0.5, 0.5, 3}, {0, 0, 1}, 0, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    nq_spa_tr* tree = nullptr;
    nq_ob* spare = nullptr;
    // The first pass builds the tree and the second one uses it again; both must give the same
    // hits.
    for (int again : {0, 1}) {
      Hits hits;
      ASSERT_EQ(nq_x_ray_srf_eps(c.O, c.D, c.s, c.line, 1e-5, &tree, &spare, &hits.first), 0);
      const std::vector<double> t = hits.t();
      ASSERT_EQ(t.size(), c.t.size()) << again;
      for (size_t i = 0; i < t.size(); ++i) EXPECT_NEAR(t[i], c.t[i], c.within);
    }
    ASSERT_NE(tree, nullptr);
    nq_spa_tr_del(tree);
  }
}

TEST(SurfaceCrossings, Curves) {
  int err = 0;
  const double Y[3] = {0, 1, 0}, top[3] = {0, 0, 1.99999}, S[3] = {3, 0, 0};
  Surface sphere(nq_srf_sph(O, 2, &err));
  Surface plane(nq_srf_pln(O, X, Y));
  const double low[3] = {0.3, 0.4, -1}, high[3] = {0.3, 0.4, 1}, P[3] = {0.2, 0.5, 0},
               Q[3] = {4, 0.5, 0}, C[3] = {0.5, 0.5, 0};
  // The hits are points in space that must be found, in any order, and d is the largest distance
  // from the surface that a hit may report.
  struct Case {
    const char* name;
    Curve c;
    const nq_surface* s;
    double eps;
    std::vector<std::array<double, 3>> hits;
    double d;
  };
  // The circles of radius 2 about x = 0 and x = 3 meet at x = 1.5, where y * y = 4 - 2.25 = 1.75.
  // The line above the rim has z = 0.0705 - 0.07 = 0.0005 at x = 1, which is within its eps of
  // 1e-3 though it reaches z = 0 only beyond the rim. The wavering curve strays from the plane by
  // less than 6e-4, also within eps, so it counts as one stretch and gives its two ends.
  Case cases[] = {
      {"circle through a sphere",
       nq_crv_carc_ang(S, Z, 2, O, 0, 2 * pi, 3),
       sphere,
       1e-5,
       {{1.5, std::sqrt(1.75), 0}, {1.5, -std::sqrt(1.75), 0}},
       0},
      {"line through a plane", nq_crv_line_2pt(low, high, 3), plane, 1e-5, {{0.3, 0.4, 0}}, 0},
      {"flat crossing beside a sample that is just within eps",
       nq_crv_bs(bezier(3, {{0, 0.5, -0.0492}, {1, 0.5, 0.0508}}).release()),
       plane,
       1e-3,
       {{0.492, 0.5, 0}},
       0},
      {"flat line above the rim",
       nq_crv_bs(bezier(3, {{0, 0.5, 0.0705}, {2, 0.5, -0.0695}}).release()),
       plane,
       1e-3,
       {{1, 0.5, 0}},
       5e-4},
      {"wavers about the plane",
       nq_crv_bs(bezier(3, {{0.1, 0.5, 0}, {0.3, 0.5, 2e-3}, {0.6, 0.5, -2e-3}, {0.9, 0.5, 0}})
                     .release()),
       plane,
       1e-3,
       {{0.1, 0.5, 0}, {0.9, 0.5, 0}},
       0},
      {"end near the surface", nq_crv_line_2pt(O, top, 3), sphere, 1e-4, {{0, 0, 2}}, 1e-5},
      {"end too far", nq_crv_line_2pt(O, top, 3), sphere, 1e-6, {}, 0},
      {"lies in the plane and leaves it",
       nq_crv_line_2pt(P, Q, 3),
       plane,
       1e-5,
       {{0.2, 0.5, 0}, {1, 0.5, 0}},
       1e-5},
      {"circle touching a plane",
       nq_crv_carc_ang(high, X, 1, low, 0, 2 * pi, 3),
       plane,
       1e-5,
       {{0.3, 0.4, 0}},
       0},
      {"circle in the plane",
       nq_crv_carc_ang(C, Z, 0.2, O, 0, 2 * pi, 3),
       plane,
       1e-5,
       {{0.5 - std::sqrt(0.02), 0.5 - std::sqrt(0.02), 0}},
       0},
  };
  for (auto& c : cases) {
    SCOPED_TRACE(c.name);
    auto* h = static_cast<nq_csxh*>(nq_create(NQ_K_CSXH));
    h->crv = +c.c;
    h->srf = const_cast<nq_surface*>(c.s);
    h->eps = c.eps;
    ASSERT_EQ(nq_x_crv_srf_eps(h), 0);
    EXPECT_EQ(h->n, nq_count(h));
    for (const auto& expected : c.hits) {
      double best = HUGE_VAL;
      const nq_csx* hit = h->first;
      // Counted by n, since following next would go round the ring without end.
      for (int i = 0; i < h->n; ++i, hit = hit->next) {
        best = std::min(best, nq_v_dist(hit->P, expected.data(), 3));
        EXPECT_LE(hit->d, c.d * 1.0001);
      }
      EXPECT_LT(best, 2 * c.eps) << expected[0] << ", " << expected[1];
    }
    // A case without expected points skips the loop above, so this line is what checks it.
    EXPECT_EQ(c.hits.empty(), h->n == 0);
    nq_delete(&h);
  }
}

// As many crossings as a fine net of triangles has.
TEST(SurfaceCrossings, ALineThatTouchesOnTheRimAndGoesOnInTheTangentPlane) {
  // The edge leaves the rim y = 0 level and then bends down, about as z = -y * y / 3. The line at
  // z = 0 therefore touches at y = 0 and stays close for a while, which must still give a single
  // hit. Its parameter is the length from A, so that y = 0 lies at t = 20.
  const Spline edge = bezier(3, {{0, 0, 0}, {0, 1, 0}, {0, 2, -1}, {0, 2, -2}});
  const Surface rounding(nq_srf_extr_bs(edge, X, 1.5, 0, 1));
  const double A[3] = {1, -20, 0}, B[3] = {1, 20, 0};
  const Curve line(nq_crv_line_2pt(A, B, 3));
  nq_csxh found{{NQ_K_CSXH}, line, rounding, NQ_tol_dist, 0, nullptr};
  nq_x_crv_srf_eps(&found);
  // The ring passes to hits, which frees it; found is a plain record on the stack.
  const Hits hits{found.first};
  ASSERT_EQ(found.n, 1);
  EXPECT_NEAR(hits.first->t, 20, 1e-4);
}

TEST(SurfaceCrossings, RaysThroughWaves) {
  Surface s = surface({3, 8, 1, 0, 0}, {3, 8, 1, 0, 0}, 7);
  int i = 0;
  std::mt19937 random(3);
  // Nodes stand on a regular grid in x and y, with random heights from -2 to 1.996, which makes
  // waves that a flat ray can cross several times.
  for (nq_snd* row = s->first; row; row = row->nu, ++i) {
    int j = 0;
    for (nq_snd* node = row; node; node = node->nv, ++j)
      node->crd[0] = i, node->crd[1] = j, node->crd[2] = random() % 1000 * 0.004 - 2;
  }
  double d[4];
  nq_domain(s, d);
  const int n = 150;
  // The net has 151 by 151 points on the surface itself, joined to 45000 triangles below.
  std::vector<std::array<double, 3>> P((n + 1) * (n + 1));
  for (int a = 0; a <= n; ++a)
    for (int b = 0; b <= n; ++b)
      nq_eval2_0(d[0] + a * (d[2] - d[0]) / n, d[1] + b * (d[3] - d[1]) / n, s,
                 P[a * (n + 1) + b].data());
  nq_spa_tr* tree = nullptr;
  int rays = 0, different = 0, many = 0;
  for (; rays < 60; ++rays) {
    double A[3], D[3];
    for (int c = 0; c < 3; ++c) {
      A[c] = random() / 4294967296.0 * 10;
      D[c] = random() / 4294967296.0 * 2 - 1;
    }
    // Starts at a height between -0.5 and 0.5 and hardly climbs, so that the ray runs through the
    // waves and not over them.
    A[2] = 0.1 * A[2] - 0.5, D[2] *= 0.05;
    // Solves for the place where the line through A along D meets the plane of the triangle, as
    // weights x and y along two edges from a. It is inside when both are at least 0 and their sum
    // is at most 1. The parameter on the line is not looked at, so crossings behind A count too,
    // as they do in the search with line = 1. A parallel triangle has det = 0 and fails the
    // comparisons.
    const auto crosses = [&](const auto& a, const auto& b, const auto& c) {
      double N[3], E1[3], E2[3], R[3], S[3];
      nq_V_AmB(b.data(), a.data(), E1, 3);
      nq_V_AmB(c.data(), a.data(), E2, 3);
      nq_V_AxB(D, E2, N);
      const double det = nq_v_dot(N, E1, 3);
      nq_V_AmB(A, a.data(), R, 3);
      const double x = nq_v_dot(R, N, 3) / det;
      nq_V_AxB(R, E1, S);
      const double y = nq_v_dot(D, S, 3) / det;
      return x >= 0 && y >= 0 && x + y <= 1;
    };
    int expected = 0;
    for (int a = 0; a < n; ++a)
      for (int b = 0; b < n; ++b) {
        // The four corners of a cell, p in one row and q in the next, are split along the diagonal
        // from p[0] to q[1].
        const auto *p = &P[a * (n + 1) + b], *q = p + n + 1;
        expected += crosses(p[0], q[0], q[1]) + crosses(p[0], q[1], p[1]);
      }
    Hits hits;
    ASSERT_EQ(nq_x_ray_srf_eps(A, D, s, 1, 1e-6, &tree, nullptr, &hits.first), 0);
    different += int(hits.t().size()) != expected;
    // Counts rays with several crossings, so that the check after the loop can show that the test
    // really met such rays.
    many += expected > 1;
    for (const nq_csx* hit = hits.first; hit; hit = hit->next == hits.first ? nullptr : hit->next) {
      double Q[3];
      // P was computed on the ray and uv belongs to the surface, so the two agree only if the hit
      // lies on both.
      nq_eval2_0(hit->uv[0], hit->uv[1], s, Q);
      EXPECT_LT(nq_v_dist(Q, hit->P, 3), 1e-6);
    }
  }
  nq_spa_tr_del(tree);
  EXPECT_GT(many, 15);
  EXPECT_LE(different, 1);  // the net itself may miss a grazing ray
}

// Flat rays from all sides through a point of the rim, near a corner of a skew patch.
TEST(SurfaceCrossings, RaysThroughTheRim) {
  const Surface s(nq_get_bi_Bez(2, 2, 0, 0, 3));
  int i = 0;
  for (nq_snd* row = s->first; row; row = row->nu)
    for (nq_snd* node = row; node; node = node->nv, ++i) {
      // These are integer divisions: node 5 gets x = 1 and y = 2.
      const double x = i / 3, y = i % 3;
      node->crd[0] = x + 0.4 * (y == 1);
      node->crd[1] = x + y;
      node->crd[2] = 0.3 * x * y + 0.2 * (y == 1) - 0.3 * (x == 1);
    }
  double P[3], N[3], A[3], B[3], D[3], from[3];
  // u = 1 is the rim, and v = 0.07 puts the point close to the corner at v = 0.
  nq_eval2_0normal(1, 0.07, s, 1, P, N);
  nq_V_basis_3d(N, A, B);
  for (int k = 0; k < 100; ++k) {
    // The direction turns by 3.6 degrees at each step, a full circle in 100 steps, and leans out
    // of the tangent plane by about 4 degrees. Starting 9 D before P puts the crossing at t = 9.
    nq_V_aApbB(std::cos(0.02 * pi * k), A, std::sin(0.02 * pi * k), B, D, 3);
    nq_V_peq(0.07, N, D, 3);
    nq_V_ApbB(P, -9, D, from, 3);
    Hits hits;
    nq_x_ray_srf_eps(from, D, s, 0, 1e-5, nullptr, nullptr, &hits.first);
    EXPECT_TRUE(std::ranges::any_of(hits.t(), [](double t) { return std::abs(t - 9) < 1e-4; }))
        << k;
  }
}

// Where a flat ray crosses one side of a gutter near its crease, it is also near the other side.
TEST(SurfaceCrossings, AFlatRayBesideACreaseCrossesOnce) {
  constexpr double kRise = 0.1, kEps = 1e-3;
  const Spline profile = spline({1, 2, 1, 0, 0});
  double x = -1;
  // The nodes at x = -1, 0 and 1 form a V with its crease at x = 0.
  for (nq_cnd* node = profile->first; node; node = node->next, ++x) {
    const double P[3] = {x, kRise * std::abs(x), 0};
    nq_V_copy(P, node->crd, 3);
  }
  const Surface gutter(nq_srf_extr_bs(profile, Z, 2, 0, 2));
  for (double slope : {-0.5, -0.2, -0.13, 0.13, 0.2, 0.5})  // steeper than the sides
    for (int i = -16; i <= 16; ++i) {
      // The ray is laid so that it meets the gutter at x = at when t = 0.5. With slope 0.13 and at
      // = 0.001 it is still only 0.00026 below the other side at x = -0.001, well within kEps, and
      // that must not become a second hit.
      const double at = 0.5 * i * kEps, D[3] = {1, slope, 0},
                   from[3] = {at - 0.5, kRise * std::abs(at) - 0.5 * slope, 1};
      Hits hits;
      nq_x_ray_srf_eps(from, D, gutter, 0, kEps, nullptr, nullptr, &hits.first);
      ASSERT_EQ(hits.t().size(), 1) << slope << " at " << at;
      EXPECT_NEAR(hits.t()[0], 0.5, 1e-6) << slope << " at " << at;
    }
}

// Rays that are aimed at points of a surface, every third one on its rim, hit them.
TEST(SurfaceCrossings, AimedRays) {
  // The function gives the nodes of the net, not points of the surface, which merely follows its
  // shape. With degV = 3, node 6 is in row 1 and column 2, so v = 2 / 3.
  const auto patch = [](int degU, int degV, auto pointAt) {
    Surface s(nq_get_bi_Bez(degU, degV, 0, 0, 3));
    int i = 0;
    for (nq_snd* row = s->first; row; row = row->nu)
      for (nq_snd* node = row; node; node = node->nv, ++i) {
        const double u = double(i / (degV + 1)) / degU, v = double(i % (degV + 1)) / degV;
        std::ranges::copy(pointAt(u, v), node->crd);
      }
    return s;
  };
  const auto saddle = [](double u, double v) {
    return std::array{u, v, 0.1 * (u - 0.5) * (v - 0.5) + 0.05 * std::sin(6 * u)};
  };
  // The angle grows to 9 radians, almost one and a half turns, while the height rises by 1.
  const auto flank = [](double u, double v) {
    return std::array{(9 + v) * std::cos(9 * u), (9 + v) * std::sin(9 * u), u};
  };
  const auto bentWave = [](double u, double v) {
    return std::array{u + v * (1 - v), u + v, 0.025 * std::sin(6 * u) + 0.05 * u * v};
  };
  const struct {
    const char* name;
    Surface s;
    double eps;
  } cases[] = {{"so small that flat rays stay within eps", patch(3, 3, saddle), 0.02},
               {"flank of a screw", patch(12, 1, flank), 1e-4},
               {"wave with bent rims", patch(4, 4, bentWave), 1e-5}};
  for (const auto& c : cases) {
    // Seeded anew for each surface, so that its rays do not depend on the cases before it.
    std::mt19937 random(1);
    const auto uniform = [&] { return random() / 4294967296.0; };
    nq_spa_tr* tree = nullptr;
    int missed = 0;
    for (int i = 0; i < 1500; ++i) {
      const double u = i % 3 ? uniform() : 1, v = uniform(), turn = 2 * pi * uniform();
      double P[3], N[3], A[3], B[3], D[3], from[3];
      nq_eval2_0normal(u, v, c.s, 1, P, N);
      nq_V_basis_3d(N, A, B);
      // A unit direction in the tangent plane, tilted by 0.04 to 0.09 of the normal, makes an
      // angle of about 2 to 5 degrees with the surface. The ray starts 50 D before P, so P is at t
      // = 50.
      nq_V_aApbB(std::cos(turn), A, std::sin(turn), B, D, 3);
      nq_V_peq(0.04 + 0.05 * uniform(), N, D, 3);
      nq_V_ApbB(P, -50, D, from, 3);
      Hits hits;
      nq_x_ray_srf_eps(from, D, c.s, 0, c.eps, &tree, nullptr, &hits.first);
      missed += std::ranges::none_of(hits.t(), [&](double t) { return std::abs(t - 50) < c.eps; });
    }
    nq_spa_tr_del(tree);
    EXPECT_EQ(missed, 0) << c.name;
  }
}

// Curves that cross right in their middle, where the search halves them.
TEST(SurfaceCrossings, InTheMiddleOfCurves) {
  const Surface torus(nq_srf_tor(O, Z, 5, 2, nullptr));
  std::mt19937 random(1);
  const auto uniform = [&] { return random() / 4294967296.0; };
  for (int i = 0; i < 500; ++i) {
    double P[3];
    nq_eval2_0(2 * pi * uniform(), 2 * pi * uniform(), torus, P);
    std::vector<std::vector<double>> points(4, std::vector<double>(3));
    for (int c = 0; c < 3; ++c) {
      for (int k : {0, 1, 3}) points[k][c] = P[c] + 6 * uniform() - 3;
      // The middle of a cubic is (p0 + 3 p1 + 3 p2 + p3) / 8. Solved for p2, this brings the curve
      // through P at t = 0.5: for P = 1 and p0, p1, p3 = 0, 2, 1, p2 is 1 / 3, and (0 + 6 + 1 + 1)
      // / 8 = 1.
      points[2][c] = (8 * P[c] - points[0][c] - 3 * points[1][c] - points[3][c]) / 3;
    }
    const Spline curve = bezier(3, points);
    nq_csxh found{{NQ_K_CSXH}, curve, torus, NQ_tol_dist, 0, nullptr};
    nq_x_crv_srf_eps(&found);
    const Hits hits{found.first};
    EXPECT_TRUE(std::ranges::any_of(hits.t(), [](double t) { return std::abs(t - 0.5) < 1e-3; }))
        << i;
  }
}

// Normals of one flank of a slanting trough, z = x * x / 10 moved along, that meet the other flank.
TEST(SurfaceCrossings, FromTheSurfaceItself) {
  // The trough is moved along (x, y, z); y must not be 0, because heightAt divides by it.
  for (const auto& [x, y, z] : {std::array{100, 100, 0}, {100, -20, 20}}) {
    const Surface trough(nq_get_bi_Bez(2, 1, 0, 0, 3));
    int i = 0;
    for (nq_snd* row = trough->first; row; row = row->nu)
      for (nq_snd* node = row; node; node = node->nv, ++i) {
        // The three nodes across are at -20, 0 and 20 with heights 40, -40 and 40, which gives
        // exactly z = x * x / 10: in the middle, (40 - 80 + 40) / 4 = 0.
        const int side = i / 2 - 1, end = i % 2;
        node->crd[0] = 20 * side + x * end;
        node->crd[1] = y * end;
        node->crd[2] = (side ? 40 : -40) + z * end;
      }
    std::mt19937 random(1);
    const auto uniform = [&] { return random() / 4294967296.0; };
    int missed = 0, met = 0;
    for (int k = 0; k < 1000; ++k) {
      double P[3], N[3], uv[2];
      nq_eval2_0normal(uniform(), uniform(), trough, 1, P, N);
      // Every second ray leaves on the other side of the surface.
      if (k % 2) nq_V_neg(N, N, 3);
      // The height above the trough is a quadratic function of t, which is 0 at 0.
      const auto heightAt = [&](double t) {
        uv[1] = (P[1] + t * N[1]) / y;
        const double across = P[0] + t * N[0] - x * uv[1];
        uv[0] = (across + 20) / 40;
        return P[2] + t * N[2] - z * uv[1] - across * across / 10;
      };
      const double ahead = heightAt(1), behind = heightAt(-1);
      // For a t * t + b t, the values at 1 and -1 are a + b and a - b, so this is the other root,
      // -b / a. With 2 t * t - 6 t they are -4 and 8, and 12 / 4 = 3.
      const double expected = (behind - ahead) / (ahead + behind);
      // Called for its effect on uv, which now belongs to the expected crossing.
      heightAt(expected);
      // Leaves out crossings behind the start or close to it, and those outside the patch or
      // within 0.001 of its rim in u or v.
      if (!(expected > 0.01 && std::abs(uv[0] - 0.5) < 0.499 && std::abs(uv[1] - 0.5) < 0.499))
        continue;
      ++met;
      Hits hits;
      nq_x_ray_srf_eps(P, N, trough, 0, 1e-3, nullptr, nullptr, &hits.first);
      missed +=
          std::ranges::none_of(hits.t(), [&](double t) { return std::abs(t - expected) < 1e-3; });
    }
    // Without enough rays that meet the other flank, missing none would prove little.
    EXPECT_GT(met, 100);
    EXPECT_EQ(missed, 0) << x;
  }
}

}  // namespace
