/*
 * Tests how a network is cut at its vertices, cleared of loose ends and extruded. The cutting is
 * checked on arcs of radius 1, whose length is their angle, so that the lengths of the pieces show
 * whether a stretch is missing or doubled. The other tests start from small sketches and count
 * what remains, or let CNetBuilder make faces of the prism.
 */
#include "modeldefn/curvenet/surfacing/TestSketches.h"

namespace krModeling::sketches {
namespace {

using CNetCrvTopo::Curve;

TEST(CurveTopology, CurvesAreCutAtTheirVertices) {
  const struct {
    const char* name;
    double angle;                   // of the arc
    std::vector<double> fractions;  // of the references
    // Entries are the cut pieces in the map. The arc with references at its two ends is one
    // segment but no entry, because its spline is shared and not cut.
    int segments, entries;
    double length;  // of all, as a fraction
  } cases[] = {
      {"ends only", kPi, {0, 1}, 1, 0, 1},
      {"listed out of order", kPi, {1, 0, 0.5}, 2, 2, 1},
      {"a loose end", kPi, {0, 0.5}, 1, 1, 0.5},
      {"twice at an end", kPi, {0, 1, 1}, 1, 1, 1},
      {"one reference", kPi, {0.5}, 0, 0, 0},
      {"across the seam", 2 * kPi, {0.25, 0.5, 0.75}, 3, 3, 1},
      {"up to the seam", 2 * kPi, {0, 0.5}, 2, 2, 1},
      {"from the seam", 2 * kPi, {0.5, 1}, 2, 2, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    Topology topology;
    Curve* curve = topology.createCurve(arc(1, c.angle).release());
    const nq_spline* whole = curve->spline.get();
    // Every reference gets a vertex of its own at the matching point of the arc, even where two
    // have the same parameter.
    for (double f : c.fractions)
      topology.createVertexRef(curve, topology.createVertex(krLinear::Point() + at(whole, f)),
                               domainOf(whole).at(f));
    kr::map<Curve*, Topology::SegmentSource> sources;
    const std::unique_ptr<Topology> parts(topology.partitionCurvesIntoSegments(sources));
    EXPECT_EQ(parts->getCurves().size(), c.segments);
    EXPECT_EQ(sources.size(), c.entries);
    double length = 0;
    for (const Curve* part : parts->getCurves()) {
      length += surfacing::lengthOf(part->spline.get());
      for (const CNetCrvTopo::VertexRef* ref : part->refs) {
        // A piece's references must be at the ends of its own spline's domain, also where it was
        // joined across the seam.
        EXPECT_TRUE(ref->isEnd());
        EXPECT_LT(
            distance(pointAt(part->spline.get(), ref->param), ref->vertex->position.asVector()),
            1e-9);
      }
    }
    EXPECT_NEAR(length, c.length * c.angle, 1e-6);
  }
}

// The chain hangs on the corner (2, 2), which keeps the two curves of the square. The second call
// finds nothing more to remove.
TEST(CurveTopology, LooseChainsArePeeledOff) {
  const auto topology = sketch(square() + Polylines{path({{2, 2}, {3, 3}, {4, 3}, {5, 5}})});
  EXPECT_TRUE(topology->removeDanglingGeomtry());
  EXPECT_EQ(topology->getCurves().size(), 4);
  EXPECT_EQ(topology->getVertices().size(), 4);
  EXPECT_FALSE(topology->removeDanglingGeomtry());
}

TEST(CurveTopology, OnlyClosedLoopsAreExtruded) {
  // The grid does not meet the terms of isClosedLoops, so no prism is begun.
  EXPECT_EQ(extrude(*sketch(grid(2, 1)), {0, 0, 3}), nullptr);
  const std::unique_ptr<Topology> box(extrude(*sketch(square()), {0, 0, 3}));
  const OwnedNetwork network(CNetBuilder().build(*box));
  ASSERT_EQ(network->Faces(), 6);
  surface(*network);
  Vec middles;
  // In a box the middles of opposite faces balance around the centre. With a base of 2 by 2 and a
  // height of 3 the mean is (1, 1, 1.5), and a misplaced face would shift it.
  for (const CNetFace* face : network->FaceList()) middles += at(face->FinalSurface(), 0.5, 0.5);
  EXPECT_LT(distance(middles / 6, {1, 1, 1.5}), 1e-9);
}

}  // namespace
}  // namespace krModeling::sketches
