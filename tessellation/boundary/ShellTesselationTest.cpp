/*
 * Builds small shells, runs compute on them and checks the resulting boundaries. The first two
 * tests join sides that trace the same line at different speeds and compare each sample with its
 * twin. The others cover classification, projection, insertion of samples with and without a mesh
 * region, and the text written for diagnosis.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "krLinear/operations.h"
#include "krNQ/shells.h"
#include "tessellation/TestOutput.h"
#include "tessellation/TestShells.h"
#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/mesh/tessMeshRegion.h"

namespace krTess {
namespace {

using namespace test;

// Both faces have the same line as an edge, but one runs along it ever faster.
TEST(ShellTesselation, TwinsMeetAlthoughTheirPaceDiffers) {
  ShellBuilder builder;
  const auto addSide = [&](const Polygon& controlPoints) {
    nq_face* face = builder.addFace(hills().toNQ());
    const std::vector<double> knots = {0, 1, 2, 3, 4, 5, 6};
    return builder.addLoop(face, {spline(1, knots, controlPoints, 2).toNQ()})[0];
  };
  // Both sides cover x from 0 to 1 at y = 0.3, but at parameter 3 the even one is at 3/6 = 0.5 and
  // the uneven one at 9/36 = 0.25. Equal parameters therefore do not mean equal points.
  Polygon even, uneven;
  for (int i = 0; i <= 6; ++i)
    even.push_back({i / 6.0, 0.3}), uneven.push_back({i * i / 36.0, 0.3});
  nq_tedge* first = addSide(even);
  builder.join(first, addSide(uneven), false);

  ShellTesselation model(builder.shell.get(), adaptive(0.01));
  model.compute();
  const auto& samples = model.getFace(0).getBoundary(0).getEdges()[0]->getSamples();
  int matched = 0;
  for (const BoundarySample& sample : samples) {
    ASSERT_EQ(sample->getVertex(), sample->getTwin()->getVertex());
    // Positions are compared closely just at whole parameters, which are the knots of the line.
    // Samples in between only have to share their vertex.
    if (sample->getParameter() != std::round(sample->getParameter())) continue;
    EXPECT_NEAR(sample->uv().x, sample->getTwin()->uv().x, 1e-6);
    ++matched;
  }
  // Keeps the test from passing without having compared anything; there are seven knots.
  EXPECT_GE(matched, 4);
}

// One side starts with a tiny, very fast step backwards, so that only lengths can be matched.
TEST(ShellTesselation, TwinsMeetAlthoughOneBeginsWithAJerk) {
  const CapturedOutput output(2);
  ShellBuilder builder;
  const auto addSide = [&](int degree, const std::vector<double>& knots,
                           const Polygon& controlPoints) {
    return builder.addLoop(builder.addFace(hills().toNQ()),
                           {spline(degree, knots, controlPoints, 2).toNQ()})[0];
  };
  nq_tedge* even =
      addSide(1, {0, 1, 2, 3, 4}, {{0, 0.3}, {0.25, 0.3}, {0.5, 0.3}, {0.75, 0.3}, {1, 0.3}});
  // The curve goes back from x = 1e-4 to 0 within a first span of 1e-7, so it starts at a speed of
  // about 2 * 1e-4 / 1e-7 = 2000 in x, against 0.25 on the even side.
  const Polygon jerky = {{1e-4, 0.3}, {0, 0.3}, {0.25, 0.3}, {0.7, 0.3}, {1, 0.3}};
  builder.join(even, addSide(2, {0, 1e-7, 1, 4}, jerky), false);

  ShellTesselation model(builder.shell.get(), adaptive(0.01));
  model.compute();
  // Shows that the fallback was really taken, which explains the wide tolerance below.
  EXPECT_THAT(output.text(), testing::HasSubstr("loose approximation"));
  for (const BoundarySample& sample : model.getFace(0).getBoundary(0).getEdges()[0]->getSamples())
    EXPECT_NEAR(sample->uv().x, sample->getTwin()->uv().x, 0.05);
}

TEST(ShellTesselation, ClassifiesAndTakesInsertedSamples) {
  const Shell plate = drilledPlate(0.2, 0.3);
  krNQ::nqCleanupShell(plate.get());
  ShellTesselation model(plate.get(), adaptive(0.001));
  model.compute();
  ShellFaceTesselation& top = model.getFace(0);
  EXPECT_EQ(top.classifyPoint({0.1, 0.1}), SurfaceSample::kInside);
  // The middle of the plate lies in the hole, so it is outside the face although the outer loop
  // surrounds it.
  EXPECT_EQ(top.classifyPoint({0.5, 0.5}), SurfaceSample::kOutside);
  // A distance of 5e-7 from the lower side still counts as on the boundary.
  EXPECT_EQ(top.classifyPoint({0.5, 5e-7}), SurfaceSample::kOnBoundary);
  // The four boxes give the four possible answers: clear of the loops, cut by the hole, within the
  // hole, and around the hole.
  EXPECT_EQ(top.classifyBox({{0.1, 0.1}, {0.2, 0.2}}), kBoxInside);
  EXPECT_EQ(top.classifyBox({{0.1, 0.1}, {0.5, 0.5}}), kBoxCrossesLoop);
  EXPECT_EQ(top.classifyBox({{0.4, 0.4}, {0.6, 0.6}}), kBoxOutside);
  EXPECT_EQ(top.classifyBox({{0.1, 0.1}, {0.9, 0.9}}), kBoxContainsLoop);
  // The height of 5 above the plate must not affect the result.
  EXPECT_LT(distance(top.projectPoint({0.1, 0.7, 5}), krLinear::Point2(0.1, 0.7)), 1e-9);

  ShellBoundaryTesselation& hole = top.getBoundary(1);
  BoundaryUVPoint *previous = hole.getPoints()[2].get(), *next = hole.getPoints()[3].get();
  // A quarter of the way along one side has to be a quarter of the way along the twin too.
  const BoundaryUVPoint* sample =
      hole.insertSampleAtUV(interpolate(previous->uv(), next->uv(), 0.25), next);
  EXPECT_LT(distance(sample->getTwin()->uv(),
                     interpolate(previous->getTwin()->uv(), next->getTwin()->uv(), 0.25)),
            1e-12);
  EXPECT_EQ(hole.getPointGroup().getRunFirst(1), 8);
  // At the place of an existing sample no second one is made; the existing one is returned.
  EXPECT_EQ(hole.insertSampleAtUV(next->uv(), next), next);
  previous->getOwner()->setImprintable(false);
  // An edge that is not imprintable refuses the new sample, and the caller gets null.
  EXPECT_EQ(hole.insertSampleAtUV(combine(sample->uv(), next->uv()), next), nullptr);
}

TEST(ShellTesselation, ANeighboursSampleDividesTheEdgeOfARegion) {
  const Shell shell = pillow([] { return std::vector(1, sidesOf(kWholeSquare)); });
  ShellTesselation model(shell.get(), adaptive(0.01));
  model.compute();
  ShellBoundaryTesselation &loop = model.getFace(0).getBoundary(0),
                           &neighbour = model.getFace(1).getBoundary(0);
  kr::vector<tessMeshCorner> corners;
  for (const BoundarySample& sample : loop.getPoints())
    corners.append({sample->getVertex(), sample->getVertexUV(), sample->getVertexNormal()});
  // The loop's points repeat the first one at the end, and a face must not have the same corner
  // twice.
  corners.eraseBack();
  tessMeshRegion region;
  const FaceRef face = region.createFace(corners);
  // Set before the insertion, so that the new sample reaches the mesh as well.
  model.getFace(0).setRegion(&region);

  // Held by value, because the insertion changes the list they come from.
  const BoundarySample from = neighbour.getPoints()[0], to = neighbour.getPoints()[1];
  const BoundaryUVPoint* mirror =
      neighbour.insertSampleAtUV(combine(from->uv(), to->uv()), to.get())->getTwin();
  // The sample went into the neighbour, yet its twin on this side must have become a corner of the
  // mesh face.
  EXPECT_TRUE(mirror->isEdge() && face->hasVertexUV(mirror->getVertexUV()));
  loop.markBoundaryEdges();
  for (const tessMeshEdge* edge : face->edges()) EXPECT_TRUE(edge->isOnBoundary());
}

TEST(ShellTesselation, DumpsItsBoundaries) {
  const Shell shell = pillow([] { return std::vector(1, sidesOf(kWholeSquare)); });
  ShellTesselation model(shell.get(), adaptive(0.01));
  model.compute();
  const krOS::TestFolder folder;
  const std::filesystem::path before = std::filesystem::current_path();
  // The dump goes to the current folder, so the test moves to a temporary one and returns before
  // it checks anything.
  std::filesystem::current_path(krOS::systemPath(folder.path()).asChar());
  model.dumpBoundaries();
  std::filesystem::current_path(before);
  // A square has four corners, and its closed list five points. The pointer differs from run to
  // run, so only its form is matched.
  EXPECT_THAT(krOS::readFile(folder.path(u"tess_boundary_1_2d.tt")),
              testing::ContainsRegex("size . 5 .\n.*\n1.000000 0.000000 0 1 ; xyz: 1.00 0.00 0.00 "
                                     "t:0.0000 bndPtr: 0x[0-9A-F]+ .* imprint:0 refine:0\n"));
  EXPECT_FALSE(krOS::readFile(folder.path(u"tess_face_twins.nq")).empty());
}

}  // namespace
}  // namespace krTess
