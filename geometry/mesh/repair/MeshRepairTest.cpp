#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshConcatenate.h"
#include "geometry/mesh/making/MeshRoundSolids.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshRepair.h"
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
       1, 18},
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

TEST(MeshRepair, BodiesThatCrossStayClosed) {
  const struct {
    double distance;
    int numSegments;
    bool isRepaired;  // else the triangles are too large to tell the shape
  } cases[] = {{7.9, 12, true}, {7, 12, true}, {4, 20, true}, {1, 20, true}, {4, 1, false}};
  for (const auto& [distance, numSegments, isExpected] : cases) {
    CompactMesh mesh = makeBalls(distance, numSegments);
    MeshRepair repair(mesh);
    repair.checkSelfIntersection(true);
    bool isRepaired = !isExpected;
    EXPECT_TRUE(repair.repairAll(&isRepaired));
    EXPECT_FALSE(repair.needsRepair());
    EXPECT_EQ(isRepaired, isExpected) << distance;
    EXPECT_EQ(countHoles(mesh) == 0, isExpected) << distance;
    if (!isExpected) continue;
    // Half of a ball on either side, and what is between their centres up to where they meet.
    const double d = distance / 2, side = M_PI * (2 / 3.0 * 64 + 16 * d - d * d * d / 3);
    EXPECT_NEAR(volumeOf(mesh), 2 * side, 0.02 * side) << distance;
  }
}

TEST(MeshRepair, BodiesThatHardlyComeOutOfOthersLeaveNoCavity) {
  for (const double distance : {1.02, 1.05, 1.1, 1.15}) {
    CompactMesh mesh = makeBalls(distance, 16, 3);
    MeshRepair repair(mesh);
    repair.checkSelfIntersection(true);
    bool isRepaired = false;
    EXPECT_TRUE(repair.repairAll(&isRepaired));
    EXPECT_TRUE(isRepaired) << distance;
    EXPECT_NEAR(volumeOf(mesh), M_PI * 4 / 3 * 64, 4) << distance;
  }
}

TEST(MeshRepair, BodiesStayWholeInSheets) {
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
  const double volume = volumeOf(mesh);
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = true;
  EXPECT_TRUE(repair.repairAll(&isRepaired));
  EXPECT_FALSE(isRepaired);  // the sheet has a hole
  EXPECT_EQ(countHoles(mesh), 2);
  EXPECT_NEAR(volumeOf(mesh), volume, 0.01 * volume);
}

TEST(MeshRepair, TellsOfBodiesThatAreCutThrough) {
  CompactMesh mesh = makeBalls(0, 14);
  for (int v = mesh.getNumVertices() / 2; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];  // of what becomes a thin disk through the ball
    p = {2 * p.x, 2 * p.y, 0.02f * p.z};
  }
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = true;
  EXPECT_TRUE(repair.repairAll(&isRepaired));
  EXPECT_FALSE(isRepaired);
  EXPECT_GT(countHoles(mesh), 0);
}

TEST(MeshRepair, TakesNoMoreWhereHolesStay) {
  CompactMesh mesh = makeBalls(0, 3);  // too coarse to become one
  for (int v = mesh.getNumVertices() / 2; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    p = {2 * p.x + 1.01f, p.y + 0.52f, 0.6f * p.z + 0.33f};
  }
  const double area = areaOf(mesh);
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = true;
  EXPECT_TRUE(repair.repairAll(&isRepaired));
  EXPECT_FALSE(isRepaired);
  EXPECT_GT(areaOf(mesh), 0.6 * area);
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
  const auto addFlap = [](CompactMesh& box) {
    const int v = box.getNumVertices(), a = box.getTriangles()[0][0], b = box.getTriangles()[0][1];
    box.resizeVertexArray(v + 1);
    box.getVertices()[v] = {-1, -1, -1};
    addTriangles(box, {{{a, b, v}}, {{b, a, v}}});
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
      {"these, and a body with vertices of its own that crosses from an edge on",
       [&](CompactMesh& box) {
         addBox(box, 0, 0, 0.5);
         addFlap(box);
       },
       54},
      {"all triangles wound both ways",
       [](CompactMesh& box) {
         const CompactMesh front = box;
         for (int t = 0; t < front.getNumTriangles(); ++t) {
           const MeshTriangle& triangle = front.getTriangles()[t];
           addTriangles(box, {{{triangle[0], triangle[2], triangle[1]}}});
         }
       },
       27},
      {"a common edge", [&](CompactMesh& box) { addBoxAt(box, 3, 3); }, 54},
      {"a common side", [&](CompactMesh& box) { addBoxAt(box, 3, 0); }, 54},
      {"part of a side", [&](CompactMesh& box) { addBoxAt(box, 3, 1); }, 54},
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
  }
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

}  // namespace
}  // namespace krGeom
