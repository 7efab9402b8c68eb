/*
 * Extrudes and bridges squares of edge 1 and compares the tubes with counts and places worked out
 * by hand. The vertex list holds the rings one after another with four corners each, so that index
 * 4 * r + j is corner j of ring r. The tests read spacing, growth and turning from it, while the
 * mesh itself tells whether the old faces are gone and the new ones joined.
 */
#include "modeldefn/curvenet/meshtools/Extrude.h"
#include "modeldefn/curvenet/meshtools/TestCages.h"

namespace krModeling::test {
namespace {

using namespace krModeling::TopoMesh;

// Of edge 1 about the z axis, counter-clockwise from above unless `down`.
TopoMeshFace addSquare(krGeom::TopoMesh& mesh, double z, bool down = false, int start = 0) {
  std::vector<Point> corners{{-0.5, -0.5, z}, {0.5, -0.5, z}, {0.5, 0.5, z}, {-0.5, 0.5, z}};
  if (down) std::ranges::reverse(corners);
  // Another first corner shifts the order in which the corners are read, so that a bridge has to
  // find the pairs by place.
  std::rotate(corners.begin(), corners.begin() + start, corners.end());
  return addFace(mesh, corners);
}

TEST(Extrude, RingsAreEvenlySpacedAndGrow) {
  // The rings number the length over the spacing, rounded and at least 1, plus 2. The spacing is
  // the edge times half the end scale, but no less than the edge: for length 10 and scale 3 it is
  // 1.5, and 6.67 rounds to 7, which gives 9 rings.
  const struct {
    double length, endScale;
    int rings;
  } cases[] = {{0.1, 1, 3}, {10, 1, 12}, {10, 3, 9}, {1000, 1, 1002}};
  for (const auto& c : cases) {
    krGeom::TopoMesh mesh;
    // Not empty, since the old contents must be replaced and not added to.
    Vertices vertices(7);
    const TopoMeshFace cap = polyExtrude(mesh, addSquare(mesh, 0), line({}, {0, 0, c.length}), 0.01,
                                         c.endScale, vertices);
    ASSERT_EQ(vertices.size(), 4 * c.rings);
    EXPECT_EQ(mesh.numFaces(), 4 * (c.rings - 1) + 1);
    // Only the four edges where the square was are open; the cap closes the other end.
    EXPECT_EQ(measure(mesh).openEdges, 4);
    EXPECT_NEAR(approxFaceNormal(cap).z, c.endScale * c.endScale, 1e-9);
    // The first new ring takes two steps of growth: with scale 3 and 9 rings it is 1 + 4 / 9 times
    // as large. Vertex 6 is its corner at plus x and plus y.
    const double half = (1 + 2 * (c.endScale - 1) / c.rings) / 2;
    EXPECT_LT(distance(vertices[6].point(), Point(half, half, c.length / (c.rings - 1))), 1e-6);
  }
}

TEST(Extrude, TheCapTurnsWithThePath) {
  krGeom::TopoMesh mesh;
  const TopoMeshFace face = addSquare(mesh, 0);
  nqCompactSpline path = splineOnPoints({{{0, 0, 0}, {3, 0, 4}, {9, 0, 5}}}, 2);
  alignCurveToFaceNormal(face, path, 0);
  // The arm keeps its length, 5 from the sides 3 and 4, and only turns upright.
  EXPECT_EQ(controlPoint(path, 1), Point(0, 0, 5));
  Vertices vertices;
  const TopoMeshFace cap = polyExtrude(mesh, face, path, 1e-6, 1, vertices);
  EXPECT_LT(distance(approxFaceNormal(cap), {1, 0, 0}), 1e-6);
  // The turn from z to x takes minus x to plus z, so the last corner, at x = -0.5, ends up 0.5
  // above the path.
  EXPECT_LT(distance(vertices.back().point(), Point(9, 0.5, 5.5)), 1e-6);
  alignCurveToFaceNormal(cap, path, 1);
  EXPECT_LT(distance(controlPoint(path, 1), Point(18, 0, 5)), 1e-5);
}

TEST(Extrude, ACoarseToleranceKeepsTheRingsEven) {
  krGeom::TopoMesh mesh;
  Vertices vertices;
  // The uneven distances make the speed vary greatly, so that equal steps of the parameter would
  // not give equal rings.
  const Point corners[] = {{0, 0, 0}, {0, 0, 1}, {0, 0, 2}, {0, 30, 2}};
  polyExtrude(mesh, addSquare(mesh, 0), splineOnPoints(corners, 3), 100, 1, vertices);
  const auto middle = [&](int ring) {
    return interpolate(vertices[4 * ring].point(), vertices[4 * ring + 2].point(), 0.5);
  };
  const int steps = vertices.size() / 4 - 1;
  ASSERT_GT(steps, 20);
  // There is one step more than the rounded length, so each is a little shorter than the edge.
  for (int i = 0; i < steps; ++i) EXPECT_NEAR(distance(middle(i), middle(i + 1)), 0.95, 0.1) << i;
}

TEST(Extrude, ABridgeJoinsCornersThatFaceEachOther) {
  for (int start = 0; start < 4; ++start) {
    krGeom::TopoMesh mesh;
    Vertices vertices;
    createBridge(mesh, addSquare(mesh, 0), addSquare(mesh, 5, true, start), line({}, {0, 0, 5}),
                 0.01, vertices);
    // Seven rings: five inner ones of new vertices and the corners of both squares, which are used
    // again and not copied.
    ASSERT_EQ(vertices.size(), 28);
    EXPECT_EQ(mesh.numVertices(), 28);
    // Four sides of 1 by 5 and no end faces; the tube must be straight whichever corner the second
    // square starts with.
    EXPECT_NEAR(measure(mesh).area, 20, 1e-9);
    EXPECT_EQ(measure(mesh).openEdges, 8);
    EXPECT_EQ(mesh.vertexOrigins().size(), 20);  // each ring has its share of both ends
    for (const krGeom::TopoMeshVertexOrigin& origin : mesh.vertexOrigins())
      EXPECT_NEAR(krGeom::TopoMeshVertex(&mesh, origin.vertex).point().z, 5 * origin.weights[1],
                  1e-6);
  }
}

TEST(Extrude, BadInputChangesNothing) {
  krGeom::TopoMesh mesh;
  // All corners of this face coincide, which leaves no edge length to space rings by.
  const TopoMeshFace square = addSquare(mesh, 0), dot = addFace(mesh, {{}, {}, {}});
  const nqCompactSpline path = line({}, {0, 0, 5});
  Vertices vertices;
  EXPECT_FALSE(polyExtrude(mesh, dot, path, 0.01, 1, vertices));
  EXPECT_FALSE(polyExtrude(mesh, {}, path, 0.01, 1, vertices));
  EXPECT_FALSE(polyExtrude(mesh, square, {}, 0.01, 1, vertices));
  // In turn: the same face twice, a different number of corners, and no face.
  for (TopoMeshFace other : {square, dot, TopoMeshFace()})
    createBridge(mesh, square, other, path, 0.01, vertices);
  EXPECT_EQ(mesh.numFaces(), 2);
  EXPECT_EQ(mesh.numVertices(), 7);
}

}  // namespace
}  // namespace krModeling::test
