/*
 * Builds the two edges of a panel gap on flat and curved panels and holds them against positions,
 * widths, angles and return codes worked out beforehand. A Panel chains three headers: the tube
 * along the rail is the primary of the first edge, and the first edge's header is the primary of
 * the second, which keeps its width from there. They have to be built in that order, and an
 * earlier header has to outlive the builds that use it. The tests change the inputs between
 * builds, then read the edge surfaces, the close-outs or the measured gap.
 */
#include "modeldefn/fillet/LeakWatch.h"
#include "modeldefn/fillet/TestRails.h"
#include "modeldefn/fillet/gap/CloseOuts.h"
#include "modeldefn/fillet/gap/GapCheck.h"
#include "modeldefn/fillet/gap/PanelGap.h"
#include "modeldefn/fillet/tube/Tube.h"

namespace msf::test {
namespace {

// build() leaves its result in the inherited header, and closeOut() reads that header without a
// test, so it needs a build that made one. It gives null when the last build was asked for no
// close-out.
struct Edge : Corner {
  PanelGapInput in;

  int build() { return run(panelGap, in); }
  const nq_srfl* closeOut() const { return header->panelGap_data->closeOut_srf; }
};

// A panel that is cut along a rail. The edges roll under it; the first comes from smaller v.
struct Panel : RailedCorner {
  Edge first, second;

  Panel(Surface srf, nq_curve* rail) {
    add(0, srf.release(), 1);
    addRail(0, 0, rail);
    for (Edge* edge : {&first, &second})
      edge->in = {.panel = side(0), .dist_tol = kTol, .angle_tol = kAngleTol, .radius = 1.5};
    first.in.gap = {.angle = 90};
    second.in.gap = {.mode = kAcrossGap, .width = 2, .angle = 90};
    first.in.shape.degree = second.in.shape.degree = 5;
  }
  int placeTube(int secondHalf = 0) {
    return run(
        [&](const SideInput& s, zs_msf_header** address) {
          return zs_msf_primary_tube(1, s.srfs, s.flags, s.nRails, s.railSrfIdx, s.rails, 0, kTol,
                                     kAngleTol, 1, secondHalf, 1, nullptr, address);
        },
        side(0));
  }
  bool buildBoth() {
    // The tube is placed once and kept, so a test may change the inputs and call this again. The
    // first edge is rebuilt before the second, which would otherwise keep its distance from an
    // edge of older inputs.
    if (!header) placeTube();
    first.in.gap.primary = header.get();
    EXPECT_EQ(first.build(), 1);
    second.in.gap.primary = first.header.get();
    EXPECT_EQ(second.build(), 1);
    return first.header->filSrf && second.header->filSrf;
  }
  // Needs both edges built. n is the number of places to measure and also the return value
  // expected; the smallest and largest width go into lo and hi.
  Range gaps(int n = 9) const {
    krNQ::Owned<nq_cpl> samples;
    Range range;
    EXPECT_EQ(
        zs_msf_panelGap_check_gaps(first.header.get(), second.header.get(), n, 0, samples.address(),
                                   nullptr, nullptr, nullptr, &range.lo, &range.hi),
        n);
    return range;
  }
};

Panel flatPanel() { return Panel(plane(), uvLine(20, 0, 0, 0)); }
Panel curvedPanel() { return Panel(hill(), uvLine(0.8, 0.45, 0.2, 0.35)); }

TEST(PanelGap, OnAPlaneWithCloseOutsAndFloor) {
  // Declared first and so destroyed last, after the panel and the lists have freed what they own.
  const LeakWatch leaks;
  Panel panel = flatPanel();
  panel.first.in.gap.closeOut = {1, 3};
  panel.second.in.gap.closeOut = {1, 2.5};
  ASSERT_TRUE(panel.buildBoth());
  // The first edge turns 90 degrees with radius 1, from (20, 0, 0) to (20, 1, -1). Width 2 puts
  // the second wall at y = 3, and its radius of 1.5 puts its line on the panel at 3 + 1.5 = 4.5.
  // Its close-out goes on from z = -1.5 by 2.5, down to -4.
  EXPECT_TRUE(near(panel.first.at(0, 1), {20, 1, -1}, kTol));
  EXPECT_TRUE(near(panel.second.at(0, 0), {20, 4.5, 0}, kTol));
  EXPECT_TRUE(near(pointOn(panel.second.closeOut(), 1, 1).P, {0, 3, -4}, kTol));

  for (int refine : {0, 1}) {
    Surface floor;
    double dev[2];
    ASSERT_EQ(zs_msf_panelGap_closeOut_srf(panel.first.header.get(), panel.second.header.get(), 0,
                                           0, refine, kTol, 1, 500, floor.address(), dev, dev + 1),
              0);
    // Both close-outs end at z = -4, the first by -1 - 3 and the second by -1.5 - 2.5, so the
    // floor is level between y = 1 and y = 3.
    EXPECT_LT(distanceTo(floor, {7, 2.9, -4}), kTol);
    EXPECT_EQ(floor->degu, refine ? 2 : 3);
  }

  krNQ::Owned<nq_cpl> samples;
  OwnedCurveList sections[2], lines;
  double least, greatest;
  ASSERT_EQ(zs_msf_panelGap_check_gaps(panel.first.header.get(), panel.second.header.get(), 3, 2,
                                       samples.address(), sections[0].address(),
                                       sections[1].address(), lines.address(), &least, &greatest),
            3);
  EXPECT_NEAR(least, 2, kTol);
  EXPECT_NEAR(greatest, 2, kTol);
  // A section is the quarter circle of radius 1 together with its close-out: pi / 2 + 3, about
  // 4.571.
  EXPECT_NEAR(nq_len_crv(sections[0]->first->crv, 0), 90 * kDegree + 3, kTol);
  EXPECT_NEAR(nq_len_crv(lines->first->crv, 0), 2, kTol);
}

TEST(PanelGap, KeepsToItsPartOfAClosedOutline) {
  Panel panel(plane(), uvLine(0, 0, 40, 0));
  panel.addRail(0, 0, uvLine(40, 0, 40, 30));
  panel.addRail(0, 0, uvLine(40, 30, 0, 30));
  panel.addRail(0, 0, uvLine(0, 30, 0, 0));
  // The constructor took this side when it had one rail, so the edge is given it again now that
  // all four are in.
  panel.first.in.panel = panel.side(0);
  ASSERT_EQ(panel.placeTube(), 1);
  // Half of the outline is its first two rails, 40 + 30 out of a perimeter of 140, so the edge
  // must stop at the corner (40, 30). The input keeps only a pointer to this array, which has to
  // live until the build is done.
  const double half[] = {0, 0.5};
  panel.first.in.gap.primary = panel.header.get();
  panel.first.in.clip = 1;
  panel.first.in.clip_range = half;
  ASSERT_EQ(panel.first.build(), 1);
  EXPECT_TRUE(near(pointOn(panel.first.header->filSrf, 0, 0).P, {}, kTol));
  EXPECT_TRUE(near(pointOn(panel.first.header->filSrf, 1, 0).P, {40, 30, 0}, kTol));
}

TEST(PanelGap, KeepsItsWidthOnCurvedPanels) {
  const struct {
    const char* name;
    GapShape shape;
    int angle_mode;
    double angle, closeOut, width;
  } cases[] = {{"cubic arcs", {3}, kByAngle, 70, 0, 2},
               {"half circles", {7}, kByAngle, 180, 0, 2},
               {"slanted close-outs", {5}, kByAngle, 60, 2, 1},
               {"parallel ends", {6}, kAgainstPrimary, 0, 2, 2},
               {"a hairline", {7}, kByAngle, 100, 0, 0.005},
               {"G2", {5, 2, 2}, kByAngle, 110, 1, 2}};
  const Spline meridian = shapes::bezier(3, {{10, 0, 0}, {25, 0, 6}, {40, 0, 0}});
  Panel round(nq_srf_rev_seg_fit(meridian, Triple(), Triple({0, 0, -1}), 0, 1, 0, 0, nullptr),
              uvLine(0.4, 0.1, 0.4, 0.9));
  Panel twisted = curvedPanel();
  // Even i take the round panel and odd i the twisted one: i = 7 is case 3, "parallel ends",
  // twisted. The panels keep their headers, so later cases also rebuild over the results of
  // earlier ones.
  for (int i = 0; i < 2 * int(std::size(cases)); ++i) {
    const auto& k = cases[i / 2];
    Panel& panel = i % 2 ? twisted : round;
    SCOPED_TRACE(testing::Message() << k.name << (i % 2 ? ", twisted" : ""));
    panel.first.in.gap.angle = k.angle_mode == kByAngle ? k.angle : 80;
    panel.second.in.gap.angle_mode = k.angle_mode;
    panel.second.in.gap.angle = k.angle;
    panel.second.in.gap.width = k.width;
    for (Edge* edge : {&panel.first, &panel.second}) {
      edge->in.shape = k.shape;
      // A length of 0 in the table stands for no close-out.
      edge->in.gap.closeOut = {k.closeOut > 0, k.closeOut};
    }
    ASSERT_TRUE(panel.buildBoth());
    // The width is set in the sections' planes; on a twisted panel the edges lean out of these.
    const double tol = 3 * kTol + (i % 2 ? 0.025 * k.width : 0);
    // For width 2 the twisted panel is allowed 0.025 * 2 = 0.05 more, for the hairline only
    // 0.000125.
    EXPECT_NEAR(panel.gaps().lo, k.width, tol);
    EXPECT_NEAR(panel.gaps().hi, k.width, tol);
    for (const Edge* edge : {&panel.first, &panel.second}) {
      // Collects the worst values along one edge. The step of 1/16 is exact in binary, so f
      // reaches 1 and both ends are among the 17 samples.
      EdgeMeasure worst;
      for (double f = 0; f <= 1; f += 1 / 16.0)
        measureContact(edge->header->multiSrf[0], pointOn(edge->header->filSrf, f, 0), kTol, worst);
      EXPECT_LT(worst.gap, kTol);
      EXPECT_LT(worst.sine, kAngleTol);
      // Checked both ways: the G2 shape has to match the panel's curvature, and the other shapes
      // must not.
      EXPECT_EQ(worst.curvature < 0.02, k.shape.shapeKind == 2);
    }
  }
}

TEST(PanelGap, TurnsUpToThePartingLine) {
  // The requests hold a pointer to this array, so it has to outlive both builds.
  const double up[] = {0, 0, 1};
  Panel panel = curvedPanel();
  for (Edge* edge : {&panel.first, &panel.second}) {
    edge->in.gap.angle_mode = kToPartingLine;
    edge->in.gap.angle = 7;
    edge->in.gap.pull = {up};
  }
  ASSERT_TRUE(panel.buildBoth());
  // A wall parallel to the pull has a normal with z = 0. One that leans by 7 degrees has |z| = sin
  // 7, about 0.122, and the arcsine gives the 7 degrees back.
  for (const Edge* edge : {&panel.first, &panel.second})
    for (double f = 0; f <= 1; f += 0.125)
      EXPECT_NEAR(std::asin(std::abs(normalOf(pointOn(edge->header->filSrf, f, 1)).z)), 7 * kDegree,
                  2 * kAngleTol);
}

TEST(PanelGap, RoundAFrameItHasMitres) {
  const LeakWatch leaks;
  Panel panel(plane(), uvLine(0, 0, 20, 0));
  panel.addRail(0, 0, uvLine(20, 0, 20, 25));
  panel.addRail(0, 0, uvLine(20, 25, 0, 25));
  panel.addRail(0, 0, uvLine(0, 25, 0, 0));
  for (Edge* edge : {&panel.first, &panel.second}) {
    edge->in.panel = panel.side(0);
    edge->in.gap.closeOut = {1, 3};
  }
  ASSERT_TRUE(panel.buildBoth());
  EXPECT_NEAR(panel.gaps(25).lo, 2, kTol);
  EXPECT_NEAR(panel.gaps(25).hi, 2, kTol);
  for (const Edge* edge : {&panel.first, &panel.second}) {
    EXPECT_LT(edge->header->max_dev[0], kTol);
    // The cast gives both list entries one type, without which the braces could not be looped
    // over.
    for (const nq_srfl* list : {(const nq_srfl*)edge->header->filSrf, edge->closeOut()}) {
      EXPECT_EQ(list->n, 4);
      // The ring leads from the last member back to the first, so the fourth corner is checked
      // like the others.
      for (const nq_srfs* member : nqi::Ring(list->first)) {
        const auto [u, v] = surfaceDomainOf(member->srf);
        const Interval next = surfaceDomainOf(member->next->srf).u;
        for (double across : {0.0, 0.4, 1.0}) {
          const double end[] = {u.t1, v.at(across)}, start[] = {next.t0, v.at(across)};
          const Vector P = evalSurface(member->srf, end, 0)->P;
          EXPECT_TRUE(near(P, evalSurface(member->next->srf, start, 0)->P, 1e-6));
          // On a mitre a point is equally far inside both rails that meet there. With the frame's
          // centre at (10, 12.5), the point (19, 1) gives 9 - 10 = -1 and 11.5 - 12.5 = -1.
          EXPECT_NEAR(std::abs(P.x - 10) - 10, std::abs(P.y - 12.5) - 12.5, kTol);
        }
      }
    }
  }
}

TEST(PanelGap, FollowsARollingFilletWithTheWallsDirection) {
  // A negative length lays the wall from x = 30 to 0 instead of 0 to 30. The edge has to start
  // where the wall starts, at 15 - length / 2.
  for (double length : {30, -30}) {
    Edge edge;
    edge.add(0, parallelogram({-1, -20, 0}, {32, 0, 0}, {0, 40, 0}), 1);
    edge.add(1, parallelogram({15 - length / 2, 0, -10}, {length, 0, 0}, {0, 0, 20}), length < 0);
    // The second call is handed the header that the first one made and must succeed on it too;
    // only then does OwnedHeader take it over.
    zs_msf_header* built = nullptr;
    for (int call = 0; call < 2; ++call)
      ASSERT_EQ(zs_msf_primary_fillet(1, edge.srfs[0].data(), edge.flips[0].data(), 1,
                                      edge.srfs[1].data(), edge.flips[1].data(), 0, kTol, kAngleTol,
                                      2, nullptr, 0, 0, 7, 0, 0, 0, 0, 1, &built),
                0);
    const OwnedHeader primary(built);
    // The arc has its centre at y = z = -2 and radius 2. Turned by 90 degrees it ends at y = 0, z
    // = -2; turned by 200 it ends at y = -2 + 2 sin 200, about -2.68.
    const Spline angles = linearLaw(90, 200);
    const double range[] = {0.5, 1.1};
    edge.in = {.panel = edge.input(0).sides[0], .dist_tol = kTol, .angle_tol = kAngleTol};
    edge.in.gap = {.primary = built, .angle_law = angles};
    edge.in.shape.degree = 7;
    ASSERT_EQ(edge.build(), 1);
    EXPECT_TRUE(near(edge.at(0, 1), {15 - length / 2, 0, -2}, 0.01));
    EXPECT_NEAR(edge.at(1, 1).y, -2 + 2 * std::sin(200 * kDegree), 0.01);
    edge.in.clip = 1;
    // 0.5 is the middle of the wall, x = 15. 1.1 would be x = 33, or -3 for the reversed wall, but
    // the panel only covers -1 to 31 and cuts the edge off there.
    edge.in.clip_range = range;
    ASSERT_EQ(edge.build(), 1);
    EXPECT_NEAR(edge.at(0, 0).x, 15, 0.01);
    EXPECT_NEAR(pointOn(edge.header->filSrf, 1, 0).P.x, length > 0 ? 31 : -1,
                0.01);  // the panel ends
  }
}

TEST(PanelGap, AHeaderUsedAgainGivesWhatAFreshOneGives) {
  const LeakWatch leaks;
  Panel panel = flatPanel();
  panel.first.in.gap.angle = panel.second.in.gap.angle = 45;
  panel.second.in.gap.closeOut = {1, 2};
  ASSERT_TRUE(panel.buildBoth());
  // The mark shows whether a build with unchanged input keeps the close-out it has, or makes a new
  // one.
  panel.second.closeOut()->first->srf->tag = 7;
  ASSERT_EQ(panel.second.build(), 1);
  EXPECT_EQ(panel.second.closeOut()->first->srf->tag, 7);

  const Spline growing = linearLaw(1, 4);
  for (const CloseOut& closeOut : {CloseOut{1, 4}, CloseOut{1, 0, growing}, CloseOut{}}) {
    panel.second.in.gap.closeOut = closeOut;
    ASSERT_EQ(panel.second.build(), 1);
    EXPECT_EQ(panel.second.closeOut() != nullptr, closeOut.wanted);
    Edge fresh;
    // The copy shares the primary and the law by pointer, so the two edges differ only in what
    // their headers went through before.
    fresh.in = panel.second.in;
    ASSERT_EQ(fresh.build(), 1);
    EXPECT_EQ(nq_compare(fresh.fillet(), panel.second.fillet()), 0);
    EXPECT_NEAR(panel.gaps().lo, 2, 0.02);
  }
}

TEST(PanelGap, Refusals) {
  const LeakWatch leaks;
  // The rail runs along x, so the normals of the sections stay at right angles to a pull along x,
  // and no turn brings one 9 degrees out of that. This is the "no parting line" case.
  const double up[] = {0, 0, 1}, along[] = {1, 0, 0};
  Panel panel = flatPanel();
  ASSERT_TRUE(panel.buildBoth());
  zs_msf_header *tube = panel.header.get(), *first = panel.first.header.get();
  const struct {
    const char* name;
    GapRequest gap;
    int result;
  } cases[] = {
      {"no primary", {.angle = 90}, -3},
      {"its own primary", {.primary = panel.second.header.get(), .angle = 90}, -3},
      {"wrapped against itself", {.primary = tube, .angle_mode = kAgainstPrimary}, -2},
      {"too steep", {.primary = tube, .angle_mode = 1, .angle = 80.6, .pull = {up}}, -2},
      {"no pull", {.primary = tube, .angle_mode = 1}, -3},
      {"no parting line", {.primary = tube, .angle_mode = 1, .angle = 9, .pull = {along}}, -4},
      {"wider than the panel", {.primary = first, .mode = 2, .width = 500, .angle = 90}, -4},
      {"a width that is none", {.primary = first, .mode = 2, .width = NAN, .angle = 90}, -4},
      {"a close-out without length", {.primary = tube, .angle = 90, .closeOut = {1, 0}}, -7}};
  for (const auto& k : cases) {
    // The whole request is replaced, so fields that a case leaves out go back to their defaults
    // and nothing carries over from the case before.
    panel.second.in.gap = k.gap;
    EXPECT_EQ(panel.second.build(), k.result) << k.name;
  }
}

}  // namespace
}  // namespace msf::test
