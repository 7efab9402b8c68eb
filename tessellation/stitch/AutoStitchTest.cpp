/*
 * Builds small shells, stitches them and judges the outcome by the length of edge left open, the
 * number of connected sets, the kernel's own check, and the area or volume of a mesh made from the
 * result. openLength and meshMeasures are the yardsticks the tests share. A tolerance of -1 leaves
 * the choice to the stitcher, which derives it from the size of the shell.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <random>

#include "krNQ/shells.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestOutput.h"
#include "tessellation/stitch/AutoStitch.h"
#include "tessellation/stitch/AutoStitchImpl.h"
#include "tessellation/stitch/TestFaces.h"

namespace krTess::test {
namespace {

// Changes the face in place and hands it back, so that it can stand inside a list of faces. It
// toggles, so a second call undoes the first.
nq_face* turned(nq_face* face) {
  face->rev = !face->rev;
  return face;
}

// A seam that is not joined counts twice, once for each face: two unit squares give 8 apart and 6
// once they share a side.
double openLength(const Shell& shell) {
  double length = 0;
  for (const nq_face* face : nqi::Ring(shell->face))
    forEachEdge(face, [&](const nq_tedge* edge) {
      if (isOpen(edge)) length += nq_len_crv(edge->crv, 0);
    });
  return length;
}

// The mesh follows curves only to within the chordal deviation, so curved shells come out near
// their exact values and need a margin.
Measures meshMeasures(const Shell& shell) {
  TessellationProperties properties(TessellationProperties::kTessellationOn);
  properties.setChordalDeviation(1e-3);
  TesselateShell tessellator(shell.get(), properties);
  tessellator.compute();
  return measure(faceMeshes(tessellator));
}

TEST(AutoStitch, SixLooseSquaresBecomeACubeAtAnyScale) {
  for (const double size : {0.01, 1.0, 1e4}) {
    // At size 1 the gap is 0.001, while the default tolerance is about 0.005 * 1.734 = 0.0087.
    // Both grow with the size, so each scale poses the same problem.
    const double far = size * 1.001;  // three of them stand off
    const krLinear::Vector x(size, 0, 0), y(0, size, 0), z(0, 0, size);
    const Shell shell =
        shellOf({parallelogram({}, x, y), parallelogram({}, y, z), parallelogram({}, x, z),
                 parallelogram({0, 0, far}, x, y), parallelogram({far, 0, 0}, y, z),
                 parallelogram({0, far, 0}, z, x)});  // the first two face inwards
    // Declared before the stitcher, which only borrows it.
    krUtil::Progress progress;
    AutoStitch stitcher(shell.get(), -1);
    stitcher.setProgress(progress);
    stitcher.perform();
    // Six squares with four sides each make 24 edges, and all of them find a partner.
    EXPECT_EQ(stitcher.getNumOpenEdges(), 24);
    EXPECT_EQ(stitcher.getNumTwinnedEdges(), 24);
    EXPECT_EQ(stitcher.getNumConnectedSets(), 1);
    EXPECT_EQ(nq_n_sh_null_twin(shell.get(), 0), 0);
    EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0);
    EXPECT_GT(progress.get(), 0.7);
    // Divided by the cube of the size, so the margin is relative. The stand-off adds at most 0.3 %
    // (1.001 cubed is 1.003).
    EXPECT_NEAR(meshMeasures(shell).volume / std::pow(size, 3), 1, 0.01) << size;
  }
}

// Corners miss each other by a little, so at the edges where the cubes touch any two sides can be
// the nearest.
TEST(AutoStitch, CubesThatTouchStayTheirOwn) {
  // The fixed seed makes the offsets repeatable from run to run.
  std::mt19937 random(1);
  std::uniform_real_distribution<double> off(-1e-4, 1e-4);
  const auto miss = [&] { return krLinear::Vector(off(random), off(random), off(random)); };
  // The cubes touch along one edge, then across a whole side, then across a side shifted by 0.3,
  // where they share a strip 0.7 wide.
  for (const krLinear::Vector& second : {krLinear::Vector(1, 1, 0), {1, 0, 0}, {1, 0.3, 0}}) {
    for (int round = 0; round < 20; ++round) {
      std::vector<nq_face*> faces;
      for (const krLinear::Vector& at : {krLinear::Vector(), second}) {
        const krLinear::Vector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
        // In each entry u x v points out of the cube, as y x x = -z does for the bottom.
        const krLinear::Vector sides[][3] = {{at, y, x},     {at, z, y},     {at, x, z},
                                             {at + z, x, y}, {at + x, y, z}, {at + y, z, x}};
        for (const auto& [corner, u, v] : sides)
          faces.push_back(
              parallelogram(krLinear::Point() + corner + miss(), u + miss(), v + miss()));
      }
      const Shell shell = shellOf(faces);
      // Corner, u and v each miss by up to 1e-4 per axis, so matching corners lie about 0.001
      // apart at most, far inside this tolerance.
      AutoStitch(shell.get(), 0.03).perform();
      // Not exactly 0, because tiny pieces at the corners may stay open.
      EXPECT_LT(openLength(shell), 0.01) << round;
      EXPECT_NEAR(meshMeasures(shell).volume, 2, 0.01) << round;
    }
  }
}

TEST(AutoStitch, JoinsJustTheSharedStretches) {
  // openLength is the sum of all perimeters less twice each shared stretch. "staggered" shares
  // 0.75, so 8 - 1.5 = 6.5. The long edge gives 202 + 4 - 2 = 204. "three along one" starts from 8
  // + 12 = 20 and loses 6 along the long side and 4 between the squares, which leaves 10.
  const struct {
    const char* name;
    std::vector<nq_face*> faces;
    double tolerance, openLength;
    int sets;
  } cases[] = {
      {"no face", {}, -1, 0, 0},
      {"a gap within the tolerance", {rectangle(0, 0), rectangle(1.005, 0)}, 0.01, 6, 1},
      {"a gap beyond it", {rectangle(0, 0), rectangle(1.02, 0)}, 0.01, 8, 2},
      {"no tolerance", {rectangle(0, 0), rectangle(1, 0)}, 0, 8, 2},
      {"not a number", {rectangle(0, 0), rectangle(1, 0)}, NAN, 6, 1},
      {"touching corners", {rectangle(0, 0), rectangle(1, 1)}, 0.01, 8, 2},
      {"staggered", {rectangle(0, 0), rectangle(1, 0.25)}, 0.01, 6.5, 1},
      {"in the middle of a long edge", {rectangle(0, 0, 100, 1), rectangle(40, 1)}, 0.01, 204, 1},
      {"three along one",
       {rectangle(2, 1), rectangle(0, 0, 3, 1), rectangle(0, 1), rectangle(1, 1)},
       0.01,
       10,
       1},
      // The short face is closer and wins its stretch; the long one keeps both rests.
      {"rivals",
       {rectangle(0, 0, 10, 1), rectangle(0, 1.005, 10, 1),
        parallelogram({2, 1, 0}, {1, 0, 0}, {0, 0, 1})},
       0.01,
       48 - 2 * 10,
       1},
  };
  for (const auto& c : cases) {
    const Shell shell = shellOf(c.faces);
    AutoStitch stitcher(shell.get(), c.tolerance);
    stitcher.perform();
    EXPECT_NEAR(openLength(shell), c.openLength, 1e-6) << c.name;
    EXPECT_EQ(stitcher.getNumConnectedSets(), c.sets) << c.name;
    if (!c.faces.empty()) {
      EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0) << c.name;
    }
  }
  // Without a shell `perform` returns before it makes any record, so the counts keep their initial
  // 0.
  AutoStitch withoutShell(nullptr, -1);
  withoutShell.perform();
  EXPECT_EQ(withoutShell.getNumFaces(), 0);
}

TEST(AutoStitch, ClosesACylinderWhereverItsCapsBegin) {
  // Moves the start of each cap's loop away from the wall's seam, in opposite directions at the
  // two ends, so the edges to be joined begin and end at different places.
  for (const double capStart : {0.0, 0.5, std::numbers::pi / 2, 3.0}) {
    const double up[3] = {0, 0, 1};
    const auto circle = [&](double z, double angle) {
      const double centre[3] = {0, 0, z}, start[3] = {std::cos(angle), std::sin(angle), z};
      return krNQ::NQSharedHandle(nq_crv_carc_ang(centre, up, 1, start, 0, 2 * M_PI, 3));
    };
    nq_face* wall = nq_face_srf(nq_srf_extr_bs(circle(0, 0)->first, up, 2, 0, 1));
    // An edge needs a curve and no twin to be open, so the side without a curve gets a copy of its
    // twin's. This needs a pass of its own: clearing twins in the same loop could lose the way to
    // the curve before it is copied.
    forEachEdge(wall, [](nq_tedge* edge) {  // opens the seam
      if (!edge->crv) edge->crv = nq_copy(edge->twin->crv);
    });
    forEachEdge(wall, [](nq_tedge* edge) { edge->twin = nullptr; });
    nq_face *bottom, *top;
    ASSERT_EQ(NQI_createPlanarTrimSurface(circle(0, capStart).get(), &bottom, 0), 0);
    ASSERT_EQ(NQI_createPlanarTrimSurface(circle(2, -capStart).get(), &top, 0), 0);
    const Shell shell = shellOf({wall, bottom, top});
    AutoStitch stitcher(shell.get(), -1);
    stitcher.perform();
    // The wall adds the other four: two rims and both sides of its seam.
    EXPECT_EQ(stitcher.getNumOpenEdges(), 8);  // each cap's loop counts as two
    // Exact comparison is fine here, since with no open edge nothing is added to the 0.
    EXPECT_EQ(openLength(shell), 0) << capStart;
    const Measures mesh = meshMeasures(shell);
    EXPECT_NEAR(mesh.volume, 2 * M_PI, 0.03) << capStart;
    EXPECT_EQ(mesh.openEdges, 0) << capStart;
  }
}

// Each ring is a long arc and a short one, and the long ones share two stretches.
TEST(AutoStitch, JoinsPipesWhoseLongPiecesLieOppositeEachOther) {
  const double up[3] = {0, 0, 1};
  const auto wall = [&](double z, double start, double angle) {
    const double centre[3] = {0, 0, z}, from[3] = {std::cos(start), std::sin(start), z};
    const krNQ::NQSharedHandle arc(nq_crv_carc_ang(centre, up, 1, from, 0, angle, 3));
    return nq_face_srf(nq_srf_extr_bs(arc->first, up, 1, 0, 1));
  };
  // At 0.8 the upper long arc runs from 144 to 414 degrees and the lower one from 0 to 270, so
  // they share 144 to 270 and 0 to 54.
  for (const double turn : {0.5, 0.8, 1.0, 1.3}) {
    const double start = turn * M_PI;
    const Shell shell =
        shellOf({wall(0, 0, 1.5 * M_PI), wall(0, 1.5 * M_PI, 0.5 * M_PI),
                 wall(1, start, 1.5 * M_PI), wall(1, start - 0.5 * M_PI, 0.5 * M_PI)});
    AutoStitch(shell.get(), -1).perform();
    // Only the outer rims at the bottom and the top remain, 2 pi each. The area is the
    // circumference of 2 pi times the height of 2, which is the same number.
    EXPECT_NEAR(openLength(shell), 4 * M_PI, 1e-6) << turn;
    EXPECT_NEAR(meshMeasures(shell).area, 4 * M_PI, 0.02) << turn;
  }
}

TEST(AutoStitch, MergesAShortEdgeIntoTheOneItContinues) {
  // A division a tenth from either end is undone and leaves the square's four edges; one at 0.3
  // stays and makes five.
  for (const auto& [share, edges] : {std::pair(0.1, 4), {0.9, 4}, {0.3, 5}}) {
    const Shell shell = shellOf({rectangle(0, 0)});
    nq_tedge* edge = shell->face->bnd->te;
    double domain[2], point[3];
    nq_domain(edge->crv, domain);
    // The share is taken of the curve's own domain, which need not run from 0 to 1.
    const double t = std::lerp(domain[0], domain[1], share);
    nq_eval1_0(t, edge->crv, point);
    nq_te_div_at_pt(t, edge, point);
    AutoStitch stitcher(shell.get(), -1);
    stitcher.perform();
    EXPECT_EQ(stitcher.getNumOpenEdges(), edges) << share;
    EXPECT_NEAR(meshMeasures(shell).area, 1, 1e-6);
  }
}

TEST(AutoStitch, TurnsTheMinorityOver) {
  const Shell shell = shellOf({rectangle(0, 0), turned(rectangle(1, 0)), turned(rectangle(2, 0))});
  AutoStitch(shell.get(), -1).perform();
  // Two of the three faces were turned beforehand, so the first one has to follow them.
  for (const nq_face* face : nqi::Ring(shell->face)) EXPECT_TRUE(face->rev);
}

TEST(AutoStitch, PreservedNormalsPartFacesThatDisagree) {
  for (const bool twinnedBefore : {false, true}) {
    const Shell shell = shellOf({rectangle(0, 0), rectangle(1, 0)});
    // Gives the squares a twinned edge first, so that turning one afterwards makes neighbours
    // disagree that are already joined.
    if (twinnedBefore) AutoStitch(shell.get(), -1).perform();
    turned(shell->face);
    CapturedOutput output(0);
    AutoStitch stitcher(shell.get(), -1);
    stitcher.setPreserveSurfaceNormal(true);
    stitcher.perform();
    EXPECT_EQ(stitcher.getNumUntwinnedEdges(), 1);
    EXPECT_NE(stitcher.getSetNum(0), stitcher.getSetNum(1));
    EXPECT_TRUE(shell->face->rev && !shell->face->next->rev);
    // Both full perimeters are open, so a twin from the earlier run has been parted too.
    EXPECT_NEAR(openLength(shell), 8, 1e-9);
    EXPECT_TRUE(output.text().starts_with("Autostitch: 1 edges which were candidates"));
  }
}

TEST(AutoStitch, CutsAMoebiusStripOnce) {
  constexpr int kFaces = 9;
  // The rung makes half a turn on its way round. Rung 0 goes from x = 4 to x = 6 and rung 9 from 6
  // to 4 at the same place, so the last face meets the first one the wrong way round.
  const auto rung = [](int i) {
    const double a = 2 * M_PI * i / kFaces, out = std::cos(a / 2), up = std::sin(a / 2);
    const double from[3] = {(5 - out) * std::cos(a), (5 - out) * std::sin(a), -up};
    const double to[3] = {(5 + out) * std::cos(a), (5 + out) * std::sin(a), up};
    return krNQ::NQSharedHandle(nq_bs_line_2pt(from, to, 3));
  };
  std::vector<nq_face*> faces;
  for (int i = 0; i < kFaces; ++i)
    faces.push_back(nq_face_srf(nq_srf_rule(rung(i).get(), rung(i + 1).get(), 0, 1, 1)));
  const Shell shell = shellOf(faces);
  AutoStitch stitcher(shell.get(), 0.01);
  stitcher.perform();
  // However the faces are turned, one joint of the ring disagrees. The other eight still hold all
  // nine faces in one set.
  EXPECT_EQ(stitcher.getNumUntwinnedEdges(), 1);
  EXPECT_EQ(stitcher.getNumConnectedSets(), 1);
  // Two rim edges per face, and both sides of the joint that was given up: 18 + 2 = 20.
  EXPECT_EQ(nq_n_sh_null_twin(shell.get(), 0), 2 * kFaces + 2);
}

TEST(AutoStitch, ClosedBodiesAreOnlyNumbered) {
  const double centre[3] = {};
  const Shell shell = shellOf(
      {nq_face_srf(nq_srf_sph(centre, 1, nullptr)), nq_face_srf(nq_srf_sph(centre, 2, nullptr))});
  AutoStitch stitcher(shell.get(), -1);
  stitcher.perform();
  EXPECT_EQ(stitcher.getNumOpenEdges(), 0);
  EXPECT_EQ(stitcher.getNumConnectedSets(), 2);
  // Sets are numbered from 0, so the second sphere is set 1.
  EXPECT_EQ(stitcher.getSetNum(1), 1);
}

}  // namespace
}  // namespace krTess::test
