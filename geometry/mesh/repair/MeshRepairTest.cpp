#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <random>
#include <span>
#include <vector>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshWinding.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/repair/MeshRepair.h"
#include "geometry/mesh/repair/TestBodies.h"

namespace krGeom {
namespace {

using namespace test;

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

// Divides a triangle's first side, and closes the gap along it with slivers that have one side
// only.
void addOneSidedSlivers(CompactMesh& mesh, int triangle) {
  const MeshTriangle corners = mesh.getTriangles()[triangle];
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + 4);
  const krLinear::Point from = mesh.getVertices()[corners[0]].asPoint();
  const krLinear::Vector side = mesh.getVertices()[corners[1]].asPoint() - from;
  for (int i = 0; i < 4; ++i) {
    const krLinear::Point p = from + side * ((i + 1) / 5.);
    mesh.getVertices()[first + i].set(p.x, p.y, p.z);
  }
  mesh.getTriangles()[triangle][1] = first;
  const int a = corners[0], b = first, c = corners[1], d = first + 1, e = first + 2, f = first + 3;
  addTriangles(mesh, {{{b, c, corners[2]}},
                      {{b, d, e}},
                      {{d, c, a}},
                      {{c, e, b}},
                      {{e, a, d}},
                      {{a, b, f}},
                      {{b, d, f}},
                      {{d, c, f}},
                      {{c, e, f}},
                      {{e, a, f}}});
}

// Wherever they are, and in whatever order the vertices come.
TEST(MeshRepair, SliversWithOneSideOnlyTurnNothingElse) {
  CompactMesh boxes = makeBoxes({{{3, 3, 3}, {0, 0, 0}}, {{3, 3, 3}, {3, 3, 0}}});
  krUtil::Progress progress;
  meshCompact(boxes, progress);
  for (int t = 0; t < boxes.getNumTriangles(); ++t) {
    CompactMesh mesh = boxes;
    addOneSidedSlivers(mesh, t);
    const int n = mesh.getNumVertices();
    for (int i = 0; i < n; ++i) {
      const CompactMesh last = mesh;
      for (int v = 0; v < n; ++v) mesh.getVertices()[(v + 1) % n] = last.getVertices()[v];
      for (int k = 0; k < 3 * mesh.getNumTriangles(); ++k)
        mesh.getTrianglesRaw()[k] = (last.getTrianglesRaw()[k] + 1) % n;
      CompactMesh repaired = mesh;
      bool isRepaired = false;
      MeshRepair(repaired).repairAll(&isRepaired);
      EXPECT_TRUE(isRepaired) << t << ", " << i;
      EXPECT_EQ(countHoles(repaired), 0) << t << ", " << i;
      EXPECT_NEAR(volumeOf(repaired), 54, 1e-4) << t << ", " << i;
    }
  }
}

// Two triangles back to back, on one that is divided into three.
TEST(MeshRepair, CopiesOnADividedTriangleLeaveNoHole) {
  const CompactMesh box = test::makeBox({2, 2, 2});
  const int n = box.getNumTriangles(), middle = box.getNumVertices();
  for (int t = 0; t < n; ++t) {
    const MeshTriangle& side = box.getTriangles()[t];
    const int a = side[0], b = side[1], c = side[2];
    const auto at = [&](int v) { return box.getVertices()[v].asPoint(); };
    const krLinear::Point p = at(a) + ((at(b) - at(a)) + (at(c) - at(a))) / 3.;
    for (int first = 0; first < n; ++first) {
      CompactMesh mesh = box;
      mesh.resizeVertexArray(middle + 1);
      mesh.getVertices()[middle].set(p.x, p.y, p.z);
      mesh.getTriangles()[t] = {{a, b, middle}};
      addTriangles(mesh, {{{b, c, middle}}, {{c, a, middle}}, {{a, b, c}}, {{b, a, c}}});
      std::rotate(mesh.getTriangles(), mesh.getTriangles() + first, mesh.getTriangles() + n + 4);
      bool isRepaired = false;
      MeshRepair(mesh).repairAll(&isRepaired);
      EXPECT_TRUE(isRepaired) << t << ", " << first;
      EXPECT_EQ(countHoles(mesh), 0) << t << ", " << first;
      EXPECT_NEAR(volumeOf(mesh), 8, 1e-4) << t << ", " << first;
    }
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

// The other one would be dark, or not there at all, where only the fronts of triangles are drawn.
TEST(MeshRepair, OpenBoxesThatAreDrawnForBothSidesKeepTheOuterOne) {
  CompactMesh box = test::makeBox({2, 3, 4});
  box.resizeTriangleArray(box.getNumTriangles() - 2);
  for (const bool isInnerFirst : {false, true}) {
    CompactMesh mesh = box;
    for (const MeshTriangle& t : std::span(box.getTriangles(), box.getNumTriangles()))
      addTriangles(mesh, {{{t[0], t[2], t[1]}}});
    if (isInnerFirst) meshReverseWinding(mesh, false);
    bool isRepaired = false;
    MeshRepair(mesh).repairAll(&isRepaired);
    EXPECT_TRUE(isRepaired);
    EXPECT_EQ(mesh.getNumTriangles(), box.getNumTriangles());
    EXPECT_GT(volumeOf(mesh), 10) << isInnerFirst;
  }
}

// Each triangle has corners of its own, as in many files. What crosses needs them joined.
TEST(MeshRepair, SheetsThatAreDrawnForBothSidesKeepThemBesideBodiesThatCross) {
  CompactMesh mesh = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}}});
  const float corners[][3] = {{0, 0, 5}, {1, 0, 5}, {1, 1, 5}, {0, 1, 5}};
  for (const auto& [a, b, c] : {std::array{0, 1, 2}, {0, 2, 3}, {0, 2, 1}, {0, 3, 2}}) {
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + 3);
    MeshVertex* vertex = mesh.getVertices() + first;
    for (const int i : {a, b, c}) *vertex++ = {corners[i][0], corners[i][1], corners[i][2]};
    addTriangles(mesh, {{{first, first + 1, first + 2}}});
  }
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(areaOf(mesh), 42 + 2, 1e-4);
}

// Those of a body are turned back also if its corners aren't joined. A sheet stays as it is wound.
TEST(MeshRepair, TurnedTrianglesOfBodiesThatCrossAreTurnedBack) {
  CompactMesh joined = makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}}});
  std::swap(joined.getTriangles()[0][0], joined.getTriangles()[0][1]);
  for (CompactMesh mesh : {joined, withOwnCorners(joined)}) {
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + 6);
    const float corners[][2] = {{0, 0}, {1, 0}, {1, 1}, {0, 0}, {0, 1}, {1, 1}};
    for (int i = 0; i < 6; ++i) mesh.getVertices()[first + i] = {corners[i][0], corners[i][1], 5};
    addTriangles(mesh, {{{first, first + 1, first + 2}}, {{first + 3, first + 4, first + 5}}});
    EXPECT_TRUE(repairAll(mesh));
    EXPECT_NEAR(areaOf(mesh), 42 + 1, 1e-4);
    EXPECT_NEAR(volumeOf(mesh), 15, 1e-4);  // the two of the sheet face up and down
  }
}

TEST(MeshRepair, BodiesThatAreThereTwiceCountOnceAlsoIfATriangleIsTurned) {
  CompactMesh joined = test::makeBox({2, 3, 4});
  for (int t = 0, n = joined.getNumTriangles(); t < n; ++t) {
    MeshTriangle triangle = joined.getTriangles()[t];
    if (t == 0) std::swap(triangle[0], triangle[1]);
    addTriangles(joined, {triangle});
  }
  for (CompactMesh mesh : {joined, withOwnCorners(joined)}) {
    EXPECT_TRUE(repairAll(mesh));
    EXPECT_NEAR(volumeOf(mesh), 24, 1e-4);
  }
}

// Of the box that is beside them, where its corners are joined.
TEST(MeshRepair, CurvesSelectionsAndNormalsStayBesideBodiesThatCross) {
  CompactMesh mesh = withOwnCorners(
      makeBoxes({{{2, 2, 2}, {0, 0, 0}}, {{2, 2, 2}, {1, 1, 1}}, {{1, 1, 1}, {5, 0, 0}}}));
  meshComputeNormals(mesh);
  constexpr int kNumSides = 36;
  const int first = mesh.getNumVertices() - kNumSides;
  mesh.resizeLineArray(kNumSides);
  mesh.getSelectedVertices().resize(mesh.getNumVertices());
  for (int i = 0; i < kNumSides; ++i) {
    mesh.getLines()[i] = {{first + i, first + i - i % 3 + nextCorner(i % 3)}};
    mesh.getSelectedVertices().setBit(first + i);
  }
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_EQ(mesh.getNumLines(), kNumSides);
  EXPECT_EQ(mesh.getSelectedVertices().numSet(), 8);
  CompactMesh computed = mesh;
  meshComputeNormals(computed);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    if (!mesh.getSelectedVertices().isBitSet(v)) continue;
    EXPECT_EQ(mesh.getNormals()[v].x, computed.getNormals()[v].x) << v;
  }
}

// A lamp with its glass in a recess, and the backs of what is seen of both. Each triangle has
// corners of its own, as in many files.
TEST(MeshRepair, BodiesStayWhoseBacksAreThereToo) {
  const float outline[][2] = {{0, 0}, {4, 0}, {4, 2}, {3, 2}, {3, 1}, {1, 1}, {1, 2}, {0, 2}};
  CompactMesh mesh;
  const auto add = [&](int a, int b, int c) {  // from 8 on those above
    const int first = mesh.getNumVertices();
    mesh.resizeVertexArray(first + 3);
    MeshVertex* vertex = mesh.getVertices() + first;
    for (const int i : {a, b, c}) *vertex++ = {outline[i % 8][0], outline[i % 8][1], i / 8 * 2.f};
    addTriangles(mesh, {{{first, first + 1, first + 2}}});
  };
  const auto addBody = [&](const std::vector<int>& loop, const std::vector<MeshTriangle>& caps) {
    const auto addBothSides = [&](int a, int b, int c) { add(a, b, c), add(a, c, b); };
    for (const MeshTriangle& cap : caps) {
      addBothSides(cap[0], cap[2], cap[1]);
      addBothSides(cap[0] + 8, cap[1] + 8, cap[2] + 8);
    }
    for (std::size_t i = 0; i < loop.size(); ++i) {
      const int a = loop[i], b = loop[(i + 1) % loop.size()];
      const bool isSeen = std::min(a, b) < 3 || std::max(a, b) > 6 || std::abs(a - b) == 3;
      add(a, b, b + 8), add(a, b + 8, a + 8);
      if (isSeen) add(a, b + 8, b), add(a, a + 8, b + 8);
    }
  };
  addBody({0, 1, 2, 3, 4, 5, 6, 7},
          {{{0, 1, 5}}, {{1, 4, 5}}, {{1, 2, 4}}, {{2, 3, 4}}, {{0, 5, 7}}, {{5, 6, 7}}});
  addBody({5, 4, 3, 6}, {{{5, 4, 3}}, {{5, 3, 6}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(volumeOf(mesh), 16, 1e-4);
}

TEST(MeshRepair, ATriangleThatIsThereBothWaysBesideATurnedOneGoesOnce) {
  CompactMesh mesh;
  mesh.resizeVertexArray(4);
  for (int v = 0; v < 4; ++v)
    mesh.getVertices()[v] = {1.f * (v == 1), 1.f * (v == 2), 1.f * (v == 3)};
  addTriangles(mesh, {{{2, 0, 1}}, {{0, 1, 3}}, {{2, 1, 3}}, {{0, 2, 3}}, {{1, 2, 3}}});
  EXPECT_TRUE(repairAll(mesh));
  EXPECT_NEAR(std::abs(volumeOf(mesh)), 1 / 6., 1e-6);  // most of it faces inwards
}

TEST(MeshRepair, BodiesThatTouchKeepTheirVolumeWhicheverTriangleIsTurned) {
  CompactMesh boxes =
      makeBoxes({{{1, 1, 2}, {1, 0, 0}}, {{1, 1, 2}, {0, 0, 0}}, {{2, 1, 2}, {0, 1, 0}}});
  for (int t = 0; t < 12; t += 2) {  // the first one's sides get their other diagonals
    MeshTriangle &side = boxes.getTriangles()[t], &other = boxes.getTriangles()[t + 1];
    const int a = side[0], b = side[1], c = side[2], d = other[2];
    side = {{a, b, d}}, other = {{b, c, d}};
  }
  krUtil::Progress progress;
  meshCompact(boxes, progress);
  for (int t = 0; t < boxes.getNumTriangles(); ++t) {
    CompactMesh mesh = boxes;
    std::swap(mesh.getTriangles()[t][0], mesh.getTriangles()[t][1]);
    EXPECT_TRUE(repairAll(mesh)) << t;
    EXPECT_NEAR(volumeOf(mesh), 8, 1e-4) << t;
  }
}

// Whichever triangle is turned, and also if a part of the wall is missing.
TEST(MeshRepair, InnerWallsThatAreThereOnceLeaveTheShellWhole) {
  CompactMesh boxes = makeBoxes({{{1, 1, 1}, {0, 0, 0}}, {{2, 1, 1}, {1, 0, 0}}});
  krUtil::Progress progress;
  meshCompact(boxes, progress);
  std::vector<MeshTriangle> shell, wall;
  for (int t = 0; t < boxes.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = boxes.getTriangles()[t];
    const auto isInside = [&](int v) { return boxes.getVertices()[v].x == 1; };
    (std::ranges::all_of(triangle.vertices, isInside) ? wall : shell).push_back(triangle);
  }
  ASSERT_EQ(wall.size(), 4);
  for (const int numInWall : {1, 2}) {
    CompactMesh once = boxes;
    once.resizeTriangleArray(0);
    for (const MeshTriangle& triangle : shell) addTriangles(once, {triangle});
    for (int i = 0; i < numInWall; ++i) addTriangles(once, {wall[i]});
    for (int t = 0; t < once.getNumTriangles(); ++t) {
      for (const bool isUnited : {false, true}) {
        CompactMesh mesh = once;
        std::swap(mesh.getTriangles()[t][0], mesh.getTriangles()[t][1]);
        MeshRepair repair(mesh);
        repair.checkSelfIntersection(isUnited);
        bool isRepaired = false;
        repair.repairAll(&isRepaired);
        EXPECT_TRUE(isRepaired) << numInWall << ", " << t;
        EXPECT_NEAR(volumeOf(mesh), 3, 1e-5) << numInWall << ", " << t;
      }
    }
  }
}

// Of cubes, without two that meet at a corner only: there the shell touches itself.
TEST(MeshRepair, InnerWallsLeaveShellsWholeThatTouchThemselves) {
  const auto roomAt = [](int x, int y, int z) {
    if (std::min({x, y, z}) < 0 || x > 2 || std::max(y, z) > 1) return 0;
    if (x < 2 && x == y && y == z) return 0;
    return x < 2 ? 1 : 2;
  };
  const auto vertexAt = [](const std::array<int, 3>& p) { return (p[0] * 3 + p[1]) * 3 + p[2]; };
  CompactMesh mesh;
  mesh.resizeVertexArray(4 * 3 * 3);
  for (int v = 0; v < mesh.getNumVertices(); ++v)
    mesh.getVertices()[v].set(float(v / 9), float(v / 3 % 3), float(v % 3));
  for (int i = 0; i < 4 * 3 * 3 * 3; ++i) {
    const std::array<int, 3> p{i / 27, i / 9 % 3, i / 3 % 3};
    const int axis = i % 3, second = (axis + 1) % 3, third = (axis + 2) % 3;
    std::array<int, 3> before = p, b = p, d = p;
    --before[axis], ++b[second], ++d[third];
    std::array<int, 3> c = b;
    ++c[third];
    const int room = roomAt(p[0], p[1], p[2]), other = roomAt(before[0], before[1], before[2]);
    if (room == other) continue;
    int corners[]{vertexAt(p), vertexAt(b), vertexAt(c), vertexAt(d)};
    if (other == 0) std::swap(corners[1], corners[3]);
    addTriangles(mesh,
                 {{{corners[0], corners[1], corners[2]}}, {{corners[0], corners[2], corners[3]}}});
  }
  bool isRepaired = false;
  MeshRepair(mesh).repairAll(&isRepaired);
  EXPECT_TRUE(isRepaired);
  EXPECT_NEAR(volumeOf(mesh), 10, 1e-5);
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

// As in scans.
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

bool removeFolds(CompactMesh& mesh, double angle) {  // whether the mesh is repaired then
  MeshRepair repair(mesh);
  repair.checkGoodAngles(true);
  repair.setMinGoodAngle(angle);
  bool isRepaired = false;
  repair.repairAll(&isRepaired);
  return isRepaired;
}

void moveVertices(CompactMesh& mesh, const MeshVertex& from, const MeshVertex& to) {
  std::ranges::replace(std::span(mesh.getVertices(), mesh.getNumVertices()), from, to);
}

TEST(MeshRepair, FoldsTakeNothingElseWithThem) {
  for (const float way : {-1.2f, 1.2f}) {  // past a neighbour
    CompactMesh sheet = test::makeSheet(5), box = test::makeBox({2, 2, 2});
    moveVertices(sheet, {2, 2, 0}, {2 + way, 2, 0});
    moveVertices(box, {1, 1, 2}, {1 + way, 1, 2});
    EXPECT_TRUE(removeFolds(sheet, 1)) << way;
    EXPECT_TRUE(removeFolds(box, 1)) << way;
    EXPECT_NEAR(areaOf(sheet), 16, 1e-4) << way;
    EXPECT_NEAR(volumeOf(box), 8, 1e-4) << way;
  }
}

// The spikes stand on seams, too.
TEST(MeshRepair, ScansWithPicturesLoseTheirSpikesOnly) {
  const CompactMesh ball = test::makeSphere(4);
  std::mt19937 random(1);
  std::uniform_real_distribution<float> offset(-0.3f, 0.3f);
  CompactMesh spiky = ball;
  for (int i = 0; i < 20; ++i) {
    MeshVertex& p = spiky.getVertices()[random() % ball.getNumVertices()];
    p.set(p.x + offset(random), p.y + offset(random), p.z + offset(random));
  }
  CompactMesh mesh = test::makeSeams(spiky, [&](int t) {
    const MeshVertex& p = ball.getVertices()[ball.getTriangles()[t][0]];
    return (p.x > 0) + 2 * (p.y > 0.3f) + 4 * (p.z > 0);
  });
  EXPECT_TRUE(removeFolds(mesh, 65));
  EXPECT_EQ(countHoles(mesh), 0);
  EXPECT_NEAR(volumeOf(mesh), volumeOf(ball), 0.05);
}

// Each side of the box has corners of its own, as in many files.
TEST(MeshRepair, FoldsOnSharpEdgesLeaveNoSlits) {
  const CompactMesh sharp = addNormals(test::makeBox({4, 4, 4}));
  CompactMesh plain(sharp.getNumVertices(), sharp.getVertices(), nullptr, nullptr, nullptr);
  plain.copyTriangles(sharp.getNumTriangles(), sharp.getTriangles());
  for (CompactMesh mesh : {sharp, plain}) {
    moveVertices(mesh, {2, 0, 4}, {3.3f, 0, 4});
    EXPECT_TRUE(removeFolds(mesh, 1));
    EXPECT_NEAR(volumeOf(mesh), 64, 1e-4);
  }
}

// The middle goes into a corner, all of whose triangles go with it.
TEST(MeshRepair, PicturesStayInPlaceWhereAFoldGoes) {
  CompactMesh mesh = test::makeSheet(3);
  mesh.allocUVArray();
  for (int v = 0; v < mesh.getNumVertices(); ++v)
    mesh.getUVs()[v] = {mesh.getVertices()[v].x, mesh.getVertices()[v].y};
  mesh.getVertices()[4] = {-2, -2, 0};
  EXPECT_TRUE(removeFolds(mesh, 1));
  EXPECT_EQ(mesh.getNumVertices(), 8);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    EXPECT_EQ(mesh.getUVsRaw()[2 * v], mesh.getVertices()[v].x) << v;
    EXPECT_EQ(mesh.getUVsRaw()[2 * v + 1], mesh.getVertices()[v].y) << v;
  }
}

// The sides have normals of their own, so their rim is no fold.
TEST(MeshRepair, PanelsWithTwoSidesKeepTheirCornersBesideAFold) {
  CompactMesh mesh = test::makeSheet(3), back = mesh;
  const int n = mesh.getNumVertices();
  mesh.resizeVertexArray(3 * n);
  for (int v = 0; v < n; ++v) {
    const MeshVertex& p = back.getVertices()[v];
    mesh.getVertices()[n + v] = p;
    mesh.getNormals()[n + v] = {0, 0, -1};
    mesh.getVertices()[2 * n + v] = {p.x + (v == 4 ? 11.2f : 10), p.y, 0};  // another sheet folds
    mesh.getNormals()[2 * n + v] = {0, 0, 1};
  }
  for (int t = 0; t < back.getNumTriangles(); ++t) {
    const auto [a, b, c] = back.getTriangles()[t].vertices;
    addTriangles(mesh, {{{n + b, n + a, n + c}}, {{2 * n + a, 2 * n + b, 2 * n + c}}});
  }
  EXPECT_TRUE(removeFolds(mesh, 1));
  EXPECT_NEAR(areaOf(mesh), 12, 1e-4);
}

// Their vertices are right, but for rounding.
TEST(MeshRepair, PolygonsThatWereCutUpWronglyKeepTheirShape) {
  for (const float rounding : {0.f, 0.006f}) {
    CompactMesh mesh = test::makeBox({1, 1, 1});
    for (const float z : {0, 1}) moveVertices(mesh, {1, 0, z}, {0.3f, 0.7f, z + rounding});
    const double volume = volumeOf(mesh);
    EXPECT_FALSE(removeFolds(mesh, 1.5));
    EXPECT_EQ(countHoles(mesh), 0);
    EXPECT_NEAR(volumeOf(mesh), volume, 1e-5);
  }
}

TEST(MeshRepair, FlatTetrahedraStayAndAreTold) {
  const MeshVertex corners[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {-0.5f, -0.5f, 0.01f}};
  CompactMesh mesh(4, corners, nullptr, nullptr, nullptr);
  addTriangles(mesh, {{{0, 2, 1}}, {{0, 1, 3}}, {{0, 3, 2}}, {{1, 2, 3}}});
  EXPECT_FALSE(removeFolds(mesh, 65));
  EXPECT_EQ(mesh.getNumTriangles(), 4);
}

TEST(MeshRepair, BodiesWithFoldsAllAroundLoseNoMoreThanTheirEdges) {
  for (const int size : {2, 10}) {
    CompactMesh mesh = test::makeBox({size, size, size});
    removeFolds(mesh, 91);
    EXPECT_EQ(countHoles(mesh), 0) << size;
    EXPECT_GE(volumeOf(mesh), size * size * size - 2 * size) << size;
  }
}

// A panel of one cell by one, seen from both sides.
TEST(MeshRepair, FoldsAroundALeafStayAndAreTold) {
  CompactMesh mesh = test::makeSheet(2);
  addTriangles(mesh, {{{1, 2, 3}}, {{1, 0, 2}}});
  MeshRepair repair(mesh);
  repair.checkGoodAngles(true);
  bool isRepaired = true;
  repair.repairAll(&isRepaired);
  EXPECT_FALSE(isRepaired);
  EXPECT_FALSE(repair.canRepair());
  EXPECT_NEAR(areaOf(mesh), 2, 1e-5);
}

}  // namespace
}  // namespace krGeom
