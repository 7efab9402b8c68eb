#pragma once

#include "modeldefn/curvenet/surfacing/CNetFace.h"

namespace krModeling {

class CNetVertex;

// One corner of one face at a vertex, while twists are assigned. The face must have its quintic
// patch. The calls go in the order in which they stand here. Index i is 0 or 1, for the corner's
// two edges in counter-clockwise order.
class CNetCornerData {
 public:
  using Vector = krLinear::Vector;

  CNetCornerData() = default;
  CNetCornerData(CNetFace* face, const CNetVertex* vertex) : m_face(face), m_vertex(vertex) {}

  CNetFace* Face() const { return m_face; }
  void Face(CNetFace* face) { m_face = face; }
  const CNetVertex* Vertex() const { return m_vertex; }
  void Vertex(const CNetVertex* vertex) { m_vertex = vertex; }
  bool Ordered() const { return m_ordered; }  // it has its place in a chain
  void Ordered(bool ordered) { m_ordered = ordered; }

  int DetermineCorner();  // the face's corner nearest to the vertex
  int Corner() const { return m_corner; }

  int EvaluateCorner();  // 0
  // The derivatives of the edges at unit speed, away from the vertex.
  const Vector& DU(int i) const { return m_edges[i].first; }
  const Vector& DDU(int i) const { return m_edges[i].second; }
  double cornerDerivsSize() const { return m_patch.Su.length() + m_patch.Sv.length(); }
  // 1 when the other corner lies across edge 0, 2 across edge 1, and that edge is to be tangent.
  int Adjacency(const CNetCornerData* other) const;
  // The edge's segment at the corner; null unless the edge is to be tangent.
  CNetNetworkSegment* getEdgeSegment(int i) const;
  nq_surface* getContactSrf(int i) const;
  // The neighbour's ribbon along that edge, tilted to this corner's normal; the caller's, or null.
  nq_surface* BuildRibbonSrf_at_Tvert(int i) const;
  void PrintDU() const;

  // Brings the patch's twist into the frame of DU, where those of neighbours compare. -1 for a
  // collapsed corner, which AssignTwist then leaves alone.
  int AlignScaleTwist();
  Vector& Twist() { return m_twist; }
  // Bends a tangent edge, and the patch with it, to have no curvature along a normal here.
  void FlattenEdge(int i, const Vector& normal);
  void AssignTwist();  // writes Twist into the patch, as far as that does not fold it

 private:
  CNetFace* m_face = nullptr;
  const CNetVertex* m_vertex = nullptr;
  int m_corner = -1;
  bool m_ordered = false;
  std::array<CNetCurvePoint, 2> m_edges;
  nqv::SurfacePoint m_patch;
  Vector m_twist;
  double m_twistScale = 0;  // 0 until the twist is aligned
};

}  // namespace krModeling
