#pragma once

#include <memory>

#include "kr/map.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

// Decides whether the edge between two triangles is to be swapped for their other diagonal. What is
// connected to the signal may veto it; as long as nothing is, no edge is swapped.
class MeshEdgeSwapper {
 public:
  using VetoSignal = krRTB::Signal2Args<TopoMeshEdge, bool&>;

  virtual ~MeshEdgeSwapper() = default;
  virtual bool shouldSwap(TopoMeshEdge e);

  VetoSignal& getVetoSignal();  // made at the first call
  void clearVetoSignal() { m_vetoSignal.reset(); }
  // For the functions below and others like them.
  void addVeto(void (*veto)(TopoMeshEdge, bool&)) {
    getVetoSignal().addCallback(new krRTB::Function2ArgsGlobal<TopoMeshEdge, bool&>(veto));
  }

  // Vetoes where the old or the new edge would join two boundary vertices.
  static void preserveBoundary(TopoMeshEdge e, bool& veto);
  // Vetoes unless the two angles opposite the edge become smaller.
  static void minimizeOppositeAngleSum(TopoMeshEdge e, bool& veto);
  // Vetoes where the new triangles would have no area or face each other.
  static void preventFoldover(TopoMeshEdge e, bool& veto);
  // Vetoes where the surface's bend would change by 2.5 degrees or more.
  static void preserveFeatures(TopoMeshEdge e, bool& veto);

  // Whether the new edge suits a surface better that went through the place, before a vertex was
  // taken out there: where the surface is bent the edge that passes closer, so that sharp edges
  // stay, and where it is flat the one with the smaller angles opposite. Swapping on and on by this
  // may not end.
  static bool isBetterSwapped(TopoMeshEdge e, const krLinear::Point& place);

 private:
  std::unique_ptr<VetoSignal> m_vetoSignal;
};

// One pass over all edges, or over those listed, or passes until one swaps nothing. They return the
// number of swaps, and send one notice if there were any.
int meshSwapEdgesOnce(TopoMesh& mesh, MeshEdgeSwapper& swapper);
int meshSwapEdgesOnce(TopoMesh& mesh, const kr::set<TopoMeshEdge>& edges, MeshEdgeSwapper& swapper);
int meshSwapEdgesRepeatedly(TopoMesh& mesh, MeshEdgeSwapper& swapper);
int meshSwapEdgesRepeatedly(TopoMesh& mesh, const kr::set<TopoMeshEdge>& edges,
                            MeshEdgeSwapper& swapper);

}  // namespace krGeom
