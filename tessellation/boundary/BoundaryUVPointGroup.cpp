/*
 * Cuts a loop's closed (u, v) polyline into runs with boxes and tells where a point lies relative
 * to it. Queries test the boxes of whole blocks first, then those of runs, and walk segments only
 * where both pass. A run knows its last sample by pointer and keeps the position as a hint, so
 * samples inserted later need no new build.
 */
#include "tessellation/boundary/BoundaryUVPointGroup.h"

#include <algorithm>
#include <cmath>

namespace krTess {

using krLinear::Point2;
using krLinear::Range2d;

void BoundaryUVPointGroup::build(const kr::vector<BoundarySample>& samples) {
  KR_CHECK(m_runLength >= 2);
  m_samples = &samples;
  m_runs.clear();
  m_blocks.clear();
  // Runs overlap by one sample so that no segment is lost between them: ten samples at run length
  // 4 give 0 to 3, 3 to 6 and 6 to 9.
  for (int first = 0; first < samples.size() - 1; first += m_runLength - 1) {
    const int last = std::min(first + m_runLength - 1, samples.size() - 1);
    Range2d box(samples[first]->uv());
    for (int i = first + 1; i <= last; ++i) box.include(samples[i]->uv());
    if (m_runs.size() % kBlockLength == 0) m_blocks.append(box);
    m_blocks.back().unite(box);
    m_runs.append({box, samples[last].get(), last});
  }
}

// Insertions only ever move a sample backwards in the list.
int BoundaryUVPointGroup::getRunLast(int run) const {
  const Run& r = m_runs[run];
  while (r.lastIndex < getSamples().size() - 1 && getSamples()[r.lastIndex] != r.lastSample)
    ++r.lastIndex;
  return r.lastIndex;
}

krGeom::pointPolygonRelation isPointInPolygon(const Point2& p, const BoundaryUVPointGroup& loop,
                                              double tol) {
  const auto passesP = [&](const Point2& a, const Point2& b) {
    return boxAround(a, b).contains(p, tol) && krGeom::isPointOnEdge(a, b, p, tol);
  };
  if (loop.anyRun([&](const Range2d& box) { return box.contains(p, tol); },
                  [&](int run) { return loop.anySegment(run, passesP); }))
    return krGeom::kOnPolygonBoundary;
  return isPointInButNotOnPolygon(p, loop, tol);
}

// Counts the crossings of a ray towards larger u.
krGeom::pointPolygonRelation isPointInButNotOnPolygon(const Point2& p,
                                                      const BoundaryUVPointGroup& loop,
                                                      double tol) {
  bool inside = false;
  const auto crossesAtP = [&](const Point2& a, const Point2& b) {
    // An end is above only if its y is greater, so a corner where the loop passes through the
    // ray's height counts once, and level segments leave before the division.
    if ((a.y > p.y) == (b.y > p.y)) return false;
    const double x = a.x + (p.y - a.y) * (b.x - a.x) / (b.y - a.y);
    inside ^= x > p.x;
    return std::abs(x - p.x) < tol;
  };
  const auto meetsRay = [&](const Range2d& box) {
    return box.max.x >= p.x && box.min.y <= p.y && p.y < box.max.y;
  };
  if (loop.anyRun(meetsRay, [&](int run) { return loop.anySegment(run, crossesAtP); }))
    return krGeom::kOnPolygonBoundary;
  return inside ? krGeom::kInsidePolygon : krGeom::kOutsidePolygon;
}

}  // namespace krTess
