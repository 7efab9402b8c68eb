/*
 * Holds the walker against the kernel's own evaluation, near the origin and a million units away
 * from it.
 */
#include "krNQ/SplineWalker.h"
#include "nq/TestShapes.h"

namespace {

using namespace shapes;

TEST(SplineWalker, EvaluatesLikeTheKernelInAnyOrder) {
  for (const Layout& k : layouts())
    for (double away : {0.0, 1e6}) {
      const Spline s = spline(k);
      EXPECT_EQ(krNQ::SplineWalker::canWalk(s), !k.rat);
      if (k.rat) continue;
      for (nq_cnd* node = s->first; node; node = node->next) node->crd[1] += away;
      krNQ::SplineWalker walker(s);
      double d[2];
      nq_domain(s, d);
      // One parameter on each side of the domain tests that t is brought inside.
      std::vector<double> parameters{d[0] - 1, d[1] + 1};
      for (const nq_cnd* node = s->first; node != s->end; node = node->next)
        parameters.push_back(*node->kn);
      for (int i = 0; i <= 40; ++i)  // back and forth
        parameters.push_back(d[0] + i * 7 % 41 * (d[1] - d[0]) / 40);
      for (double t : parameters) {
        double P[2][3][3];
        nq_eval1_2(t, s, P[0][0], P[0][1], P[0][2]);
        walker.evaluate(t, P[1][0], P[1][1], P[1][2]);
        // The error allowed grows with the distance, because coordinates around 1e6 leave fewer
        // digits for the shape.
        for (int r = 0; r < 3; ++r)
          EXPECT_LE(nq_v_dist(P[0][r], P[1][r], 3), 1e-11 * (1 + nq_v_len(P[0][r], 3) + away))
              << name(k) << " at " << t;
      }
    }
}

}  // namespace
