/*
 * Checks the functions that build B-spline surfaces from a net of control points: how the net is
 * indexed, which arguments are refused, and how closure in u and v is settled. A refusal shows as
 * a null result.
 */
#include <gtest/gtest.h>

#include "modeldefn/surfaces/TestSurfaces.h"

namespace krModelDefn {
namespace {

TEST(create_b_spline_surface, ReadsRowsWithVRunningFastest) {
  kr::vector<double> weights;
  for (int k = 0; k < 20; ++k) weights.append(1 + k % 3);
  const control_points net = hillyNet();
  const auto patch =
      create_b_spline_surface_with_knots(net, weights, {3, 2, 3}, {1, 2, 4}, {2, 1, 1, 2},
                                         {0, 1, 2, 7}, 2, 1, 5, 4, false, false, false);
  ASSERT_TRUE(patch && patch->isRational());
  // The u knot 2 is double at degree 2 and the v knot 1 is simple at degree 1, so the surface
  // passes through one control point there, whatever its weight: row 2, column 1, index 9.
  EXPECT_LT((patch->evalPoint(2, 1) - net[2 * 4 + 1]->evalPoint()).length(), 1e-12);
  // Five points at degree 2 make (5 - 1) / 2 = 2 pieces, each one unit long in u.
  EXPECT_EQ(
      create_bezier_b_spline_surface(net, 2, 3, 5, 4, false, false, false)->getUParametricLength(),
      2);
}

TEST(create_b_spline_surface, RefusesListsThatDontFit) {
  struct Lists {
    control_points points = hillyNet();
    kr::vector<double> weights, knots{0, 1, 2};
    kr::vector<int> multiplicities{4, 1, 4};
    int degree = 3, uCount = 5, vCount = 4;
  };
  const auto make = [](const Lists& l) {
    return create_b_spline_surface_with_knots(l.points, l.weights, l.multiplicities, l.knots,
                                              {4, 4}, {0, 1}, l.degree, 3, l.uCount, l.vCount, {},
                                              {}, {});
  };
  // The unspoiled lists must pass, or the refusals below would prove nothing. In u the
  // multiplicities 4 + 1 + 4 equal 5 points + degree 3 + 1.
  ASSERT_TRUE(make({}));
  const std::function<void(Lists&)> faults[] = {
      [](Lists& l) { l.points.append(l.points[0].get()); },
      [](Lists& l) { l.points[7] = nullptr; },
      [](Lists& l) { l.points[7] = new cartesian_point(1, 2); },
      [](Lists& l) { l.points[7] = new cartesian_point(1, 2, NAN); },
      [](Lists& l) {
        l.weights = {1, 2};
      },
      [](Lists& l) {
        // The count of 20 is right here, but the first weight is 0.
        for (int k = 0; k < 20; ++k) l.weights.append(k);
      },
      [](Lists& l) {
        l.knots = {0, 3, 2};
      },
      [](Lists& l) {
        l.multiplicities = {4, 2, 4};
      },
      [](Lists& l) { l.degree = 0; },
      [](Lists& l) { l.degree = 5; },
      [](Lists& l) { l.uCount = 5 + (1 << 30); },  // the product is right in 32 bits
  };
  for (const auto& fault : faults) {
    Lists lists;
    fault(lists);
    EXPECT_FALSE(make(lists)) << &fault - faults;
  }
  // At degree 3 the points in u less one must be a multiple of 3, and 5 - 1 isn't.
  EXPECT_FALSE(create_bezier_b_spline_surface(hillyNet(), 3, 3, 5, 4, {}, {}, {}));
}

TEST(create_b_spline_surface, ClosureFollowsClaimsAndShape) {
  const auto formsOf = [](const kr::Reference<b_spline_surface>& patch) {
    return std::pair(patch->getSurface().formU, patch->getSurface().formV);
  };
  control_points net = tubeNet();
  // The claim is made for both directions, yet v stays 0 when it is true: a claim alone closes
  // nothing.
  const auto uniform = [&](logical claim) {
    return formsOf(create_uniform_b_spline_surface(net, 3, 2, 8, 3, claim, claim, false));
  };
  EXPECT_EQ(uniform(true), std::pair(2, 0));
  EXPECT_EQ(uniform(logical::kUnknown), std::pair(2, 0));
  EXPECT_EQ(uniform(false), std::pair(0, 0));

  const auto clamped = [&] {
    return formsOf(create_quasi_uniform_b_spline_surface(net, 3, 2, 8, 3, {}, {}, false));
  };
  // Row 7, the last, starts at 7 * 3 = 21. It gets the end points of row 0 first, and the middle
  // one later.
  for (int j : {0, 2}) net[21 + j] = net[j];
  EXPECT_EQ(clamped(), std::pair(0, 0));  // only the corners meet
  net[22] = net[1];
  EXPECT_EQ(clamped(), std::pair(1, 0));
}

}  // namespace

}  // namespace krModelDefn
