/*
 * Tests edges and their segments on curves whose values can be worked out by hand. LineEdge joins
 * lines on the x axis into one edge, so order, direction and joints can be read from the x values.
 * The last test takes an arc, since a line has no second derivative to flatten.
 */
#include "modeldefn/curvenet/surfacing/TestSketches.h"

namespace krModeling::sketches {
namespace {

// An edge of lines on the x axis, each given by where it starts and ends.
struct LineEdge : CNetEdge {
  explicit LineEdge(const std::vector<std::array<double, 2>>& lines) {
    // The gaps of 0.00005 in the second case lie under this distance of 0.0001, so they count as
    // closed.
    CNetFace::SetTolerances(1e-4, 1e-3);
    for (const auto& [from, to] : lines)
      AddSegment(&kept.emplace_back(surfacing::bezierOf({{from, 0, 0}, {to, 0, 0}}).release()));
    Reparameterise01();
  }
  // A deque, since the edge holds pointers to the segments and growth must not move them.
  std::deque<CNetNetworkSegment> kept;
};

TEST(CNetEdge, SegmentsArePutHeadToTail) {
  const struct {
    const char* name;
    std::vector<std::array<double, 2>> lines;
    int result;
    double atQuarter;
  } cases[] = {
      {"one segment", {{0, 4}}, 0, 1},
      {"small gaps", {{0, 2}, {2.00005, 3}, {3.00005, 4}}, 0, 1},
      {"two turned", {{2, 0}, {3, 2}, {3, 4}}, -1, 1},
      {"scrambled", {{2, 3}, {0, 2}, {4, 3}}, -1, 1},
      {"apart", {{2, 1}, {0, 1}, {5, 7}}, -2, 1},
  };
  for (const auto& c : cases) {
    LineEdge edge(c.lines);
    EXPECT_EQ(edge.ForceConsistentFlow(), c.result) << c.name;
    EXPECT_NEAR(edge.Eval(0.25).point.x, c.atQuarter, 1e-3) << c.name;
    if (c.result == -2) {
      EXPECT_EQ(edge.Eval(0.0).point.x, 2);
      continue;
    }
    edge.ReverseFlow();
    EXPECT_NEAR(edge.Eval(0.75).point.x, c.atQuarter, 1e-3) << c.name;
    // Reversed, the edge ends at x = 0; derivatives at an end point into the edge, here towards
    // rising x.
    EXPECT_GT(edge.Eval(CNetEnd::kEnd).first.x, 0) << c.name;
  }
}

TEST(CNetEdge, JointsAreFound) {
  const LineEdge edge({{0, 2}, {2, 5}});
  double joint = 0.4, beyond = 1.3;
  EXPECT_EQ(edge.FindSegment(joint), edge.Segment(0));
  EXPECT_EQ(edge.FindSegment(beyond), edge.Segment(1));
  // A parameter past the end is set back to 1 in the caller's variable.
  EXPECT_EQ(beyond, 1);
  EXPECT_NEAR(edge.FindMidKnot(0, 1).value(), 0.4, 1e-9);
  // The joint at 0.4 lies in this range too, but only a seventh of the way along it.
  EXPECT_FALSE(edge.FindMidKnot(0.3, 1));
}

TEST(CNetNetworkSegment, BothEndsAreStraightenedAndRestored) {
  for (double size : {1000.0, 0.01}) {
    const OwnedSpline original = arc(10, 2);
    CNetNetworkSegment segment(nq_copy(original.get()));
    for (CNetEnd end : surfacing::kBothEnds) {
      const CNetCurvePoint before = segment.Eval(end);
      segment.AdjustSegmentEnd(end, CNetNetworkSegment::kWholly, size, {});
      const CNetCurvePoint after = segment.Eval(end);
      EXPECT_LT(distance(after.point, before.point) + distance(after.first, before.first), 1e-9);
      EXPECT_LT(after.second.length(), 1e-7);
    }
    EXPECT_EQ(gap(segment.Spline(), original) < 0.1, size < 1);
    // One call undoes the flattening of both ends.
    segment.CancelAdjustedEnd();
    EXPECT_EQ(nq_compare(segment.Spline(), original), 0);
  }
}

}  // namespace
}  // namespace krModeling::sketches
