#include "geometry/mesh/repair/CrossingLines.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <numeric>
#include <tuple>

#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/plane/predicates.h"
#include "geometry/space/TouchingBoxes.h"

namespace krGeom {

CrossingLines::CrossingLines(const CompactMesh& surface, const std::vector<krLinear::Point>& places,
                             const BitVector& isWanted)
    : m_triangles(surface.getTriangles()), m_places(places) {
  std::vector<krLinear::Range3d> boxes(surface.getNumTriangles());
  for (std::size_t t = 0; t < boxes.size(); ++t) {
    if (!isWanted.isBitSet(int(t))) continue;
    boxes[t].set(places[m_triangles[t][0]]);
    for (const int v : m_triangles[t].vertices) boxes[t].include(places[v]);
  }
  forEachTouchingPair(boxes, [this](int t, int u) { findLine(t, u); });
  numberPasses();
  m_firstLink.resize(boxes.size() + 1);
  linkTriangles();
}

// With the vertices always in the same order, so that the sign never depends on who asks.
double CrossingLines::volume(int a, int b, int c, int d) const {
  int v[] = {a, b, c, d};
  bool isTurned = false;
  const auto order = [&](int i, int k) {
    if (v[i] > v[k]) std::swap(v[i], v[k]), isTurned = !isTurned;
  };
  order(0, 1), order(2, 3), order(0, 2), order(1, 3), order(1, 2);
  double result =
      krGeomOrient3d(&m_places[v[0]].x, &m_places[v[1]].x, &m_places[v[2]].x, &m_places[v[3]].x);
  if (result == 0) result = DBL_MIN;
  return isTurned ? -result : result;
}

// Behind the triangle it is positive.
double CrossingLines::heightOf(int vertex, const MeshTriangle& t) const {
  return cornerOf(t, vertex) >= 0 ? 0 : volume(t[0], t[1], t[2], vertex);
}

// The ends lie on different sides of the triangle.
bool CrossingLines::passes(int a, int b, const MeshTriangle& t) const {
  const bool isLeft = volume(a, b, t[0], t[1]) > 0;
  return isLeft == (volume(a, b, t[1], t[2]) > 0) && isLeft == (volume(a, b, t[2], t[0]) > 0);
}

void CrossingLines::findLine(int t, int u) {
  int common = -1, numCommon = 0;
  for (const int v : m_triangles[t].vertices) {
    if (cornerOf(m_triangles[u], v) >= 0) common = v, ++numCommon;
  }
  if (numCommon > 1) return;
  double heights[2][3];  // of the corners of each above the other
  for (const int side : {1, 0}) {
    const MeshTriangle &own = m_triangles[side ? u : t], &other = m_triangles[side ? t : u];
    for (int i = 0; i < 3; ++i) heights[side][i] = heightOf(own[i], other);
    const auto [low, high] = std::minmax_element(heights[side], heights[side] + 3);
    if (*low >= 0 || *high <= 0) return;
  }
  std::vector<int> ends;
  bool isReversed = false;
  for (const int side : {0, 1}) {
    const MeshTriangle &own = m_triangles[side ? u : t], &other = m_triangles[side ? t : u];
    for (int i = 0; i < 3; ++i) {
      const int a = own[i], b = own[nextCorner(i)];
      const double from = heights[side][i], to = heights[side][nextCorner(i)];
      if (from * to >= 0 || !passes(a, b, other)) continue;
      // Seen from its first end, the line has the corner a on the left, and what lies behind the
      // second triangle belongs there.
      if (ends.empty()) isReversed = (from < 0) == (side == 0);
      ends.push_back(int(m_passes.size()));
      const double share = std::abs(a < b ? from : to) / (std::abs(from) + std::abs(to));
      m_passes.push_back({std::min(a, b), std::max(a, b), share, side ? t : u});
    }
  }
  if (ends.size() + numCommon != 2) return;
  if (common >= 0) ends.push_back(~common);
  if (isReversed) std::swap(ends[0], ends[1]);
  m_lines.push_back({{t, u}, std::move(ends)});
}

void CrossingLines::numberPasses() {
  std::vector<int> order(m_passes.size()), numbers(m_passes.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, {}, [&](int i) { return m_passes[i]; });
  std::vector<Pass> sorted;
  for (const int i : order) {
    if (sorted.empty() || m_passes[i] != sorted.back()) sorted.push_back(m_passes[i]);
    numbers[i] = int(m_places.size() + sorted.size()) - 1;
  }
  m_passes.swap(sorted);
  for (const Pass& pass : m_passes)
    m_ways.push_back({pass.low, pass.high, pass.share, pass.triangle});
  for (Line& line : m_lines) {
    for (int& end : line.points) end = end < 0 ? ~end : numbers[end];
  }
}

void CrossingLines::leaveOut(const std::vector<bool>& isLeft) {
  std::vector<Line> lines;
  std::vector<Pass> passes;
  for (std::size_t i = 0; i < m_lines.size(); ++i) {
    if (isLeft[i]) continue;
    Line& line = lines.emplace_back(std::move(m_lines[i]));
    for (int& end : line.points) {  // as in findLine
      if (isNew(end)) passes.push_back(m_passes[end - m_places.size()]);
      end = isNew(end) ? int(passes.size()) - 1 : ~end;
    }
  }
  m_lines.swap(lines), m_passes.swap(passes);
  m_ways.clear(), m_links.clear();
  m_firstLink.assign(m_firstLink.size(), 0);
  numberPasses();
  linkTriangles();
}

void CrossingLines::linkTriangles() {
  std::vector<std::array<int, 3>> links;  // triangle, other, line
  for (std::size_t i = 0; i < m_lines.size(); ++i) {
    const auto [t, u] = m_lines[i].triangles;
    links.push_back({t, u, int(i)}), links.push_back({u, t, int(i)});
  }
  std::ranges::sort(links);
  for (const auto& [triangle, other, line] : links) {
    m_links.push_back({other, line});
    ++m_firstLink[triangle + 1];
  }
  std::partial_sum(m_firstLink.begin(), m_firstLink.end(), m_firstLink.begin());
}

// Where the plane of a triangle cuts the line, -1 where it doesn't.
double CrossingLines::findCut(const Line& line, int triangle) const {
  double heights[2];
  for (const int i : {0, 1}) {
    const int point = line.points[i];
    if (point < int(m_places.size())) {
      heights[i] = heightOf(point, m_triangles[triangle]);
    } else {
      const Way& between = way(point);
      heights[i] = heightOf(between.from, m_triangles[triangle]) * (1 - between.share) +
                   heightOf(between.to, m_triangles[triangle]) * between.share;
    }
  }
  if (heights[0] * heights[1] >= 0) return -1;
  return std::abs(heights[0]) / (std::abs(heights[0]) + std::abs(heights[1]));
}

// Three triangles meet in a point just if each cuts the line of the two others. All that have a
// line with each other are tried, from the one with fewer lines on.
void CrossingLines::findCorners() {
  std::vector<std::tuple<int, double, int>> corners;  // line, share, point
  for (std::size_t i = 0; i < m_lines.size(); ++i) {
    const auto [t, u] = m_lines[i].triangles;
    const bool isFewer = linksOf(t).size() < linksOf(u).size();
    const std::span<const Link> few = linksOf(isFewer ? t : u), many = linksOf(isFewer ? u : t);
    for (auto link = std::ranges::upper_bound(few, u, {}, &Link::other); link != few.end();
         ++link) {
      const auto other = std::ranges::lower_bound(many, link->other, {}, &Link::other);
      if (other == many.end() || other->other != link->other) continue;
      const int lines[] = {int(i), isFewer ? link->line : other->line,
                           isFewer ? other->line : link->line};
      const int cutting[] = {link->other, u, t};
      double shares[3];
      for (int k = 0; k < 3; ++k) shares[k] = findCut(m_lines[lines[k]], cutting[k]);
      if (std::ranges::min(shares) < 0) continue;
      for (int k = 0; k < 3; ++k) corners.push_back({lines[k], shares[k], numPoints()});
      m_ways.push_back({m_lines[i].points[0], m_lines[i].points[1], shares[0], cutting[0]});
    }
  }
  std::ranges::sort(corners);
  for (const auto& [line, share, point] : corners) {
    std::vector<int>& points = m_lines[line].points;
    points.insert(points.end() - 1, point);
  }
}

std::vector<int> CrossingLines::pointsOn(int from, int to) const {
  const std::pair<int, int> edge = std::minmax(from, to);
  const auto [begin, end] = std::ranges::equal_range(
      m_passes, edge, {}, [](const Pass& pass) { return std::pair(pass.low, pass.high); });
  std::vector<int> points(end - begin);
  std::iota(points.begin(), points.end(), int(m_places.size() + (begin - m_passes.begin())));
  if (from > to) std::ranges::reverse(points);
  return points;
}

}  // namespace krGeom
