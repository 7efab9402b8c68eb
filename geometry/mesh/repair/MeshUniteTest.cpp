#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <span>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshCharacteristics.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/editing/MeshOffset.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/making/MeshPrimitives.h"
#include "geometry/mesh/making/MeshRoundSolids.h"
#include "geometry/mesh/repair/MeshBodies.h"
#include "geometry/mesh/repair/MeshPieces.h"
#include "geometry/mesh/repair/MeshSlits.h"
#include "geometry/mesh/repair/MeshUnite.h"
#include "geometry/mesh/repair/TestBodies.h"

namespace krGeom {
namespace {

using namespace test;

CompactMesh makeBalls(double distance, int numSegments, float secondRadius = 4) {
  CompactMesh balls[2];
  kr::list<MeshPlacement> placements;
  for (const int i : {0, 1}) {
    constructSphere(krLinear::Point(i * distance, i * 0.01, i * 0.02), i == 0 ? 4 : secondRadius,
                    numSegments, balls[i]);
    placements.append(MeshPlacement());
    placements.back().mesh = &balls[i];
  }
  CompactMesh mesh;
  meshConcatenate(mesh, placements, nullptr, nullptr);
  return mesh;
}

void addBodies(CompactMesh& mesh, const CompactMesh& bodies) {
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + bodies.getNumVertices());
  std::copy_n(bodies.getVertices(), bodies.getNumVertices(), mesh.getVertices() + first);
  for (int t = 0; t < bodies.getNumTriangles(); ++t) {
    const MeshTriangle& c = bodies.getTriangles()[t];
    addTriangles(mesh, {{{first + c[0], first + c[1], first + c[2]}}});
  }
}

bool needsRepair(CompactMesh& mesh) {
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  return repair.needsRepair();
}

TEST(MeshUnite, BodiesThatCrossBecomeOne) {
  const struct {
    const char* name;
    CompactMesh mesh;
    double volume;
  } cases[] = {
      {"at their corners", makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}}}), 15},
      {"a thin plate right through",
       makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{5, 5, 0.01}, {-1, -1, 1}}}), 27.16},
      {"turned", makeBoxes({{{2, 2, 2}, {-1, -1, 0}}, {{2, 2, 4}, {-1, -1, -1}, M_PI / 4}}),
       24 - 16 * std::tan(M_PI / 8)},
      {"with sides in one plane", makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{3, 1, 3}, {1, 1, 0}}}), 30},
      {"side by side", makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{2, 2, 2}, {3, 0.5, 0.5}}}), 35},
      {"flush in a side", makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{1, 1, 1}, {1, 1, 2}}}), 27},
      {"one inside out", makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}, 0, true}}), 15},
      {"a hollow one inside out",
       makeBoxes({{{4, 4, 4}, {0, 0, 0}, 0, true}, {{1, 1, 1}, {1, 1, 1}}, {{2, 2, 2}, {3, 3, 3}}}),
       70},
      {"a bar through a hollow one that fills its cavity",
       makeBoxes(
           {{{4, 4, 4}, {0, 0, 0}}, {{1, 1, 1}, {1, 1, 1}, 0, true}, {{2, 2, 6}, {0.5, 0.5, 0.5}}}),
       74},
      {"a rung that is inside out, let in between two posts",
       makeBoxes(
           {{{4, 4, 40}, {0, 0, 0}}, {{4, 4, 40}, {36, 0, 0}}, {{36, 2, 2}, {2, 1, 9}, 0, true}}),
       1408},
      {"one inside out that only touches",
       makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{2, 2, 2}, {3, 0.5, 0.5}, 0, true}}), 35},
      {"a hollow one with a boss in its wall and a foot, mirrored",
       makeBoxes({{{4, 4, 4}, {0, 0, 0}, 0, true},
                  {{2, 2, 2}, {1, 1, 1}},
                  {{1, 1, 1.5}, {1.5, 1.5, 0.5}, 0, true},
                  {{1, 1, 1}, {0, 0, -1}, 0, true}}),
       58},
      {"in a cavity, a bar that stands in its wall",
       makeBoxes(
           {{{5, 5, 5}, {0, 0, 0}}, {{3, 3, 3}, {1, 1, 1}, 0, true}, {{1, 1, 2}, {2, 2, 0.5}}}),
       99.5},
      {"the same, the bar inside out",
       makeBoxes({{{5, 5, 5}, {0, 0, 0}},
                  {{3, 3, 3}, {1, 1, 1}, 0, true},
                  {{1, 1, 2}, {2, 2, 0.5}, 0, true}}),
       99.5},
      {"hollow ones that reach into each other's cavity",
       makeBoxes({{{5, 5, 5}, {0, 0, 0}},
                  {{3, 3, 3}, {1, 1, 1}, 0, true},
                  {{5, 5, 5}, {0, 2, 1}},
                  {{3, 3, 3}, {1, 3, 2}, 0, true}}),
       166},
      {"hollow ones whose cavities cross all walls",
       makeBoxes({{{10, 6, 5}, {1, 5, 5}},
                  {{8, 4, 3}, {2, 6, 6}, 0, true},
                  {{7, 8, 6}, {5, 4, 5}},
                  {{5, 6, 4}, {6, 5, 6}, 0, true}}),
       372},
      {"hollow ones whose cavities have a side in common",
       makeBoxes({{{4, 4, 4}, {0, 0, 0}},
                  {{2, 2, 2}, {1, 1, 1}, 0, true},
                  {{5, 5, 5}, {-0.5, -0.5, 2}},
                  {{2, 2, 2}, {1, 1, 3}, 0, true}}),
       149},
      {"a shaft in one of two bores that cross",
       makeBoxes({{{9, 9, 9}, {0, 0, 0}},
                  {{7, 2, 2}, {1, 3, 3}, 0, true},
                  {{2, 7, 2}, {4, 1, 3}, 0, true},
                  {{8, 1.5, 1.5}, {0.5, 3.25, 3.25}}}),
       729 - 48 + 7 * 2.25},
      {"a bar in the wall of a vessel that stands in a vessel",
       makeBoxes({{{9, 9, 9}, {0, 0, 0}},
                  {{7, 7, 7}, {1, 1, 1}, 0, true},
                  {{5, 5, 5}, {2, 2, 2}},
                  {{3, 3, 3}, {3, 3, 3}, 0, true},
                  {{1, 1, 2}, {4, 4, 2.5}}}),
       485.5},
      {"a cup in a vessel, whose cavity comes out of it up to the lid",
       makeBoxes({{{9, 9, 9}, {0, 0, 0}},
                  {{7, 7, 7}, {1, 1, 1}, 0, true},
                  {{4, 4, 5}, {2, 2, 2}},
                  {{2, 2, 5}, {3, 3, 3}, 0, true}}),
       386 + 80 - 16},
  };
  for (const auto& [name, input, volume] : cases) {
    for (CompactMesh mesh : {input, withOwnCorners(input)}) {
      SCOPED_TRACE(testing::Message() << name << ", vertices: " << mesh.getNumVertices());
      EXPECT_TRUE(repairAll(mesh));
      EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4);
    }
  }
}

// Rounding makes them cross a little, before and after.
TEST(MeshUnite, TurnedBodiesThatTouchAreRepaired) {
  for (double angle = 0; angle < 1.5; angle += 0.1) {
    CompactMesh mesh = makeBoxes({{{3, 3, 3}, {0, 0, 0}, angle},
                                  {{2, 2, 2}, {3, 0.5, 0.5}, angle},
                                  {{2, 2, 2}, {1, 3, 2}, angle},
                                  {{1, 3, 3}, {1, 3, -6}, angle},
                                  {{2, 2, 1}, {0, 1, -5}, angle}});
    EXPECT_TRUE(repairAll(mesh)) << angle;
    EXPECT_EQ(countHoles(mesh), 0) << angle;
    EXPECT_NEAR(volumeOf(mesh), 56, 1e-4) << angle;
  }
}

// Rounding lets them sink in, or not.
TEST(MeshUnite, TurnedBodiesThatLieFlushInOthersCountOnce) {
  for (double angle = 0; angle < 1.5; angle += 0.05) {
    const Box solid = {{3, 3, 3}, {5, 0, 0}, angle}, cavity = {{1, 1, 1}, {6, 1, 1}, angle, true};
    const Box pad = {{1, 1, 1}, {6, 2, 1}, angle};
    const Box inPad = {{0.5, 0.5, 0.5}, {6.25, 2.25, 1.25}, angle, true};
    const struct {
      const char* name;
      CompactMesh mesh;
      double volume;
    } cases[] = {
        {"in a side", makeBoxes({solid, pad}), 27},
        {"in one that lies so in a third",
         makeBoxes({solid, {{2, 2, 2}, {5.5, 1, 0.5}, angle}, pad}), 27},
        {"the same twice", makeBoxes({solid, solid}), 27},
        {"in the wall of a cavity",
         makeBoxes({solid, cavity, {{0.5, 0.5, 0.5}, {6.25, 2, 1.25}, angle}}), 26},
        {"a hollow one", makeBoxes({solid, pad, inPad}), 27},
        {"two hollow ones in one place", makeBoxes({solid, solid, cavity, cavity}), 26},
        {"three", makeBoxes({solid, cavity, solid, cavity, solid, cavity}), 26},
        {"a hollow one and a solid one in one place", makeBoxes({solid, cavity, solid}), 27},
        {"in a socket, a plug that doesn't reach its end",
         makeBoxes({{{3, 3, 3}, {5, 0, 0}, angle},
                    {{1, 2, 1}, {6, 1, 1}, angle, true},
                    {{0.5, 1, 0.5}, {6.25, 2, 1.25}, angle}}),
         25.25},
    };
    for (const auto& [name, input, volume] : cases) {
      CompactMesh mesh = input;
      bool isRepaired = false;
      MeshRepair repair(mesh);
      repair.checkSelfIntersection(true);
      repair.repairAll(&isRepaired);
      EXPECT_TRUE(isRepaired) << name << ' ' << angle;
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4) << name << ' ' << angle;
    }
  }
}

// In the order in which one models them.
TEST(MeshUnite, ToolsTakeAwayFromAllBeforeThem) {
  const struct {
    const char* name;
    CompactMesh mesh;
    double volume;
  } cases[] = {
      {"a pocket that ends flush in the surface",
       makeBoxes({{{40, 30, 20}, {0, 0, 0}}, {{8, 8, 8}, {16, 11, 12}, 0, true}}), 24000 - 512},
      {"a drill that is longer than its plate is thick",
       makeBoxes({{{10, 10, 1}, {0, 0, 0}}, {{2, 2, 40}, {4, 4, -20}, 0, true}}), 96},
      {"a bore through a wheel and its hub",
       makeBoxes({{{20, 20, 2}, {-10, -10, 0}},
                  {{6, 6, 6}, {-3, -3, -2}},
                  {{2, 2, 6}, {-1, -1, -2}, 0, true}}),
       800 + 36 * 4 - 24},
      {"a pocket that comes out with an edge only",
       makeBoxes({{{4, 4, 4}, {-3, -2, -1}}, {{2, 2, 2}, {-1, -1, 0}, M_PI / 4, true}}),
       64 - 8 + 2 * std::pow(std::sqrt(2) - 1, 2)},
      {"a bolt in a hole that was drawn beyond the surface",
       makeBoxes({{{10, 10, 10}, {0, 0, 0}},
                  {{4, 4, 7}, {3, 3, 5}, 0, true},
                  {{3, 3, 15}, {3.5, 3.5, 5}}}),
       1055},
      {"a wheel on an axle that is larger than it",
       makeBoxes({{{6, 6, 1}, {-3, -3, 0}},
                  {{4, 4, 2}, {-2, -2, -0.5}, 0, true},
                  {{3, 3, 40}, {-1.5, -1.5, -20}}}),
       380},
      {"a hole through a cavity",
       makeBoxes({{{10, 10, 4}, {0, 0, 0}},
                  {{6, 6, 2}, {2, 2, 1}, 0, true},
                  {{4, 4, 4.5}, {3, 3, -0.25}, 0, true}}),
       296},
      {"a screw with its head in a wider end of the hole",
       makeBoxes({{{12, 12, 10}, {0, 0, 0}},
                  {{4, 4, 11}, {4, 4, -0.5}, 0, true},
                  {{8, 8, 5.5}, {2, 2, 5}, 0, true},
                  {{4, 4, 5.5}, {4, 4, 0}},
                  {{8, 8, 1.5}, {2, 2, 5}}}),
       1216},
      {"a tool that lies in nothing, then all of it again",
       makeBoxes({{{1, 1, 1}, {5, 5, 5}, 0, true}, {{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {0, 0, 0}}}),
       8},
  };
  for (const auto& [name, input, volume] : cases) {
    for (CompactMesh mesh : {input, addNormals(input)}) {
      SCOPED_TRACE(testing::Message() << name << (mesh.getNormals() ? ", with normals" : ""));
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_EQ(countHoles(mesh), 0);
      EXPECT_FALSE(needsRepair(mesh));
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4);
    }
  }
}

// An oval top is let into a body, a neck into both, all flush and turned: rounding leaves slivers
// there.
TEST(MeshUnite, SliversWhereTurnedBodiesAreFlushRunTheSameWay) {
  struct Board {
    std::vector<krLinear::Point2> outline;
    double low, high;
    bool isTool;
  };
  const auto oval = [](double width) {
    std::vector<krLinear::Point2> outline;
    for (int i = 0; i < 40; ++i) {
      const double a = M_PI * i / 20;
      outline.emplace_back(width * std::cos(a),
                           width / 150 * (200 * std::sin(a) + 8 * std::sin(2 * a)));
    }
    return outline;
  };
  const Board rabbet{oval(150), 32, 38, true}, top{oval(145.5), 32, 38, false};
  const Board neck{{{-9, -11}, {47, -11}, {47, 420}, {-9, 420}}, 15, 38, false};
  const Board channel{{{11, -11}, {17, -11}, {17, 400}, {11, 400}}, 28, 38, true};
  const krLinear::AffineMatrixFlt turned(
      krLinear::AffineMatrix().rotate(0.8, krLinear::Normal(krLinear::Vector(1, 2, 3))));
  std::deque<CompactMesh> meshes;
  kr::list<MeshPlacement> placements;
  for (const auto& [outline, low, high, isTool] : {rabbet, top, neck, rabbet, top, channel}) {
    const int n = int(outline.size());
    CompactMesh& mesh = meshes.emplace_back();
    mesh.resizeVertexArray(2 * n);
    mesh.resizePolyArrays(6 * n, n + 2);
    int* corners = mesh.getPolyPoints();
    mesh.getPolyLengths()[n] = mesh.getPolyLengths()[n + 1] = n;
    for (int i = 0; i < n; ++i) {
      const int next = (i + 1) % n;
      mesh.getVertices()[i].set(outline[i].x, outline[i].y, low);
      mesh.getVertices()[n + i].set(outline[i].x, outline[i].y, high);
      mesh.getPolyLengths()[i] = 4;
      for (const int corner : {i, next, n + next, n + i}) *corners++ = corner;
    }
    for (int i = 0; i < n; ++i) corners[i] = n - 1 - i, corners[n + i] = n + i;
    meshTriangulate(mesh);
    if (isTool) meshReverseWinding(mesh, true);
    placements.append({turned, &mesh});
  }
  CompactMesh mesh;
  meshConcatenate(mesh, placements, nullptr, nullptr);
  EXPECT_TRUE(meshUniteBodies(mesh));
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  std::map<std::pair<int, int>, int> balance;  // of the ways along each side
  for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
    const int from = mesh.getTrianglesRaw()[i];
    const int to = mesh.getTrianglesRaw()[i % 3 == 2 ? i - 2 : i + 1];
    ++balance[{from, to}];
    --balance[{to, from}];
  }
  for (const auto& [side, difference] : balance) EXPECT_EQ(difference, 0);
}

// The cavity would come before its walls, and be filled.
TEST(MeshUnite, WhatIsUnitedTwiceStaysAsItIs) {
  CompactMesh mesh = makeBoxes({{{5, 5, 1}, {0, 0, 0}},
                                {{5, 1, 5}, {0, 0, 0}},
                                {{1, 5, 5}, {0, 0, 0}},
                                {{5, 5, 1}, {0, 0, 4}},
                                {{5, 1, 5}, {0, 4, 0}},
                                {{1, 5, 5}, {4, 0, 0}}});
  for (const int round : {1, 2}) {
    EXPECT_TRUE(meshUniteBodies(mesh)) << round;
    EXPECT_NEAR(volumeOf(mesh), 98, 1e-4) << round;
  }
}

TEST(MeshUnite, WhatWasThickenedStaysHollow) {
  for (const double distance : {-1., 1.}) {
    const CompactMesh box = test::makeBox({10, 10, 10});
    SimpleMeshCache cache;
    MeshOffset offset(box, *cache.getOctree(box, 0), *cache.getBoundaries(box),
                      *cache.getAdjTris(box), distance);
    const std::unique_ptr<CompactMesh> shell(offset.calculate(true));
    if (distance < 0) meshReverseWinding(*shell, true);
    const double volume = distance < 0 ? 12 * 12 * 12 - 1000 : 1000 - 8 * 8 * 8;
    EXPECT_TRUE(meshUniteBodies(*shell)) << distance;
    EXPECT_NEAR(volumeOf(*shell), volume, 0.01) << distance;
  }
}

// Nothing closes the sheet, so the bodies after it must be told apart without that.
TEST(MeshUnite, BodiesMayFollowASheet) {
  CompactMesh mesh = makeStrips({{{9, 0}, {9, 1}}});
  addBodies(mesh, makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{1, 1, 2}, {0, 0, 0}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_EQ(countHoles(mesh), 1);
  EXPECT_NEAR(areaOf(mesh), 2 + 24 - 2, 1e-4);
}

TEST(MeshUnite, TellsIfNothingIsLeft) {
  for (const Box& box :
       {Box{{4, 4, 4}, {-1, -1, -1}, 0, true}, Box{{2, 2, 2}, {0, 0, 0}, 0, true}}) {
    CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, box});
    EXPECT_FALSE(meshUniteBodies(mesh));
    EXPECT_EQ(mesh.getNumTriangles(), 0);
  }
}

// Else the next cut couldn't tell what belongs to the body, and was refused now and then.
TEST(MeshUnite, TrianglesOfACutBodyStayTogetherBesideASheet) {
  CompactMesh mesh = test::makeSphere(3);
  addBodies(mesh, makeStrips({{{9, 0}, {9, 1}}}));
  addBodies(mesh, makeBoxes({{{0.1, 0.1, 1}, {0, 0, 0.5}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  const MeshPieces pieces(mesh);
  EXPECT_EQ(pieces.size(), 2);
  for (int t = 1; t < mesh.getNumTriangles(); ++t) EXPECT_LE(pieces(t - 1), pieces(t)) << t;
}

// One has normals, so its corners have three vertices each; the other has none, and gets zeros.
TEST(MeshUnite, PartsWithAndWithoutNormalsAreCutFromEachOther) {
  const float size[3][2] = {{0, 10}, {0, 10}, {0, 1}};
  CompactMesh plate, mesh;
  constructCuboid(size, plate);
  CompactMesh drill = makeBoxes({{{2, 2, 3}, {4, 4, -1}, 0, true}});
  kr::list<MeshPlacement> placements;
  placements.append({{}, &plate}), placements.append({{}, &drill});
  meshConcatenate(mesh, placements, nullptr, nullptr);
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 96, 1e-4);
}

TEST(MeshUnite, ThinSheetMetalFarFromTheOriginIsUnited) {
  CompactMesh mesh = makeBoxes({{{1, 1, 0.001}, {100, 0, 0}}, {{0.001, 1, 1}, {100.5, 0, -0.5}}});
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_FALSE(needsRepair(mesh));
  EXPECT_GT(mesh.getNumTriangles(), 24);
}

// As on a building site. What stands beside them must not count for their size.
TEST(MeshUnite, SmallBodiesFarFromTheOriginAreUnited) {
  const struct {
    const char* name;
    std::vector<Box> boxes;
    double volume;
  } cases[] = {
      {"bars that cross", {{{60, 30, 30}, {0, 0, 0}}, {{30, 60, 30}, {15, -15, 10}}}, 90000},
      {"a hollow box with a rib through its walls",
       {{{200, 200, 200}, {0, 0, 0}},
        {{180, 180, 180}, {10, 10, 10}, 0, true},
        {{20, 240, 20}, {90, -20, 90}}},
       2256000},
  };
  for (const auto& [name, boxes, volume] : cases) {
    for (const double far : {5e5, 2e6}) {
      SCOPED_TRACE(testing::Message() << name << ' ' << far);
      std::vector<Box> moved = boxes;
      for (Box& box : moved) box.low.x += far;
      moved.push_back({{100, 100, 3000}, {far + 1000, 0, 0}});
      CompactMesh mesh = makeBoxes(moved), found = mesh;
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_TRUE(repairAll(found));
      for (const CompactMesh* united : {&mesh, &found}) {
        EXPECT_EQ(countHoles(*united), 0);
        EXPECT_NEAR(volumeOf(*united), 3e7 + volume, 0.02 * volume);
      }
    }
  }
}

TEST(MeshUnite, SheetMetalIsCutOrThatIsTold) {
  const Box plate{{300, 200, 2}, {0, 0, 0}}, tool{{40, 40, 20}, {100, 100, -10}, 0, true};
  CompactMesh mesh = makeBoxes({plate, {{100, 100, 1000}, {1e6, 0, 0}}, tool});
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 1e7 + 116800, 10);

  const struct {
    Box sheet, other;
    double volume;
  } cases[] = {{plate, tool, 120000},
               {plate, {{2, 200, 100}, {100, 0, -50}}, 160000},
               {{{20, 20, 2}, {0, 0, 0}}, {{10, 10, 40}, {5, 5, -20}, 0, true}, 800}};
  for (const auto& [sheet, other, volume] : cases) {
    std::vector<Box> boxes{sheet, other};
    for (Box& box : boxes) box.low.x += 1e6;  // where floats tell 0.06
    CompactMesh far = makeBoxes(boxes), found = far;
    EXPECT_FALSE(meshUniteBodies(far));
    EXPECT_NEAR(volumeOf(far), volume, 10);
    EXPECT_FALSE(repairAll(found));
  }
}

// Between walls that meet at a sharp edge, triangles close on each other.
TEST(MeshUnite, WhatIsCutOneCallAfterTheOtherStaysClosed) {
  const std::vector<Box> slits[] = {{{{0.6, 40, 12}, {-13.2, -356, 1}, 1.61, true},
                                     {{0.3, 40, 12}, {-321.9, -126, 6}, 2.84, true},
                                     {{0.3, 40, 12}, {203.5, -292, 3}, 0.95, true}},
                                    {{{0.3, 40, 12}, {-134.8, -292, 7}, 2.1, true},
                                     {{0.3, 40, 12}, {32.2, -350, 7}, 1.54, true},
                                     {{0.6, 40, 12}, {-258.8, -200, 7}, 2.62, true},
                                     {{0.6, 40, 12}, {229.7, -234, 5}, 0.76, true}}};
  for (const std::vector<Box>& tools : slits) {
    CompactMesh mesh = makeBoxes({{{40, 30, 10}, {300, 0, 0}}});
    for (const Box& slit : tools) {
      addBodies(mesh, makeBoxes({slit}));
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_EQ(countHoles(mesh), 0);
    }
    krUtil::Progress progress;
    meshCompact(mesh, progress);
    EXPECT_TRUE(MeshCharacteristics(mesh).checkGoodTriangles());  // none is there twice
  }
}

// Long sides have long triangles, which pass those of a notch at small angles.
TEST(MeshUnite, NotchesThatOnlyTouchLeaveNothingThin) {
  const struct {
    const char* name;
    std::vector<Box> boxes;
    double volume, area;
  } cases[] = {{"a board with a post",
                {{{15, 5, 55}, {85, -55, 35}},
                 {{15, 10, 15}, {80, -65, 30}, 0, true},
                 {{5, 5, 15}, {80, -55, 40}, 0, true},
                 {{10, 15, 65}, {75, -70, 60}},
                 {{15, 10, 15}, {80, -65, 75}, 0, true}},
                13125,
                6000},
               {"a cross of two beams",
                {{{95, 10, 10}, {5, 100, 70}},
                 {{15, 160, 10}, {20, 95, 75}},
                 {{10, 15, 10}, {15, 95, 75}, 0, true},
                 {{10, 10, 5}, {95, 90, 80}, 0, true},
                 {{5, 15, 15}, {20, 105, 70}, 0, true},
                 {{10, 15, 15}, {15, 105, 60}, 0, true},
                 {{15, 15, 5}, {30, 245, 80}, 0, true},
                 {{10, 5, 15}, {25, 200, 75}, 0, true}},
                30250,
                11700},
               {"a plate",
                {{{2981, 25, 1}, {0, -25, 0}}, {{14, 17, 1}, {2967, -28, -1}, 0, true}},
                74525,
                155062}};
  for (const auto& [name, boxes, volume, area] : cases) {
    for (int turn = 0; turn < 20; ++turn) {
      SCOPED_TRACE(testing::Message() << name << ", turn " << turn);
      CompactMesh mesh;
      for (Box box : boxes) {
        box.angle = 0.031 * turn;
        addBodies(mesh, makeBoxes({box}));
        EXPECT_TRUE(meshUniteBodies(mesh));
      }
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4 * volume);
      EXPECT_NEAR(areaOf(mesh), area, 1e-4 * area);
    }
  }
}

// Both faces beside the edge are fans from its end, so that a triangle of each is but a line, or
// nearly where a file has rounded the corner.
TEST(MeshUnite, BodiesWithACornerInTheMiddleOfAnEdgeStayClosed) {
  const CompactMesh box = makeBoxes({{{10, 10, 10}, {0, 0, 0}}});
  for (int side = 0; side < 3 * box.getNumTriangles(); ++side) {
    for (const float beside : {0.f, 0.001f}) {
      SCOPED_TRACE(testing::Message() << side << ' ' << beside);
      CompactMesh mesh = box;
      const MeshTriangle& triangle = box.getTriangles()[side / 3];
      const int a = triangle[side % 3], b = triangle[(side + 1) % 3], middle = 8;
      mesh.resizeVertexArray(middle + 1);
      const MeshVertex &from = box.getVertices()[a], &to = box.getVertices()[b];
      mesh.getVertices()[middle] = {(from.x + to.x) / 2 + beside, (from.y + to.y) / 2 + beside,
                                    (from.z + to.z) / 2 + beside};
      addTriangles(mesh, {{{a, b, middle}}, {{b, a, middle}}});
      std::swap(mesh.getTriangles()[5], mesh.getTriangles()[12]);  // in its run
      addBodies(mesh, makeBoxes({{{2, 2, 20}, {4, 4, -5}, 0, true}}));
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_EQ(countHoles(mesh), 0);
      EXPECT_NEAR(volumeOf(mesh), 960, 1e-3);
    }
  }
}

// Half way along the fin of a block its sides change places, so behind that it is inside out.
TEST(MeshUnite, FinsWhoseSidesChangePlacesDoNotVanish) {
  const double outline[][2] = {{0, 0},  {10, 0},    {10, 5},  {20, 5.02},
                               {20, 5}, {10, 5.02}, {10, 10}, {0, 10}};
  CompactMesh mesh;
  mesh.resizeVertexArray(16);
  for (int i = 0; i < 16; ++i)
    mesh.getVertices()[i].set(outline[i % 8][0], outline[i % 8][1], i / 8 * 10.);
  for (int i = 0; i < 8; ++i) {
    const int next = (i + 1) % 8;
    addTriangles(mesh, {{{i, next, next + 8}}, {{i, next + 8, i + 8}}});
  }
  const int cap[][3] = {{0, 1, 2}, {0, 2, 5}, {0, 5, 6}, {0, 6, 7}, {2, 3, 4}, {2, 4, 5}};
  for (const auto& [a, b, c] : cap) addTriangles(mesh, {{{b, a, c}}, {{a + 8, b + 8, c + 8}}});
  const double area = areaOf(mesh);
  CompactMesh found = mesh;
  EXPECT_FALSE(meshUniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh), area, 1e-3);
  EXPECT_FALSE(repairAll(found));
  EXPECT_NEAR(areaOf(found), area, 1e-3);
}

// A socket that ends flush stands out a little by rounding or not.
TEST(MeshUnite, TurnedSocketsStayOpen) {
  for (const float out : {0, 2}) {
    for (double angle = 0; angle < 1.5; angle += 0.1) {
      CompactMesh mesh = makeBoxes(
          {{{40, 30, 20}, {0, 0, 0}, angle}, {{8 + out, 8, 8}, {32, 11, 12}, angle, true}});
      EXPECT_TRUE(meshUniteBodies(mesh)) << angle;
      EXPECT_EQ(countHoles(mesh), 0) << angle;
      EXPECT_NEAR(volumeOf(mesh), 24000 - 512, 0.01) << angle;
    }
  }
}

// Such are rooms, to be seen from inside, and mirrored parts. But where only the walls of a hollow
// part were mirrored, its boss would be lost, and a part that stands beside others by the next cut.
TEST(MeshUnite, WhatIsInsideOutStaysSoIfNothingCrossesIt) {
  const Box top = {{2, 2, 0.5}, {4, 4, 1.5}}, leg = {{1, 1, 1}, {4.5, 4.5, 0.75}};
  const Box shell = {{4, 4, 4}, {0, 0, 0}, 0, true}, cavity = {{3, 3, 3}, {0.5, 0.5, 0.5}};
  const krLinear::Vector size(1, 1, 1.25), place(1.5, 1.5, 0.25);
  const struct {
    const char* name;
    CompactMesh mesh;
    double volume;
  } cases[] = {
      {"a room with a table", makeBoxes({{{10, 10, 3}, {0, 0, 0}, 0, true}, top, leg}), -297.25},
      {"a box beside a table", makeBoxes({{{1, 1, 1}, {0, 0, 0}, 0, true}, top, leg}), 3.75},
      {"a mirrored part with a boss", makeBoxes({shell, cavity, {size, place, 0, true}}), -38},
      {"the same, but for the boss", makeBoxes({shell, cavity, {size, place}}), 38},
  };
  for (const auto& [name, input, volume] : cases) {
    CompactMesh mesh = input;
    EXPECT_TRUE(repairAll(mesh)) << name;
    EXPECT_EQ(countHoles(mesh), 0) << name;
    EXPECT_NEAR(volumeOf(mesh), volume, 1e-4) << name;
  }
}

// The file lists a cavity before its walls, and what fills another one before both. One body is
// inside out, and a solid one has a hollow one in it that it doesn't touch.
TEST(MeshUnite, WhatWasRepairedStaysWhenItIsDrilled) {
  CompactMesh mesh = makeBoxes({{{8, 8, 8}, {1, 1, 1}, 0, true},
                                {{10, 10, 10}, {0, 0, 0}},
                                {{10, 10, 10}, {20, 0, 0}, 0, true},
                                {{4, 4, 4}, {41, 1, 1}},
                                {{4, 4, 4}, {41, 1, 1}, 0, true},
                                {{6, 6, 6}, {40, 0, 0}},
                                {{10, 10, 10}, {60, 0, 0}},
                                {{6, 6, 6}, {62, 2, 2}},
                                {{4, 4, 4}, {63, 3, 3}, 0, true}});
  EXPECT_TRUE(repairAll(mesh));
  addBodies(mesh, makeBoxes({{{1, 1, 6}, {4, 4, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 3000 - 512 - 1 + 216, 1e-3);
}

// As they stay in a joint between parts that fit each other.
TEST(MeshUnite, TinySlitsDoNotStopADrill) {
  CompactMesh mesh =
      makeBoxes({{{5, 6, 5}, {0, 32, 13}}, {{1e-3, 1e-3, 5e-5}, {2.5995, 34.5, 15}}});
  addBodies(mesh, makeBoxes({{{1, 1, 9}, {2.6, 34, 10}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 145, 0.01);
}

// A leaning bar in its slot. It is longer, so its sides are divided at other heights, and needles
// lie in the joint. Each call would divide them again.
TEST(MeshUnite, HolesBesideAJointWithNeedlesAreDrilled) {
  const auto addLeaning = [](CompactMesh& mesh, double more) {
    CompactMesh bar = test::makeBox({1, 1, 4});
    for (MeshVertex& v : std::span(bar.getVertices(), bar.getNumVertices())) {
      const double z = v.z * (40 + 2 * more) / 4 - more, angle = 0.007 * z, x = 9 + 3 * v.x,
                   y = (v.y - 0.5) * (2.1 + 0.9 * v.x);
      v.set(x * std::cos(angle) - y * std::sin(angle), x * std::sin(angle) + y * std::cos(angle),
            z);
    }
    if (more == 0) meshReverseWinding(bar, true);
    addBodies(mesh, bar);
    EXPECT_TRUE(meshUniteBodies(mesh));
  };
  CompactMesh mesh = makeBoxes({{{28, 28, 40}, {-14, -14, 0}, M_PI / 4}});
  addLeaning(mesh, 0);
  addLeaning(mesh, 1);
  for (int i = 0; i < 10; ++i) {
    const double before = volumeOf(mesh);
    addBodies(mesh, makeBoxes({{{0.5, 0.5, 42}, {i - 14., 0, -1}, 0, true}}));
    EXPECT_TRUE(meshUniteBodies(mesh)) << i;
    EXPECT_NEAR(before - volumeOf(mesh), 10, 0.1) << i;
    EXPECT_EQ(countHoles(mesh), 0) << i;
  }
}

// One of its edges is divided on one side only, and has a gap there.
CompactMesh makeBoxWithSlit(double x, double gap) {
  CompactMesh mesh = makeBoxes({{{4, 4, 4}, {x, 0, 0}}});
  const MeshTriangle corners = mesh.getTriangles()[0];  // its first side is parallel to the z axis
  const int middle = mesh.getNumVertices();
  mesh.resizeVertexArray(middle + 1);
  mesh.getVertices()[middle].set(x + gap, 0, 2);
  mesh.getTriangles()[0] = {{corners[0], middle, corners[2]}};
  addTriangles(mesh, {{{middle, corners[1], corners[2]}}});
  return mesh;
}

// An edge is divided on one side only, as beside a needle that went. A drill may pass beside that
// slit, along it or across it.
TEST(MeshUnite, BodiesWithSlitsAreDrilled) {
  const struct {
    Box drill;
    double volume;  // that it takes away
  } cases[] = {{{{1, 1, 6}, {1.3, 1.2, -1}, 0, true}, 4},
               {{{1, 1, 6}, {-0.5, -0.5, -1}, 0, true}, 1},
               {{{1, 1, 1}, {-0.5, -0.5, 1.6}, 0, true}, 0.25}};
  for (const auto& [drill, volume] : cases) {
    CompactMesh mesh = makeBoxWithSlit(0, 0);
    addBodies(mesh, makeBoxes({drill}));
    EXPECT_TRUE(meshUniteBodies(mesh));
    EXPECT_NEAR(volumeOf(mesh), 64 - volume, 1e-4);
  }
}

// Else it would be a sheet, through which a drill passes without a trace.
TEST(MeshUnite, BodiesWithANeedleThatIsWoundWronglyAreDrilled) {
  CompactMesh mesh = makeBoxWithSlit(0, 0);
  const int middle = mesh.getNumVertices() - 1;
  const MeshTriangle below = mesh.getTriangles()[0], above = mesh.getTriangles()[12];
  addTriangles(mesh, {{{above[1], below[0], middle}}});
  addBodies(mesh, makeBoxes({{{1, 1, 6}, {1.3, 1.2, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 64 - 4, 1e-4);
}

// The triangle in that corner hangs on the others by no side.
TEST(MeshUnite, BodiesWithSlitsThatMeetAreDrilled) {
  CompactMesh mesh = makeBoxWithSlit(0, 0);
  const auto [corner, middle, other] = mesh.getTriangles()[0].vertices;
  const krLinear::Point a = mesh.getVertices()[corner].asPoint(),
                        b = mesh.getVertices()[other].asPoint(), between = a + (b - a) / 2.;
  const int added = mesh.getNumVertices();
  mesh.resizeVertexArray(added + 1);
  mesh.getVertices()[added].set(between.x, between.y, between.z);
  mesh.getTriangles()[0] = {{corner, middle, added}};
  addTriangles(mesh, {{{middle, other, added}}});
  addBodies(mesh, makeBoxes({{{1, 1, 6}, {1.3, 1.2, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 64 - 4, 1e-4);
}

int addVertex(CompactMesh& mesh, const krLinear::Point& place) {
  const int vertex = mesh.getNumVertices();
  mesh.resizeVertexArray(vertex + 1);
  mesh.getVertices()[vertex].set(place.x, place.y, place.z);
  return vertex;
}

int addMiddle(CompactMesh& mesh, int a, int b) {
  const krLinear::Point from = mesh.getVertices()[a].asPoint();
  return addVertex(mesh, from + (mesh.getVertices()[b].asPoint() - from) / 2.);
}

CompactMesh makeLeaf(const std::array<krLinear::Point, 3>& corners) {
  CompactMesh mesh;
  for (const krLinear::Point& corner : corners) addVertex(mesh, corner);
  addTriangles(mesh, {{{0, 1, 2}}});
  return mesh;
}

CompactMesh makeBoxWithRoundedCorner() {
  CompactMesh mesh = makeBoxes({{{10, 10, 10}, {0, 0, 0}}});
  const krLinear::Point corner = mesh.getVertices()[mesh.getTriangles()[0][0]].asPoint();
  mesh.getTriangles()[0][0] = addVertex(mesh, corner + krLinear::Vector(1e-6, -1e-6, 1e-6));
  return mesh;
}

void divideTriangle(CompactMesh& mesh, int t) {
  const auto [a, b, c] = mesh.getTriangles()[t].vertices;
  const int ab = addMiddle(mesh, a, b), bc = addMiddle(mesh, b, c), ca = addMiddle(mesh, c, a);
  mesh.getTriangles()[t] = {{ab, bc, ca}};
  addTriangles(mesh, {{{a, ab, ca}}, {{ab, b, bc}}, {{ca, bc, c}}});
}

CompactMesh makeBoxWithDividedTriangle() {
  CompactMesh mesh = makeBoxes({{{10, 10, 10}, {0, 0, 0}}});
  divideTriangle(mesh, 0);
  return mesh;
}

// As files have them: a corner was rounded, or what is divided has vertices that its neighbours
// lack. Else these would be sheets, through which a drill passes without a trace.
TEST(MeshUnite, BodiesThatAreClosedButForRoundingAreDrilled) {
  for (const CompactMesh& box : {makeBoxWithRoundedCorner(), makeBoxWithDividedTriangle()}) {
    CompactMesh mesh = box;
    addBodies(mesh, makeBoxes({{{1, 1, 12}, {3, 4, -1}, 0, true}}));
    EXPECT_TRUE(meshUniteBodies(mesh));
    EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
    EXPECT_NEAR(volumeOf(mesh), 1000 - 10, 1e-3);

    for (const bool isTurned : {false, true}) {  // one triangle of the other body
      CompactMesh bar = makeBoxes({{{10, 4, 4}, {5, 3, 3}}});
      if (isTurned) std::swap(bar.getTriangles()[0][0], bar.getTriangles()[0][1]);
      mesh = box;
      addBodies(mesh, bar);
      CompactMesh besideSheet = mesh;
      EXPECT_TRUE(repairAll(mesh));
      EXPECT_NEAR(volumeOf(mesh), 1000 + 80, 1e-3);

      addBodies(besideSheet, makeLeaf({{{0, 0, 20}, {0, 5, 20}, {0, 0, 30}}}));
      EXPECT_TRUE(repairAll(besideSheet));
      EXPECT_NEAR(areaOf(besideSheet), 600 + 80 + 25, 1e-3);
    }
  }
}

TEST(MeshUnite, SidesThatAreDividedToCloseASlitKeepTheirPicture) {
  CompactMesh mesh = makeBoxWithDividedTriangle();
  mesh.allocUVArray();
  const auto pictureAt = [&](int v) {
    const MeshVertex& p = mesh.getVertices()[v];
    return std::array{p.x + 2 * p.y, p.z - p.y};
  };
  for (int v = 0; v < mesh.getNumVertices(); ++v)
    std::ranges::copy(pictureAt(v), mesh.getUVsRaw() + 2 * v);
  EXPECT_TRUE(meshCloseSlits(mesh, MeshPieces(mesh)));
  EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    EXPECT_NEAR(mesh.getUVsRaw()[2 * v], pictureAt(v)[0], 1e-5);
    EXPECT_NEAR(mesh.getUVsRaw()[2 * v + 1], pictureAt(v)[1], 1e-5);
  }
}

// As unions leave them. All is askew, so that rounding moves the corners. The needles behind two
// such sides meet at a corner, and triangles may have corners of their own.
TEST(MeshUnite, SlitsWithASideAsShortAsRoundingAreClosed) {
  for (int i = 0; i < 20; ++i) {
    const auto makeAskew = [&](const Box& box) {
      CompactMesh mesh = makeBoxes({box});
      for (int v = 0; v < mesh.getNumVertices(); ++v) {
        const krLinear::Point p = mesh.getVertices()[v].asPoint() *
                                  krLinear::AffineMatrix().rotateX(0.1 + 0.11 * i).rotateZ(0.2);
        mesh.getVertices()[v].set(p.x, p.y, p.z);
      }
      return mesh;
    };
    CompactMesh mesh = makeAskew({{10, 10, 10}, {0, 0, 0}});
    const int top = mesh.getTriangles()[0][2];
    for (int t = 0, numDivided = 0; numDivided < 2; ++t) {
      const int corner = cornerOf(mesh.getTriangles()[t], top);
      if (corner < 0) continue;
      const int a = mesh.getTriangles()[t][(corner + 1) % 3],
                b = mesh.getTriangles()[t][(corner + 2) % 3];
      const krLinear::Point from = mesh.getVertices()[a].asPoint();
      const krLinear::Vector way = mesh.getVertices()[b].asPoint() - from;
      const int p = addVertex(mesh, from + way * 0.37),
                q = addVertex(mesh, from + way * (0.37 - 1e-8 * i));
      mesh.getTriangles()[t] = {{a, q, top}};
      addTriangles(mesh, {{{q, p, top}}, {{p, b, top}}});
      ++numDivided;
    }
    for (CompactMesh body : {mesh, withOwnCorners(mesh)}) {
      addBodies(body, makeAskew({{1, 1, 12}, {4, 4, -1}, 0, true}));
      EXPECT_TRUE(meshUniteBodies(body));
      EXPECT_NEAR(volumeOf(body), 1000 - 10, 1e-2);
    }
  }
}

// As seats stay in a car that has windows, also if each of these is drawn three times. What stands
// elsewhere or lies on a body, as a label, keeps no bodies apart.
TEST(MeshUnite, ARepairTakesNothingOutOfABodyWithSlitsOnWhichASheetHangs) {
  const struct {
    const char* name;
    std::array<krLinear::Point, 3> corners;
    double seat;  // what is left of its area
  } cases[] = {{"reaches into it", {{{1, 1, 5}, {1, 6, 20}, {1, 1, 30}}}, 80},
               {"hangs on its corner", {{{0, 0, 10}, {0, 5, 20}, {0, 0, 30}}}, 80},
               {"stands above it", {{{0, 0, 20}, {0, 5, 20}, {0, 0, 30}}}, 8},
               {"lies on its lower side", {{{1, 1, 0}, {1, 3, 0}, {3, 1, 0}}}, 8}};
  for (const auto& [name, corners, seat] : cases) {
    for (const int numCopies : {1, 3}) {
      SCOPED_TRACE(name + std::to_string(numCopies));
      const CompactMesh sheet = makeLeaf(corners);
      CompactMesh mesh = makeBoxWithDividedTriangle();
      addBodies(mesh, makeBoxes({{{2, 2, 9}, {4, 4, -1}}}));
      for (int i = 0; i < numCopies; ++i) addBodies(mesh, sheet);
      EXPECT_TRUE(repairAll(mesh));
      EXPECT_NEAR(areaOf(mesh), 600 + seat + numCopies * areaOf(sheet), 1e-3);
    }
  }
}

// The room is as large as before, and the bar still reaches 4 into it.
TEST(MeshUnite, AHollowBodyWithSlitsStaysHollowIfASheetStandsInIt) {
  CompactMesh mesh = makeBoxWithDividedTriangle();
  addBodies(mesh, makeBoxes({{{8, 8, 8}, {1, 1, 1}, 0, true}, {{10, 2, 2}, {5, 4, 4}}}));
  addBodies(mesh, makeLeaf({{{2, 2, 2}, {3, 2, 2}, {2, 3, 2}}}));
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), 600 + 6 * 64 + 8 * (4 + 5) + 0.5, 1e-3);
}

// Where a sheet reaches into the walls, they stay open, too, and the bar isn't cut at them. If the
// room has no slits, they are closed, as a housing with a label whose walls are off by rounding.
TEST(MeshUnite, ARoomIsClosedTogetherWithItsWalls) {
  const struct {
    const char* name;
    std::array<krLinear::Point, 3> corners;
    int divided;  // a triangle of what has slits beside the walls
    double bar;   // what it adds to the area
  } cases[] = {{"hangs on the room's corner", {{{1, 1, 1}, {2, 2, 3}, {3, 2, 2}}}, 12, 72},
               {"reaches into the walls", {{{0.5, 5, 5}, {-2, 5, 5}, {-2, 6, 5}}}, 12, 88},
               {"the room has no slits", {{{0.5, 2, 2}, {-2, 2, 2}, {-2, 3, 2}}}, 24, 72}};
  for (const auto& [name, corners, divided, bar] : cases) {
    SCOPED_TRACE(name);
    const CompactMesh sheet = makeLeaf(corners);
    CompactMesh mesh = makeBoxes(
        {{{10, 10, 10}, {0, 0, 0}}, {{8, 8, 8}, {1, 1, 1}, 0, true}, {{10, 2, 2}, {5, 4, 4}}});
    for (const int t : {0, divided}) divideTriangle(mesh, t);
    addBodies(mesh, sheet);
    mesh = withOwnCorners(mesh);
    EXPECT_TRUE(repairAll(mesh));
    EXPECT_NEAR(areaOf(mesh), 600 + 6 * 64 + bar + areaOf(sheet), 1e-3);
  }
}

// Else all in it would be inside the solid.
TEST(MeshUnite, WallsWithSlitsAndASheetInThemStayOpenIfTheirRoomHasAHole) {
  CompactMesh mesh = makeBoxes(
      {{{10, 10, 10}, {0, 0, 0}}, {{10, 2, 2}, {5, 4, 4}}, {{8, 8, 8}, {1, 1, 1}, 0, true}});
  mesh.resizeTriangleArray(mesh.getNumTriangles() - 1);
  divideTriangle(mesh, 0);
  addBodies(mesh, makeLeaf({{{0.5, 2, 2}, {-2, 2, 2}, {-2, 3, 2}}}));
  mesh = withOwnCorners(mesh);
  const double area = areaOf(mesh);
  repairAll(mesh);
  EXPECT_NEAR(areaOf(mesh), area, 1e-3);
}

// Its outer side has a hole, and another hollow body reaches into it.
TEST(MeshUnite, ARoomWithSlitsStaysOpenIfItsWallsDo) {
  CompactMesh mesh = makeBoxes({{{8, 8, 8}, {1, 1, 1}, 0, true},
                                {{7, 10, 10}, {5, -5, -5}},
                                {{5, 8, 8}, {6, -4, -4}, 0, true},
                                {{10, 10, 10}, {0, 0, 0}}});
  mesh.resizeTriangleArray(mesh.getNumTriangles() - 1);
  divideTriangle(mesh, 0);
  const double area = areaOf(mesh);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), area, 1e-3);
}

// As a car in a hall, both with what stands on their floors. In the car lies a bag, too, which is
// to it as a room without slits is to its walls.
TEST(MeshUnite, ARepairTakesNothingOutOfABodyWithSlitsThatIsWoundWronglyInARoom) {
  CompactMesh mesh = makeBoxes({{{10, 10, 10}, {0, 0, 0}, 0, true},
                                {{2, 2, 9}, {4, 4, -1}},
                                {{1, 1, 1}, {7, 7, 7}},
                                {{60, 60, 60}, {-20, -20, -20}},
                                {{58, 58, 58}, {-19, -19, -19}, 0, true}});
  divideTriangle(mesh, 0);
  addBodies(mesh, makeLeaf({{{0, 0, 10}, {0, 5, 20}, {0, 0, 30}}}));
  const double area = areaOf(mesh);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), area, 1e-3);
}

// It fills the edge between two faces, and both are divided once more beside it.
TEST(MeshUnite, ARepairClosesABodyWithSlitsOnBothSidesOfANeedle) {
  CompactMesh mesh;
  for (const krLinear::Point& p : std::vector<krLinear::Point>{{0, 0, 0},
                                                               {10, 0, 0},
                                                               {0, 10, 0},
                                                               {0, 0, 10},
                                                               {6.25, 3.75, 0},
                                                               {5, 5, 0},
                                                               {2.5, 7.5, 0}})
    addVertex(mesh, p);
  addTriangles(mesh, {{{0, 1, 3}}, {{0, 3, 2}}, {{0, 2, 5}}, {{0, 5, 1}}});
  addTriangles(mesh, {{{1, 4, 3}}, {{4, 6, 3}}, {{6, 2, 3}}, {{1, 2, 6}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
}

// The face has corners of its own, and one of them was rounded.
TEST(MeshUnite, ARepairClosesABodyWithAFaceThatIsDrawnOnBothSides) {
  CompactMesh mesh;
  for (const krLinear::Point& p : std::vector<krLinear::Point>{{0, 0, 0},
                                                               {10, 0, 0},
                                                               {0, 10, 0},
                                                               {0, 0, 10},
                                                               {10, 0, 0},
                                                               {0, 10, 0},
                                                               {0, 0, 10.000001}})
    addVertex(mesh, p);
  addTriangles(mesh, {{{0, 2, 1}}, {{0, 1, 3}}, {{0, 3, 2}}, {{4, 5, 6}}, {{4, 6, 5}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 4);
  EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
}

// Some files name all twice. A corner of the label lies on an edge of the face below it, both of
// whose triangles have a rounded corner.
TEST(MeshUnite, ARepairKeepsTheFaceBelowALabelIfEachTriangleIsThereTwice) {
  CompactMesh mesh = makeBoxWithRoundedCorner();
  int& corner = mesh.getTriangles()[1][2];
  const krLinear::Point place = mesh.getVertices()[corner].asPoint();
  corner = addVertex(mesh, place - krLinear::Vector(1e-6, 0, 1e-6));
  addBodies(mesh, makeLeaf({{{0, 5, 5}, {0, 7, 5}, {0, 5, 7}}}));
  const double area = areaOf(mesh);
  for (int t = 0, n = mesh.getNumTriangles(); t < n; ++t)
    addTriangles(mesh, {mesh.getTriangles()[t]});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), area, 1e-3);
}

// As a flag that is divided near its foot.
TEST(MeshUnite, SheetsOnABodyThatIsMendedKeepTheirNarrowTriangles) {
  CompactMesh mesh = makeBoxWithDividedTriangle();
  const auto [a, b, c] = mesh.getTriangles()[mesh.getNumTriangles() - 3].vertices;
  const krLinear::Point middle = mesh.getVertices()[addMiddle(mesh, a, b)].asPoint();
  const int low = addVertex(mesh, middle + krLinear::Vector(1e-5, 1e-5, 1e-5));
  const int top = addVertex(mesh, {20, 20, 20});
  addTriangles(mesh, {{{a, b, low}}, {{a, low, top}}, {{low, b, top}}});
  const CompactMesh before = mesh;
  EXPECT_TRUE(meshCloseSlits(mesh, MeshPieces(mesh)));
  for (int i = 1; i <= 9; ++i)
    EXPECT_EQ(mesh.getVertices()[mesh.getTrianglesRaw()[3 * mesh.getNumTriangles() - i]],
              before.getVertices()[before.getTrianglesRaw()[3 * before.getNumTriangles() - i]]);
}

TEST(MeshUnite, ThinBodiesFarAwayAreRefusedAlsoWithASlit) {
  CompactMesh mesh = makeBoxes({{{2, 2, 0.002}, {1000, 0, 0}}});
  const auto [a, b, c] = mesh.getTriangles()[0].vertices;
  const int middle = addMiddle(mesh, a, b);
  mesh.getTriangles()[0] = {{a, middle, c}};
  addTriangles(mesh, {{{middle, b, c}}});
  addBodies(mesh, makeBoxes({{{1, 1, 2}, {1000.5, 0.5, -1}, 0, true}}));
  EXPECT_FALSE(meshUniteBodies(mesh));
}

// As a bent leaf with a back. Its sides lie closer than slits are closed there.
TEST(MeshUnite, SheetsSideBySideFarAwayAreNoThinBodies) {
  constexpr float kFar = 1000, kGap = 0.0015f;
  CompactMesh mesh;
  for (const float z : {0.f, kGap})
    for (const auto& [x, y] : std::vector<std::array<float, 2>>{{0, 0}, {1, 0}, {1, 1}, {0, 1}})
      addVertex(mesh, {kFar + x, y, z});
  const int middle = addVertex(mesh, {kFar + 0.5, 0.5, kGap});
  addTriangles(mesh, {{{0, 2, 1}}, {{0, 3, 2}}});
  for (int i = 0; i < 4; ++i) addTriangles(mesh, {{{4 + i, 4 + (i + 1) % 4, middle}}});
  addBodies(mesh, makeBoxes({{{0.2, 0.2, 2}, {kFar + 0.2, 0.3, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh), 2, 1e-3);
}

// 1 km away, slits of 4 mm are closed. That must not join tiles with narrower joints, nor take away
// a blade of grass that stands on a body.
TEST(MeshUnite, NarrowSheetsFarAwayStayBesideABodyThatIsMended) {
  constexpr float kFar = 1000, kNarrow = 0.003f;
  CompactMesh sheets;
  for (const auto& [x, y, z] : std::vector<std::array<float, 3>>{{0, 0, 10},
                                                                 {kNarrow, 0, 10},
                                                                 {0, 0, 11},  // the blade
                                                                 {0, 0, 20},
                                                                 {1, 0, 20},
                                                                 {0, 1, 20},
                                                                 {1 + kNarrow, 0, 20},
                                                                 {1 + kNarrow, 1, 20},
                                                                 {kNarrow, 1, 20}})
    addVertex(sheets, {kFar + x, y, z});
  addTriangles(sheets, {{{0, 1, 2}}, {{3, 4, 5}}, {{6, 7, 8}}});
  CompactMesh box = makeBoxWithDividedTriangle();
  for (int v = 0; v < box.getNumVertices(); ++v) box.getVertices()[v].x += kFar;
  CompactMesh mesh = sheets;
  addBodies(mesh, box);
  addBodies(mesh, makeBoxes({{{1, 1, 12}, {kFar + 3, 4, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh) - areaOf(sheets), 600 - 2 + 40, 0.1);
  for (int corner = 0; corner < 3 * sheets.getNumTriangles(); ++corner)
    EXPECT_EQ(mesh.getVertices()[mesh.getTrianglesRaw()[corner]],
              sheets.getVertices()[sheets.getTrianglesRaw()[corner]]);
}

// Where its sides are shorter than slits are wide, a vessel isn't drawn shut at its rim, and what
// is closed keeps its shape.
TEST(MeshUnite, FineBodiesFarAwayAreClosedOnlyAtSlits) {
  constexpr float kFar = 3e5f;
  CompactMesh box = test::makeBox({10, 10, 10});
  for (int v = 0; v < box.getNumVertices(); ++v) box.getVertices()[v].x += kFar;
  CompactMesh vessel = box;
  vessel.resizeTriangleArray(box.getNumTriangles() * 5 / 6);
  EXPECT_FALSE(meshCloseSlits(vessel, MeshPieces(vessel)));

  const krLinear::Point corner = box.getVertices()[box.getTriangles()[0][0]].asPoint();
  box.getTriangles()[0][0] = addVertex(box, corner + krLinear::Vector(0.0625, 0, 0));
  EXPECT_TRUE(meshCloseSlits(box, MeshPieces(box)));
  EXPECT_TRUE(meshIsClosed(box, MeshSeams::kSeamsAndCuts));
  EXPECT_NEAR(areaOf(box), 600, 0.1);

  constexpr int kSides = 100;  // of a knob, all but the rim's are long
  CompactMesh knob;
  for (const float z : {0.f, 20.f}) {
    addVertex(knob, {kFar, 0, z});
    for (int i = 0; i < kSides; ++i) {
      const double angle = 2 * M_PI * i / kSides;
      addVertex(knob, {kFar + 10 * std::cos(angle), 10 * std::sin(angle), z});
    }
  }
  for (int i = 0; i < kSides; ++i) {
    const int a = 1 + i, b = 1 + (i + 1) % kSides, up = kSides + 1;
    addTriangles(knob,
                 {{{0, b, a}}, {{up, up + a, up + b}}, {{a, b, up + b}}, {{a, up + b, up + a}}});
  }
  const double area = areaOf(knob);
  for (int t = 0; t < 4 * kSides; t += 3) {
    int& corner = knob.getTriangles()[t][t % 2 + 1];
    const krLinear::Point place = knob.getVertices()[corner].asPoint();
    corner = addVertex(knob, place + krLinear::Vector(0.03125, 0, 0));
  }
  EXPECT_TRUE(meshCloseSlits(knob, MeshPieces(knob)));
  EXPECT_TRUE(meshIsClosed(knob, MeshSeams::kSeamsAndCuts));
  EXPECT_EQ(knob.getNumTriangles(), 4 * kSides);
  EXPECT_NEAR(areaOf(knob), area, 0.01 * area);
}

// 100 m away, a gap of 1 mm is one that somebody meant.
TEST(MeshUnite, WhatStandsInACabinetWithAGapStays) {
  CompactMesh mesh = makeBoxWithSlit(100, 1e-3);
  addBodies(mesh, makeBoxes({{{1, 1, 1}, {101, 1, 1}}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 64 + 1, 0.01);
}

// If it were taken for a sheet, it would come before them, and they would fill it.
TEST(MeshUnite, CavitiesWithASlitStayAfterTheirWalls) {
  CompactMesh mesh = makeBoxes({{{10, 10, 10}, {-3, -3, -3}}}), cavity = makeBoxWithSlit(0, 0);
  meshReverseWinding(cavity, true);
  addBodies(mesh, cavity);
  for (int i = 1; i <= 3; ++i) {
    addBodies(mesh, makeBoxes({{{1, 1, 12}, {-4. + 2 * i, 5, -4}, 0, true}}));
    EXPECT_TRUE(meshUniteBodies(mesh));
    EXPECT_NEAR(volumeOf(mesh), 1000 - 64 - 10 * i, 1e-3) << i;
  }
}

// The file lists the cavity of a hollow body first, and a solid one around both last.
TEST(MeshUnite, CavitiesWithASlitTakeNothingFromSolidBodiesAroundTheirs) {
  CompactMesh mesh = makeBoxWithSlit(0, 0);
  meshReverseWinding(mesh, true);
  addBodies(mesh, makeBoxes({{{6, 6, 6}, {-1, -1, -1}}, {{10, 10, 10}, {-3, -3, -3}}}));
  EXPECT_TRUE(repairAll(mesh));
  addBodies(mesh, makeBoxes({{{1, 1, 12}, {-2.5, 5, -4}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 1000 - 10, 1e-3);
}

// Floats tell little there, so the lines of such holes are as narrow as where bodies only touch,
// and the needles around them cross each other nowhere deeply.
TEST(MeshUnite, SmallHolesFarFromTheOriginAreDrilled) {
  CompactMesh mesh = makeBoxes({{{60, 60, 10}, {3e5, 0, 0}}});
  for (int i = 0; i < 9; ++i) {
    const double before = volumeOf(mesh), x = 3e5 + 5 + i / 3 * 5, y = 5 + i % 3 * 5;
    addBodies(mesh, makeBoxes({{{4, 4, 100}, {x, y, -50}, 0, true}}));
    EXPECT_TRUE(meshUniteBodies(mesh)) << i;
    EXPECT_NEAR(before - volumeOf(mesh), 160, 40) << i;
  }
}

// Three rounds of a tunnel that bends and falls, a straight block of concrete in them, and the
// inside taken away from that. Beside it there is a gap of some cm, which runs out at both ends.
TEST(MeshUnite, GapsThatRunOutStay) {
  const auto unite = [](CompactMesh& mesh, double from, double to, double wall, bool isTool) {
    constexpr double kBend = 200, kFall = 0.02;
    const double half = 3 - wall, top = 5 - wall;
    const double outline[][2] = {{-half, wall},   {half, wall},     {half, 3},
                                 {half / 2, top}, {-half / 2, top}, {-half, 3}};
    CompactMesh bar;
    bar.resizeVertexArray(12);
    for (int v = 0; v < 12; ++v) {
      const auto [y, z] = outline[v % 6];
      const double way = v < 6 ? from : to;
      bar.getVertices()[v].set((kBend - y) * std::sin(way / kBend),
                               kBend - (kBend - y) * std::cos(way / kBend), z - kFall * way);
    }
    for (int i = 0, k = 1; i < 6; ++i, k = (i + 1) % 6) {
      addTriangles(bar, {{{i, k, k + 6}}, {{i, k + 6, i + 6}}});
      if (i % 5 != 0) addTriangles(bar, {{{0, k, i}}, {{6, i + 6, k + 6}}});
    }
    if (isTool) meshReverseWinding(bar, true);
    const double before = volumeOf(mesh);
    addBodies(mesh, bar);
    EXPECT_TRUE(meshUniteBodies(mesh));
    return before - volumeOf(mesh);
  };
  CompactMesh rock = makeBoxes({{{40, 40, 40}, {0, -20, -20}}}), mesh = rock;
  for (const int i : {0, 3, 6}) unite(mesh, i - 0.4, i + 3, 0, true);
  unite(mesh, 0, 9, 0, false);
  EXPECT_NEAR(unite(mesh, -0.4, 9.01, 0.35, true), unite(rock, -0.4, 9.01, 0.35, true), 0.05);
}

// Sheet metal that is folded back onto itself, flush or open by a hair. The faces within it go if
// it is flush, and a groove below takes away that alone.
TEST(MeshUnite, SheetMetalThatLiesOnItselfIsGrooved) {
  for (const double gap : {0., 4e-6}) {
    const double outline[][2] = {{0, 0},       {10, 0}, {10, 2}, {2, 2 + gap},
                                 {2, 1 + gap}, {9, 1},  {0, 1}};
    CompactMesh mesh;
    mesh.resizeVertexArray(14);
    for (int v = 0; v < 14; ++v)
      mesh.getVertices()[v].set(outline[v % 7][0], outline[v % 7][1], v < 7 ? 0 : 5);
    for (int i = 0, k = 1; i < 7; ++i, k = (i + 1) % 7)
      addTriangles(mesh, {{{i, k, k + 7}}, {{i, k + 7, i + 7}}});
    for (const auto& [a, b, c] : {std::array{0, 1, 5}, {0, 5, 6}, {1, 2, 5}, {2, 3, 5}, {3, 4, 5}})
      addTriangles(mesh, {{{a, c, b}}, {{a + 7, b + 7, c + 7}}});
    if (gap == 0) {
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_NEAR(areaOf(mesh), 2 * 18 + 5 * (10 + 2 + 8 + 1 + 2 + 1), 1e-3);
    }
    addBodies(mesh, makeBoxes({{{4, 1.5, 8}, {4, -1, 0}, 0, true}}));
    EXPECT_TRUE(meshUniteBodies(mesh));
    EXPECT_NEAR(volumeOf(mesh), 5 * (18 - 2), 1e-3) << gap;
  }
}

// Its sides have grown through each other there, so no line around them tells that of the drill.
TEST(MeshUnite, AHoleWhereAHairlineGrooveBeginsIsDrilled) {
  const double outline[][2] = {{0, 0}, {8, 0}, {8, 4}, {4, 4}, {8, 4}, {8, 8}, {0, 8}};
  CompactMesh mesh;
  mesh.resizeVertexArray(14);
  for (int v = 0; v < 14; ++v)
    mesh.getVertices()[v].set(40 + outline[v % 7][0], 40 + outline[v % 7][1], v < 7 ? 0 : 4);
  mesh.getVertices()[4].y += 3e-4f, mesh.getVertices()[11].y += 8e-6f;
  for (int i = 0, k = 1; i < 7; ++i, k = (i + 1) % 7)
    addTriangles(mesh, {{{i, k, k + 7}}, {{i, k + 7, i + 7}}});
  for (const auto& [a, b, c] : {std::array{0, 1, 3}, {1, 2, 3}, {0, 3, 6}, {3, 4, 5}, {3, 5, 6}})
    addTriangles(mesh, {{{a, c, b}}, {{a + 7, b + 7, c + 7}}});
  addBodies(mesh, makeBoxes({{{0.6, 2, 0.6}, {43.6, 43, 3}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 8 * 8 * 4 - 2 * 0.36, 0.01);
}

// They are no cavities of the open one around them.
TEST(MeshUnite, TurnedBodiesThatCrossInAnOpenOneAreUnited) {
  CompactMesh mesh = makeBoxes({{{3, 3, 3}, {2, 2, 2}, 0, true},
                                {{3, 3, 3}, {4, 4, 4}, 0, true},
                                {{10, 10, 10}, {0, 0, 0}}});
  mesh.resizeTriangleArray(mesh.getNumTriangles() - 1);
  const double around = volumeOf(mesh) + 54;
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(volumeOf(mesh), around + 53, 1e-4);
}

// Each lies in the other, and what lies in a body that is turned turns with it.
TEST(MeshUnite, BodiesInOnePlaceDoNotTurnEachOtherForever) {
  const auto around = [](double distance, const Box& box) {
    const krLinear::Vector way(distance, distance, distance);
    return Box{box.size + way * 2, box.low - way, 0, true};
  };
  const Box lower = {{1.25, 1.95, 1.63}, {0.09, -0.58, 0.15}},
            upper = {{1.37, 1.91, 1.8}, {0.05, -0.61, 0.74}};
  Box larger = around(0.01, lower);
  larger.isInsideOut = false;
  CompactMesh mesh =
      makeBoxes({around(0, upper), around(-1e-4, upper), lower, larger, around(-1e-6, lower)});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
}

// Both have the same box, and the middle of each lies in the other.
TEST(MeshUnite, BarsOfACrossAreNotTakenForCavitiesOfEachOther) {
  CompactMesh mesh =
      makeBoxes({{{1, 1, 1}, {2, 2, 0}}, {{5, 1, 1}, {0, 2, 0}}, {{5, 1, 1}, {0, 2, 0}}});
  for (int v = 8; v < 24; ++v) {  // on the diagonals
    MeshVertex& p = mesh.getVertices()[v];
    p.y += v < 16 ? p.x - 2.5f : 2.5f - p.x;
  }
  for (int t = 24; t < 36; ++t) std::swap(mesh.getTriangles()[t][0], mesh.getTriangles()[t][1]);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(volumeOf(mesh), 9.5, 1e-3);
}

// From one point, along an axis and as long as that.
void addPipe(CompactMesh& mesh, const krLinear::Point& start, const krLinear::Vector& axis,
             double inside, double outside, int numSides) {
  const int first = mesh.getNumVertices(), n = 4 * numSides;
  mesh.resizeVertexArray(first + n);
  const krLinear::Normal u(axis.orthogonalVector()), v(cross(axis, u));
  for (int i = 0; i < n; ++i) {
    const double angle = 2 * M_PI * (i / 4) / numSides, radius = i % 4 % 3 ? outside : inside;
    const krLinear::Point p = start + axis * (i % 4 / 2) + u * (radius * std::cos(angle)) +
                              v * (radius * std::sin(angle));
    mesh.getVertices()[first + i].set(p.x, p.y, p.z);
    const int next = i - i % 4 + (i + 1) % 4;
    const int a = first + i, b = first + next, c = first + (i + 4) % n, d = first + (next + 4) % n;
    addTriangles(mesh, {{{a, c, b}}, {{b, c, d}}});
  }
}

// As a bicycle's frame has. Where the lugs' edges lie close to the tubes, what is short goes.
TEST(MeshUnite, TubesWithLugsAroundThemStayClosed) {
  std::mt19937 random(1);
  const auto between = [&](double a, double b) { return a + (b - a) * random() / 4294967296.; };
  for (int i = 0; i < 10; ++i) {
    const krLinear::Point start(between(-300, 300), between(-300, 300), between(-300, 300));
    const int numSides = 8 + int(random() % 40);
    CompactMesh mesh;
    for (int tube = 0; tube < 3; ++tube) {
      const krLinear::Normal way(krLinear::Vector(between(-1, 1), between(-1, 1), between(-1, 1)));
      addPipe(mesh, start, way * 200, 8, 10, numSides);
      addPipe(mesh, start, way * 40, 10, 11.5, numSides);
    }
    EXPECT_TRUE(repairAll(mesh)) << i;
    EXPECT_EQ(countHoles(mesh), 0) << i;
    EXPECT_FALSE(needsRepair(mesh)) << i;
  }
}

// As an 8 does, and letters that are drawn with one stroke.
TEST(MeshUnite, BodiesThatShareAnEdgeAreUnitedWithOthers) {
  CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}},
                                {{2, 2, 2}, {2, 2, 0}},
                                {{0.5, 0.5, 3}, {0.5, 0.5, 1.5}},
                                {{0.5, 0.5, 3}, {2.5, 2.5, 1.5}}});
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(volumeOf(mesh), 17.25, 1e-4);
}

// They share corners, sides and whole triangles, as in a file that has only triangles; with
// normals, those on flush sides.
TEST(MeshUnite, BoxesOnAGridBecomeTheCellsThatTheyFill) {
  std::mt19937 random(1);
  for (int i = 0; i < 300; ++i) {
    std::vector<Box> boxes(2 + i % 2);
    std::set<std::array<int, 3>> cells;
    for (Box& box : boxes) {
      int low[3], size[3];
      for (int axis = 0; axis < 3; ++axis) {
        low[axis] = int(random() % 2);  // so none lies inside another
        size[axis] = 1 + int(random() % (2 - low[axis]));
      }
      box = {{double(size[0]), double(size[1]), double(size[2])},
             {double(low[0]), double(low[1]), double(low[2])}};
      for (int cell = 0; cell < size[0] * size[1] * size[2]; ++cell)
        cells.insert({low[0] + cell % size[0], low[1] + cell / size[0] % size[1],
                      low[2] + cell / size[0] / size[1]});
    }
    CompactMesh welded = makeBoxes(boxes);
    krUtil::Progress progress;
    meshCompact(welded, progress);
    for (CompactMesh mesh : {welded, addNormals(welded)}) {
      SCOPED_TRACE(testing::Message() << i << (mesh.getNormals() ? " with normals" : ""));
      EXPECT_TRUE(repairAll(mesh));
      EXPECT_EQ(countHoles(mesh), 0);
      EXPECT_NEAR(volumeOf(mesh), double(cells.size()), 1e-4);
    }
  }
}

// Each shows a picture of its own, so that scraps between them couldn't be joined afterwards.
TEST(MeshUnite, BodiesThatHardlyCrossAtACornerLeaveNoScraps) {
  for (const double depth : {0., 1e-7, 3e-7, 1e-6}) {
    CompactMesh mesh = makeBoxes(
        {{{1, 1, 1}, {-1, -1, -1}}, {{1, 1, 1}, {0, 0, 0}}, {{0.5, 1, 1}, {depth, -0.5, -0.5}, 1}});
    mesh.allocUVArray();
    for (int v = 0; v < mesh.getNumVertices(); ++v) mesh.getUVs()[v] = {float(v / 8), 0};
    EXPECT_TRUE(repairAll(mesh)) << depth;
    const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
    EXPECT_TRUE(MeshCharacteristics(surface).checkManifold()) << depth;
    EXPECT_EQ(countHoles(mesh), 0) << depth;
  }
}

TEST(MeshUnite, BodiesWithNormalsMayShareCorners) {
  const struct {
    std::vector<Box> boxes;
    double volume;
  } cases[] = {
      {{{{2, 3, 1}, {0, 0, 0}}, {{2, 1, 3}, {0, 2, 0}}}, 10},
      {{{{3, 3, 1}, {0, 1, 0}}, {{3, 1, 3}, {0, 0, 0}}, {{3, 3, 1}, {1, -1, 0}}}, 23},
  };
  for (const auto& [boxes, volume] : cases) {
    for (const bool hasSheet : {false, true}) {  // beside them
      SCOPED_TRACE(testing::Message() << volume << (hasSheet ? " and a sheet" : ""));
      CompactMesh mesh = makeBoxes(boxes);
      if (hasSheet) {
        const int v = mesh.getNumVertices();
        mesh.resizeVertexArray(v + 3);
        for (const int i : {0, 1, 2}) mesh.getVertices()[v + i].set(9. + i % 2, i / 2, 0.);
        addTriangles(mesh, {{{v, v + 1, v + 2}}});
      }
      mesh = addNormals(mesh);
      EXPECT_TRUE(repairAll(mesh));
      EXPECT_FALSE(needsRepair(mesh));
      EXPECT_EQ(countHoles(mesh), int(hasSheet));
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4);
    }
  }
}

// A sheet passes through both. The corners that it gets in their sides round the gap away there.
TEST(MeshUnite, AsksForNoMoreWhereBoardsTouchOnlyAfterwards) {
  CompactMesh mesh =
      makeBoxes({{{100, 10, 10}, {-99, 0, 0}}, {{98.99993, 10, 10}, {1.00007, 0, 0}}});
  const int v = mesh.getNumVertices();
  mesh.resizeVertexArray(v + 4);
  for (int i = 0; i < 4; ++i) mesh.getVertices()[v + i].set(i % 2 ? 5. : -5., i / 2 ? 8. : 2., 5.);
  addTriangles(mesh, {{{v, v + 1, v + 2}}, {{v + 1, v + 3, v + 2}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_FALSE(needsRepair(mesh));
  EXPECT_NEAR(volumeOf(mesh), 19900, 0.1);
}

// Two pyramids, base to base, with a ring around them that crosses itself twice: the middle is
// inside out, both ends are not. There a bar has its corners. As either the middle or the ends
// would be lost, the pyramids stay as they are.
TEST(MeshUnite, WhatComesOutOfATurnedBodyIsNotTurnedWithIt) {
  const double ring[][2] = {{-1, 1}, {1, 3}, {3, 3}, {5, 1}, {5, 3}, {3, 1}, {1, 1}, {-1, 3}};
  CompactMesh mesh = makeBoxes({{{5, 1, 1}, {-0.5, 1.5, -0.5}}});
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + 10);
  for (int i = 0; i < 8; ++i) mesh.getVertices()[first + i].set(ring[i][0], ring[i][1], 0.);
  for (const int end : {0, 1}) mesh.getVertices()[first + 8 + end].set(2., 2., end ? -5. : 5.);
  for (int i = 0; i < 8; ++i) {
    const int a = first + i, b = first + (i + 1) % 8;
    addTriangles(mesh, {{{a, b, first + 8}}, {{b, a, first + 9}}});
  }
  EXPECT_FALSE(repairAll(mesh));
  EXPECT_NEAR(volumeOf(mesh), 40. / 3 + 5, 1e-4);
}

TEST(MeshUnite, BodiesWithPicturesMayTouchAtAnEdge) {
  CompactMesh boxes[2], mesh;
  kr::list<MeshPlacement> placements;
  for (const int i : {0, 1}) {
    boxes[i] = test::makeBox({2, 2, 2});
    boxes[i].allocUVArray();
    for (int v = 0; v < boxes[i].getNumVertices(); ++v) {
      MeshVertex& p = boxes[i].getVertices()[v];
      p = {p.x + 2 * i, p.y + 2 * i, p.z + 0.5f * i};
      boxes[i].getUVs()[v] = {float(i), 0};
    }
    placements.append({{}, &boxes[i]});
  }
  meshConcatenate(mesh, placements, nullptr, nullptr);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
  EXPECT_NEAR(volumeOf(mesh), 16, 1e-4);
}

// Each box has a picture and normals of its own, and one of them is selected. The second one
// crosses the first, or goes into its edge at a small angle: then the crossing moves far along that
// edge when it is taken back by how much the boxes had grown.
TEST(MeshUnite, PartsOfTrianglesShowWhatTheseDid) {
  const Box crossing = {{2, 2, 2}, {1, 1, 1}}, alongEdge = {{2, 2, 2}, {-0.5, 0.5, 4}};
  for (const bool isAlongEdge : {false, true}) {
    SCOPED_TRACE(isAlongEdge ? "along an edge" : "crossing");
    CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, isAlongEdge ? alongEdge : crossing});
    for (int v = 8; isAlongEdge && v < 16; ++v) {
      MeshVertex& p = mesh.getVertices()[v];
      p.z += 0.003f * (p.x - 1) - p.y;
    }
    mesh.allocUVArray();
    mesh.allocNormalArray();
    const auto lookAt = [](const MeshVertex& p, int box) {
      return MeshUV{10.f * box + p.x, p.y + p.z};
    };
    for (int v = 0; v < 16; ++v) {
      mesh.getUVs()[v] = lookAt(mesh.getVertices()[v], v / 8);
      mesh.getNormals()[v] = {float(v / 8), float(1 - v / 8), 0};
    }
    mesh.allocTriangleNormalArray();
    mesh.getSelectedTriangles().resize(24);
    for (int t = 0; t < 24; ++t) {
      mesh.getTriangleNormals()[t] = {0, 0, float(t / 12)};
      if (t < 12) mesh.getSelectedTriangles().setBit(t);
    }
    EXPECT_TRUE(repairAll(mesh));
    EXPECT_EQ(countHoles(mesh), 0);
    EXPECT_GT(mesh.getNumTriangles(), 24);
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      const int box = mesh.getSelectedTriangles().isBitSet(t) ? 0 : 1;
      EXPECT_EQ(mesh.getTriangleNormals()[t].z, box);
      for (const int v : mesh.getTriangles()[t].vertices) {
        const MeshUV expected = lookAt(mesh.getVertices()[v], box);
        EXPECT_NEAR(mesh.getUVs()[v].u, expected.u, 1e-5);
        EXPECT_NEAR(mesh.getUVs()[v].v, expected.v, 1e-5);
        EXPECT_NEAR(mesh.getNormals()[v].x, box, 1e-5);
      }
    }
  }
}

TEST(MeshUnite, SheetsThatCrossStayWhole) {
  const struct {
    const char* name;
    std::vector<Line> lines;
  } cases[] = {
      {"two", {{{0, 0}, {2, 1}}, {{0, 1}, {2, 0}}}},
      {"three along one line", {{{0, 0}, {2, 2}}, {{0, 2}, {2, 0}}, {{1, 0}, {1, 2}}}},
      {"through itself", {{{0, 0}, {3, 3}, {0, 3}, {3, 0}}}},
      {"that ends at another", {{{0, 0}, {3, 0}}, {{1, 0}, {1, 2}}}},
  };
  for (const auto& [name, lines] : cases) {
    CompactMesh mesh = makeStrips(lines);
    const double area = areaOf(mesh);
    EXPECT_TRUE(repairAll(mesh)) << name;
    EXPECT_EQ(countHoles(mesh), int(lines.size())) << name;  // their borders
    EXPECT_NEAR(areaOf(mesh), area, 1e-5) << name;
  }
}

TEST(MeshUnite, SheetsThatOnlyMeetAreNotCut) {
  CompactMesh mesh =
      makeStrips({{{0, 0}, {3, 0}}, {{1, 0}, {1, 2}}, {{1, 2}, {3, 2}}, {{3, 0}, {3, 2}}});
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 8);
}

// Of those with two sides fewer are enough.
TEST(MeshUnite, SheetsOfWhichHundredsCrossStayAsTheyAre) {
  for (const auto& [numSheets, numSides] : {std::pair(260, 1), {140, 2}}) {
    std::vector<Line> lines;
    for (int i = 0; i < numSheets; ++i) {
      const float x = std::cos(0.01f * i), y = std::sin(0.01f * i);
      lines.push_back({{-x, 0.1f * x - y}, {x, y}});
    }
    CompactMesh mesh = makeStrips(lines);
    for (int t = 0; numSides == 2 && t < 2 * numSheets; ++t) {
      const MeshTriangle c = mesh.getTriangles()[t];
      addTriangles(mesh, {{{c[1], c[0], c[2]}}});
    }
    EXPECT_FALSE(numSides == 1 ? repairAll(mesh) : meshUniteBodies(mesh));
    EXPECT_EQ(mesh.getNumTriangles(), 2 * numSheets * numSides);
  }
}

// They stand in three directions, a little tilted.
TEST(MeshUnite, LeavesWithTwoSidesOfWhichManyCrossStayAsTheyAre) {
  constexpr int kLeaves = 3 * 27;
  CompactMesh mesh;
  for (int i = 0; i < kLeaves; ++i) {
    const CompactMesh leaf = makeBoxes({{{30, 30, 0.05}, {0, 0, i / 3 + 0.5}}});
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + leaf.getNumVertices());
    for (int v = 0; v < leaf.getNumVertices(); ++v) {
      const krLinear::Point p =
          leaf.getVertices()[v].asPoint() * krLinear::AffineMatrix().rotateX(0.002 * (i % 7));
      mesh.getVertices()[first + v].set(p[i % 3], p[(i + 1) % 3], p[(i + 2) % 3]);
    }
    for (int t = 0; t < leaf.getNumTriangles(); ++t) {
      const MeshTriangle& c = leaf.getTriangles()[t];
      addTriangles(mesh, {{{first + c[0], first + c[1], first + c[2]}}});
    }
  }
  EXPECT_FALSE(meshUniteBodies(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), kLeaves * 12);
}

TEST(MeshUnite, BallsThatCrossStayClosed) {
  const struct {
    double distance;
    int numSegments;
  } cases[] = {{7.9, 12}, {7, 12}, {4, 20}, {1, 20}, {4, 1}};
  for (const auto& [distance, numSegments] : cases) {
    CompactMesh mesh = makeBalls(distance, numSegments);
    EXPECT_TRUE(repairAll(mesh)) << distance;
    EXPECT_EQ(countHoles(mesh), 0) << distance;
    if (numSegments == 1) continue;  // it is no ball
    // Half of a ball on either side, and what is between their centres up to where they meet.
    const double d = distance / 2, side = M_PI * (2 / 3.0 * 64 + 16 * d - d * d * d / 3);
    EXPECT_NEAR(volumeOf(mesh), 2 * side, 0.02 * side) << distance;
  }
}

TEST(MeshUnite, BodiesThatHardlyComeOutOfOthersLeaveNoCavity) {
  for (const double distance : {1.02, 1.05, 1.1, 1.15}) {
    CompactMesh mesh = makeBalls(distance, 16, 3);
    EXPECT_TRUE(repairAll(mesh)) << distance;
    EXPECT_NEAR(volumeOf(mesh), M_PI * 4 / 3 * 64, 4) << distance;
  }
}

TEST(MeshUnite, BodiesAndSheetsThatCrossStayWhole) {
  CompactMesh mesh = makeBalls(20, 8, 2);
  const int first = mesh.getNumVertices(), n = 20;  // squares along the sheet, through one ball
  mesh.resizeVertexArray(first + (n + 1) * (n + 1));
  for (int i = 0; i <= n; ++i) {
    for (int j = 0; j <= n; ++j)
      mesh.getVertices()[first + i * (n + 1) + j] = {i - 9.9f, j - 9.8f, 0.013f};
  }
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j < n; ++j) {
      const int a = first + i * (n + 1) + j, b = a + n + 1;
      addTriangles(mesh, {{{a, b, b + 1}}, {{a, b + 1, a + 1}}});
    }
  }
  const double volume = volumeOf(mesh), area = areaOf(mesh);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(countHoles(mesh), 1);  // the sheet's border
  EXPECT_NEAR(volumeOf(mesh), volume, 1e-5 * volume);
  EXPECT_NEAR(areaOf(mesh), area, 1e-5 * area);
}

// As tessellations leave it on an edge: two faces have a triangle between the same points.
TEST(MeshUnite, BodiesWithAFlapStayClosed) {
  CompactMesh box = makeBoxes({{{4, 4, 4}, {0, 0, 0}}}), mesh;
  const int a = box.getTriangles()[0][0], b = box.getTriangles()[0][1];
  mesh.resizeVertexArray(9);
  std::copy_n(box.getVertices(), 8, mesh.getVertices());
  mesh.getVertices()[8] = {-1, -1, -1};
  addTriangles(mesh, {{{a, b, 8}}});
  for (int t = 0; t < 12; ++t) addTriangles(mesh, {box.getTriangles()[t]});
  addTriangles(mesh, {{{b, a, 8}}});
  for (const double low : {-2., 2.6}) {
    addBodies(mesh, makeBoxes({{{2.3, 2.2, 2.1}, {low, low, low}}}));
    EXPECT_TRUE(meshUniteBodies(mesh));
    EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts));
  }
  EXPECT_NEAR(volumeOf(mesh), 64 + 2 * 10.626 - 0.006 - 2.744, 1e-4);
}

// The fronts come first, and a post takes their middle along.
TEST(MeshUnite, LeavesKeepTwoSidesThatFitWhereBodiesPass) {
  for (const int numTriangles : {1, 2}) {
    for (int turn = 0; turn < 40; ++turn) {
      CompactMesh mesh = makeBoxes({{{4, 4, 4}, {-2, -2, -2}}});
      const float angle = 0.15f * turn, x = 5 * std::cos(angle), y = 5 * std::sin(angle);
      const MeshVertex corners[] = {{-x, -y, 1}, {x, y, 1.1f}, {y, -x, 4}, {3 * x, 2 * y, 5}};
      mesh.resizeVertexArray(12);
      std::copy_n(corners, 4, mesh.getVertices() + 8);
      const MeshTriangle fronts[] = {{{8, 9, 10}}, {{9, 11, 10}}};
      for (int i = 0; i < numTriangles; ++i) addTriangles(mesh, {fronts[i]});
      for (int i = 0; i < numTriangles; ++i)
        addTriangles(mesh, {{{fronts[i][1], fronts[i][0], fronts[i][2]}}});
      const double area = areaOf(mesh);
      addBodies(mesh, makeBoxes({{{1, 1, 8}, {0.2, 0.3, -1}}}));
      EXPECT_TRUE(meshUniteBodies(mesh));
      EXPECT_TRUE(meshIsClosed(mesh, MeshSeams::kSeamsAndCuts)) << numTriangles << ' ' << turn;
      EXPECT_TRUE(MeshCharacteristics(mesh).checkNonIntersecting()) << numTriangles << ' ' << turn;
      EXPECT_NEAR(areaOf(mesh), area + 4 * 5, 1e-4);
    }
  }
}

// Each triangle has corners of its own, and a post stands at the far end of the diagonal.
TEST(MeshUnite, SheetsThatAreDrawnForBothSidesKeepThemBesideBodies) {
  const float corners[][2] = {{0, 0}, {2, 0}, {2, 3}, {0, 3}};
  CompactMesh sheet;
  sheet.resizeVertexArray(4);
  for (int i = 0; i < 4; ++i) sheet.getVertices()[i] = {corners[i][0], corners[i][1], 0};
  addTriangles(sheet, {{{0, 1, 2}}, {{0, 2, 3}}, {{0, 2, 1}}, {{0, 3, 2}}});
  CompactMesh mesh = withOwnCorners(sheet);
  addBodies(mesh, makeBoxes({{{1.5, 1.2, 1}, {-0.5, -0.6, -0.5}}, {{1, 4, 1}, {2, -0.5, -0.5}}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh), 12 + 9 + 18, 1e-4);
}

// One square is divided another way behind, so there both sides hang together.
TEST(MeshUnite, TentsThatAreDrawnForBothSidesStayBesideBodies) {
  CompactMesh front = makeSheet(3);
  front.getVertices()[4].z = 1;
  CompactMesh back = front;
  meshReverseWinding(back, true);
  back.getTriangles()[2] = {{2, 1, 4}}, back.getTriangles()[3] = {{5, 2, 4}};
  CompactMesh mesh = makeBoxes({{{4, 4, 4}, {5, 0, 0}}});
  addBodies(mesh, front), addBodies(mesh, back);
  addBodies(mesh, makeBoxes({{{1, 1, 6}, {6, 1, -1}, 0, true}}));
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh), 96 - 2 + 16 + areaOf(front) + areaOf(back), 1e-4);
}

// As leaves do on the stems of plants. Each side has normals of its own.
TEST(MeshUnite, LeavesOnABodyThatIsUnitedKeepBothSides) {
  CompactMesh mesh = makeBoxes({{{4, 4, 4}, {0, 0, 0}}, {{4, 4, 4}, {2, 2, 2}}});
  const int v = mesh.getNumVertices(), a = mesh.getTriangles()[0][1], b = mesh.getTriangles()[0][2];
  mesh.resizeVertexArray(v + 1);
  mesh.getVertices()[v] = {-3, -3, -3};
  const double area = areaOf(mesh);
  addTriangles(mesh, {{{a, b, v}}, {{b, a, v}}});
  const double leaf = areaOf(mesh) - area;
  mesh = addNormals(mesh);
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), area - 24 + leaf, 1e-4);
}

TEST(MeshUnite, ThinDisksBecomeOneWithWhatTheyCutThrough) {
  CompactMesh mesh = makeBalls(0, 14);
  for (int v = mesh.getNumVertices() / 2; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    p = {2 * p.x, 2 * p.y, 0.02f * p.z};
  }
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
  const double disk = M_PI * 4 / 3 * 8 * 8 * 0.08;
  EXPECT_NEAR(volumeOf(mesh), M_PI * 4 / 3 * 64 + disk * std::pow(0.75, 1.5), 5);
}

TEST(MeshUnite, FoldsBetweenTwoCornersOfABodyLeaveNoFlap) {
  CompactMesh mesh = test::makeBox({1, 1, 1});
  const int corner = 0, opposite = 6, end = mesh.getNumVertices();
  mesh.resizeVertexArray(end + 1);
  mesh.getVertices()[end] = {2, 0, 0};
  addTriangles(mesh, {{{corner, opposite, end}}, {{opposite, corner, end}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 12);
  EXPECT_EQ(countHoles(mesh), 0);
}

}  // namespace
}  // namespace krGeom
