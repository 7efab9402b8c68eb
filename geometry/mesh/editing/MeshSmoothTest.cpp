/*
 * Smooths small meshes whose right outcome is known beforehand and checks what moves, what stays
 * and whether listeners hear of it. A test shapes a mesh, sets its selection and gets the
 * neighbours before it runs a pass, as the pass reads all of these. Where vertices are shifted
 * without computing normals anew, the filter still measures along those of the even mesh.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "geometry/mesh/TestMeshes.h"
#include "geometry/mesh/editing/MeshNormals.h"
#include "geometry/mesh/editing/MeshSmooth.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

constexpr int kPeak = 12;  // in the middle of a sheet of 5 by 5

CompactMesh makePeak(bool selected) {
  CompactMesh mesh = test::makeSheet(5);
  mesh.resizeVertexArray(26);  // the last one has no neighbours
  mesh.getVertices()[25].z = 7;
  mesh.getVertices()[kPeak].z = 0.5f;
  mesh.getSelectedVertices().resize(26);
  for (int v = 0; v < 26 && selected; ++v) mesh.getSelectedVertices().setBit(v);
  return mesh;
}

TEST(MeshSmooth, MovesSelectedVertices) {
  for (const bool selected : {false, true}) {
    for (const double sigma : {0.0, 0.5, 1.5}) {  // 0: by the middle of the neighbours
      CompactMesh mesh = makePeak(selected);
      SimpleMeshCache cache;
      const auto neighbours = cache.getAdjVertices(mesh);
      const test::MeshListener listener(mesh);
      krUtil::Progress progress;
      if (sigma > 0)
        meshSmoothBilateral(mesh, *neighbours, sigma, progress);
      else
        meshSmoothLaplacian(mesh, *neighbours, progress);
      EXPECT_EQ(listener.type, MeshModification::kVerticesMoved);
      const float z = mesh.getVertices()[kPeak].z;
      if (!selected || sigma == 0.5) {
        EXPECT_EQ(z, 0.5f);  // no neighbour is that near
      } else {
        // The normals still point straight up, so at 1.5 a neighbour counts as -0.5 along both its
        // own and the peak's. The variance is then 0, and the plain mean, -0.5, takes the peak to
        // 0.
        EXPECT_LT(z, 0.01f);
      }
      // Without neighbours a mean would be 0 / 0, so both ways of smoothing leave such a vertex in
      // place.
      EXPECT_EQ(mesh.getVertices()[25], (MeshVertex{0, 0, 7}));
    }
  }
}

// However little the rest differs from a plane, which makes the peak the more unlikely.
TEST(MeshSmooth, PeaksGoBackIntoNoise) {
  for (const float noise : {0.0f, 0.01f, 0.03f}) {
    CompactMesh mesh = makePeak(true);
    for (int v = 0; v < 25; ++v) {
      if (v != kPeak) mesh.getVertices()[v].z = v < kPeak ? noise : -noise;
    }
    SimpleMeshCache cache;
    krUtil::Progress progress;
    // At noise 0.01 the heights seen from the peak are -0.49 and -0.51, with a variance of at most
    // 0.0001. An exponent is then at least 0.2401 / 0.0002, about 1200, and exp(-1200) is 0 in a
    // double: the weights add up to more than 0 only because the least exponent is taken off
    // first. The height nearest to 0 wins, so the peak ends near 0.5 - 0.49 = 0.01.
    meshSmoothBilateral(mesh, *cache.getAdjVertices(mesh), 1.5, progress);
    EXPECT_LT(std::abs(mesh.getVertices()[kPeak].z), 2 * noise + 1e-6f) << noise;
  }
}

// A ridge with some noise comes out the same at any size.
TEST(MeshSmooth, KeepsEdgesOfTinyMeshes) {
  float heights[2];
  for (int k = 0; k < 2; ++k) {
    const float size = k ? 1e-5f : 1;
    CompactMesh mesh = test::makeSheet(7);
    mesh.getSelectedVertices().resize(49);
    for (int v = 0; v < 49; ++v) {
      MeshVertex& p = mesh.getVertices()[v];
      p = {p.x * size, p.y * size, (0.01f * (v % 5) - 0.2f * std::abs(p.x - 3)) * size};
      mesh.getSelectedVertices().setBit(v);
    }
    SimpleMeshCache cache;
    krUtil::Progress progress;
    // The limit below which heights count as all the same grows with sigma squared, just as their
    // variance does. A fixed one could take the ridge for flat at size 1e-5.
    meshSmoothBilateral(mesh, *cache.getAdjVertices(mesh), 2 * size, progress);
    heights[k] = mesh.getVertices()[24].z / size;
  }
  EXPECT_NEAR(heights[0], heights[1], 1e-5);
}

// Two bodies may touch: only the rim belongs to both sides of a sheet.
TEST(MeshSmooth, MovesOneOfTwoSheetsThatLieOnEachOther) {
  constexpr int kSide = 7, kSize = kSide * kSide;
  CompactMesh sheet = test::makeSheet(kSide), pair = sheet;
  pair.resizeVertexArray(2 * kSize);
  pair.resizeTriangleArray(2 * sheet.getNumTriangles());
  for (int v = 0; v < 2 * kSize; ++v) {
    const int k = v % kSize;
    // Seven to a row is odd, so k % 2 alternates along rows and columns alike. An inner vertex
    // thus has neighbours at the other height, and their middle can't be its own place.
    pair.getVertices()[v] = {float(k % kSide), float(k / kSide), k % 2 ? 0.1f : -0.1f};
    pair.getNormals()[v] = {0, 0, v < kSize ? 1.f : -1.f};
  }
  for (int t = 0; t < sheet.getNumTriangles(); ++t) {
    const auto [a, b, c] = sheet.getTriangles()[t].vertices;
    pair.getTriangles()[sheet.getNumTriangles() + t] = {{a + kSize, c + kSize, b + kSize}};
  }
  const CompactMesh soup = test::makeSeams(pair, [](int t) { return t; });
  for (CompactMesh mesh : {pair, soup}) {
    mesh.getSelectedVertices().resize(mesh.getNumVertices());
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      if (mesh.getNormals()[v].z > 0) mesh.getSelectedVertices().setBit(v);
    }
    const CompactMesh before = mesh;
    SimpleMeshCache cache;
    krUtil::Progress progress;
    meshSmoothLaplacian(mesh, *cache.getAdjVertices(mesh), progress);
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      const MeshVertex& p = before.getVertices()[v];
      const bool isInner = std::max(std::abs(p.x - 3), std::abs(p.y - 3)) < 3;
      // At the rim the unselected sheet has vertices at the same places, which holds back the
      // selected ones there.
      EXPECT_EQ(mesh.getVertices()[v] == p, !isInner || !before.getSelectedVertices().isBitSet(v));
    }
  }
}

// The mesh needs normals beforehand, or the passes return at once and a check that nothing moves
// proves nothing. Later passes measure along the normals that the one before renewed.
void smooth(CompactMesh& mesh, double sigma, int numPasses) {
  mesh.getSelectedVertices().resize(mesh.getNumVertices());
  for (int v = 0; v < mesh.getNumVertices(); ++v) mesh.getSelectedVertices().setBit(v);
  SimpleMeshCache cache;
  krUtil::Progress progress;
  for (int pass = 0; pass < numPasses; ++pass) {
    meshSmoothBilateral(mesh, *cache.getAdjVertices(mesh), sigma, progress);
  }
}

// They lose only the noise.
TEST(MeshSmooth, NoisyBallsKeepTheirRadius) {
  CompactMesh ball = test::makeSphere(5);
  std::mt19937 random(1);
  for (int v = 0; v < ball.getNumVertices(); ++v) {
    MeshVertex& p = ball.getVertices()[v];
    const float radius = 0.99f + 0.02f * float(random() % 1000) / 1000;
    p = {p.x * radius, p.y * radius, p.z * radius};
  }
  meshComputeNormals(ball);
  smooth(ball, 0.2, 3);
  double mean = 0, variance = 0;
  for (int v = 0; v < ball.getNumVertices(); ++v) {
    const double height = ball.getVertices()[v].asPoint().asVector().length() - 1;
    mean += height / ball.getNumVertices();
    variance += height * height / ball.getNumVertices();
  }
  EXPECT_NEAR(mean, 0, 2e-4);
  // Radii spread evenly over 0.02 begin about 0.02 / sqrt(12) = 0.0058 off, so more than half of
  // the noise must go.
  EXPECT_LT(std::sqrt(variance), 2.5e-3);
}

TEST(MeshSmooth, KeepsRoundBodiesAndFlatSides) {
  CompactMesh ball = test::makeSphere(3);
  smooth(ball, 0.4, 10);
  for (int v = 0; v < ball.getNumVertices(); ++v) {
    EXPECT_NEAR(ball.getVertices()[v].asPoint().asVector().length(), 1, 0.01);
  }
  const CompactMesh box = test::makeBox({5, 5, 5});
  CompactMesh smoothed = box;
  meshComputeNormals(smoothed);
  // Seen from an edge, a vertex on a flat side lies below by the edge's normal but level by its
  // own. The smaller amount, 0, limits the bump, so the edge isn't rounded off.
  smooth(smoothed, 1.5, 1);
  for (int v = 0; v < box.getNumVertices(); ++v) {
    EXPECT_LT(distance(box.getVertices()[v].asPoint(), smoothed.getVertices()[v].asPoint()), 1e-6);
  }

  // With normals for each side it keeps its edges, too.
  const CompactMesh sides = [&] {
    // Where two sides meet at right angles, their normals add up to a length of 1.41. That is less
    // than 0.94 * 2 = 1.88, so the place counts as an edge and each side keeps its own normal.
    CompactMesh mesh = test::makeSeams(box, [](int t) { return t / 50; });
    meshComputeNormals(mesh);
    return mesh;
  }();
  smoothed = sides;
  smooth(smoothed, 1.5, 5);
  for (int v = 0; v < sides.getNumVertices(); ++v) {
    EXPECT_LT(distance(sides.getVertices()[v].asPoint(), smoothed.getVertices()[v].asPoint()),
              1e-6);
  }
}

TEST(MeshSmooth, LeavesFlatAndCancelledMeshes) {
  CompactMesh flat = test::makeSheet(5), cancelled = makePeak(true);
  // This has 26 bits for 25 vertices; the smoothing asks only for bits below the vertex count.
  flat.getSelectedVertices() = cancelled.getSelectedVertices();
  SimpleMeshCache cache;
  krUtil::Progress progress;
  meshSmoothBilateral(flat, *cache.getAdjVertices(flat), 2, progress);
  for (int v = 0; v < 25; ++v) {
    EXPECT_TRUE(flat.getVertices()[v] == test::makeSheet(5).getVertices()[v]);
  }
  const test::MeshListener listener(cancelled);
  // Not before the flat sheet is done, which shares this progress and would stay unmoved for the
  // wrong reason.
  progress.cancel();
  meshSmoothLaplacian(cancelled, *cache.getAdjVertices(cancelled), progress);
  EXPECT_EQ(listener.count, 0);
  EXPECT_EQ(cancelled.getVertices()[kPeak].z, 0.5f);
}

}  // namespace
}  // namespace krGeom
