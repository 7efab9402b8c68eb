#pragma once

#include <optional>

#include "geometry/plane/PlaneTriangulation.h"
#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krTess {

// The constrained Delaunay triangulation of points in the plane, without what lies outside of
// closed loops. It never makes new points; of equal points the first one stands for all. An object
// serves one thread, call after call.
class Tess2dConstrainedTriangulate {
 public:
  // `indices` lists the loops back to back and `loopSizes` their lengths. Neighbours in a loop are
  // joined by an edge. A closed loop repeats its first index and has the inside on its left, or on
  // its right unless `counterClockwise`; triangles run the same way. A loop of two indices is a
  // bridge: an edge that is wished for, and left out with a warning if it crosses a longer loop.
  //
  // The first `numBoundaryPoints` only give way to the others where Delaunay leaves a choice.
  // False when longer loops cross, a point is not finite or no triangle remains.
  bool triangulate(const kr::vector<krLinear::Point2>& points, int numBoundaryPoints,
                   const kr::vector<int>& indices, const kr::vector<int>& loopSizes,
                   bool counterClockwise, kr::vector<int>& triangles);

  // For meshes that have to join others: makes the closed loops the very border of the result.
  // Where a loop touches a point or another loop, that takes triangles without area. Where it
  // encloses ground the wrong way round or twice, it takes triangles that are turned over or
  // doubled; those wider than `foldWidth` are still left out.
  void keepBordersExact(double foldWidth) { m_foldWidth = foldWidth; }

  // Should the edge a-b, with c on its left and d on its right, give way to c-d?
  static bool circumCircleTest(const krLinear::Point2& a, const krLinear::Point2& b,
                               const krLinear::Point2& c, const krLinear::Point2& d);

 private:
  struct Edge {
    int from, to;  // vertices of the mesh
    friend auto operator<=>(const Edge&, const Edge&) = default;
  };

  bool initPoints(const kr::vector<krLinear::Point2>& points);
  bool insertPoints(const kr::vector<krLinear::Point2>& points, int numBoundaryPoints);
  bool insertConstrainedEdges(const kr::vector<int>& indices, const kr::vector<int>& loopSizes);
  bool insertLoop(const int* indices, int size);
  void addFlatTriangle(int a, int b, int c);
  void insertBridge(int from, int to);
  bool isLoopEdge(int halfEdge) const;
  void invalidateOutsideFaces();
  int numLayers(int triangle) const;
  bool convertMesh(kr::vector<int>& triangles) const;

  bool m_counterClockwise = true;
  std::optional<double> m_foldWidth;
  krLinear::Range2d m_bounds;
  std::optional<krGeom::PlaneTriangulation> m_mesh;
  kr::vector<int> m_vertexOfPoint, m_pointOfVertex;
  kr::vector<Edge> m_loopEdges;     // of all but bridges; sorted once these come
  kr::vector<Edge> m_borderEdges;   // of closed loops, with the inside on the left
  kr::vector<int> m_flatTriangles;  // between those edges and the ones that were asked for
  bool m_hasOuterLoop = false;
  kr::vector<int> m_winding;  // for each triangle; it is inside when this is positive
};

// Triangulates a planar polygon in space. The first loop is its outline, others are holes and run
// against it. Triangles run as the outline does, but three points always give the triangle 0, 1, 2.
bool triangulate(const kr::vector<krLinear::Point>& points, const kr::vector<int>& indices,
                 const kr::vector<int>& loopSizes, kr::vector<int>& triangles);

}  // namespace krTess
