#pragma once

#include <algorithm>
#include <cmath>

#include "nq/nq_records.h"

// Vectors are arrays of n doubles. The output R may be one of the inputs.

inline void nq_V_copy(const double* A, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i];
}
inline void nq_V_zero(double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = 0;
}
inline void nq_V_neg(const double* A, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = -A[i];
}
inline void nq_V_mid(const double* A, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = 0.5 * (A[i] + B[i]);
}
inline void nq_V_swap(double* A, double* B, int n) { std::swap_ranges(A, A + n, B); }
inline void nq_V_ApB(const double* A, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i] + B[i];
}
inline void nq_V_AmB(const double* A, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i] - B[i];
}
inline void nq_V_aA(double a, const double* A, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = a * A[i];
}
inline void nq_V_aApB(double a, const double* A, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = a * A[i] + B[i];
}
inline void nq_V_ApbB(const double* A, double b, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i] + b * B[i];
}
inline void nq_V_AmbB(const double* A, double b, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i] - b * B[i];
}
inline void nq_V_aApbB(double a, const double* A, double b, const double* B, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = a * A[i] + b * B[i];
}
inline void nq_V_ApbBpcC(const double* A, double b, const double* B, double c, const double* C,
                         double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] = A[i] + b * B[i] + c * C[i];
}
inline void nq_V_peq(double b, const double* A, double* R, int n) {
  for (int i = 0; i < n; ++i) R[i] += b * A[i];
}
inline void nq_V_AxB(const double* A, const double* B, double* R) {
  const double x = A[1] * B[2] - A[2] * B[1], y = A[2] * B[0] - A[0] * B[2];
  R[2] = A[0] * B[1] - A[1] * B[0];
  R[0] = x;
  R[1] = y;
}

inline double nq_v_dot(const double* A, const double* B, int n) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += A[i] * B[i];
  return sum;
}
inline double nq_v_len(const double* A, int n) { return std::sqrt(nq_v_dot(A, A, n)); }
inline double nq_v_dist2(const double* A, const double* B, int n) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += (A[i] - B[i]) * (A[i] - B[i]);
  return sum;
}
inline double nq_v_dist(const double* A, const double* B, int n) {
  return std::sqrt(nq_v_dist2(A, B, n));
}
inline double nq_v_difdot(const double* A, const double* B, const double* C, int n) {
  double sum = 0;
  for (int i = 0; i < n; ++i) sum += (A[i] - B[i]) * C[i];
  return sum;
}

// 1 and the unit vector; 0 and a zero vector when the length is not above eps.
inline int nq_V_unit_eps(const double* A, double* R, int n, double eps) {
  const double length = nq_v_len(A, n);
  if (!(length > eps)) {
    nq_V_zero(R, n);
    return 0;
  }
  for (int i = 0; i < n; ++i) R[i] = A[i] / length;
  return 1;
}
inline int nq_V_unit(const double* A, double* R, int n) {
  return nq_V_unit_eps(A, R, n, NQ_tol_mach10);
}
inline int nq_V_norm(const double* A, double* R, int n) { return nq_V_unit(A, R, n); }

// 1 when all coordinates agree within NQ_tol_mach10.
inline int nq_q_V_equal(const double* A, const double* B, int n) {
  for (int i = 0; i < n; ++i)
    if (!(std::abs(A[i] - B[i]) <= NQ_tol_mach10)) return 0;
  return 1;
}
// 1 when the squared distance is below tol2.
inline int nq_q_dist2(const double* A, const double* B, double tol2, int n) {
  return nq_v_dist2(A, B, n) < tol2;
}
// 1 when the length is not above tol.
inline int nq_q_len(const double* A, double tol, int n) { return !(nq_v_len(A, n) > tol); }

// Unit vectors with E1 x E2 = unit N.
void nq_V_basis_3d(const double* N, double* E1, double* E2);
// Turns A about a unit axis, right-handed, in radians.
void nq_V_rotate_3d(const double* A, const double* axis, double angle, double* R);
// colin 1 when the points lie on a line within NQ_tol_dist; two equal points do.
int nq_q_3pt_colin(const double* P0, const double* P1, const double* P2, int n, int* colin);

// 1 solved, 0 singular (both outputs 0).
int nq_slv_2x2(double a11, double a12, double a21, double a22, double b1, double b2, double* x,
               double* y);
// 1 solved, 0 singular (x is 0); A is an array of rows.
int nq_slv_nxn(int n, double** A, double* b, double* x);
// 0 solved, non-zero singular.
int nq_slv_eqn3(const double A[3][3], const double b[3], double x[3]);
// 0 inverted, non-zero singular.
int nq_M_inv(int n, double** A, double** R);
double nq_binom(int n, int k);
double nq_pow(double a, int k);  // 0 to the 0 is 1
// 1 and the parameters of the closest points of two lines in space; 0 when they are parallel.
int nq_x_ray_ray(const double* P1, const double* D1, const double* P2, const double* D2, double* t1,
                 double* t2);
