#pragma once

#include "kr/vector.h"
#include "krLinear/Range.h"

namespace krGeom {

// A constrained Delaunay triangulation that grows point by point and edge by edge inside one huge
// triangle, whose corners are vertices 0 to 2. All decisions come from exact signs.
//
// Half-edge 3 t + i of triangle t starts at its corner i and runs counterclockwise. Edits renumber
// half-edges, but no vertices.
class PlaneTriangulation {
 public:
  // All points must lie within the bounds. Those no farther apart than the tolerance become one
  // vertex, and an edge that a vertex comes so near is led through it.
  explicit PlaneTriangulation(const krLinear::Range2d& bounds, double tolerance = 0);

  void reserve(int numPoints);
  void setTolerance(double tolerance) { m_tolerance2 = tolerance * tolerance; }

  // The vertex at p, which may have been there. The search starts at the vertex `near`. -1 for a
  // point out of bounds.
  int insert(const krLinear::Point2& p, int near);

  // Makes an edge from a vertex towards another one, up to the first vertex on the way, which is
  // returned. -1 when a constrained edge is in between; `blocking` is its half-edge then. Deletes
  // edges that it crosses, but none that are constrained.
  int connect(int from, int to, int& blocking);
  void constrain(int from, int to, bool on = true);  // an edge that is there

  int numVertices() const { return m_points.size(); }
  const krLinear::Point2& point(int vertex) const { return m_points[vertex]; }
  int edgeFrom(int vertex) const { return m_edgeFrom[vertex]; }  // one that starts there
  int findEdge(int from, int to) const;                          // -1 without one

  int numTriangles() const { return m_edges.size() / 3; }
  static int next(int e) { return e % 3 == 2 ? e - 2 : e + 1; }
  static int previous(int e) { return e % 3 == 0 ? e + 2 : e - 1; }
  int start(int e) const { return m_edges[e].start; }
  int end(int e) const { return start(next(e)); }
  int twin(int e) const { return m_edges[e].twin; }  // -1 on the outer border
  bool isConstrained(int e) const { return m_constrained[e]; }

  // Constrained edges that were led through a vertex, in the order in which that happened. The
  // parts may follow with entries of their own.
  struct Split {
    int from, to, through;
  };
  const kr::vector<Split>& splits() const { return m_splits; }
  void addSplit(int from, int to, int through) { m_splits.append({from, to, through}); }
  // Leads one through a vertex beside it. False when the triangles there leave no room for that.
  bool leadThrough(int from, int to, int vertex);

 private:
  struct Edge {
    int start, twin;
  };

  double side(int a, int b, const krLinear::Point2& p) const;  // positive to the left
  bool isNear(const krLinear::Point2& p, int vertex) const;
  bool isNear(const krLinear::Point2& p, int a, int b) const;
  bool isInCircle(int e, const krLinear::Point2& p) const;

  int locate(const krLinear::Point2& p, int near, int& onEdge) const;
  int findNear(const krLinear::Point2& p, int triangle) const;
  int addTriangle();
  void set(int e, int start, int twin, bool constrained);
  void flip(int e);
  bool flipThrough(int e, int vertex);
  void legalize(int vertex);
  bool clearWay(int from, int to);
  void restore(int from, int to);

  double m_tolerance2;
  kr::vector<krLinear::Point2> m_points;
  kr::vector<int> m_edgeFrom;
  kr::vector<Edge> m_edges;
  kr::vector<bool> m_constrained;
  kr::vector<Split> m_splits;

  struct Pair {
    int from, to;
  };
  kr::vector<int> m_stack;      // half-edges opposite the vertex that is being inserted
  kr::vector<Pair> m_crossing;  // edges in the way of a new one
  kr::vector<Pair> m_changed;   // edges that may not be Delaunay
};

// For each point one that comes before it and lies near, as a start for inserting them in their
// order; -1 for the first. O(n log n) whatever the order.
kr::vector<int> findEarlierNeighbours(const kr::vector<krLinear::Point2>& points,
                                      const krLinear::Range2d& bounds);

}  // namespace krGeom
