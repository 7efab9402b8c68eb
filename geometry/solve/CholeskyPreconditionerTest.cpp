/*
 * Checks the complete Cholesky factor on systems whose answer is known. One test multiplies a
 * made-up x by grid matrices of several sizes and wants x back from the factor; the other takes a
 * singular matrix, which the factor has to get through without a pivot for each direction.
 */
#include <gtest/gtest.h>

#include <random>

#include "geometry/solve/CholeskyPreconditioner.h"
#include "krLinear/tolerances.h"

namespace krGeom {
namespace {

// Adds the square of x[i] - x[j] to the matrix's quadratic form. With i equal to j the four
// additions cancel.
void link(SparseMatrix& a, int i, int j) {
  a.addToElement(i, i, 1);
  a.addToElement(j, j, 1);
  a.addToElement(i, j, -1);
  a.addToElement(j, i, -1);
}

// A sheet, some unknowns that hang on nothing, and links across.
SparseMatrix makeMatrix(int side, int numAlone, int numLinks) {
  SparseMatrix a(side * side + numAlone);
  for (int i = 0; i < a.size(); ++i) a.addToElement(i, i, 0.01);
  for (int i = 0; i < side * side; ++i) {
    if (i % side) link(a, i, i - 1);
    if (i >= side) link(a, i, i - side);
  }
  std::mt19937 random(1);
  // Side 0 comes with no links, so the remainder by 0 is not taken.
  for (int i = 0; i < numLinks; ++i) link(a, random() % (side * side), 0);
  return a;
}

TEST(CholeskyPreconditioner, InvertsTheMatrix) {
  for (const int side : {0, 1, 2, 7, 40}) {
    const SparseMatrix a = makeMatrix(side, side * side / 3, side);
    const CholeskyPreconditioner inverse(a);
    ASSERT_TRUE(inverse.isValid());
    NVector x(a.size()), b(a.size()), solution(a.size());
    for (int i = 0; i < a.size(); ++i) x[i] = i % 13 - 5;
    a.getMatrixTimesVector(x, b);
    inverse.applyInverse(b, solution);
    for (int i = 0; i < a.size(); ++i) ASSERT_NEAR(solution[i], x[i], 1e-9) << side;
  }
}

TEST(CholeskyPreconditioner, PassesOverSingularDirections) {
  SparseMatrix a(3);
  link(a, 0, 1);  // leaves their sum open, and the third unknown
  const CholeskyPreconditioner inverse(a);
  NVector b(3), x(3);
  b[0] = 1, b[1] = -1;
  inverse.applyInverse(b, x);
  EXPECT_NEAR(x[0] - x[1], 1, 1e-12);
  EXPECT_EQ(x[2], 0);
}

}  // namespace
}  // namespace krGeom
