/*
 * Checks tessellated surfaces by exact vertex and triangle counts where these can be worked out by
 * hand, and by open edges, backward area and largest deviation elsewhere. Small shapes such as a
 * wave, a twist or a crease each provoke one rule of subdivision. Long sections are run both as
 * curves and as extruded walls, whose point counts must agree. The last tests cover fixed grids,
 * refused input and the records made from a mesh.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tessellation/TesselateSurface.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestOutput.h"
#include "tessellation/TestShells.h"
#include "tessellation/curve/SplineSampling.h"

namespace krTess {
namespace {

using namespace test;
using krNQ::nqCompactSurface;

// The returned reference keeps the mesh alive after the local tessellator is gone. A failed
// compute is recorded but does not stop the test.
kr::Reference<krGeom::CompactMesh> meshOf(const nqCompactSurface& surface,
                                          const TessellationProperties& properties,
                                          bool flip = false) {
  TesselateSurface tessellator(surface, properties, flip);
  EXPECT_TRUE(tessellator.compute());
  return tessellator.getMesh();
}

// Closed, but rough on one side of its seam only.
nqCompactSurface dentedTorus() {
  nqCompactSurface surface = compact(torus(1, 0.4));
  // The strides lead to control point (1, 1), and 2 picks its third coordinate.
  surface.cvs[surface.strideU + surface.strideV + 2] += 0.5;
  return surface;
}

TEST(TesselateSurface, ClosedSurfacesHaveNoCracks) {
  for (const nqCompactSurface& surface : {compact(sphere(1)), dentedTorus()}) {
    for (double deviation : {0.03, 0.003}) {
      const auto mesh = meshOf(surface, adaptive(deviation));
      EXPECT_EQ(measure({mesh}).openEdges, 0);
      EXPECT_EQ(measure({mesh}).backwardArea, 0);
      EXPECT_LT(largestDeviation(*mesh, surface), 1.3 * deviation);
      // The lower bound catches meshes that are needlessly fine: for 0.03 the error has to lie
      // between 0.0075 and 0.039.
      EXPECT_GT(largestDeviation(*mesh, surface), deviation / 4);
    }
  }
}

TEST(TesselateSurface, EndsWhereKnotsAreNeighbouringNumbers) {
  nqCompactSurface surface = compact(sphere(1));
  // Doubles near 1e16 are 2 apart, so the middle of two neighbouring knots can round onto one of
  // them. Halving has to end there, which the limit on triangles shows. The knots before and after
  // the domain are shifted too, to keep the whole vector in order.
  for (int i = -surface.degU; i <= surface.nU + surface.degU; ++i) surface.knotsU[i] += 1e16;
  EXPECT_LT(meshOf(surface, adaptive(0.01))->getNumTriangles(), 1000);
}

TEST(TesselateSurface, DividesOnlyWhereNeeded) {
  const auto flat = [](int, int) { return 0; };
  // The sides of this patch are straight and only its diagonals sag: by 1/4 over the whole, 1/16
  // after one halving and 1/64 after two. The last is below 0.02, hence 5 by 5 vertices, but just
  // 4 when diagonals are not tested.
  const auto twisted = [](int i, int j) { return i * j; };
  const auto trough = [](int i, int) { return i == 1; };
  const auto wave = [](int i, int) { return i == 1 ? 1 : i == 2 ? -1 : 0; };  // level at its middle
  const auto roof = [](int i, int) { return i == 1 ? 0.001 : 0; };
  TessellationProperties shortChords = adaptive(1), fewLevels = adaptive(1e-9);
  // Halving the unit side gives 0.5 and then 0.25, the first length within 0.3, so four pieces
  // each way.
  shortChords.setMaxChordLength(0.3);
  fewLevels.setMaxSpanSubdivisions(2);
  TessellationProperties noDiagonals = adaptive(0.01);
  noDiagonals.setTestDiagonalDeviation(false);
  TessellationProperties halved = adaptive(0.2);
  // Applies to both directions, so the straight one gets three rows instead of two.
  halved.setMinSubdivisions(1);
  // For the trough, control heights 0, 1, 0 rise 0.5 above the chord, and each halving quarters
  // that: 0.125, 0.031, 0.008. Eight pieces are the first to pass 0.01, hence 9 points in u and 2
  // in the straight direction. With at most two halvings it stays at 5. The wave is zero at its
  // middle but about 0.28 high at a quarter, so a test of the middle alone would leave it
  // undivided.
  const struct {
    const char* name;
    nqCompactSurface surface;
    TessellationProperties properties;
    int vertices;
  } cases[] = {
      {"flat spans", terrain(3, 4, flat), adaptive(0.01, 5), 4},
      {"one direction", terrain(2, 1, trough), adaptive(0.01), 9 * 2},
      {"hidden wave", terrain(3, 1, wave), adaptive(0.2), 5 * 2},
      {"hidden wave, halved at least once", terrain(3, 1, wave), halved, 5 * 3},
      {"twist", terrain(1, 1, twisted), adaptive(0.02), 5 * 5},
      {"twist unseen", terrain(1, 1, twisted), noDiagonals, 4},
      {"crease", terrain(1, 2, roof), adaptive(1e-4, 0.01), 3 * 2},
      {"maximum chord", unitSquare(), shortChords, 5 * 5},
      {"span limit", terrain(2, 1, trough), fewLevels, 5 * 2},
  };
  for (const auto& c : cases)
    EXPECT_EQ(meshOf(c.surface, c.properties)->getNumVertices(), c.vertices) << c.name;
}

// A side on the axis gives triangles that rounding turns over.
TEST(TesselateSurface, DoesNotUnfoldWhatIsALine) {
  int triangles[2];
  for (bool closed : {false, true})
    triangles[closed] = meshOf(turnedHouse(1000, closed), adaptive(10, 10))->getNumTriangles();
  // The open shape is the yardstick: closing it may add triangles, but endless division of cells
  // squashed onto the axis would more than double them.
  EXPECT_LT(triangles[1], 2 * triangles[0]);
}

// Measured sections have as many.
TEST(TesselateSurface, SectionsOfManySpansKeepAllCornersAsCurvesAndWhenExtruded) {
  constexpr int kCorners = 20'000;
  std::vector<double> knots;
  Polygon corners;
  for (int i = 0; i < kCorners; ++i) {
    knots.push_back(i);
    // Heights alternate between 0 and 1, so each inner knot is a crease, and leaving one out would
    // miss it by 1, far above the deviation of 0.1.
    corners.emplace_back(i, i % 2);
  }
  const krNQ::nqCompactSpline section = spline(1, knots, corners);
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters, breaks;
  kr::vector<int> multiplicities;
  tesselate_spline_adaptive(section, adaptive(0.1), points, parameters, breaks, multiplicities);
  EXPECT_EQ(points.size(), kCorners);

  const krNQ::NQSharedHandle<nq_spline> profile(section.toNQ());
  const auto wall = meshOf(compact(nq_srf_extr_bs(profile.get(), kZAxis, 5, 0, 1)), adaptive(0.1));
  // The extrusion is straight, so one row of corners at each end is enough.
  EXPECT_EQ(wall->getNumVertices(), 2 * kCorners);
}

// Halfway through such a span the curve crosses its chord.
TEST(TesselateSurface, SeesTheSInEachOfManySpansOfCurvesAndWalls) {
  constexpr int kSpans = 80;
  constexpr double kDeviation = 1e-3;
  std::vector<double> knots;
  Polygon steps;
  for (int i = 0; i <= kSpans; ++i) knots.push_back(i);
  // A cubic needs as many control points as spans plus three. Heights run 0, 0, 0.6, 0.6 and
  // repeat, and four such in a row make an S that is symmetric about its middle.
  for (int i = 0; i < kSpans + 3; ++i) steps.emplace_back(i, 0.6 * (i / 2 % 2));
  const krNQ::nqCompactSpline section = spline(3, knots, steps);
  const krNQ::NQSharedHandle<nq_spline> profile(section.toNQ());
  const nqCompactSurface wall = compact(nq_srf_extr_bs(profile.get(), kZAxis, 5, 0, 1));
  const auto mesh = meshOf(wall, adaptive(kDeviation));
  EXPECT_LT(largestDeviation(*mesh, wall), kDeviation);

  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters, breaks;
  kr::vector<int> multiplicities;
  tesselate_spline_adaptive(section, adaptive(kDeviation), points, parameters, breaks,
                            multiplicities);
  // The wall has two rows, and each must have as many points as the curve alone.
  EXPECT_EQ(2 * points.size(), mesh->getNumVertices());
}

// Its cells bend both ways, so that their diagonals sag more than their sides.
TEST(TesselateSurface, SeesATwistBehindABend) {
  const nqCompactSurface surface = hills(9);
  for (double deviation : {3e-3, 1e-3, 3e-4})
    EXPECT_LT(largestDeviation(*meshOf(surface, adaptive(deviation)), surface), 1.2 * deviation);
}

TEST(TesselateSurface, FixedGrids) {
  const auto folded = [](int i, int) { return i == 1; };  // smooth at the other knots
  // Smooth pieces: the fold has creases at knots 1 and 2 of 0 to 4, so three pieces of 3 samples
  // share ends and give 7. Three spans of 3 samples give 7 likewise. At knots the count of 9 is
  // ignored, and a negative count falls back to the two ends of the span.
  const struct {
    const char* name;
    nqCompactSurface surface;
    TessellationProperties properties;
    int vertices;
  } cases[] = {
      {"domain, raised", hills(1), fixed(1, 2), 4 * 4},
      {"unknown type", hills(3), fixed(9, 5), 5 * 5},
      {"smooth pieces", terrain(1, 4, folded), fixed(2, 3), 7 * 3},
      {"spans", hills(3), fixed(3, 3), 7 * 7},
      {"knots", hills(3), fixed(4, 9), 4 * 4},
      {"negative count", unitSquare(), fixed(3, -5), 2 * 2},
  };
  for (const auto& c : cases)
    EXPECT_EQ(meshOf(c.surface, c.properties)->getNumVertices(), c.vertices) << c.name;

  TessellationProperties byIsoLines = fixed(5, 0);
  byIsoLines.setChordalDeviation(0.02);
  // The same twist as in the adaptive test, so 0.02 again asks for four pieces each way.
  EXPECT_EQ(meshOf(terrain(1, 1, std::multiplies()), byIsoLines)->getNumVertices(), 5 * 5);

  const auto ball = meshOf(compact(sphere(1)), fixed(1, 9), true);
  EXPECT_EQ(ball->getNumTriangles(), 2 * 8 * 8 - 2 * 8);  // one for each cell at a pole
  // Flipping turns the normals but not the order of the corners, so the whole area counts as
  // backward.
  EXPECT_EQ(measure({ball}).backwardArea, measure({ball}).area);
}

TEST(TesselateSurface, SaysWhenNothingIsDone) {
  const CapturedOutput output(2);
  const nqCompactSurface square = unitSquare(), empty;
  const TessellationProperties off(TessellationProperties::kTessellationOff);
  EXPECT_FALSE(TesselateSurface(square, off, false).compute());
  EXPECT_THAT(output.text(), testing::HasSubstr("    0 vertices and 0 triangles\n"));
  EXPECT_FALSE(TesselateSurface(empty, adaptive(1), false).compute());

  for (const int dimension : {2, 40}) {  // as a damaged file can give
    nqCompactSurface notInSpace(1, 1, 1, 1, 0, 0, dimension, false);
    // Knot indices start at minus the degree, here -1, and the four values are 0, 0, 1, 1.
    for (int i = -1; i <= 2; ++i) notInSpace.knotsU[i] = notInSpace.knotsV[i] = i > 0;
    for (int i = 0; i < 4 * dimension; ++i) notInSpace.cvs[i] = i % 7;
    EXPECT_FALSE(TesselateSurface(notInSpace, adaptive(1), false).compute()) << dimension;
  }
}

TEST(TesselateSurface, HandsOutRecords) {
  const nqCompactSurface square = unitSquare(3);
  TessellationProperties properties = adaptive(1);
  const std::unique_ptr<FaceData> strips(createFaceData(meshOf(square, properties).get()));
  EXPECT_TRUE(strips->triangles.isEmpty());
  ASSERT_EQ(strips->triStrips.size(), 1);

  properties.setGenerateStrips(false);
  TesselateSurface tessellator(square, properties, false);
  tessellator.compute();
  FaceData data = tessellator.getSurfaceData();
  // The copy now holds both kinds, two loose triangles and a strip of four. The compact form puts
  // the triangles first, at corners 0 to 2 and 3 to 5, and the strip at 6 to 9.
  data.triStrips = strips->triStrips;
  const std::unique_ptr<CompactFaceData> compactData(createCompactFaceData(&data));
  using enum SurfaceStripInfo::Kind;
  EXPECT_EQ(compactData->infos, (kr::vector<SurfaceStripInfo>{
                                    {kTriangle, 0, 3}, {kTriangle, 3, 3}, {kTriStrip, 6, 4}}));
  SurfaceVertex vertex;
  // Corner 2 ends the first triangle, opposite the origin of the square.
  compactData->get(2, vertex);
  EXPECT_EQ(vertex.point, krLinear::PointFlt(1, 1, 3));
  EXPECT_EQ(vertex.normal, krLinear::VectorFlt(0, 0, 1));
  EXPECT_EQ(vertex.uv, krLinear::Point2(1, 1));
}

}  // namespace
}  // namespace krTess
