// Stretches of boundaries that lie beside each other come in pairs, the twins of LineRegions.h. The
// closest pairs are chosen first, their ends are joined to vertices where several boundaries meet,
// and at last the exact places are found. The work grows with the pairs, each measured by its own
// vertices.

#include "geometry/mesh/repair/MeshLineTopology.h"

#include <algorithm>
#include <cfloat>
#include <map>
#include <set>

#include "geometry/mesh/repair/LineRegions.h"
#include "kr/unordered_map.h"
#include "krLinear/operations.h"

namespace krGeom::MeshLineTopology {
namespace {

using krUtil::CircularRange;

// Joins references, so that all that were ever joined hold the same object.
template <class T>
class SlotUnion {
 public:
  void join(kr::Reference<T>& a, kr::Reference<T>& b) {
    const int keep = classOf(a), drop = classOf(b);
    if (keep == drop) return;
    for (kr::Reference<T>* slot : m_classes[drop]) {
      *slot = a;
      *m_classOfSlot.getValuePtr(slot) = keep;
      m_classes[keep].append(slot);
    }
    m_classes[drop].clear();
  }

 private:
  int classOf(kr::Reference<T>& slot) {
    const auto [it, isNew] = m_classOfSlot.insert(&slot, m_classes.size());
    if (isNew) m_classes.append(kr::vector<kr::Reference<T>*>(1, &slot));
    return it.value();
  }

  kr::unordered_map<kr::Reference<T>*, int> m_classOfSlot;
  kr::vector<kr::vector<kr::Reference<T>*>> m_classes;
};

// Lengths along a boundary, which is closed.
class BoundaryLength {
 public:
  BoundaryLength(const LineRegions& data, int boundary) {
    for (int k = 0; k < data.length(boundary); ++k) {
      m_upTo.append(m_total);
      m_total += data.lengthAfter(boundary, k);
    }
  }
  double length(const CircularRange& range) const {
    if (!range.isValid()) return 0;
    if (range.full()) return m_total;
    const double length = m_upTo[range.end()] - m_upTo[range.start()];
    return range.start() <= range.end() ? length : m_total + length;
  }

 private:
  kr::vector<double> m_upTo;
  double m_total = 0;
};

// Chooses among the pairs of twins and makes edges of them.
class EdgeBuilder {
 public:
  EdgeBuilder(LineRegions& data, double tolerance) : m_data(data), m_tolerance(tolerance) {
    for (int b = 0; b < data.numBoundaries(); ++b) m_lengths.emplace_back(data, b);
  }

  void run() {
    m_data.forEach([&](ProximityRegion& region) {
      if (region.score < 0) region.score = region.twin->score = computeScore(region);
      if (lengthBeside(region) < 2 * m_tolerance) remove(region);
    });
    m_data.eraseRemoved();
    selectBest();
    findCircular();
    linkRings();
    makeEdges();
    joinNeighbours();
  }

 private:
  static void remove(ProximityRegion& region) { region.removed = region.twin->removed = true; }
  double length(int boundary, const CircularRange& range) const {
    return m_lengths[boundary].length(range);
  }
  // Of the part of the region's boundary that its twin lies beside.
  double lengthBeside(const ProximityRegion& region) const {
    return length(region.boundary, region.twin->range());
  }

  // The largest squared distance for the length.
  double computeScore(const ProximityRegion& region) const {
    const CircularRange& range = region.range();
    const double length = this->length(region.other, range);
    if (range.size() < 2 || !(length > 0)) return DBL_MAX;
    double largest2 = 0;
    for (int i = 0; i < range.size(); ++i) {
      const int p = (range.start() + i) % range.modulus();
      const int closest = m_data.closestPosition(region.other, p, region.boundary);
      if (closest < 0) continue;
      largest2 = std::max(largest2, distance2(m_data.pointAt(region.other, p),
                                              m_data.pointAt(region.boundary, closest)));
    }
    return largest2 / length;
  }

  // The closest pairs first, as long as enough of their boundaries is not taken by others. What is
  // taken are segments: neighbours on a boundary have the position between them in common.
  void selectBest() {
    std::vector<ProximityRegion*> queue;
    m_data.forEach([&](ProximityRegion& region) { queue.push_back(&region); });
    std::stable_sort(queue.begin(), queue.end(),
                     [](const auto* a, const auto* b) { return a->score < b->score; });
    std::vector<BitVector> isTaken;  // by boundary and where the segment begins
    for (int b = 0; b < m_data.numBoundaries(); ++b) isTaken.emplace_back(m_data.length(b));
    for (ProximityRegion* region : queue) {
      if (region->removed) continue;
      BitVector& taken = isTaken[region->boundary];
      const CircularRange& range = region->twin->range();
      const int numSegments = range.full() ? range.size() : range.size() - 1;
      const auto segment = [&](int i) { return (range.start() + i) % range.modulus(); };
      double unclaimed = 0;
      for (int i = 0; i < numSegments; ++i) {
        if (!taken.isBitSet(segment(i)))
          unclaimed += m_data.lengthAfter(region->boundary, segment(i));
      }
      if (unclaimed > 2 * m_tolerance)
        for (int i = 0; i < numSegments; ++i) taken.setBit(segment(i));
      else
        remove(*region);
    }
    m_data.eraseRemoved();
  }

  // A boundary that lies beside another one all along has no other edges.
  void findCircular() {
    for (int b = 0; b < m_data.numBoundaries(); ++b) {
      const auto isCircular = [](const auto& region) {
        return !region->removed && region->domain.full() && region->twin->domain.full();
      };
      const LineRegions::Regions& regions = m_data.on(b);
      const auto circular = std::find_if(regions.begin(), regions.end(), isCircular);
      if (circular == regions.end()) continue;
      (*circular)->circular = (*circular)->twin->circular = true;
      for (const auto& region : regions) {
        if (region != *circular) remove(*region);
      }
    }
    m_data.eraseRemoved();
  }

  void linkRings() {
    for (int b = 0; b < m_data.numBoundaries(); ++b) {
      LineRegions::Regions& regions = m_data.on(b);
      std::stable_sort(regions.begin(), regions.end(), [](const auto& a, const auto& b) {
        const CircularRange &p = a->domain, &q = b->domain;
        return p.start() != q.start() ? p.start() < q.start() : p.size() < q.size();
      });
      for (std::size_t i = 0; i < regions.size(); ++i) {
        regions[i]->next = regions[(i + 1) % regions.size()].get();
        regions[i]->next->previous = regions[i].get();
      }
    }
  }

  // The ends of twins meet in common vertices.
  void makeEdges() {
    m_data.forEach([&](ProximityRegion& region) {
      if (region.edge) return;
      for (ProximityRegion* r : {&region, region.twin}) {
        r->edge = new Edge(r);
        *r->edge->getSecondPointPtr() = new Point;
        *r->edge->getFirstPointPtr() = r->circular ? r->edge->getSecondPoint() : new Point;
        if (r->circular) continue;
        for (kr::Reference<Vertex>& vertex : r->vertices) vertex = new Vertex(r);
      }
      if (region.circular) return;
      for (int end = 0; end < 2; ++end) {
        m_vertices.join(region.vertices[end],
                        region.twin->vertices[region.twinReversed ? end : 1 - end]);
      }
    });
  }

  // Edges that follow closely on each other meet in a vertex, and then in a point.
  void joinNeighbours() {
    const auto forEachPair = [&](const auto& visit) {
      m_data.forEach([&](ProximityRegion& region) {
        if (!region.circular && region.next != &region) visit(region, *region.next);
      });
    };
    forEachPair([&](ProximityRegion& region, ProximityRegion& next) {
      CircularRange end = region.twin->range().secondHalf();
      const CircularRange start = next.twin->range().firstHalf();
      if (!end.isValid() || !start.isValid()) return;
      const CircularRange between(end.end(), start.start(), end.modulus());
      if (length(region.boundary, between) < m_tolerance || end.intersect(start)) {
        m_vertices.join(region.vertices[1], next.vertices[0]);
      }
    });
    SlotUnion<Point> points;
    forEachPair([&](ProximityRegion& region, ProximityRegion& next) {
      if (region.vertices[1].get() == next.vertices[0].get()) {
        points.join(*region.edge->getSecondPointPtr(), *next.edge->getFirstPointPtr());
      }
    });
  }

  LineRegions& m_data;
  double m_tolerance;
  std::vector<BoundaryLength> m_lengths;
  SlotUnion<Vertex> m_vertices;
};

// Finds the exact places of the edges' ends.
class PointPlacer {
 public:
  PointPlacer(LineRegions& data, double tolerance) : m_data(data), m_tolerance(tolerance) {}

  void run() {
    m_data.forEach([&](ProximityRegion& region) {
      for (int end = 0; end < 2 && !region.circular; ++end) addEnd(region, end);
    });
    std::set<const Point*> placed;
    m_data.forEach([&](ProximityRegion& region) {
      for (int end = 0; end < 2; ++end) {
        Point& point = end ? *region.edge->getSecondPoint() : *region.edge->getFirstPoint();
        if (!placed.insert(&point).second) continue;
        point.boundary = region.boundary;
        point.index = region.circular ? 0 : findPosition(region, end);
      }
    });
    m_data.forEach([&](ProximityRegion& region) {
      if (region.circular) return;
      const int ends[] = {region.edge->getFirstPoint()->index,
                          region.edge->getSecondPoint()->index};
      for (int end = 0; end < 2; ++end) {
        region.vertices[end]->addEdgePoint(m_data.pointAt(region.boundary, ends[end]));
      }
    });
  }

 private:
  struct Meeting {                         // at a vertex
    kr::vector<ProximityRegion*> regions;  // each once
    std::map<int, CircularRange> places;   // by boundary, where on it the point may lie
  };

  void addEnd(ProximityRegion& region, int end) {
    Meeting& meeting = m_meetings[region.vertices[end].get()];
    if (!meeting.regions.isEmpty() && meeting.regions.back() == &region) return;
    meeting.regions.append(&region);
    CircularRange half = end ? region.domain.secondHalf() : region.domain.firstHalf();
    if (!half.isValid()) half = region.domain;
    CircularRange& place = meeting.places[region.boundary];
    CircularRange common = place;
    if (!place.isValid()) {
      place = half;
    } else if (common.intersect(half)) {
      place = common;
    } else {  // the gap between them
      const CircularRange after(place.end(), half.start(), place.modulus());
      const CircularRange before(half.end(), place.start(), place.modulus());
      place = after.size() < before.size() ? after : before;
    }
  }

  int findPosition(const ProximityRegion& region, int end) const {
    const Meeting& meeting = m_meetings.at(region.vertices[end].get());
    const CircularRange& place = meeting.places.at(region.boundary);
    const int position =
        meeting.regions.size() <= 3 ? findBesideTwin(region, end) : findNearest(region, meeting);
    return position >= 0 ? position : place.start();
  }

  int findBesideTwin(const ProximityRegion& region, int end) const {
    const CircularRange& range = region.range();
    const bool atStart = region.twinReversed == (end == 0);
    return m_data.closestPosition(region.other, atStart ? range.start() : range.end(),
                                  region.boundary);
  }

  // Where the other boundaries that meet here are nearest, all together.
  int findNearest(const ProximityRegion& region, const Meeting& meeting) const {
    const CircularRange& place = meeting.places.at(region.boundary);
    double lowest = DBL_MAX;
    int nearest = -1;
    for (int i = 0; i < place.size(); ++i) {
      const int position = (place.start() + i) % place.modulus();
      double cost = 0;
      for (const auto& [other, range] : meeting.places) {
        if (other == region.boundary) continue;
        const int closest = m_data.closestPosition(region.boundary, position, other);
        cost += closest < 0 ? 2 * m_tolerance
                            : distance2(m_data.pointAt(region.boundary, position),
                                        m_data.pointAt(other, closest));
      }
      if (!(cost < lowest)) continue;
      lowest = cost;
      nearest = position;
    }
    return nearest;
  }

  LineRegions& m_data;
  double m_tolerance;
  std::map<const Vertex*, Meeting> m_meetings;
};

// Finds the boundaries to be turned round, so that all twins run in opposite directions. Sets at
// most half of the bits.
bool orient(const LineRegions& data, BitVector& orientation) {
  const int n = data.numBoundaries();
  orientation = BitVector(n);
  std::vector<std::map<int, bool>> sameWay(n);  // by the other boundary
  bool good = true;
  data.forEach([&](const ProximityRegion& region) {
    const auto [it, isNew] = sameWay[region.boundary].emplace(region.other, region.twinReversed);
    good = good && it->second == region.twinReversed;
  });
  if (!good) return false;

  BitVector visited(n);
  kr::vector<int> queue;
  for (int first = 0; first < n; ++first) {
    if (visited.isBitSet(first)) continue;
    visited.setBit(first);
    queue.append(first);
    for (int head = queue.size() - 1; head < queue.size(); ++head) {
      const int b = queue[head];
      for (const auto& [other, same] : sameWay[b]) {
        const bool wanted = orientation.isBitSet(b) != same;
        if (visited.isBitSet(other)) {
          if (orientation.isBitSet(other) != wanted) return false;
          continue;
        }
        if (wanted) orientation.setBit(other);
        visited.setBit(other);
        queue.append(other);
      }
    }
  }
  for (int b = 0, numSet = orientation.numSet(); b < n && numSet > n / 2; ++b) {
    orientation.flipBit(b);
  }
  return true;
}

template <class Step>
kr::Reference<Edge> walk(const ProximityRegion* region, const Step& step) {
  do region = step(region);
  while (!region->edge);
  return region->edge;
}

}  // namespace

kr::Reference<Edge> Vertex::getFirstEdge() const { return m_region->edge; }

void Vertex::addVertexPoint(const krLinear::Point& p) {
  ++m_numPoints;
  m_position += (p - m_position) / m_numPoints;
}

void Vertex::addEdgePoint(const krLinear::Point& p) {
  ++m_numEdgePoints;
  addVertexPoint(p);
}

int Edge::getBoundary() const { return m_region->boundary; }
bool Edge::isCircular() const { return m_region->circular; }
bool Edge::isTwinReversed() const { return m_region->twinReversed; }
kr::Reference<Edge> Edge::getTwin() const { return m_region->twin->edge; }
kr::Reference<Vertex> Edge::getFirstVertex() const { return m_region->vertices[0]; }
kr::Reference<Vertex> Edge::getSecondVertex() const { return m_region->vertices[1]; }
kr::Reference<Edge> Edge::getNextOnBoundary() const {
  return walk(m_region, [](const ProximityRegion* r) { return r->next; });
}
kr::Reference<Edge> Edge::getPrevOnBoundary() const {
  return walk(m_region, [](const ProximityRegion* r) { return r->previous; });
}

struct TopologyAlg::TopologyImpl {
  LineRegions data;
  BitVector orientation;
};

TopologyAlg::TopologyAlg(const CompactMesh& mesh)
    : m_impl(new TopologyImpl{LineRegions(mesh), {}}) {}

bool TopologyAlg::compute(double tolerance) {
  m_impl->data.findTwins(tolerance);
  EdgeBuilder(m_impl->data, tolerance).run();
  PointPlacer(m_impl->data, tolerance).run();
  return orient(m_impl->data, m_impl->orientation);
}

int TopologyAlg::getNumBoundaries() const { return m_impl->data.numBoundaries(); }

int TopologyAlg::getNumEdges() const {
  int count = 0;
  m_impl->data.forEach([&](const ProximityRegion&) { ++count; });
  return count;
}

int TopologyAlg::getNumVertices() const {
  std::set<const Vertex*> vertices;
  m_impl->data.forEach([&](const ProximityRegion& region) {
    for (int end = 0; end < 2 && !region.circular; ++end) {
      vertices.insert(region.vertices[end].get());
    }
  });
  return int(vertices.size());
}

kr::Reference<Edge> TopologyAlg::getFirstEdgeOnBoundary(int boundary) const {
  const LineRegions::Regions& regions = m_impl->data.on(boundary);
  return regions.empty() ? kr::Reference<Edge>() : regions.front()->edge;
}

const BitVector& TopologyAlg::getOrientation() const { return m_impl->orientation; }

EdgeIterator::EdgeIterator(TopologyAlg& topology) : m_topology(&topology) { findBoundary(); }

void EdgeIterator::findBoundary() {
  for (; valid(); ++m_boundary) {
    m_first = m_topology->getFirstEdgeOnBoundary(m_boundary);
    if (!m_first) continue;
    m_current = m_first;
    return;
  }
}

void EdgeIterator::next() {
  m_current = m_current->getNextOnBoundary();
  if (m_current.get() != m_first.get()) return;
  ++m_boundary;
  findBoundary();
}

}  // namespace krGeom::MeshLineTopology
