/*
 * Builds flat shapes, boxes, arcs, strips and round solids from small numbers and compares the
 * meshes with values worked out by hand. The tests pin vertex numbers and triangle order as well
 * as positions, so a builder that reorders its output breaks them even if the shape stays the
 * same. Winding is tested against the normals, and for the sphere and the cone the volume is
 * tested too.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/making/MeshPrimitives.h"
#include "geometry/mesh/making/MeshRoundSolids.h"
#include "geometry/mesh/measuring/MeshMass.h"

namespace krGeom {
namespace {

constexpr double kPi = std::numbers::pi;

// The assertion keeps v inside the array, but it leaves only this function: the calling test goes
// on.
void expectVertex(const CompactMesh& mesh, int v, const krLinear::Point& p) {
  ASSERT_LT(v, mesh.getNumVertices());
  EXPECT_LT((mesh.getVertices()[v].asPoint() - p).length(), 1e-6) << v;
}

std::vector<int> trianglesOf(const CompactMesh& mesh) {
  return {mesh.getTrianglesRaw(), mesh.getTrianglesRaw() + 3 * mesh.getNumTriangles()};
}

// Whether every triangle runs counterclockwise as seen from where its normals point.
void expectOutward(const CompactMesh& mesh) {
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    const krLinear::Point p = mesh.getVertices()[a].asPoint();
    const krLinear::Vector normal =
        cross(mesh.getVertices()[b].asPoint() - p, mesh.getVertices()[c].asPoint() - p);
    // The product must exceed 0 at each corner, so a triangle without area fails, and so does a
    // zero normal. The cone's apex has one, so cones cannot be put through this.
    for (const int v : {a, b, c}) {
      EXPECT_GT(normal * krLinear::Vector(krLinear::VectorFlt(mesh.getNormals()[v])), 0) << t;
    }
  }
}

TEST(MeshPrimitives, Rectangles) {
  const float unit[] = {0, 1}, wide[] = {0, 4};
  CompactMesh square, side, plane, corner;
  constructSquare(unit, 5, 2, square, true);
  expectVertex(square, 1, {1, 0, 5});
  expectVertex(square, 2, {0, 1, 5});
  EXPECT_EQ(trianglesOf(square), std::vector<int>({0, 1, 2, 3, 2, 1}));
  EXPECT_EQ(square.getUVs()[1].u, 1);
  expectOutward(square);
  constructSquare(unit, 5, 0, side, false);
  expectVertex(side, 1, {5, 1, 0});
  EXPECT_FALSE(side.getUVs());

  constructRectangle(krLinear::ParamPlane({1, 1, 1}, {2, 0, 0}, {0, 3, 0}, false), plane);
  // Built from a plane, vertex 2 is the corner opposite the origin, (1 + 2, 1 + 3); built from
  // ranges, it is a neighbour of vertex 0.
  expectVertex(plane, 2, {3, 4, 1});
  expectOutward(plane);
  const float notch[] = {1, 0.5f};
  constructRectangularCorner(wide, unit, notch, corner, true);
  expectVertex(corner, 0, {1, 0, 0});
  expectVertex(corner, 5, {1, 0.5, 0});
  // u is measured over the full range, not over what the notch leaves: x = 1 of 4 gives 0.25.
  EXPECT_EQ(corner.getUVs()[5].u, 0.25f);
  expectOutward(corner);
}

TEST(MeshPrimitives, Boxes) {
  const float range[] = {-1, 1};
  CompactMesh cube, edges;
  constructCube(range, cube);
  EXPECT_EQ(cube.getNumVertices(), 24);
  expectOutward(cube);
  constructBoxEdgeLineStrips(BoundingBox({0, 0, 0}, {1, 2, 3}), edges);
  expectVertex(edges, 7, {1, 2, 3});
  expectVertex(edges, 5, {1, 0, 3});
  // Three edges, an odd number, meet at each of the eight corners, so fewer than four strips
  // cannot cover the box.
  EXPECT_EQ(edges.getNumLineStrips(), 4);

  TopoMesh quads;
  const test::TopoMeshListener listener(quads);
  constructQuadCube(range, quads);
  constructSquare(range, 3, 2, quads);
  EXPECT_TRUE(quads.numVertices() == 12 && quads.numFaces() == 7 && listener.count == 2);
  // The centroid serves as the outward direction. This works because the cube is centred on the
  // origin and the square at z = 3 faces away from it.
  for (TopoMeshFace f = quads.firstFace(); f; f = f.next()) {
    const TopoMeshEdge e = f.edge();
    EXPECT_GT(cross(e.vector(), e.next().vector()) * f.centroid().asVector(), 0);
  }
}

TEST(MeshPrimitives, Arcs) {
  const struct {
    float start, end;
    int numLines;
  } cases[] = {{0, float(kPi), 4}, {float(kPi), 0, 4}, {0, 0.1f, 0}, {0, std::nanf(""), 0}};
  // With four segments per half turn, one spans about 0.785, so a sweep of 0.1 yields none. A NaN
  // angle must end the same way, as a single vertex.
  for (const auto& c : cases) {
    CompactMesh arc;
    constructArc({1, 2, 3}, 2, c.start, c.end, 2, 4, arc);
    EXPECT_EQ(arc.getNumLines(), c.numLines);
    ASSERT_EQ(arc.getNumVertices(), c.numLines + 1);
    if (c.numLines == 0) continue;
    expectVertex(arc, 0, {1 + 2 * std::cos(c.start), 2 + 2 * std::sin(c.start), 3});
    expectVertex(arc, 2, {1, 4, 3});
    expectVertex(arc, 4, {1 + 2 * std::cos(c.end), 2 + 2 * std::sin(c.end), 3});
  }
  CompactMesh circle, disk;
  constructCircle({}, 1, 2, 4, circle);
  EXPECT_EQ(circle.getLineStripLengths()[0], 5);
  // Exact equality holds for a copy; a vertex computed at 2 pi could differ by rounding.
  EXPECT_TRUE(circle.getVertices()[4] == circle.getVertices()[0]);
  constructDisk({}, 1, 1, 3, disk);
  EXPECT_EQ(trianglesOf(disk), std::vector<int>({0, 1, 2, 0, 2, 3, 0, 3, 1}));
  expectOutward(disk);
}

TEST(MeshPrimitives, AnnularArcs) {
  for (const double sweep : {kPi / 2, -kPi / 2}) {
    CompactMesh band;
    constructAnnularArc(1, 2, sweep, 5, band);
    // Inner and outer vertices alternate, so 9 is the last of the five outer ones.
    expectVertex(band, 9, {0, sweep > 0 ? 2.0 : -2.0, 0});
    EXPECT_EQ(band.getUVs()[9].u, 1);
    expectOutward(band);
    band.deleteNormals();
    updateAnnularArc(3, 4, sweep, band);
    expectVertex(band, 0, {3, 0, 0});
  }
  CompactMesh single, sheet = test::makeSheet(4);
  constructAnnularArc(1, 2, 1, 1, single);
  expectVertex(single, 1, {2, 0, 0});
  EXPECT_EQ(single.getUVs()[1].u, 0);
  updateAnnularArc(3, 4, 1, sheet);
  // The sheet is no band and stays as it was; an update would have moved this vertex to (4, 0, 0).
  expectVertex(sheet, 1, {1, 0, 0});
}

TEST(MeshPrimitives, Lines) {
  const kr::vector<krLinear::Point2> points = {{0, 0}, {1, 0}, {1, 1}};
  const auto closed = constructLineStrip(points, true), open = constructLineStrip(points, false);
  EXPECT_EQ(closed->getNumVertices(), 4);
  EXPECT_EQ(closed->getLineStripPoints()[3], 0);
  EXPECT_EQ(open->getLineStripLengths()[0], 3);
  EXPECT_FALSE(constructLineStrip(kr::vector<krLinear::Point>(1), true));

  Polyline2d boundary;
  for (const krLinear::Point2& p : points) boundary.appendVertex(p);
  boundary.appendVertex(points[0]);
  const auto polygon = constructPolygonFromConvexBoundary(boundary);
  EXPECT_EQ(trianglesOf(*polygon), std::vector<int>({0, 1, 2}));
  EXPECT_EQ(constructPolygonFromConvexBoundary({})->getNumTriangles(), 0);

  CompactMesh segment;
  constructLineSegment(krLinear::ParamLine({1, 0, 0}, krLinear::Vector(2, 0, 0)), segment, 5, 6);
  expectVertex(segment, 1, {3, 0, 0});
  EXPECT_EQ(segment.getAttributes("T")->asFloat()[1], 6);
  const auto infinite = constructInfiniteLine({{1, 2, 3}, krLinear::Normal::xAxis});
  // This is the negated direction, not a point of the line, which runs at y = 2 and z = 3.
  expectVertex(*infinite, 0, {-1, 0, 0});
  expectVertex(*infinite, 1, {1, 2, 3});
  EXPECT_EQ(infinite->getAttributes("W")->asFloat()[1], 1);
}

TEST(MeshRoundSolids, Spheres) {
  for (const int n : {1, 2, 20}) {
    kr::Reference<CompactMesh> sphere(new CompactMesh);
    constructSphere({1, 2, 3}, 2, n, *sphere);
    EXPECT_EQ(sphere->getNumVertices(), 8 * n * n - 4 * n + 2);
    EXPECT_EQ(sphere->getNumTriangles(), 16 * n * n - 8 * n);
    expectOutward(*sphere);
    kr::list<kr::Reference<CompactMesh>> solids;
    solids.append(sphere);
    const double volume = MeshMassCalculator(solids).calculateVolume();
    // The exact volume is about 33.5. With n = 1 the sphere is an octahedron of about 10.7, hence
    // the wide tolerance, which still rejects a negative volume.
    EXPECT_NEAR(volume, 32 * kPi / 3, n == 20 ? 0.2 : 25);

    CompactMesh octant;
    // Passing n - 1 gives n rings of n + 1 vertices plus the pole; n = 1 reaches the smallest
    // octant, a single triangle.
    constructSphereOctant({1, 2, 3}, 2, n - 1, octant);
    EXPECT_EQ(octant.getNumVertices(), n * (n + 1) + 1);
    expectVertex(octant, octant.getNumVertices() - 1, {1, 4, 3});
    expectOutward(octant);
  }
}

TEST(MeshRoundSolids, ConesAndCylinders) {
  CompactMesh cone, cylinder;
  constructCone({0, 0, 1}, {0, 0, 5}, 2, 3, 1, cone);
  EXPECT_EQ(cone.getNumVertices(), 10);
  expectVertex(cone, 1, {0, 0, 7});
  const MeshNormal side = cone.getNormals()[2];
  const MeshVertex rim = cone.getVertices()[2];
  EXPECT_GT(side.x * rim.x + side.y * rim.y, 0);
  EXPECT_LT(side.z, 0);
  // Ten million times smaller, the cone must keep its normals, though products of its raw edge
  // vectors would be nearly zero.
  constructCone({0, 0, 1e-7}, {0, 0, 5}, 2e-7f, 3, 1, cone);
  EXPECT_NEAR(cone.getNormals()[2].z, side.z, 1e-6);
  const kr::Reference<CompactMesh> fine(new CompactMesh);
  constructCone({0, 0, 1}, {0, 0, 5}, 2, 3, 20, *fine);
  kr::list<kr::Reference<CompactMesh>> solids;
  solids.append(fine);
  EXPECT_NEAR(MeshMassCalculator(solids).calculateVolume(), 8 * kPi, 0.1);
  constructCylinder({0, 0, 0}, {0, 0, 1}, 1, 3, 4, cylinder);
  EXPECT_EQ(cylinder.getVertices()[20].z, 3);
  expectOutward(cylinder);
}

}  // namespace
}  // namespace krGeom
