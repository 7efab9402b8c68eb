/*
 * Declares a shell tessellator that works on faces by number instead of by pointer. It holds one
 * tesselator per face beside a model and a triangulator for the whole shell. Three of the private
 * steps take the same kind of list of open faces by reference, so what one step adds or removes is
 * what the next one sees.
 */
#pragma once

#include <list>
#include <memory>
#include <set>

#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/shell/tessFaceTesselator.h"
#include "tessellation/shell/tessShellImpl.h"

namespace krTess {

// Leads a shell from its boundaries to the meshes of its faces.
class tessShellTovra : public tessShellImpl {
 public:
  tessShellTovra(const TessellationProperties& properties, nq_shell* shell);

  // Only sets the flag; no method of this class clears it again.
  void setIsSurface() { m_isSurface = true; }
  bool compute() override;
  bool recompute(nq_face* face, const TessellationProperties& properties,
                 kr::vector<int>& changed) override;

 private:
  using FaceList = std::list<int>;  // sampled, but not finished

  // Writes into the properties it is given; being const, it leaves the object's own members alone.
  void setMissingTolerances(TessellationProperties& properties) const;
  void computeBoundaries();
  void processSingleFace(int face, FaceList& open);
  void processConnectedFaces(FaceList& open);
  void tesselateNeighborsAndImprint(int face, FaceList& open);
  void finishFace(int face);
  void calculateFaceCost(int face);
  void gatherFaceEdgeTessellations(int face);
  void meshToDisplayFormat(bool strips);

  int faceIndex(const nq_face* face) const;
  std::set<int> connectedFaces(int face) const;
  void setFaceEdgeImprintable(int face, bool imprintable, bool thisSideOnly);
  void clearFaceBoundaryTessellation(int face);
  void imprintAgain(int face);
  void triangulateAgain(int face);

  // Calls visit(int) for the face beyond each edge that has a twin.
  template <class Visit>
  void forEachNeighbour(int face, const Visit& visit) const;

  TessFaceToCompactMeshTriangulator m_triangulator;
  // Owned here alone, and declared before m_faces, so the face tesselators are released before the
  // model is destroyed.
  std::unique_ptr<ShellTesselation> m_model;
  kr::vector<kr::Reference<tessFaceTesselator>> m_faces;
  int m_numActive = 0, m_numProcessed = 0;  // for messages
  int m_costStamp = 0;
  bool m_isSurface = false;
};

}  // namespace krTess
