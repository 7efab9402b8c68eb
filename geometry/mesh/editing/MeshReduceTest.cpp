/*
 * Runs both reductions on meshes built in code whose right result is known beforehand: sheets,
 * boxes, a pierced plate, balls, a tube and a torus. Each test reduces its mesh in place and then
 * looks at what is left: the number of vertices, the volume, the connectivity, or how far the
 * places in `removed` lie from the new surface. Those distances come from a new SimpleMeshCache
 * and MeshClosestPoint made after the reduction. With a fraction the number of vertices can often
 * be given exactly; with a tolerance only bounds can. A second call on the same mesh goes on from
 * what the first one left, and `removed` keeps growing.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <tuple>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/connectivity/MeshAdjacency.h"
#include "geometry/mesh/connectivity/MeshManifold.h"
#include "geometry/mesh/editing/MeshReduce.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/measuring/MeshMass.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// A sheet that is flat on the left and wavy on the right, with UVs that follow x and y.
CompactMesh makeWaves(int n) {
  CompactMesh mesh = test::makeSheet(n);
  mesh.allocUVArray();
  for (int v = 0; v < n * n; ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    mesh.getUVs()[v] = {p.x, p.y};
    // n / 2 is a whole number and the sine is 0 there, so the waves join the flat part without a
    // step: for n = 30 they start from height 0 at x = 15, and x = 16 gets sin(1) * sin(y). The
    // normals are not renewed and still point straight up.
    if (p.x > n / 2) p.z = std::sin(p.x - n / 2) * std::sin(p.y);
  }
  return mesh;
}

// For meshes from makeWaves only, as it counts on u being x and on normals that point up. It
// compares them exactly: a vertex that stays is neither moved nor blended with others, so what
// belongs to it must still be at its index after the arrays have closed up.
void expectSound(const CompactMesh& mesh) {
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshManifoldResult manifold;
  meshManifold(mesh, adjacency, manifold);
  EXPECT_TRUE(manifold.badEdges.isEmpty());
  EXPECT_EQ(manifold.badVertices.numSet(), 0);
  EXPECT_TRUE(meshOriented(mesh, adjacency));
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    EXPECT_GT(adjacency.numTris(v), 0);
    EXPECT_EQ(mesh.getUVs()[v].u, mesh.getVertices()[v].x);
    EXPECT_EQ(mesh.getNormals()[v].z, 1);
    if (v == 0) continue;  // what stays keeps its order
    const MeshVertex &last = mesh.getVertices()[v - 1], &p = mesh.getVertices()[v];
    // The sheet runs row by row, so y comes before x. As the order is strict, no two vertices can
    // be left at one place either.
    EXPECT_LT(std::tie(last.y, last.x), std::tie(p.y, p.x));
  }
}

TEST(MeshReduce, ToFraction) {
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  CompactMesh mesh = makeWaves(30);
  // The target is 900 and isTooLarge asks for more than that, so no iteration is begun.
  meshReduceToFraction(mesh, 1, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 900);
  meshReduceToFraction(mesh, 0.25, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 225);
  EXPECT_EQ(removed.size(), 675);
  expectSound(mesh);
  // Starts from the 225 that are left. The target of 0 can't be reached, so the loop ends when a
  // round with all candidates takes fewer than one vertex in a hundred. That may leave a few
  // inside, here up to 29 beside the 116 of the boundary.
  meshReduceToFraction(mesh, 0, progress, removed);
  EXPECT_GE(mesh.getNumVertices(), 4 * 29);  // the boundary stays
  EXPECT_LE(mesh.getNumVertices(), 5 * 29);
  expectSound(mesh);
}

TEST(MeshReduce, WithinTolerance) {
  for (const double tolerance : {0.0, 0.02, 0.2}) {
    CompactMesh mesh = makeWaves(30);
    mesh.getSelectedVertices().resize(900);
    // The first vertex is a corner of the sheet. As boundaries stay, its mark must still be there
    // when the others have gone.
    mesh.getSelectedVertices().setBit(0);
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    const double deviation = meshReduceWithTolerance(mesh, tolerance, progress, removed);
    EXPECT_EQ(removed.size(), 900 - mesh.getNumVertices());
    // findCandidates takes only losses below the tolerance, not equal to it. So at 0 even vertices
    // that would cost nothing stay.
    EXPECT_EQ(removed.isEmpty(), tolerance == 0);
    EXPECT_EQ(mesh.getSelectedVertices().numSet(), 1);
    expectSound(mesh);

    SimpleMeshCache cache;
    MeshClosestPoint closest(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh));
    double largest = 0;
    for (const krLinear::Point& p : removed)
      largest = std::max(largest, closest.compute(p, nullptr));
    EXPECT_LE(largest, tolerance + 1e-6);
    // The distance returned must not be smaller than the one measured here.
    EXPECT_LE(largest, deviation + 1e-9);
  }
}

// Where points lie so far apart that only a few can go.
TEST(MeshReduce, CoarseGroundStaysBetweenItsPoints) {
  CompactMesh mesh = test::makeSheet(41);
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    MeshVertex& p = mesh.getVertices()[v];
    // The right side is complete before p is assigned, so the sines see the old x and y. The
    // points end up 25 apart on a square of 1000, with heights of up to 6.
    p = {25 * p.x, 25 * p.y, float(6 * std::sin(p.x / 6) * std::sin(p.y / 5.2))};
  }
  // A copy from before the reduction, as the old edges are needed to measure between the old
  // points.
  const CompactMesh ground = mesh;
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  constexpr double kTolerance = 0.05;
  meshReduceWithTolerance(mesh, kTolerance, progress, removed);
  EXPECT_GT(removed.size(), 50);
  SimpleMeshCache cache;
  const MeshClosestPoint closest(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh));
  double largest = 0;
  for (int t = 0; t < ground.getNumTriangles(); ++t) {
    const auto at = [&](int i) {
      return ground.getVertices()[ground.getTriangles()[t][i]].asPoint();
    };
    for (int i = 0; i < 3; ++i) {
      // Takes places on the old edges rather than their ends, since the reduction itself keeps
      // only the vertices that go within the tolerance.
      largest = std::max(largest, closest.compute(combine(at(i), at((i + 1) % 3)), nullptr));
    }
  }
  EXPECT_LT(largest, 1.25 * kTolerance);
}

TEST(MeshReduce, EmptiesAFlatSheet) {
  CompactMesh mesh = test::makeSheet(60);
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceWithTolerance(mesh, 0.001, progress, removed);
  constexpr int kBoundary = 4 * 59;  // stays
  EXPECT_GE(mesh.getNumVertices(), kBoundary);
  // 1.02 * 236 is 240.72, so at most four of the 3364 vertices inside may be left. Some may, as
  // the loop stops when a round takes too few.
  EXPECT_LE(mesh.getNumVertices(), 1.02 * kBoundary);
}

TEST(MeshReduce, KeepsSharpEdgesAndCorners) {
  const struct {
    std::array<int, 3> size;
    double fraction, volume;
  } cases[] = {{{12, 12, 1}, 0.5, 144}, {{8, 8, 8}, 0.1, 512}, {{14, 4, 10}, 0.07, 560}};
  for (const auto& c : cases) {
    const kr::Reference<CompactMesh> box(new CompactMesh(test::makeBox(c.size)));
    kr::list<kr::Reference<CompactMesh>> meshes;
    meshes.append(box);
    const MeshMassCalculator mass(meshes);
    // Makes sure that the box is closed and faces outwards before anything is taken from it.
    EXPECT_NEAR(mass.calculateVolume(), c.volume, 1e-6);
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    // Rounded down as in MeshReduction, so that the numbers can be compared exactly.
    const int target = int(box->getNumVertices() * c.fraction);
    meshReduceToFraction(*box, c.fraction, progress, removed);
    EXPECT_EQ(box->getNumVertices(), target);
    EXPECT_NEAR(mass.calculateVolume(), c.volume, 1e-4);
  }
}

// A plate thinner than the tolerance, in unit squares, with an opening and a bridge beside it.
TEST(MeshReduce, OpeningsOfThinPlatesStay) {
  constexpr int kSize = 10;
  // Leaves out the squares with x of 3, 4, 5 and 7 and y from 3 to 6. The column at x = 6 between
  // them is the bridge.
  const auto isOpen = [](int x, int y) { return x > 2 && x < 8 && x != 6 && y > 2 && y < 7; };
  // Squares beyond the rim are not solid either, so one rule below puts walls both around the
  // plate and around the openings.
  const auto isSolid = [&](int x, int y) {
    return x >= 0 && y >= 0 && x < kSize && y < kSize && !isOpen(x, y);
  };
  Array<MeshVertex> vertices;
  Array<MeshTriangle> triangles;
  constexpr int kLayer = (kSize + 1) * (kSize + 1);
  // The lower layer comes first, then the upper one, each row by row. With 121 points in a layer,
  // vertex 133 is number 12 of the upper one: x = 12 % 11 = 1, y = 12 / 11 = 1, z = 0.1.
  for (int v = 0; v < 2 * kLayer; ++v) {
    vertices.append(
        {float(v % kLayer % (kSize + 1)), float(v % kLayer / (kSize + 1)), v < kLayer ? 0 : 0.1f});
  }
  const auto add = [&](int a, int b, int c, int d) {
    triangles.append({{a, b, c}});
    triangles.append({{a, c, d}});
  };
  for (int x = 0; x < kSize; ++x) {
    for (int y = 0; y < kSize; ++y) {
      if (!isSolid(x, y)) continue;
      // Anticlockwise from above: a at (x, y), b to its right, c across, d above a. The lower face
      // takes them in reverse and each wall starts along its edge in this direction, so that all
      // faces look outwards.
      const int a = y * (kSize + 1) + x, b = a + 1, c = b + kSize + 1, d = c - 1;
      add(a + kLayer, b + kLayer, c + kLayer, d + kLayer);
      add(d, c, b, a);
      if (!isSolid(x, y - 1)) add(a, b, b + kLayer, a + kLayer);
      if (!isSolid(x + 1, y)) add(b, c, c + kLayer, b + kLayer);
      if (!isSolid(x, y + 1)) add(c, d, d + kLayer, c + kLayer);
      if (!isSolid(x - 1, y)) add(d, a, a + kLayer, d + kLayer);
    }
  }
  CompactMesh plate(vertices.size(), vertices.data(), nullptr, nullptr, nullptr);
  plate.copyTriangles(triangles.size(), triangles.data());
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceWithTolerance(plate, 0.15, progress, removed);
  // There were 464: four for each of the 84 solid squares and two for each of the 64 walls.
  EXPECT_LT(plate.getNumTriangles(), 100);
  SimpleMeshCache cache;
  const MeshClosestPoint closest(plate, *cache.getOctree(plate, 0), *cache.getOctreeTris(plate));
  for (int x = 0; x < kSize; ++x) {
    for (int y = 0; y < kSize; ++y) {
      const double distance = closest.compute({x + 0.5, y + 0.5, 0.05}, nullptr);
      // The middle of a solid square is 0.05 from the faces, that of an open one 0.5 from the
      // nearest wall. 0.3 lies between, with room for the tolerance of 0.15 on both sides. So this
      // finds openings that were closed as well as parts that were lost.
      EXPECT_EQ(distance < 0.3, isSolid(x, y)) << x << ' ' << y;
    }
  }
}

// On a flat plate only the picture tells where a vertex was.
TEST(MeshReduce, UnevenPicturesDoNotSlide) {
  CompactMesh mesh = test::makeSheet(41);
  mesh.allocUVArray();
  // Runs from 0 to 1 but not evenly. One edge from x = 0 to x = 40 would give u = 0.5 in its
  // middle, which belongs to x = 28.3 instead of 20.
  const auto pictureAt = [](float x) { return x * x / 1600; };
  for (int v = 0; v < mesh.getNumVertices(); ++v) {
    mesh.getUVs()[v] = {pictureAt(mesh.getVertices()[v].x), mesh.getVertices()[v].y / 40};
  }
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceWithTolerance(mesh, 0.2, progress, removed);
  EXPECT_LT(mesh.getNumVertices(), 800);
  SimpleMeshCache cache;
  const MeshClosestPoint closest(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh));
  for (const krLinear::Point& p : removed) {
    MeshCoord place;
    closest.compute(p, &place);
    double u = 0;
    for (int i = 0; i < 3; ++i) {
      u += place.w[i] * mesh.getUVs()[mesh.getTriangles()[place.triangle][i]].u;
    }
    // Turns u back into the x it was made from. The limit is 7.5 tolerances.
    EXPECT_LT(std::abs(std::sqrt(u * 1600) - p.x), 1.5) << p.x;
  }
}

// Both sides of a seam are thinned out together with the rest.
TEST(MeshReduce, BallsWithPicturesStayRound) {
  const CompactMesh ball = test::makeSphere(5);
  const auto sector = [&](int t) {  // the octants
    const MeshVertex middle = ball.getVertices()[ball.getTriangles()[t][0]];
    return (middle.x > 0) + 2 * (middle.y > 0) + 4 * (middle.z > 0);
  };
  const kr::Reference<CompactMesh> mesh(new CompactMesh(test::makeSeams(ball, sector)));
  const int target = mesh->getNumVertices() / 10;
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceToFraction(*mesh, 0.1, progress, removed);
  constexpr int kMostAtCorners = 38;  // at the six where four octants meet, and beside them
  // Held vertices come on top of the target, less their own tenth: if four are held at each of the
  // six corners, 24 in all, isTooLarge ends the loop 21 or 22 above it.
  EXPECT_NEAR(mesh->getNumVertices(), target, kMostAtCorners);
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(mesh);
  EXPECT_GT(MeshMassCalculator(meshes).calculateVolume(), 3.9);  // of 4.18
  for (const MeshTriangle& corners : std::span(mesh->getTriangles(), mesh->getNumTriangles())) {
    const auto partAt = [&](int i) { return mesh->getColours()[corners[i]].r; };
    EXPECT_TRUE(partAt(0) == partAt(1) && partAt(1) == partAt(2));
  }
}

// At corners with a vertex for each triangle, as where faces are shaded flat, nothing can go. So
// the rest must not go for them.
TEST(MeshReduce, WhatStaysDoesNotCount) {
  const CompactMesh ball = test::makeSphere(4);
  // Each triangle of the upper half is a part of its own, while the lower half is a single one.
  const auto partOf = [&](int t) {
    return ball.getVertices()[ball.getTriangles()[t][0]].z > 0 ? t : -1;
  };
  const kr::Reference<CompactMesh> mesh(new CompactMesh(test::makeSeams(ball, partOf)));
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  // With 1000 vertices of which 800 are held, the loop would end at 800 + 20 and not at 100, for
  // which all the others would have to go.
  meshReduceToFraction(*mesh, 0.1, progress, removed);
  EXPECT_GT(removed.size(), 400);
  kr::list<kr::Reference<CompactMesh>> meshes;
  meshes.append(mesh);
  EXPECT_GT(MeshMassCalculator(meshes).calculateVolume(), 3.9);  // of 4.15
}

// Its straight lines can go until their ends are left.
// Two triangles without area lead from one to the other, as fillings of holes may leave them.
TEST(MeshReduce, VerticesAtOnePlaceDoNotComeApart) {
  CompactMesh mesh = makeWaves(10);
  // 44 is at x = 4, y = 4, inside the flat part. The sheet has 100 vertices, so its copy gets
  // index 100.
  const int below = 44, above = 100;
  appendVertexCopies(mesh, 1, &below);
  for (MeshTriangle& t : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    // Triangles that reach into the next row have a corner above 45 and take the copy; those below
    // keep 44. This cuts a slit from 43 to 45, which the two triangles without area then close.
    if (std::ranges::max(t.vertices) > below + 1) std::ranges::replace(t.vertices, below, above);
  }
  const MeshTriangle between[] = {{{43, below, above}}, {{below, 45, above}}};
  appendTriangles(mesh, 2, between);
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceToFraction(mesh, 0.8, progress, removed);
  // The outline of the sheet is the only boundary; a slit that opened would be a second.
  EXPECT_EQ(SimpleMeshCache().getBoundaries(mesh)->size(), 1);
}

TEST(MeshReduce, TubesStayRound) {
  constexpr int kRings = 18, kAround = 67;
  Array<MeshVertex> vertices;
  Array<MeshTriangle> triangles;
  for (int v = 0; v < kRings * kAround; ++v) {
    // The last vertex of a ring is followed by its first: after k = 66 comes 0.
    const int ring = v / kAround, k = v % kAround, next = ring * kAround + (k + 1) % kAround;
    const double angle = 2 * M_PI * k / kAround;
    vertices.append({float(std::cos(angle)), float(std::sin(angle)), 0.1f * ring});
    if (ring == kRings - 1) continue;
    triangles.append({{v, next, v + kAround}});
    triangles.append({{next, next + kAround, v + kAround}});
  }
  // Of 1206 vertices 603, 301 and 180 are to be left. The two end rings take 134 of these, so the
  // last case leaves just 46 between them.
  for (const double fraction : {0.5, 0.25, 0.15}) {
    CompactMesh mesh(vertices.size(), vertices.data(), nullptr, nullptr, nullptr);
    mesh.copyTriangles(triangles.size(), triangles.data());
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, fraction, progress, removed);
    EXPECT_EQ(mesh.getNumVertices(), int(vertices.size() * fraction));
    SimpleMeshCache cache;
    MeshClosestPoint closest(mesh, *cache.getOctree(mesh, 0), *cache.getOctreeTris(mesh));
    // Only vertices along the straight lines can go without a trace. An edge past a vertex to both
    // its neighbours on the ring would miss it by 1 - cos(2 * pi / 67), about 0.0044.
    for (const krLinear::Point& p : removed)
      EXPECT_LT(closest.compute(p, nullptr), 1e-6) << fraction;
  }
}

// As in a thinned scan: noise must not end up as triangles that face down.
TEST(MeshReduce, RoughSheetsStayUpright) {
  int numTurned = 0;
  for (const unsigned seed : {1, 2, 3}) {
    CompactMesh mesh = test::makeSheet(100);
    std::mt19937 random(seed);
    // The engine gives the same numbers everywhere, but the distribution may differ between
    // standard libraries, and with it the number of turned triangles.
    std::normal_distribution<float> noise(0, 0.15f);
    for (int v = 0; v < mesh.getNumVertices(); ++v) mesh.getVertices()[v].z = noise(random);
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.1, progress, removed);
    EXPECT_EQ(mesh.getNumVertices(), 1000);
    for (const MeshTriangle& corners : std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
      numTurned += meshTriNormal(mesh.getVerticesRaw(), corners.vertices).z < 0;
    }
  }
  // For all three sheets together, which have some 1600 triangles each.
  EXPECT_LE(numTurned, 6);
}

// There the last vertices of a ring are neighbours of each other across the tube.
TEST(MeshReduce, NarrowRingsStayASurface) {
  constexpr int kRings = 20, kAround = 6;
  Array<MeshVertex> vertices;
  Array<MeshTriangle> triangles;
  for (int ring = 0; ring < kRings; ++ring) {
    for (int k = 0; k < kAround; ++k) {
      const double a = 2 * M_PI * ring / kRings, b = 2 * M_PI * k / kAround, r = 5 + std::cos(b);
      vertices.append({float(r * std::cos(a)), float(r * std::sin(a)), float(std::sin(b))});
      // Wraps both ways, so the last ring joins the first and the surface has no boundary: at(20,
      // 0) is at(0, 0).
      const auto at = [&](int i, int j) { return i % kRings * kAround + j % kAround; };
      triangles.append({{at(ring, k), at(ring + 1, k), at(ring + 1, k + 1)}});
      triangles.append({{at(ring, k), at(ring + 1, k + 1), at(ring, k + 1)}});
    }
  }
  CompactMesh mesh(vertices.size(), vertices.data(), nullptr, nullptr, nullptr);
  mesh.copyTriangles(triangles.size(), triangles.data());
  krUtil::Progress progress;
  kr::vector<krLinear::Point> removed;
  meshReduceToFraction(mesh, 0.1, progress, removed);
  MeshAdjTris adjacency;
  meshAdjTris(mesh, adjacency);
  MeshManifoldResult manifold;
  meshManifold(mesh, adjacency, manifold);
  EXPECT_TRUE(manifold.badEdges.isEmpty());
  EXPECT_EQ(manifold.badVertices.numSet(), 0);
}

TEST(MeshReduce, IsTheSameInAnyUnit) {
  const auto reduced = [](float unit) {
    CompactMesh mesh = makeWaves(20);
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      MeshVertex& p = mesh.getVertices()[v];
      p.set(p.x * unit, p.y * unit, p.z * unit);
    }
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.5, progress, removed);
    return std::vector<int>(mesh.getTrianglesRaw(),
                            mesh.getTrianglesRaw() + 3 * mesh.getNumTriangles());
  };
  // A power of two changes only the exponents of the coordinates, not their digits, so the
  // roundings are the same and the triangles must match index by index. A fixed threshold for
  // lengths or areas would show up here.
  EXPECT_EQ(reduced(std::exp2(-22)), reduced(1));
}

TEST(MeshReduce, CanBeCancelled) {
  CompactMesh mesh = makeWaves(30);
  krUtil::Progress progress;
  progress.cancel();
  kr::vector<krLinear::Point> removed;
  // removeVertices asks before its first candidate, so nothing goes and the mesh isn't rewritten.
  // The progress stays cancelled for the second call.
  meshReduceToFraction(mesh, 0.1, progress, removed);
  meshReduceWithTolerance(mesh, 1, progress, removed);
  EXPECT_EQ(mesh.getNumVertices(), 900);
}

TEST(MeshReduce, PassesOverWhatIsNoSurface) {
  for (const float bad : {0.0f, std::nanf(""), INFINITY}) {
    CompactMesh mesh = test::makeSheet(12);
    // Seeded anew for each value, so the same corners and vertices are spoilt each time.
    std::mt19937 random(7);
    for (int i = 0; i < 40; ++i) {  // folds, repeated corners, edges of many triangles
      mesh.getTriangles()[random() % mesh.getNumTriangles()][random() % 3] = random() % 144;
      mesh.getVertices()[random() % 144].x = bad;
    }
    krUtil::Progress progress;
    kr::vector<krLinear::Point> removed;
    meshReduceToFraction(mesh, 0.1, progress, removed);
    meshReduceWithTolerance(mesh, 1, progress, removed);
    for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
      // As unsigned, a negative index becomes a very large one, so one comparison checks both
      // ends.
      EXPECT_LT(unsigned(mesh.getTrianglesRaw()[i]), unsigned(mesh.getNumVertices()));
    }
  }
}

}  // namespace
}  // namespace krGeom
