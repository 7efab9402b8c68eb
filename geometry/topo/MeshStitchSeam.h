#pragma once

#include <cmath>

#include "kr/unordered_map.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Zips up two boundaries of a mesh of triangles. The vertices of one are moved onto the other, and
// edges are cut where one has no partner. Before two vertices are merged, it sends the one that
// goes as a signal.
class MeshStitchSeam : public krRTB::SignalArg<TopoMeshVertex> {
 public:
  // Boundaries that part by more than the largest gap are left alone, and no vertex moves much
  // farther.
  explicit MeshStitchSeam(TopoMesh& mesh, double largestGap = HUGE_VAL)
      : m_mesh(mesh), m_largestGap(largestGap) {}

  // Along the boundary from a0 forward to a1, and from b0 backward to b1. One of them may go all
  // around and end where it began; then the ends of the other are joined, too. Without `merge` they
  // only come to lie on each other. The tolerance is a part of an edge's length. Nothing happens
  // where there is no such way. Where there are several, the two nearest to each other are taken.
  void stitch(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0, TopoMeshVertex b1,
              double tolerance, bool merge);
  // The whole boundaries through the two vertices.
  void stitchCircular(TopoMeshVertex a, TopoMeshVertex b, double tolerance, bool merge);

  // Whether the first boundary kept its shape in the last call: the one with more edges does.
  bool preservedA() const { return m_preservedA; }

 private:
  void mergeSeam(TopoMeshVertex a0, TopoMeshVertex a1, TopoMeshVertex b0, TopoMeshVertex b1);
  TopoMeshVertex survivorOf(TopoMeshVertex v) const;  // itself, or what it was merged into
  void notify();

  TopoMesh& m_mesh;
  double m_largestGap;
  kr::unordered_map<TopoMeshVertex, TopoMeshVertex> m_mergedInto;
  bool m_preservedA = true;
};

// Cuts the edge in two at a new vertex, and the triangle beside it too. The edge keeps its start.
TopoMeshVertex splitBoundaryEdge(TopoMesh& mesh, TopoMeshEdge e, const krLinear::Point& p);

// Whether joining two boundary edges, which run against each other, would give two triangles the
// same edge in the same direction or the same corners.
bool wouldOverlap(TopoMeshEdge a, TopoMeshEdge b);

}  // namespace krGeom
