#pragma once

#include <memory>
#include <vector>

#include "geometry/mesh/queries/MeshLineProximity.h"
#include "geometry/mesh/repair/MeshLineTopology.h"
#include "krLinear/operations.h"
#include "krUtil/CircularRange.h"

// What MeshLineTopology works on.
namespace krGeom::MeshLineTopology {

// A stretch of a boundary that lies close to another one.
struct ProximityRegion {
  int boundary, other;
  krUtil::CircularRange domain;              // on the boundary
  kr::vector<krUtil::CircularRange> ranges;  // on the other one; just one when there is a twin

  ProximityRegion* twin = nullptr;
  bool twinReversed = false;  // whether both run the same way
  double score = -1;          // the lower, the closer
  bool circular = false;
  bool removed = false;

  ProximityRegion *next = nullptr, *previous = nullptr;  // around the boundary
  kr::Reference<Edge> edge;
  kr::Reference<Vertex> vertices[2];

  const krUtil::CircularRange& range() const { return ranges[0]; }
};

// The boundaries and the regions on each of them.
class LineRegions {
 public:
  using Regions = std::vector<std::unique_ptr<ProximityRegion>>;

  explicit LineRegions(const CompactMesh& mesh);

  // Finds all pairs of regions that are each other's twin.
  void findTwins(double tolerance);

  int numBoundaries() const { return m_strips.size(); }
  int length(int boundary) const { return m_strips.lengths()[boundary]; }
  int vertexAt(int boundary, int position) const { return m_strips.start(boundary)[position]; }
  krLinear::Point pointAt(int boundary, int position) const {
    return m_mesh.getVertices()[vertexAt(boundary, position)].asPoint();
  }
  // Of the segment from a position to the next one.
  double lengthAfter(int boundary, int position) const {
    return krLinear::distance(pointAt(boundary, position),
                              pointAt(boundary, (position + 1) % length(boundary)));
  }
  // The position on a boundary that is nearest to a place on another one, or -1 if no line of it is
  // close.
  int closestPosition(int boundary, int position, int onBoundary) const;

  Regions& on(int boundary) { return m_regions[boundary]; }
  const Regions& on(int boundary) const { return m_regions[boundary]; }
  template <class Visit>
  void forEach(const Visit& visit) const {
    for (const Regions& regions : m_regions) {
      for (const auto& region : regions) visit(*region);
    }
  }
  void eraseRemoved();

 private:
  Regions gather(int boundary) const;
  void fillGaps(ProximityRegion& region) const;
  bool isBeside(const ProximityRegion& region, const krUtil::CircularRange& gap) const;
  void makeTwins(ProximityRegion& a, ProximityRegion& b) const;

  const CompactMesh& m_mesh;
  const MeshSequence& m_strips;
  Array<int> m_boundaryOf, m_positionOf;  // of each vertex
  std::unique_ptr<MeshLineProximity> m_proximity;
  std::vector<Regions> m_regions;
};

}  // namespace krGeom::MeshLineTopology
