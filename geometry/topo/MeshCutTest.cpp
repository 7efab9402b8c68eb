/*
 * Draws lines over a flat sheet, a box, a panel and a cone, lays or cuts them into the mesh and
 * checks the outcome mainly by the number of connected pieces. In the TopoMesh tests the lines
 * gather in m_curves, a topology is built over them, and the run turns their points into vertices
 * in place, so m_curves can be read again afterwards. The CompactMesh tests pass chains of
 * MeshCoord instead and need a new adjacency after a cut before they count. A run uses up its
 * mesh, so loops call reset() or take a fresh copy.
 */
#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "geometry/mesh/connectivity/MeshBoundary.h"
#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/measuring/MeshMeasures.h"
#include "geometry/topo/MeshCut.h"
#include "geometry/topo/TestCurves.h"
#include "krGeom/TopoMeshFaults.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

class MeshCutTest : public test::SheetTest {
 protected:
  MeshCutTest() {
    m_removal.addCallback(
        new krRTB::FunctionArgMember<TopoMeshVertex, MeshCutTest>(this, &MeshCutTest::onRemoval));
  }
  void onRemoval(TopoMeshVertex v) {
    // The signal comes right before the deletion, so the vertex must still have an edge here.
    EXPECT_TRUE(v.edge());
    ++m_numRemoved;
  }

  // Triangles that cover the sheet once, though one may be flat.
  void expectSound(const char* name) const {
    EXPECT_EQ(test::faultIn(*m_mesh), "") << name;
    double area = 0;
    for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
      // A failed ASSERT leaves this helper only; the test that called it goes on.
      ASSERT_TRUE(f.isTriangle()) << name;
      // Half the z of the cross product is the area as seen from above, with a sign. Each triangle
      // is checked by itself because one that was turned over could still leave the sum at 16.
      const double z = cross(f.edge().vector(), f.edge().next().vector()).z / 2;
      EXPECT_GT(z, 0) << name;
      area += z;
    }
    EXPECT_NEAR(area, 16, 1e-5) << name;
    // An origin gives a vertex as a weighted sum of three others. That sum has to lead back to the
    // place where the vertex lies.
    for (const TopoMeshVertexOrigin& origin : m_mesh->vertexOrigins()) {
      const auto at = [&](int v) { return TopoMeshVertex(m_mesh, v).point().asVector(); };
      krLinear::Vector sum;
      for (int i = 0; i < 3; ++i) sum += at(origin.from[i]) * origin.weights[i];
      EXPECT_LT((at(origin.vertex) - sum).length(), 1e-5) << name;
    }
  }
  void expectEdgesAlongCurves(const char* name) const {
    for (const auto& curve : m_curves) {
      for (auto p = curve.begin(), q = ++curve.begin(); q != curve.end(); ++p, ++q) {
        // The points were overwritten with vertices when the curves were laid in. One that still
        // sits on an edge or in a face was missed by subdivideEdges() or insertRun().
        ASSERT_EQ((*q)->type(), 0) << name;
        const TopoMeshVertex a = (*p)->vertex(), b = (*q)->vertex();
        // Neighbouring points may have ended on one vertex, and then there is no edge to find. On
        // the rim an edge has just one half, so both directions are tried.
        EXPECT_TRUE(a == b || TopoMesh::findEdge(a, b) || TopoMesh::findEdge(b, a)) << name;
      }
    }
  }

  // A straight line over the sheet in the form that the CompactMesh version takes: the weights
  // stay as they are, and only the face is replaced by its triangle number. The result fits any
  // mesh that numbers its triangles like m_sheet.
  std::deque<MeshCoord> chain(double x0, double y0, double x1, double y1) const {
    std::deque<MeshCoord> coords;
    for (const TopoMeshCoord& there : test::drawLine(*m_mesh, x0, y0, x1, y1)) {
      MeshCoord coord;
      std::copy_n(there.w, 3, coord.w);
      coord.triangle = m_convert->getCompactMeshIndex(there.face);
      coords.push_back(coord);
    }
    return coords;
  }

  krRTB::SignalArg<TopoMeshVertex> m_removal;
  int m_numRemoved = 0;
};

// The lines of a case may meet at shared ends, inside a face too. In the last case three paths
// lead from (1.5, 1) to (1.8, 1.8) within one triangle; they enclose two pieces, which makes 3
// with the rest of the sheet. There the later paths find more than one face with both ends, and
// findFaceTowards() has to choose.
const struct {
  const char* name;
  std::vector<std::array<double, 4>> lines;
  int numParts;  // after cutting
} kCases[] = {
    {"across", {{0, 1.3, 4, 1.3}}, 2},
    {"close to edges", {{0, 1.02, 4, 1.02}}, 2},
    {"crossing inside a face", {{0, 1.3, 4, 1.3}, {1.7, 0, 1.7, 4}}, 4},
    {"crossing on a vertex", {{0, 2, 4, 2}, {2, 0, 2, 4}}, 4},
    {"along the diagonal", {{0, 0, 4, 4}}, 2},
    {"corner inside a face", {{0, 1.3, 1.7, 1.3}, {1.7, 1.3, 1.7, 4}}, 2},
    {"three from one face point", {{0, 1.3, 1.7, 1.3}, {1.7, 1.3, 1.7, 4}, {1.7, 1.3, 4, 0.3}}, 3},
    {"an island", {{1.2, 0.5, 3.1, 0.6}, {3.1, 0.6, 2.2, 3.3}, {2.2, 3.3, 1.2, 0.5}}, 2},
    {"an island along edges", {{1, 1, 3, 1}, {3, 3, 3, 1}, {3, 3, 1, 1}}, 2},
    {"three between two points of one triangle",
     {{1.5, 1, 1.7, 1.5}, {1.7, 1.5, 1.8, 1.8},
      {1.5, 1, 1.9, 1.2}, {1.9, 1.2, 1.8, 1.8},
      {1.5, 1, 1.5, 1.3}, {1.5, 1.3, 1.8, 1.8}},
     3},
};

TEST_F(MeshCutTest, ScoreLaysEdgesAlongCurves) {
  for (const auto& c : kCases) {
    reset();
    for (const auto& [x0, y0, x1, y1] : c.lines) draw(x0, y0, x1, y1);
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    // However many edges and faces are split, run() announces the change once, at its end.
    test::TopoMeshListener listener(*m_mesh);
    EXPECT_TRUE(meshScore(*m_mesh, topology, &m_removal)) << c.name;
    EXPECT_EQ(listener.count, 1);
    expectSound(c.name);
    expectEdgesAlongCurves(c.name);
    EXPECT_EQ(meshComponents(*m_mesh), 1) << c.name;
  }
  // Scoring skips cleanUp(), the one step that hands the signal on. The counter belongs to this
  // class and so adds up over the cases.
  EXPECT_EQ(m_numRemoved, 0);
}

TEST_F(MeshCutTest, CutSeparates) {
  for (const auto& c : kCases) {
    reset();
    for (const auto& [x0, y0, x1, y1] : c.lines) draw(x0, y0, x1, y1);
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    EXPECT_TRUE(meshCut(*m_mesh, topology, &m_removal)) << c.name;
    expectSound(c.name);
    EXPECT_EQ(meshComponents(*m_mesh), c.numParts) << c.name;
  }
  // The total over the cases. Lines such as the one at 1.02, only 0.02 away from a row of
  // vertices, leave slivers for the tidying to take out.
  EXPECT_GT(m_numRemoved, 3);
}

TEST_F(MeshCutTest, TidyingKeepsTheTipOfASlit) {
  // The end at x = 2 lies on a mesh edge and not inside a face, so it isn't refused as a free end.
  draw(0, 1.02, 2, 1.02);
  MeshCurveTopology topology(*m_mesh, m_curves, kTol);
  EXPECT_TRUE(meshCut(*m_mesh, topology, &m_removal));
  expectSound("slit");
  EXPECT_GT(m_numRemoved, 0);
  int numTips = 0;
  for (TopoMeshVertex v = m_mesh->firstVertex(); v; v = v.next()) {
    if (distance(v.point(), krLinear::Point(2, 1.02, 0)) < 1e-9) numTips += v.onBoundary();
  }
  // The slit opens up to its tip, which thereby comes to the boundary but stays a single vertex.
  // Two would mean that the cut went through it, none that the tidying took it away.
  EXPECT_EQ(numTips, 1);
}

// However flat the angles between its triangles are, and however long these.
TEST_F(MeshCutTest, TidyingKeepsTheShapeOfGentleGround) {
  // Drawn while the sheet is still flat. The line is held as weights within faces, so it rises
  // with the ground when the vertices are moved below.
  const auto line = test::drawLine(*m_mesh, 0, 2.2, 4, 2.2);
  for (TopoMeshVertex v = m_mesh->firstVertex(); v; v = v.next()) {
    m_mesh->setPoint(v, {v.point().x, v.point().y, 0.01 * v.point().x * v.point().y});
  }
  const auto volumeBelow = [&] {
    double sum = 0;
    for (TopoMeshFace f = m_mesh->firstFace(); f; f = f.next()) {
      // The area seen from above times the height of the centroid is the exact volume under a flat
      // triangle, so the sum doesn't depend on how the same surface is divided.
      sum += cross(f.edge().vector(), f.edge().next().vector()).z / 2 * f.centroid().z;
    }
    return sum;
  };
  const double before = volumeBelow();
  MeshCurveTopology::convert(m_curves, line, kTol);
  MeshCurveTopology topology(*m_mesh, m_curves, kTol);
  EXPECT_TRUE(meshCut(*m_mesh, topology, nullptr));
  // A surface over an area of 16 that moves up or down by no more than kTol changes its volume by
  // no more than this.
  EXPECT_NEAR(volumeBelow(), before, 16 * kTol);
}

TEST(MeshCut, KeepsTheCornersOfASolid) {
  const MeshVertex vertices[] = {{0, 0, 0},  {1, 0, 0},  {1, 1, 0},  {0, 1, 0},
                                 {0, 0, 10}, {1, 0, 10}, {1, 1, 10}, {0, 1, 10}};
  std::vector<MeshTriangle> triangles;
  std::deque<MeshCoord> ring;  // at half height
  for (int i = 0; i < 4; ++i) {
    const int k = (i + 1) % 4;
    // Side i gets the triangles 2i and 2i + 1, which meet along the diagonal from corner i to k +
    // 4.
    triangles.insert(triangles.end(), {{i, k + 4, i + 4}, {i, k, k + 4}});
    // Both points are in triangle 2i: the middle of the upright edge from i to i + 4, then that of
    // the diagonal. From there the next upright edge is reached through triangle 2i + 1, so
    // neighbours share a triangle all the way round.
    ring.insert(ring.end(), {MeshCoord{{{.5, 0, .5}}, 2 * i}, MeshCoord{{{.5, .5, 0}}, 2 * i}});
  }
  ring.push_back(ring.front());
  triangles.insert(triangles.end(), {{0, 2, 1}, {0, 3, 2}, {4, 5, 6}, {4, 6, 7}});
  CompactMesh box(8, vertices, nullptr, nullptr, nullptr);
  box.copyTriangles(12, triangles.data());
  MeshAdjTris adjacency;
  meshAdjTris(box, adjacency);
  EXPECT_TRUE(meshCut(box, adjacency, {ring}, 1e-6));
  // Four sides of 10 and two ends of 1. The box's corners are next to the cut and thus within
  // reach of cleanUp(); losing one would change the area.
  EXPECT_NEAR(meshArea(box, MeshChannel::kVertices), 42, 1e-4);
  meshAdjTris(box, adjacency);
  EXPECT_EQ(meshComponents(box, adjacency, nullptr), 2);
}

TEST_F(MeshCutTest, RandomLines) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 4);
  int numDone = 0;
  for (int round = 0; round < 150; ++round) {
    const std::string name = "round " + std::to_string(round);
    // The lines are drawn at random for each of the two runs, so scoring and cutting see different
    // ones.
    for (const bool cut : {false, true}) {
      reset();
      for (int i = 0; i < 3; ++i) {
        const double from = place(random), to = place(random);
        i % 2 ? draw(0, from, 4, to) : draw(from, 0, to, 4);
      }
      MeshCurveTopology topology(*m_mesh, m_curves, kTol);
      const auto result =
          cut ? meshCut(*m_mesh, topology, nullptr) : meshScore(*m_mesh, topology, nullptr);
      if (!result) {  // two crossings in one face
        EXPECT_EQ(result.getStatus(), TopoMeshCutResult::kSectionInsideFace);
        continue;
      }
      ++numDone;
      expectSound(name.c_str());
      if (!cut) expectEdgesAlongCurves(name.c_str());
      // Uncut, the sheet is one piece. Cut, the line from left to right must cross both of the
      // others, so there are at least 1 + 3 + 2 = 6 pieces, well above 3.
      EXPECT_EQ(meshComponents(*m_mesh) > 3, cut) << name;
    }
  }
  EXPECT_GT(numDone, 200);  // the others cross twice in one face
}

// Where curves meet in a narrow corner, one may take over the other's point on a side beyond it.
TEST_F(MeshCutTest, CurvesHoldTogetherInNarrowCorners) {
  constexpr double kWide = 0.05;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 4);
  for (int round = 0; round < 200; ++round) {
    reset();
    // Taken as weights before the sheet is squeezed, like the line on the gentle ground.
    const auto lines = {test::drawLine(*m_mesh, 0, place(random), 4, place(random)),
                        test::drawLine(*m_mesh, place(random), 0, place(random), 4)};
    for (TopoMeshVertex v = m_mesh->firstVertex(); v; v = v.next()) {
      // Cells are now 1 wide and 0.1 high, so kWide is half their height and the diagonals are
      // very flat. The area falls to 1.6, for which expectSound() isn't made.
      m_mesh->setPoint(v, {v.point().x, 0.1 * v.point().y, 0});
    }
    for (const auto& line : lines) MeshCurveTopology::convert(m_curves, line, kWide);
    MeshCurveTopology topology(*m_mesh, m_curves, kWide);
    const std::string name = "round " + std::to_string(round);
    // The wide tolerance must not break a line into several curves.
    EXPECT_EQ(m_curves.size(), 2) << name;
    EXPECT_TRUE(meshScore(*m_mesh, topology, nullptr)) << name;
    expectEdgesAlongCurves(name.c_str());
  }
}

TEST_F(MeshCutTest, Failures) {
  // Compared at the end: the refusals come before the first change to the mesh.
  const int numFaces = m_mesh->numFaces();
  {
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    EXPECT_EQ(meshCut(*m_mesh, topology, nullptr).getStatus(), TopoMeshCutResult::kInvalidCurves);
  }
  draw(0, 1.3, 1.7, 1.3);
  {
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    const TopoMeshCutResult result = meshCut(*m_mesh, topology, nullptr);
    EXPECT_EQ(result.getStatus(), TopoMeshCutResult::kFreeEndInFace);
    EXPECT_NEAR(result.getProblemPoint().evaluate().x, 1.7, 1e-12);
  }
  m_curves.clear();
  // A small triangle wholly inside the first face. Two lines meet at each of its corners, so
  // findFreeInteriorEnd() lets it pass and findSectionInsideFace() refuses it.
  draw(0.5, 0.1, 0.9, 0.1);
  draw(0.9, 0.1, 0.9, 0.7);
  draw(0.9, 0.7, 0.5, 0.1);
  {
    MeshCurveTopology topology(*m_mesh, m_curves, kTol);
    const TopoMeshCutResult result = meshCut(*m_mesh, topology, nullptr);
    EXPECT_EQ(result.getStatus(), TopoMeshCutResult::kSectionInsideFace);
    EXPECT_EQ(result.getProblemPoint().face, m_mesh->firstFace());
  }
  EXPECT_EQ(m_mesh->numFaces(), numFaces);
}

TEST_F(MeshCutTest, CompactMesh) {
  CompactMesh mesh = m_sheet;
  // Both ends lie inside faces and meet nothing, so trimming leaves no curve at all, and the mesh
  // must keep its 32 triangles.
  EXPECT_EQ(meshCut(mesh, m_adjacency, {chain(1.2, 1.3, 2.7, 1.3)}, kTol).getStatus(),
            CompactMeshCutResult::kNoCurves);
  EXPECT_EQ(mesh.getNumTriangles(), 32);
  mesh.allocUVArray();
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    // With the picture laid out like the sheet itself, a new vertex has the right coordinates
    // exactly when they equal its position.
    mesh.getUVs()[v] = {mesh.getVertices()[v].x, mesh.getVertices()[v].y};
  }

  // The first one ends short of the boundary and is made longer.
  EXPECT_TRUE(meshCut(mesh, m_adjacency, {chain(0.1, 1.3, 4, 1.3), {MeshCoord()}}, kTol));
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  EXPECT_EQ(meshComponents(mesh, adjacency, nullptr), 2);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    // No vertex may be left behind without a triangle once the result is merged back.
    EXPECT_GT(adjacency.numTris(v), 0);
    EXPECT_NEAR(mesh.getUVs()[v].u, mesh.getVertices()[v].x, 1e-5);
    EXPECT_NEAR(mesh.getUVs()[v].v, mesh.getVertices()[v].y, 1e-5);
  }
}

// Two lines from a place on an edge, and one across them.
TEST_F(MeshCutTest, AToleranceOfNothingIsForRoundingAlone) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 4);
  for (int round = 0; round < 300; ++round) {
    const double x = place(random);
    // One line leaves the place and the other arrives there, so their ends are computed separately
    // and may differ by rounding.
    const std::deque lines{chain(x, 1, 4, place(random)), chain(4, place(random), x, 1),
                           chain(0, place(random), 4, place(random))};
    const auto countParts = [&](double tolerance) {
      CompactMesh mesh = m_sheet;
      // A refused cut counts as 0, so the comparison below also requires both tolerances to fail
      // alike.
      if (!meshCut(mesh, m_adjacency, lines, tolerance)) return 0;
      MeshAdjTris adjacency;
      meshAdjTris(mesh, adjacency);
      return meshComponents(mesh, adjacency, nullptr);
    };
    EXPECT_EQ(countParts(0), countParts(kTol)) << "round " << round;
  }
}

TEST_F(MeshCutTest, ALineMayEndAtTheCornerOfAnother) {
  const struct {
    const char* where;
    double x, y;
  } cases[] = {{"on a diagonal", 2.5, 2.5},
               {"on another edge", 2, 2.4},
               {"on a vertex", 2, 2},
               {"in a face", 2.3, 2.6}};
  for (const auto& [where, x, y] : cases) {
    std::deque<MeshCoord> bent = chain(0, 1.7, x, y);
    const std::deque<MeshCoord> up = chain(x, y, 1.6, 4), end = chain(4, 0.6, x, y);
    // The first point of the second stretch is left out, as the corner already ends the first one.
    bent.insert(bent.end(), ++up.begin(), up.end());
    // In both orders, since the result must not depend on which curve comes first.
    for (const auto& lines : {std::deque{bent, end}, std::deque{end, bent}}) {
      CompactMesh mesh = m_sheet;
      EXPECT_TRUE(meshCut(mesh, m_adjacency, lines, kTol)) << where;
      MeshAdjTris adjacency;
      meshAdjTris(mesh, adjacency);
      // The bent line makes two pieces, and the one that ends at its corner divides one of these.
      EXPECT_EQ(meshComponents(mesh, adjacency, nullptr), 3) << where;
      EXPECT_NEAR(meshArea(mesh, MeshChannel::kVertices), 16, 1e-4) << where;
    }
  }
}

// It doesn't go on to what lies behind the corner in the same triangle.
TEST_F(MeshCutTest, ALineEndsAtTheCornerOfAnother) {
  // The way back down to (1.25, 0) passes behind the corner at (1.75, 0.5), through the same
  // triangle.
  std::deque<MeshCoord> bent = chain(3.5, 0, 1.75, 0.5);
  const std::deque<MeshCoord> up = chain(1.75, 0.5, 2.5, 3), down = chain(2.5, 3, 1.25, 0);
  bent.insert(bent.end(), ++up.begin(), up.end());
  bent.insert(bent.end(), ++down.begin(), down.end());
  CompactMesh mesh = m_sheet;
  EXPECT_TRUE(meshCut(mesh, m_adjacency, {bent, chain(4, 2.5, 1.75, 0.5)}, kTol));
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  // If the line from (4, 2.5) were carried on past the corner, it would reach the last stretch
  // near (1.29, 0.09) and cut off a fourth piece.
  EXPECT_EQ(meshComponents(mesh, adjacency, nullptr), 3);
}

// The tolerance moves its end onto a mesh edge, which the other line crosses far from there.
TEST_F(MeshCutTest, ALineMayEndOnAnotherThatCrossesAnEdgeAtASmallAngle) {
  constexpr double kTolerance = 0.01, kSlope = 0.02;
  for (const double x : {2.2, 2.4, 2.6, 2.8}) {
    for (const double from : {0, 4}) {
      CompactMesh mesh = m_sheet;
      // This line crosses the mesh edges along y = 2 at x = 2.5. For x = 2.2 the other one ends at
      // y = 1.994, which is within the tolerance of that edge but 0.3 away from the crossing.
      const auto across = chain(0, 2 - 2.5 * kSlope, 4, 2 + 1.5 * kSlope);
      const auto up = chain(x, from, x, 2 + (x - 2.5) * kSlope);
      EXPECT_TRUE(meshCut(mesh, m_adjacency, {across, up}, kTolerance));
      MeshAdjTris adjacency;
      meshAdjTris(mesh, adjacency);
      EXPECT_EQ(meshComponents(mesh, adjacency, nullptr), 3) << x << ' ' << from;
    }
  }
}

// Both reach the panel's rim from there in one triangle.
TEST(MeshCut, ALineMayBeginOnAnotherInALargeTriangle) {
  const MeshVertex vertices[] = {{0, 0, 0}, {20, 0, 0}, {20, 12, 0}, {0, 12, 0}};
  const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3}};
  const auto at = [&](int triangle, double x, double y) {
    MeshCoord coord;
    coord.setFromPoint(triangle, &vertices->x, triangles->vertices, {x, y, 0});
    return coord;
  };
  // The diagonal rises 12 over 20, so it is met at x = 5/3 for y = 1, and below at y = 4.38 for x
  // = 7.3. Each line has a point there because it changes triangles.
  const std::deque<MeshCoord> across = {at(1, 0, 1), at(1, 5 / 3., 1), at(0, 20, 1)};
  for (const double start : {0.999, 1., 1.001}) {  // also a little beside it
    const std::deque<MeshCoord> up = {at(0, 7.3, start), at(0, 7.3, 4.38), at(1, 7.3, 12)};
    CompactMesh panel(4, vertices, nullptr, nullptr, nullptr);
    panel.copyTriangles(2, triangles);
    MeshAdjTris adjacency;
    meshAdjTris(panel, adjacency);
    EXPECT_TRUE(meshCut(panel, adjacency, {across, up}, 1e-3));
    meshAdjTris(panel, adjacency);
    EXPECT_EQ(meshComponents(panel, adjacency, nullptr), 3) << start;
  }
}

// The tip of a textured cone has a vertex and a triangle without area for each column.
TEST_F(MeshCutTest, TrianglesWithoutAreaDontMatter) {
  constexpr int kColumns = 8;
  CompactMesh cone;
  cone.resizeVertexArray(2 * (kColumns + 1));
  cone.allocUVArray();
  std::vector<MeshTriangle> triangles;
  std::deque<MeshCoord> ring;  // at half height
  for (int i = 0; i <= kColumns; ++i) {
    // The remainder puts the last column exactly where the first one is. It has vertices of its
    // own there, which makes a seam.
    const double angle = 2 * std::numbers::pi * (i % kColumns) / kColumns;
    const int tip = 2 * i, rim = tip + 1;
    cone.getVertices()[tip] = {0, 0, 1};
    cone.getVertices()[rim] = {float(std::cos(angle)), float(std::sin(angle)), 0};
    cone.getUVs()[tip] = {float(i), 1};
    cone.getUVs()[rim] = {float(i), 0};
    if (i == kColumns) break;
    // With two triangles to a column, 2i is the number of its first triangle as well as that of
    // its tip vertex, hence tip in both roles. The two points are the middles of the sides that
    // run down from the tip.
    ring.insert(ring.end(), {MeshCoord{{{.5, .5, 0}}, tip}, MeshCoord{{{.5, 0, .5}}, tip}});
    // The second triangle has two corners at the tip and so no area. It lies between one column's
    // last ring point and the next one's first, which are at the same place.
    triangles.insert(triangles.end(), {{tip, rim, rim + 2}, {tip, rim + 2, tip + 2}});
  }
  ring.push_back(ring.front());
  cone.copyTriangles(int(triangles.size()), triangles.data());
  const double area = meshArea(cone, MeshChannel::kVertices);
  MeshAdjTris adjacency;
  meshAdjTris(cone, adjacency);
  EXPECT_TRUE(meshCut(cone, adjacency, {ring}, 1e-6));
  EXPECT_NEAR(meshArea(cone, MeshChannel::kVertices), area, 1e-5);
  // Counted on the joined surface, as the doubled vertices would otherwise part the columns from
  // each other.
  const CompactMesh surface = meshJoinPlaces(cone, MeshSeams(cone).join());
  meshAdjTris(surface, adjacency);
  EXPECT_EQ(meshComponents(surface, adjacency, nullptr), 2);
}

// A mesh in patches whose pictures begin anew falls into the same pieces as one without a picture,
// stays closed between the patches, and each piece keeps its pictures.
TEST_F(MeshCutTest, SeamsDontMatter) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> place(0, 4);
  const auto surfaceOf = [](const CompactMesh& mesh) {
    return meshJoinPlaces(mesh, MeshSeams(mesh).join());
  };
  const auto describe = [](const CompactMesh& surface) {
    MeshAdjTris triangles;
    MeshAdjVertices neighbours;
    MeshBoundaries boundaries;
    meshAdjTris(surface, triangles);
    meshAdjVertices(surface, triangles, neighbours);
    meshComputeBoundary(surface, triangles, neighbours, boundaries);
    // The number of boundaries shows gaps: a seam that opened somewhere would add one even if the
    // pieces still hang together.
    return std::pair(meshComponents(surface, triangles, nullptr), boundaries.size());
  };
  int numDone = 0;
  for (int round = 0; round < 300; ++round) {
    const std::string name = "round " + std::to_string(round);
    const double tolerance = round % 2 ? 0.02 : 1e-5;
    std::deque<std::deque<MeshCoord>> lines;
    for (int i = 0; i < 1 + round % 3; ++i) {
      const double from = place(random), to = place(random);
      lines.push_back(i % 2 ? chain(0, from, 4, to) : chain(from, 0, to, 4));
    }
    // From 1 to 16 triangles in a patch, thus from 32 patches down to 2.
    const int patchSize = 1 << random() % 5;
    CompactMesh patches = m_sheet;
    patches.resizeVertexArray(25 * 32);
    patches.allocUVArray();
    for (int v = 0; v < patches.getNumVertices(); ++v) {
      const MeshVertex p = patches.getVertices()[v] = m_sheet.getVertices()[v % 25];
      // Copy n of the 25 vertices has its picture moved by 10n. The sheet is 4 wide, so pictures
      // of different copies can't overlap.
      patches.getUVs()[v] = {p.x + 10 * (v / 25), p.y};
      patches.getNormals()[v] = {0.12f, -0.38f, 0.92f};  // as in files, not quite of length 1
    }
    for (int t = 0; t < 32; ++t) {
      // Only the corners change to another copy. The triangles keep their order, so the same
      // chains fit both meshes.
      for (int& v : patches.getTriangles()[t].vertices) v += 25 * (t / patchSize);
    }
    CompactMesh plain = m_sheet;
    MeshAdjTris adjacency;
    meshAdjTris(patches, adjacency);
    const auto status = meshCut(plain, m_adjacency, lines, tolerance).getStatus();
    // A refusal must be the same with and without seams; such rounds are compared this far and
    // then left.
    EXPECT_EQ(int(meshCut(patches, adjacency, lines, tolerance).getStatus()), int(status)) << name;
    if (status != CompactMeshCutResult::kSuccess) continue;
    ++numDone;
    EXPECT_EQ(describe(surfaceOf(patches)), describe(plain)) << name;
    EXPECT_NEAR(meshArea(patches, MeshChannel::kVertices), 16, 0.2) << name;
    for (int t = 0; t < patches.getNumTriangles(); ++t) {
      const MeshTriangle& corners = patches.getTriangles()[t];
      // The first corner tells the patch, and the others must agree with it. The 0.01 makes up for
      // rounding: 29.9999 gives 3.00999 and so patch 3, while the largest u of patch 2, 24, gives
      // 2.41.
      const int patch = int(patches.getUVs()[corners[0]].u / 10 + 0.01f);
      for (const int v : corners.vertices) {
        EXPECT_NEAR(patches.getUVs()[v].u, patches.getVertices()[v].x + 10 * patch, 1e-4) << name;
        EXPECT_NEAR(patches.getUVs()[v].v, patches.getVertices()[v].y, 1e-4) << name;
      }
    }
  }
  EXPECT_GT(numDone, 150);
}

}  // namespace
}  // namespace krGeom
