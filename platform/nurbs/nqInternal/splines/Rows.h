#pragma once

// Rows of numbers, four at a time.

namespace nqi {

// A vector of the compiler, such as a point and what lies behind it.
using Four = double __attribute__((vector_size(32)));

inline Four loadFour(const double* P) {
  Four x;
  __builtin_memcpy(&x, P, sizeof x);
  return x;
}

// to += factor * from, for rows of n numbers that do not overlap.
inline void addMultiple(double factor, const double* from, double* to, int n) {
  int i = 0;
  for (; i + 4 <= n; i += 4) {
    const Four sum = loadFour(to + i) + factor * loadFour(from + i);
    __builtin_memcpy(to + i, &sum, sizeof sum);
  }
#pragma GCC unroll 3
  for (int rest = 0; rest < n % 4; ++rest) to[i + rest] += factor * from[i + rest];
}

}  // namespace nqi
