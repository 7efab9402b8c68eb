#pragma once

namespace nqi {

// Basis functions of degree m over the span [kn[m - 1], kn[m]], which must not be empty, from its
// 2 m knots. N receives the values of the m + 1 functions, then k rows of derivatives.
//
// Each derivative row starts as the functions of a lower degree and is raised by differentiating
// the recursion. At the ends of a clamped span the values are exactly 0 and 1.
[[gnu::always_inline]] inline void basisLoops(int m, const double* kn, double t, int k, double* N) {
  const double* right = kn + m;
  const int width = m + 1;
  double* row = N;
  row[0] = 1;
  if (k >= m)
    for (int r = m; r <= k; ++r)
      for (int i = 0; i < width; ++i) N[r * width + i] = r == m && i == 0;
  for (int j = 1; j <= m; ++j) {
    const double* left = kn + m - j;
    double saved = 0;
    for (int i = 0; i < j; ++i) {
      const double part = (right[i] - t) / (right[i] - left[i]) * row[i];
      const double rest = row[i] - part;
      row[i] = saved + part;
      saved = rest;
    }
    row[j] = saved;
    if (m - j > 0 && m - j <= k)
      for (int i = 0; i <= j; ++i) N[(m - j) * width + i] = row[i];
  }
  for (int r = 1; r <= k && r <= m; ++r) {
    double* D = N + r * width;
    for (int j = m - r + 1; j <= m; ++j) {
      const double* left = kn + m - j;
      double before = 0;
      for (int i = 0; i < j; ++i) {
        const double c = j * D[i] / (right[i] - left[i]);
        D[i] = before - c;
        before = c;
      }
      D[j] = before;
    }
  }
}

inline void basis(int m, const double* kn, double t, int k, double* N) {
  // With known numbers the loops are unrolled.
  if (m == 3 && k == 1) return basisLoops(3, kn, t, 1, N);
  if (m == 2 && k == 1) return basisLoops(2, kn, t, 1, N);
  if (m == 3 && k == 2) return basisLoops(3, kn, t, 2, N);
  if (m == 2 && k == 2) return basisLoops(2, kn, t, 2, N);
  basisLoops(m, kn, t, k, N);
}

}  // namespace nqi
