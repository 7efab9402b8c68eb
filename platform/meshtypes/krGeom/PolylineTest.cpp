/*
 * Checks two kinds of polyline, one given a parameter with each vertex and one built by appending
 * points, against lengths, boxes and positions worked out by hand.
 */
#include <gtest/gtest.h>

#include "krGeom/Polyline.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Point2;

TEST(Polyline, EvaluatesByParameterAndMeasures) {
  const Polyline::vertex vertices[] = {
      {{0, 0, 0}, 1}, {{2, 0, 0}, 2}, {{2, 4, 0}, 2}, {{2, 4, 6}, 5}};
  Polyline line(4, vertices);
  // Two vertices share parameter 2 and the later one counts. 3 is a third of the way from 2 to 5,
  // so z is 2. 9 lies past the end and gives the last vertex.
  const struct {
    double t;
    Point p;
  } cases[] = {{0, {0, 0, 0}}, {1.5, {1, 0, 0}}, {2, {2, 4, 0}}, {3, {2, 4, 2}}, {9, {2, 4, 6}}};
  for (const auto& c : cases) EXPECT_EQ(line.eval(c.t), c.p) << c.t;
  EXPECT_EQ(line.getLength(), 12);
  // 1 is left of the first side, 4 is the side that parameter 2 jumps over, and 2 of the last 6
  // follow.
  EXPECT_EQ(line.getLength(1.5, 3), 7);
  EXPECT_EQ(line.getBoundingBox().max, Point(2, 4, 6));
  EXPECT_FALSE(line.getClosed());

  line.getVertex(3).point = {0, 0, 0};
  line.modified();
  EXPECT_TRUE(line.getClosed());
  EXPECT_EQ(line.getBoundingBox().max, Point(2, 4, 0));

  line.initialize(2, &line.getVertex(1));  // a part of itself
  EXPECT_EQ(line.getLength(), 4);
  line.initialize(0, nullptr);
  EXPECT_EQ(line.eval(1), Point());
  EXPECT_EQ(line.getLength(0, 9), 0);
  EXPECT_TRUE(line.getBoundingBox().isUnbounded());
}

TEST(Polyline2d, ClosesWithItsFirstPoint) {
  Polyline2d line;
  for (const Point2& p : {Point2(0, 0), Point2(0, 0), Point2(4, 0), Point2(4, 2), Point2(4, 2)}) {
    line.appendVertex(p);
  }
  EXPECT_EQ(line.getNumVertices(), 3);
  EXPECT_FALSE(line.getClosed());
  line.appendVertex(line.getVertex(0).point);
  EXPECT_TRUE(line.getClosed());
  // A closed line takes no further point.
  line.appendVertex({9, 9});
  EXPECT_EQ(line.getNumVertices(), 4);
  EXPECT_EQ(line.getBoundingBox().max, Point2(4, 2));
  EXPECT_EQ(line.eval(1.5), Point2(4, 1));
  EXPECT_EQ(line.eval(7), Point2(0, 0));
}

}  // namespace
}  // namespace krGeom
