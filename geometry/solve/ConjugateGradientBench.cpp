/*
 * Times the conjugate gradient solver against Eigen's on the same matrix and right-hand side:
 * plain, with the diagonal, and with an incomplete Cholesky factor, whose construction is timed by
 * itself. Both sides are filled by the same function. The solver is shared by all the comparisons
 * and keeps the preconditioner it was given last, so their order matters.
 */
#include <Eigen/Sparse>
#include <vector>

#include "geometry/solve/ConjugateGradient.h"
#include "tools/Compare.h"

namespace {

using krGeom::ConjugateGradient;
using krGeom::NVector;
using PeerMatrix = Eigen::SparseMatrix<double, Eigen::RowMajor>;

constexpr int kSide = 400, kSize = kSide * kSide, kSteps = 100;

// The triangulated sheet's Laplacian, seven elements a row.
template <class Add>
void fill(Add add) {
  for (int i = 0; i < kSize; ++i) {
    add(i, i, 0.001);
    for (const int j : {i + 1, i + kSide, i + kSide + 1}) {
      // Leaves out links beyond the last row and those that would wrap round a side. For i = 399
      // the neighbours 400 and 800 lie in column 0 and are skipped, while 799, straight below,
      // stays.
      if (j >= kSize || (j % kSide == 0 && j != i + kSide)) continue;
      add(i, i, 1);
      add(i, j, -1);
      add(j, j, 1);
      add(j, i, -1);
    }
  }
}

}  // namespace

int main() {
  ConjugateGradient solver(kSize);
  fill([&](int i, int j, double value) { solver.A().addToElement(i, j, value); });
  std::vector<Eigen::Triplet<double>> triplets;
  fill([&](int i, int j, double value) { triplets.emplace_back(i, j, value); });
  PeerMatrix matrix(kSize, kSize);
  matrix.setFromTriplets(triplets.begin(), triplets.end());
  NVector b(kSize), start(kSize);
  Eigen::VectorXd peerB(kSize);
  for (int i = 0; i < kSize; ++i) b[i] = peerB[i] = i % 17 - 8;

  const auto run = [&] {
    solver.initialize(b, start);
    // With tolerance 0 only a residual of exactly 0 counts as converged.
    for (int i = 0; i < kSteps; ++i) solver.iterate(0, 0);
    bench::keep(solver.x());
  };
  const auto runPeer = [&](auto& peer) {
    peer.setMaxIterations(kSteps);
    peer.setTolerance(0);
    // Timed along with the steps, as initialize is on the other side.
    peer.compute(matrix);
    const Eigen::VectorXd x = peer.solve(peerB);
    bench::keep(x);
  };
  constexpr int kHalves = Eigen::Lower | Eigen::Upper;
  Eigen::ConjugateGradient<PeerMatrix, kHalves, Eigen::IdentityPreconditioner> plain;
  bench::compare("100 steps, 160,000 unknowns", 1.3, run, [&] { runPeer(plain); });
  solver.initDiagonalPreconditioner();
  // Without a third argument Eigen takes its diagonal preconditioner.
  Eigen::ConjugateGradient<PeerMatrix, kHalves> diagonal;
  bench::compare("100 steps by the diagonal", 1.3, run, [&] { runPeer(diagonal); });

  using PeerCholesky = Eigen::IncompleteCholesky<double, Eigen::Lower, Eigen::NaturalOrdering<int>>;
  bench::compare(
      "incomplete Cholesky factor", 1.5, [&] { solver.initIncompleteCholeskyPreconditioner(); },
      [&] {
        const PeerCholesky factor(matrix);
        bench::keep(factor);
      });
  Eigen::ConjugateGradient<PeerMatrix, kHalves, PeerCholesky> cholesky;
  cholesky.compute(matrix);
  // Here run uses the factor that the comparison before has left in the solver; Eigen's was
  // computed outside the timing too.
  bench::compare("100 steps by that factor", 1.5, run, [&] {
    cholesky.setMaxIterations(kSteps);
    cholesky.setTolerance(0);
    const Eigen::VectorXd x = cholesky.solve(peerB);
    bench::keep(x);
  });
}
