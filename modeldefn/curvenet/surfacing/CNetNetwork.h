#pragma once

#include <memory>

#include "modeldefn/curvenet/surfacing/CNetFace.h"
#include "modeldefn/curvenet/surfacing/CNetVertex.h"

namespace krModeling {

// Four-sided faces that know their neighbours, and the stages that give them surfaces:
//
//   OwnedNetwork network(CNetBuilder().build(topology));
//   ... FinalContinuity(1) on the edges that are to be tangent, in both their faces ...
//   network->SortFacesByComplexity();
//   network->VerifyConsistentFaces();
//   network->ComputeQuinticBeziers();
//   network->VerifyNetworkContinuity();
//   network->AssignTwists();
//   network->ComputeFinalSurfaces();
//   ... each face's FinalSurface, SegmentFitStatus and SegmentContinuityAlert ...
//
// Each stage runs once, on the caller's thread. The network only lists its faces and vertices:
// whoever owns it deletes them, their edges and segments too, as OwnedNetwork does.
class CNetNetwork {
 public:
  const kr::vector<CNetFace*>& FaceList() const { return m_faces; }
  int Faces() const { return m_faces.size(); }
  CNetFace* Face(int i) const { return m_faces[i]; }
  void AddFace(CNetFace* face) { m_faces.append(face); }
  void SwapFaces(int i, int j);  // Order stays with the place

  int Vertices() const { return m_vertices.size(); }
  CNetVertex* Vertex(int i) const { return m_vertices[i]; }
  void AddVertex(CNetVertex* vertex) { m_vertices.append(vertex); }

  // Flat faces first, parts of split faces last: later faces follow the surfaces of earlier ones.
  void SortFacesByComplexity();
  // Numbers the faces, puts their edges in order and orients them like the first. 0 when all was
  // well, -1 when edges were not in order, -2 when faces were turned round, -3 for both.
  int VerifyConsistentFaces();
  void ComputeQuinticBeziers();
  // Withdraws tangency from edges that can't have it, with an alert; -1 when there were any. It may
  // also follow AssignTwists, but that has then bent curves and patches for a crease's sake.
  int VerifyNetworkContinuity();
  void AssignTwists();
  void ComputeFinalSurfaces();

 private:
  double diagonal() const;
  void spreadRun(int first, int end);
  bool orientFaces();

  kr::vector<CNetFace*> m_faces;
  kr::vector<CNetVertex*> m_vertices;
};

// Deletes a network with its faces, edges, segments and vertices.
struct CNetNetworkDeleter {
  void operator()(CNetNetwork* network) const;
};
using OwnedNetwork = std::unique_ptr<CNetNetwork, CNetNetworkDeleter>;

}  // namespace krModeling
