/*
 * Checks how points and polygons lie to a sector, by tables of cases worked out by hand. Points
 * are compared by their relation alone, and a unit square also by the exact order of the outline's
 * vertices. Larger shapes are compared by signed area, which tells the direction of the outline
 * but not where it starts. Each case has its own outline, empty at first, so one that isn't
 * written shows up as no points or no area.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "geometry/plane/SectorTests.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Vector2;

TEST(SectorTests, Points) {
  // The order of two directions matters: from right to up is a quarter turn counterclockwise, from
  // up to right the other three quarters, so (1, 1) changes from inside to outside.
  const Vector2 right(1, 0), up(0, 1), left(-1, 0), none(0, 0);
  const struct {
    const char* name;
    Vector2 d1, d2;
    Point2 p;
    EPointSectorIntersection relation;
  } cases[] = {
      {"quarter", right, up, {1, 1}, kPointSectorInside},
      {"quarter", right, up, {-1, 1}, kPointSectorOutside},
      {"quarter", right, up, {2, 0}, kPointSectorBoundary},
      {"quarter", right, up, {0, 0}, kPointSectorBoundary},
      {"quarter", right, up, {-2, 0}, kPointSectorOutside},
      {"three quarters", up, right, {1, 1}, kPointSectorOutside},
      {"three quarters", up, right, {-1, -1}, kPointSectorInside},
      {"half", right, left, {0, 1}, kPointSectorInside},
      {"half", right, left, {0, -1}, kPointSectorOutside},
      {"half", right, left, {-3, 0}, kPointSectorBoundary},
      {"ray", right, right, {3, 0}, kPointSectorBoundary},
      {"ray", right, right, {3, 1}, kPointSectorOutside},
      {"none", none, right, {3, 1}, kPointSectorDegenerate},
  };
  for (const auto& c : cases) {
    EPointSectorIntersection relation;
    // The tolerance only decides the case at the apex. Without it, (0, 0) would count as outside,
    // since it lies ahead on neither side.
    isPointInsideSector(c.p, Point2(), c.d1, c.d2, relation, 1e-9);
    EXPECT_EQ(relation, c.relation) << c.name << " " << c.p.x << " " << c.p.y;
  }
}

TEST(SectorTests, Polygons) {
  // The first corner is repeated because sides are taken only between neighbouring vertices;
  // otherwise the left side would be missing.
  const Polyline2d::vertex corners[] = {{{0, 0}}, {{1, 0}}, {{1, 1}}, {{0, 1}}, {{0, 0}}};
  const Polyline2d square(5, corners);
  const struct {
    const char* name;
    Point2 apex;
    Vector2 d1, d2;
    ESectorPolygonIntersection relation;
    // Starts where the polygon's first piece in the sector does, as those pieces are gathered
    // before the sector's sides. With the apex inside, that is (1, .5) on the right side.
    std::vector<Point2> outline;
  } cases[] = {
      {"apex inside",
       {.5, .5},
       {1, 0},
       {0, 1},
       kSectorPolygonOverlap,
       {{1, .5}, {1, 1}, {.5, 1}, {.5, .5}, {1, .5}}},
      {"apex outside",
       {-1, .5},
       {1, -.25},
       {1, .25},
       kSectorPolygonOverlap,
       {{1, 0}, {1, 1}, {0, .75}, {0, .25}, {1, 0}}},
      {"turned away", {2, 2}, {1, 0}, {0, 1}, kSectorPolygonNone, {}},
      {"touches a corner", {1, 1}, {1, 0}, {0, 1}, kSectorPolygonTouch, {}},
      {"no direction", {0, 0}, {0, 0}, {0, 1}, kSectorPolygonBadSector, {}},
  };
  for (const auto& c : cases) {
    ESectorPolygonIntersection relation;
    Polyline2d outline;
    isSectorPolygonIntersect(c.apex, c.d1, c.d2, square, relation, outline, 0);
    EXPECT_EQ(relation, c.relation) << c.name;
    std::vector<Point2> points;
    for (int i = 0; i < outline.getNumVertices(); ++i) {
      points.push_back(outline.getVertex(i).point);
      // The repeated last point counts on as well: four corners give 1 to 5.
      EXPECT_EQ(outline.getVertex(i).t, i + 1) << c.name;
    }
    EXPECT_EQ(points, c.outline) << c.name;
  }
  ESectorPolygonIntersection relation;
  Polyline2d outline;
  isSectorPolygonIntersect({0, 0}, {1, 0}, {0, 1}, Polyline2d(2, corners), relation, outline, 0);
  EXPECT_EQ(relation, kSectorPolygonBadPolygon);
}

// Half the sum of cross products of neighbouring points: positive when counterclockwise, 0 without
// vertices. The last point must repeat the first.
double areaOf(const Polyline2d& outline) {
  double area = 0;
  for (int i = 1; i < outline.getNumVertices(); ++i) {
    area += cross(outline.getVertex(i - 1).point - Point2(), outline.getVertex(i).point - Point2());
  }
  return area / 2;
}

// Also for polygons that run clockwise, and far from the origin.
TEST(SectorTests, CommonAreas) {
  const std::vector<Point2> square = {{0, 0}, {2, 0}, {2, 2}, {0, 2}};
  const std::vector<Point2> fork = {{0, 0}, {3, 0}, {3, 3}, {2, 3}, {2, 1}, {1, 1}, {1, 3}, {0, 3}};
  const struct {
    const char* name;
    std::vector<Point2> polygon;
    Point2 apex;
    Vector2 d1, d2;
    // For "wide", the square's 4 less the triangle (1, 1), (.5, 0), (1.5, 0) of .5 gives 3.5.
    double area;  // 0: several parts
  } cases[] = {
      {"half, through corners", square, {1, 1}, {1, -1}, {-1, 1}, 2},
      {"wide", square, {1, 1}, {1, -2}, {-1, -2}, 3.5},
      {"wide, apex outside", square, {1, 3}, {1, -4}, {-1, -4}, 0},
      {"apex on a corner", square, {0, 0}, {2, 1}, {1, 2}, 2},
      {"apex on a side", square, {1, 0}, {1, 0}, {0, 1}, 2},
      {"along a side", square, {-1, 0}, {1, 0}, {1, 1}, 3.5},
      {"all", square, {-5, 1}, {1, -1}, {1, 1}, 4},
      {"two prongs", fork, {-1, 2}, {1, 0}, {0, 1}, 0},
      {"a prong and a half", fork, {1.5, -1}, {0, 1}, {-1, 0}, 3.5},
  };
  for (const auto& c : cases) {
    for (const double offset : {0., 1e4}) {
      for (const bool isClockwise : {false, true}) {
        std::vector<Polyline2d::vertex> corners;
        for (const Point2& p : c.polygon) corners.push_back({{p.x + offset, p.y - offset}});
        // Closed before it is reversed, so that the first and last points still agree.
        corners.push_back(corners.front());
        if (isClockwise) std::reverse(corners.begin(), corners.end());
        ESectorPolygonIntersection relation;
        Polyline2d outline;
        isSectorPolygonIntersect({c.apex.x + offset, c.apex.y - offset}, c.d1, c.d2,
                                 Polyline2d(int(corners.size()), corners.data()), relation, outline,
                                 0);
        EXPECT_EQ(relation, c.area ? kSectorPolygonOverlap : kSectorPolygonSeveral) << c.name;
        // At 1e4 the products reach about 1e8, so rounding alone takes about 1e-8 of this
        // tolerance.
        EXPECT_NEAR(areaOf(outline), isClockwise ? -c.area : c.area, 1e-5) << c.name;
      }
    }
  }
}

}  // namespace
}  // namespace krGeom
