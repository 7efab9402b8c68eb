/*
 * Feeds points, segments, polygons and a small mesh to the clipping code and compares outcodes,
 * verdicts and reported pieces with values worked out by hand. Apart from the test with an eye,
 * the matrix is a default one, so coordinates can be read directly against a box from -1 to 1. In
 * the strip and mesh tests the user pointer leads to an object that holds the algorithm itself,
 * which is asked for the current number while its evaluation is still running.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "geometry/space/Clip.h"

namespace krGeom::Clip {
namespace {

using krLinear::HPoint;
using krLinear::ProjMatrixFlt;

const ProjMatrixFlt kUnit;

TEST(Clip, Points) {
  // Beyond x = 1, beyond y = -1, at the centre, and not a number. Comparisons with NAN are false,
  // so it takes care to give such a point a code at all.
  const float points[] = {2, 0, 0, 0, -3, 0, 0, 0, 0, NAN, 0, 0};
  kr::vector<Vertex> out;
  EXPECT_EQ(projectVertices(points, 4, kUnit, out, false), kVisible);
  EXPECT_EQ(out[0].code, 2);
  EXPECT_EQ(out[1].code, 4);
  EXPECT_EQ(out[2].code, 0);
  EXPECT_NE(out[3].code, 0);
  EXPECT_EQ(projectVertices(points, 4, kUnit, out, true), kVisible);
  EXPECT_TRUE(out.isEmpty());
  // Both points are outside, but of different sides, so the line between them might still cross
  // the box. One outside point, or none at all, settles it as hidden.
  EXPECT_EQ(clipVertices(points, 2, kUnit), kUndecided);
  EXPECT_EQ(clipVertices(points, 1, kUnit), kHidden);
  EXPECT_EQ(clipVertices(points, 0, kUnit), kHidden);
  EXPECT_TRUE(evaluatePoint(points + 6, kUnit));
}

TEST(Clip, Segments) {
  // Where x reaches -1, "cuts a corner off" has y = 0.75, within the box, and "passes a corner"
  // has y = 1.1, just above it.
  const struct {
    const char* name;
    float ends[6];
    bool visible;
  } cases[] = {
      {"right through", {-2, 0, 0, 2, 0, 0}, true},
      {"beyond one side", {2, 0, 0, 3, 5, 0}, false},
      {"cuts a corner off", {-2, 0, 0, 0, 1.5f, 0}, true},
      {"passes a corner", {-2, .5f, 0, .5f, 2, 0}, false},
      {"passes, from an edge region", {-2, 1.5f, 0, -1.5f, 2, 0}, false},
      {"between edge regions", {-1.5f, 0, -3, 1.5f, 0, 3}, true},
      {"between corner regions", {-2, -2, -2, 2, 2, 2}, true},
  };
  for (const auto& c : cases) {
    for (const bool withFunction : {false, true}) {
      int calls = 0;
      LineAlgorithm lines;
      const auto count = [](void* user, const HPoint&, const HPoint&) {
        return ++*static_cast<int*>(user) > 0;
      };
      if (withFunction) lines.setLineFunc(count, &calls);
      EXPECT_EQ(lines.evaluateStrip(c.ends, 2, kUnit), c.visible) << c.name;
      EXPECT_EQ(lines.evaluateSegments(c.ends, 2, kUnit), c.visible) << c.name;
      // The strip and the segment list each hold one segment, so a visible case is reported twice
      // in all. The bools count as 0 or 1.
      EXPECT_EQ(calls, 2 * withFunction * c.visible) << c.name;
    }
  }
}

// The eye looks along z from the origin. What lies behind it must not seem to be in front.
TEST(Clip, SegmentsThatPassTheEye) {
  // Leaves x and y, turns the depth into z - 0.1 and w into z. Behind the eye w is negative, and
  // dividing by it would mirror a point to the other side.
  const float values[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 1, 0, 0, -.1f, 0};
  const ProjMatrixFlt matrix(values);
  // Each segment starts behind the eye. The last one ends in view, as 0.4 and 1.3 are less than
  // its z of 1.6; the first ends outside, with y = 1.7 against z = 1.6.
  const struct {
    float ends[6];
    bool visible;
  } cases[] = {{{1.2f, -.8f, -1, -.2f, 1.7f, 1.6f}, false},
               {{1.2f, .7f, -1.8f, -.6f, 2, 1.7f}, false},
               {{-1.9f, .4f, -1.4f, 1.8f, -2, 1.5f}, false},
               {{-1.2f, 1.6f, -.3f, -.4f, -1.3f, 1.6f}, true}};
  for (const auto& c : cases)
    EXPECT_EQ(LineAlgorithm().evaluateStrip(c.ends, 2, matrix), c.visible) << c.ends[0];
}

TEST(Clip, StripsTellTheirSegments) {
  // Along x the strip goes 0, 0.5, 3, 4, 0. Segment 2, from 3 to 4, is hidden, yet the next keeps
  // number 3: numbers are places in the strip.
  const float points[] = {0, 0, 0, .5f, 0, 0, 3, 0, 0, 4, 0, 0, 0, 0, 0};
  struct Log {
    LineAlgorithm lines;
    std::vector<int> segments;
  } log;
  log.lines.setLineFunc(
      [](void* user, const HPoint&, const HPoint&) {
        static_cast<Log*>(user)->segments.push_back(
            static_cast<Log*>(user)->lines.getLineSegmentNum());
        return false;  // does not matter
      },
      &log);
  EXPECT_TRUE(log.lines.evaluateStrip(points, 5, kUnit));
  EXPECT_THAT(log.segments, testing::ElementsAre(0, 1, 3));
}

// Takes at most kMaxVertices vertices. The mask keeps its default, so cuts compute x, y, z and w.
ClipPolygon makePolygon(std::initializer_list<ClipVert> vertices) {
  ClipPolygon polygon;
  for (const ClipVert& v : vertices) polygon.vertices[polygon.count++] = v;
  return polygon;
}

TEST(Clip, Polygons) {
  ClipPolygon p = makePolygon({{{0, 0, 0, 1}}, {{3, 0, 0, 1}}, {{0, 3, 0, 1}}});
  // The side x = 1 cuts first and leaves (0, 0), (1, 0), (1, 2), (0, 3). Then y = 1 cuts the
  // closing edge, from the last vertex to the first, which puts (0, 1) in front.
  EXPECT_EQ(clipTriangle(p, ClipBox()), kIntersectionClipped);
  ASSERT_EQ(p.count, 4);
  const double expected[][2] = {{0, 1}, {0, 0}, {1, 0}, {1, 1}};
  for (int i = 0; i < 4; ++i) {
    EXPECT_NEAR(p.vertices[i].values[0], expected[i][0], 1e-12);
    EXPECT_NEAR(p.vertices[i].values[1], expected[i][1], 1e-12);
  }
  // Goes on with the square that the first call left, so the order of these calls matters.
  EXPECT_EQ(clipTriangle(p, ClipBox{{-2, -2, -2}, {2, 2, 2}}), kIntersectionInside);
  EXPECT_EQ(clipTriangle(p, ClipBox{{2, -2, -2}, {3, 2, 2}}), kIntersectionOutside);
  EXPECT_EQ(p.count, 0);
  // Cut by every side.
  p = makePolygon({{{-2, -2, -2.1, 1}}, {{2.2, -1.9, 0, 1}}, {{0, 2.3, 2, 1}}});
  EXPECT_EQ(clipTriangle(p, ClipBox()), kIntersectionClipped);
  // Three corners, and at most one more for each of the six sides.
  EXPECT_LE(p.count, 9);
}

// The constructor hands out its own address, so a Seen must stay in place: the function of a copy
// would still report to the first object.
struct Seen {
  TriangleAlgorithm triangles;
  bool goOn = true, cull = false;
  std::vector<int> numbers;
  double uSum = 0;

  Seen() {
    triangles.setTriangleFunc([](void* user, const HPoint&, const HPoint&,
                                 const HPoint&) { return static_cast<Seen*>(user)->take(); },
                              this);
  }
  bool take() {
    numbers.push_back(triangles.getTriangleNum());
    MeshUV uv[3];
    triangles.getUVs(uv[0], uv[1], uv[2]);
    for (const MeshUV& p : uv) uSum += p.u;
    if (cull) triangles.cullFace({0, 0, 0}, {0, 1, 0}, {1, 0, 0});
    return goOn;
  }
};

TEST(Clip, Triangles) {
  // One inside, one that reaches out to x = 2, one beside.
  const MeshVertex vertices[] = {{0, 0, 0}, {.5f, 0, 0}, {0, .5f, 0},
                                 {2, 0, 0}, {3, 0, 0},   {3, 1, 0}};
  const MeshUV uvs[] = {{0, 0}, {.5f, 0}, {0, 0}, {2, 0}, {3, 0}, {3, 0}};
  const MeshTriangle corners[] = {{0, 1, 2}, {0, 3, 2}, {3, 4, 5}};
  CompactMesh mesh(6, vertices, nullptr, uvs, nullptr);
  mesh.copyTriangles(3, corners);

  Seen seen;
  EXPECT_TRUE(seen.triangles.evaluateMesh(mesh, kUnit));
  // Cut at x = 1, the second triangle has four corners and arrives as two pieces with the same
  // number.
  EXPECT_THAT(seen.numbers, testing::ElementsAre(0, 1, 1));
  EXPECT_FLOAT_EQ(seen.uSum, .5f + 3);  // u is x: corners 0, 0, 1 and 0, 1, 1 of the cut one

  seen.goOn = false;
  seen.numbers.clear();
  EXPECT_TRUE(seen.triangles.evaluateMesh(mesh, kUnit));
  // Returning false ends the walk after one triangle, but that one already counts as visible.
  EXPECT_EQ(seen.numbers.size(), 1u);

  seen.triangles.setSelectedTrianglesOnly(true);
  // Nothing is selected yet. Triangle 2, selected next, lies wholly beyond x = 1, so the result
  // turns true only with triangle 1.
  EXPECT_FALSE(seen.triangles.evaluateMesh(mesh, kUnit));
  mesh.getSelectedTriangles().resize(3);
  mesh.getSelectedTriangles().setBit(2);
  seen.triangles.setTriangleFunc(nullptr, nullptr);
  EXPECT_FALSE(seen.triangles.evaluateMesh(mesh, kUnit));
  mesh.getSelectedTriangles().setBit(1);
  EXPECT_TRUE(seen.triangles.evaluateMesh(mesh, kUnit));
}

TEST(Clip, CulledFaces) {
  const MeshVertex vertices[] = {{0, 0, 0}, {.5f, 0, 0}, {0, .5f, 0}};
  const MeshTriangle corners[] = {{0, 1, 2}};
  CompactMesh mesh(3, vertices, nullptr, nullptr, nullptr);
  mesh.copyTriangles(1, corners);
  Seen seen;
  seen.cull = true;
  seen.triangles.setCullFaces(false, true);
  EXPECT_FALSE(seen.triangles.evaluateMesh(mesh, kUnit));  // the function saw it clockwise
  EXPECT_FALSE(seen.triangles.isFrontFacing());
  seen.cull = false;
  EXPECT_TRUE(seen.triangles.evaluateMesh(mesh, kUnit));  // what was culled is forgotten
  seen.cull = true;
  seen.triangles.setClockwiseFront(true);
  // With clockwise as the front, the same corners from cullFace now make a face that is kept.
  EXPECT_TRUE(seen.triangles.evaluateMesh(mesh, kUnit));
}

}  // namespace
}  // namespace krGeom::Clip
