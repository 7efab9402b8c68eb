// Marching triangles: for each plane one pass over the vertices finds their sides, and one over the
// triangles cuts the few that have corners on both.
#include "scene/outlines/SectionLines.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "geometry/mesh/elements/MeshTriangles.h"

namespace krScene {

using krLinear::Plane;
using krLinear::Point;

namespace {

using Segment = std::array<Point, 2>;

enum Side : unsigned char { kBelow = 1, kOn = 2, kAbove = 4 };

Side sideOf(double height) { return height < 0 ? kBelow : height > 0 ? kAbove : kOn; }
bool areOpposite(double a, double b) { return (sideOf(a) | sideOf(b)) == (kBelow | kAbove); }

// From the lower end, so that both triangles of an edge get the same point.
Point crossing(const Point& a, double heightA, const Point& b, double heightB) {
  if (heightA > 0) return crossing(b, heightB, a, heightA);
  return a + (b - a) * (heightA / (heightA - heightB));
}

// Where the plane cuts a triangle, one corner of which lies below it.
std::optional<Segment> cut(const std::array<Point, 3>& corners, const Plane& plane) {
  const double heights[] = {plane.eval(corners[0]), plane.eval(corners[1]), plane.eval(corners[2])};
  Segment segment;
  int ends = 0;
  for (int i = 0; i < 3; ++i)
    if (heights[i] == 0) segment[ends++] = corners[i];
  for (int i = 0; i < 3; ++i) {
    const int j = (i + 1) % 3;
    if (areOpposite(heights[i], heights[j]))
      segment[ends++] = crossing(corners[i], heights[i], corners[j], heights[j]);
  }
  return ends == 2 ? std::optional(segment) : std::nullopt;
}

// Keeps the part of a segment that lies above the plane; false if there is none.
bool clip(Segment& segment, const Plane& plane) {
  const double first = plane.eval(segment[0]), second = plane.eval(segment[1]);
  if (!areOpposite(first, second)) return first >= 0 && second >= 0;
  segment[first < 0 ? 0 : 1] = crossing(segment[0], first, segment[1], second);
  return true;
}

void appendCuts(std::span<const Plane> planes, const Plane& plane, const krGeom::CompactMesh& mesh,
                std::vector<Segment>& segments) {
  const krGeom::MeshVertex* vertices = mesh.getVertices();
  std::vector<Side> sides(mesh.getNumVertices());
  for (std::size_t i = 0; i < sides.size(); ++i)
    sides[i] = sideOf(plane.eval(vertices[i].asPoint()));

  for (const krGeom::MeshTriangle& triangle :
       std::span(mesh.getTriangles(), mesh.getNumTriangles())) {
    if (!hasCorners(mesh, triangle)) continue;
    const auto [a, b, c] = triangle.vertices;
    const int reached = sides[a] | sides[b] | sides[c];
    if (!(reached & kBelow) || reached == kBelow) continue;
    auto segment =
        cut({vertices[a].asPoint(), vertices[b].asPoint(), vertices[c].asPoint()}, plane);
    for (const Plane& other : planes)
      if (segment && &other != &plane && !clip(*segment, other)) segment.reset();
    if (segment) segments.push_back(*segment);
  }
}

// Cuts what lies within the corner out of the segments. One that passes through it leaves a piece
// at either end.
void cutOff(const Corner& corner, std::vector<Segment>& segments) {
  std::vector<Segment> left;
  for (const Segment& segment : segments) {
    const auto [start, end] = segment;
    double enter = 0, leave = 1;
    for (const Plane& plane : corner) {
      const double first = plane.eval(start), last = plane.eval(end);
      if (first <= 0 && last <= 0) leave = 0;
      if (areOpposite(first, last))
        (first < 0 ? enter = std::max(enter, first / (first - last))
                   : leave = std::min(leave, first / (first - last)));
    }
    if (enter >= leave) {
      left.push_back(segment);
      continue;
    }
    if (enter > 0) left.push_back({start, start + (end - start) * enter});
    if (leave < 1) left.push_back({start + (end - start) * leave, end});
  }
  segments = std::move(left);
}

}  // namespace

bool calculateOutlineForCompactMesh(std::span<const Plane> planes, const krGeom::CompactMesh& mesh,
                                    const krLinear::AffineMatrix& world, krGeom::CompactMesh& lines,
                                    std::span<const Corner> others) {
  std::vector<Segment> segments;
  for (const Plane& plane : planes) appendCuts(planes, plane, mesh, segments);
  for (const Corner& corner : others) cutOff(corner, segments);
  std::vector<krLinear::PointFlt> ends;
  for (const Segment& segment : segments) {
    const krLinear::PointFlt a(segment[0] * world), b(segment[1] * world);
    // A corner that lies beside a plane by a rounding is cut off by a piece without length.
    if (a != b) ends.insert(ends.end(), {a, b});
  }
  if (ends.empty()) return false;

  int vertex = lines.getNumVertices(), strip = lines.getNumLineStrips();
  const int count = int(ends.size()) / 2;
  lines.resizeVertexArray(vertex + 2 * count);
  lines.resizeLineStripArrays(vertex + 2 * count, strip + count);
  std::fill_n(lines.getLineStripLengths() + strip, count, 2);
  for (const auto& [x, y, z] : ends) {
    lines.getVertices()[vertex].set(x, y, z);
    lines.getLineStripPoints()[vertex] = vertex;
    ++vertex;
  }
  return true;
}

}  // namespace krScene
