#include <gtest/gtest.h>

#include <cfloat>
#include <vector>

#include "geometry/mesh/queries/ScreenPicking.h"
#include "krThread/Pool.h"

namespace krGeom {
namespace {

using krLinear::Line;
using krLinear::ParamLine;
using krLinear::Point;
using krLinear::ProjMatrix;
using krLinear::ProjMatrixFlt;
using krLinear::Vector;

const ProjMatrixFlt kFlat;  // the screen shows x and y

CompactMesh makeMesh(const std::vector<MeshVertex>& vertices,
                     const std::vector<MeshTriangle>& triangles) {
  CompactMesh mesh(int(vertices.size()), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Both kinds of line from (x, y, 5) down.
void expectPick(const CompactMesh& mesh, double x, double y, int r, int triangle) {
  const Point origin(x, y, 5);
  const MeshCoord a =
      meshRayIntersectScreen(mesh, kFlat, int(x), int(y), r, ParamLine(origin, Vector(0, 0, -2)));
  const MeshCoord b =
      meshRayIntersectScreen(mesh, kFlat, int(x), int(y), r, Line(origin, Vector(0, 0, -2)));
  for (const MeshCoord& hit : {a, b}) {
    EXPECT_EQ(hit.triangle, triangle);
    if (hit.triangle < 0) continue;
    const Point p = hit.evaluate(mesh.getVertices(), mesh.getTriangles());
    EXPECT_NEAR(p.x, x, 1e-6);
    EXPECT_NEAR(p.y, y, 1e-6);
  }
}

TEST(ScreenPicking, TheNearestTriangleInFront) {
  const CompactMesh mesh = makeMesh({{0, 0, 1},
                                     {9, 0, 1},
                                     {0, 9, 1},
                                     {0, 0, 2},
                                     {9, 0, 2},
                                     {0, 9, 2},
                                     {0, 0, 7},
                                     {9, 0, 7},
                                     {0, 9, 7}},
                                    {{0, 1, 2}, {3, 4, 5}, {3, 4, 5}, {6, 7, 8}, {3, 3, 4}});
  expectPick(mesh, 2.5, 2.25, 1, 1);
  expectPick(mesh, 20, 2, 1, -1);
  expectPick(mesh, 8, 8, 1, -1);
}

// Only triangles that reach into the rectangle are tried.
TEST(ScreenPicking, Rectangles) {
  const CompactMesh mesh = makeMesh({{0, 2, 0}, {9, 2, 0}, {0, 9, 0}}, {{0, 1, 2}});
  const Line line(Point(1, 3, 5), Vector(0, 0, -1));
  EXPECT_EQ(meshRayIntersectScreen(mesh, kFlat, line).triangle, -1);
  EXPECT_EQ(meshRayIntersectScreen(mesh, kFlat, 1, 3, 2, line).triangle, 0);
}

// A large triangle that begins behind the eye.
TEST(ScreenPicking, VerticesBehindTheEye) {
  const CompactMesh mesh = makeMesh({{-9, -1, 9}, {9, -1, 9}, {0, -1, -90}}, {{0, 1, 2}});
  const float perspective[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, -1, -1, 0, 0, -.1f, 0};
  const Line line(Point(), Vector(0, -.2, -1));
  EXPECT_EQ(meshRayIntersectScreen(mesh, ProjMatrixFlt(perspective), line).triangle, 0);
}

TEST(ScreenPicking, ThreadsDoNotChangeTheResult) {
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  for (int i = 0; i < 12000; ++i) {
    const float z = (i * 7 % 100) / 100.f;
    vertices.insert(vertices.end(), {{-1, -1, z}, {1, -1, z}, {0, 1, z}});
    triangles.push_back({3 * i, 3 * i + 1, 3 * i + 2});
  }
  const CompactMesh mesh = makeMesh(vertices, triangles);
  krThread::Pool pool(3);
  krUtil::ThreadPool::install(&pool);
  const MeshCoord hit = meshRayIntersectScreen(mesh, kFlat, Line(Point(0, 0, 5), Vector(0, 0, -1)));
  krUtil::ThreadPool::install(nullptr);
  EXPECT_EQ(hit.triangle, 57);  // the first of those at 0.99
}

TEST(ScreenPicking, Strips) {
  const float xyz[] = {0, 0, 0, 7, 4, 0, 0, 7, 0, 4, 0, 7, 4, 4, 0, 7};  // with one float between
  const MeshSequenceShort strips(kr::vector<kr::vector<unsigned short>>{{0, 1, 2, 3}});
  double distance;
  const ParamLine line(Point(3, 3, 5), Vector(0, 0, -2));
  const MeshCoord hit = meshRayIntersectScreen(xyz, 4, 4, strips, kFlat, 3, 3, 1, line, distance);
  EXPECT_EQ(hit.triangle, 1);
  EXPECT_EQ(distance, 5);
  EXPECT_EQ(hit.w[2], .5);  // (2, 1, 3)

  const kr::vector<ParamLine> lines{line, ParamLine(line.origin, Vector()),
                                    ParamLine(Point(1, 1, 3), Vector(0, 0, -1))};
  kr::vector<double> distances;
  kr::vector<MeshCoord> coords;
  meshRayIntersectScreen(xyz, 4, 4, strips, ProjMatrix(), 0, 9, 0, 9, lines, distances, coords);
  EXPECT_EQ(distances, (kr::vector<double>{5, DBL_MAX, 3}));
  EXPECT_EQ(coords[0].triangle, 1);
  EXPECT_EQ(coords[1].triangle, -1);
  EXPECT_EQ(coords[2].triangle, 0);
}

}  // namespace
}  // namespace krGeom
