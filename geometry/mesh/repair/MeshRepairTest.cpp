#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <random>
#include <set>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/making/MeshRoundSolids.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshRepair.h"
#include "geometry/mesh/repair/MeshUnite.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

void addTriangles(CompactMesh& mesh, std::initializer_list<MeshTriangle> triangles) {
  const int n = mesh.getNumTriangles();
  mesh.resizeTriangleArray(n + int(triangles.size()));
  std::copy(triangles.begin(), triangles.end(), mesh.getTriangles() + n);
}

// A band of n squares whose end is turned over, beside what the mesh has.
void addMobiusStrip(CompactMesh& mesh, int n) {
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + 2 * n);
  for (int k = 0; k < n; ++k) {
    const double around = 2 * M_PI * k / n;
    for (const int side : {0, 1}) {
      const double r = 20 + (side - 0.5) * std::cos(around / 2);
      mesh.getVertices()[first + 2 * k + side].set(r * std::cos(around), r * std::sin(around),
                                                   (side - 0.5) * std::sin(around / 2));
    }
    const int a = first + 2 * k, b = a + 1;
    const int c = k + 1 < n ? a + 2 : first + 1, d = k + 1 < n ? a + 3 : first;
    addTriangles(mesh, {{{a, c, b}}, {{b, c, d}}});
  }
}

TEST(MeshRepair, MendsOneFaultAfterTheOther) {
  const struct {
    const char* name;
    void (*spoil)(CompactMesh&);
    int numSteps, numTriangles;
  } cases[] = {
      {"nothing", [](CompactMesh&) {}, 0, 18},
      {"double",
       [](CompactMesh& m) {
         addTriangles(m, {{{1, 5, 0}}, {{2, 2, 3}}});
       },
       1, 18},
      {"wound differently",
       [](CompactMesh& m) { std::swap(m.getTriangles()[9][0], m.getTriangles()[9][1]); }, 1, 18},
      {"crossing",
       [](CompactMesh& m) {
         m.resizeVertexArray(19);
         m.getVertices()[16] = {1.3f, 1.2f, -1}, m.getVertices()[17] = {1.4f, 1.2f, 1};
         m.getVertices()[18] = {1.3f, 1.3f, 1};
         addTriangles(m, {{{16, 17, 18}}});
       },
       1, 25},  // split along the line in which they cross
      {"all over, then a strip", [](CompactMesh& m) { addMobiusStrip(m, 5); }, 2, 18},
  };
  for (const auto& c : cases) {
    CompactMesh mesh = test::makeSheet(4);
    mesh.getSelectedTriangles().resize(18);
    mesh.getSelectedTriangles().setBit(0);
    c.spoil(mesh);
    MeshRepair repair(mesh);
    repair.checkSelfIntersection(true);
    EXPECT_EQ(repair.needsRepair(), c.numSteps > 0) << c.name;
    int numSteps = 0;
    while (repair.repairOnce()) ++numSteps;
    EXPECT_EQ(numSteps, c.numSteps) << c.name;
    EXPECT_EQ(mesh.getNumTriangles(), c.numTriangles) << c.name;
    EXPECT_EQ(mesh.getSelectedTriangles().numSet(), 1) << c.name;
    bool isRepaired = false;
    EXPECT_FALSE(repair.repairAll(&isRepaired));
    EXPECT_TRUE(isRepaired) << c.name;
  }
}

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

int countHoles(const CompactMesh& mesh) {
  return SimpleMeshCache().getBoundaries(meshJoinPlaces(mesh, MeshSeams(mesh).join()))->size();
}

double volumeOf(const CompactMesh& mesh) {
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(new CompactMesh(mesh));
  return MeshMassCalculator(meshes).calculateVolume();
}

double areaOf(const CompactMesh& mesh) {
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(new CompactMesh(mesh));
  return MeshMassCalculator(meshes).calculateArea();
}

bool uniteBodies(CompactMesh& mesh) {  // whether the mesh is repaired then
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = false;
  repair.repairAll(&isRepaired);
  return isRepaired;
}

bool needsRepair(CompactMesh& mesh) {
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  return repair.needsRepair();
}

struct Box {  // with as few triangles as it can have
  krLinear::Vector size, low;
  double angle = 0;  // around the z axis
  bool isInsideOut = false;
};

CompactMesh makeBoxes(const std::vector<Box>& boxes) {
  CompactMesh mesh;
  for (const auto& [size, low, angle, isInsideOut] : boxes) {
    const CompactMesh cube = test::makeBox({1, 1, 1});
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + cube.getNumVertices());
    for (int v = 0; v < cube.getNumVertices(); ++v) {
      krLinear::Point p = cube.getVertices()[v].asPoint();
      for (int k = 0; k < 3; ++k) p[k] = low[k] + size[k] * p[k];
      p = p * krLinear::AffineMatrix().rotateZ(angle);
      mesh.getVertices()[first + v].set(p.x, p.y, p.z);
    }
    for (int t = 0; t < cube.getNumTriangles(); ++t) {
      const MeshTriangle& c = cube.getTriangles()[t];
      addTriangles(mesh, {{{first + c[isInsideOut], first + c[!isInsideOut], first + c[2]}}});
    }
  }
  return mesh;
}

TEST(MeshRepair, BodiesThatCrossBecomeOne) {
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
      {"a pocket that comes out with an edge only",
       makeBoxes({{{4, 4, 4}, {-3, -2, -1}}, {{2, 2, 2}, {-1, -1, 0}, M_PI / 4, true}}),
       64 - 8 + 2 * std::pow(std::sqrt(2) - 1, 2)},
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
      {"in a cavity, a bar that stands in its wall",
       makeBoxes(
           {{{5, 5, 5}, {0, 0, 0}}, {{3, 3, 3}, {1, 1, 1}, 0, true}, {{1, 1, 2}, {2, 2, 0.5}}}),
       99.5},
      {"the same, the bar inside out",
       makeBoxes({{{5, 5, 5}, {0, 0, 0}},
                  {{3, 3, 3}, {1, 1, 1}, 0, true},
                  {{1, 1, 2}, {2, 2, 0.5}, 0, true}}),
       99.5},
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
  };
  for (const auto& [name, input, volume] : cases) {
    CompactMesh mesh = input;
    EXPECT_TRUE(uniteBodies(mesh)) << name;
    EXPECT_EQ(countHoles(mesh), 0) << name;
    EXPECT_NEAR(volumeOf(mesh), volume, 1e-4) << name;
  }
}

// Rounding makes them cross a little, before and after.
TEST(MeshRepair, TurnedBodiesThatTouchAreRepaired) {
  for (double angle = 0; angle < 1.5; angle += 0.1) {
    CompactMesh mesh = makeBoxes({{{3, 3, 3}, {0, 0, 0}, angle},
                                  {{2, 2, 2}, {3, 0.5, 0.5}, angle},
                                  {{2, 2, 2}, {1, 3, 2}, angle},
                                  {{1, 3, 3}, {1, 3, -6}, angle},
                                  {{2, 2, 1}, {0, 1, -5}, angle}});
    EXPECT_TRUE(uniteBodies(mesh)) << angle;
    EXPECT_EQ(countHoles(mesh), 0) << angle;
    EXPECT_NEAR(volumeOf(mesh), 56, 1e-4) << angle;
  }
}

// Rounding lets them sink in, or not.
TEST(MeshRepair, TurnedBodiesThatLieFlushInOthersCountOnce) {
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

// A socket that ends flush stands out a little by rounding or not.
TEST(MeshRepair, TurnedSocketsStayOpen) {
  for (const float out : {0, 2}) {
    for (double angle = 0; angle < 1.5; angle += 0.1) {
      CompactMesh mesh = makeBoxes(
          {{{40, 30, 20}, {0, 0, 0}, angle}, {{8 + out, 8, 8}, {32, 11, 12}, angle, true}});
      EXPECT_TRUE(uniteBodies(mesh)) << angle;
      EXPECT_EQ(countHoles(mesh), 0) << angle;
      EXPECT_NEAR(volumeOf(mesh), 24000 - 512, 0.01) << angle;
    }
  }
}

TEST(MeshRepair, BodiesThatAreInsideOutTakeAwayIfTheyLieMostlyInOthers) {
  for (const float x : {1.1f, 0.9f}) {
    CompactMesh mesh = makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{4, 1, 1}, {x, 1, 1}, 0, true}});
    EXPECT_TRUE(uniteBodies(mesh)) << x;
    EXPECT_EQ(countHoles(mesh), 0) << x;
    EXPECT_NEAR(volumeOf(mesh), x > 1 ? 27 + 1 + x : 27 - 3 + x, 1e-4) << x;
  }
  for (const double height : {2.9, 3.2}) {  // smaller and larger than what it is taken from
    CompactMesh mesh =
        makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{3.02, 3.02, height}, {-0.01, -0.01, 0.5}, 0, true}});
    EXPECT_TRUE(uniteBodies(mesh)) << height;
    EXPECT_NEAR(volumeOf(mesh), 4.5, 1e-4) << height;
  }
}

// Such are rooms, to be seen from inside, and mirrored parts. But where only the walls of a hollow
// part were mirrored, its boss would be lost.
TEST(MeshRepair, WhatIsInsideOutStaysSoIfNothingCrossesIt) {
  const Box top = {{2, 2, 0.5}, {4, 4, 1.5}}, leg = {{1, 1, 1}, {4.5, 4.5, 0.75}};
  const Box shell = {{4, 4, 4}, {0, 0, 0}, 0, true}, cavity = {{3, 3, 3}, {0.5, 0.5, 0.5}};
  const krLinear::Vector size(1, 1, 1.25), place(1.5, 1.5, 0.25);
  const struct {
    const char* name;
    CompactMesh mesh;
    double volume;
  } cases[] = {
      {"a room with a table", makeBoxes({{{10, 10, 3}, {0, 0, 0}, 0, true}, top, leg}), -297.25},
      {"a box beside a table", makeBoxes({{{1, 1, 1}, {0, 0, 0}, 0, true}, top, leg}), 1.75},
      {"a mirrored part with a boss", makeBoxes({shell, cavity, {size, place, 0, true}}), -38},
      {"the same, but for the boss", makeBoxes({shell, cavity, {size, place}}), 38},
  };
  for (const auto& [name, input, volume] : cases) {
    CompactMesh mesh = input;
    EXPECT_TRUE(uniteBodies(mesh)) << name;
    EXPECT_EQ(countHoles(mesh), 0) << name;
    EXPECT_NEAR(volumeOf(mesh), volume, 1e-4) << name;
  }
}

// Each lies in the other, and what lies in a body that is turned turns with it.
TEST(MeshRepair, BodiesInOnePlaceDoNotTurnEachOtherForever) {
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
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
}

// Both have the same box, and the middle of each lies in the other.
TEST(MeshRepair, BarsOfACrossAreNotTakenForCavitiesOfEachOther) {
  CompactMesh mesh =
      makeBoxes({{{1, 1, 1}, {2, 2, 0}}, {{5, 1, 1}, {0, 2, 0}}, {{5, 1, 1}, {0, 2, 0}}});
  for (int v = 8; v < 24; ++v) {  // on the diagonals
    MeshVertex& p = mesh.getVertices()[v];
    p.y += v < 16 ? p.x - 2.5f : 2.5f - p.x;
  }
  for (int t = 24; t < 36; ++t) std::swap(mesh.getTriangles()[t][0], mesh.getTriangles()[t][1]);
  EXPECT_TRUE(uniteBodies(mesh));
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
TEST(MeshRepair, TubesWithLugsAroundThemStayClosed) {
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
    EXPECT_TRUE(uniteBodies(mesh)) << i;
    EXPECT_EQ(countHoles(mesh), 0) << i;
    EXPECT_FALSE(needsRepair(mesh)) << i;
  }
}

// As an 8 does, and letters that are drawn with one stroke.
TEST(MeshRepair, BodiesThatShareAnEdgeAreUnitedWithOthers) {
  CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}},
                                {{2, 2, 2}, {2, 2, 0}},
                                {{0.5, 0.5, 3}, {0.5, 0.5, 1.5}},
                                {{0.5, 0.5, 3}, {2.5, 2.5, 1.5}}});
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 17.25, 1e-4);
}

// So two bodies have vertices in common wherever their corners and sides agree.
CompactMesh addNormals(const CompactMesh& boxes) {
  const int numCorners = 3 * boxes.getNumTriangles();
  CompactMesh mesh;
  mesh.resizeVertexArray(numCorners);
  mesh.allocNormalArray();
  mesh.resizeTriangleArray(boxes.getNumTriangles());
  for (int i = 0; i < numCorners; ++i) {
    const auto at = [&](int k) {
      return boxes.getVertices()[boxes.getTriangles()[i / 3][k]].asPoint();
    };
    const krLinear::Normal normal(cross(at(1) - at(0), at(2) - at(0)));
    mesh.getVertices()[i] = boxes.getVertices()[boxes.getTrianglesRaw()[i]];
    mesh.getNormals()[i].set(normal.x, normal.y, normal.z);
    mesh.getTrianglesRaw()[i] = i;
  }
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  return mesh;
}

// They share corners, sides and whole triangles, as in a file that has only triangles; with
// normals, those on flush sides.
TEST(MeshRepair, BoxesOnAGridBecomeTheCellsThatTheyFill) {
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
      EXPECT_TRUE(uniteBodies(mesh));
      EXPECT_EQ(countHoles(mesh), 0);
      EXPECT_NEAR(volumeOf(mesh), double(cells.size()), 1e-4);
    }
  }
}

// Each shows a picture of its own, so that scraps between them couldn't be joined afterwards.
TEST(MeshRepair, BodiesThatHardlyCrossAtACornerLeaveNoScraps) {
  for (const double depth : {0., 1e-7, 3e-7, 1e-6}) {
    CompactMesh mesh = makeBoxes(
        {{{1, 1, 1}, {-1, -1, -1}}, {{1, 1, 1}, {0, 0, 0}}, {{0.5, 1, 1}, {depth, -0.5, -0.5}, 1}});
    mesh.allocUVArray();
    for (int v = 0; v < mesh.getNumVertices(); ++v) mesh.getUVs()[v] = {float(v / 8), 0};
    EXPECT_TRUE(uniteBodies(mesh)) << depth;
    const CompactMesh surface = meshJoinPlaces(mesh, MeshSeams(mesh).join());
    EXPECT_TRUE(MeshCharacteristics(surface).checkManifold()) << depth;
    EXPECT_EQ(countHoles(mesh), 0) << depth;
  }
}

TEST(MeshRepair, BodiesWithNormalsMayShareCorners) {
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
      EXPECT_TRUE(uniteBodies(mesh));
      EXPECT_FALSE(needsRepair(mesh));
      EXPECT_EQ(countHoles(mesh), int(hasSheet));
      EXPECT_NEAR(volumeOf(mesh), volume, 1e-4);
    }
  }
}

// A sheet passes through both. The corners that it gets in their sides round the gap away there.
TEST(MeshRepair, AsksForNoMoreWhereBoardsTouchOnlyAfterwards) {
  CompactMesh mesh =
      makeBoxes({{{100, 10, 10}, {-99, 0, 0}}, {{98.99993, 10, 10}, {1.00007, 0, 0}}});
  const int v = mesh.getNumVertices();
  mesh.resizeVertexArray(v + 4);
  for (int i = 0; i < 4; ++i) mesh.getVertices()[v + i].set(i % 2 ? 5. : -5., i / 2 ? 8. : 2., 5.);
  addTriangles(mesh, {{{v, v + 1, v + 2}}, {{v + 1, v + 3, v + 2}}});
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_FALSE(needsRepair(mesh));
  EXPECT_NEAR(volumeOf(mesh), 19900, 0.1);
}

// Two pyramids, base to base, with a ring around them that crosses itself twice: the middle is
// inside out, both ends are not. There a bar has its corners. As either the middle or the ends
// would be lost, the pyramids stay as they are.
TEST(MeshRepair, WhatComesOutOfATurnedBodyIsNotTurnedWithIt) {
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
  EXPECT_FALSE(uniteBodies(mesh));
  EXPECT_NEAR(volumeOf(mesh), 40. / 3 + 5, 1e-4);
}

TEST(MeshRepair, BodiesWithPicturesMayTouchAtAnEdge) {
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
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
  EXPECT_NEAR(volumeOf(mesh), 16, 1e-4);
}

// Each box has a picture and normals of its own, and one of them is selected.
TEST(MeshRepair, PartsOfTrianglesShowWhatTheseDid) {
  CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}}});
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
  EXPECT_TRUE(uniteBodies(mesh));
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

using Line = std::vector<std::array<float, 2>>;

// Strips of squares along lines in the plane, from z = -1 to 1.
CompactMesh makeStrips(const std::vector<Line>& lines) {
  CompactMesh mesh;
  for (const Line& line : lines) {
    for (std::size_t i = 0; i < line.size(); ++i) {
      const int v = mesh.getNumVertices();
      mesh.resizeVertexArray(v + 2);
      for (const int k : {0, 1}) mesh.getVertices()[v + k] = {line[i][0], line[i][1], 2.f * k - 1};
      if (i > 0) addTriangles(mesh, {{{v - 2, v, v + 1}}, {{v - 2, v + 1, v - 1}}});
    }
  }
  return mesh;
}

TEST(MeshRepair, SheetsThatCrossStayWhole) {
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
    EXPECT_TRUE(uniteBodies(mesh)) << name;
    EXPECT_EQ(countHoles(mesh), int(lines.size())) << name;  // their borders
    EXPECT_NEAR(areaOf(mesh), area, 1e-5) << name;
  }
}

TEST(MeshRepair, SheetsThatOnlyMeetAreNotCut) {
  CompactMesh mesh =
      makeStrips({{{0, 0}, {3, 0}}, {{1, 0}, {1, 2}}, {{1, 2}, {3, 2}}, {{3, 0}, {3, 2}}});
  EXPECT_TRUE(meshUniteBodies(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 8);
}

TEST(MeshRepair, SheetsOfWhichHundredsCrossStayAsTheyAre) {
  std::vector<Line> lines;
  for (int i = 0; i < 260; ++i) {
    const float x = std::cos(0.01f * i), y = std::sin(0.01f * i);
    lines.push_back({{-x, 0.1f * x - y}, {x, y}});
  }
  CompactMesh mesh = makeStrips(lines);
  EXPECT_FALSE(uniteBodies(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 520);
}

// They stand in three directions, a little tilted.
TEST(MeshRepair, LeavesWithTwoSidesOfWhichManyCrossStayAsTheyAre) {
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

TEST(MeshRepair, BallsThatCrossStayClosed) {
  const struct {
    double distance;
    int numSegments;
  } cases[] = {{7.9, 12}, {7, 12}, {4, 20}, {1, 20}, {4, 1}};
  for (const auto& [distance, numSegments] : cases) {
    CompactMesh mesh = makeBalls(distance, numSegments);
    EXPECT_TRUE(uniteBodies(mesh)) << distance;
    EXPECT_EQ(countHoles(mesh), 0) << distance;
    if (numSegments == 1) continue;  // it is no ball
    // Half of a ball on either side, and what is between their centres up to where they meet.
    const double d = distance / 2, side = M_PI * (2 / 3.0 * 64 + 16 * d - d * d * d / 3);
    EXPECT_NEAR(volumeOf(mesh), 2 * side, 0.02 * side) << distance;
  }
}

TEST(MeshRepair, BodiesThatHardlyComeOutOfOthersLeaveNoCavity) {
  for (const double distance : {1.02, 1.05, 1.1, 1.15}) {
    CompactMesh mesh = makeBalls(distance, 16, 3);
    EXPECT_TRUE(uniteBodies(mesh)) << distance;
    EXPECT_NEAR(volumeOf(mesh), M_PI * 4 / 3 * 64, 4) << distance;
  }
}

TEST(MeshRepair, BodiesAndSheetsThatCrossStayWhole) {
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
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_EQ(countHoles(mesh), 1);  // the sheet's border
  EXPECT_NEAR(volumeOf(mesh), volume, 1e-5 * volume);
  EXPECT_NEAR(areaOf(mesh), area, 1e-5 * area);
}

// As leaves do on the stems of plants. Each side has normals of its own.
TEST(MeshRepair, LeavesOnABodyThatIsUnitedKeepBothSides) {
  CompactMesh mesh = makeBoxes({{{4, 4, 4}, {0, 0, 0}}, {{4, 4, 4}, {2, 2, 2}}});
  const int v = mesh.getNumVertices(), a = mesh.getTriangles()[0][1], b = mesh.getTriangles()[0][2];
  mesh.resizeVertexArray(v + 1);
  mesh.getVertices()[v] = {-3, -3, -3};
  const double area = areaOf(mesh);
  addTriangles(mesh, {{{a, b, v}}, {{b, a, v}}});
  const double leaf = areaOf(mesh) - area;
  mesh = addNormals(mesh);
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_NEAR(areaOf(mesh), area - 24 + leaf, 1e-4);
}

TEST(MeshRepair, ThinDisksBecomeOneWithWhatTheyCutThrough) {
  CompactMesh mesh = makeBalls(0, 14);
  for (int v = mesh.getNumVertices() / 2; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    p = {2 * p.x, 2 * p.y, 0.02f * p.z};
  }
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_EQ(countHoles(mesh), 0);
  const double disk = M_PI * 4 / 3 * 8 * 8 * 0.08;
  EXPECT_NEAR(volumeOf(mesh), M_PI * 4 / 3 * 64 + disk * std::pow(0.75, 1.5), 5);
}

TEST(MeshRepair, OpensNoBodyToMendAnother) {
  const auto addBox = [](CompactMesh& mesh, float x, float y, double angle) {
    const CompactMesh box = mesh;
    const float c = float(std::cos(angle)), s = float(std::sin(angle));
    mesh.resizeVertexArray(2 * box.getNumVertices());
    for (int v = 0; v < box.getNumVertices(); ++v) {
      const MeshVertex& p = box.getVertices()[v];
      mesh.getVertices()[box.getNumVertices() + v] = {c * p.x - s * p.y + x, s * p.x + c * p.y + y,
                                                      p.z};
    }
    for (int t = 0; t < box.getNumTriangles(); ++t) {
      MeshTriangle moved = box.getTriangles()[t];
      for (int& v : moved.vertices) v += box.getNumVertices();
      addTriangles(mesh, {moved});
    }
  };
  const auto addBoxAt = [&](CompactMesh& mesh, float x, float y) {
    addBox(mesh, x, y, 0);
    krUtil::Progress progress;
    meshCompact(mesh, progress);
  };
  const auto addFlapTo = [](CompactMesh& box, const MeshVertex& end) {
    const int v = box.getNumVertices(), a = box.getTriangles()[0][0], b = box.getTriangles()[0][1];
    box.resizeVertexArray(v + 1);
    box.getVertices()[v] = end;
    addTriangles(box, {{{a, b, v}}, {{b, a, v}}});
  };
  const auto addFlap = [&](CompactMesh& box) { addFlapTo(box, {-1, -1, -1}); };
  const auto addBacks = [](CompactMesh& mesh) {
    for (int t = 0, n = mesh.getNumTriangles(); t < n; ++t) {
      const MeshTriangle triangle = mesh.getTriangles()[t];
      addTriangles(mesh, {{{triangle[0], triangle[2], triangle[1]}}});
    }
  };
  const auto addEdge = [](CompactMesh& box, float away) {  // beside a - b, from d to c
    const int c = box.getNumVertices(), d = c + 1;
    const int a = box.getTriangles()[0][0], b = box.getTriangles()[0][1];
    box.resizeVertexArray(c + 2);
    for (const int i : {a, b}) {
      const MeshVertex& p = box.getVertices()[i];
      box.getVertices()[i == a ? d : c] = {p.x - away, p.y - away, p.z - away};
    }
    return std::array{a, b, c, d};
  };
  const struct {
    const char* name;
    std::function<void(CompactMesh&)> spoil;
    double volume;
  } cases[] = {
      {"triangles without area",
       [](CompactMesh& box) {
         for (int v = 0; v < box.getNumVertices(); ++v) {
           for (float* x : {&box.getVertices()[v].x, &box.getVertices()[v].y})
             *x = std::clamp(*x, 1.f, 2.f);
         }
       },
       3},
      {"two triangles back to back on an edge", addFlap, 27},
      {"two back to back across a side, and two on a triangle of another one",
       [](CompactMesh& box) {
         const int a = box.getTriangles()[0][0], b = box.getTriangles()[0][1];
         const int d = box.getTriangles()[1][2];
         MeshTriangle& last = box.getTriangles()[box.getNumTriangles() - 1];
         const MeshTriangle kept = last;
         std::swap(last[0], last[1]);
         addTriangles(box, {{{a, b, d}}, {{b, a, d}}, kept, kept});
       },
       27},
      {"two pairs back to back on a side, before all others",
       [](CompactMesh& box) {
         const int n = box.getNumTriangles();
         addTriangles(box, {{{53, 54, 55}}, {{53, 55, 54}}, {{47, 55, 53}}, {{47, 53, 55}}});
         std::rotate(box.getTriangles(), box.getTriangles() + n, box.getTriangles() + n + 4);
       },
       27},
      {"a narrow fin with two sides along an edge",
       [&](CompactMesh& box) {
         const auto [a, b, c, d] = addEdge(box, 0.003f);
         addTriangles(box, {{{a, b, c}}, {{a, c, d}}, {{b, a, c}}, {{c, a, d}}});
       },
       27},
      {"a fin on an edge that has another diagonal on each side",
       [&](CompactMesh& box) {
         const auto [a, b, c, d] = addEdge(box, 1);
         addTriangles(box, {{{a, b, c}}, {{a, c, d}}, {{b, a, d}}, {{b, d, c}}});
       },
       27},
      {"these, and a body with vertices of its own that crosses from an edge on",
       [&](CompactMesh& box) {
         addBox(box, 0, 0, 0.5);
         addFlap(box);
       },
       54},
      {"a flap that hangs into it",
       [&](CompactMesh& box) {
         addFlapTo(box, {1.5f, 1.6f, 1.7f});
       },
       27},
      {"its first triangle turned",
       [](CompactMesh& box) { std::swap(box.getTriangles()[0][0], box.getTriangles()[0][1]); }, 27},
      {"a triangle that is turned, and there 200 times",
       [](CompactMesh& box) {
         std::swap(box.getTriangles()[7][0], box.getTriangles()[7][1]);
         for (int i = 0; i < 200; ++i) addTriangles(box, {box.getTriangles()[7]});
       },
       27},
      {"all triangles wound both ways", addBacks, 27},
      {"two that touch at an edge, and one at a side, all wound both ways",
       [&](CompactMesh& box) {
         addBoxAt(box, 3, 3);
         addBoxAt(box, 6, 0);
         addBacks(box);
       },
       108},
      {"a body there twice beside others",
       [&](CompactMesh& box) {
         const CompactMesh once = box;
         addBoxAt(box, 3, 0);
         for (int t = 0; t < once.getNumTriangles(); ++t)
           addTriangles(box, {box.getTriangles()[t]});
       },
       54},
      {"a common edge, and some triangles wound both ways",
       [&](CompactMesh& box) {
         addBoxAt(box, 3, 3);
         const CompactMesh front = box;
         for (int t = 0; t < front.getNumTriangles(); ++t) {
           const MeshTriangle& triangle = front.getTriangles()[t];
           if (t % 7 < 4) addTriangles(box, {{{triangle[0], triangle[2], triangle[1]}}});
         }
       },
       54},
      {"a common edge", [&](CompactMesh& box) { addBoxAt(box, 3, 3); }, 54},
      {"a common side", [&](CompactMesh& box) { addBoxAt(box, 3, 0); }, 54},
      {"part of a side", [&](CompactMesh& box) { addBoxAt(box, 3, 1); }, 54},
      {"a common side, and a triangle that is there twice",
       [&](CompactMesh& box) {
         addBoxAt(box, 3, 0);
         addTriangles(box, {box.getTriangles()[0]});
       },
       54},
  };
  for (const auto& [name, spoil, volume] : cases) {
    CompactMesh mesh = test::makeBox({3, 3, 3});
    spoil(mesh);
    MeshRepair repair(mesh);
    bool isRepaired = false;
    EXPECT_TRUE(repair.repairAll(&isRepaired)) << name;
    EXPECT_TRUE(isRepaired) << name;
    EXPECT_EQ(countHoles(mesh), 0) << name;
    EXPECT_NEAR(volumeOf(mesh), volume, 1e-4) << name;
    EXPECT_FALSE(MeshRepair(mesh).needsRepair()) << name;
  }
}

TEST(MeshRepair, KeepsAllThatMeetsAtAnEdge) {
  CompactMesh panels;  // unit squares across an axis, from a corner on
  for (const auto& [axis, corner] :
       std::initializer_list<std::pair<int, krLinear::Vector>>{{2, {1, 1, 0}},
                                                               {1, {1, 1, 0}},
                                                               {0, {1, 1, 0}},
                                                               {0, {0, 0, 1}},
                                                               {0, {0, 1, 0}},
                                                               {2, {0, 1, 0}},
                                                               {2, {0, 1, 1}}}) {
    const int v = panels.getNumVertices();
    panels.resizeVertexArray(v + 4);
    for (int i = 0; i < 4; ++i) {
      krLinear::Vector p = corner;
      p[(axis + 1) % 3] += i == 1 || i == 2, p[(axis + 2) % 3] += i > 1;
      panels.getVertices()[v + i].set(p.x, p.y, p.z);
    }
    addTriangles(panels, {{{v, v + 1, v + 2}}, {{v, v + 2, v + 3}}});
  }
  CompactMesh leaf = makeBoxes({{{2, 2, 2}, {0, 0, 0}}});  // with two sides, on an edge of the box
  const int edge[] = {leaf.getTriangles()[0][0], leaf.getTriangles()[0][1]}, end = 8;
  leaf.resizeVertexArray(end + 2);
  for (const int i : {0, 1}) {
    const MeshVertex& p = leaf.getVertices()[edge[i]];
    leaf.getVertices()[end + i] = {p.x - 2, p.y - 2, p.z - 2};
  }
  for (const int i : {0, 1})
    addTriangles(leaf, {{{edge[i], edge[1 - i], end + 1}}, {{edge[0], end + !i, end + i}}});
  CompactMesh openBox = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {2, 0, 0}}});
  openBox.resizeTriangleArray(23);
  const struct {
    const char* name;
    CompactMesh mesh;
  } cases[] = {
      {"three sheets", makeStrips({{{0, 0}, {1, 0}}, {{1, 0}, {2, 0}}, {{1, 0}, {1, 2}}})},
      {"panels that could hang together with one side only", panels},
      {"two boxes, one of them open", openBox},
      {"a box with a leaf that has two sides", leaf},
  };
  for (const auto& [name, input] : cases) {
    CompactMesh mesh = input;
    krUtil::Progress progress;
    meshCompact(mesh, progress);
    const double area = areaOf(mesh);
    MeshRepair repair(mesh);
    bool isRepaired = false;
    EXPECT_TRUE(repair.repairAll(&isRepaired)) << name;
    EXPECT_TRUE(isRepaired) << name;
    EXPECT_NEAR(areaOf(mesh), area, 1e-5) << name;
  }
}

// There they hang together with each other.
TEST(MeshRepair, DoubleTrianglesAtABorderLeaveNoFlap) {
  const CompactMesh sheet = test::makeSheet(4);
  const int n = sheet.getNumTriangles();
  for (const bool isTurned : {true, false}) {
    for (const int numDouble : {1, 2, n}) {
      for (int first = 0; first + numDouble <= n; ++first) {
        CompactMesh mesh = sheet;
        for (int t = first; t < first + numDouble; ++t) {
          const MeshTriangle& triangle = sheet.getTriangles()[t];
          addTriangles(mesh, {{{triangle[0], triangle[1 + isTurned], triangle[2 - isTurned]}}});
        }
        bool isRepaired = false;
        MeshRepair(mesh).repairAll(&isRepaired);
        EXPECT_TRUE(isRepaired) << first;
        EXPECT_EQ(mesh.getNumTriangles(), n) << first << " and " << numDouble - 1 << " more";
        EXPECT_EQ(countHoles(mesh), 1) << first << " and " << numDouble - 1 << " more";
      }
    }
  }
}

TEST(MeshRepair, FoldsBetweenTwoCornersOfABodyLeaveNoFlap) {
  CompactMesh mesh = test::makeBox({1, 1, 1});
  const int corner = 0, opposite = 6, end = mesh.getNumVertices();
  mesh.resizeVertexArray(end + 1);
  mesh.getVertices()[end] = {2, 0, 0};
  addTriangles(mesh, {{{corner, opposite, end}}, {{opposite, corner, end}}});
  EXPECT_TRUE(uniteBodies(mesh));
  EXPECT_EQ(mesh.getNumTriangles(), 12);
  EXPECT_EQ(countHoles(mesh), 0);
}

TEST(MeshRepair, BodiesThatAreThereTwiceCountOnceAlsoIfATriangleIsTurned) {
  CompactMesh mesh = test::makeBox({2, 3, 4});
  for (int t = 0, n = mesh.getNumTriangles(); t < n; ++t) {
    MeshTriangle triangle = mesh.getTriangles()[t];
    if (t == 0) std::swap(triangle[0], triangle[1]);
    addTriangles(mesh, {triangle});
  }
  bool isRepaired = false;
  MeshRepair(mesh).repairAll(&isRepaired);
  EXPECT_TRUE(isRepaired);
  EXPECT_NEAR(volumeOf(mesh), 24, 1e-4);
}

TEST(MeshRepair, SheetsOfWhichAnEndHasTwoSidesKeepBoth) {
  CompactMesh mesh = test::makeSheet(5);
  constexpr int kVertex = 7;  // next to the border
  for (int t = 0, n = mesh.getNumTriangles(); t < n; ++t) {
    const MeshTriangle triangle = mesh.getTriangles()[t];
    if (cornerOf(triangle, kVertex) >= 0)
      addTriangles(mesh, {{{triangle[0], triangle[2], triangle[1]}}});
  }
  const int numTriangles = mesh.getNumTriangles();
  bool isRepaired = false;
  MeshRepair(mesh).repairAll(&isRepaired);
  EXPECT_TRUE(isRepaired);
  EXPECT_EQ(mesh.getNumTriangles(), numTriangles);
}

TEST(MeshRepair, LeavesALoneMobiusStrip) {
  CompactMesh mesh;
  addMobiusStrip(mesh, 8);
  MeshRepair repair(mesh);
  bool isRepaired = true;
  repair.repairAll(&isRepaired);
  EXPECT_FALSE(isRepaired);
  EXPECT_TRUE(repair.hasMobiusStrip());
  EXPECT_FALSE(repair.isMobiusStripRemovable());
  EXPECT_EQ(mesh.getNumTriangles(), 16);
}

TEST(MeshRepair, DeletesSharpFolds) {
  CompactMesh mesh = test::makeSheet(3);
  mesh.getVertices()[0] = {1.5f, 1.4f, 0.001f};  // folds the first corner over its neighbours
  MeshRepair repair(mesh);
  EXPECT_FALSE(repair.needsRepair());
  repair.checkGoodAngles(true);
  EXPECT_TRUE(repair.repairAll());
  EXPECT_LT(mesh.getNumTriangles(), 8);
  EXPECT_FALSE(repair.needsRepair());
}

// As in scans. Triangles between the folds hang in the holes by their corners.
TEST(MeshRepair, SpikesThatPassThroughTheSurfaceLeaveNoHoles) {
  const CompactMesh ball = test::makeSphere(3);
  for (int v = 0; v < ball.getNumVertices(); v += 3) {
    CompactMesh mesh = ball;
    MeshVertex& p = mesh.getVertices()[v];
    p.set(0.7f * p.x + 0.6f * p.y, 0.7f * p.y + 0.6f * p.z, 0.7f * p.z + 0.6f * p.x);
    MeshRepair repair(mesh);
    repair.checkSelfIntersection(true);
    repair.checkGoodAngles(true);
    repair.setMinGoodAngle(75);
    bool isRepaired = false;
    repair.repairAll(&isRepaired);
    EXPECT_TRUE(isRepaired) << v;
    EXPECT_EQ(countHoles(mesh), 0) << v;
    EXPECT_NEAR(volumeOf(mesh), volumeOf(ball), 0.2) << v;
  }
}

TEST(MeshRepair, BodiesWithFoldsAllAroundDoNotVanish) {
  for (const int size : {2, 10}) {
    CompactMesh mesh = test::makeBox({size, size, size});
    MeshRepair repair(mesh);
    repair.checkGoodAngles(true);
    repair.setMinGoodAngle(91);
    bool isRepaired = true;
    repair.repairAll(&isRepaired);
    EXPECT_FALSE(isRepaired) << size;
    EXPECT_GT(mesh.getNumTriangles(), 0) << size;
  }
}

}  // namespace
}  // namespace krGeom
