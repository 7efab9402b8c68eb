// The quad tree is judged on its own lines, not on the triangles that are made of it. So an edge
// that replaces a dropped line, or crosses a cell that is both bent and twisted, may sag too much.
// And where a long, narrow cell has a sample in the middle of one side only, the other side's chord
// may pass beyond that sample, which turns their triangle over.
//
// Both are mended by conforming edge bisection, in passes. The surface is evaluated at the border,
// and inside only where the normals at hand raise a doubt; a face that needs nothing costs one look
// at each triangle.
#include "tessellation/surface/MendTriangles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "krLinear/operations.h"

namespace krTess {

using krLinear::Point;
using krLinear::Vector;

namespace {

using Triangle = std::array<int, 3>;

// A fold moves on by one row of cells in each pass. Where the surface itself is folded no number of
// passes helps, so the vertices added for that are limited, as a multiple of those at the start. An
// edge that sags gets better with each halving, however many it takes.
constexpr int kMaxPasses = 32, kMaxUnfoldingGrowth = 3;

class EdgeSplitter {
 public:
  EdgeSplitter(const FaceSurface& face, const kr::vector<int>& successors, double deviation,
               compactMeshWorkSpace& mesh)
      : m_face(face), m_successors(successors), m_deviation(deviation), m_mesh(mesh) {
    m_feet.reserve(successors.size());
    for (int i = 0; i < successors.size(); ++i)
      m_feet.append(evaluateFace(face, mesh.uvs[i]).point);
  }

  void run() {
    const std::int64_t maxUnfolding = std::int64_t(kMaxUnfoldingGrowth) * m_mesh.points.size();
    int firstNew = 0;
    for (int pass = 0; pass < kMaxPasses; ++pass) {
      m_mayUnfold = m_numUnfolding < maxUnfolding;
      for (int i = firstNew; i < m_mesh.triangles.size(); i += 3) examine(triangleAt(i));
      if (m_middles.empty()) return;
      firstNew = splitTriangles();
      m_middles.clear();
    }
  }

 private:
  Triangle triangleAt(int i) const {
    return {m_mesh.triangles[i], m_mesh.triangles[i + 1], m_mesh.triangles[i + 2]};
  }
  static std::uint64_t keyOf(int a, int b) {
    return std::uint64_t(std::min(a, b)) << 32 | std::max(a, b);
  }
  bool isOnBorder(int vertex) const { return vertex < m_successors.size(); }
  bool leadsTo(int a, int b) const { return isOnBorder(a) && m_successors[a] == b; }
  double length2(int a, int b) const { return distance2(m_mesh.points[a], m_mesh.points[b]); }

  // A border vertex may lie beside the surface: on a chord, or between two faces that don't meet.
  Point onSurface(int vertex) const {
    return isOnBorder(vertex) ? m_feet[vertex] : m_mesh.points[vertex];
  }
  double gapAt(int vertex) const { return distance(onSurface(vertex), m_mesh.points[vertex]); }

  // The middle in (u, v) of an edge from a pole is not its middle in space, and an edge from far
  // beside the surface stays away from it however short it gets.
  bool maySplit(int a, int b) const {
    const auto isFixedEnd = [this](int end) {
      constexpr double kFarBeside = 1.5;  // half of it, at the middle, is within the deviation
      if (!isOnBorder(end)) return false;
      return m_face.surface->atPole(m_mesh.uvs[end].x, m_mesh.uvs[end].y) ||
             gapAt(end) > kFarBeside * m_deviation;
    };
    return !leadsTo(a, b) && !leadsTo(b, a) && !m_middles.contains(keyOf(a, b)) && !isFixedEnd(a) &&
           !isFixedEnd(b);
  }

  void examine(const Triangle& t) {
    for (int k = 0; k < 3; ++k)
      if (t[k] < t[(k + 1) % 3]) splitIfSagging(t[k], t[(k + 1) % 3]);
    const auto& p = m_mesh.points;
    if (m_mayUnfold && facesAway(t, p[t[0]], p[t[1]], p[t[2]]) && m_mesh.hasWidth(t) &&
        facesAway(t, onSurface(t[0]), onSurface(t[1]), onSurface(t[2])))
      splitLongestSide(t);
  }

  // A side on the axis of a turned part gives triangles that are lines but for rounding.
  bool facesAway(const Triangle& t, const Point& a, const Point& b, const Point& c) const {
    constexpr double kLeastWidth = 1e-8;  // of the length
    const Vector normal = m_face.flipNormal ? cross(c - a, b - a) : cross(b - a, c - a);
    const double least = kLeastWidth * (distance2(a, b) + distance2(a, c));
    return std::ranges::all_of(
        t, [&](int corner) { return normal * m_mesh.normals[corner] < -least; });
  }

  void splitIfSagging(int a, int b) {
    // A parabola leaves its chord by an eighth of these two rises; other arcs get some room. Where
    // an end lies beside the surface, the chord's middle does so by half as much.
    constexpr double kSagPerRise = 1.0 / 6;
    const Vector chord = m_mesh.points[b] - m_mesh.points[a];
    const double rise = std::abs(chord * m_mesh.normals[a]) + std::abs(chord * m_mesh.normals[b]);
    const double beside = (gapAt(a) + gapAt(b)) / 2;
    if (!(kSagPerRise * rise + beside > m_deviation) || !maySplit(a, b)) return;
    const FacePoint middle = middleOf(a, b);
    const Vector offset = middle.point - m_mesh.points[a];
    const Vector sag = offset - chord * (offset * chord / chord.length2());
    if (std::abs(sag * middle.normal) > m_deviation) addMiddle(a, b, middle);
  }

  void splitLongestSide(Triangle t) {
    const auto side = [&](int k) { return length2(t[k], t[(k + 1) % 3]); };
    const int k = std::ranges::max({0, 1, 2}, {}, side), a = t[k], b = t[(k + 1) % 3];
    if (!maySplit(a, b)) return;
    addMiddle(a, b, middleOf(a, b));
    ++m_numUnfolding;
  }

  FacePoint middleOf(int a, int b) const {
    return evaluateFace(m_face, combine(m_mesh.uvs[a], m_mesh.uvs[b]));
  }
  void addMiddle(int a, int b, const FacePoint& middle) {
    m_middles[keyOf(a, b)] = m_mesh.load(middle.point, middle.uv, middle.normal);
  }

  // The new triangles come last. Returns where they begin.
  int splitTriangles() {
    kr::vector<int>& corners = m_mesh.triangles;
    kr::vector<int> pieces;
    int kept = 0;
    for (int i = 0; i < corners.size(); i += 3) {
      const Triangle t = triangleAt(i);
      if (sideToSplit(t) >= 0)
        appendPieces(t, pieces);
      else
        for (int corner : t) corners[kept++] = corner;
    }
    corners.setSize(kept);
    corners.append(pieces);
    return kept;
  }

  // The longest of those that have a middle, or -1.
  int sideToSplit(const Triangle& t) const {
    int side = -1;
    double longest = -1;
    for (int k = 0; k < 3; ++k) {
      const int a = t[k], b = t[(k + 1) % 3];
      if (m_middles.contains(keyOf(a, b)) && length2(a, b) > longest)
        side = k, longest = length2(a, b);
    }
    return side;
  }

  void appendPieces(const Triangle& t, kr::vector<int>& pieces) const {
    const int k = sideToSplit(t);
    if (k < 0) {
      for (int corner : t) pieces.append(corner);
      return;
    }
    const int a = t[k], b = t[(k + 1) % 3], apex = t[(k + 2) % 3];
    const int middle = m_middles.at(keyOf(a, b));
    appendPieces({a, middle, apex}, pieces);
    appendPieces({middle, b, apex}, pieces);
  }

  const FaceSurface m_face;
  const kr::vector<int>& m_successors;
  const double m_deviation;
  compactMeshWorkSpace& m_mesh;
  kr::vector<Point> m_feet;         // of the border's vertices on the surface
  std::int64_t m_numUnfolding = 0;  // vertices added for triangles that are turned over
  bool m_mayUnfold = true;
  std::unordered_map<std::uint64_t, int> m_middles;  // the new vertex of each edge of this pass
};

}  // namespace

void splitStrayEdges(const FaceSurface& face, const kr::vector<int>& successors, double deviation,
                     compactMeshWorkSpace& mesh) {
  EdgeSplitter(face, successors, deviation, mesh).run();
}

void fillMissingNormals(bool flipNormals, compactMeshWorkSpace& mesh) {
  const auto isMissing = [](const Vector& normal) { return !(normal.length2() > 0.5); };
  if (std::ranges::none_of(mesh.normals, isMissing)) return;
  std::vector<Vector> sums(mesh.points.size());
  for (int i = 0; i < mesh.triangles.size(); i += 3) {
    const int a = mesh.triangles[i], b = mesh.triangles[i + 1], c = mesh.triangles[i + 2];
    const Vector area = cross(mesh.points[b] - mesh.points[a], mesh.points[c] - mesh.points[a]);
    for (int corner : {a, b, c}) sums[corner] += area;
  }
  for (int i = 0; i < mesh.normals.size(); ++i)
    if (const double length = sums[i].length(); isMissing(mesh.normals[i]) && length > 0)
      mesh.normals[i] = sums[i] / (flipNormals ? -length : length);
}

}  // namespace krTess
