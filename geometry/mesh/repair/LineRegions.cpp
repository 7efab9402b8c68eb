// An octree over the vertices finds what lies close to each one. Neighbours with close vertices on
// the same boundary grow into regions, and two regions that name each other are twins.

#include "geometry/mesh/repair/LineRegions.h"

#include <algorithm>
#include <cfloat>
#include <map>

#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "krLinear/operations.h"

namespace krGeom::MeshLineTopology {

using krUtil::CircularRange;

namespace {

// Takes the other region in if both touch on their boundary.
bool absorb(ProximityRegion& region, const ProximityRegion& other) {
  if (!region.domain.merge(other.domain)) return false;
  for (const CircularRange& range : other.ranges) krUtil::merge(region.ranges, range);
  return true;
}

bool areTwins(const ProximityRegion& a, const ProximityRegion& b) {
  return !b.twin && a.boundary == b.other && a.other == b.boundary && a.ranges.size() == 1 &&
         b.ranges.size() == 1 && a.domain.contains(b.range()) && b.domain.contains(a.range()) &&
         a.domain.full() == b.domain.full();
}

}  // namespace

LineRegions::LineRegions(const CompactMesh& mesh)
    : m_mesh(mesh),
      m_strips(mesh.getLineStrips()),
      m_boundaryOf(mesh.getNumVertices()),
      m_positionOf(mesh.getNumVertices()),
      m_regions(m_strips.size()) {
  std::fill(m_boundaryOf.begin(), m_boundaryOf.end(), -1);
  for (int b = 0; b < numBoundaries(); ++b) {
    for (int k = 0; k < length(b); ++k) {
      m_boundaryOf[vertexAt(b, k)] = b;
      m_positionOf[vertexAt(b, k)] = k;
    }
  }
}

int LineRegions::closestPosition(int boundary, int position, int onBoundary) const {
  const int vertex = vertexAt(boundary, position);
  const krLinear::Point p = pointAt(boundary, position);
  double nearest2 = DBL_MAX;
  int closest = -1;
  for (int i = 0; i < m_proximity->numLines(vertex); ++i) {
    const MeshLine& line = m_mesh.getLines()[m_proximity->lineIndices(vertex)[i]];
    if (m_boundaryOf[line[0]] != onBoundary) continue;
    for (const int end : line.vertices) {
      const double d2 = distance2(p, m_mesh.getVertices()[end].asPoint());
      if (!(d2 < nearest2)) continue;
      nearest2 = d2;
      closest = m_positionOf[end];
    }
  }
  return closest;
}

void LineRegions::findTwins(double tolerance) {
  SimpleMeshCache cache;
  const kr::Reference<Octree> octree = cache.getOctree(m_mesh, 32);
  const kr::Reference<OctreeLines> lines = cache.getOctreeLines(m_mesh);
  m_proximity = std::make_unique<MeshLineProximity>(m_mesh, *octree, *lines);
  m_proximity->compute(tolerance);

  m_regions.clear();
  for (int b = 0; b < numBoundaries(); ++b) {
    m_regions.push_back(gather(b));
    for (const auto& region : m_regions[b]) fillGaps(*region);
  }
  for (const Regions& regions : m_regions) {
    for (const auto& region : regions) {
      if (region->twin) continue;
      for (const auto& other : m_regions[region->other]) {
        if (!areTwins(*region, *other)) continue;
        makeTwins(*region, *other);
        break;
      }
      region->removed = !region->twin;
    }
  }
  eraseRemoved();
}

// A region for each run of vertices with a close vertex on one other boundary, in the order of
// these.
LineRegions::Regions LineRegions::gather(int boundary) const {
  std::map<int, Regions> found;  // by the other boundary
  VisitMarks seen(numBoundaries());
  for (int k = 0; k < length(boundary); ++k) {
    seen.clear();
    seen.mark(boundary);
    const int vertex = vertexAt(boundary, k);
    for (int i = 0; i < m_proximity->numLines(vertex); ++i) {
      const int line = m_proximity->lineIndices(vertex)[i];
      const int other = m_boundaryOf[m_mesh.getLines()[line][0]];
      if (other < 0 || !seen.mark(other)) continue;
      const int closest = closestPosition(boundary, k, other);
      auto region = std::make_unique<ProximityRegion>();
      region->boundary = boundary;
      region->other = other;
      region->domain = CircularRange(k, k, length(boundary));
      region->ranges.append(CircularRange(closest, closest, length(other)));
      Regions& regions = found[other];
      if (regions.empty() || !absorb(*regions.back(), *region)) {
        regions.push_back(std::move(region));
      } else if (regions.size() > 1 && absorb(*regions.back(), *regions.front())) {
        regions.erase(regions.begin());  // the run has come round to where it began
      }
    }
  }
  Regions all;
  for (auto& [other, regions] : found)
    std::move(regions.begin(), regions.end(), back_inserter(all));
  return all;
}

void LineRegions::fillGaps(ProximityRegion& region) const {
  if (region.ranges.size() < 2) return;
  kr::vector<CircularRange> ranges = region.ranges;
  std::sort(ranges.begin(), ranges.end(), [](const CircularRange& a, const CircularRange& b) {
    return a.start() != b.start() ? a.start() < b.start() : a.size() < b.size();
  });
  kr::vector<CircularRange> filled;
  for (int i = 0; i < ranges.size(); ++i) {
    const CircularRange &range = ranges[i], &after = ranges[(i + 1) % ranges.size()];
    krUtil::merge(filled, range);
    const CircularRange gap(range.end() + 1, after.start() - 1, range.modulus());
    if (isBeside(region, gap)) krUtil::merge(filled, gap);
  }
  region.ranges.swap(filled);
}

// Whether all of a stretch of the other boundary has its closest vertices in the region.
bool LineRegions::isBeside(const ProximityRegion& region, const CircularRange& gap) const {
  for (int i = 0; i < gap.size(); ++i) {
    const int position = (gap.start() + i) % gap.modulus();
    const int closest = closestPosition(region.other, position, region.boundary);
    if (closest < 0 || !region.domain.contains(closest)) return false;
  }
  return true;
}

// The segments beside each other vote on whether the boundaries run the same way.
void LineRegions::makeTwins(ProximityRegion& a, ProximityRegion& b) const {
  a.twin = &b;
  b.twin = &a;
  int vote = 0;
  const CircularRange& range = a.range();
  for (int i = 0; i + 1 < range.size(); ++i) {
    const int p = (range.start() + i) % range.modulus(), p2 = (p + 1) % range.modulus();
    const int q = closestPosition(a.other, p, a.boundary);
    if (q < 0 || !a.domain.contains(q) || q == a.domain.end()) continue;
    const int q2 = (q + 1) % a.domain.modulus();
    const krLinear::Vector u = pointAt(a.boundary, q2) - pointAt(a.boundary, q);
    const krLinear::Vector v = pointAt(a.other, p2) - pointAt(a.other, p);
    vote += u * v >= 0 ? 1 : -1;
  }
  a.twinReversed = b.twinReversed = vote > 0;
}

void LineRegions::eraseRemoved() {
  for (Regions& regions : m_regions) {
    std::erase_if(regions, [](const auto& region) { return region->removed; });
  }
}

}  // namespace krGeom::MeshLineTopology
