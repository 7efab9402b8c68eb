/*
 * Evaluates points and lengths along polylines, in space by parameter and in the plane by vertex
 * index. The spatial class keeps running lengths, a box and a closed mark, which modified()
 * derives from the vertices; queries then find a segment by binary search and interpolate in it.
 * The planar class keeps only the box and the mark, updates them as points are appended, and needs
 * no search because the whole part of the argument gives the segment.
 */
#include "krGeom/Polyline.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

// Closed polylines come back to their first point.
template <class Vertex>
bool isClosed(const Array<Vertex>& vertices) {
  const int n = vertices.size();
  return n >= 3 &&
         krLinear::equivalent(vertices[0].point, vertices[n - 1].point, krLinear::epsilonTol);
}

template <class Box, class Vertex>
Box boxOf(const Array<Vertex>& vertices) {
  Box box;
  if (vertices.size()) box.set(vertices[0].point);
  for (const Vertex& v : vertices) box.include(v.point);
  return box;
}

}  // namespace

void Polyline::initialize(int n, const vertex* vertices) {
  m_vertices.assign(vertices, n);
  modified();
}

// The reference count of the base class is not exchanged: it belongs to the object and not to its
// contents.
void Polyline::swap(Polyline& other) noexcept {
  m_vertices.swap(other.m_vertices);
  m_lengths.swap(other.m_lengths);
  std::swap(m_box, other.m_box);
  std::swap(m_closed, other.m_closed);
}

void Polyline::modified() {
  m_lengths.resize(m_vertices.size());
  for (int i = 1; i < m_vertices.size(); ++i) {
    // Running sums, so that the length between two parameters is a mere difference: segments of 3
    // and 4 give 0, 3, 7.
    m_lengths[i] = m_lengths[i - 1] + distance(m_vertices[i - 1].point, m_vertices[i].point);
  }
  m_box = boxOf<krLinear::Range3d>(m_vertices);
  m_closed = isClosed(m_vertices);
}

krLinear::Range1d Polyline::getDomain() const {
  if (m_vertices.size() == 0) return {};
  return {m_vertices[0].t, m_vertices[m_vertices.size() - 1].t};
}

// Needs at least two vertices, which the callers check. With parameters 0, 2, 6, t = 3 gives
// segment 1 and fraction 0.25; t = 6 would give vertex 2, which starts no segment, and is clamped
// to segment 1 with fraction 1.
Polyline::Place Polyline::find(double t) const {
  const auto later = std::upper_bound(m_vertices.begin(), m_vertices.end(), t,
                                      [](double t, const vertex& v) { return t < v.t; });
  const int i = std::clamp(int(later - m_vertices.begin()) - 1, 0, m_vertices.size() - 2);
  const double start = m_vertices[i].t, end = m_vertices[i + 1].t;
  // A segment whose ends share a parameter would divide by zero, so it yields its start before
  // that parameter and its end from there on.
  return {i, start < end ? std::clamp((t - start) / (end - start), 0.0, 1.0) : double(t >= end)};
}

krLinear::Point Polyline::eval(double t) const {
  if (m_vertices.size() < 2) return m_vertices.size() ? m_vertices[0].point : krLinear::Point();
  const auto [i, fraction] = find(t);
  return krLinear::interpolate(m_vertices[i].point, m_vertices[i + 1].point, fraction);
}

double Polyline::lengthUpTo(double t) const {
  if (m_vertices.size() < 2) return 0;
  const auto [i, fraction] = find(t);
  return std::lerp(m_lengths[i], m_lengths[i + 1], fraction);
}

double Polyline::getLength() const {
  return m_lengths.size() ? m_lengths[m_lengths.size() - 1] : 0;
}

double Polyline::getLength(double t0, double t1) const {
  // Either order of the parameters gives the same length.
  return std::abs(lengthUpTo(t1) - lengthUpTo(t0));
}

void Polyline2d::initialize(int n, const vertex* vertices) {
  m_vertices.assign(vertices, n);
  m_box = boxOf<krLinear::Range2d>(m_vertices);
  m_closed = isClosed(m_vertices);
}

void Polyline2d::appendVertex(const krLinear::Point2& point) {
  const int n = m_vertices.size();
  // Repeats are dropped only when exactly equal, while closing goes by the tolerance.
  if (m_closed || (n > 0 && m_vertices[n - 1].point == point)) return;
  const krLinear::Point2 added = point;  // which may lie in the polyline itself
  m_vertices.append({added, double(n)});
  if (n == 0) m_box.set(added);
  m_box.include(added);
  m_closed = isClosed(m_vertices);
}

krLinear::Point2 Polyline2d::eval(double u) const {
  const int n = m_vertices.size();
  if (n < 2) return n ? m_vertices[0].point : krLinear::Point2();
  const double clamped = std::clamp(u, 0.0, n - 1.0);
  // At the last vertex the segment before it is used with fraction 1: with 4 vertices, u = 3 gives
  // k = 2.
  const int k = std::min(int(clamped), n - 2);
  return krLinear::interpolate(m_vertices[k].point, m_vertices[k + 1].point, clamped - k);
}

}  // namespace krGeom
