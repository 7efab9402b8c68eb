/*
 * Checks the graph of edges and vertices that TopologyAlg makes of small closed loops. Corners go
 * through makeLoops into a mesh of vertices, lines and strips only; compute then fills the
 * topology, which the tests read by its counts, by EdgeIterator or from the first edge of a
 * boundary. The mesh must outlast the topology, and that the questions to its edges, so they are
 * declared in this order.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "geometry/mesh/repair/MeshLineTopology.h"
#include "krLinear/operations.h"

namespace krGeom::MeshLineTopology {
namespace {

using Corners = std::vector<krLinear::Point>;

// Closed loops, each side cut into segments.
CompactMesh makeLoops(const std::vector<Corners>& loops, int numSegments = 20) {
  CompactMesh mesh;
  Array<MeshVertex> vertices;
  Array<MeshLine> lines;
  kr::vector<kr::vector<int>> strips;
  for (const Corners& corners : loops) {
    kr::vector<int> strip;
    for (std::size_t i = 0; i < corners.size(); ++i) {
      // Stops short of the next corner, which begins the next side: so no vertex comes twice, and
      // with 20 segments corner i is at position 20 i.
      for (int k = 0; k < numSegments; ++k) {
        const krLinear::Point p =
            interpolate(corners[i], corners[(i + 1) % corners.size()], k / double(numSegments));
        strip.append(vertices.size());
        vertices.append({float(p.x), float(p.y), float(p.z)});
      }
    }
    // A strip leaves its closing segment unsaid, but the lines must have it: with 80 vertices the
    // last line goes from position 79 to 0.
    for (int k = 0; k < strip.size(); ++k) {
      lines.append({{strip[k], strip[(k + 1) % strip.size()]}});
    }
    strips.append(strip);
  }
  mesh.copyVertices(vertices.size(), vertices.data());
  mesh.resizeLineArray(lines.size());
  std::copy(lines.begin(), lines.end(), mesh.getLines());
  mesh.getLineStrips() = MeshSequence(strips);
  return mesh;
}

Corners square(double x, double y, bool clockwise = false) {
  Corners corners = {{x, y, 0}, {x + 1, y, 0}, {x + 1, y + 1, 0}, {x, y + 1, 0}};
  if (clockwise) std::reverse(corners.begin(), corners.end());
  return corners;
}

TEST(MeshLineTopology, NeighboursShareAnEdge) {
  for (const bool clockwise : {false, true}) {
    // The gap of 0.001 is within the tolerance of 0.01; the third square is beside nothing and
    // must get no edge.
    const CompactMesh mesh = makeLoops({square(0, 0), square(1.001, 0, clockwise), square(5, 5)});
    TopologyAlg topology(mesh);
    EXPECT_FALSE(EdgeIterator(topology).valid());
    ASSERT_TRUE(topology.compute(0.01));
    EXPECT_EQ(topology.getNumEdges(), 2);
    EXPECT_EQ(topology.getNumVertices(), 2);
    // True counts as 1: squares that run alike pass the common side in opposite directions, but if
    // one is clockwise, one of the two has to turn.
    EXPECT_EQ(topology.getOrientation().numSet(), clockwise);

    EdgeIterator it(topology);
    const kr::Reference<Edge> edge = it.getEdge(), twin = edge->getTwin();
    EXPECT_TRUE(edge->isLinear());
    EXPECT_EQ(edge->isTwinReversed(), clockwise);
    EXPECT_EQ(edge->getFirstPoint()->index, 20);  // the side from (1, 0) to (1, 1)
    EXPECT_EQ(edge->getSecondPoint()->index, 40);
    EXPECT_EQ(edge->getNextOnBoundary().get(), edge.get());
    EXPECT_EQ(twin->getBoundary(), 1);
    EXPECT_EQ(edge->getFirstVertex().get(),
              (clockwise ? twin->getFirstVertex() : twin->getSecondVertex()).get());
    EXPECT_LT(distance(edge->getFirstVertex()->getPosition(), {1.0005, 0, 0}), 1e-4);
    EXPECT_EQ(edge->getFirstVertex()->getDegree(), 1);
    it.next();
    EXPECT_EQ(it.getEdge().get(), twin.get());
    it.next();
    EXPECT_FALSE(it.valid());

    ASSERT_TRUE(topology.compute(0.01));  // afresh
    EXPECT_EQ(topology.getNumEdges(), 2);
  }
}

TEST(MeshLineTopology, FourSquaresMeet) {
  const CompactMesh mesh = makeLoops({square(0, 0), square(1, 0), square(0, 1), square(1, 1)});
  TopologyAlg topology(mesh);
  ASSERT_TRUE(topology.compute(0.01));
  // Four common sides give two edges each. The vertices are the centre and the outer ends of these
  // sides, such as (1, 0).
  EXPECT_EQ(topology.getNumEdges(), 8);
  EXPECT_EQ(topology.getNumVertices(), 5);
  int numMeeting = 0;
  for (EdgeIterator it(topology); it.valid(); it.next()) {
    for (const auto& vertex : {it.getEdge()->getFirstVertex(), it.getEdge()->getSecondVertex()}) {
      if (vertex->getDegree() != 4) continue;
      ++numMeeting;
      EXPECT_LT(distance(vertex->getPosition(), {1, 1, 0}), 1e-6);
    }
  }
  EXPECT_EQ(numMeeting, 8);
  const kr::Reference<Edge> edge = topology.getFirstEdgeOnBoundary(0);
  EXPECT_EQ(edge->getSecondPoint().get(), edge->getNextOnBoundary()->getFirstPoint().get());
}

// Wherever each boundary begins, and however coarse it is.
TEST(MeshLineTopology, TilesShareAllSides) {
  for (const int numSegments : {1, 2, 5}) {
    for (int first = 0; first < 4; ++first) {
      std::vector<Corners> tiles;
      for (int i = 0; i < 9; ++i) {
        tiles.push_back(square(i % 3, i / 3));
        // Gives tiles of one mesh different first corners: for first = 1 tile 0 begins with corner
        // 1, tile 1 with corner 2, and tile 3 with corner 0 again.
        std::rotate(tiles[i].begin(), tiles[i].begin() + (first * (i + 1)) % 4, tiles[i].end());
      }
      const CompactMesh mesh = makeLoops(tiles, numSegments);
      TopologyAlg topology(mesh);
      EXPECT_TRUE(topology.compute(0.01));
      // A grid of 3 by 3 has 6 upright and 6 level sides between tiles.
      EXPECT_EQ(topology.getNumEdges(), 2 * 12) << numSegments << ' ' << first;
    }
  }
}

TEST(MeshLineTopology, WholeBoundaries) {
  const CompactMesh mesh = makeLoops({square(0, 0), square(0, 0, true)});
  TopologyAlg topology(mesh);
  ASSERT_TRUE(topology.compute(0.01));
  EXPECT_EQ(topology.getNumEdges(), 2);
  EXPECT_EQ(topology.getNumVertices(), 0);
  const kr::Reference<Edge> edge = topology.getFirstEdgeOnBoundary(0);
  EXPECT_TRUE(edge->isCircular());
  EXPECT_FALSE(edge->isTwinReversed());
  EXPECT_EQ(edge->getFirstPoint().get(), edge->getSecondPoint().get());
}

// Three pieces of a band with a twist cannot all be turned to fit.
TEST(MeshLineTopology, TwistedBand) {
  // The side makes half a turn in a whole round, so its ends swap: at(3, 2) and at(0, -2) are both
  // (8, 0, 0), up to rounding.
  const auto at = [](int i, double side) {
    const double angle = i * 2 * std::numbers::pi / 3, r = 10 + side * std::cos(angle / 2);
    return krLinear::Point(r * std::cos(angle), r * std::sin(angle), side * std::sin(angle / 2));
  };
  std::vector<Corners> loops;
  for (int i = 0; i < 3; ++i) loops.push_back({at(i, 2), at(i, -2), at(i + 1, -2), at(i + 1, 2)});
  const CompactMesh mesh = makeLoops(loops);
  TopologyAlg topology(mesh);
  // Two joints are passed in opposite directions, the third in the same one. Turning a piece
  // changes both its joints, so an odd number of bad ones remains.
  EXPECT_FALSE(topology.compute(0.05));
  EXPECT_EQ(topology.getNumEdges(), 6);
}

}  // namespace
}  // namespace krGeom::MeshLineTopology
