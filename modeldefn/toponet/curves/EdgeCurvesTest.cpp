#include "modeldefn/toponet/TestNetworks.h"
#include "modeldefn/toponet/curves/CoedgeChain.h"
#include "modeldefn/toponet/curves/EdgeChain.h"
#include "modeldefn/toponet/curves/SplitEdge.h"
#include "modeldefn/toponet/surfaces/ParamBoundary.h"
#include "modeldefn/toponet/surfaces/PlanarCaps.h"

namespace krModeling::CNetTopo::test {
namespace {

Point middleOf(Edge edge) { return edge.evaluate((edge.t0() + edge.t1()) / 2); }

Face addDisc(Topology& t, Edge rim, bool reversed) {
  const Face face = t.allocLoop(t.allocFace(nullptr), rim, reversed).face();
  setPlanarCapSurface(t, face, {{}, Vector::xAxis, Vector::yAxis, false}, 2);
  return face;
}

TEST(EdgeCurves, AVertexOnTheSeamMeansTheEndThatTheDirectionTells) {
  Topology t;
  const Vertex below = t.allocVertex({0, -1, 0}), seam = t.allocVertex({1, 0, 0});
  for (bool reversed : {false, true}) {
    const Edge edge = reversed ? t.allocEdge(seam, below) : t.allocEdge(below, seam);
    setCurveProjectVertices(t, edge, circle({}, 1), reversed);
    EXPECT_EQ(edge.reversed(), reversed);
    EXPECT_GT(middleOf(edge).x, 0.5);
    const SplineRef along = edge.computeTrimmedCurveWithEdgeSense();
    EXPECT_LT(distance(pointAt(*along, edge.t0()), edge.v1().position()), 1e-9);
  }
  EXPECT_TRUE(fitsTogether(t));
}

TEST(EdgeCurves, AShapeFollowsItsVertices) {
  for (bool stretchOnly : {false, true})
    for (bool reversed : {false, true}) {
      Topology t;
      const Vertex a = t.allocVertex({5, -3, 1}), b = t.allocVertex({5, 3, 1});
      const Edge edge = reversed ? t.allocEdge(b, a) : t.allocEdge(a, b);
      setCurveWithEndPoints(t, edge, circle({2, 0, 0}, 1, kPi), reversed);
      setCurveScaleRotate(tolerances(), t, edge, stretchOnly);
      EXPECT_NEAR(distance(middleOf(edge), Point(5, 0, 1)), stretchOnly ? 1 : 3, 1e-9);

      const Edge copy = t.allocEdge(t.allocVertex({5, -3, 2}), t.allocVertex({5, 3, 2}));
      setCurveCopyAnotherEdge(t, copy, edge, krLinear::AffineMatrix().translate(0, 0, 1), false);
      EXPECT_TRUE(fitsTogether(t));
    }
}

TEST(EdgeCurves, WhatIsMissingOrNearEnoughChangesNothing) {
  Topology t;
  const Vertex v = t.allocVertex({});
  const Edge bare = t.allocEdge(v, v), line = addLine(t, v, t.allocVertex({1, 0, 0}));
  const auto before = t.createState();
  Edge half;
  setPositionTolerance(tolerances(), t, v, {0.0009, 0.0009, 0.0009});
  setCurveScaleRotate(tolerances(), t, bare, false);
  setLineCurve(t, {});
  EXPECT_FALSE(setCurveFromParamCurve(tolerances(), t, line.firstCoedge()));
  EXPECT_FALSE(splitEdge(t, bare, half, 0.5));
  EXPECT_FALSE(splitEdge(t, line, half, 1.0));
  EXPECT_EQ(t.createState(), before);
}

TEST(SplitEdge, AClosedEdgeFallsIntoOneChainHoweverItIsTurned) {
  for (int variant = 0; variant < 8; ++variant) {
    SCOPED_TRACE(variant);
    const bool edgeReversed = variant & 1, coedgeReversed = variant & 2, offSeam = variant & 4;
    Topology t;
    const Vertex v = t.allocVertex(offSeam ? Point(0.6, 0.8, 0) : Point(1, 0, 0));
    const Edge rim = t.allocEdge(v, v);
    setCurveProjectVertices(t, rim, circle({}, 1), edgeReversed);
    const Face face = addDisc(t, rim, coedgeReversed);
    Edge second, third;
    const Vertex made = splitEdge(t, rim, second, Point(-3, 0, 0));
    EXPECT_LT(distance(made.position(), Point(-1, 0, 0)), 1e-9);
    ASSERT_TRUE(splitEdge(t, edgeReversed ? rim : second, third, Point(0.8, -0.6, 0)));
    EXPECT_TRUE(fitsTogether(t));
    EXPECT_NEAR(measure(t).area, kPi, 1e-3);

    kr::vector<CoedgeChain> chains;
    createChains(face.firstLoop(), chains);
    ASSERT_EQ(chains.size(), 1);
    EXPECT_EQ(chains[0].v1(), v);
    EXPECT_EQ(chains[0].curveReversed(), edgeReversed != coedgeReversed);

    // From the parameter curves to a new curve in space, and back.
    const SplineRef old = rim.curve();
    ASSERT_TRUE(chains[0].setCurveFromParamCurve(tolerances(), t));
    EXPECT_TRUE(rim.curve() != old && rim.curve() == third.curve());
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    ParamCurves pieces;
    for (Coedge coedge : chains[0].coedges()) pieces.append(coedge.paramCurve());
    chains[0].setParamCurve(t, compactSpline(kernelCurve(pieces).get()), face.surface());
    EXPECT_TRUE(fitsTogether(t, 1e-3));
    ASSERT_TRUE(setCurveFromParamCurve(tolerances(), t, third.firstCoedge()));
    EXPECT_TRUE(fitsTogether(t, 1e-3));
  }
}

TEST(CoedgeChain, ChainsBeginWhereTheCurveChanges) {
  Topology t;
  const Loop loop = addSquare(t).firstLoop();
  Edge half;
  splitEdge(t, loop.firstCoedge().edge(), half, 0.25);
  kr::vector<CoedgeChain> chains;
  createChains(loop, chains);
  ASSERT_EQ(chains.size(), 4);
  EXPECT_EQ(chains[0].v1().position(), Point(1, 0, 0));
  EXPECT_EQ(chains[3].size(), 2);
  EXPECT_EQ(domainOf(*chains[3].computeTrimmedCurve()), krLinear::Range1d(0, 1));
}

// The x of its vertices; fails where the links don't meet.
std::string pathOf(const EdgeChain& chain) {
  std::string path;
  for (Vertex v : chain.vertices()) path += char('0' + v.position().x);
  auto at = chain.vertices().begin();
  for (const EdgeLink& link : chain.edges()) EXPECT_EQ(link.v1(), *at++);
  return path;
}

TEST(EdgeChain, IsBuiltCutAndTurned) {
  Topology t;
  const auto v = addVertices(t, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
  const Edge a = t.allocEdge(v[0], v[1]), b = t.allocEdge(v[2], v[1]), c = t.allocEdge(v[2], v[3]);
  EdgeChain chain, rest;
  EXPECT_FALSE(chain.create({a, b, t.allocEdge(v[3], v[1])}));
  EXPECT_FALSE(chain.create({a, c}));
  ASSERT_TRUE(chain.create({c, a, b}));
  EXPECT_EQ(pathOf(chain), "0123");
  ASSERT_TRUE(chain.add(t.allocEdge(v[3], v[0])));
  EXPECT_EQ(chain.numVertices(), 0);
  EXPECT_FALSE(chain.append(a, false));
  EXPECT_FALSE(chain.splitBefore(b, rest));
  ASSERT_TRUE(chain.removeEdge(b, rest));
  EXPECT_EQ(pathOf(chain) + pathOf(rest), "2301");
  ASSERT_TRUE(chain.splitBefore(a, rest));
  EXPECT_EQ(pathOf(chain) + " " + pathOf(rest), "230 01");
}

TEST(EdgeChain, TakesInTheHalvesOfSplitEdges) {
  for (bool reversed : {false, true}) {
    Topology t;
    const Vertex v = t.allocVertex({});
    const Edge ring = t.allocEdge(v, v);
    EdgeChain chain;
    chain.append(ring, reversed);
    for (double x : {2, 1}) {
      Edge half;
      t.setPosition(t.splitEdge(ring, half), {x, 0, 0});
      ASSERT_TRUE(chain.handleSplitEdge(ring, half));
    }
    EXPECT_EQ(pathOf(chain), reversed ? "0210" : "0120");
  }
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
