/*
 * Keeps, for each quad on the way down a tree, the boundary segments that matter to it. The top
 * level is filled from the face's loops and deeper ones by filtering their parent; a split is
 * reported from the level where it happens up through its parents.
 */
#include "tessellation/boundary/OverlappingBoundaries.h"

#include <algorithm>

namespace krTess {

void OverlappingBoundary::fillFromFace(const ShellFaceTesselation& face) {
  m_parent = nullptr;
  m_segments.clear();
  for (const auto& loop : face.getBoundaries()) {
    const kr::vector<BoundarySample>& points = loop->getPoints();
    for (int i = 0; i + 1 < points.size(); ++i)
      m_segments.emplace_back(points[i].get(), points[i + 1].get());
  }
}

// A line may be drawn to the far end of a segment that touches the quad, so whatever lies near such
// a segment is needed too.
void OverlappingBoundary::fillFromParent(const SurfaceQuad& quad, OverlappingBoundary& parent) {
  constexpr double kNearTol = 10 * kSameUVTol;
  m_parent = &parent;
  m_segments.clear();
  const krLinear::Range2d box = quad.getUVBBox();
  krLinear::Range2d reach = box;
  for (const BoundarySegment& segment : parent.m_segments)
    if (boxesMeet(segment.box, box, kNearTol)) reach.include(segment.box);
  for (const BoundarySegment& segment : parent.m_segments) {
    if (!boxesMeet(segment.box, reach, kNearTol)) continue;
    m_segments.push_back(segment);
    // A number in the parent's list means nothing in this one.
    m_segments.back().rest = -1;
  }
}

void OverlappingBoundary::splitSegment(const BoundaryUVPoint* start, BoundaryUVPoint* inserted) {
  // Each level looks the segment up for itself, as its number differs between them. The first half
  // keeps its number and the second goes to the end, so other numbers stay valid: splitting
  // segment 2 of 5 links 2 to 5, splitting it again links 2 to 6 and 6 to 5.
  if (const int i = indexOfSegmentStartingAt(start); i >= 0) {
    const BoundarySegment whole = m_segments[i];
    m_segments[i] = {whole.start, inserted};
    m_segments[i].rest = int(m_segments.size());
    m_segments.emplace_back(inserted, whole.end).rest = whole.rest;
  }
  if (m_parent) m_parent->splitSegment(start, inserted);
}

int OverlappingBoundary::indexOfSegmentStartingAt(const BoundaryUVPoint* start) const {
  const auto found = std::ranges::find(m_segments, start, &BoundarySegment::start);
  return found == m_segments.end() ? -1 : int(found - m_segments.begin());
}

OverlappingBoundary& OverlappingBoundaries::push() {
  if (m_depth == m_levels.size()) m_levels.push_back(std::make_unique<OverlappingBoundary>());
  return *m_levels[m_depth++];
}

}  // namespace krTess
