#include "geometry/plane/ConstrainedDelaunay.h"

#include <algorithm>
#include <cmath>
#include <queue>

#include "geometry/plane/PlaneTriangulation.h"
#include "geometry/plane/predicates.h"
#include "kr/unordered_map.h"
#include "krLinear/operations.h"

// Ends the work, with the condition as the diagnostic.
#define CDT_CHECK(condition) \
  if (!(condition)) throw TessException(__FILE__, __LINE__, #condition)

namespace krGeom {
namespace {

using krLinear::Point2;
using krLinear::Range2d;

struct TessException {
  krString::CString message;

  TessException(const char* file, int line, const char* condition) {
    message.format("%s:%d: failed assertion %s", file, line, condition);
  }
};

enum RunKind { kOuter, kHole, kNeutral };

struct Run {
  RunKind kind;
  int begin, end;  // in the constraints

  int numSegments() const { return end - begin < 2 ? 0 : end - begin - (kind == kNeutral); }
};

kr::vector<Run> makeRuns(const kr::vector<int>& constraints, const kr::vector<int>& outerCounts,
                         const kr::vector<int>& holeCounts, const kr::vector<int>& neutralCounts) {
  const kr::vector<int>* counts[] = {&outerCounts, &holeCounts, &neutralCounts};
  kr::vector<Run> runs;
  long n = 0;
  for (const RunKind kind : {kOuter, kHole, kNeutral}) {
    for (const int count : *counts[kind]) {
      if (count < 0 || n < 0) {
        n = -1;  // no length at all
      } else {
        runs.append({kind, int(n), int(n + count)});
        n += count;
      }
    }
  }
  CDT_CHECK(n == constraints.size());
  return runs;
}

Range2d boundsOf(const kr::vector<Point2>& points) {
  if (points.isEmpty()) return Range2d::unitSquare;
  Range2d bounds(points[0]);
  for (const Point2& p : points) {
    CDT_CHECK(std::isfinite(p.x) && std::isfinite(p.y));
    bounds.include(p);
  }
  // The predicates multiply four lengths.
  CDT_CHECK(std::isfinite(std::pow(8 * (bounds.size().x + bounds.size().y), 4)));
  return bounds;
}

// Each point in turn moves onto the nearest earlier one within the tolerance that stayed in its
// place. Those are kept in a hashed grid, whose cells are so wide that a point mostly needs only
// its own, and so narrow that few can stay in one.
kr::vector<Point2> snapTogether(kr::vector<Point2> points, const Range2d& bounds,
                                double tolerance) {
  const double extent = std::max(bounds.size().x, bounds.size().y);
  if (!(tolerance > 0) || extent == 0) return points;
  tolerance = std::min(tolerance, 2 * extent);
  const double width = std::max(8 * tolerance, 0x1p-52 * extent);
  using Cell = kr::pair<long, long>;
  const auto cellOf = [&](const Point2& p, double shift) {
    return Cell(std::lround((p.x - bounds.min.x + shift) / width),
                std::lround((p.y - bounds.min.y + shift) / width));
  };
  kr::unordered_map<Cell, int> lastInCell;
  kr::vector<int> earlierInCell(points.size(), -1);
  for (int i = 0; i < points.size(); ++i) {
    const Cell low = cellOf(points[i], -tolerance), high = cellOf(points[i], tolerance);
    int nearest = -1;
    double least2 = tolerance * tolerance;
    for (long x = low.first; x <= high.first; ++x) {
      for (long y = low.second; y <= high.second; ++y) {
        const auto cell = lastInCell.find(Cell(x, y));
        for (int k = cell == lastInCell.end() ? -1 : cell.value(); k >= 0; k = earlierInCell[k]) {
          const double gap2 = distance2(points[i], points[k]);
          if (gap2 <= least2) nearest = k, least2 = gap2;
        }
      }
    }
    if (nearest >= 0) {
      points[i] = points[nearest];
    } else {
      const Cell own = cellOf(points[i], 0);
      const auto cell = lastInCell.find(own);
      if (cell != lastInCell.end()) earlierInCell[i] = cell.value();
      lastInCell[own] = i;
    }
  }
  return points;
}

class ConstrainedDelaunayTriangulator {
 public:
  ConstrainedDelaunayTriangulator(const kr::vector<Point2>& points, const Range2d& bounds,
                                  double tolerance);

  void insertRun(const Run& run, const kr::vector<int>& constraints) {
    forEachSegment(run, constraints, [this](int from, int to) { insertSegment(from, to); });
  }
  // After the last one of these: notes at every edge which runs pass there, by their number.
  void startRecording();
  void recordRun(int number, const Run& run, const kr::vector<int>& constraints);

  kr::vector<int> findInside(const kr::vector<Run>& runs) const;  // triangles
  void buildResult(const kr::vector<int>& inside, CDTReport& report) const;

 private:
  struct Part {
    int from, to;
  };
  struct Passage {
    int run, next;
  };
  struct Winding {  // how often a run winds around a place
    int run, count;
  };
  using Windings = kr::vector<Winding>;

  template <class Visit>
  void forEachSegment(const Run& run, const kr::vector<int>& constraints, Visit visit) const {
    for (int i = 0; i < run.numSegments(); ++i) {
      const int to = run.begin + i + 1 < run.end ? run.begin + i + 1 : run.begin;
      visit(m_vertices[constraints[run.begin + i]], m_vertices[constraints[to]]);
    }
  }
  template <class Visit>
  void forEachPassage(int e, Visit visit) const {
    for (int i = m_passages[e]; i >= 0; i = m_passageList[i].next) visit(m_passageList[i].run);
  }
  static kr::pair<int, int> key(int a, int b) { return {std::min(a, b), std::max(a, b)}; }

  void insertSegment(int from, int to);
  void cross(const Part& part, int blocking, kr::vector<Part>& parts);
  bool followSplits(int from, int to, kr::vector<int>& edges) const;
  kr::vector<int> shortestWay(int from, int to) const;
  Windings beyond(int e, Windings windings) const;
  kr::vector<int> runsAlong(int e) const;

  PlaneTriangulation m_triangulation;
  kr::vector<int> m_vertices;                            // of the points
  kr::unordered_map<kr::pair<int, int>, int> m_through;  // where segments were led
  kr::vector<int> m_passages;                            // the first of each half-edge, or -1
  kr::vector<Passage> m_passageList;
};

ConstrainedDelaunayTriangulator::ConstrainedDelaunayTriangulator(const kr::vector<Point2>& points,
                                                                 const Range2d& bounds,
                                                                 double tolerance)
    : m_triangulation(bounds, 0, points.size()), m_vertices(points.size()) {
  // It depends on their order which points remain. Once that is settled any order will do.
  const kr::vector<Point2> snapped = snapTogether(points, bounds, std::abs(tolerance));
  const InsertionPlan plan(snapped, bounds);
  for (const int i : plan.order) {
    const int neighbour = plan.neighbours[i], near = neighbour < 0 ? 0 : m_vertices[neighbour];
    m_vertices[i] = m_triangulation.insert(snapped[i], near, 3 + plan.places[i], plan.ages[i]);
    CDT_CHECK(m_vertices[i] >= 0);
  }
  // Crossing points are rounded. Without some room for that, lines that nearly coincide would cross
  // again just beside each of them.
  const double largest = std::max({std::abs(bounds.min.x), std::abs(bounds.min.y),
                                   std::abs(bounds.max.x), std::abs(bounds.max.y)});
  m_triangulation.setTolerance(std::max(std::abs(tolerance), 0x1p-49 * largest));
}

// Up to the first vertex on the way there can be an edge. Then the rest follows.
void ConstrainedDelaunayTriangulator::insertSegment(int from, int to) {
  kr::vector<Part> parts{{from, to}};
  for (long left = 10L * m_triangulation.numTriangles(); !parts.isEmpty(); --left) {
    CDT_CHECK(left > 0);
    const Part part = parts.back();
    parts.eraseBack();
    if (part.from == part.to) continue;
    int blocking;
    const int next = m_triangulation.connect(part.from, part.to, blocking);
    if (next < 0) {
      CDT_CHECK(blocking >= 0);
      cross(part, blocking, parts);
      continue;
    }
    m_triangulation.constrain(part.from, next);
    if (next == part.to) continue;
    m_triangulation.addSplit(part.from, part.to, next);
    parts.append({next, part.to});
  }
}

// Leads both constraints through the point where they meet.
void ConstrainedDelaunayTriangulator::cross(const Part& part, int blocking,
                                            kr::vector<Part>& parts) {
  const int a = m_triangulation.start(blocking), b = m_triangulation.end(blocking);
  Point2 p;
  double t, error;
  const bool nonparallel = krGeomLineIntersection(
      &m_triangulation.point(a).x, &m_triangulation.point(b).x, &m_triangulation.point(part.from).x,
      &m_triangulation.point(part.to).x, &p.x, &t, &error);
  CDT_CHECK(nonparallel);
  int vertex = error >= std::abs(t) ? b : error >= std::abs(1 - t) ? a : -1;
  if (vertex < 0) {
    vertex = m_triangulation.insert(p, a);
    CDT_CHECK(vertex >= 0);
  }
  if (vertex != a && vertex != b && m_triangulation.findEdge(a, b) >= 0 &&
      !m_triangulation.leadThrough(a, b, vertex)) {
    m_triangulation.constrain(a, b, false);
    m_triangulation.addSplit(a, b, vertex);
    parts.append({a, vertex});
    parts.append({vertex, b});
  }
  if (vertex != part.from && vertex != part.to) {
    m_triangulation.addSplit(part.from, part.to, vertex);
    parts.append({vertex, part.to});
    parts.append({part.from, vertex});
  } else {
    parts.append(part);
  }
}

void ConstrainedDelaunayTriangulator::startRecording() {
  for (const PlaneTriangulation::Split& split : m_triangulation.splits()) {
    m_through.insert(key(split.from, split.to), split.through);
  }
  m_passages.setSize(3 * m_triangulation.numTriangles(), -1);
}

void ConstrainedDelaunayTriangulator::recordRun(int number, const Run& run,
                                                const kr::vector<int>& constraints) {
  kr::vector<int> edges;
  forEachSegment(run, constraints, [&](int from, int to) {
    edges.clear();
    if (!followSplits(from, to, edges)) edges = shortestWay(from, to);
    for (const int e : edges) {
      m_passageList.append({number, m_passages[e]});
      m_passages[e] = m_passageList.size() - 1;
    }
  });
}

// The half-edges that a segment has become. False where corners that differ only by rounding have
// led segments through one another in a circle.
bool ConstrainedDelaunayTriangulator::followSplits(int from, int to, kr::vector<int>& edges) const {
  kr::vector<Part> parts{{from, to}};
  for (int splitsLeft = m_through.size(); !parts.isEmpty();) {
    const Part part = parts.back();
    parts.eraseBack();
    if (part.from == part.to) continue;
    const auto split = m_through.find(key(part.from, part.to));
    if (split == m_through.end()) {
      edges.append(m_triangulation.findEdge(part.from, part.to));
      if (edges.back() < 0) return false;
    } else {
      if (--splitsLeft < 0) return false;
      parts.append({split.value(), part.to});
      parts.append({part.from, split.value()});
    }
  }
  return true;
}

// The half-edges of the shortest way along constrained edges, last first, by Dijkstra's method.
kr::vector<int> ConstrainedDelaunayTriangulator::shortestWay(int from, int to) const {
  const PlaneTriangulation& mesh = m_triangulation;
  using Step = std::tuple<double, int, int>;  // length so far, vertex, half-edge to it
  std::priority_queue<Step, std::vector<Step>, std::greater<>> steps;
  kr::unordered_map<int, int> reachedBy;
  for (steps.emplace(0, from, -1); reachedBy.find(to) == reachedBy.end();) {
    const bool ok = !steps.empty();
    CDT_CHECK(ok);
    const auto [length, vertex, by] = steps.top();
    steps.pop();
    if (reachedBy.find(vertex) != reachedBy.end()) continue;
    reachedBy[vertex] = by;
    int e = mesh.edgeFrom(vertex);
    do {
      const double step = distance(mesh.point(vertex), mesh.point(mesh.end(e)));
      if (mesh.isConstrained(e)) steps.emplace(length + step, mesh.end(e), e);
      e = mesh.twin(mesh.previous(e));
    } while (e >= 0 && e != mesh.edgeFrom(vertex));
  }
  kr::vector<int> edges;
  for (int e = reachedBy[to]; e >= 0; e = reachedBy[mesh.start(e)]) edges.append(e);
  return edges;
}

ConstrainedDelaunayTriangulator::Windings ConstrainedDelaunayTriangulator::beyond(
    int e, Windings windings) const {
  const auto add = [&](int run, int count) {
    for (Winding& winding : windings) {
      if (winding.run != run) continue;
      winding.count += count;
      if (winding.count == 0) windings.erase(&winding);
      return;
    }
    windings.append({run, count});
  };
  forEachPassage(e, [&](int run) { add(run, 1); });
  forEachPassage(m_triangulation.twin(e), [&](int run) { add(run, -1); });
  return windings;
}

// From region to region, starting outside. No run passes between the triangles of a region, so they
// have their windings in common.
kr::vector<int> ConstrainedDelaunayTriangulator::findInside(const kr::vector<Run>& runs) const {
  struct Region {
    int triangle;
    Windings windings;
  };
  const auto isInside = [&](const Windings& windings) {
    bool inside = false;
    for (const Winding& winding : windings) {
      if (runs[winding.run].kind == kHole) return false;
      inside |= runs[winding.run].kind == kOuter;
    }
    return inside;
  };
  BitVector seen(m_triangulation.numTriangles()), found(m_triangulation.numTriangles());
  kr::vector<Region> regions{{m_triangulation.edgeFrom(0) / 3, {}}};
  kr::vector<int> triangles;
  while (!regions.isEmpty()) {
    const Region region = std::move(regions.back());
    regions.eraseBack();
    if (seen.isBitSet(region.triangle)) continue;
    const bool inside = isInside(region.windings);
    seen.setBit(region.triangle);
    triangles.append(region.triangle);
    while (!triangles.isEmpty()) {
      const int t = triangles.back();
      triangles.eraseBack();
      if (inside) found.setBit(t);
      for (int e = 3 * t; e < 3 * t + 3; ++e) {
        const int twin = m_triangulation.twin(e);
        if (twin < 0 || seen.isBitSet(twin / 3)) continue;
        if (m_passages[e] >= 0 || m_passages[twin] >= 0) {
          regions.append({twin / 3, beyond(e, region.windings)});
        } else {
          seen.setBit(twin / 3);
          triangles.append(twin / 3);
        }
      }
    }
  }
  kr::vector<int> result;
  result.reserve(found.numSet());
  for (int t = 0; t < found.size(); ++t) {
    if (found.isBitSet(t)) result.append(t);
  }
  return result;
}

kr::vector<int> ConstrainedDelaunayTriangulator::runsAlong(int e) const {
  kr::vector<int> runs;
  const auto add = [&](int run) {
    const int* place = std::lower_bound(runs.begin(), runs.end(), run);
    if (place == runs.end() || *place != run) runs.insert(place, run);
  };
  forEachPassage(e, add);
  if (m_triangulation.twin(e) >= 0) forEachPassage(m_triangulation.twin(e), add);
  return runs;
}

void ConstrainedDelaunayTriangulator::buildResult(const kr::vector<int>& inside,
                                                  CDTReport& report) const {
  auto mesh = std::make_unique<TopoMesh>();
  mesh->reserve(std::min(m_triangulation.numVertices(), 3 * inside.size()), inside.size());
  kr::vector<TopoMeshVertex> vertices(m_triangulation.numVertices());
  kr::vector<TopoMeshEdge> firstEdges(m_triangulation.numTriangles());
  const auto halfEdge = [&](int e) {
    const TopoMeshEdge first = firstEdges[e / 3];
    return e % 3 == 0 || !first ? first : e % 3 == 1 ? first.next() : first.prev();
  };
  for (const int t : inside) {
    TopoMeshVertex corners[3];
    for (int i = 0; i < 3; ++i) {
      TopoMeshVertex& vertex = vertices[m_triangulation.start(3 * t + i)];
      if (!vertex)
        vertex = mesh->allocVertex(m_triangulation.point(m_triangulation.start(3 * t + i)));
      corners[i] = vertex;
    }
    firstEdges[t] = mesh->allocTriangle(corners[0], corners[1], corners[2]).edge();
    for (int e = 3 * t; e < 3 * t + 3; ++e) {
      const int twin = m_triangulation.twin(e);
      if (twin < e && firstEdges[twin / 3]) mesh->setTwins(halfEdge(e), halfEdge(twin));
      if (!report.wantEdgeConstraintMap() || !m_triangulation.isConstrained(e)) continue;
      report.getEdgeConstraintMapRef().insert(OrderedEdge(halfEdge(e)), runsAlong(e));
    }
  }
  if (report.wantVertexMap()) {
    for (const int vertex : m_vertices) report.getVertexMapRef().append(vertices[vertex]);
  }
  report.attachMesh(mesh.release());
}

}  // namespace

bool triangulateConstrainedDelaunay(const kr::vector<Point2>& points,
                                    const kr::vector<int>& constraints,
                                    const kr::vector<int>& outerCounts,
                                    const kr::vector<int>& holeCounts,
                                    const kr::vector<int>& neutralCounts, CDTReport& report) {
  report.clear();
  try {
    for (const int index : constraints) {
      CDT_CHECK(index >= 0);
      CDT_CHECK(index < points.size());
    }
    const kr::vector<Run> runs = makeRuns(constraints, outerCounts, holeCounts, neutralCounts);
    ConstrainedDelaunayTriangulator triangulator(points, boundsOf(points), report.getTolerance());
    for (const Run& run : runs) triangulator.insertRun(run, constraints);
    triangulator.startRecording();
    for (int i = 0; i < runs.size(); ++i) {
      if (runs[i].kind == kNeutral && !report.wantNeutralsInEdgeConstraintMap()) continue;
      triangulator.recordRun(i, runs[i], constraints);
    }
    triangulator.buildResult(triangulator.findInside(runs), report);
  } catch (const TessException& failure) {
    report.clear();
    report.setDiagnostic(failure.message);
    return false;
  }
  return true;
}

}  // namespace krGeom
