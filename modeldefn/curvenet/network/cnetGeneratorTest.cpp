#include "modeldefn/curvenet/network/cnetGenerator.h"
#include "modeldefn/curvenet/surfacing/TestSketches.h"
#include "nq/nq_topo.h"

namespace krModeling::sketches {
namespace {

using krNQ::nqCompactSpline;

// Vertices, curves and faces; every reference must lie on its vertex.
std::array<int, 3> countsOf(const Topology& topology) {
  for (const CNetCrvTopo::Curve* curve : topology.getCurves())
    for (const CNetCrvTopo::VertexRef* ref : curve->refs)
      EXPECT_LT(
          distance(pointAt(curve->spline.get(), ref->param), ref->vertex->position.asVector()),
          1e-6);
  const OwnedNetwork network(CNetBuilder().build(topology));
  return {topology.getVertices().size(), topology.getCurves().size(),
          network ? network->Faces() : 0};
}

nqCompactSpline line(const Vec& a, const Vec& b) {
  return nqCompactSpline(surfacing::bezierOf({a, b}));
}

TEST(cnetGenerator, SurfacesGiveTheirKnotLines) {
  const double centre[3] = {}, z[3] = {0, 0, 1};
  const struct {
    const char* name;
    OwnedSurface surface;
    std::array<int, 3> counts;
  } cases[] = {
      {"patch", surfaceLike(hill, 3, 2, 2), {9, 6, 4}},
      {"cylinder", cylinder(10, 2 * kPi, 20), {8, 7, 4}},
      {"torus", OwnedSurface(nq_srf_tor(centre, z, 10, 3, nullptr)), {16, 10, 16}},
      {"sphere", OwnedSurface(nq_srf_sph(centre, 10, nullptr)), {6, 6, 24}},
  };
  for (const auto& c : cases) {
    Topology topology;
    EXPECT_TRUE(cnetGenerator().surfaceCurveTopology(krNQ::nqCompactSurface(c.surface), topology));
    EXPECT_EQ(countsOf(topology), c.counts) << c.name;
  }
  Topology topology;
  EXPECT_FALSE(cnetGenerator().surfaceCurveTopology({}, topology));
}

TEST(cnetGenerator, AnOffsetReachesTheEndOfItsCurve) {
  Topology strip, ring;
  EXPECT_FALSE(cnetGenerator().offsetCurveNet({}, false, {0, 0, 1}, 1, strip));
  EXPECT_TRUE(cnetGenerator().offsetCurveNet(line({}, {5, 0, 0}), false, {0, 0, 1}, 1, strip));
  EXPECT_EQ(countsOf(strip), (std::array{4, 4, 1}));
  const CNetCrvTopo::Vertex* last = *--strip.getVertices().end();
  EXPECT_LT(distance(last->position.asVector(), {5, -1, 0}), 1e-9);

  EXPECT_TRUE(
      cnetGenerator().offsetCurveNet(nqCompactSpline(arc(5, 2 * kPi)), false, {0, 0, 1}, 1, ring));
  EXPECT_EQ(ring.getVertices().size(), 2);
}

TEST(cnetGenerator, ASweepHasAFaceForEachProfile) {
  const nqCompactSpline rail = line({}, {0, 0, 5});
  const nqCompactSpline first = line({}, {1, 0, 0}), second = line({1, 0, 0}, {1, 1, 0});
  Topology none, one, two;
  EXPECT_FALSE(cnetGenerator().sweepProfileAlongRail({}, rail, none));
  EXPECT_FALSE(cnetGenerator().sweepProfileAlongRail({first}, {}, none));
  EXPECT_TRUE(cnetGenerator().sweepProfileAlongRail({first}, rail, one));
  EXPECT_EQ(countsOf(one)[2], 1);
  EXPECT_TRUE(cnetGenerator().sweepProfileAlongRail({first, second}, rail, two));
  EXPECT_EQ(countsOf(two), (std::array{6, 5, 2}));
}

TEST(cnetGenerator, FacesOfAShellShareTheirEdge) {
  const auto faceAt = [](double start) {
    return nq_face_srf(
        surfaceLike([=](double u, double v) { return plane(start + u, v); }).release());
  };
  const krNQ::NQSharedHandle<nq_shell> shell = nq_sh_face(faceAt(0));
  ASSERT_EQ(nq_sh_join_face_e(shell.get(), faceAt(1), 1e-5, 1e-5, 0, 0), 1);
  Topology topology;
  EXPECT_TRUE(cnetGenerator().shellCurveTopology(shell, topology));
  EXPECT_EQ(countsOf(topology), (std::array{6, 7, 2}));
}

TEST(cnetGenerator, ThePolesOfAShellStayApart) {
  const double centre[3] = {};
  Topology topology;
  EXPECT_TRUE(cnetGenerator().shellCurveTopology(
      nq_sh_face(nq_face_srf(nq_srf_sph(centre, 10, nullptr))), topology));
  EXPECT_EQ(countsOf(topology)[0], 2);
}

}  // namespace
}  // namespace krModeling::sketches
