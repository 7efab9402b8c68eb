#include "modeldefn/toponet/TestSolids.h"
#include "modeldefn/toponet/primitives/Primitive.h"
#include "modeldefn/toponet/shape/ChainFitting.h"
#include "modeldefn/toponet/shape/EdgeChainEditor.h"

namespace krModeling::CNetTopo::test {
namespace {

// Edges between these parameters of the curve; every second one runs against it. A parameter that
// is lower than the one before starts anew behind the seam.
EdgeChain addChainOn(Topology& t, const SplineRef& curve, const std::vector<double>& stops) {
  EdgeChain chain;
  Vertex from = t.allocVertex(pointAt(*curve, stops[0]));
  for (size_t i = 1; i < stops.size(); ++i) {
    if (stops[i] < stops[i - 1]) continue;
    Vertex to = vertexAt(t, pointAt(*curve, stops[i]));
    if (!to) to = t.allocVertex(pointAt(*curve, stops[i]));
    const bool reversed = i % 2;
    const Edge edge = reversed ? t.allocEdge(to, from) : t.allocEdge(from, to);
    t.setCurve(edge, curve, stops[i - 1], stops[i], reversed);
    chain.append(edge, reversed);
    from = to;
  }
  chain.computeVertexList();
  return chain;
}

// Straight edges through the points; every second one runs backwards.
EdgeChain addPolyline(Topology& t, const std::vector<Point>& points, bool closed) {
  std::vector<Vertex> v = addVertices(t, points);
  if (closed) v.push_back(v[0]);
  EdgeChain chain;
  for (size_t i = 1; i < v.size(); ++i)
    chain.append(i % 2 ? addLine(t, v[i], v[i - 1]) : addLine(t, v[i - 1], v[i]), i % 2);
  return chain;
}

SplineRef unitCircle() { return circleCurve(Point::origin, Vector::zAxis, 1); }
// As files have it: rational, and its ends meet without being one.
SplineRef closedArc() {
  const double centre[3] = {}, normal[] = {0, 0, 1}, start[] = {1, 0, 0};
  const krNQ::OwnedSpline arc(nq_bs_carc_ang(centre, normal, 1, start, 0, 2 * kPi, 3));
  nq_bs_chv_ln(arc, 0, 1);
  return new krNQ::nqCompactSpline(arc);
}
SplineRef wave() { return bezierCurve({{0, 0, 0}, {1, 2, 0}, {2, -2, 0}, {3, 0, 0}}); }

double distanceTo(const EdgeChain& chain, const Point& point) {
  double t = 0;
  krNQ::closestPoint(*chain.firstEdge().curve(), point, t);
  return distance(point, pointAt(*chain.firstEdge().curve(), t));
}

TEST(EdgeChainEditor, TheCurveFollowsDraggedVertices) {
  const struct {
    const char* name;
    SplineRef curve;
    std::vector<double> stops;
  } cases[] = {
      {"part of an open curve", wave(), {0.1, 0.4, 0.6, 0.9}},
      {"one reversed edge", wave(), {0, 1}},
      {"one closed edge", unitCircle(), {0, 1}},
      {"closed, of two edges", unitCircle(), {0, 0.3, 1}},
      {"closed, from the middle", unitCircle(), {0.4, 0.7, 1, 0, 0.4}},
      {"its ends meet", closedArc(), {0, 0.25, 0.5, 0.75, 1}},
      {"its ends meet, one edge", closedArc(), {0, 1}},
      {"before the seam", unitCircle(), {0.5, 0.8, 1}},
      {"across the seam", unitCircle(), {0.7, 1, 0, 0.1, 0.3}},
  };
  for (const auto& c : cases)
    for (bool backwards : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.name << (backwards ? " backwards" : ""));
      Topology t;
      EdgeChain chain = addChainOn(t, c.curve, c.stops);
      if (backwards) chain.reverse();
      EXPECT_EQ(curveReversed(chain), backwards);
      EdgeChainEditor editor(tolerances(), t, chain);
      ASSERT_TRUE(editor.initialize());
      const Vertex dragged = chain.front().v2();
      for (int step = 0; step < 2; ++step) {
        t.setPosition(dragged, dragged.position() + Vector(0.1, 0, 0.2));
        EXPECT_TRUE(editor.update());
        EXPECT_TRUE(sharingSingleCurve(chain));
        EXPECT_TRUE(fitsTogether(t));
        EXPECT_LT(distanceTo(chain, dragged.position()), 1e-6);
      }
    }
}

TEST(EdgeChainEditor, NeedsOneCurve) {
  Topology t;
  for (const EdgeChain& chain : {addPolyline(t, {{0, 0, 0}, {1, 0, 0}, {2, 1, 0}}, false), {}}) {
    const std::string before = describe(t);
    EdgeChainEditor editor(tolerances(), t, chain);
    EXPECT_FALSE(editor.initialize() || editor.update());
    EXPECT_EQ(describe(t), before);
  }
}

TEST(ChainCurves, RunsFollowTheCurveEvenThroughAVertexTwice) {
  Topology t;
  const SplineRef curve = wave();
  const EdgeChain first = addChainOn(t, curve, {0, 0.1, 0.2, 0.3});
  const EdgeChain second = addChainOn(t, curve, {0.6, 0.7, 0.8});
  const Edge middle = std::next(first.edges().begin())->edge;
  kr::vector<EdgeChain> chains;
  ASSERT_TRUE(buildChainsFrom(chains, {middle, first.lastEdge(), second.firstEdge()}));
  ASSERT_EQ(chains.size(), 2);
  EXPECT_EQ(chains[0].numVertices() + chains[1].numVertices(), 7);

  const Vertex end = second.back().v2(), aside = t.allocVertex({});
  for (Edge loop : {t.allocEdge(end, aside), t.allocEdge(aside, end)})
    t.setCurve(loop, curve, 0.8, 0.9, false);
  EdgeChain lasso;
  EXPECT_TRUE(buildFrom(lasso, second.firstEdge()));
  EXPECT_EQ(lasso.numEdges(), 4);
  EXPECT_FALSE(buildChainsFrom(chains, {middle, t.allocEdge(end, aside)}));
  EXPECT_TRUE(chains.isEmpty());
}

TEST(ChainFitting, EdgesShareACurveThroughTheChosenPoints) {
  const std::vector<Point> zigzag{{0, 0, 0}, {2, 2, 0}, {4, 2, 0}, {6, 0, 0}, {4, -2, 0}};
  const std::vector<Point> loop{{0, 0, 0}, {2, 1, 0}, {3, 0, 0}, {2, -1, 0}, {0, 0, 0}, {-2, 1, 0}};
  using Fit = void (*)(Topology&, const EdgeChain&);
  const Fit vertices = [](Topology& t, const EdgeChain& c) {
    setCurveInterpolateVertices(t, c, 0);
  };
  const Fit middles = [](Topology& t, const EdgeChain& c) {
    setCurveInterpolateEdgeMidpoints(tolerances(), t, c, true);
  };
  const Fit special = [](Topology& t, const EdgeChain& c) {
    setCurveInterpolateSpecial(tolerances(), t, c, {vertexAt(t, {2, 2, 0})}, true);
  };
  const Fit nothingFixed = [](Topology& t, const EdgeChain& c) {
    setCurveInterpolateSpecial(tolerances(), t, c, {}, false);
  };
  const struct {
    const char* name;
    Fit fit;
    std::vector<Point> points;
    bool closed;
    std::vector<Point> met;
  } cases[] = {
      {"vertices", vertices, zigzag, false, zigzag},
      {"vertices, closed", vertices, zigzag, true, zigzag},
      {"vertices, two at one place", vertices, loop, false, loop},
      {"middles", middles, zigzag, false, {{0, 0, 0}, {3, 2, 0}, {5, 1, 0}, {4, -2, 0}}},
      {"middles, closed", middles, zigzag, true, {{1, 1, 0}, {3, 2, 0}, {2, -1, 0}}},
      {"middle of one edge", middles, {{0, 0, 0}, {2, 2, 0}}, false, {{1, 1, 0}}},
      {"special", special, zigzag, false, {{0, 0, 0}, {2, 2, 0}, {5, 1, 0}, {4, -2, 0}}},
      {"special, closed", special, zigzag, true, {{2, 2, 0}, {5, 1, 0}, {2, -1, 0}}},
      {"two edges", nothingFixed, {{0, 0, 0}, {3, 0, 0}, {3, 3, 0}}, false, {{2.25, 0.75, 0}}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology t;
    const EdgeChain chain = addPolyline(t, c.points, c.closed);
    c.fit(t, EdgeChain());
    c.fit(t, chain);
    EXPECT_TRUE(sharingSingleCurve(chain));
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    EXPECT_EQ(chain.firstEdge().curve()->form, c.closed ? kPeriodic : kOpen);
    for (const Point& point : c.met) EXPECT_LT(distanceTo(chain, point), 1e-6);
    double covered = 0;
    for (const EdgeLink& link : chain.edges()) covered += endParam(link) - startParam(link);
    EXPECT_NEAR(covered, domainOf(*chain.firstEdge().curve()).size(), 1e-9);

    setCurvePolyline(t, chain);
    EXPECT_EQ(chain.lastEdge().curve()->deg, 1);
  }
}

TEST(ChainFitting, UnevenPointsOnAnArcGiveTheArcAtAnySize) {
  for (double radius : {0.01, 1.0, 1e4})
    for (bool closed : {false, true}) {
      SCOPED_TRACE(testing::Message() << radius << " " << closed);
      std::vector<Point> points;
      for (int step : {0, 1, 2, 5, 6, 9, 10, 11, 14, 15, 16})
        points.push_back(Point() + radius * Vector(std::cos(step / 3.0), std::sin(step / 3.0), 0));
      Topology t;
      const EdgeChain chain = addPolyline(t, points, closed);
      setCurveInterpolateVertices(t, chain, false);
      const SplineRef curve = chain.firstEdge().curve();
      const auto [first, last] = domainOf(*curve);
      for (double share = 0; share < 1; share += 0.01)
        EXPECT_NEAR(pointAt(*curve, std::lerp(first, last, share)).asVector().length() / radius, 1,
                    0.03);
    }
}

TEST(ChainFitting, ABlendIsTangentToBothNeighbours) {
  for (const auto& [oneEdge, size, hasHandles] :
       {std::tuple(true, 1, true), {false, 1, true}, {true, 1000, true}, {true, 1, false}}) {
    Topology t;
    std::vector<Point> points{{-1, 0, 0}, {0, 0, 0}, {0.5, 0.5, 0}, {2, 2, 0}, {2, 3, 0}};
    if (oneEdge) points.erase(points.begin() + 2);
    for (Point& point : points) point = Point() + size * point.asVector();
    EdgeChain all = addPolyline(t, points, false), bridge, rest;
    const Edge from = all.firstEdge(), to = all.lastEdge();
    for (Edge edge : {from, to}) {
      const Point a = edge.v1().position(), b = edge.v2().position();
      if (!hasHandles) setCurveWithEndPoints(t, edge, bezierCurve({a, a, b, b}), false);
    }
    all.removeEdge(from, bridge);
    bridge.removeEdge(to, rest);
    EXPECT_FALSE(setCurveBlendTangent(tolerances(), t, from, from, bridge));
    ASSERT_TRUE(setCurveBlendTangent(tolerances(), t, from, to, bridge));
    EXPECT_TRUE(fitsTogether(t));
    const SplineRef blend = bridge.firstEdge().curve();
    EXPECT_NEAR(derivativeAt(*blend, domainOf(*blend).min).normalized().x, 1, 1e-9);
    EXPECT_NEAR(derivativeAt(*blend, domainOf(*blend).max).normalized().y, 1, 1e-9);
    const auto length = [](const SplineRef& c) { return nq_len_bs(kernelSpline(c), 0, nullptr); };
    EXPECT_NEAR(length(bridge.firstEdge().computeTrimmedCurve()) / length(blend),
                oneEdge ? 1 : 0.25, 1e-3);
    EXPECT_LT(length(blend), 3.5 * size);  // a quarter of a circle is 3.14 long
  }
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
