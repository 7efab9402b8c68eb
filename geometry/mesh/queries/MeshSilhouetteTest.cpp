/*
 * Checks the segments by properties known from geometry and by counts. A sphere's silhouette has
 * to be a closed circle of known place, length and direction; pairs of triangles with chosen
 * normals cover folds, flat triangles, corners and seams. A mesh without normals gives nothing.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/queries/MeshSilhouette.h"

namespace krGeom {
namespace {

// The segments of the sphere's silhouette, turned so that none of its vertices lies on it.
TEST(MeshSilhouette, SurroundsASphere) {
  const CompactMesh sphere = test::makeSphere(4);
  const MeshSilhouette silhouette(sphere, 1e-6f);
  const krLinear::Vector direction = krLinear::Normal(0.31, 0.47, 0.83);
  for (const double distance : {0.0, 3.0}) {  // 0: from infinitely far
    const auto lines = distance > 0 ? silhouette.computePersp(krLinear::PointFlt(
                                          krLinear::Point::origin + direction * distance))
                                    : silhouette.computeOrtho(krLinear::VectorFlt(direction));
    const int n = lines->getNumLineStrips();
    ASSERT_GT(n, 30);
    ASSERT_EQ(lines->getNumVertices(), 2 * n);
    double length = 0, turn = 0;
    for (int i = 0; i < n; ++i) {
      const krLinear::Point a = lines->getVertices()[2 * i].asPoint();
      const krLinear::Point b = lines->getVertices()[2 * i + 1].asPoint();
      // On the unit sphere the normal equals the point p, and p * (eye - p) = 0 gives p * eye = 1:
      // seen from 3 away, the circle lies at height 1/3.
      EXPECT_NEAR(a.asVector() * direction, distance > 0 ? 1 / distance : 0, 0.01);
      length += (b - a).length();
      // Adds up twice the enclosed area, positive when the segments run counterclockwise for the
      // viewer.
      turn += cross(a.asVector(), b.asVector()) * direction;
      int numNext = 0;  // segments that go on from here
      for (int k = 0; k < n; ++k) {
        numNext += (lines->getVertices()[2 * k].asPoint() - b).length() < 1e-5;
      }
      // One successor for each end means closed curves without gaps or forks.
      EXPECT_EQ(numNext, 1);
    }
    // For distance 3 the radius is about 0.943 and the length about 5.92.
    const double radius = distance > 0 ? std::sqrt(1 - 1 / distance / distance) : 1;
    EXPECT_NEAR(length, 2 * M_PI * radius, 0.1);
    EXPECT_GT(turn, 0);  // the front on the left
  }
}

// Two triangles on the edge 0-1, which lies on the silhouette.
TEST(MeshSilhouette, EdgesAndFlatTriangles) {
  // In the flat case, the first triangle adds its three edges and the second the shared one again,
  // which makes 4. With adjacency the second finds a flat neighbour, which is no fold, and 3
  // remain. Through a corner, the second triangle has signs 1, 0, 1 and adds nothing.
  const struct {
    const char* name;
    float facing[4];  // z of the normals
    int numSegments, numWithAdjacency, numFlat;
  } cases[] = {
      {"fold", {0, 0, 1, -1}, 2, 1, 0}, {"both in front", {0, 0, 1, 1}, 2, 0, 0},
      {"flat", {0, 0, 0, 1}, 4, 3, 1},  {"through a corner", {0, 1, -1, 1}, 1, 1, 0},
      {"none", {1, 1, 1, 1}, 0, 0, 0},
  };
  for (const auto& c : cases) {
    CompactMesh mesh = test::makeSheet(2);
    const int triangles[] = {0, 1, 2, 1, 0, 3};
    mesh.copyTriangles(2, triangles);
    // The view direction is z, so these numbers become the vertices' values unchanged.
    for (int v = 0; v < 4; ++v) mesh.getNormals()[v] = {0, 0, c.facing[v]};
    MeshAdjTris adjacency;
    meshAdjTris(mesh, adjacency);
    MeshSilhouette silhouette(mesh, 0.001f);
    std::deque<MeshCoord> segments;
    const auto count = [&] {
      silhouette.computeOrthoOnMesh({0, 0, 1}, segments);
      return int(segments.size() / 2);
    };
    EXPECT_EQ(count(), c.numSegments) << c.name;
    silhouette.setAdjacentTrianglesForDuplicateEdgeDetection(adjacency);
    EXPECT_EQ(count(), c.numWithAdjacency) << c.name;
    kr::list<int> flat;
    silhouette.setZeroCrossingTriangleList(&flat);
    // Called for the list it fills; the number of segments doesn't matter here.
    count();
    EXPECT_EQ(flat.size(), c.numFlat) << c.name;
  }
  // The same fold on a seam, where each triangle has vertices of its own.
  CompactMesh mesh = test::makeSheet(2);
  const int triangles[] = {0, 1, 2, 1, 0, 3};
  mesh.copyTriangles(2, triangles);
  for (int v = 0; v < 4; ++v) mesh.getNormals()[v] = {0, 0, cases[0].facing[v]};
  // The triangles share no indices now, so the neighbour has to be found through the seams;
  // without it the edge would count as a rim and no segment would come.
  const CompactMesh seam = test::makeSeams(mesh, [](int t) { return t; });
  MeshAdjTris adjacency;
  meshAdjTris(seam, adjacency);
  MeshSilhouette silhouette(seam, 0.001f);
  silhouette.setAdjacentTrianglesForDuplicateEdgeDetection(adjacency);
  EXPECT_EQ(silhouette.computeOrtho({0, 0, 1})->getNumLineStrips(), 1);

  CompactMesh noNormals = test::makeSheet(2);
  noNormals.deleteNormals();
  EXPECT_EQ(MeshSilhouette(noNormals, 0).computeOrtho({0, 0, 1})->getNumVertices(), 0);
}

}  // namespace
}  // namespace krGeom
