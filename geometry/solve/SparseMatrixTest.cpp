/*
 * Checks the sparse matrix against results small enough to work out by hand. Most cases go through
 * two helpers: makeMatrix fills a matrix from a list written row by row, and dense reads one back
 * in the same order, so both sides of a comparison look like the matrix on paper. The chain matrix
 * is shared and const, while the other matrices are built inside their tests. Exact comparison of
 * doubles works because nearly all the inputs are small whole numbers.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>

#include "geometry/solve/SparseMatrix.h"

namespace krGeom {
namespace {

// The position in the list gives the place: with n = 3 the sixth value has i = 5 and goes to row
// 1, column 2. Zeros are skipped, since adding one would store it and change nnz and the row
// lengths.
SparseMatrix makeMatrix(int n, std::initializer_list<double> values) {
  SparseMatrix m(n);
  int i = 0;
  for (const double value : values) {
    if (value != 0) m.addToElement(i / n, i % n, value);
    ++i;
  }
  return m;
}

std::vector<double> dense(const SparseMatrix& m) {
  std::vector<double> values;
  for (int i = 0; i < m.size() * m.size(); ++i) {
    values.push_back(m.getElement(i / m.size(), i % m.size()));
  }
  return values;
}

// Its rows sum to 1, 0 and 1, which is just enough for isMMatrix: none is negative and not all are
// 0.
const SparseMatrix kChain = makeMatrix(3, {2, -1, 0, -1, 2, -1, 0, -1, 2});

TEST(SparseMatrix, Elements) {
  SparseMatrix m(3);
  m.addToElement(1, 2, 4);
  // Goes into the element that is already there, 4 - 1 = 3, so nnz counts two elements and not
  // three.
  m.addToElement(1, 2, -1);
  m.addToElement(1, 0, 0);  // stored all the same
  EXPECT_EQ(m.nnz(), 2);
  EXPECT_EQ(m.getElement(1, 2), 3);
  EXPECT_EQ(m.getElement(2, 1), 0);
  double value = 7;
  EXPECT_TRUE(m.getElement(1, 0, value));
  EXPECT_EQ(value, 0);
  EXPECT_FALSE(m.getElement(0, 0, value));
  m.setToZero(2);
  EXPECT_EQ(m.size(), 2);
  EXPECT_EQ(m.nnz(), 0);
}

TEST(SparseMatrix, Kinds) {
  // The near misses differ by 5e-7 and 2e-6, on either side of the tolerance of 1e-6. The
  // unsymmetric ones still count as positive definite because only the upper part is read.
  const struct {
    const char* name;
    SparseMatrix m;
    bool symmetric, mMatrix, lower, upper, positive;
  } cases[] = {
      {"chain", kChain, true, true, false, false, true},
      {"rows sum to 0", makeMatrix(2, {1, -1, -1, 1}), true, false, false, false, false},
      {"not definite", makeMatrix(2, {1, 2, 2, 1}), true, false, false, false, false},
      {"nearly symmetric", makeMatrix(2, {1, .1, .1000005, 1}), true, false, false, false, true},
      {"not symmetric", makeMatrix(2, {1, .1, .100002, 1}), false, false, false, false, true},
      {"diagonal", makeMatrix(2, {1, 0, 0, 2}), true, true, true, true, true},
      {"lower", makeMatrix(2, {1, 0, -1, 2}), false, true, true, false, true},
      {"empty", SparseMatrix(0), true, false, true, true, true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.m.isSymmetric(), c.symmetric) << c.name;
    EXPECT_EQ(c.m.isMMatrix(), c.mMatrix) << c.name;
    EXPECT_EQ(c.m.isLowerTriangular(), c.lower) << c.name;
    EXPECT_EQ(c.m.isUpperTriangular(), c.upper) << c.name;
    EXPECT_EQ(c.m.isPositiveDefinite(), c.positive) << c.name;
  }
}

TEST(SparseMatrix, Cholesky) {
  SparseMatrix lower;
  // By hand: 4 gives 2, then 2 / 2 = 1 and 6 / 2 = 3; 5 - 1 gives 2, then (5 - 3 * 1) / 2 = 1; 19
  // - 9 - 1 = 9 gives 3.
  EXPECT_TRUE(makeMatrix(3, {4, 2, 6, 2, 5, 5, 6, 5, 19}).choleskyFactorization(lower));
  EXPECT_THAT(dense(lower), testing::ElementsAre(2, 0, 0, 1, 2, 0, 3, 1, 3));
  // The second pivot is 1 - 2 * 2 = -3. The first column, 1 and 2, stays, and nothing is left of
  // the factor before.
  EXPECT_FALSE(makeMatrix(2, {1, 2, 2, 1}).choleskyFactorization(lower));
  EXPECT_EQ(lower.nnz(), 2);
  EXPECT_EQ(lower.getElement(1, 0), 2);
}

TEST(SparseMatrix, Copies) {
  const SparseMatrix m = makeMatrix(3, {1, 2, 3, 4, 5, 6, 7, 8, 9});
  Array<int> removed(1);
  removed[0] = 1;
  SparseMatrix part;
  Remap remap;
  part.copy(m, removed, remap);
  EXPECT_THAT(dense(part), testing::ElementsAre(1, 3, 7, 9));
  EXPECT_EQ(part.row(1)[0].column, 1);  // reversed
  EXPECT_EQ(remap(1), -1);
  EXPECT_EQ(remap(2), 1);

  // Needs its size beforehand, because getUpperTriangular adds to the rows it finds.
  SparseMatrix other(3);
  m.getUpperTriangular(other);
  EXPECT_THAT(dense(other), testing::ElementsAre(1, 2, 3, 0, 5, 6, 0, 0, 9));
  m.transpose(other);
  EXPECT_THAT(dense(other), testing::ElementsAre(1, 4, 7, 2, 5, 8, 3, 6, 9));
  NVector row, column;
  m.copyRow(1, row);
  m.copyColumn(1, column);
  EXPECT_EQ(row.dot(column), 4 * 2 + 5 * 5 + 6 * 8);
}

TEST(SparseMatrix, Products) {
  NVector x(3), y(3), r(3);
  for (int i = 0; i < 3; ++i) x[i] = i + 1;
  // With x = 1, 2, 3 the product is 0, 0, 4, so x minus it is 1, 2, -1.
  kChain.getMatrixTimesVector(x, y);
  EXPECT_EQ(y[0], 0);
  EXPECT_EQ(y[2], 4);
  kChain.getVectorMinusMatrixTimesVector(x, x, r);
  EXPECT_EQ(r[2], -1);
  EXPECT_EQ(kChain.vectorDotMatrixTimesVector(x, x), 12);
  EXPECT_EQ(r.infinityNorm(), 2);
  NVector longer(37);
  double sum = 0;
  // Whole numbers this small add up exactly in any order, so dot may sum as it likes and still be
  // compared for equality.
  for (int i = 0; i < 37; ++i) sum += (longer[i] = i) * i;
  EXPECT_EQ(longer.dot(longer), sum);
}

TEST(SparseMatrix, Texts) {
  const SparseMatrix m = makeMatrix(2, {1, 0, 0, -1});
  EXPECT_STREQ(m.toMmaString().asChar(),
               "{\n{1.0000000000,0.0000000000},\n{0.0000000000,-1.0000000000}\n}");
  std::ostringstream out;
  out << m << NVector(2);
  EXPECT_EQ(out.str(),
            "SparseMatrix{\n  1.0000000000  0.0000000000\n  0.0000000000 -1.0000000000\n}(0 0 )");
  testing::internal::CaptureStdout();
  kChain.dumpRowLengths();
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "  total rows: 3  length 2: 2 rows  length 3: 1 rows");
}

}  // namespace
}  // namespace krGeom
