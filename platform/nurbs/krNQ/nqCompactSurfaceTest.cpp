/*
 * Checks the compact surface against the kernel surface it is made from. The first test compares a
 * round trip, derivatives and normals; the others cover the poles of a sphere, weights that are
 * nearly equal, and one surface used by several threads with a context for each.
 */
#include <thread>

#include "krNQ/nqCompactSurface.h"
#include "nq/TestShapes.h"

namespace {

using namespace shapes;
using krNQ::nqCompactSurface;

TEST(CompactSurface, EvaluatesLikeTheKernel) {
  // Paired in u and v, with rat 0 and 1 in u, the four layouts give 32 surfaces.
  const Layout kinds[] = {{3, 4, 1, 0, 0}, {2, 3, 2, 0, 0}, {3, 5, 1, 0, 2}, {1, 2, 1, 0, 0}};
  for (Layout u : kinds)
    for (const Layout& v : kinds)
      for (int rat : {0, 1}) {
        u.rat = rat;
        Surface s = surface(u, v);
        const nqCompactSurface compact(s);
        Surface back(compact.toNQ());
        ASSERT_NE(back, nullptr);
        EXPECT_EQ(nq_compare(s, back), 0);
        EXPECT_EQ(back->formu, s->formu);
        krNQ::nqCompactSurfaceEval* context = krNQ::getSurfaceEvalCtx(compact);
        double d[4], A[6][3], B[6][3], N[2][3];
        nq_domain(s, d);
        // The 13 x 13 grid takes in both ends of the domain in u and in v.
        for (int i = 0; i <= 12; ++i)
          for (int j = 0; j <= 12; ++j) {
            const double x = d[0] + i * (d[2] - d[0]) / 12, y = d[1] + j * (d[3] - d[1]) / 12;
            nq_eval2_2(x, y, s, A[0], A[1], A[2], A[3], A[4], A[5]);
            compact.eval(context, x, y, B[0], B[1], B[2], B[3], B[4], B[5]);
            // The bound grows with the length of the vector, so that long derivatives are held to
            // a relative error.
            for (int r = 0; r < 6; ++r)
              ASSERT_LE(nq_v_dist(A[r], B[r], 3), 1e-10 * (1 + nq_v_len(A[r], 3)));
            nq_eval2_0normal(x, y, s, 1, nullptr, N[0]);
            compact.evalNormal(context, x, y, nullptr, nullptr, nullptr, N[1]);
            ASSERT_LE(nq_v_dist(N[0], N[1], 3), 1e-9);
          }
        krNQ::returnSurfaceEvalCtx(context);
      }
}

TEST(CompactSurface, PolesAndNormalsOfASphere) {
  const double C[3] = {1, 2, 3};
  int err = 0;
  Surface sphere(nq_srf_sph(C, 2, &err));
  sphere->poleu = sphere->polev = 0;  // nobody has looked yet
  nqCompactSurface s(sphere);
  double u0, u1, v0, v1, P[3], N[3];
  s.getUDomain(u0, u1);
  s.getVDomain(v0, v1);
  EXPECT_TRUE(s.atPole(u0, v0 + 0.1));
  EXPECT_TRUE(s.atPole(u1, v0));
  EXPECT_FALSE(s.atPole(0.5 * (u0 + u1), v0));
  // 1 + 2: the edges at both ends of u are points.
  EXPECT_EQ(s.poleU, 3);
  EXPECT_EQ(s.poleV, 0);
  // Both poles and a point between them. The radius is 2, so the centre plus twice the outward
  // unit normal must give the point.
  for (double u : {u0, 0.3 * u0 + 0.7 * u1, u1}) {
    EXPECT_EQ(s.evalNormal(u, v1, P, N), 0);
    for (int c = 0; c < 3; ++c) EXPECT_NEAR(P[c], C[c] + 2 * N[c], 1e-12);
  }
  Surface back(s.toNQ());
  EXPECT_EQ(back->poleu, 3);
}

TEST(CompactSurface, EqualWeights) {
  Surface plain = surface({3, 3, 1, 0, 0}, {2, 3, 1, 0, 0});
  const nqCompactSurface p(plain);
  nqCompactSurface s(p.nU, p.nV, p.degU, p.degV, 0, 0, 3, true);
  // Knot indices begin at -deg, so this is where the array starts.
  std::copy_n(p.knotsU - p.degU, p.getNumUKnots(), s.knotsU - s.degU);
  std::copy_n(p.knotsV - p.degV, p.getNumVKnots(), s.knotsV - s.degV);
  for (int i = 0; i < p.getNumUCVs(); ++i)
    for (int j = 0; j < p.getNumVCVs(); ++j)
      std::copy_n(p.cvs + i * p.strideU + j * p.strideV, 3, s.cvs + i * s.strideU + j * s.strideV);
  double P[3], Q[3];
  s.cvs[3] = 1 + 1e-9;
  p.eval(1, 1, P);
  // A weight off by 1e-9 is within 1e-8, so the result must equal that of the plain surface
  // exactly.
  s.setReallyRational(1e-8);
  s.eval(1, 1, Q);
  EXPECT_EQ(nq_v_dist(P, Q, 3), 0);
  s.cvs[3] = 2;
  s.cvs[7] = 3;
  // Without this the new weights 2 and 3 would still be left out of evaluation.
  s.modified();
  s.eval(1.2, 1, Q);
  p.eval(1.2, 1, P);
  EXPECT_GT(nq_v_dist(P, Q, 3), 1e-3);
}

TEST(CompactSurface, OneForManyThreads) {
  Surface raw = surface({3, 8, 1, 1, 0}, {3, 8, 1, 1, 0});
  const nqCompactSurface s(raw);
  const auto sum = [&] {
    krNQ::nqCompactSurfaceEval* context = krNQ::getSurfaceEvalCtx(s);
    double total = 0, P[3], N[3];
    s.setReallyRational(1e-8);
    for (int i = 0; i < 2000; ++i) {
      s.atPole(1, 1);
      // Takes 50 steps in u, from 1 to 5.9, for each of 40 in v, from 1 to 4.9.
      s.evalNormal(context, 1 + i % 50 * 0.1, 1 + i / 50 * 0.1, P, nullptr, nullptr, N);
      total += P[0] + N[1];
    }
    krNQ::returnSurfaceEvalCtx(context);
    return total;
  };
  double results[8];
  std::vector<std::thread> threads;
  for (double& result : results) threads.emplace_back([&] { result = sum(); });
  for (std::thread& t : threads) t.join();
  for (double result : results) EXPECT_EQ(result, sum());
}

}  // namespace
