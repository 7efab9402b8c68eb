// From coarse to fine: the best triangles for every 2^k-th point, then twice as many points, added
// to the triangles beside them, and edges swapped until that improves nothing. Only where folds are
// left is a small part filled anew in the dear way.

#include "geometry/plane/TriangulateLongRing.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <vector>

#include "geometry/plane/TriangulatePolygon.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;
using krLinear::Vector;

// Triangles between some of the ring's points, to which the others are added. Edge e runs from
// corner e to the next one of triangle e / 3.
class RingTriangles {
 public:
  RingTriangles(const kr::vector<Point>& points, const BitVector* forbidden)
      : m_points(points), m_forbidden(forbidden), m_n(points.size()) {}

  // Fills the ring of every stride-th point.
  void fillCoarse(int stride) {
    kr::vector<Point> ring;
    for (int i = 0; i < m_n; i += stride) ring.append(m_points[i]);
    triangulatePolygon(ring, m_corners);
    kr::vector<int> order;
    for (int& corner : m_corners) {
      corner *= stride;
      order.append(order.size());
      m_twins.append(-1);
    }
    const auto ends = [&](int e) { return std::minmax({m_corners[e], m_corners[next(e)]}); };
    std::sort(order.begin(), order.end(), [&](int a, int b) { return ends(a) < ends(b); });
    for (int i = 1; i < order.size(); ++i) {
      if (ends(order[i - 1]) == ends(order[i])) setTwins(order[i - 1], order[i]);
    }
  }

  // Splits the triangles on sides that run past more points than this.
  void splitSides(int stride) {
    for (int e = 0; e < m_corners.size(); ++e) {
      const int a = m_corners[e], b = m_corners[next(e)];
      if (m_twins[e] >= 0 || (b > a ? b : m_n) - a <= stride) continue;
      const int middle = a + stride, c = m_corners[previous(e)], added = m_corners.size();
      for (const int corner : {middle, b, c}) {
        m_corners.append(corner);
        m_twins.append(-1);
      }
      setTwins(added + 1, m_twins[next(e)]);
      setTwins(added + 2, next(e));
      m_corners[next(e)] = middle;
    }
  }

  // Swaps edges as long as that makes folds or the area smaller.
  void relax() {
    std::vector<int> open(m_corners.size());
    std::iota(open.begin(), open.end(), 0);
    constexpr long kMostTries = 50;  // for each edge; few need two, but no proof says it must end
    for (long left = kMostTries * long(open.size()); left > 0 && !open.empty(); --left) {
      const int e = open.back();
      open.pop_back();
      if (m_twins[e] < 0 || !shouldSwap(e)) continue;
      const int f = m_twins[e];
      swap(e);
      for (const int side : {e, previous(e), f, previous(f)}) open.push_back(side);
    }
  }

  // Where swapping has left a fold, fills the part of the ring around it anew. That may leave
  // another one at the part's rim.
  void mendFolds() {
    // In rings with noise longer than their sides, one leaves up to twice as many folds, and twenty
    // take two to three times as long.
    constexpr int kRounds = 5;
    for (int round = 0; round < kRounds && hasFoldOrForbidden(); ++round) {
      for (int e = 0; e < m_corners.size(); ++e) {
        if (isFoldOrForbidden(e)) refillAround(e);
      }
    }
  }

  bool hasFoldOrForbidden() const {
    for (int e = 0; e < m_corners.size(); ++e) {
      if (isFoldOrForbidden(e)) return true;
    }
    return false;
  }
  const kr::vector<int>& corners() const { return m_corners; }

 private:
  struct Quality {
    double fold = 0, area = 0;  // the least cosine between neighbours, if it is below 0
  };

  static int next(int e) { return e % 3 == 2 ? e - 2 : e + 1; }
  static int previous(int e) { return e % 3 == 0 ? e + 2 : e - 1; }
  void setTwins(int e, int f) {
    if (e >= 0) m_twins[e] = f;
    if (f >= 0) m_twins[f] = e;
  }
  bool isForbidden(int a, int b) const {
    const long bit = long(a) * m_n + b;
    return m_forbidden && bit < m_forbidden->size() && m_forbidden->isBitSet(int(bit));
  }

  bool isFoldOrForbidden(int e) const {
    if (isForbidden(m_corners[e], m_corners[next(e)])) return true;
    return m_twins[e] > e && cosine(areaOf(e), areaOf(m_twins[e])) < 0;
  }

  // Triangles that hang together always fill a smaller ring, which has their corners in the same
  // order.
  void refillAround(int edge) {
    // In rings with noise longer than their sides, 12 leave half as many folds again, and 50 take
    // twice as long.
    constexpr int kNumTriangles = 30;
    kr::vector<int> triangles{edge / 3}, ring, outside, corners;
    for (int i = 0; i < triangles.size(); ++i) {
      for (int e = 3 * triangles[i]; e < 3 * triangles[i] + 3; ++e) {
        ring.append(m_corners[e]);
        const int other = m_twins[e] / 3;
        if (m_twins[e] < 0 ||
            std::find(triangles.begin(), triangles.end(), other) != triangles.end())
          continue;
        if (triangles.size() < kNumTriangles)
          triangles.append(other);
        else
          outside.append(m_twins[e]);
      }
    }
    std::sort(ring.begin(), ring.end());
    ring.erase(std::unique(ring.begin(), ring.end()), ring.end());
    kr::vector<Point> points;
    for (const int corner : ring) points.append(m_points[corner]);
    const int n = ring.size();
    BitVector forbidden(n * n);
    for (int i = 0; i < n * n && m_forbidden; ++i) {
      if (isForbidden(ring[i / n], ring[i % n])) forbidden.setBit(i);
    }
    triangulatePolygon(points, corners, &forbidden);
    for (int i = 0; i < corners.size(); ++i) {
      const int e = 3 * triangles[i / 3] + i % 3;
      m_corners[e] = ring[corners[i]];
      m_twins[e] = -1;
    }
    for (const int t : triangles) {
      for (int e = 3 * t; e < 3 * t + 3; ++e) findTwin(e, triangles, outside);
    }
  }
  void findTwin(int e, const kr::vector<int>& triangles, const kr::vector<int>& outside) {
    const auto isTwin = [&](int f) {
      return m_corners[f] == m_corners[next(e)] && m_corners[next(f)] == m_corners[e];
    };
    for (const int f : outside) {
      if (isTwin(f)) return setTwins(e, f);
    }
    for (const int t : triangles) {
      for (int f = 3 * t; f < 3 * t + 3; ++f) {
        if (isTwin(f)) return setTwins(e, f);
      }
    }
  }

  Vector areaOf(int edge) const {  // of its triangle
    const int t = edge - edge % 3;
    return areaOf(m_corners[t], m_corners[t + 1], m_corners[t + 2]);
  }
  Vector areaOf(int a, int b, int c) const {
    return cross(m_points[b] - m_points[a], m_points[c] - m_points[a]);
  }
  static double cosine(const Vector& a, const Vector& b) {
    const double lengths = std::sqrt(a.length2() * b.length2());
    return lengths > 0 ? a * b / lengths : -1;
  }
  // How good two triangles are that share an edge, also beside the twins of their other sides.
  Quality qualityOf(const Vector& first, int first1, int first2, const Vector& second, int second1,
                    int second2) const {
    Quality result{std::min(0., cosine(first, second)), first.length() + second.length()};
    const auto join = [&](const Vector& area, int twin) {
      if (twin >= 0) result.fold = std::min(result.fold, cosine(area, areaOf(twin)));
    };
    join(first, first1);
    join(first, first2);
    join(second, second1);
    join(second, second2);
    return result;
  }

  // Whether the edge from a to b should run from c to d.
  bool shouldSwap(int e) const {
    const int f = m_twins[e];
    const int a = m_corners[e], b = m_corners[f], c = m_corners[previous(e)],
              d = m_corners[previous(f)];
    if (isForbidden(c, d) || isForbidden(d, c)) return false;
    if (isForbidden(a, b) || isForbidden(b, a)) return true;
    const int bc = m_twins[next(e)], ca = m_twins[previous(e)], ad = m_twins[next(f)],
              db = m_twins[previous(f)];
    const Quality now = qualityOf(areaOf(a, b, c), bc, ca, areaOf(b, a, d), ad, db);
    const Quality then = qualityOf(areaOf(a, d, c), ad, ca, areaOf(d, b, c), db, bc);
    constexpr double kRounding = 1e-9;  // or equally good ones would be swapped to and fro
    if (std::abs(then.fold - now.fold) > kRounding) return then.fold > now.fold;
    return then.area < now.area * (1 - kRounding);
  }

  void swap(int e) {
    const int f = m_twins[e], bc = m_twins[next(e)], ad = m_twins[next(f)];
    const int c = m_corners[previous(e)], d = m_corners[previous(f)];
    m_corners[next(e)] = d;
    m_corners[next(f)] = c;
    setTwins(e, ad);
    setTwins(f, bc);
    setTwins(next(e), next(f));
  }

  const kr::vector<Point>& m_points;
  const BitVector* m_forbidden;
  const int m_n;
  kr::vector<int> m_corners, m_twins;
};

}  // namespace

bool triangulateLongRing(const kr::vector<Point>& points, kr::vector<int>& triangles,
                         const BitVector* forbidden, krUtil::Progress* progress) {
  // Points in the first ring: from fewer, stars with many arms get more folds; the time to fill it
  // grows with the cube.
  constexpr int kCoarse = 200;
  int stride = 1;
  while (points.size() / stride > kCoarse) stride *= 2;
  const int first = stride;
  RingTriangles ring(points, forbidden);
  ring.fillCoarse(stride);
  while (stride > 1) {
    if (progress && progress->cancelled()) return false;
    stride /= 2;
    ring.splitSides(stride);
    ring.relax();
    ring.mendFolds();
    if (progress) progress->set(1 - double(stride) / first);
  }
  triangles = ring.corners();
  for (int* t = triangles.begin(); t != triangles.end(); t += 3) {
    std::rotate(t, std::min_element(t, t + 3), t + 3);
  }
  return !ring.hasFoldOrForbidden();
}

}  // namespace krGeom
