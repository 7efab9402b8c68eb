#include "nq/TestShapes.h"
#include "nq/nq_fit.h"
#include "nqInternal/fitting/HeldEndsFit.h"

namespace {

// Weights of 1 send the same problem through the general system.
TEST(HeldEndsFit, AgreesWithTheGeneralSystem) {
  constexpr int kDim = 6, kPoints = 40;
  const shapes::Spline source = shapes::spline({5, 2, 1, 0, 0}, kDim);
  for (int deg : {2, 3, 5})
    for (int spans : {2, 7})
      for (int tangents = 0; tangents < 4; ++tangents) {
        const shapes::Spline ours = shapes::spline({deg, spans, 1, 0, 0}, kDim, 2);
        double d[2], data[kPoints][kDim], T[2][kDim], t[kPoints], *rows[kPoints];
        nq_domain(source, d);
        nq_bs_chv_ln(ours, d[0], d[1]);
        for (int i = 0; i < kPoints; ++i) {
          t[i] = d[0] + (d[1] - d[0]) * i / (kPoints - 1);
          nq_eval1_1(t[i], source, rows[i] = data[i], T[i > 0]);
        }
        const double *T0 = tangents & 1 ? T[0] : nullptr, *T1 = tangents & 2 ? T[1] : nullptr;
        const shapes::Spline general(nq_bs_copy(ours));
        nq_bs_make_rat(general);
        ASSERT_TRUE(
            nqi::solve({kPoints, rows, t, {rows[0], rows[kPoints - 1]}, {T0, T1}, {}}, ours));
        for (nq_spline* s : {+ours, +general})
          ASSERT_EQ(nq_bs_lsq_fit_1(s, kPoints, rows, t, rows[0], T0, rows[kPoints - 1], T1, 9, 30),
                    0);
        EXPECT_LT(shapes::distance(+ours, +general), 1e-8)
            << deg << " " << spans << " " << tangents;
      }
}

}  // namespace
