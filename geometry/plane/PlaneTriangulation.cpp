// Points are inserted one by one: a walk finds the triangle, which is cut in three, and edges flip
// until all are Delaunay again. With an InsertionPlan the walks stay short, and n points take about
// n log n for the sorting alone. A constrained edge flips away what it crosses.

#include "geometry/plane/PlaneTriangulation.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "geometry/plane/predicates.h"
#include "krLinear/operations.h"

namespace krGeom {

using krLinear::Point2;
using krLinear::Vector2;

constexpr double kSqrt3 = 1.732050807568;  // the corners have always been cut off there

PlaneTriangulation::PlaneTriangulation(const krLinear::Range2d& bounds, double tolerance,
                                       int numReserved)
    : m_tolerance2(tolerance * tolerance),
      m_points(numReserved + 3),
      m_edgeFrom(numReserved + 3, -1),
      m_ages(numReserved + 3, -1),
      m_nextAge(numReserved),
      m_edges(6 * numReserved + 3),
      m_constrained(6 * numReserved + 3) {
  const Point2 middle = bounds.mid();
  const double s = 2 * std::max(1.0, distance(middle, bounds.max));
  m_points[0] = {middle.x, middle.y + 2 * s};
  m_points[1] = {middle.x - kSqrt3 * s, middle.y - s};
  m_points[2] = {middle.x + kSqrt3 * s, middle.y - s};
  for (int i = 0; i < 3; ++i) set(i, i, -1, false);
}

// Every vertex brings two triangles, whose numbers follow from its own.
void PlaneTriangulation::addVertex() {
  m_points.append(Point2());
  m_edgeFrom.append(-1);
  m_ages.append(-1);
  m_edges.setSize(m_edges.size() + 6);
  m_constrained.setSize(m_edges.size());
}

inline double PlaneTriangulation::side(int a, int b, const Point2& p) const {
  return orient2d(m_points[a], m_points[b], p);
}

bool PlaneTriangulation::isNear(const Point2& p, int vertex) const {
  return distance2(p, m_points[vertex]) <= m_tolerance2;
}

bool PlaneTriangulation::isNear(const Point2& p, int a, int b) const {
  const Point2 from = m_points[a];
  const Vector2 edge = m_points[b] - from;
  const double length2 = edge.length2();
  const double t = length2 > 0 ? std::clamp((p - from) * edge / length2, 0.0, 1.0) : 0;
  return distance2(p, from + edge * t) <= m_tolerance2;
}

// Whether the vertex lies in the circle of the triangle that e belongs to. If it lies on it, the
// youngest of the four is taken to lie a little outside that of the others.
inline bool PlaneTriangulation::isInCircle(int e, int vertex) const {
  int a = start(e), b = end(e), c = start(previous(e));
  const Point2& p = m_points[vertex];
  const double inside = inCircle(m_points[a], m_points[b], m_points[c], p);
  if (inside != 0) return inside > 0;
  const int youngest = std::max({m_ages[a], m_ages[b], m_ages[c]});
  if (m_ages[vertex] >= youngest) return false;
  while (m_ages[a] != youngest) std::swap(a, b), std::swap(b, c);
  return side(b, c, p) > 0;
}

int PlaneTriangulation::findEdge(int from, int to) const {
  const int first = m_edgeFrom[from];
  int e = first;
  do {
    if (end(e) == to) return e;
    e = twin(previous(e));
  } while (e >= 0 && e != first);
  if (e >= 0) return -1;
  // The border was in the way: the other way round.
  for (e = twin(first); e >= 0; e = twin(e)) {
    e = next(e);
    if (end(e) == to) return e;
  }
  return -1;
}

inline void PlaneTriangulation::set(int e, int start, int twin, bool constrained) {
  m_edges[e] = {start, twin};
  m_constrained[e] = constrained;
  m_edgeFrom[start] = e;
  if (twin >= 0) m_edges[twin].twin = e;
}

// Turns the edge from u to v between the corners a and b into one between these. Afterwards e runs
// from u to b and its old twin from v to a.
void PlaneTriangulation::flip(int e) {
  const int t = twin(e), en = next(e), tn = next(t);
  const int u = start(e), v = start(t), a = start(previous(e)), b = start(previous(t));
  const int beyondE = twin(tn), beyondT = twin(en);
  const bool constrainedE = m_constrained[tn], constrainedT = m_constrained[en];
  set(e, u, beyondE, constrainedE);
  set(t, v, beyondT, constrainedT);
  set(en, b, tn, false);
  set(tn, a, en, false);
}

// Flips an edge whose opposite corner is a vertex that lies on it, but for rounding or within the
// tolerance. A constraint then runs through the vertex.
bool PlaneTriangulation::flipThrough(int e, int vertex) {
  const int t = twin(e);
  if (t < 0) return false;
  const int from = start(e), to = end(e), far = start(previous(t));
  if (!(side(from, far, m_points[vertex]) > 0 && side(far, to, m_points[vertex]) > 0)) return false;
  const bool constrained = m_constrained[e];
  flip(e);
  if (constrained) {
    constrain(from, vertex);
    constrain(vertex, to);
    m_splits.append({from, to, vertex});
  }
  return true;
}

// Walks from triangle to triangle, always to a side beyond which p lies. Constrained edges could
// make that go round in circles; then all triangles are tried.
int PlaneTriangulation::locate(const Point2& p, int near, int& onEdge) const {
  // Looks at some sides, from e on. -1 when p lies beyond none of them.
  const auto findSide = [&](int e, int count) {
    onEdge = -1;
    for (; count > 0; --count, e = next(e)) {
      const double s = side(start(e), end(e), p);
      if (s < 0) return e;
      if (s == 0) onEdge = e;
    }
    return -1;
  };
  int e = m_edgeFrom[near], beyond = findSide(e, 3);
  for (int steps = numTriangles(); beyond >= 0 && steps > 0; --steps) {
    e = twin(beyond);
    if (e < 0) return -1;
    beyond = findSide(next(e), 2);
  }
  if (beyond < 0) return e / 3;
  for (int t = 0; t < numTriangles(); ++t) {
    if (isTriangle(t) && findSide(3 * t, 3) < 0) return t;
  }
  return -1;
}

// The nearest vertex within the tolerance. Inserting p would connect it to that one, so it belongs
// to a triangle that would have to go.
int PlaneTriangulation::findNear(const Point2& p, int triangle) {
  const auto isAround = [this](int e, const Point2& p) {
    return inCircle(m_points[start(e)], m_points[end(e)], m_points[start(previous(e))], p) > 0;
  };
  m_isFound.setSize(numTriangles(), false);
  m_isFound[triangle] = true;
  kr::vector<int> found{triangle};
  int nearest = -1;
  for (int i = 0; i < found.size(); ++i) {
    for (int e = 3 * found[i]; e < 3 * found[i] + 3; ++e) {
      const int vertex = start(e), t = twin(e);
      if (isNear(p, vertex) &&
          (nearest < 0 || distance2(p, m_points[vertex]) < distance2(p, m_points[nearest]))) {
        nearest = vertex;
      }
      if (t < 0 || m_isFound[t / 3]) continue;
      if (isNear(p, vertex, end(e)) || (!m_constrained[e] && isAround(t, p))) {
        m_isFound[t / 3] = true;
        found.append(t / 3);
      }
    }
  }
  for (const int t : found) m_isFound[t] = false;
  return nearest;
}

int PlaneTriangulation::insert(const Point2& p, int near, int reserved, int age) {
  if (!std::isfinite(p.x) || !std::isfinite(p.y)) return -1;  // it would lie beyond no side
  int onEdge;
  const int t = locate(p, near, onEdge);
  if (t < 0 || (onEdge >= 0 && twin(onEdge) < 0)) return -1;
  for (int e = 3 * t; onEdge >= 0 && e < 3 * t + 3; ++e) {
    if (m_points[start(e)] == p) return start(e);
  }
  if (m_tolerance2 > 0) {
    const int same = findNear(p, t);
    if (same >= 0) return same;
  }

  const int vertex = reserved < 0 ? numVertices() : reserved;
  if (reserved < 0) addVertex();
  m_points[vertex] = p;
  m_ages[vertex] = age < 0 ? m_nextAge++ : age;
  const int first = 3 * t, second = 6 * (vertex - 3) + 3, third = second + 3;
  const int corners[] = {start(first), start(first + 1), start(first + 2)};
  const int triangles[] = {first, second, third};
  m_stack.clear();
  for (int i = 2; i >= 0; --i) {  // the first triangle gives its sides away before it changes
    const int e = triangles[i], side = first + i;
    set(e, corners[i], twin(side), m_constrained[side]);
    m_stack.append(e);
  }
  for (int i = 0; i < 3; ++i) {
    const int inner = triangles[i] + 1, outer = triangles[(i + 1) % 3] + 2;
    set(inner, corners[(i + 1) % 3], outer, false);
    set(outer, vertex, inner, false);
  }
  if (onEdge >= 0) {
    // There is no area between p and that side, which therefore goes first.
    const int flat = triangles[onEdge - first], beyond = twin(flat);
    flipThrough(flat, vertex);
    m_stack.append(previous(beyond));
  }
  legalize(vertex);
  return vertex;
}

// Lawson's flips, which spread from the new vertex.
void PlaneTriangulation::legalize(int vertex) {
  const Point2 p = m_points[vertex];
  while (!m_stack.isEmpty()) {
    const int e = m_stack.back(), t = twin(e);
    m_stack.eraseBack();
    if (t < 0) continue;
    const bool through = m_tolerance2 > 0 && isNear(p, start(e), end(e)) && flipThrough(e, vertex);
    if (!through) {
      if (m_constrained[e] || !isInCircle(t, vertex)) continue;
      flip(e);
    }
    m_stack.append(e);
    m_stack.append(previous(t));
  }
}

bool PlaneTriangulation::leadThrough(int from, int to, int vertex) {
  int e = findEdge(from, to);
  if (e >= 0 && start(previous(e)) != vertex) e = twin(e);
  return e >= 0 && start(previous(e)) == vertex && flipThrough(e, vertex);
}

void PlaneTriangulation::constrain(int from, int to, bool on) {
  const int e = findEdge(from, to);
  KR_CHECK(e >= 0);
  m_constrained[e] = on;
  if (twin(e) >= 0) m_constrained[twin(e)] = on;
}

int PlaneTriangulation::connect(int from, int to, int& blocking) {
  blocking = -1;
  if (findEdge(from, to) >= 0) return to;
  const auto isLeft = [&](int v) { return side(from, to, m_points[v]) > 0; };
  const auto isOnWay = [&](int v) {
    const Point2 &p = m_points[v], &target = m_points[to];
    return side(from, to, p) == 0 || (m_tolerance2 > 0 && isNear(p, from, to) &&
                                      distance2(p, target) < distance2(m_points[from], target));
  };

  // The triangle that the way enters, with its right corner on the way or right of it.
  int e = m_edgeFrom[from];
  const int first = e;
  while (isLeft(end(e)) || !isLeft(start(previous(e)))) {
    e = twin(previous(e));
    if (e < 0 || e == first) return -1;
  }
  if (isOnWay(end(e))) return end(e);
  if (isOnWay(start(previous(e)))) return start(previous(e));

  m_crossing.clear();
  int reached = -1;
  for (e = next(e); reached < 0;) {  // always from right to left
    if (m_constrained[e]) return blocking = e, -1;
    m_crossing.append({start(e), end(e)});
    const int t = twin(e);
    if (t < 0) return -1;
    const int apex = start(previous(t));
    if (apex == to || isOnWay(apex))
      reached = apex;
    else
      e = isLeft(apex) ? next(t) : previous(t);
  }
  return clearWay(from, reached) ? reached : -1;
}

// Sloan's way: flips the edges in between, each as soon as its triangles form a convex quadrangle,
// until none is left. Where a vertex was reached that lies beside the way, within the tolerance,
// the last ones may flip to and fro instead.
bool PlaneTriangulation::clearWay(int from, int to) {
  constexpr int kMostTurns = 100;  // for each edge left; after two there have always been fewer
  const auto sideOf = [&](int v) { return side(from, to, m_points[v]); };
  m_changed.clear();
  int fewest = m_crossing.size(), since = 0;
  for (int i = 0; i < m_crossing.size(); ++i) {
    const int left = m_crossing.size() - i;
    if (left < fewest) fewest = left, since = i;
    if (i - since > kMostTurns * left) return false;
    const Pair pair = m_crossing[i];
    if (!(sideOf(pair.from) < 0 && sideOf(pair.to) > 0)) {
      m_changed.append(pair);
      continue;
    }
    const int e = findEdge(pair.from, pair.to);
    const int behind = start(previous(e)), ahead = start(previous(twin(e)));
    if (side(behind, ahead, m_points[pair.from]) < 0 &&
        side(behind, ahead, m_points[pair.to]) > 0) {
      flip(e);
      m_crossing.append(sideOf(behind) < 0 ? Pair{behind, ahead} : Pair{ahead, behind});
    } else {
      m_crossing.append(pair);
    }
  }
  restore(from, to);
  return findEdge(from, to) >= 0;
}

// Flips what is not Delaunay among the changed edges, and then looks at those around them. The new
// edge stays.
void PlaneTriangulation::restore(int from, int to) {
  while (!m_changed.isEmpty()) {
    const Pair pair = m_changed.back();
    m_changed.eraseBack();
    if ((pair.from == from && pair.to == to) || (pair.from == to && pair.to == from)) continue;
    const int e = findEdge(pair.from, pair.to);
    if (e < 0 || twin(e) < 0 || m_constrained[e]) continue;
    const int t = twin(e), a = start(previous(e)), b = start(previous(t));
    if (!isInCircle(t, a)) continue;
    flip(e);
    for (const int v : {pair.from, pair.to}) {
      m_changed.append({a, v});
      m_changed.append({v, b});
    }
  }
}

namespace {

// The bits of x at every other place.
std::uint64_t spread(std::uint64_t x) {
  x = (x | x << 16) & 0x0000ffff0000ffff;
  x = (x | x << 8) & 0x00ff00ff00ff00ff;
  x = (x | x << 4) & 0x0f0f0f0f0f0f0f0f;
  x = (x | x << 2) & 0x3333333333333333;
  return (x | x << 1) & 0x5555555555555555;
}

}  // namespace

// The points are threaded on a curve that fills the plane, which gives their places. They are
// inserted in rounds along that curve, each round with three times as many as all before it: pure
// order along the curve could lead to very many flips. Taking them off the curve again, the last
// inserted first, leaves on both sides of each what comes before it.
InsertionPlan::InsertionPlan(const kr::vector<Point2>& points, const krLinear::Range2d& bounds)
    : order(points.size()), neighbours(points.size()), places(points.size()), ages(points.size()) {
  struct Place {
    std::uint64_t key;
    int point;
  };
  const int n = points.size();
  kr::vector<Place> curve(n);
  const Vector2 size = bounds.max - bounds.min;
  const double scale = 0xffffffffu / std::max({size.x, size.y, 1e-300});
  for (int i = 0; i < n; ++i) {
    const Vector2 cell = (points[i] - bounds.min) * scale;
    curve[i] = {spread(std::uint64_t(cell.x)) | spread(std::uint64_t(cell.y)) << 1, i};
  }
  std::sort(curve.begin(), curve.end(), [&](const Place& a, const Place& b) {
    if (a.key != b.key) return a.key < b.key;
    const Point2 &p = points[a.point], &q = points[b.point];
    return p.x != q.x ? p.x < q.x : p.y != q.y ? p.y < q.y : a.point < b.point;
  });

  constexpr int kRounds = 8;
  const auto roundOf = [](int i) {  // the last one for three of four points, and so on
    return kRounds - 1 - std::countr_zero((i * 0x9e3779b1u >> 16) | 1u << 2 * (kRounds - 1)) / 2;
  };
  int ends[kRounds + 1] = {};
  for (int i = 0; i < n; ++i) ++ends[roundOf(i) + 1];
  std::partial_sum(ends, ends + kRounds + 1, ends);
  for (const Place& place : curve) order[ends[roundOf(place.point)]++] = place.point;

  struct Link {
    int before, after;
  };
  kr::vector<Link> links(n);
  for (int k = 0; k < n; ++k) {
    const int i = curve[k].point, last = k > 0 ? curve[k - 1].point : i;
    places[i] = k;
    ages[i] = k > 0 && points[i] == points[last] ? ages[last] : i;
    links[i] = {k > 0 ? curve[k - 1].point : -1, k + 1 < n ? curve[k + 1].point : -1};
  }
  for (int k = n - 1; k >= 0; --k) {
    const int i = order[k];
    const auto [before, after] = links[i];
    if (before >= 0) links[before].after = after;
    if (after >= 0) links[after].before = before;
    const bool takesAfter = before < 0 || (after >= 0 && distance2(points[i], points[after]) <
                                                             distance2(points[i], points[before]));
    neighbours[i] = takesAfter ? after : before;
  }
}

}  // namespace krGeom
