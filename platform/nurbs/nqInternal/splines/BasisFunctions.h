#pragma once

#include <algorithm>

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
#pragma GCC unroll 5
  for (int j = 1; j <= m; ++j) {
    const double* left = kn + m - j;
    double saved = 0;
#pragma GCC unroll 5
    for (int i = 0; i < j; ++i) {
      const double part = (right[i] - t) / (right[i] - left[i]) * row[i];
      const double rest = row[i] - part;
      row[i] = saved + part;
      saved = rest;
    }
    row[j] = saved;
    if (j < m && m - j <= k) std::copy_n(row, j + 1, N + (m - j) * width);
  }
#pragma GCC unroll 2
  for (int r = 1; r <= std::min(k, m); ++r) {
    double* D = N + r * width;
#pragma GCC unroll 2
    for (int j = m - r + 1; j <= m; ++j) {
      const double* left = kn + m - j;
      double before = 0;
#pragma GCC unroll 5
      for (int i = 0; i < j; ++i) {
        const double c = j * D[i] / (right[i] - left[i]);
        D[i] = before - c;
        before = c;
      }
      D[j] = before;
    }
  }
}

// With known numbers the loops are unrolled.
template <int M>
void basisOfDegree(const double* kn, double t, int k, double* N) {
  if (k == 0) return basisLoops(M, kn, t, 0, N);
  if (k == 1) return basisLoops(M, kn, t, 1, N);
  basisLoops(M, kn, t, 2, N);
}

inline void basis(int m, const double* kn, double t, int k, double* N) {
  if (k <= 2 && m == 3) return basisOfDegree<3>(kn, t, k, N);
  if (k <= 2 && m == 2) return basisOfDegree<2>(kn, t, k, N);
  if (k <= 2 && m == 1) return basisOfDegree<1>(kn, t, k, N);
  basisLoops(m, kn, t, k, N);
}

}  // namespace nqi
