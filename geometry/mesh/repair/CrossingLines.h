#pragma once

#include <array>
#include <span>
#include <vector>

#include "krGeom/CompactMesh.h"
#include "krLinear/Point.h"

namespace krGeom {

// The lines in which the triangles of a surface pass through each other. Only exact signs decide
// what passes where, and each is asked once, so all triangles around a point agree about it.
//
// Points have numbers: first the vertices of the surface, then where an edge passes a triangle,
// then where three triangles meet. Each of the new ones lies on a straight way between two earlier
// ones.
class CrossingLines {
 public:
  struct Line {
    std::array<int, 2> triangles;  // ascending
    // From end to end, along the cross product of the triangles' normals.
    std::vector<int> points;
  };
  struct Way {
    int from, to;
    double share;  // 0 at `from`
    int triangle;  // that passes there
  };

  // Of the triangles for which that is wanted. The vertices' places are given apart from the
  // surface: no four may lie in one plane. Triangles with a common edge don't cross.
  CrossingLines(const CompactMesh& surface, const std::vector<krLinear::Point>& places,
                const BitVector& isWanted);

  // Takes away some of the lines, as if their triangles didn't cross. Of those that meet somewhere,
  // all have to go or none.
  void leaveOut(const std::vector<bool>& isLeft);

  // Adds the points where three triangles meet to their lines. There may be very many of them.
  void findCorners();

  const std::vector<Line>& lines() const { return m_lines; }
  int numPoints() const { return int(m_places.size() + m_ways.size()); }
  bool isNew(int point) const { return point >= int(m_places.size()); }
  const Way& way(int point) const { return m_ways[point - m_places.size()]; }
  template <class Place>
  auto placeOf(int point, const Place& placeOfVertex) const {
    if (!isNew(point)) return placeOfVertex(point);
    const Way& between = way(point);
    const auto start = placeOf(between.from, placeOfVertex);
    return start + (placeOf(between.to, placeOfVertex) - start) * between.share;
  }
  // Calls visit(point, next) for neighbours on each line, and for new ones on each edge.
  template <class Visit>
  void forEachStretch(const Visit& visit) const {
    for (std::size_t i = 1; i < m_passes.size(); ++i) {
      if (m_passes[i - 1].low == m_passes[i].low && m_passes[i - 1].high == m_passes[i].high)
        visit(int(m_places.size() + i) - 1, int(m_places.size() + i));
    }
    for (const Line& line : m_lines)
      for (std::size_t i = 1; i < line.points.size(); ++i)
        visit(line.points[i - 1], line.points[i]);
  }

  struct Link {
    int other, line;
    friend bool operator==(const Link&, const Link&) = default;
  };
  std::span<const Link> linksOf(int triangle) const {  // by the other triangle
    return {m_links.data() + m_firstLink[triangle], m_links.data() + m_firstLink[triangle + 1]};
  }
  // Where others pass the edge between two vertices, from the first to the second.
  std::vector<int> pointsOn(int from, int to) const;

 private:
  struct Pass {
    int low, high;  // the ends of the edge
    double share;
    int triangle;
    friend auto operator<=>(const Pass&, const Pass&) = default;
  };

  double volume(int a, int b, int c, int d) const;
  double heightOf(int vertex, const MeshTriangle& triangle) const;
  bool passes(int a, int b, const MeshTriangle& triangle) const;
  void findLine(int t, int u);
  void numberPasses();
  void linkTriangles();
  double findCut(const Line& line, int triangle) const;

  const MeshTriangle* m_triangles;
  const std::vector<krLinear::Point>& m_places;
  std::vector<Line> m_lines;
  std::vector<Way> m_ways;
  std::vector<Pass> m_passes;  // each once, in the order of their numbers
  std::vector<Link> m_links;
  std::vector<int> m_firstLink;
};

}  // namespace krGeom
