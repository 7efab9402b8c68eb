/*
 * Checks the splines that ValueSpline builds by evaluating them, not by looking at knots or
 * control points. Open laws must meet their pairs and stay between neighbouring values, closed
 * ones must join at the seam, and the last test covers sorting, removal and the inputs that give
 * no spline.
 */
#include <random>

#include "modeldefn/curvenet/TestEditing.h"
#include "modeldefn/curvenet/utilities/ValueSpline.h"

namespace krModeling::test {
namespace {

using Pairs = std::vector<std::array<double, 2>>;

krNQ::NQSharedHandle<nq_spline> lawOf(const Pairs& pairs, bool closed = false) {
  ValueSpline law(1, closed);
  for (const auto [t, value] : pairs) law.AddValuePair(t, value);
  return law.Spline();
}

TEST(ValueSpline, MeetsThePairsAndStaysBetweenThem) {
  std::vector<Pairs> cases = {{{0.3, 7}},
                              {{0, 1}, {1, 3}},
                              {{0, 0}, {0.5, 1}, {1, 0}},
                              {{0.1, 2}, {0.3, 2}, {0.4, 5}, {0.6, 6}, {0.9, 3}},
                              {{0, 1}, {0.45, 1.1}, {0.5, 9}, {1, 9.1}}};
  std::mt19937 random(1);
  std::uniform_real_distribution<double> step(0.01, 1);
  for (int i = 0; i < 100; ++i) {
    Pairs& pairs = cases.emplace_back();
    double t = 0, value = 0;
    // Eight steps below 1/8 keep t under 1. The fourth power spreads the rises from 1e-8 to 1, so
    // flat and steep spans meet.
    for (int k = 0; k < 8; ++k)
      pairs.push_back({t += step(random) / 8, value += std::pow(step(random), 4)});
  }
  for (const Pairs& pairs : cases) {
    const auto law = lawOf(pairs);
    ASSERT_TRUE(law);
    const auto valueAt = [&](double t) { return nqv::pointAt(law.get(), t).x; };
    Pairs row = pairs;
    // The outer values are held to the ends of [0, 1], so these rows are checked as well.
    row.insert(row.begin(), {0, pairs.front()[1]});
    row.push_back({1, pairs.back()[1]});
    for (size_t k = 0; k + 1 < row.size(); ++k) {
      const auto [t0, v0] = row[k];
      const auto [t1, v1] = row[k + 1];
      EXPECT_NEAR(valueAt(t0), v0, 1e-9);
      // Half the step and 0.1% more: between 1 and 3 the law may run from 0.998 to 3.002.
      for (double t : nqv::Interval{t0, t1}.divide(20))
        EXPECT_NEAR(valueAt(t), (v0 + v1) / 2, 0.501 * std::abs(v1 - v0) + 1e-8) << t;
    }
  }
}

TEST(ValueSpline, AClosedLawHasNoSeam) {
  const struct {
    Pairs pairs;
    // A pair at the start beats one at the end. With neither, symmetry puts the seam midway
    // between 3 and 1.
    double atSeam;
  } cases[] = {{{{0, 1}, {0.5, 4}, {1, 9}}, 1}, {{{0.5, 4}, {1, 9}}, 9}, {{{0.2, 1}, {0.8, 3}}, 2}};
  for (const auto& c : cases) {
    const auto law = lawOf(c.pairs, true);
    const auto start = nqv::evaluate(law.get(), 0), end = nqv::evaluate(law.get(), 1);
    EXPECT_NEAR(start.point.x, c.atSeam, 1e-9);
    EXPECT_NEAR(end.point.x, c.atSeam, 1e-9);
    EXPECT_NEAR(start.derivative.x, end.derivative.x, 1e-8);
  }
}

TEST(ValueSpline, SortsSeveralValuesOverACurvesDomain) {
  ValueSpline law(nqv::uniformSpline(3, 2, {10, 30}), 4);
  // The int in {20, 4} picks the constructor that makes four zeros. Of the two pairs at 15 the
  // later one counts.
  law.AddValuePairs({{25, {1, 2, 3, 4}}, {15, {9, 9, 9, 9}}, {15, {4, 3, 2, 1}}, {20, 4}});
  law.RemoveValuePair(20);
  law.setModified(false);
  law.RemoveValuePair(21);
  EXPECT_FALSE(law.isModified());
  EXPECT_EQ(law.getPosition(0), 25);
  double values[4];
  ASSERT_EQ(nq_eval1_0(10, law.Spline().get(), values), 0);
  for (int c = 0; c < 4; ++c) EXPECT_NEAR(values[c], 4 - c, 1e-9);
  EXPECT_EQ(law.getPosition(0), 15);
  // Three pairs are left, so index 3 is past the end.
  EXPECT_EQ(law.getValue(3), 0);

  law.ParameterRange(20, 10);
  EXPECT_FALSE(law.Spline());
  law.clear();
  law.ParameterRange(5, 5);
  law.AddValuePair(5, 1.0);
  EXPECT_FALSE(law.Spline());
  EXPECT_FALSE(lawOf({{0.5, NAN}}));
}

}  // namespace
}  // namespace krModeling::test
