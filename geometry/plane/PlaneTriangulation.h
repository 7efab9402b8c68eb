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
  // vertex, and an edge that a vertex comes so near is led through it. The numbers 3 to
  // 3 + numReserved - 1 are for vertices that are to have a given one.
  explicit PlaneTriangulation(const krLinear::Range2d& bounds, double tolerance = 0,
                              int numReserved = 0);
  void setTolerance(double tolerance) { m_tolerance2 = tolerance * tolerance; }

  // The vertex at p, which may have been there. The search starts at the vertex `near`. A new one
  // gets the reserved number, or the next that is free. -1 for a point out of bounds. What lies
  // near in the plane should have near numbers: they tell where in memory things are.
  //
  // Of points on a common circle the oldest are joined, as if all came in order of age. By default
  // every point is younger than those before it.
  int insert(const krLinear::Point2& p, int near, int reserved = -1, int age = -1);

  // Makes an edge from a vertex towards another one, up to the first vertex on the way, which is
  // returned. -1 when a constrained edge is in between; `blocking` is its half-edge then. Deletes
  // edges that it crosses, but none that are constrained.
  int connect(int from, int to, int& blocking);
  void constrain(int from, int to, bool on = true);  // an edge that is there

  int numVertices() const { return m_points.size(); }  // with reserved ones
  const krLinear::Point2& point(int vertex) const { return m_points[vertex]; }
  int edgeFrom(int vertex) const { return m_edgeFrom[vertex]; }  // one that starts there, or -1
  int findEdge(int from, int to) const;                          // -1 without one

  int numTriangles() const { return m_edges.size() / 3; }  // with those of unused numbers
  bool isTriangle(int t) const { return start(3 * t) >= 0; }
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
    int start = -1, twin = -1;
  };

  double side(int a, int b, const krLinear::Point2& p) const;  // positive to the left
  bool isNear(const krLinear::Point2& p, int vertex) const;
  bool isNear(const krLinear::Point2& p, int a, int b) const;
  bool isInCircle(int e, int vertex) const;

  int locate(const krLinear::Point2& p, int near, int& onEdge) const;
  int findNear(const krLinear::Point2& p, int triangle);
  void addVertex();
  void set(int e, int start, int twin, bool constrained);
  void flip(int e);
  bool flipThrough(int e, int vertex);
  void legalize(int vertex);
  bool clearWay(int from, int to);
  void restore(int from, int to);

  double m_tolerance2;
  kr::vector<krLinear::Point2> m_points;
  kr::vector<int> m_edgeFrom;
  kr::vector<int> m_ages;
  int m_nextAge;
  kr::vector<Edge> m_edges;
  kr::vector<bool> m_constrained;
  kr::vector<Split> m_splits;

  struct Pair {
    int from, to;
  };
  kr::vector<int> m_stack;      // half-edges opposite the vertex that is being inserted
  kr::vector<Pair> m_crossing;  // edges in the way of a new one
  kr::vector<Pair> m_changed;   // edges that may not be Delaunay
  kr::vector<bool> m_isFound;   // for each triangle; all false outside findNear()
};

// How to insert many points in a time of O(n log n), whatever their order.
struct InsertionPlan {
  kr::vector<int> order;       // the points, one after the other
  kr::vector<int> neighbours;  // for each point one that comes earlier and lies near; -1 at first
  kr::vector<int> places;      // numbers from 0 on, near ones for near points
  kr::vector<int> ages;        // their own numbers; of equal points the first one's

  InsertionPlan(const kr::vector<krLinear::Point2>& points, const krLinear::Range2d& bounds);
};

}  // namespace krGeom
