#include "modeldefn/fillet/TestFillets.h"
#include "modeldefn/fillet/records/Laws.h"

namespace msf::test {
namespace {

TEST(Laws, PassThroughTheirSamples) {
  const struct {
    int closed;
    std::vector<double> t, v;
    double start, end, endSlope;
  } cases[] = {{0, {0.5}, {3}, 3, 3, 0},         {0, {0, 1}, {1, 3}, 1, 3, 2},
               {0, {0.2, 0.7}, {1, 3}, 1, 3, 0}, {1, {0, 0.5}, {1, 3}, 1, 1, 0},
               {1, {0.5, 1}, {1, 3}, 3, 3, 0},   {1, {0.25, 0.75}, {1, 3}, 2, 2, -6}};
  for (const auto& c : cases) {
    Spline law;
    ASSERT_EQ(zs_msf_bld_bs_fun(c.closed, int(c.t.size()), c.t.data(), c.v.data(), law.address()),
              0);
    for (size_t i = 0; i < c.t.size(); ++i) EXPECT_NEAR(curvePoint(law, c.t[i]).x, c.v[i], 1e-12);
    EXPECT_NEAR(curvePoint(law, 0).x, c.start, 1e-12) << "case " << &c - cases;
    EXPECT_NEAR(curvePoint(law, 1).x, c.end, 1e-12) << "case " << &c - cases;
    EXPECT_NEAR(evalLaw(law, 1, {0, 1})->slope.x, c.endSlope, 1e-9) << "case " << &c - cases;
  }
}

TEST(Laws, CountFromEndToEndAndGoOnStraightBeyondTheRail) {
  const OwnedHeader header = newHeader();
  zs_msf_freeRail_init(header.get(), 0, 0, 0, nullptr, 0, 0, 0, 0);
  header->freeRail->u0 = 10;
  header->freeRail->u1 = 30;
  header->radius_law = shapes::bezier(1, {{2}, {4}, {4}}).release();
  nq_bs_chv_ln(header->radius_law, 3, 8);
  double r, dr, pull[3];
  ASSERT_EQ(zs_msf_get_r(header.get(), 5, &r, &dr), 0);
  EXPECT_NEAR(r, 1, 1e-12);
  EXPECT_NEAR(dr, 0.2, 1e-12);

  const Spline turning = shapes::bezier(3, {{1, 0, 0}, {1, 1, 0}});
  nq_bs_chv_ln(turning, 0, 3);
  EXPECT_EQ(zs_msf_eval_pullVec(1, 50, 10, 30, nullptr, turning, pull), 1);
  EXPECT_TRUE(near(Vector(pull), unit({1, 2, 0})));
  EXPECT_EQ(zs_msf_eval_pullVec(1, 50, 10, 30, Triple(), nullptr, pull), -1);
}

}  // namespace
}  // namespace msf::test
