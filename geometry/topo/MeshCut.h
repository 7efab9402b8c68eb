#pragma once

#include <deque>

#include "geometry/topo/MeshCurveTopology.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Lays a network of curves into a mesh, so that its edges run along them.
namespace krGeom {

template <class Place>
class MeshCutResult {
 public:
  enum Status {
    kSuccess = 0,
    kFreeEndInFace = 1,      // a curve ends inside a face without meeting another; there
    kInvalidCurves = 2,      // there are no curves, or one has fewer than two points
    kSectionInsideFace = 3,  // a curve has all of a stretch between two meetings in one face; there
    kNoCurves = 4,           // none was left of the curves for a CompactMesh
  };

  explicit operator bool() const { return m_status == kSuccess; }
  Status getStatus() const { return m_status; }
  const Place& getProblemPoint() const { return m_problemPoint; }

  void setError(Status status) { m_status = status; }
  void setError(Status status, const Place& problemPoint) {
    m_status = status;
    m_problemPoint = problemPoint;
  }

 private:
  Status m_status = kSuccess;
  Place m_problemPoint;
};

class TopoMeshCutResult : public MeshCutResult<TopoMeshCoord> {
 public:
  using MeshCutResult::setError;
  void setError(Status status, TopoMeshFace face);  // at its centre
};
using CompactMeshCutResult = MeshCutResult<krLinear::Point>;

// The topology must have been made for this mesh and is of no use afterwards, except that its
// curves then hold only vertices. On failure the mesh is as it was.
//
// A hole that lies within one triangle is refused as kSectionInsideFace. First put a vertex into
// its middle, by TopoMesh::subdivideFace, and make its curve cross the new edges.

// The mesh stays connected. The signal is never sent.
TopoMeshCutResult meshScore(TopoMesh& mesh, MeshCurveTopology& topology,
                            krRTB::SignalArg<TopoMeshVertex>* removal);
// Also opens the mesh along the curves and tidies thin triangles there, as far as the surface moves
// by no more than about the topology's tolerance. The signal, which may be null, tells of each
// vertex that is deleted right before; it must not change the mesh.
TopoMeshCutResult meshCut(TopoMesh& mesh, MeshCurveTopology& topology,
                          krRTB::SignalArg<TopoMeshVertex>* removal);
// Each curve is a chain of points on the mesh. Neighbours must share a triangle, so it needs one
// wherever it crosses an edge, in either of the triangles there; where it has none it is taken
// apart, and may vanish (kNoCurves). Closest points alone don't do, but meshProjectCurve() of the
// model definition library draws such chains, and MeshIntersect finds their pieces, which have to be
// joined end to end before. With a tolerance below 1e-5 of the largest coordinate, near the rounding
// of floats, pieces may hang together still.
//
// A hole within one triangle, such as a hanger's in a plain card, needs its vertex in the middle
// here too: a MeshModifyRep puts it there, and then the curve is drawn.
//
// Curves are first made longer up to the edge of the triangle in which they end, then cut back to
// where they meet others. They pass the seams of pictures, where vertices are doubled, like any
// edge. So that seams don't part the pieces either, ask meshComponents() for those of
// meshJoinPlaces(mesh, MeshSeams(mesh).join()), whose triangles have the same numbers.
CompactMeshCutResult meshCut(CompactMesh& mesh, const MeshAdjTris& adjacency,
                             const std::deque<std::deque<MeshCoord>>& curves, double tolerance);

}  // namespace krGeom
