#include <numeric>
#include <vector>

#include "nq/nq_vector.h"

void nq_V_basis_3d(const double* N, double* E1, double* E2) {
  double unit[3];
  nq_V_unit_eps(N, unit, 3, 0);
  int least = 0;  // the axis that N is farthest from
  for (int i = 1; i < 3; ++i)
    if (std::abs(unit[i]) < std::abs(unit[least])) least = i;
  double axis[3] = {};
  axis[least] = 1;
  nq_V_AxB(axis, unit, E1);
  nq_V_unit_eps(E1, E1, 3, 0);
  nq_V_AxB(unit, E1, E2);
}

void nq_V_rotate_3d(const double* A, const double* axis, double angle, double* R) {
  const double c = std::cos(angle), s = std::sin(angle), along = (1 - c) * nq_v_dot(A, axis, 3);
  double across[3];
  nq_V_AxB(axis, A, across);
  for (int i = 0; i < 3; ++i) R[i] = c * A[i] + s * across[i] + along * axis[i];
}

int nq_q_3pt_colin(const double* P0, const double* P1, const double* P2, int n, int* colin) {
  // The distance of each point from the line through the two that are farthest apart.
  const double* P[3] = {P0, P1, P2};
  int far = 0;
  for (int i = 1; i < 3; ++i)
    if (nq_v_dist2(P[i], P[(i + 1) % 3], n) > nq_v_dist2(P[far], P[(far + 1) % 3], n)) far = i;
  const double *A = P[far], *B = P[(far + 1) % 3], *C = P[(far + 2) % 3];
  const double length2 = nq_v_dist2(A, B, n);
  double dot = 0;
  for (int i = 0; i < n; ++i) dot += (C[i] - A[i]) * (B[i] - A[i]);
  const double s = length2 > 0 ? dot / length2 : 0;
  double gap2 = 0;
  for (int i = 0; i < n; ++i) {
    const double d = C[i] - A[i] - s * (B[i] - A[i]);
    gap2 += d * d;
  }
  *colin = gap2 <= NQ_tol_dist2;
  return 0;
}

int nq_slv_2x2(double a11, double a12, double a21, double a22, double b1, double b2, double* x,
               double* y) {
  const double determinant = a11 * a22 - a12 * a21;
  const double size = std::hypot(a11, a12) * std::hypot(a21, a22);
  *x = *y = 0;
  if (!(std::abs(determinant) > NQ_tol_mach10 * size)) return 0;
  *x = (b1 * a22 - b2 * a12) / determinant;
  *y = (a11 * b2 - a21 * b1) / determinant;
  return 1;
}

namespace {

// Gauss elimination with partial pivoting on n rows of `width` values, the first n of them the
// matrix; the rest become the solutions. False when the matrix is singular.
bool eliminate(int n, int width, double** rows) {
  double size = 0;
  for (int i = 0; i < n; ++i)
    for (int j = 0; j < n; ++j) size = std::max(size, std::abs(rows[i][j]));
  for (int k = 0; k < n; ++k) {
    int pivot = k;
    for (int i = k + 1; i < n; ++i)
      if (std::abs(rows[i][k]) > std::abs(rows[pivot][k])) pivot = i;
    if (!(std::abs(rows[pivot][k]) > NQ_tol_mach * size)) return false;
    std::swap(rows[k], rows[pivot]);
    for (int i = 0; i < n; ++i) {
      if (i == k) continue;
      const double f = rows[i][k] / rows[k][k];
      if (f == 0) continue;
      for (int j = k; j < width; ++j) rows[i][j] -= f * rows[k][j];
    }
  }
  for (int k = 0; k < n; ++k)
    for (int j = n; j < width; ++j) rows[k][j] /= rows[k][k];
  return true;
}

}  // namespace

int nq_slv_nxn(int n, double** A, double* b, double* x) {
  const int width = n + 1;
  std::vector<double> values(size_t(n) * width);
  std::vector<double*> rows(n);
  for (int i = 0; i < n; ++i) {
    rows[i] = &values[size_t(i) * width];
    std::copy_n(A[i], n, rows[i]);
    rows[i][n] = b[i];
  }
  if (!eliminate(n, width, rows.data())) {
    std::fill_n(x, n, 0.0);
    return 0;
  }
  for (int i = 0; i < n; ++i) x[i] = rows[i][n];
  return 1;
}

int nq_slv_eqn3(const double A[3][3], const double b[3], double x[3]) {
  double values[3][4];
  double* rows[3] = {values[0], values[1], values[2]};
  for (int i = 0; i < 3; ++i) {
    std::copy_n(A[i], 3, values[i]);
    values[i][3] = b[i];
  }
  const bool solved = eliminate(3, 4, rows);
  for (int i = 0; i < 3; ++i) x[i] = solved ? rows[i][3] : 0;
  return solved ? 0 : 1;
}

int nq_M_inv(int n, double** A, double** R) {
  std::vector<double> values(size_t(n) * 2 * n);
  std::vector<double*> rows(n);
  for (int i = 0; i < n; ++i) {
    rows[i] = &values[size_t(i) * 2 * n];
    std::copy_n(A[i], n, rows[i]);
    rows[i][n + i] = 1;
  }
  if (!eliminate(n, 2 * n, rows.data())) return 1;
  for (int i = 0; i < n; ++i) std::copy_n(rows[i] + n, n, R[i]);
  return 0;
}

double nq_binom(int n, int k) {
  if (k < 0 || k > n) return 0;
  k = std::min(k, n - k);
  double b = 1;
  for (int i = 1; i <= k; ++i) b = std::round(b * (n - k + i) / i);
  return b;
}

double nq_pow(double a, int k) {
  double result = 1;
  for (unsigned left = k < 0 ? -unsigned(k) : k; left; left >>= 1, a *= a)
    if (left & 1) result *= a;
  return k < 0 ? 1 / result : result;
}

int nq_x_ray_ray(const double* P1, const double* D1, const double* P2, const double* D2, double* t1,
                 double* t2) {
  // The connection must be perpendicular to both directions.
  double d[3];
  nq_V_AmB(P2, P1, d, 3);
  const double a = nq_v_dot(D1, D1, 3), b = nq_v_dot(D1, D2, 3), c = nq_v_dot(D2, D2, 3);
  const double determinant = a * c - b * b;
  *t1 = *t2 = 0;
  if (!(determinant > NQ_tol_mach10 * a * c)) return 0;
  const double e = nq_v_dot(D1, d, 3), f = nq_v_dot(D2, d, 3);
  *t1 = (e * c - f * b) / determinant;
  *t2 = (e * b - f * a) / determinant;
  return 1;
}
