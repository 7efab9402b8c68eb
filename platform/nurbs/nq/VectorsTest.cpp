#include <gtest/gtest.h>

#include <numbers>

#include "nq/nq_vector.h"

namespace {

TEST(Vectors, BasisAndRotation) {
  const double N[3] = {0, -3, 4}, A[3] = {1, 2, 3};
  double E1[3], E2[3], cross[3], unit[3], R[3];
  nq_V_basis_3d(N, E1, E2);
  nq_V_AxB(E1, E2, cross);
  EXPECT_EQ(nq_V_unit(N, unit, 3), 1);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(cross[i], unit[i], 1e-15);
  nq_V_rotate_3d(E1, unit, std::numbers::pi / 2, R);
  for (int i = 0; i < 3; ++i) EXPECT_NEAR(R[i], E2[i], 1e-15) << "right-handed";
  const double tiny[3] = {1e-13, 0, 0};
  EXPECT_EQ(nq_V_unit(tiny, R, 3), 0);
  EXPECT_EQ(R[0], 0);
  nq_V_AxB(A, N, R);
  EXPECT_EQ(nq_v_dot(A, R, 3), 0);
}

// The solvers differ in what they answer on success.
TEST(Solvers, SolvedAndSingular) {
  double x, y;
  EXPECT_EQ(nq_slv_2x2(1, 2, 3, 4, 5, 11, &x, &y), 1);
  EXPECT_NEAR(x, 1, 1e-15);
  EXPECT_NEAR(y, 2, 1e-15);
  EXPECT_EQ(nq_slv_2x2(1e-9, 2e-9, 1e9, 2e9, 1, 1, &x, &y), 0);
  EXPECT_EQ(x, 0);

  const double A[3][3] = {{0, 2, 0}, {1, 0, 1}, {0, 0, 4}}, b[3] = {2, 3, 8};
  const double flat[3][3] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}};
  double s[3], rows[3][3], inverse[3][3];
  double *pointers[3], *results[3];
  for (int i = 0; i < 3; ++i) {
    pointers[i] = rows[i];
    results[i] = inverse[i];
    std::copy_n(A[i], 3, rows[i]);
  }
  EXPECT_EQ(nq_slv_eqn3(A, b, s), 0);
  EXPECT_EQ(s[0] * 100 + s[1] * 10 + s[2], 112);
  EXPECT_NE(nq_slv_eqn3(flat, b, s), 0);
  EXPECT_EQ(nq_M_inv(3, pointers, results), 0);
  EXPECT_EQ(inverse[0][1], 1);
  EXPECT_EQ(inverse[1][0], 0.5);
  double right[3] = {2, 3, 8};
  EXPECT_EQ(nq_slv_nxn(3, pointers, right, s), 1);
  EXPECT_EQ(s[2], 2);
}

TEST(Solvers, LinesAndPoints) {
  const double O[3] = {}, X[3] = {2, 0, 0}, P[3] = {3, 4, 5}, Y[3] = {0, 1, 0};
  double t1, t2;
  EXPECT_EQ(nq_x_ray_ray(O, X, P, Y, &t1, &t2), 1);
  EXPECT_EQ(t1, 1.5);
  EXPECT_EQ(t2, -4);
  EXPECT_EQ(nq_x_ray_ray(O, X, P, X, &t1, &t2), 0);

  const struct {
    double P[3][2];
    int colin;
  } cases[] = {{{{0, 0}, {1, 1}, {5, 5}}, 1},
               {{{0, 0}, {0, 0}, {5, 5}}, 1},
               {{{0, 0}, {1, 1.01}, {5, 5}}, 0},
               {{{0, 0}, {1e3, 1e-6}, {2e3, 0}}, 1}};
  for (const auto& c : cases) {
    int colin;
    EXPECT_EQ(nq_q_3pt_colin(c.P[0], c.P[1], c.P[2], 2, &colin), 0);
    EXPECT_EQ(colin, c.colin);
  }
  EXPECT_EQ(nq_binom(6, 2), 15);
  EXPECT_EQ(nq_pow(0, 0), 1);
  EXPECT_EQ(nq_pow(2, -2), 0.25);
}

}  // namespace
