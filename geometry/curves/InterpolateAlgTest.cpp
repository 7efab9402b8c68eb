/*
 * Checks the interpolation, the point filters and the line scan converter against results that can
 * be worked out by hand. The interpolation cases sample known polynomials, the filter cases feed
 * pen positions and drain the points after each one, and the converter cases collect the reported
 * cells in a vector.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "geometry/curves/InterpolateAlg.h"
#include "geometry/curves/LineScanConverter.h"
#include "geometry/curves/PointFilters.h"

namespace krGeom {
namespace {

using krLinear::Point2Flt;

TEST(InterpolateAlg, Hints) {
  InterpolateAlg f;
  EXPECT_EQ(f.evaluate(1), 0);
  // Samples of x squared, so the polynomial gives 9 at 3. kLinear extends the last piece, whose
  // slope is 3, to 1 + 2 * 3 = 7. The cubic hint falls back to the polynomial for three samples.
  f.setInput({{0, 0}, {1, 1}, {2, 4}});
  const struct {
    InterpolateAlg::EInterpolationHint hint;
    double at3;
  } cases[] = {{InterpolateAlg::kNeville, 9},
               {InterpolateAlg::kNewton, 9},
               {InterpolateAlg::kLinear, 7},
               {InterpolateAlg::kCubicSpline, 9}};
  for (const auto& c : cases) {
    f.setInterpolationHint(c.hint);
    EXPECT_DOUBLE_EQ(f.evaluate(3), c.at3);
    // For kNewton this second call uses the coefficients stored by the first.
    EXPECT_DOUBLE_EQ(f.evaluate(1), 1);
  }
  // The values are x^3 + 1. The loop left the hint at kCubicSpline, and five samples are enough
  // for the spline.
  f.setInput({{0, 1}, {1, 2}, {3, 28}, {4, 65}, {6, 217}});  // a cubic comes out exactly
  EXPECT_NEAR(f.evaluate(2), 9, 1e-12);
  EXPECT_NEAR(f.evaluate(7), 344, 1e-9);
}

TEST(InterpolateAlg, ClampedSpline) {
  // Samples of x^3, whose slopes at 0 and 3 are 0 and 27, so the spline has to reproduce it.
  const double x[] = {0, 1, 3}, y[] = {0, 1, 27};
  double b[3], c[3], d[3];
  InterpolateAlg::cubic_clamped(3, x, y, b, c, d, 0, 27);
  EXPECT_NEAR(InterpolateAlg::spline_eval(3, x, y, b, c, d, 2), 8, 1e-12);
  EXPECT_NEAR(InterpolateAlg::spline_eval(3, x, y, b, c, d, 0.5), 0.125, 1e-12);
}

// Takes points until the stroke has less than a step left; that rest stays in the stroke for the
// next segment.
std::vector<Point2Flt> take(Interpolate2D& stroke, float step) {
  std::vector<Point2Flt> points;
  Point2Flt p;
  while (stroke.interpolate(step, p, nullptr)) points.push_back(p);
  return points;
}

TEST(PointFilters, EvenSteps) {
  for (const bool carryOver : {true, false}) {
    FltInterpolate2D stroke(carryOver);
    stroke.add_point({0, 0});
    // A single point makes no segment yet, so even the start isn't given.
    EXPECT_TRUE(take(stroke, 3).empty());
    stroke.add_point({10, 0});
    EXPECT_EQ(take(stroke, 3), (std::vector<Point2Flt>{{0, 0}, {3, 0}, {6, 0}, {9, 0}}));
    stroke.add_point({10, 6});
    const std::vector<Point2Flt> around = take(stroke, 3);
    ASSERT_FALSE(around.empty());
    // A length of 1 is left after (9, 0). Carried over, it counts along the path, so the next
    // point lies 2 beyond the corner. Otherwise the new segment starts at (9, 0) itself and the
    // point is 3 away in a straight line.
    if (carryOver)
      EXPECT_EQ(around[0], Point2Flt(10, 2));
    else
      EXPECT_NEAR((around[0] - Point2Flt(9, 0)).length(), 3, 1e-6);
    Point2Flt end;
    float fraction;
    // The form without a step jumps to the end of the segment, and has nothing more to give after
    // that.
    EXPECT_TRUE(stroke.interpolate(end, &fraction));
    EXPECT_EQ(end, Point2Flt(10, 6));
    EXPECT_EQ(fraction, 1);
    EXPECT_FALSE(stroke.interpolate(end, &fraction));
  }
  FltInterpolate2D standing;
  standing.add_point({1, 1});
  standing.add_point({1, 1});
  krLinear::Vector2Flt direction;
  EXPECT_FALSE(standing.dir(direction));
  // The start is given once; then a step of 0 would not reduce what remains, which ends the loop.
  EXPECT_EQ(take(standing, 0).size(), 1u);
  // Near 1e6 neighbouring floats are 0.0625 apart, so taking 0.001 away changes nothing.
  standing.add_point({1e6f, 1});
  EXPECT_TRUE(take(standing, 1e-3f).empty());  // too short to get on
}

TEST(PointFilters, SmoothedPointsFollow) {
  const struct {
    float a, b;
    int steps;
  } cases[] = {{0.9f, 0.921f, 6}, {0.9f, 0.921f, 20}, {0.05f, 0.921f, 6}, {0.3f, 0.3f, 50}};
  Point2Flt p;
  for (const auto& [a, b, steps] : cases) {
    Smooth2D smooth(a, b, steps);
    smooth.add_point({0, 0});
    EXPECT_FALSE(smooth.interpolate(p));
    for (int i = 0; i < 200; ++i) {
      smooth.add_point({10, 5});
      // Every point after the first yields exactly `steps` results, whatever the parameters.
      for (int k = 0; k < steps; ++k) EXPECT_TRUE(smooth.interpolate(p));
      EXPECT_FALSE(smooth.interpolate(p));
    }
    EXPECT_NEAR(p.x, 10, 0.5) << a << " " << b << " " << steps;
    EXPECT_NEAR(p.y, 5, 0.25);
  }

  SmoothInterpolate2D both;
  float last = 0, fraction = 0;
  for (int i = 0; i < 20; ++i) {
    both.add_point({float(10 * i), 0});
    while (both.interpolate(1, p, &fraction)) {
      EXPECT_TRUE(fraction >= 0 && fraction <= 1) << fraction;
      EXPECT_GE(p.x, last);
      last = p.x;
    }
  }
  // Makes sure that the loop above did give points, as its checks would hold without any.
  EXPECT_GT(last, 10);
}

struct Cell {
  int column, row;
  double t;
  bool reversed;
  bool operator==(const Cell&) const = default;
};

TEST(LineScanConverter, Cells) {
  std::vector<Cell> cells;
  // Without captures the lambda converts to the plain function pointer that the converter takes;
  // the vector travels through `user`.
  const auto add = [](void* user, int column, int row, double t, bool reversed) {
    static_cast<std::vector<Cell>*>(user)->push_back({column, row, t, reversed});
  };
  LineScanConverter converter(5, 5, 0, add, &cells);
  EXPECT_EQ(converter.scanLine({0, 0.5f, 0}, {1, 0.5f, 0}), 5);
  EXPECT_THAT(cells, testing::ElementsAre(Cell{0, 2, 0, false}, Cell{1, 2, 0.25, false},
                                          Cell{2, 2, 0.5, false}, Cell{3, 2, 0.75, false},
                                          Cell{4, 2, 1, false}));
  cells.clear();
  // Rows 36 and -36 are clamped to 4 and 0. The scan runs upwards in row, against the segment,
  // hence `reversed`.
  EXPECT_EQ(converter.scanLine({0.5f, 9, 0}, {0.5f, -9, 0}), 5);  // beyond the square
  EXPECT_EQ(cells[0].row, 0);
  EXPECT_TRUE(cells[0].reversed);
  cells.clear();
  // NaN ends in row 0 and infinity in row 4, so the scan remains finite.
  EXPECT_EQ(converter.scanLine({0.3f, NAN, 0}, {0.3f, INFINITY, 0}), 5);
  EXPECT_EQ(LineScanConverter(1, 1, 0, add, &cells).scanLine({0, 0, 0}, {1, 1, 0}), 1);
}

}  // namespace
}  // namespace krGeom
