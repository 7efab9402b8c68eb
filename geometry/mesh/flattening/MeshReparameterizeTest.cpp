#include <gtest/gtest.h>

#include <cfloat>
#include <cmath>
#include <random>
#include <span>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/elements/MeshChannels.h"
#include "geometry/mesh/flattening/MeshReparameterize.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Without the triangles whose middle lies in the box.
void cutHole(CompactMesh& mesh, float low, float high) {
  Array<MeshTriangle> kept;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshVertex& p = mesh.getVertices()[mesh.getTriangles()[t][0]];
    if (!(p.x >= low && p.x < high && p.y >= low && p.y < high)) {
      kept.append(mesh.getTriangles()[t]);
    }
  }
  mesh.copyTriangles(kept.size(), kept.data());
}

// The sheet closed in x, and in y too: a torus.
CompactMesh makeTorus(int n) {
  CompactMesh mesh = test::makeSheet(n);
  for (int v = 0; v < n * n; ++v) {
    const double a = 2 * M_PI * (v % n) / n, b = 2 * M_PI * (v / n) / n;
    mesh.getVertices()[v].set((3 + std::cos(b)) * std::cos(a), (3 + std::cos(b)) * std::sin(a),
                              std::sin(b));
  }
  Array<MeshTriangle> triangles;
  for (int v = 0; v < n * n; ++v) {
    const int right = v / n * n + (v + 1) % n, up = (v + n) % (n * n), both = (right + n) % (n * n);
    triangles.append({{v, right, both}});
    triangles.append({{v, both, up}});
  }
  mesh.copyTriangles(triangles.size(), triangles.data());
  return mesh;
}

// By how much the scales of the edges in the UVs differ.
double findStretch(const CompactMesh& mesh) {
  double smallest = DBL_MAX, largest = 0;
  for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
    const int a = mesh.getTrianglesRaw()[i], b = mesh.getTrianglesRaw()[i % 3 ? i - 1 : i + 2];
    const double length =
        (mesh.getVertices()[a].asPoint() - mesh.getVertices()[b].asPoint()).length();
    const MeshUV p = mesh.getUVs()[a], q = mesh.getUVs()[b];
    const double scale = std::hypot(p.u - q.u, p.v - q.v) / length;
    smallest = std::min(smallest, scale);
    largest = std::max(largest, scale);
  }
  return largest / smallest - 1;
}

int countFolded(const CompactMesh& mesh) {
  const auto isFolded = [&](const MeshTriangle& t) {
    const MeshUV p = mesh.getUVs()[t[0]], q = mesh.getUVs()[t[1]], r = mesh.getUVs()[t[2]];
    return !((q.u - p.u) * (r.v - p.v) >= (r.u - p.u) * (q.v - p.v));
  };
  return int(
      std::ranges::count_if(std::span(mesh.getTriangles(), mesh.getNumTriangles()), isFolded));
}

TEST(MeshReparameterize, UnrollsTinyMeshes) {
  CompactMesh mesh = test::makeSheet(9);
  for (int v = 0; v < 81; ++v) {
    const float angle = mesh.getVertices()[v].x / 4;
    mesh.getVertices()[v] = {5e-7f * std::sin(angle), 1.25e-7f * mesh.getVertices()[v].y,
                             5e-7f * std::cos(angle)};
  }
  ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
  EXPECT_LT(findStretch(mesh), 0.01);
}

TEST(MeshReparameterize, KeepsWhatIsFlat) {
  for (const int n : {2, 3, 20}) {
    CompactMesh mesh = test::makeSheet(n);
    if (n == 20) cutHole(mesh, 4, 9);  // also leaves vertices without triangles
    const int numTriangles = mesh.getNumTriangles();
    const test::MeshListener listener(mesh);
    reparameterizeMesh flattening(mesh);
    for (int round = 0; round < 2; ++round) {
      ASSERT_TRUE(flattening.flatten());
      EXPECT_LT(findStretch(mesh), 1e-4) << n;
      const krLinear::Range2d range = mesh.getUVRange();
      EXPECT_NEAR(range.min.x + range.min.y, 0, 1e-6);
      EXPECT_NEAR(range.max.x + range.max.y, 2, 1e-6);
    }
    EXPECT_EQ(mesh.getNumTriangles(), numTriangles);
    EXPECT_EQ(listener.count, 2);
    EXPECT_EQ(listener.type, MeshModification::kAttributesChanged);
  }
}

TEST(MeshReparameterize, UnrollsHalfACylinder) {
  CompactMesh mesh = test::makeSheet(30);
  for (int v = 0; v < 900; ++v) {
    const double angle = M_PI * (v % 30) / 29;
    mesh.getVertices()[v].set(std::cos(angle), v / 30 * 0.1, std::sin(angle));
  }
  mesh.allocSTArray();  // which are drawn in place of the UVs
  ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
  EXPECT_LT(findStretch(mesh), 0.01);
  std::copy_n(mesh.getSTs(), 900, mesh.getUVs());
  EXPECT_LT(findStretch(mesh), 0.01);
}

// A strip of cloth with a window, wound nearly once around a pole. If it is low, the rims of the
// window and of the strip are equally wide, and here the window's has the first vertex.
TEST(MeshReparameterize, UnrollsSheetsWithHoles) {
  for (const float height : {0.1f, 3.0f}) {
    CompactMesh mesh = test::makeSheet(30);
    cutHole(mesh, 2, 27);
    for (int v = 0; v < 900; ++v) {
      const float angle = 6 * float(v % 30) / 29 - 2;
      mesh.getVertices()[v].set(std::cos(angle), height * float(v / 30) / 29, std::sin(angle));
    }
    const int atWindow = 2 * 30 + 2;
    std::swap(mesh.getVertices()[0], mesh.getVertices()[atWindow]);
    for (int& v : std::span(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles())) {
      v = v == 0 ? atWindow : v == atWindow ? 0 : v;
    }
    ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
    EXPECT_LT(findStretch(mesh), 1e-3) << height;
  }
}

// Not pressed flat. Those that were cut open are unrolled, also with a window.
TEST(MeshReparameterize, TubesBecomeRings) {
  for (const auto& [isCut, hasWindow] : {std::pair(false, false), {true, false}, {true, true}}) {
    CompactMesh mesh = test::makeSheet(24);
    if (hasWindow) cutHole(mesh, 3, 14);
    for (int v = 0; v < 576; ++v) {
      const double angle = 2 * M_PI * (v % 24 % 23) / 23;
      mesh.getVertices()[v].set(std::cos(angle), v / 24 * 0.01, std::sin(angle));
    }
    if (!isCut) {
      for (int& v : std::span(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles())) {
        v -= v % 24 == 23 ? 23 : 0;
      }
    }
    ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
    EXPECT_LT(findStretch(mesh), isCut ? 0.001 : 0.5);
  }
}

// A carved frieze around a column, cut open: no end of the strip is wider than the other.
TEST(MeshReparameterize, RoughBandsBecomeEvenStrips) {
  constexpr int kAround = 481, kRows = 21;
  std::mt19937 random(1);
  CompactMesh band = test::makeSheet(kAround);
  band.resizeTriangleArray(2 * (kAround - 1) * (kRows - 1));
  for (int v = 0; v < kAround * kRows; ++v) {
    const double angle = 2 * M_PI * (v % kAround) / (kAround - 1),
                 radius = (kAround - 1) / (2 * M_PI) + 0.5 * double(random()) / random.max();
    band.getVertices()[v].set(radius * std::cos(angle), radius * std::sin(angle), v / kAround);
    if (v % kAround == kAround - 1) band.getVertices()[v] = band.getVertices()[v - kAround + 1];
  }
  ASSERT_TRUE(reparameterizeMesh(band).flatten());
  double least = DBL_MAX, most = 0;
  for (int v = 0; v < kAround; ++v) {
    const MeshUV p = band.getUVs()[v], q = band.getUVs()[v + kAround * (kRows - 1)];
    const double width = std::hypot(p.u - q.u, p.v - q.v);
    least = std::min(least, width);
    most = std::max(most, width);
  }
  EXPECT_LT(most / least, 1.15);
}

// The radii of a tube's ring are as 1 to e^(height / radius).
TEST(MeshReparameterize, RingsAreAsWideAsTheirTubesAreLong) {
  constexpr int kAround = 60;
  for (const double height : {0.5, 2.0}) {
    CompactMesh tube = test::makeSheet(kAround + 1);
    for (int v = 0; v < tube.getNumVertices(); ++v) {
      const double angle = 2 * M_PI * (v % (kAround + 1)) / kAround;
      tube.getVertices()[v].set(std::cos(angle), std::sin(angle),
                                height * (v / (kAround + 1)) / kAround);
    }
    for (int& v : std::span(tube.getTrianglesRaw(), 3 * tube.getNumTriangles())) {
      v -= v % (kAround + 1) == kAround ? kAround : 0;
    }
    ASSERT_TRUE(reparameterizeMesh(tube).flatten());
    const auto widthOf = [&](int row) {
      const MeshUV p = tube.getUVs()[row * (kAround + 1)],
                   q = tube.getUVs()[row * (kAround + 1) + kAround / 2];
      return std::hypot(p.u - q.u, p.v - q.v);
    };
    const double ratio = widthOf(kAround) / widthOf(0);
    EXPECT_NEAR(std::abs(std::log(ratio)), height, 0.005);
  }
}

// Around a leaning box with round corners. Both long sides stay about equally long.
TEST(MeshReparameterize, FramesKeepTheirShape) {
  constexpr int kCorner = 5, kAround = 4 * kCorner;
  CompactMesh frame = test::makeSheet(2);
  Array<MeshTriangle> triangles;
  frame.resizeVertexArray(2 * kAround);
  for (int v = 0; v < kAround; ++v) {
    const int corner = v / kCorner, next = (v + 1) % kAround;
    const double angle = M_PI / 2 * (corner + double(v % kCorner) / (kCorner - 1));
    const double x = (corner % 3 == 0 ? 28 : 0) + std::cos(angle),
                 y = (corner < 2 ? 23 : 0) + std::sin(angle);
    frame.getVertices()[v].set(x, y, 0);
    frame.getVertices()[v + kAround].set(x, y + 0.6, 1.2);
    triangles.append({{v, next, next + kAround}});
    triangles.append({{v, next + kAround, v + kAround}});
  }
  frame.copyTriangles(triangles.size(), triangles.data());
  ASSERT_TRUE(reparameterizeMesh(frame).flatten());
  const auto lengthFrom = [&](int v) {
    const MeshUV p = frame.getUVs()[v], q = frame.getUVs()[v + 1];
    return std::hypot(p.u - q.u, p.v - q.v);
  };
  EXPECT_NEAR(lengthFrom(kCorner - 1) / lengthFrom(3 * kCorner - 1), 1, 0.1);
}

// A triangle lacks in each row, and these touch each other and both rims. It is still a ring.
TEST(MeshReparameterize, HoopsMayLackTriangles) {
  constexpr int kAround = 32;
  for (const auto& [numRows, mostStretch] : {std::pair(1, 0.5), std::pair(4, 2.0)}) {
    CompactMesh hoop = test::makeSheet(2);
    Array<MeshTriangle> triangles;
    hoop.resizeVertexArray((numRows + 1) * kAround);
    for (int v = 0; v < hoop.getNumVertices(); ++v) {
      const int row = v / kAround, column = v % kAround;
      const double angle = 2 * M_PI * column / kAround;
      hoop.getVertices()[v].set(std::cos(angle), std::sin(angle), row * 0.2);
      if (row == numRows) continue;
      const int next = row * kAround + (column + 1) % kAround;
      const bool isLast = row == numRows - 1;
      if (column != row || isLast) triangles.append({{v, next, next + kAround}});
      if (column != row || !isLast) triangles.append({{v, next + kAround, v + kAround}});
    }
    hoop.copyTriangles(triangles.size(), triangles.data());
    ASSERT_TRUE(reparameterizeMesh(hoop).flatten());
    EXPECT_LT(findStretch(hoop), mostStretch) << numRows;
  }
}

// In a sheet that bulges a little, which would open the cut, and in one that is rolled up. The
// sides may have only every second vertex in common.
TEST(MeshReparameterize, KeepsCutsInsideClosed) {
  constexpr int n = 21;
  const auto isOnCut = [](int v) { return v / n == 6 && v % n >= 6 && v % n < 14; };
  const auto twin = [](int v) { return n * n + v % n - 6; };
  for (const auto& [isRolled, step] : {std::pair(false, 1), {false, 2}, {true, 1}}) {
    CompactMesh mesh = test::makeSheet(n);
    mesh.resizeVertexArray(n * n + 8);
    for (int v = 0; v < n * n; ++v) {
      MeshVertex& p = mesh.getVertices()[v];
      const double x = v % n * M_PI / (n - 1), y = v / n * M_PI / (n - 1);
      p.z = 0.3 * std::sin(x) * std::sin(y);
      if (isRolled)
        p.set(std::cos(v % n % (n - 1) * 0.1 * M_PI), y, std::sin(v % n % (n - 1) * 0.1 * M_PI));
      if (isOnCut(v)) mesh.getVertices()[twin(v)] = p;
      if (isOnCut(v) && v % n % step) mesh.getVertices()[twin(v)].x += 0.02f;
    }
    for (int i = 0; i < 3 * mesh.getNumTriangles(); ++i) {
      int& v = mesh.getTrianglesRaw()[i];
      if (isOnCut(v) && i / 6 / (n - 1) == 6) v = twin(v);
    }
    ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
    EXPECT_LT(findStretch(mesh), 0.01);
    for (int x = 6; x < 14; x += step) {
      EXPECT_EQ(mesh.getUVs()[twin(x)].v, mesh.getUVs()[6 * n + x].v) << isRolled;
    }
  }
}

// The sides of a box that share only the bottom's corners, so that they touch all the way up.
TEST(MeshReparameterize, UnfoldsCartons) {
  const MeshVertex points[] = {{0, 0, 0}, {3, 0, 0}, {3, 2, 0}, {0, 2, 0}, {0, 0, 1}, {3, 0, 1},
                               {3, 0, 1}, {3, 2, 1}, {3, 2, 1}, {0, 2, 1}, {0, 2, 1}, {0, 0, 1}};
  const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3}, {1, 0, 4}, {1, 4, 5},  {2, 1, 6},
                                    {2, 6, 7}, {3, 2, 8}, {3, 8, 9}, {0, 3, 10}, {0, 10, 11}};
  CompactMesh carton(12, points, nullptr, nullptr, nullptr);
  carton.copyTriangles(10, triangles);
  for (const bool isCompacted : {true, false}) {
    reparameterizeMesh flattening(carton);
    flattening.enableMeshCompact(isCompacted);
    ASSERT_TRUE(flattening.flatten());
    EXPECT_LT(findStretch(carton), 1e-4);
  }
}

// A strip of so many rows, bent at each of these points of its profile.
CompactMesh makeFolded(int numRows, std::span<const krLinear::Point2> profile) {
  CompactMesh strip;
  Array<MeshTriangle> triangles;
  const int next = numRows + 1;  // from a vertex to the one beyond the bend
  strip.resizeVertexArray(next * int(profile.size()));
  for (int v = 0; v < strip.getNumVertices(); ++v) {
    const krLinear::Point2 p = profile[v / next];
    strip.getVertices()[v].set(p.x, p.y, v % next * 129.0 / numRows);
    if (v % next == numRows || v + next >= strip.getNumVertices()) continue;
    triangles.append({{v, v + next, v + next + 1}});
    triangles.append({{v, v + next + 1, v + 1}});
  }
  strip.copyTriangles(triangles.size(), triangles.data());
  return strip;
}

// What lies on the sheet is no part of it there, though it has vertices at the same places.
TEST(MeshReparameterize, UnfoldsWhatLiesOnItself) {
  const struct {
    const char* name;
    int numRows;
    std::vector<krLinear::Point2> profile;
  } cases[] = {
      {"carton",
       1,
       {{0, 0}, {186, 0}, {186, 104}, {0, 104}, {0, 0}, {10, 0.3}}},  // with a glue flap
      {"hem", 2, {{0, 0}, {10, 0}, {20, 0}, {30, 0}, {20, 0}, {10, 0}}},
      {"bellows pressed flat", 3, {{0, 0}, {50, 0}, {0, 0}, {50, 0}, {0, 0}}},
  };
  for (const auto& c : cases) {
    CompactMesh sheet = makeFolded(c.numRows, c.profile);
    ASSERT_TRUE(reparameterizeMesh(sheet).flatten()) << c.name;
    EXPECT_LT(findStretch(sheet), 1e-4) << c.name;
    EXPECT_EQ(countFolded(sheet), 0) << c.name;
  }
}

// A dog's ear, whose tip alone has a vertex below it.
TEST(MeshReparameterize, UnfoldsWhatTouchesItselfAtAVertex) {
  const MeshVertex points[] = {{4, 4, 0}, {4, 2, 0},  {4, 0, 0},   {0, 4, 0}, {2, 4, 0},
                               {4, 4, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}};
  const MeshTriangle triangles[] = {{0, 1, 4}, {1, 2, 4}, {2, 3, 4}, {5, 2, 6},
                                    {5, 6, 7}, {5, 7, 8}, {5, 8, 3}, {5, 3, 2}};
  CompactMesh sheet(9, points, nullptr, nullptr, nullptr);
  sheet.copyTriangles(8, triangles);
  ASSERT_TRUE(reparameterizeMesh(sheet).flatten());
  EXPECT_LT(findStretch(sheet), 1e-4);
}

// With the seam closed the scale would be the same in the middle of each triangle, but not along
// it.
TEST(MeshReparameterize, UnrollsLowCapsWithASeam) {
  const MeshTriangle triangles[] = {{0, 1, 2}, {0, 2, 3}, {0, 3, 4}, {0, 4, 5}};
  for (const float height : {200.f, 15.f}) {
    const MeshVertex points[] = {{0, 0, height},  {300, 300, 0},  {-300, 300, 0},
                                 {-300, -300, 0}, {300, -300, 0}, {300, 300, 0}};
    CompactMesh cap(6, points, nullptr, nullptr, nullptr);
    cap.copyTriangles(4, triangles);
    ASSERT_TRUE(reparameterizeMesh(cap).flatten());
    EXPECT_LT(findStretch(cap), 1e-5) << height;
  }
}

// With a vertex at the tip for each triangle, as normals need it, and a seam.
TEST(MeshReparameterize, UnrollsConesWithAVertexForEachNormal) {
  constexpr int kAround = 24;
  CompactMesh cone = test::makeSheet(2);
  Array<MeshTriangle> triangles;
  cone.resizeVertexArray(2 * kAround + 1);
  for (int v = 0; v <= kAround; ++v) {
    const double angle = 2 * M_PI * (v % kAround) / kAround;
    cone.getVertices()[v].set(300 * std::cos(angle), 300 * std::sin(angle), 0);
    if (v == kAround) continue;
    cone.getVertices()[kAround + 1 + v] = {0, 0, 250};
    triangles.append({{v, v + 1, kAround + 1 + v}});
  }
  cone.copyTriangles(triangles.size(), triangles.data());
  for (const bool isCompacted : {true, false}) {
    reparameterizeMesh flattening(cone);
    flattening.enableMeshCompact(isCompacted);
    ASSERT_TRUE(flattening.flatten());
    EXPECT_LT(findStretch(cone), 1e-4) << isCompacted;
  }
}

TEST(MeshReparameterize, WindingDoesNotMatter) {
  CompactMesh mesh = test::makeSheet(9);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    if (t / 16 % 3 == 1) std::swap(mesh.getTriangles()[t][0], mesh.getTriangles()[t][1]);
  }
  const MeshTriangle first = mesh.getTriangles()[16];
  ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
  EXPECT_LT(findStretch(mesh), 1e-4);
  EXPECT_TRUE(std::ranges::equal(mesh.getTriangles()[16].vertices, first.vertices));
}

TEST(MeshReparameterize, RefusesAOneSidedBandUnlessItIsCut) {
  constexpr int n = 12;
  CompactMesh band = test::makeSheet(2);
  Array<MeshTriangle> triangles;
  band.resizeVertexArray(2 * n);
  for (int v = 0; v < 2 * n; ++v) {
    const double angle = 2 * M_PI * (v / 2) / n, side = v % 2 ? 0.3 : -0.3;
    const double radius = 2 + side * std::cos(angle / 2);
    band.getVertices()[v].set(radius * std::cos(angle), radius * std::sin(angle),
                              side * std::sin(angle / 2));
    if (v % 2) continue;
    const int next = v + 2 < 2 * n ? v + 2 : 1, beside = v + 2 < 2 * n ? v + 3 : 0;
    triangles.append({{v, next, beside}});
    triangles.append({{v, beside, v + 1}});
  }
  band.copyTriangles(triangles.size(), triangles.data());
  EXPECT_FALSE(reparameterizeMesh(band).flatten());

  band.resizeVertexArray(2 * n + 2);  // with an end of its own it is a strip
  for (const int i : {0, 1}) band.getVertices()[2 * n + i] = band.getVertices()[i];
  for (int& v : std::span(band.getTrianglesRaw() + 6 * (n - 1), 6)) v += v < 2 ? 2 * n : 0;
  EXPECT_TRUE(reparameterizeMesh(band).flatten());
  EXPECT_LT(findStretch(band), 0.5);
}

// The side of a ring that is seen from above, a little aslant: its inner rim is steep and rough.
TEST(MeshReparameterize, NoTriangleOfACurvedRingBecomesALine) {
  for (const double tilt : {0.0, 0.3, 0.6}) {
    CompactMesh mesh = makeTorus(24);
    const krLinear::Vector eye(std::sin(tilt), 0, std::cos(tilt));
    Array<MeshTriangle> seen;
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      const auto [a, b, c] = mesh.getTriangles()[t].vertices;
      const krLinear::Point p = mesh.getVertices()[a].asPoint();
      if (cross(mesh.getVertices()[b].asPoint() - p, mesh.getVertices()[c].asPoint() - p) * eye > 0)
        seen.append(mesh.getTriangles()[t]);
    }
    mesh.copyTriangles(seen.size(), seen.data());
    ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
    for (const MeshTriangle& t : seen) {
      const MeshUV p = mesh.getUVs()[t[0]], q = mesh.getUVs()[t[1]], r = mesh.getUVs()[t[2]];
      const double area = (q.u - p.u) * (r.v - p.v) - (r.u - p.u) * (q.v - p.v);
      EXPECT_GT(std::abs(area), 1e-5) << tilt;
    }
  }
}

TEST(MeshReparameterize, CutsClosedSurfaces) {
  for (CompactMesh mesh : {test::makeSphere(3), makeTorus(12)}) {
    reparameterizeMesh flattening(mesh);
    flattening.enableMeshCutSurface(false);
    EXPECT_FALSE(flattening.flatten());
    EXPECT_FALSE(mesh.getUVs());
    flattening.enableMeshCutSurface(true);
    EXPECT_TRUE(flattening.flatten());
    EXPECT_TRUE(mesh.getUVs());
  }
}

// Two sheets with an edge in common, whose vertices are doubled there.
TEST(MeshReparameterize, MayKeepSeamsOpen) {
  CompactMesh mesh = test::makeSheet(4);
  const MeshVertex points[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0},
                               {1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}};
  const int triangles[] = {0, 1, 2, 0, 2, 3, 4, 5, 6, 4, 6, 7};
  mesh.copyVertices(8, points);
  mesh.copyTriangles(4, triangles);
  reparameterizeMesh flattening(mesh);
  ASSERT_TRUE(flattening.flatten());
  EXPECT_LT(findStretch(mesh), 1e-5);
  flattening.enableMeshCompact(false);
  EXPECT_FALSE(flattening.flatten());  // two pieces
}

// Together they have the Euler characteristic of a disk.
TEST(MeshReparameterize, RefusesATorusBesideATriangle) {
  CompactMesh mesh = test::makeSheet(5);
  for (int& v : std::span(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles())) {
    v = v % 5 % 4 + v / 5 % 4 * 5;  // opposite sides become one
  }
  const MeshTriangle loose{{4, 24, 20}};
  appendTriangles(mesh, 1, &loose);
  EXPECT_FALSE(reparameterizeMesh(mesh).flatten());
}

// Two squares that touch at a corner, and two hooks that touch at both ends.
TEST(MeshReparameterize, RefusesPiecesThatOnlyTouch) {
  const char* const pictures[] = {"#...\n.#..\n....\n....", "##..\n#.#.\n.##.\n...."};
  for (const std::string picture : pictures) {
    CompactMesh mesh = test::makeSheet(5);
    Array<MeshTriangle> kept;
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      if (picture[t / 8 * 5 + t / 2 % 4] == '#') kept.append(mesh.getTriangles()[t]);
    }
    mesh.copyTriangles(kept.size(), kept.data());
    EXPECT_FALSE(reparameterizeMesh(mesh).flatten()) << picture;
  }
}

TEST(MeshReparameterize, LivesWithTrianglesWithoutArea) {
  CompactMesh mesh = test::makeSheet(5);
  const MeshTriangle slivers[] = {{{1, 0, 25}}, {{25, 0, 26}}};  // along the edge from 0 to 1
  mesh.resizeVertexArray(27);
  mesh.getVertices()[25] = {0.3f, 0, 0};
  mesh.getVertices()[26] = {0.2f, 0, 0};
  const int n = mesh.getNumTriangles();
  mesh.resizeTriangleArray(n + 2);
  std::copy(slivers, slivers + 2, mesh.getTriangles() + n);
  EXPECT_TRUE(reparameterizeMesh(mesh).flatten());
}

// A dome as modellers write it for a picture: the last meridian is the first again, and the pole
// has a vertex on each.
TEST(MeshReparameterize, APoleMayHaveSeveralVertices) {
  constexpr int kSide = 17;
  CompactMesh dome = test::makeSheet(kSide);
  for (int v = 0; v < dome.getNumVertices(); ++v) {
    const double a = v % kSide % (kSide - 1) * 2 * M_PI / (kSide - 1),
                 height = double(v / kSide) / (kSide - 1),
                 radius = v / kSide == kSide - 1 ? 0 : std::cos(height * M_PI / 2);
    dome.getVertices()[v].set(radius * std::cos(a), radius * std::sin(a),
                              std::sin(height * M_PI / 2));
  }
  CompactMesh plain = dome;  // without the triangles between vertices of the pole, which come last
  plain.resizeTriangleArray(dome.getNumTriangles() - 2 * (kSide - 1));
  for (int t = plain.getNumTriangles(); t < dome.getNumTriangles(); ++t) {
    const MeshTriangle& corners = dome.getTriangles()[t];
    const auto isAtPole = [&](int v) { return v >= kSide * (kSide - 1); };
    if (std::count_if(corners.vertices, corners.vertices + 3, isAtPole) > 1) continue;
    appendTriangles(plain, 1, &corners);
  }
  ASSERT_TRUE(reparameterizeMesh(plain).flatten());
  ASSERT_TRUE(reparameterizeMesh(dome).flatten());
  for (int v = 0; v < dome.getNumVertices(); ++v) {
    EXPECT_NEAR(dome.getUVs()[v].u, plain.getUVs()[v].u, 1e-5);
    EXPECT_NEAR(dome.getUVs()[v].v, plain.getUVs()[v].v, 1e-5);
  }
}

// An octahedron with three more vertices somewhere on the edge from 0 to 1, where slivers lie
// between the triangles of both sides.
TEST(MeshReparameterize, SliversDoNotStopIt) {
  const MeshTriangle triangles[] = {{0, 6, 4}, {6, 7, 4}, {7, 8, 4}, {8, 1, 4}, {1, 2, 4},
                                    {2, 3, 4}, {3, 0, 4}, {1, 0, 5}, {2, 1, 5}, {3, 2, 5},
                                    {0, 3, 5}, {0, 1, 6}, {1, 7, 6}, {1, 8, 7}};
  std::mt19937 random(1);
  for (int round = 0; round < 200; ++round) {
    float places[3];
    for (float& place : places) place = float(random() % 1000000 + 1) / 1000001;
    std::sort(places, places + 3);
    MeshVertex points[9] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {0, 0, 1}, {0, 0, -1}};
    for (int i = 0; i < 3; ++i) points[6 + i] = {1 - places[i], places[i], 0};
    CompactMesh mesh(9, points, nullptr, nullptr, nullptr);
    mesh.copyTriangles(14, triangles);
    EXPECT_TRUE(reparameterizeMesh(mesh).flatten()) << places[0] << places[1] << places[2];
  }
}

// As modellers write it for a picture, with the first meridian twice and a pole on each.
TEST(MeshReparameterize, OpensABallAtItsSeam) {
  constexpr int kSide = 21;
  CompactMesh ball = test::makeSheet(kSide);
  for (int v = 0; v < ball.getNumVertices(); ++v) {
    const double a = v % kSide % (kSide - 1) * 2 * M_PI / (kSide - 1),
                 b = M_PI * (v / kSide) / (kSide - 1), radius = b < 3.14 ? std::sin(b) : 0;
    ball.getVertices()[v].set(radius * std::cos(a), radius * std::sin(a), -std::cos(b));
  }
  for (const bool mayCut : {true, false}) {
    reparameterizeMesh flattening(ball);
    flattening.enableMeshCutSurface(mayCut);
    ASSERT_TRUE(flattening.flatten());
    EXPECT_EQ(countFolded(ball), 0);
  }
}

// All of it lies within the hole, beside which the scale changes much from triangle to triangle.
TEST(MeshReparameterize, DoesNotFoldWhatIsNearlyClosed) {
  for (const int missing : {0, 1, 7, 200}) {  // beside the last triangle, touching it or far away
    CompactMesh ball = test::makeSphere(3);
    std::mt19937 random(1);
    for (float& x : std::span(ball.getVerticesRaw(), 3 * ball.getNumVertices()))
      x += 0.02f * float(random()) / float(random.max());
    const int n = ball.getNumTriangles();
    ball.getTriangles()[missing] = ball.getTriangles()[n - 2];
    ball.resizeTriangleArray(n - 2);
    ASSERT_TRUE(reparameterizeMesh(ball).flatten());
    EXPECT_EQ(countFolded(ball), 0) << missing;
  }
}

// Holes of three to six edges, some of which touch.
TEST(MeshReparameterize, SmallHolesOfNearlyClosedBodiesStayOpen) {
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    CompactMesh ball = test::makeSphere(2);
    for (float& x : std::span(ball.getVerticesRaw(), 3 * ball.getNumVertices()))
      x += 0.02f * float(random()) / float(random.max());
    Array<MeshTriangle> kept;
    const int holes[] = {int(random() % 32), int(random() % 32), int(random() % 32)};
    const int missing = 1 + int(random() % 4);  // of the four in each part
    for (int t = 0; t < ball.getNumTriangles(); ++t) {
      if (t % 4 < 4 - missing || std::ranges::count(holes, t / 4) == 0)
        kept.append(ball.getTriangles()[t]);
    }
    ball.copyTriangles(kept.size(), kept.data());
    ASSERT_TRUE(reparameterizeMesh(ball).flatten());
    EXPECT_EQ(countFolded(ball), 0) << round;
  }
}

// It becomes a disk as small as the hole.
TEST(MeshReparameterize, ABallMayHaveOnlyAPinhole) {
  constexpr int kSide = 25;
  constexpr double kHole = 1e-3;
  CompactMesh ball = test::makeSheet(kSide);
  for (int v = 0; v < ball.getNumVertices(); ++v) {
    const double a = v % kSide % (kSide - 1) * 2 * M_PI / (kSide - 1),
                 b = kHole * std::pow(M_PI / kHole, double(v / kSide) / (kSide - 1)),
                 radius = v / kSide == kSide - 1 ? 0 : std::sin(b);
    ball.getVertices()[v].set(radius * std::cos(a), radius * std::sin(a), std::cos(b));
  }
  ASSERT_TRUE(reparameterizeMesh(ball).flatten());
  const MeshUV pole = ball.getUVs()[ball.getNumVertices() - 1];
  const krLinear::Point2 middle = ball.getUVRange().mid();
  EXPECT_LT(std::hypot(pole.u - middle.x, pole.v - middle.y), 0.05);
}

// A triangle as thin as rounding, which hangs anywhere at the rim of a rolled sheet.
TEST(MeshReparameterize, ASliverDoesNotStretchTheRest) {
  constexpr int kSide = 20;
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    CompactMesh mesh = test::makeSheet(kSide);
    for (int v = 0; v < kSide * kSide; ++v) {
      const float angle = float(v % kSide) / 5;
      mesh.getVertices()[v] = {5 * std::sin(angle), float(v / kSide), 5 * std::cos(angle)};
    }
    const int a = int(random() % (kSide - 1)), b = a + 1, between = kSide * kSide;
    const float part = float(random() % 1000) / 1000;
    mesh.resizeVertexArray(between + 1);
    const MeshVertex p = mesh.getVertices()[a], q = mesh.getVertices()[b];
    mesh.getVertices()[between] = {p.x + (q.x - p.x) * part, 0, p.z + (q.z - p.z) * part};
    const MeshTriangle sliver{{b, a, between}};
    appendTriangles(mesh, 1, &sliver);
    ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
    mesh.resizeTriangleArray(mesh.getNumTriangles() - 1);
    EXPECT_LT(findStretch(mesh), 1e-3) << a << " " << part;
  }
}

// A rim of a real part, with slivers as thin as rounding, beside which the rest shrank to a point.
TEST(MeshReparameterize, SliversDoNotShrinkTheRest) {
  const MeshVertex points[] = {
      {-63.0449181f, -121.011681f, -43.2566376f}, {-53.7734871f, -121.011681f, -42.251358f},
      {-53.7827187f, -120.813293f, -42.2092819f}, {-45.2714157f, -121.010956f, -39.4462967f},
      {-45.1620979f, -120.859467f, -39.3466644f}, {-45.0041962f, -120.670151f, -39.2612267f},
      {-53.788662f, -120.622925f, -42.2073135f},  {-45.0583954f, -120.732819f, -39.2860909f},
      {-44.9621162f, -120.623817f, -39.2446404f}, {-44.9621124f, -120.623817f, -39.2446404f},
      {-44.9621124f, -120.62381f, -39.2446404f},  {-44.9761162f, -120.638557f, -39.2499466f},
      {-44.9621162f, -120.623817f, -39.2446404f}, {-44.9621658f, -120.623886f, -39.2446556f},
      {-44.9621124f, -120.623222f, -39.2446899f}, {-44.9659233f, -120.627693f, -39.246067f},
      {-44.9623413f, -120.624069f, -39.2447243f}, {-44.9630737f, -120.624794f, -39.2449951f},
      {-63.0449181f, -120.813293f, -43.213562f}};
  const MeshTriangle triangles[] = {
      {0, 1, 2},    {1, 3, 2},    {3, 4, 2},    {5, 6, 7},    {7, 6, 4},    {6, 2, 4},
      {8, 9, 10},   {6, 5, 11},   {12, 10, 13}, {14, 11, 15}, {13, 10, 14}, {14, 16, 13},
      {17, 16, 14}, {17, 14, 15}, {6, 11, 14},  {18, 2, 6},   {0, 2, 18}};
  CompactMesh mesh(19, points, nullptr, nullptr, nullptr);
  mesh.copyTriangles(17, triangles);
  ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
  const MeshUV* uvs = mesh.getUVs();
  const double length = std::hypot(uvs[1].u - uvs[0].u, uvs[1].v - uvs[0].v);
  const double width = std::hypot(uvs[18].u - uvs[0].u, uvs[18].v - uvs[0].v);
  EXPECT_NEAR(length / width, 45.94, 0.5);
}

TEST(MeshReparameterize, RefusesWhatItCannotFlatten) {
  CompactMesh empty, degenerate = test::makeSheet(3), cancelled = test::makeSheet(3);
  degenerate.getTriangles()[2][0] = degenerate.getTriangles()[2][1];
  CompactMesh notFinite = test::makeSheet(3), flat = test::makeSheet(3);
  notFinite.getVertices()[4].x = std::nanf("");
  for (int v = 0; v < 9; ++v) flat.getVertices()[v] = {0, 0, 0};
  for (CompactMesh* mesh : {&empty, &degenerate, &notFinite, &flat}) {
    EXPECT_FALSE(reparameterizeMesh(*mesh).flatten());
    EXPECT_FALSE(mesh->getUVs());
  }
  krUtil::Progress progress;
  progress.cancel();
  EXPECT_FALSE(reparameterizeMesh(cancelled).flatten(progress));
  EXPECT_FALSE(cancelled.getUVs());
}

// Its rim is long and hollow: triangles that fill it must not fold.
TEST(MeshReparameterize, KeepsAFlatSheetWithALargeRoundHole) {
  constexpr int kSize = 100;
  CompactMesh mesh = test::makeSheet(kSize);
  Array<MeshTriangle> kept;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshVertex& p = mesh.getVertices()[mesh.getTriangles()[t - t % 2][0]];
    if (std::hypot(p.x - 49, p.y - 49) >= 33) kept.append(mesh.getTriangles()[t]);
  }
  mesh.copyTriangles(kept.size(), kept.data());
  ASSERT_TRUE(reparameterizeMesh(mesh).flatten());
  EXPECT_LT(findStretch(mesh), 0.01);
}

}  // namespace
}  // namespace krGeom
