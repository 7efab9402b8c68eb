#pragma once

#include "geometry/topo/MeshEdgeSwapper.h"

namespace krGeom {

// Tidies a mesh that has been cut: deletes vertices of thin triangles and swaps edges for better
// ones, but only around the vertices of a region.
class ConditionMesh {
 public:
  // Vertices leave the region as they are deleted. The signal, which may be null, tells of each one
  // right before; it must not change the mesh.
  ConditionMesh(TopoMesh& mesh, kr::set<TopoMeshVertex>& region,
                krRTB::SignalArg<TopoMeshVertex>* removal);
  ConditionMesh(const ConditionMesh&) = delete;
  ConditionMesh& operator=(const ConditionMesh&) = delete;

  // Neither the surface nor its boundary moves by more than about the tolerance.
  void decimate(double tolerance);

 private:
  void setupSwappers();
  void vetoOutsideRegion(TopoMeshEdge e, bool& veto);
  void vetoBeyondTolerance(TopoMeshEdge e, bool& veto);
  kr::set<TopoMeshEdge> findInnerEdges() const;
  bool sweep();
  bool eliminateVertex(TopoMeshVertex v);
  TopoMeshEdge swapAround(TopoMeshVertex v, MeshEdgeSwapper& swapper);

  TopoMesh& m_mesh;
  kr::set<TopoMeshVertex>& m_region;
  krRTB::SignalArg<TopoMeshVertex>* m_removal;
  double m_tolerance = 0;
  MeshEdgeSwapper m_smoothing, m_reducing, m_lastSwap;
};

}  // namespace krGeom
