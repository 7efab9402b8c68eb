/*
 * Tests the solver in two ways. Small systems worked out by hand pin down the status of each call
 * and the x it ends with, including the ways to fail; a grid of 1600 unknowns then shows that the
 * three kinds of preconditioning converge, and that the incomplete factor saves steps. The small
 * ones go through run, which builds the matrix, picks the preconditioner and collects the codes.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "geometry/solve/ConjugateGradient.h"
#include "krLinear/tolerances.h"

namespace krGeom {
namespace {

// Also the index into the step counts of LargerSystems, so the values must stay 0 to 2.
enum Kind { kPlain, kDiagonal, kCholesky };

struct Steps {
  std::vector<ConjugateGradient::StatusCode> codes;
  std::vector<double> x;
};

// Solves from 0 for at most 10 steps.
Steps run(const std::vector<std::vector<double>>& a, const std::vector<double>& b, Kind kind) {
  const int n = int(b.size());
  ConjugateGradient solver(n);
  NVector right(n);
  for (int i = 0; i < n; ++i) {
    right[i] = b[i];
    for (int j = 0; j < n; ++j) {
      // Zeros are left out because the incomplete factor takes its pattern from the elements that
      // are present.
      if (a[i][j] != 0) solver.A().addToElement(i, j, a[i][j]);
    }
  }
  if (kind == kDiagonal) solver.initDiagonalPreconditioner();
  if (kind == kCholesky) solver.initIncompleteCholeskyPreconditioner();
  solver.initialize(right, NVector(n));
  Steps result;
  do {
    result.codes.push_back(solver.iterate(1e-8, krLinear::epsilonTol).code());
  } while (result.codes.back() == ConjugateGradient::kRunning && result.codes.size() < 10);
  result.x.assign(solver.x().data(), solver.x().data() + n);
  return result;
}

TEST(ConjugateGradient, Outcomes) {
  using CG = ConjugateGradient;
  // From b = (1, 0, 1) the first step has length 2 / 4 and gives (0.5, 0, 0.5). The next direction
  // is (0.5, 1, 0.5) with length 1, which gives (1, 1, 1); the third call sees it. The incomplete
  // factor loses no fill on a chain, so it is exact and one step is enough.
  const std::vector<std::vector<double>> chain{{2, -1, 0}, {-1, 2, -1}, {0, -1, 2}};
  const struct {
    const char* name;
    std::vector<std::vector<double>> a;
    std::vector<double> b;
    Kind kind;
    // One for each call, the last being the one that ended it.
    std::vector<CG::StatusCode> codes;
    // Where a run fails this is the x it leaves: -1 for the negative matrix, whose first step is
    // still taken, and the start for the singular and the broken one, which stop before moving.
    std::vector<double> x;
  } cases[] = {
      {"identity", {{1, 0}, {0, 1}}, {1, 2}, kPlain, {CG::kRunning, CG::kConverged}, {1, 2}},
      {"steps count first", {{4}}, {8}, kPlain, {CG::kRunning, CG::kMaxIterations}, {2}},
      {"nothing to do", {{1, 0}, {0, 1}}, {0, 0}, kPlain, {CG::kConverged}, {0, 0}},
      {"negative", {{-1, 0}, {0, 1}}, {1, 0}, kPlain, {CG::kNotPositiveDefinite}, {-1, 0}},
      {"singular", {{1, 1}, {1, 1}}, {1, -1}, kPlain, {CG::kCurvatureBreakdown}, {0, 0}},
      {"chain", chain, {1, 0, 1}, kPlain, {CG::kRunning, CG::kRunning, CG::kConverged}, {1, 1, 1}},
      {"small numbers",
       chain,
       {1e-8, 0, 1e-8},
       kPlain,
       {CG::kRunning, CG::kRunning, CG::kConverged},
       {1e-8, 1e-8, 1e-8}},
      {"by the diagonal",
       chain,
       {1, 0, 1},
       kDiagonal,
       {CG::kRunning, CG::kRunning, CG::kConverged},
       {1, 1, 1}},
      {"exact factor", chain, {1, 0, 1}, kCholesky, {CG::kRunning, CG::kConverged}, {1, 1, 1}},
      // The factor's second pivot is the root of -3.
      {"broken factor",
       {{1, 2, 0}, {2, 1, 0}, {0, 0, 1}},
       {1, 1, 1},
       kCholesky,
       {CG::kMaxIterations},
       {0, 0, 0}},
  };
  for (const auto& c : cases) {
    const Steps result = run(c.a, c.b, c.kind);
    EXPECT_EQ(result.codes, c.codes) << c.name;
    for (size_t i = 0; i < c.x.size(); ++i) EXPECT_NEAR(result.x[i], c.x[i], 1e-12) << c.name;
  }
}

// A grid's Laplacian with a little on the diagonal.
TEST(ConjugateGradient, LargerSystems) {
  constexpr int kSide = 40, n = kSide * kSide;
  int steps[3];
  for (const Kind kind : {kPlain, kDiagonal, kCholesky}) {
    ConjugateGradient solver(n);
    NVector b(n);
    for (int i = 0; i < n; ++i) {
      b[i] = std::sin(i);
      // From 0.01 to 0.61, so the rows differ and the diagonal preconditioner does more than scale
      // the whole system.
      solver.A().addToElement(i, i, 0.01 + (i % 7) * 0.1);
      for (const int j : {i + 1, i + kSide}) {
        if (j >= n || (j == i + 1 && j % kSide == 0)) continue;
        solver.A().addToElement(i, i, 1);
        solver.A().addToElement(j, j, 1);
        solver.A().addToElement(i, j, -1);
        solver.A().addToElement(j, i, -1);
      }
    }
    if (kind == kDiagonal) solver.initDiagonalPreconditioner();
    if (kind == kCholesky) solver.initIncompleteCholeskyPreconditioner();
    solver.initialize(b, NVector(n));
    ConjugateGradient::Status status = ConjugateGradient::kRunning;
    while (!status.isDone()) status = solver.iterate(1e-10, 1e-30);
    EXPECT_EQ(status.code(), ConjugateGradient::kConverged);
    // Computed from x itself, whereas the convergence value below comes from the residual carried
    // along by the steps.
    EXPECT_LT(solver.getResidualInfinityNorm(), 1e-8);
    EXPECT_LE(solver.getConvergenceValue(), 1e-10);
    steps[kind] = solver.getIteration();
  }
  EXPECT_LT(steps[kCholesky], steps[kPlain] / 2);
}

}  // namespace
}  // namespace krGeom
