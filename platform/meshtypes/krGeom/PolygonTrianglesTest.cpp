/*
 * Splits polygons through a CompactMesh and judges the triangles by their areas in the xy plane. A
 * helper builds a mesh of one polygon, has its triangles made and returns a signed area for each.
 * The small shapes are tried from each starting corner and need positive parts; the stars and the
 * wavy rim sum absolute values, so that a flipped triangle shows as an excess instead of
 * cancelling out.
 */
#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

#include "krGeom/CompactMesh.h"

namespace krGeom {
namespace {

using krLinear::Point2;

// The areas of the triangles, seen from above.
std::vector<double> areas(const std::vector<Point2>& polygon, Point2 offset, int first) {
  CompactMesh mesh;
  const int n = int(polygon.size());
  mesh.resizeVertexArray(n);
  mesh.resizePolyArrays(n, 1);
  mesh.getPolyLengths()[0] = n;
  for (int i = 0; i < n; ++i) {
    const Point2& p = polygon[i];
    // The height x / 2 tilts the polygon out of the xy plane, so the splitter has to find the
    // plane itself. The areas are not changed by this, since only the z component of the cross
    // product is used.
    mesh.getVertices()[i] = {float(p.x + offset.x), float(p.y + offset.y), float(p.x / 2)};
    mesh.getPolyPoints()[i] = (first + i) % n;
  }
  mesh.fullyPopulateTriangleArray();
  std::vector<double> result;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto at = [&](int i) { return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint(); };
    result.push_back(cross(at(1) - at(0), at(2) - at(0)).z / 2);
  }
  return result;
}

TEST(PolygonTriangles, CoverEachShapeOnce) {
  const struct {
    const char* name;
    std::vector<Point2> polygon;
    double area;
  } cases[] = {
      {"arrow", {{0, 0}, {2, 0}, {2, 2}, {1, .5}, {0, 2}}, 2.5},
      {"corner on a side", {{0, 0}, {1, 0}, {3, 0}, {3, 3}, {0, 3}}, 9},
      {"corners on all sides", {{0, 0}, {1, 0}, {3, 0}, {3, 1}, {3, 3}, {0, 3}, {0, 2}}, 9},
      {"triangle of seven", {{0, 0}, {1, 0}, {2, 0}, {3, 0}, {2, 1}, {1, 2}, {0, 3}}, 4.5},
      {"comb", {{0, 0}, {5, 0}, {5, 4}, {4, 1}, {3, 4}, {2, 1}, {1, 4}, {0, 1}}, 12.5},
      {"frame",  // its hole is joined by a double side
       {{0, 0}, {4, 0}, {4, 4}, {0, 4}, {0, 0}, {1, 1}, {1, 3}, {3, 3}, {3, 1}, {1, 1}},
       12},
  };
  for (const auto& c : cases) {
    const int n = int(c.polygon.size());
    for (int first = 0; first < n; ++first) {
      const std::vector<double> parts = areas(c.polygon, {1000, 0}, first);
      EXPECT_EQ(int(parts.size()), n - 2);
      EXPECT_NEAR(std::accumulate(parts.begin(), parts.end(), 0.), c.area, 1e-9) << c.name;
      // Together with the sum above this rules out overlaps: a part that lies outside or covers
      // another would need a negative one to make up for it.
      for (const double part : parts) EXPECT_GT(part, 0) << c.name << " from " << first;
    }
  }
}

TEST(PolygonTriangles, CoverStars) {
  std::mt19937 random(5);
  std::uniform_real_distribution<> radius(0.1, 1);
  for (int n = 4; n < 300; n += 7) {
    std::vector<Point2> star;
    double area = 0;
    for (int i = 0; i < n; ++i) {
      // The angle grows steadily and the radius stays positive, so the star may be very jagged but
      // does not cross itself.
      const double r = radius(random), angle = 2 * M_PI * i / n;
      star.push_back({r * std::cos(angle), r * std::sin(angle)});
      if (i) area += cross(star[i - 1] - Point2(), star[i] - Point2()) / 2;
    }
    area += cross(star[n - 1] - Point2(), star[0] - Point2()) / 2;
    double sum = 0;
    for (const double part : areas(star, {}, 0)) sum += std::abs(part);
    EXPECT_NEAR(sum, area, 1e-6) << n;
  }
}

// A wavy rim on which many corners have changed places with the next one keeps its shape. When a
// polygon crosses itself everywhere there is none, but the triangles must come in seconds.
TEST(PolygonTriangles, PolygonsThatCrossThemselves) {
  std::vector<Point2> rim, tangle;
  for (int i = 0; i < 500; ++i) {
    const double angle = 2 * M_PI * i / 500, r = 2 + std::sin(25 * angle);
    rim.push_back({r * std::cos(angle), r * std::sin(angle)});
  }
  // Swaps the pairs 0 and 1, 2 and 3, up to 478 and 479; the last 20 corners stay in order.
  for (int i = 0; i < 480; i += 2) std::swap(rim[i], rim[i + 1]);
  double sum = 0;
  for (const double part : areas(rim, {}, 0)) sum += std::abs(part);
  // The smooth rim encloses half the integral of r squared, which is pi * (4 + 1/2), or about
  // 14.1.
  EXPECT_NEAR(sum, 14.1, 1);

  std::mt19937 random(1);
  std::uniform_real_distribution<> place(-1, 1);
  for (int i = 0; i < 20'000; ++i) tangle.push_back({place(random), place(random)});
  // Only the number of triangles is checked, as a tangle has no definite area to compare with.
  EXPECT_EQ(areas(tangle, {}, 0).size(), tangle.size() - 2);
}

}  // namespace
}  // namespace krGeom
