/*
 * Tessellates shells made by the test helpers and measures the meshes: open edges, area, volume,
 * triangles turned over and distance from the surface. Expected numbers mostly follow from the
 * geometry of the shape. Tests that need just the result call tessellate; those on recompute,
 * fixed grids and edge meshes keep a TesselateShell of their own, and two drive tessFaceTesselator
 * on a single face. Faces are addressed by their order in the shell, where face->prev of the first
 * one is the last.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <numbers>
#include <random>
#include <thread>

#include "krNQ/Owned.h"
#include "tessellation/TesselateShell.h"
#include "tessellation/TestMeasures.h"
#include "tessellation/TestOutput.h"
#include "tessellation/TestShells.h"
#include "tessellation/mesh/tessMeshVertex.h"
#include "tessellation/shell/TesselationMetrics.h"
#include "tessellation/shell/tessFaceTesselator.h"

namespace krTess {
namespace {

using namespace test;
using testing::HasSubstr;
using Loops = std::vector<std::vector<nq_spline*>>;

// The tessellator is gone on return, while the shell stays with the caller. One shell can
// therefore be tessellated several times with different properties.
Meshes tessellate(const Shell& shell, const TessellationProperties& properties) {
  TesselateShell tessellator(shell.get(), properties);
  EXPECT_TRUE(tessellator.compute());
  return faceMeshes(tessellator);
}

Shell shellOf(nq_surface* surface) { return nq_sh_face(nq_face_srf(surface)); }

Shell scaled(Shell shell, double factor) {
  nq_scale(shell.get(), kOrigin, factor);
  return shell;
}

TEST(TesselateShell, SolidsAreClosedAndWithinTheDeviation) {
  // The plate is a unit square, 0.2 thick, with a hole of radius 0.3. Top and bottom together have
  // 2 * (1 - 0.09 pi), which is ten times the volume; the four sides add 4 * 0.2 = 0.8 and the
  // wall of the hole adds 2 pi * 0.3 * 0.2 = 0.12 pi.
  const double plateVolume = 0.2 * (1 - kPi * 0.09),
               plateArea = 10 * plateVolume + 0.8 + 0.12 * kPi;
  const struct {
    const char* name;
    Shell shell;
    double size, area, volume;
  } cases[] = {
      {"plate", drilledPlate(0.2, 0.3), 1, plateArea, plateVolume},
      {"small plate", scaled(drilledPlate(0.2, 0.3), 1e-3), 1e-3, plateArea, plateVolume},
      {"large plate", scaled(drilledPlate(0.2, 0.3), 1e5), 1e5, plateArea, plateVolume},
      {"poles and seam", shellOf(sphere(1)), 1, 4 * kPi, 4 * kPi / 3},
      {"two seams", shellOf(torus(1, 0.5)), 1, 2 * kPi * kPi, kPi * kPi / 2},
  };
  // Taken before the first tessellation and compared after the last: each mesh vertex allocated in
  // between must have been freed.
  const int vertices = tessMeshVertex::numAllocated();
  for (const auto& c : cases) {
    for (double share : {0.05, 0.002}) {
      SCOPED_TRACE(testing::Message() << c.name << ", " << share);
      const Meshes meshes = tessellate(c.shell, adaptive(share * c.size));
      const Measures m = measure(meshes);
      EXPECT_EQ(m.emptyMeshes, 0);
      EXPECT_EQ(m.openEdges, 0);
      EXPECT_EQ(m.backwardArea, 0);
      // Dividing by the square of the size, and by its cube for the volume, lets one set of
      // expected values serve plates from 1e-3 to 1e5.
      EXPECT_NEAR(m.area / (c.size * c.size), c.area, 3 * share * c.area);
      // A surface that is off by the deviation everywhere changes the volume by about deviation
      // times area, which gives this tolerance.
      EXPECT_NEAR(m.volume / (c.size * c.size * c.size), c.volume, share * c.area);
      const nq_face* face = c.shell->face;
      for (const auto& mesh : meshes) {
        // Twice the deviation, because only the sides of triangles keep to it and their middles
        // may lie farther off.
        EXPECT_LT(largestDeviation(*mesh, krNQ::nqCompactSurface(face->srf)), 2 * share * c.size);
        EXPECT_GT(mesh->getNumTriStrips(), 0);
        // Meshes come in the order of the shell's faces, so stepping along keeps face and mesh
        // paired.
        face = face->next;
      }
    }
  }
  EXPECT_EQ(tessMeshVertex::numAllocated(), vertices);
}

// Its cells are long and narrow, and the rows differ in how often they are divided.
TEST(TesselateShell, AThinRingHasNoTriangleTurnedOver) {
  const Measures m = measure(tessellate(shellOf(torus(1, 0.03)), adaptive(0.05, 5)));
  EXPECT_EQ(m.backwardArea, 0);
  EXPECT_EQ(m.openEdges, 0);
}

TEST(TesselateShell, AVaseWithAWaistIsSmoothWithFewTriangles) {
  const krNQ::NQSharedHandle<nq_spline> profile(
      spline(3, {0, 1, 2}, {{60, 0}, {60, 30}, {40, 60}, {70, 90}, {50, 120}}).toNQ());
  const double yAxis[] = {0, 1, 0};
  int error;
  const Shell vase =
      shellOf(nq_srf_rev_seg_fit(profile.get(), kOrigin, yAxis, 0, 2 * kPi, 0, 0, &error));
  const Measures m = measure(tessellate(vase, adaptive(0.1)));
  // The tolerance is a thousandth of the area. The limit on triangles below keeps that from being
  // reached by sheer refinement.
  EXPECT_NEAR(m.area, 44047, 44);
  EXPECT_EQ(m.backwardArea, 0);
  EXPECT_LT(m.triangles, 6000);
}

// Along the rulings from the ends of the oval's axes nothing turns; between them the wall twists.
TEST(TesselateShell, ADuctFromOvalToRoundIsFollowedWhereItTwists) {
  const double longAxis[] = {400, 0, 0}, shortAxis[] = {0, 100, 0};
  const double top[] = {0, 0, 300}, start[] = {157.5, 0, 300};
  const krNQ::OwnedSpline oval(nq_bs_ell(kOrigin, longAxis, shortAxis, 0, 2 * kPi, 3, nullptr)),
      round(nq_bs_carc_ang(top, kZAxis, 157.5, start, 0, 2 * kPi, 3));
  const Shell duct = shellOf(nq_srf_rule(oval, round, 0, 1, 1));
  // The tolerance of 20 is about 0.005 percent of the area.
  EXPECT_NEAR(measure(tessellate(duct, adaptive(0.1, 1))).area, 421005, 20);
}

// As a rectangle has it that is turned about one of its sides.
TEST(TesselateShell, AWallWithoutAreaTakesNoTriangles) {
  // Start and end are 110 and 1230 times the axis, so save for rounding the line lies on the axis
  // it is revolved about, and the wall it sweeps has no area.
  const double axis[] = {0.1, -0.7, 0.3}, start[] = {11, -77, 33}, end[] = {123, -861, 369};
  const krNQ::OwnedSpline side(nq_bs_line_2pt(start, end, 3));
  nq_surface* wall = nullptr;
  ASSERT_EQ(NQI_createSurfaceRevolution(side, kOrigin, axis, 0, 2 * kPi, 1e-6, 3, 0, 1, &wall), 0);
  EXPECT_EQ(measure(tessellate(shellOf(wall), adaptive(1, 10))).triangles, 0);

  // Two lines that part in their last twentieth.
  const krNQ::OwnedSpline lines[] = {
      krNQ::OwnedSpline(nq_bld_bs(3, nullptr, nullptr, 0, 1, 20, 0)),
      krNQ::OwnedSpline(nq_bld_bs(3, nullptr, nullptr, 0, 1, 20, 0))};
  for (const krNQ::OwnedSpline& line : lines) {
    int i = 0;
    // Spaces the points one apart along x, the same for both lines, so that they coincide to begin
    // with.
    for (nq_cnd* node = line->first; node; node = node->next) node->crd[0] = i++;
  }
  // Lifts just the last point of the second line. Between the lines there is then a single
  // triangle of base 1 and height 1, hence the area of 0.5; the rest of the fin is flattened to
  // nothing.
  lines[1]->end->crd[1] = 1;
  const Shell fin = shellOf(nq_srf_rule(lines[0], lines[1], 0, 1, 1));
  EXPECT_NEAR(measure(tessellate(fin, adaptive(0.01, 10))).area, 0.5, 1e-6);
}

TEST(TesselateShell, KeepsTheDeviationUnlessALimitSaysOtherwise) {
  const krNQ::nqCompactSurface surface = hills(9);
  const Shell shell = shellOf(surface.toNQ());
  TessellationProperties properties = adaptive(1e-3);
  // Leaves room for the middles of triangles, which may lie a third beyond the deviation: 1.33e-3
  // here.
  EXPECT_LT(largestDeviation(*tessellate(shell, properties)[0], surface), 1.4e-3);

  properties = adaptive(1e-6);
  properties.setMaxSpanSubdivisions(1);
  // The limit wins over the deviation: with one subdivision of a span the grid ends at 18 cells,
  // or 19 vertices, to a side, however small a deviation is asked for.
  EXPECT_EQ(tessellate(shell, properties)[0]->getNumVertices(), 19 * 19);
}

// Where the cells' lines meet the border, its vertices lie on chords and not on the surface.
TEST(TesselateShell, KeepsTheDeviationBesideTheBorder) {
  const krNQ::nqCompactSurface surface = hills(2);
  const Shell shell = shellOf(surface.toNQ());
  // Just a tenth above the deviation, so tighter than the third that the middles of triangles are
  // otherwise granted.
  EXPECT_LT(largestDeviation(*tessellate(shell, adaptive(2e-4))[0], surface), 2.2e-4);
}

// The lines of the surface's cells meet the slanting edge at a few degrees.
TEST(TesselateShell, ALongRoundWallCutAtASlantKeepsTheDeviationWithFewTriangles) {
  constexpr int kSpans = 512;
  constexpr double kLength = 200;
  const krNQ::NQSharedHandle<nq_spline> ring(circle({0, 0}, 5, 3));
  double domain[2];
  nq_domain(ring.get(), domain);
  std::vector<double> knots;
  Polygon slant;
  for (int i = 0; i <= kSpans; ++i) {
    const double share = double(i) / kSpans;
    knots.push_back(share);
    // Runs from the end of the domain back to its start, while the height climbs from 0 to the
    // whole length and returns to 0. Both ends thus meet the bottom line, and the two close the
    // loop.
    slant.emplace_back(std::lerp(domain[1], domain[0], share), (1 - std::cos(2 * kPi * share)) / 2);
  }
  ShellBuilder builder;
  nq_face* wall = builder.addFace(nq_srf_extr_bs(ring.get(), kZAxis, kLength, 0, 1));
  const double corners[][2] = {{domain[0], 0}, {domain[1], 0}};
  builder.addLoop(
      wall, {nq_bs_line_t2pt(0, 1, corners[0], corners[1], 2), spline(1, knots, slant, 2).toNQ()});
  for (double deviation : {0.1, 0.01, 0.001}) {
    const auto mesh = tessellate(builder.shell, adaptive(deviation))[0];
    EXPECT_LT(largestDeviation(*mesh, krNQ::nqCompactSurface(wall->srf)), 1.01 * deviation);
    // The sag of a chord grows with the square of its length, so the number of chords needed grows
    // with the inverse root of the deviation. The limit follows that: 4000 triangles at 0.01 and
    // about 12650 at 0.001.
    EXPECT_LT(mesh->getNumTriangles(), 400 / std::sqrt(deviation));
  }
}

// Its border is bent in the plane of the lid: three points of it could be a triangle of both.
TEST(TesselateShell, AWallAndTheSlantingLidOnItShareNoTriangle) {
  constexpr double kLength = 20;
  const krNQ::NQSharedHandle<nq_spline> profile(
      spline(2, {0, 1}, {{0, 0}, {0, .5}, {1, 1}}).toNQ());
  ShellBuilder builder;
  nq_face* wall = builder.addFace(nq_srf_extr_bs(profile.get(), kZAxis, kLength, 0, 1));
  // The height equals the grid index in x, which makes the lid the plane z = x.
  nq_face* lid = builder.addFace(terrain(1, 1, [](int i, int) { return i; }).toNQ());
  const double corners[][2] = {{0, 0}, {1, 1}, {1, 1 / kLength}, {0, 1}};
  const auto lidEdges =
      builder.addLoop(lid, {nq_bs_line_t2pt(0, 1, corners[0], corners[1], 2),
                            spline(2, {0, 1}, {{1, 1}, {0, .5}, {0, 0}}, 2).toNQ()});
  // At parameter t the first edge has the height 20 * t * t / 20 = t * t, and the profile there
  // has x = t * t as well. The edge therefore runs in the plane z = x of the lid.
  const auto wallEdges =
      builder.addLoop(wall, {spline(2, {0, 1}, {{0, 0}, {.5, 0}, {1, 1 / kLength}}, 2).toNQ(),
                             nq_bs_line_t2pt(0, 1, corners[2], corners[1], 2),
                             nq_bs_line_t2pt(0, 1, corners[1], corners[3], 2),
                             nq_bs_line_t2pt(0, 1, corners[3], corners[0], 2)});
  // The flag is true because the two edges run opposite ways: the lid's comes back from (1, 1) to
  // the origin, the wall's starts there. Tests that join edges of the same direction pass false.
  builder.join(lidEdges[1], wallEdges[0], true);
  for (double degrees : {5, 10, 20})
    for (double deviation : {1e-1, 1e-2, 1e-3, 1e-4})
      EXPECT_EQ(measure(tessellate(builder.shell, adaptive(deviation, degrees))).doubledSides, 0)
          << deviation << ", " << degrees;
}

TEST(TesselateShell, PartsOfACreasedWallKeepItsArea) {
  const std::vector<krLinear::Point2> profile{{0, 0}, {10, 50}, {25, 10}, {40, 40}};
  double length = 0;
  for (size_t i = 1; i < profile.size(); ++i) length += distance(profile[i - 1], profile[i]);
  const krNQ::NQSharedHandle<nq_spline> folded(spline(1, {0, 1, 2, 3}, profile).toNQ());
  const Shell shell = shellOf(nq_srf_extr_bs(folded.get(), kZAxis, 10, 0, 1));
  // The cut goes from one end of the profile to the other and crosses the creases at parameters 1
  // and 2, so both parts have the creases within them and not just on their border.
  const double start[] = {0, 0.1}, end[] = {3, 0.9};
  const krNQ::OwnedCurve cut(nq_crv_line_2pt(start, end, 2));
  int added = 0, e1, e2;
  ASSERT_EQ(nq_f_split_t(shell->face, nullptr, cut, 0, 1e-4, 0, &added, &e1, &e2), 0);
  EXPECT_EQ(added, 1);
  // Splitting neither adds nor removes surface, so both faces together still have the length of
  // the profile times the height of 10.
  EXPECT_NEAR(measure(tessellate(shell, adaptive(0.01, 5))).area, 10 * length, 1e-3);
}

// The lid rests on one side and gapes at the three others, which are one edge. On the lid that may
// turn its corners at other parameters than on the wall.
TEST(TesselateShell, AWallAndTheLeaningLidOnItKeepTheirCorners) {
  constexpr double kGap = 0.01, kHeight = 3, kAxis[] = {1, 2, 3};
  const Polygon outline = {{1, 0}, {1, 1}, {0, 1}, {0, 0}};
  const krNQ::NQSharedHandle<nq_spline> profile(spline(1, {0, 1, 2, 3}, outline).toNQ());
  // The lowest bit decides which face is added first, the next one whether the lid turns its
  // corners at 1.1 and 1.9 instead of 1 and 2. All four combinations come round every four rounds,
  // while the rotation goes on.
  for (int i = 0; i < 96; ++i) {
    const bool isLidFirst = i & 1;
    const double delay = i & 2 ? 0.1 : 0;
    ShellBuilder builder;
    nq_face *lid = nullptr, *wall = nullptr;
    for (bool isLid : {isLidFirst, !isLidFirst}) {
      if (isLid)
        lid = builder.addFace(terrain(1, 1, [](int, int y) { return kGap * y; }).toNQ());
      else
        wall = builder.addFace(nq_srf_extr_bs(profile.get(), kZAxis, -kHeight, 0, 1));
    }
    const auto lidEdges =
        builder.addLoop(lid, {spline(1, {0, 1 + delay, 2 - delay, 3}, outline, 2).toNQ(),
                              spline(1, {0, 1}, {{0, 0}, {1, 0}}, 2).toNQ()});
    const auto rim = builder.addLoop(
        wall, {spline(1, {0, 1, 2, 3}, {{0, 0}, {1, 0}, {2, 0}, {3, 0}}, 2).toNQ(),
               spline(1, {0, 1, 2, 3}, {{3, 0}, {3, 1}, {0, 1}, {0, 0}}, 2).toNQ()});
    builder.join(rim[0], lidEdges[0], false);
    nq_rotate(builder.shell.get(), kOrigin, kAxis, 5 * i);  // is rounded in many ways
    const double area = measure(tessellate(builder.shell, adaptive(1e-4))).area;
    // Three walls of 1 by 3 and a lid of 1 make 10. The tolerance is about the gap times a side of
    // 1, since the joined edge has one set of points for two borders that are up to the gap apart.
    EXPECT_NEAR(area, 3 * kHeight + 1, 1.1 * kGap) << i;
  }
}

// Keel and stem lie in the plane between the two sides, which could both have a triangle there.
TEST(TesselateShell, TheSidesOfASharpBowShareNoTriangle) {
  for (double breadth : {0.3, 0.03, 0.003}) {
    for (int foot = 0; foot < 4; ++foot) {  // the corner between keel and stem
      ShellBuilder builder;
      const auto addSide = [&](double y) {
        // This corner alone is lifted out of the plane, to opposite sides for port and starboard.
        // The foot and its two neighbours stay in it, so if both faces were cut along the diagonal
        // between those neighbours, they would share that triangle.
        const int i = foot == 0 || foot == 3, j = foot < 2;  // the corner across from it
        const auto height = [=](int u, int v) { return u == i && v == j ? y : 0; };
        return builder.addLoop(builder.addFace(terrain(1, 1, height).toNQ(), y < 0),
                               sidesOf(kWholeSquare));
      };
      const auto port = addSide(breadth), starboard = addSide(-breadth);
      // The two edges that meet at the foot are the one starting there and the one before it, such
      // as 0 and 3 for foot 0.
      for (int edge : {foot, (foot + 3) % 4}) builder.join(port[edge], starboard[edge], false);
      EXPECT_EQ(measure(tessellate(builder.shell, adaptive(1))).doubledSides, 0)
          << breadth << ", " << foot;
    }
  }
}

TEST(TesselateShell, ALoneTriangleFacesUpWhicheverWayItsLoopRuns) {
  // The same three corners, first counter-clockwise and then clockwise.
  for (const Polygon& corners :
       {Polygon{{0, 0}, {1, 0}, {0, 1}}, Polygon{{0, 0}, {0, 1}, {1, 0}}}) {
    ShellBuilder builder;
    builder.addLoop(builder.addFace(unitSquare().toNQ()), sidesOf(corners));
    const Measures m = measure(tessellate(builder.shell, adaptive(0.01)));
    EXPECT_EQ(m.triangles, 1);
    EXPECT_EQ(m.backwardArea, 0);
  }
}

TEST(TesselateShell, ACornerWithoutANormalGetsThatOfItsTriangles) {
  krNQ::nqCompactSurface surface = unitSquare();
  // Moves the corner from (0, 0) to (0.5, 0.5), onto the line from (1, 0) to (0, 1). The two
  // directions along the surface are then opposite there and their cross product vanishes, so the
  // surface itself yields no normal.
  surface.cvs[0] = surface.cvs[1] = 0.5;  // its two sides run on in one line
  for (bool reversed : {false, true}) {
    ShellBuilder builder;
    builder.addLoop(builder.addFace(surface.toNQ(), reversed), sidesOf(kWholeSquare));
    const auto mesh = tessellate(builder.shell, adaptive(0.01))[0];
    // The surface is still flat, so every vertex, the odd corner included, must have the normal of
    // the plane, turned round for a reversed face.
    for (int i = 0; i < mesh->getNumVertices(); ++i)
      EXPECT_FLOAT_EQ(mesh->getNormals()[i].z, reversed ? -1 : 1);
  }
}

TEST(TesselateShell, FixedGridsCloseToo) {
  const Shell plate = drilledPlate(0.2, 0.3);
  for (int type = 1; type <= 5; ++type) {
    for (bool isSurface : {false, true}) {
      TesselateShell tessellator(plate.get(), fixed(type, 7));
      // Has to come before compute, as it decides whether the edges follow the fixed grid too. The
      // faces must fit together either way.
      if (isSurface) tessellator.setIsSurface();
      tessellator.compute();
      const Measures m = measure(faceMeshes(tessellator));
      EXPECT_EQ(m.openEdges + m.emptyMeshes, 0) << type;
      if (type != 1) continue;
      // Seven by seven on a side; the straight edge has as many only through imprinting.
      EXPECT_EQ(tessellator.getMesh(2, false)->getNumVertices(), 49);
      const auto hole = tessellator.getMesh(plate->face->bnd->next->te, false);
      EXPECT_EQ(hole->getNumLineStrips(), 1);
      // The rim of the hole is one closed edge, so its strip has to end in exactly the point where
      // it began.
      EXPECT_EQ(hole->getVertices()[0], hole->getVertices()[hole->getNumVertices() - 1]);
    }
  }
}

TEST(TesselateShell, AwkwardLoopsLeaveNoCrack) {
  const auto withHole = [](Polygon hole) {
    return [=] { return Loops{sidesOf(kWholeSquare), sidesOf(hole)}; };
  };
  const auto outline = [](Polygon corners) { return [=] { return Loops{sidesOf(corners)}; }; };
  const auto arc = [](const Polygon& points, const std::vector<double>& knots) {
    return spline(2, knots, points, 2).toNQ();
  };
  // The areas follow from the outlines. The triangular hole has a base of 0.4 and a height of 0.5,
  // leaving 0.9; the spike adds nothing to 0.7 by 1; the thin ring has pi * (0.25 - 0.2401). An
  // empty message means that nothing may be reported.
  const struct {
    const char* name;
    std::function<Loops()> loops;
    double area;  // of the flat face
    const char* message;
  } cases[] = {
      {"clockwise outline", outline({{0, 0}, {0, 1}, {1, 1}, {1, 0}}), 1, ""},
      {"hole on the outline", withHole({{0.3, 0}, {0.2, 0.5}, {0.6, 0.5}}), 0.9,
       "Face 1 of 2: Two boundaries intersect and are being marked invalid.\n"},
      {"hole across the outline", withHole({{0.3, -0.001}, {0.2, 0.5}, {0.6, 0.5}}), 0.9,
       "Warning: CDT on face 2 of 2 with a bad outer boundary\n"},
      {"overshoot at a corner", outline({{.1, .1}, {.9001, .1}, {.9, .0999}, {.9, .9}, {.1, .9}}),
       0.64, "Face 1 of 2: A boundary self intersects and is being marked invalid.\n"},
      {"spike along a side", outline({{0, 0}, {1, 0}, {0.7, 0}, {0.7, 1}, {0, 1}}), 0.7, "self"},
      {"pinhole",
       [] {
         return Loops{sidesOf(kWholeSquare), roundHole({0.4, 0.4}, 1e-4)};
       },
       1, "Face 1 of 2: An inner boundary has zero area.  Ignoring that boundary.\n"},
      {"sliver", outline({{0.1, 0.5}, {0.9, 0.5}, {0.4, 0.500002}}), 0,
       "Face 1 of 2: Outer boundary has zero area.  Marking face invalid.\n"},
      {"tiny edge", outline({{.1, .1}, {.9, .1}, {.9000004, .1000003}, {.9, .9}}), 0.32,
       "Warning: Tiny edge found in shell, size = 0.00000"},
      {"hole between arc and chord",
       [] {
         return Loops{{circle({0.5, 0.5}, 0.5, 2)}, roundHole({0.9850, 0.6}, 0.002)};
       },
       kPi / 4, ""},
      {"thin ring",
       [] {
         return Loops{{circle({0.5, 0.5}, 0.5, 2)}, roundHole({0.5, 0.5}, 0.49)};
       },
       kPi * 0.0099, ""},
      {"crescent whose chords change sides",
       [&] {
         return Loops{
             {arc({{0, .5}, {.5, .484}, {1, .5}}, {0, 1}),
              arc({{1, .5}, {.9, .499}, {.8, .498}, {.1, .499}, {0, .5}}, {0, .5, .5, 1})}};
       },
       0.004, ""},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // Has to exist before the tessellation starts in order to catch what that reports.
    const CapturedOutput output(1);
    const Meshes meshes = tessellate(pillow(c.loops), adaptive(0.01, 20));
    EXPECT_EQ(measure(meshes).openEdges, 0);
    EXPECT_EQ(measure(meshes).emptyMeshes, 0);
    // Only the second face is measured, as it is the flat one that the expected areas are given
    // for.
    EXPECT_NEAR(measure({meshes[1]}).area, c.area, 0.02);
    EXPECT_LT(measure(meshes).backwardArea, 1e-3);
    EXPECT_THAT(output.text(), HasSubstr(c.message));
    // An empty message is found in any text, so the check above says nothing for those cases. This
    // one demands output exactly when a message is expected.
    EXPECT_EQ(output.text().empty(), !*c.message) << output.text();
  }
}

// A cut that reaches the border in a point, and two holes that touch, each off by a rounding error.
TEST(TesselateShell, LoopsThatTouchLeaveNoFold) {
  // The shift moves the touching point a hair to either side, so that the loops just miss, just
  // meet or just overlap.
  for (double shift : {-1e-9, 0.0, 1e-9}) {
    const Polygon cut = {{0, 0},           {1, 0},     {1, 1},     {0, 1},
                         {0, 0.5 + shift}, {0.3, 0.7}, {0.3, 0.4}, {0, 0.5}};
    const Polygon left = {{0.5 + shift, 0.5}, {0.2, 0.3}, {0.2, 0.6}},
                  right = {{0.5, 0.5}, {0.8, 0.7}, {0.8, 0.4}};
    for (const auto& loops :
         std::vector<std::vector<Polygon>>{{cut}, {kWholeSquare, left, right}}) {
      ShellBuilder builder;
      nq_face* face = builder.addFace(unitSquare().toNQ());
      for (const Polygon& loop : loops) builder.addLoop(face, sidesOf(loop));
      const Measures m = measure(tessellate(builder.shell, adaptive(0.01)));
      EXPECT_EQ(m.doubledSides, 0) << shift << ", " << loops.size();
      // Each notch or hole is a triangle with a base of 0.3 and a height of 0.3, so 0.045. One
      // leaves 0.955 and two leave 0.91.
      EXPECT_NEAR(m.area, loops.size() == 1 ? 0.955 : 0.91, 1e-6) << shift;
    }
  }
}

// Corners on a coarse grid meet quad lines and each other all the time.
TEST(TesselateShell, TangledOutlinesStayJoined) {
  // The fixed seed brings the same outlines in each run of a build, so the round printed with a
  // failure can be repeated.
  std::mt19937 random(1);
  for (int round = 0; round < 100; ++round) {
    Polygon corners(4 + round % 5);
    // Four to eight corners on multiples of 1/8. With so few places to go, corners coincide and
    // sides overlap or cross again and again.
    for (auto& corner : corners) corner.set(random() % 9 / 8.0, random() % 9 / 8.0);
    const Shell shell = pillow([&] { return Loops{sidesOf(corners)}; });
    TessellationProperties properties = adaptive(1, 3);  // folds of any width are kept
    // Only the joints are checked, since an outline that crosses itself has no definite area to
    // compare with.
    EXPECT_EQ(measure(tessellate(shell, properties)).openEdges, 0) << round;
  }
}

TEST(TesselateShell, BadFacesAreReportedAndSpareTheOthers) {
  const struct {
    const char* name;
    std::function<void(nq_face*)> spoil;
  } cases[] = {
      {"no surface", [](nq_face* face) { nq_delete(&face->srf); }},
      {"no numbers in the surface", [](nq_face* face) { face->srf->first->crd[0] = NAN; }},
      {"no numbers in the loop",
       [](nq_face* face) {
         nq_tedge* edge = face->bnd->te;
         // Follows the ring of edges and spoils the first point of four of them, leaving the
         // surface as it is.
         for (int i = 0; i < 4; ++i, edge = edge->next) edge->pcrv->first->first->crd[0] = NAN;
       }},
  };
  for (const auto& c : cases) {
    const Shell plate = drilledPlate(0.2, 0.3);
    // This is the third face, at index 2 among the meshes; the message counts from one and calls
    // it face 3.
    c.spoil(plate->face->next->next);
    const CapturedOutput output(2);
    const Meshes meshes = tessellate(plate, adaptive(0.01));
    EXPECT_EQ(meshes[2]->getNumTriangles(), 0) << c.name;
    EXPECT_EQ(measure(meshes).emptyMeshes, 1) << c.name;
    // The missing face is a side with four edges, and the neighbour at each of them is now left
    // open.
    EXPECT_EQ(measure(meshes).openEdges, 4) << c.name;
    EXPECT_THAT(output.text(),
                HasSubstr("Tessellation of face 3 failed, as it has a bad outer boundary\n"));
  }
}

TEST(TesselateShell, CopesWithMissingPartsAndOddTolerances) {
  ShellBuilder builder;
  // Neither a null shell nor one without faces may fail: both give an empty list of meshes.
  EXPECT_TRUE(tessellate(Shell(), adaptive(-1)).empty());
  EXPECT_TRUE(tessellate(builder.shell, adaptive(-1)).empty());
  builder.addFace(unitSquare().toNQ());  // without a boundary
  // A face without loops is taken as its whole surface, here the unit square.
  EXPECT_EQ(measure(tessellate(builder.shell, adaptive(-1))).area, 1);

  const Shell plate = drilledPlate(0.2, 0.3);
  // Each value serves as deviation, normal tolerance and minimum chord length at once. Nothing is
  // said of how fine the result is, only that it stays closed and no face is lost.
  for (double value : {0.0, 1e300, HUGE_VAL, double(NAN)}) {
    TessellationProperties properties = adaptive(value, value);
    properties.setMinChordLength(value);
    const Measures m = measure(tessellate(plate, properties));
    EXPECT_EQ(m.emptyMeshes + m.openEdges, 0) << value;
  }
}

TEST(TesselateShell, ATubeThinnerThanTheDeviationKeepsItsWall) {
  const Shell plate = drilledPlate(0.2, 0.01);
  // A hole of radius 0.01 lies wholly within the deviation of 0.1, so by that measure alone its
  // wall could shrink to a line. The normal tolerance of 120 degrees is so wide that it asks for
  // little more.
  tessFaceTesselator wall(plate->face->prev, adaptive(0.1, 120), 0);
  wall.compute();
  // Three chords around the hole with two triangles each.
  EXPECT_EQ(wall.getFaceMesh()->getNumTriangles(), 6);
}

TEST(TesselateShell, ATubeKeepsTheNormalToleranceHoweverThinItIs) {
  for (double radius : {0.1, 0.001, 0.0001}) {
    TessellationProperties properties = adaptive(-1, 5);
    // Fills in the unset deviation from the box of the plate. The two thinner tubes are far
    // narrower than a hundredth of that size, which leaves the normal tolerance to keep them
    // round.
    adjustProperties(properties, {{0, 0, 0}, {1, 1, 0.2}});
    const Meshes meshes = tessellate(drilledPlate(0.2, radius), properties);
    const double wall = 2 * std::numbers::pi * radius * 0.2;
    // Steps of 5 degrees make 72 chords, whose total length falls short of the circle by about
    // 0.03 percent. That fits well within the half percent allowed.
    EXPECT_NEAR(measure({meshes.back()}).area, wall, 0.005 * wall) << radius;
  }
}

TEST(TesselateShell, RecomputeKeepsTheShellClosed) {
  const Shell plate = drilledPlate(0.2, 0.3), other = drilledPlate(0.2, 0.3);
  TessellationProperties coarse = adaptive(0.01), fine = adaptive(0.001);
  // Most faces of the plate are flat, and a smaller deviation alone would not divide them. The
  // chord limits make sure that the fine properties show on these too.
  coarse.setMaxChordLength(0.3);
  fine.setMaxChordLength(0.07);
  TesselateShell tessellator(plate.get(), coarse);
  kr::vector<int> changed;
  // Refused before compute, as there are no meshes yet to build on.
  EXPECT_FALSE(tessellator.recompute(plate->face, fine, changed));
  tessellator.compute();
  const int triangles = measure(faceMeshes(tessellator)).triangles;
  // Fetched before any recompute, so that the comparison near the end can show that face data are
  // neither replaced nor made anew.
  const FaceData* data = tessellator.getFaceData(6);
  EXPECT_FALSE(tessellator.recompute(other->face, fine, changed));

  // Faces 0 and 1 are the two with the hole, 2 to 5 the sides and 6 the wall of the hole. Sides 2
  // and 4 lie across from each other, so each touches 3 and 5 as well as 0 and 1. The refined face
  // itself is not listed.
  const struct {
    int face;
    kr::vector<int> neighbours;
  } steps[] = {{6, {0, 1}}, {2, {0, 1, 3, 5}}, {4, {0, 1, 3, 5}}, {0, {2, 3, 4, 5, 6}}};
  for (const auto& step : steps) {
    const int before = tessellator.getMesh(step.face, false)->getNumTriangles();
    auto* face = static_cast<nq_face*>(nq_index(plate.get(), step.face));
    EXPECT_TRUE(tessellator.recompute(face, fine, changed));
    EXPECT_EQ(changed, step.neighbours);
    const auto mesh = tessellator.getMesh(step.face, false);
    EXPECT_GT(mesh->getNumTriangles(), 2 * before);
    EXPECT_LT(largestDeviation(*mesh, krNQ::nqCompactSurface(face->srf)), 1.1e-3) << step.face;
    // Checked after each step, since a neighbour that kept its old points along a refined edge
    // would leave a crack there.
    EXPECT_EQ(measure(faceMeshes(tessellator)).openEdges, 0) << step.face;
  }
  EXPECT_EQ(tessellator.getFaceData(6), data);

  // Starts over with the properties given at construction: the refinements of single faces are
  // dropped, and the number of triangles is the first one again.
  tessellator.compute();  // afresh
  EXPECT_EQ(measure(faceMeshes(tessellator)).triangles, triangles);
}

// The finer hole would cross the coarse outline, which is nearer than the deviation.
TEST(TesselateShell, RecomputeRefinesWhatIsInTheWayOfAFinerEdge) {
  const auto outline = [] { return std::vector{circle({0.5, 0.5}, 0.49, 2)}; };
  // Outline and hole have radii of 0.49 and 0.48, so the rings between them are 0.01 wide, a third
  // of the coarse deviation.
  const Shell tube = drilled(outline, 0.3, 0.48);
  TesselateShell tessellator(tube.get(), adaptive(0.03));
  tessellator.compute();
  kr::vector<int> changed;
  tessellator.recompute(tube->face->prev, adaptive(1e-4), changed);
  // Faces 0 and 1 border on the refined wall. Face 2, the outer wall, shares no edge with it and
  // is listed because the outline had to be refined as well.
  EXPECT_EQ(changed, (kr::vector<int>{0, 1, 2}));
  const Measures m = measure(faceMeshes(tessellator));
  EXPECT_EQ(m.openEdges + m.emptyMeshes, 0);
  EXPECT_EQ(m.backwardArea, 0);
}

TEST(TesselateShell, OneFaceAloneLeavesItsShellAsItWas) {
  const Shell plate = drilledPlate(0.2, 0.3);
  nq_face* wall = plate->face->prev;
  tessFaceTesselator tessellator(wall, adaptive(0.001), 0);
  ASSERT_TRUE(tessellator.compute());
  EXPECT_NEAR(measure({tessellator.getFaceMesh()}).area, 0.12 * kPi, 1e-3);
  // The face must still belong to its shell afterwards, and the whole shell must still be fit for
  // tessellation, which the last check tries.
  EXPECT_EQ(wall->sh, plate.get());
  EXPECT_EQ(measure(tessellate(plate, adaptive(0.01))).openEdges, 0);
}

TEST(TesselateShell, ThreadsGetTheSameMeshes) {
  // Each run builds a torus of its own, because a shell may not be used by two threads at a time.
  const auto run = [] { return measure(tessellate(shellOf(torus(1, 0.3)), adaptive(0.01))); };
  const Measures alone = run();
  // Declared after the values that the threads read, so it is destroyed first, and the jthreads
  // are joined while those are still there.
  std::vector<std::jthread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      const Measures m = run();
      EXPECT_EQ(m.triangles, alone.triangles);
      // Compared exactly: the same input has to give the same numbers, whatever other threads do
      // meanwhile.
      EXPECT_EQ(m.volume, alone.volume);
    });
  }
}

// In a process of its own, since metrics stay enabled.
TEST(TesselateShellDeathTest, ReportsProgressAndMetrics) {
  const auto report = [] {
    // Has to precede the tessellation, whose statistics the expected text includes.
    TesselationMetrics::enable();
    const CapturedOutput output(2);
    tessellate(pillow([] { return Loops{sidesOf(kWholeSquare)}; }), adaptive(1e-3));
    // The death test matches only what the child process writes to stderr, so the captured text is
    // passed on to there.
    std::fputs(output.text().c_str(), stderr);
  };
  // report runs in the child process only, which then ends at once through _Exit without running
  // exit handlers. The pieces of the pattern have to appear in this order.
  EXPECT_EXIT((report(), std::_Exit(0)), testing::ExitedWithCode(0),
              "with 2 faces.*Tessellation: boundary tessellation elapsed.*"
              "Processed face 1.  1 of 2 processed. 1 faces active.*"
              "Processing face 2 with cost 0.*Tri-strip face 2 of 2 has.*"
              "Tessellation statistics:.*surface tessellation : .*points imprinted : ");
}

}  // namespace
}  // namespace krTess
