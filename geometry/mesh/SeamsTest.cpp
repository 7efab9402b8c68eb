// A surface stays the same surface when its picture gets seams. So whatever is done to a mesh comes
// out as it does without them, and shows no part of the picture where another one was.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <memory>
#include <set>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshMerge.h"
#include "geometry/mesh/editing/MeshOffset.h"
#include "geometry/mesh/editing/MeshReduce.h"
#include "geometry/mesh/editing/MeshSmooth.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshRepair.h"
#include "geometry/mesh/repair/MeshStitch.h"
#include "geometry/topo/ExtrudeTopoFace.h"
#include "geometry/topo/MeshHoleFill.h"
#include "geometry/topo/MeshModifyRep.h"
#include "geometry/topo/MeshSymmetry.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

void compact(CompactMesh& mesh) {
  krUtil::Progress progress;
  meshCompact(mesh, progress);
}

void repair(CompactMesh& mesh) {
  MeshRepair repair(mesh);
  repair.checkSelfIntersection(true);
  bool isRepaired = false;
  repair.repairAll(&isRepaired);
  EXPECT_TRUE(isRepaired);
}

template <HoleQuality quality>
void fillHoles(CompactMesh& mesh) {
  SimpleMeshCache cache;
  krUtil::Progress progress;
  kr::list<int> all;
  const auto boundaries = cache.getBoundaries(mesh);
  for (int i = 0; i < boundaries->size(); ++i) all.append(i);
  // Each surface has one opening, so 1 is expected with seams too; they must not count as
  // openings.
  EXPECT_EQ(meshHoleFill(mesh, *cache.getAdjTris(mesh), *cache.getAdjVertices(mesh), *boundaries,
                         all, quality, progress),
            1);
}

// The selection ends at x = -0.5, which puts its border across the surfaces. The second pass
// selects by the places that the first one left.
template <bool isBilateral>
void smooth(CompactMesh& mesh) {
  SimpleMeshCache cache;
  krUtil::Progress progress;
  for (int pass = 0; pass < 2; ++pass) {
    BitVector& selected = mesh.getSelectedVertices();
    selected.resize(mesh.getNumVertices());
    for (int v = 0; v < selected.size(); ++v) {
      if (mesh.getVertices()[v].x > -0.5f) selected.setBit(v);
    }
    if (isBilateral)
      meshSmoothBilateral(mesh, *cache.getAdjVertices(mesh), 0.3, progress);
    else
      meshSmoothLaplacian(mesh, *cache.getAdjVertices(mesh), progress);
  }
}

// The first triangle stays as it is, so that the others have to follow it.
void turnSomeAndOrient(CompactMesh& mesh) {
  for (int t = 1; t < mesh.getNumTriangles(); ++t) {
    MeshTriangle& corners = mesh.getTriangles()[t];
    const MeshVertex& p = mesh.getVertices()[corners[0]];
    // Chosen by place and not by number, since the globe and its joined counterpart number their
    // triangles differently.
    if (p.x < -0.01f && p.y > 0.1f) std::swap(corners[1], corners[2]);
  }
  SimpleMeshCache cache;
  EXPECT_TRUE(meshMakeOriented(mesh, *cache.getAdjTris(mesh)));
}

// Half the cross product of two edges: its length is the area. Corners (0, 0, 0), (1, 0, 0) and
// (0, 1, 0) give (0, 0, 0.5); two corners at one place give zero.
krLinear::Vector areaOf(const CompactMesh& mesh, int t) {
  const auto at = [&](int i) { return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint(); };
  return cross(at(1) - at(0), at(2) - at(0)) / 2;
}

// Closes the surface, so that it has an inside, then reverses all windings and normals. Each
// triangle with an area thus has to be turned back; those without one, as at the globe's poles,
// are left out of the expected number.
void turnOutward(CompactMesh& mesh) {
  fillHoles<kTriangulated>(mesh);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    std::swap(mesh.getTriangles()[t][1], mesh.getTriangles()[t][2]);
  }
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    MeshNormal& n = mesh.getNormals()[v];
    n = {-n.x, -n.y, -n.z};
  }
  int numWithArea = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) numWithArea += areaOf(mesh, t).length() > 0;
  SimpleMeshCache cache;
  EXPECT_EQ(meshTurnOutward(mesh, *cache.getAdjTris(mesh)).numSet(), numWithArea);
}

// Merges the mesh with itself at the same place: all vertices have to coincide, so their number
// stays. The triangles are cut to the number of one mesh to keep area and volume comparable.
void merge(CompactMesh& mesh) {
  krUtil::Progress progress;
  CompactMesh merged;
  MeshMerge(merged, {{{}, &mesh}, {{}, &mesh}}, 1e-4f).merge(progress);
  EXPECT_EQ(merged.getNumVertices(), mesh.getNumVertices());
  merged.resizeTriangleArray(mesh.getNumTriangles());
  mesh = merged;
}

void reduce(CompactMesh& mesh) {
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  EXPECT_LE(meshReduceWithTolerance(mesh, 0.004, progress, removed), 0.004);
}

// The octree, boundaries and adjacency describe the old mesh, so it is replaced only when the
// shell is complete.
void thicken(CompactMesh& mesh) {
  SimpleMeshCache cache;
  const std::unique_ptr<CompactMesh> shell(MeshOffset(mesh, *cache.getOctree(mesh, 0),
                                                      *cache.getBoundaries(mesh),
                                                      *cache.getAdjTris(mesh), 0.05)
                                               .calculate(true));
  mesh = *shell;
}

// Nothing is open within the tolerance but the seams.
void stitch(CompactMesh& mesh) {
  SimpleMeshCache cache;
  EXPECT_FALSE(meshStitch(mesh, cache.getAdjTris(mesh), cache.getBoundaries(mesh), 0.05, 0.01));
}

// Takes the whole mesh out as a TopoMesh, lets edit change it and writes the result back. The
// cache comes before region, which is given its adjacency, so that it is destroyed later.
template <class Edit>
void editAsTopoMesh(CompactMesh& mesh, const Edit& edit) {
  SimpleMeshCache cache;
  BitVector all(mesh.getNumTriangles());
  for (int t = 0; t < all.size(); ++t) all.setBit(t);
  MeshModifyRep region(mesh, all, {}, *cache.getAdjTris(mesh));
  edit(region.extract());
  region.merge();
}

void mirror(CompactMesh& mesh) {
  editAsTopoMesh(mesh, [](TopoMesh& topo) {
    // The surfaces lie between about x = -1 and 1, so this plane cuts none of them.
    makeSymmetric(topo, krLinear::Plane(krLinear::Point(-2, 0, 0), krLinear::Normal::xAxis));
  });
}

void extrude(CompactMesh& mesh) {
  editAsTopoMesh(mesh, [](TopoMesh& topo) {
    kr::unordered_set<TopoMeshFace> side, newFaces;
    for (TopoMeshFace f = topo.firstFace(); f; f = f.next()) {
      if (f.centroid().x < -0.3) side.insert(f);
    }
    krLinear::AffineMatrix outwards;
    outwards.translate(-1, 0, 0);
    ExtrudeTopoFace{topo}(side, newFaces, outwards);
  });
}

// Both tests run each entry. The tolerance is multiplied by the expected area: for an area of 10,
// 1e-3 allows a difference of 0.01.
constexpr struct {
  const char* name;
  void (*edit)(CompactMesh&);
  double tolerance;        // of area, volume and shading
  bool keepsParts = true;  // a patch has corners in several parts of the picture
} kOperations[] = {
    {"compact", compact, 1e-6},
    {"repair", repair, 1e-6},
    {"fill holes", fillHoles<kTriangulated>, 1e-3, false},
    {"fill holes smoothly", fillHoles<kFaired>, 0.03, false},
    {"smooth", smooth<false>, 1e-6},
    {"smooth bilaterally", smooth<true>, 1e-4},
    {"orient", turnSomeAndOrient, 1e-6},
    {"turn outward", turnOutward, 1e-3, false},
    {"merge", merge, 1e-6},
    {"mirror", mirror, 1e-6},
    {"extrude", extrude, 1e-6},
    {"stitch", stitch, 1e-6},
    {"thicken", thicken, 1e-4},
    {"reduce", reduce, 0.01},
};

struct Measures {
  double area = 0, volume = 0, openLength = 0;
  double litArea = 0;  // as the normals show it

  explicit Measures(const CompactMesh& mesh) {
    const auto at = [&](int v) { return mesh.getVertices()[v].asPoint().asVector(); };
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = mesh.getTriangles()[t].vertices;
      const krLinear::Vector normal = areaOf(mesh, t);
      area += normal.length();
      // The dot product with the mean of the corner normals: an area of 0.5 adds 0.5 if unit
      // normals agree with the winding and -0.5 if they are opposite.
      for (const int v : {a, b, c})
        litArea += normal * krLinear::VectorFlt(mesh.getNormals()[v]) / 3;
      // Signed volume of the tetrahedron between origin and triangle; (1, 0, 0), (0, 1, 0), (0, 0,
      // 1) give 1/6. With an opening the sum depends on the origin, which both compared meshes
      // share.
      volume += cross(at(a), at(b)) * at(c) / 6;
    }
    SimpleMeshCache cache;
    // Vertices at one place are joined first, or each seam would count as open. The boundaries
    // hold vertex numbers of surface but at() reads mesh, so joining must not renumber vertices.
    const CompactMesh surface = meshJoinPlaces(mesh, MeshPlaces(mesh));
    const auto open = cache.getBoundaries(surface);
    for (int i = 0; i < open->size(); ++i) {
      // Starting from the last vertex includes the closing edge: the loop 5, 6, 7 gives 7-5, 5-6
      // and 6-7.
      int last = open->getEnd(i)[-1];
      for (const int* v = open->getStart(i); v != open->getEnd(i); last = *v++) {
        openLength += (at(*v) - at(last)).length();
      }
    }
  }
};

// An uneven ball with an opening at the top.
CompactMesh makeVase() {
  CompactMesh mesh = test::makeSphere(3);
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& corners = mesh.getTriangles()[t];
    if (mesh.getVertices()[corners[0]].z < 0.8f) triangles.push_back(corners);
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    const float size = 1 + 0.02f * std::sin(50 * p.x) * std::sin(40 * p.y);
    p = {size * p.x, size * p.y, size * p.z};
  }
  return mesh;
}

// Counts triangles whose corners differ in red, where makeSeams() stores the part number. The mesh
// needs colours.
int numSmeared(const CompactMesh& mesh) {
  int smeared = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    const auto partAt = [&](int v) { return mesh.getColours()[v].r; };
    smeared += partAt(a) != partAt(b) || partAt(b) != partAt(c);
  }
  return smeared;
}

// Two boxes of edge 1 that touch at x = 0, the left one with an opening at the top. Their normals
// lead away from their middles, so they shade a flat side the same however it is cut in triangles.
CompactMesh makeBoxes(float shift) {
  constexpr int kCells = 5;
  const CompactMesh box = test::makeBox({kCells, kCells, kCells});
  CompactMesh mesh;
  const int n = box.getNumVertices();
  mesh.resizeVertexArray(2 * n);
  mesh.allocNormalArray();
  for (int v = 0; v < 2 * n; ++v) {
    const MeshVertex p = box.getVertices()[v % n];
    // On the side at p.x = 0 the first component is -1 at all vertices, so its product with the
    // side's normal (-1, 0, 0) is 1 throughout.
    mesh.getNormals()[v] = {2 * p.x / kCells - 1, 2 * p.y / kCells - 1, 2 * p.z / kCells - 1};
    // The first n vertices make the left box, from x = -1 to 0, the others the right one. Shift 1
    // puts the right box at y = 0.5 to 1.5, so that they share just the edge at y = 0.5; shift 0
    // makes a whole side coincide.
    mesh.getVertices()[v] = {p.x / kCells - (v < n), p.y / kCells - 0.5f + (v < n ? 0 : shift),
                             p.z / kCells - 0.5f};
  }
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < 2 * box.getNumTriangles(); ++t) {
    const int body = t / box.getNumTriangles();
    MeshTriangle corners = box.getTriangles()[t % box.getNumTriangles()];
    krLinear::Vector middle;
    for (int& v : corners.vertices) {
      v += body * n;
      middle += mesh.getVertices()[v].asPoint().asVector() / 3;
    }
    // In the right box middle.x + 0.5 is at least 0.5, so only the left top opens.
    const bool isOpening = middle.z > 0.49 && std::hypot(middle.x + 0.5, middle.y) < 0.3;
    if (!isOpening) triangles.push_back(corners);
  }
  mesh.copyTriangles(int(triangles.size()), triangles.data());
  return mesh;
}

// Which side of which box.
int sideOf(const CompactMesh& boxes, int t) {
  const auto at = [&](int i) { return boxes.getVertices()[boxes.getTriangles()[t][i]].asPoint(); };
  const krLinear::Vector normal = cross(at(1) - at(0), at(2) - at(0));
  const double middle = (at(0).x + at(1).x + at(2).x) / 3;
  // At x = 0 sides of both boxes may coincide, and the direction tells them apart: the right box
  // faces left there.
  const bool isRight = middle > 1e-6 || (middle > -1e-6 && normal.x < 0);
  for (int k = 0; k < 3; ++k) {
    // Gives 0 to 5 for the left box and 6 to 11 for the right, whose top has k = 2 and a positive
    // normal: 4 + 1 + 6 = 11.
    if (std::abs(normal[k]) > 1e-6) return 2 * k + (normal[k] > 0) + 6 * isRight;
  }
  return -1;
}

// Volume is held against the area because moving a surface slightly changes its volume by about
// area times distance. The open length has a fixed limit, as it is 0 for closed results.
void expectLike(const Measures& expected, const CompactMesh& mesh, double tolerance) {
  const Measures measures(mesh);
  EXPECT_NEAR(measures.area, expected.area, tolerance * expected.area);
  EXPECT_NEAR(measures.volume, expected.volume, tolerance * expected.area);
  EXPECT_NEAR(measures.openLength, expected.openLength, 1e-4);
  EXPECT_NEAR(measures.litArea, expected.litArea, tolerance * expected.area);
}

TEST(Seams, ChangeNoSurface) {
  const CompactMesh vase = makeVase(), boxesAtEdge = makeBoxes(1), boxesAtSide = makeBoxes(0);
  const auto sector = [&](int t) {  // three seams that end at the opening
    const MeshVertex& p = vase.getVertices()[vase.getTriangles()[t][0]];
    // Angles from -pi to pi give about 0.5 to 3.5, so the parts are numbered 0 to 3 and the cast
    // never meets a negative value.
    return int(std::atan2(p.y, p.x) / 2.1 + 2);
  };
  const struct {
    const char* name;
    const CompactMesh& mesh;
    std::function<int(int)> partOf;
  } surfaces[] = {
      {"vase", vase, sector},
      {"boxes that share an edge", boxesAtEdge, [&](int t) { return sideOf(boxesAtEdge, t); }},
      {"boxes that share a side", boxesAtSide, [&](int t) { return sideOf(boxesAtSide, t); }},
  };
  for (const auto& surface : surfaces) {
    for (const auto& operation : kOperations) {
      SCOPED_TRACE(std::string(surface.name) + ", " + operation.name);
      CompactMesh plain = surface.mesh;
      operation.edit(plain);
      const Measures expected(plain);
      for (const bool isTorn : {false, true}) {  // each triangle for itself
        SCOPED_TRACE(isTorn ? "torn" : "in parts");
        CompactMesh mesh =
            test::makeSeams(surface.mesh, [&](int t) { return isTorn ? t : surface.partOf(t); });
        operation.edit(mesh);
        expectLike(expected, mesh, operation.tolerance);
        EXPECT_TRUE(!operation.keepsParts || numSmeared(mesh) == 0);
      }
    }
  }
}

// A textured ball with an opening, as most programs write it: a grid with a pole at each end, where
// every second triangle has two corners at one place.
CompactMesh makeGlobe() {
  constexpr int kRows = 24, kColumns = 36;
  CompactMesh globe;
  globe.resizeVertexArray((kRows + 1) * (kColumns + 1));
  globe.allocNormalArray();
  globe.allocUVArray();
  std::vector<MeshTriangle> triangles;
  for (int v = 0; v < globe.getNumVertices(); ++v) {
    const int row = v / (kColumns + 1), column = v % (kColumns + 1);
    // The last column repeats the first with U = 1 instead of 0; the remainder makes both places
    // exactly equal, which rounding at 2 pi would not.
    const double a = row * M_PI / kRows, b = column % kColumns * 2 * M_PI / kColumns;
    // std::sin(M_PI) is not exactly 0, so the poles are treated apart to have all their vertices
    // at one place.
    const double radius = row % kRows == 0 ? 0 : std::sin(a);
    globe.getVertices()[v].set(radius * std::cos(b), radius * std::sin(b), std::cos(a));
    globe.getNormals()[v].set(radius * std::cos(b), radius * std::sin(b), std::cos(a));
    globe.getUVs()[v].set(double(column) / kColumns, double(row) / kRows);
    // Rows 11 to 13 and columns 4 to 6: nine cells, or 18 triangles, are left out.
    const bool isOpening = std::abs(row - 12) < 2 && std::abs(column - 5) < 2;
    if (row == kRows || column == kColumns || isOpening) continue;
    const int below = v + kColumns + 1;
    // In the first row v and v + 1 share the pole, so the second triangle has no area; in the last
    // row below and below + 1 do, so the first has none.
    triangles.insert(triangles.end(), {{v, below, below + 1}, {v, below + 1, v + 1}});
  }
  globe.copyTriangles(int(triangles.size()), triangles.data());
  return globe;
}

// Whether no two triangles pass an edge the same way, those without an area included.
bool isWoundAlike(const CompactMesh& mesh) {
  // (0, 1, 2) and (0, 1, 3) both pass from 0 to 1 and fail. Only vertex numbers count, so
  // triangles that meet at a seam are not compared.
  std::set<std::pair<int, int>> edges;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    for (const auto& edge : {std::pair(a, b), std::pair(b, c), std::pair(c, a)}) {
      if (!edges.insert(edge).second) return false;
    }
  }
  return true;
}

TEST(Seams, PolesAreNoHoles) {
  const CompactMesh globe = makeGlobe();
  // The counterpart to compare with: the globe with its seam joined and the triangles without an
  // area removed. Triangles and normals are carried over by number, so meshJoinPlaces() has to
  // keep both orders.
  CompactMesh surface = meshJoinPlaces(globe, MeshPlaces(globe));
  std::vector<MeshTriangle> triangles;
  for (int t = 0; t < globe.getNumTriangles(); ++t) {
    if (areaOf(globe, t).length() > 0) triangles.push_back(surface.getTriangles()[t]);
  }
  surface.copyTriangles(int(triangles.size()), triangles.data());
  surface.allocNormalArray();
  std::copy_n(globe.getNormals(), globe.getNumVertices(), surface.getNormals());
  compact(surface);
  const auto expectSame = [&](const char* name, void (*edit)(CompactMesh&), double tolerance) {
    SCOPED_TRACE(name);
    CompactMesh plain = surface, mesh = globe;
    edit(plain);
    edit(mesh);
    expectLike(Measures(plain), mesh, tolerance);
    // Triangles without an area add nothing to the area, volume or litArea, so a wrong winding
    // among them shows only here.
    const bool isOrienting = edit == turnSomeAndOrient || edit == turnOutward;
    EXPECT_TRUE(!isOrienting || isWoundAlike(mesh));
  };
  for (const auto& operation : kOperations) {
    expectSame(operation.name, operation.edit, operation.tolerance);
  }
  expectSame(
      "thin out",
      [](CompactMesh& mesh) {
        krUtil::Progress progress;
        kr::vector<krLinear::Point> removed;
        meshReduceToFraction(mesh, 0.1, progress, removed);
      },
      0.05);
}

}  // namespace
}  // namespace krGeom
