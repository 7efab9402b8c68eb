/*
 * Solves systems with random graph matrices and a grid with a hub, and checks the error, the
 * refusals and the size of the factor. Each random test seeds its own generator and passes it on
 * to makeLaplacian, so its matrices repeat, but a draw added early changes those after it.
 * residual puts the solution back into the matrix, so no exact solution need be known.
 */
#include <gtest/gtest.h>

#include <random>

#include "geometry/solve/EliminationOrder.h"
#include "geometry/solve/SparseFactor.h"

namespace krGeom {
namespace {

// The weights of a random graph, which make a positive definite matrix with a little added.
SparseMatrix makeLaplacian(int n, int numEdges, double added, std::mt19937& random) {
  SparseMatrix a(n);
  for (int i = 0; i < n; ++i) a.addToElement(i, i, added);
  for (int k = 0; k < numEdges; ++k) {
    const int i = int(random() % n), j = k % 3 ? int(random() % n) : (i + 1) % n;
    const double weight = 0.1 + random() % 10;
    if (i == j) continue;
    // An edge adds nothing to the sum of a row, so each row sums to the added value. With 0 added,
    // the vector of ones is mapped to about 0 and the matrix is singular.
    a.addToElement(i, j, -weight);
    a.addToElement(j, i, -weight);
    a.addToElement(i, i, weight);
    a.addToElement(j, j, weight);
  }
  return a;
}

double residual(const SparseMatrix& a, const NVector& x, const NVector& b) {
  NVector r(b.size());
  a.getVectorMinusMatrixTimesVector(b, x, r);
  return r.infinityNorm();
}

TEST(SparseFactor, SolvesRandomSystems) {
  std::mt19937 random(1);
  for (const int n : {1, 2, 3, 7, 30, 200, 900}) {
    for (const int density : {0, 1, 3}) {
      const SparseMatrix a = makeLaplacian(n, density * n, 0.5, random);
      SparseFactor factor;
      ASSERT_TRUE(factor.factorize(a)) << n;
      NVector b(n);
      Array<krLinear::Vector> three(n);
      for (int i = 0; i < n; ++i) {
        b[i] = random() % 100 - 50.0;
        three[i] = {1, b[i], -b[i]};
      }
      NVector x = b;
      factor.solve(x);
      factor.solve(three);
      EXPECT_LT(residual(a, x, b), 1e-10) << n << " rows";
      // Equality is exact: both solutions run through the same template, so a Vector must round
      // each step as a double does.
      for (int i = 0; i < n; ++i) EXPECT_EQ(three[i].y, x[i]);
    }
  }
}

TEST(SparseFactor, RefusesWhatIsNotPositiveDefinite) {
  std::mt19937 random(1);
  SparseFactor factor;
  EXPECT_TRUE(factor.factorize(makeLaplacian(50, 200, 1, random)));
  EXPECT_FALSE(factor.factorize(makeLaplacian(50, 200, 0, random)));  // singular
  // The failure has also cleared the factor of the matrix before.
  EXPECT_EQ(factor.size(), 0);
  SparseMatrix a(2);
  a.addToElement(0, 0, 1);
  a.addToElement(1, 1, std::nan(""));
  EXPECT_FALSE(factor.factorize(a));
  SparseMatrix oneSided = makeLaplacian(50, 200, 1, random);
  // The diagonal was added first, so index 1 is an element beside it, whose counterpart stays.
  oneSided.row(7).erase(oneSided.row(7).begin() + 1);
  EXPECT_FALSE(factor.factorize(oneSided));
  EXPECT_TRUE(factor.factorize(SparseMatrix(0)));
}

// A hub that all others touch must not make this slow.
TEST(EliminationOrder, KeepsGridsAndHubsSparse) {
  // The hub has 3600 neighbours, above the limit of about 10 * sqrt(3601) = 600, so it is ordered
  // last without entering the degree lists.
  const int n = 60;
  SparseMatrix a(n * n + 1);
  const auto join = [&](int i, int j) {
    a.addToElement(i, j, -1);
    a.addToElement(j, i, -1);
  };
  for (int i = 0; i < n * n; ++i) {
    if (i % n) join(i, i - 1);
    if (i >= n) join(i, i - n);
    join(i, n * n);
    // At most four grid neighbours and the hub make 5, less than 6, so the diagonal dominates.
    a.addToElement(i, i, 6);
  }
  a.addToElement(n * n, n * n, 6 * n * n);
  SparseFactor factor;
  ASSERT_TRUE(factor.factorize(a));
  EXPECT_LT(factor.numBytesUsed() / sizeof(double), 35 * n * n);  // row by row it would be 60
}

}  // namespace
}  // namespace krGeom
