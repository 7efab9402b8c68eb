#pragma once

#include <memory>
#include <vector>

#include "tessellation/boundary/ShellFaceTesselation.h"

namespace krTess {

// From one sample of a loop to the next.
struct BoundarySegment {
  BoundarySegment(BoundaryUVPoint* start, BoundaryUVPoint* end)
      : box(boxAround(start->uv(), end->uv())), start(start), end(end) {}

  krLinear::Range2d box;
  BoundaryUVPoint *start, *end;
  int rest = -1;  // after a split, the segment that goes on from `end` along the same chord
};

// The boundary segments near one quad. Their numbers hold for as long as that quad is walked.
class OverlappingBoundary {
 public:
  void fillFromFace(const ShellFaceTesselation& face);
  void fillFromParent(const SurfaceQuad& quad, OverlappingBoundary& parent);
  // The loop has got a sample after `start`: tells this level and those above it.
  void splitSegment(const BoundaryUVPoint* start, BoundaryUVPoint* inserted);

  const std::vector<BoundarySegment>& segments() const { return m_segments; }
  int indexOfSegmentStartingAt(const BoundaryUVPoint* start) const;  // or -1

 private:
  std::vector<BoundarySegment> m_segments;
  OverlappingBoundary* m_parent = nullptr;
};

// A stack with one level for each quad on the way down a tree. Levels keep their memory.
class OverlappingBoundaries {
 public:
  void reset() { m_depth = 0; }
  OverlappingBoundary& push();
  void pop() { --m_depth; }

 private:
  std::vector<std::unique_ptr<OverlappingBoundary>> m_levels;
  std::size_t m_depth = 0;
};

}  // namespace krTess
