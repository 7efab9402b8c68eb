// The plane sweep of Shamos and Hoey: from left to right, an ordered set holds the segments that
// cross the sweep line, and only those that become neighbours in it are tested. O(n log n).
#include "tessellation/plane/SelfIntersection.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <vector>

#include "krLinear/operations.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krLinear::epsilonTol;
using krLinear::Point2;

namespace {

constexpr double kMeetTol = 1e-6;  // what the parameter plane resolves

bool isBefore(const Point2& a, const Point2& b) { return a.x < b.x || (a.x == b.x && a.y < b.y); }

// The id is the position in the caller's order. It survives the swap of the ends, and neighbours
// in a polyline are recognised by it.
struct tessSegment {
  Point2 start, end;  // in the order of the sweep
  int id;

  // A vertical segment counts with its lower end.
  double heightAt(double x) const {
    // Also keeps the division in reparametrize away from an extent of nearly zero.
    if (end.x - start.x < epsilonTol) return std::min(start.y, end.y);
    return reparametrize(x, start.x, end.x, start.y, end.y);
  }
};

struct tessEvent {
  Point2 point;
  int segment;
  bool starts;
};

// Compares two segments at the later of their starts, where both exist. With a from (0, 0) to (4,
// 4) and b starting at (2, 1), a has height 2 and lies above. The order holds while no two
// segments in the set cross, which is why the sweep stops at the first pair that meets.
struct LiesBelow {
  bool operator()(const tessSegment* a, const tessSegment* b) const {
    double heightA = a->start.y, heightB = b->start.y;
    if (a->start.x > b->start.x + kMeetTol) {
      heightB = b->heightAt(a->start.x);
    } else if (b->start.x > a->start.x + kMeetTol) {
      heightA = a->heightAt(b->start.x);
    } else if (std::abs(heightA - heightB) < epsilonTol) {
      // From a common start the one that turns further left lies above. Collinear ones are
      // equivalent, and a multiset keeps both.
      return cross(a->end - a->start, b->end - b->start) > 0;
    }
    return std::abs(heightA - heightB) < epsilonTol ? a->id < b->id : heightA < heightB;
  }
};

// Serves one search, since a find leaves segments in m_status. The set points into the caller's
// vector, which must outlive the sweep and not be resized.
class Sweep {
 public:
  Sweep(const std::vector<tessSegment>& segments, bool polyline, bool closed)
      : m_segments(segments), m_polyline(polyline), m_closed(closed), m_places(segments.size()) {}

  bool findPair(int& first, int& second) {
    for (const tessEvent& event : sortedEvents()) {
      if (event.starts ? enter(event.segment) : leave(event.segment)) {
        first = m_found.first, second = m_found.second;
        return true;
      }
    }
    return false;
  }

 private:
  using Status = std::multiset<const tessSegment*, LiesBelow>;

  // At one point segments enter before others leave, so that those that touch there are compared.
  std::vector<tessEvent> sortedEvents() const {
    std::vector<tessEvent> events;
    for (const tessSegment& segment : m_segments)
      events.push_back({segment.start, segment.id, true});
    for (const tessSegment& segment : m_segments)
      events.push_back({segment.end, segment.id, false});
    // Stability keeps starts before ends at equal points, as they were appended.
    std::ranges::stable_sort(events, isBefore, &tessEvent::point);
    return events;
  }

  const tessSegment* above(Status::iterator at) const {
    return ++at == m_status.end() ? nullptr : *at;
  }
  const tessSegment* below(Status::iterator at) const {
    return at == m_status.begin() ? nullptr : *--at;
  }

  bool enter(int id) {
    // The stored iterator stays valid while others come and go, so leave can erase this very
    // segment without a search among equivalent ones.
    const auto at = m_places[id] = m_status.insert(&m_segments[id]);
    // Evaluation stops at the first pair that meets, so m_found still names that pair when
    // findPair reads it.
    return meet(*at, above(at)) || meet(*at, below(at));
  }
  bool leave(int id) {
    // The two on either side become neighbours once this one is gone, so they are tested before
    // the erase.
    if (meet(below(m_places[id]), above(m_places[id]))) return true;
    m_status.erase(m_places[id]);
    return false;
  }

  bool meet(const tessSegment* a, const tessSegment* b) {
    if (!a || !b) return false;
    Point2 i0, i1;
    double t[2], s[2];
    segmentIntersectionType kind;
    lineSegmentIntersection(a->start, a->end, b->start, b->end, i0, i1, t, s, kind, kMeetTol);
    // In a closed polyline of five segments, 0 and 4 are neighbours as well as 0 and 1.
    const int apart = std::abs(a->id - b->id);
    const bool neighbours =
        m_polyline && (apart == 1 || (m_closed && apart == int(m_segments.size()) - 1));
    m_found = {a->id, b->id};
    return kind == kSegmentsOverlap ||
           (!neighbours && (kind == kSegmentsCross || kind == kSegmentsTouchInLine));
  }

  const std::vector<tessSegment>& m_segments;
  const bool m_polyline, m_closed;
  Status m_status;
  std::vector<Status::iterator> m_places;
  std::pair<int, int> m_found;
};

}  // namespace

bool isIntersection(const kr::vector<Point2>& points, bool polyline, int& first, int& second,
                    bool& degenerate) {
  degenerate = false;
  std::vector<tessSegment> segments;
  for (int i = 0; i + 1 < points.size(); i += polyline ? 1 : 2) {
    const Point2 &a = points[i], &b = points[i + 1];
    // Infinite or NaN coordinates count as degenerate too, as they would upset the order of the
    // set.
    degenerate = krLinear::equivalent(a, b, epsilonTol) || !std::isfinite(distance2(a, b));
    if (degenerate) return false;
    const auto [start, end] = std::minmax(a, b, isBefore);
    // Ids follow the input: k joins points k and k + 1 in a polyline, and 2k and 2k + 1 otherwise.
    segments.push_back({start, end, int(segments.size())});
  }
  const bool closed =
      !points.isEmpty() && krLinear::equivalent(points.front(), points.back(), kMeetTol);
  return Sweep(segments, polyline, closed).findPair(first, second);
}

}  // namespace krTess
