/*
 * Builds triangulations from four kinds of point sets, three of them awkward, and checks their
 * structure after points, merged points and constrained edges have gone in. makePoints() supplies
 * the input, insertAll() feeds it through an InsertionPlan, and expectSound() walks all half-edges
 * at the end. The exact predicates are called directly there, so signs are compared with zero and
 * need no tolerance.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/plane/PlaneTriangulation.h"
#include "geometry/plane/predicates.h"

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;

const Range2d kBounds(Point2(0, 0), Point2(100, 100));

// All links fit, all triangles run counterclockwise, and no free edge could be flipped for the
// better.
void expectSound(const PlaneTriangulation& t, bool isDelaunay = true) {
  // Reserved numbers that went unused, as those of repeated points do, have no edge and are not
  // counted.
  int numVertices = 0, numTriangles = 0;
  for (int v = 0; v < t.numVertices(); ++v) {
    if (t.edgeFrom(v) < 0) continue;
    EXPECT_EQ(t.start(t.edgeFrom(v)), v);
    ++numVertices;
  }
  for (int i = 0; i < t.numTriangles(); ++i) numTriangles += t.isTriangle(i);
  // Follows from Euler's formula with three vertices on the outer border, the corners being
  // counted too: 3 vertices make 1 triangle, and each further one adds 2.
  EXPECT_EQ(numTriangles, 2 * numVertices - 5);
  for (int e = 0; e < 3 * t.numTriangles(); ++e) {
    if (!t.isTriangle(e / 3)) continue;
    const Point2 &a = t.point(t.start(e)), &b = t.point(t.end(e));
    const Point2& c = t.point(t.start(t.previous(e)));
    ASSERT_GT(krGeomOrient2d(&a.x, &b.x, &c.x), 0);
    const int twin = t.twin(e);
    if (twin < 0) continue;
    ASSERT_EQ(t.twin(twin), e);
    ASSERT_EQ(t.start(twin), t.end(e));
    ASSERT_EQ(t.isConstrained(twin), t.isConstrained(e));
    const Point2& d = t.point(t.start(t.previous(twin)));
    if (!isDelaunay || t.isConstrained(e)) continue;
    // Zero is allowed, since four points on a common circle can be joined either way.
    EXPECT_LE(krGeomInCircle(&a.x, &b.x, &c.x, &d.x), 0);
  }
}

// The seed is the same for each kind, and both numbers are drawn even where y is not used, so all
// kinds are shaped from the same sequence.
kr::vector<Point2> makePoints(int kind, int n) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0, 1);
  kr::vector<Point2> points;
  for (int i = 0; i < n; ++i) {
    const double x = number(random), y = number(random);
    switch (kind) {
      case 0:
        points.append({100 * x, 100 * y});
        break;
      case 1:  // a grid: collinear, cocircular and many twice
        // There are just 400 places, so of 1000 points at least 600 are repeats.
        points.append({double(int(20 * x)), double(int(20 * y))});
        break;
      case 2:  // a circle
        // The angle runs to 9, more than a full turn, so part of the circle is covered twice.
        // Rounding puts points slightly inside or outside it, which makes for tiny determinants.
        points.append({50 + 40 * std::cos(9 * x), 50 + 40 * std::sin(9 * x)});
        break;
      default:  // ever denser towards a corner
        // Half of the values of x are below .5 and end up under .0001.
        points.append({100 * std::pow(x, 20), 100 * std::pow(y, 20)});
    }
  }
  return points;
}

kr::vector<int> insertAll(PlaneTriangulation& t, const kr::vector<Point2>& points, bool keepOrder) {
  InsertionPlan plan(points, kBounds);
  // Only the order and the starting points of the walks are replaced. Places and ages stay those
  // of the plan, since the ages decide how points on a common circle are joined and must agree for
  // both orders.
  for (int i = 0; keepOrder && i < points.size(); ++i)
    plan.order[i] = i, plan.neighbours[i] = i - 1;
  kr::vector<int> vertices(points.size(), -1);
  for (const int i : plan.order) {
    const int near = plan.neighbours[i] < 0 ? 0 : vertices[plan.neighbours[i]];
    // Fails if a neighbour has not been inserted yet, as its entry is still -1.
    EXPECT_GE(near, 0);
    // The numbers 0 to 2 belong to the corners. The triangulation must have been made with at
    // least as many reserved numbers as there are points.
    vertices[i] = t.insert(points[i], near, 3 + plan.places[i], plan.ages[i]);
    EXPECT_EQ(t.point(vertices[i]), points[i]);
  }
  return vertices;
}

// Whatever the order, the result is the same, also where circles pass through many points.
TEST(PlaneTriangulation, Points) {
  for (int kind = 0; kind < 4; ++kind) {
    const kr::vector<Point2> points = makePoints(kind, 1000);
    PlaneTriangulation t(kBounds, 0, points.size()), other(kBounds, 0, points.size());
    const kr::vector<int> vertices = insertAll(t, points, true);
    const kr::vector<int> otherVertices = insertAll(other, points, false);
    expectSound(t);
    expectSound(other);
    // Equal points share the vertex of whichever came first, so the two orders can number them
    // differently. The corners get no entry, which is why their edges are skipped below.
    kr::vector<int> toOther(t.numVertices(), -1);
    for (int i = 0; i < points.size(); ++i) toOther[vertices[i]] = otherVertices[i];
    for (int e = 0; e < 3 * t.numTriangles(); ++e) {
      if (!t.isTriangle(e / 3) || t.start(e) < 3 || t.end(e) < 3) continue;
      EXPECT_GE(other.findEdge(toOther[t.start(e)], toOther[t.end(e)]), 0);
    }
  }
  for (const Point2& p : {Point2(1e9, 0), Point2(NAN, 0), Point2(0, INFINITY)})
    EXPECT_EQ(PlaneTriangulation(kBounds).insert(p, 0), -1);
}

TEST(PlaneTriangulation, PointsWithinATolerance) {
  for (int kind = 0; kind < 4; ++kind) {
    PlaneTriangulation t(kBounds, 2);
    for (const Point2& p : makePoints(kind, 1000)) {
      const int v = t.insert(p, 0);
      EXPECT_LE((t.point(v) - p).length(), 2);
    }
    // With a tolerance, edges that pass too near a new vertex are flipped whatever the circles
    // say, so the result need not be Delaunay.
    expectSound(t, false);
    for (int a = 0; a < t.numVertices(); ++a) {
      for (int b = 0; b < a; ++b) EXPECT_GT((t.point(a) - t.point(b)).length(), 2);
    }
  }
}

TEST(PlaneTriangulation, Edges) {
  std::mt19937 random(2);
  for (int kind = 0; kind < 4; ++kind) {
    PlaneTriangulation t(kBounds);
    for (const Point2& p : makePoints(kind, 300)) t.insert(p, 0);
    int numMade = 0, numBlocked = 0;
    for (int i = 0; i < 300; ++i) {
      // Nothing was reserved, so every number from 3 on is a real vertex.
      int from = int(random() % (t.numVertices() - 3)) + 3;
      const int to = int(random() % (t.numVertices() - 3)) + 3;
      while (from != to) {
        int blocking;
        const int reached = t.connect(from, to, blocking);
        if (reached < 0) {
          // A failure without a blocking edge would mean that the way was lost, which must not
          // happen between inner vertices.
          ASSERT_GE(blocking, 0);
          EXPECT_TRUE(t.isConstrained(blocking));
          ++numBlocked;
          break;
        }
        EXPECT_EQ(krGeomOrient2d(&t.point(from).x, &t.point(to).x, &t.point(reached).x), 0);
        // Has to come before the next connect(), which could flip a free edge away again. It also
        // exempts the edge from the Delaunay check at the end.
        t.constrain(from, reached);
        ++numMade;
        // On the grid other vertices often lie on the way, so one edge may take several steps.
        from = reached;
      }
    }
    expectSound(t);
    // Makes sure that the random pairs really led to both outcomes.
    EXPECT_GT(numMade, 20);
    EXPECT_GT(numBlocked, 20);
  }
}

}  // namespace
}  // namespace krGeom
