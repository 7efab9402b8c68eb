#pragma once

#include "tessellation/mesh/tessMeshVertex.h"

namespace krTess {

class ShellEdgeTesselation;

// Places of the parameter plane that differ by less than this count as one.
inline constexpr double kSameUVTol = 1e-6;

// One point of a face's boundary. Its twin on the neighbouring face shares the vertex, but has its
// own (u, v) and normal: that is why the meshes of the faces meet without cracks.
class BoundaryUVPoint : public kr::ReferenceCount {
 public:
  static constexpr double kNoParameter = -100000;

  explicit BoundaryUVPoint(ShellEdgeTesselation* owner) : m_owner(owner) {}
  BoundaryUVPoint(ShellEdgeTesselation* owner, double parameter,
                  kr::Reference<tessMeshVertex> vertex, const krLinear::Point2& uv,
                  const krLinear::Vector& normal);
  ~BoundaryUVPoint() override;
  BoundaryUVPoint(const BoundaryUVPoint&) = delete;
  BoundaryUVPoint& operator=(const BoundaryUVPoint&) = delete;

  ShellEdgeTesselation* getOwner() const { return m_owner; }

  // Both links are mutual and own nothing; null, or the end of a sample, undoes them on both sides.
  BoundaryUVPoint* getTwin() const { return m_twin; }
  void setTwin(BoundaryUVPoint* other) { link(&BoundaryUVPoint::m_twin, other); }
  // The twin, for samples that a loop has found inside an edge.
  BoundaryUVPoint* getPartner() const { return m_partner; }
  void setPartner(BoundaryUVPoint* other) { link(&BoundaryUVPoint::m_partner, other); }

  const kr::Reference<tessMeshVertex>& getVertex() const { return m_vertex; }
  const kr::Reference<tessMeshVertexUV>& getVertexUV() const { return m_vertexUV; }
  const kr::Reference<tessMeshVertexNormal>& getVertexNormal() const { return m_vertexNormal; }
  void setVertex(kr::Reference<tessMeshVertex> vertex) { m_vertex = std::move(vertex); }
  void setVertexUV(kr::Reference<tessMeshVertexUV> uv) { m_vertexUV = std::move(uv); }
  void setVertexNormal(kr::Reference<tessMeshVertexNormal> normal) {
    m_vertexNormal = std::move(normal);
  }

  const krLinear::Point& point() const { return m_vertex->point(); }
  void setPoint(const krLinear::Point& point) { m_vertex->setPoint(point); }  // the twin moves too
  const krLinear::Point2& uv() const { return m_vertexUV->point(); }

  double getParameter() const { return m_parameter; }  // on the edge's curve
  void setParameter(double parameter) { m_parameter = parameter; }
  int getIndex() const { return m_index; }  // its vertex in the face's mesh
  void setIndex(int index) { m_index = index; }

  bool isEdge() const { return m_edge; }  // it has split an edge of a half-edge mesh
  bool isPole() const { return m_pole; }
  bool isSeam() const { return m_seam; }
  bool isImprint() const { return m_imprint; }  // made where the quad tree crosses the boundary
  bool isRefine() const { return m_refine; }    // made to untangle the boundary
  void markEdge() { m_edge = true; }
  void setPole(bool pole) { m_pole = pole; }
  void setSeam(bool seam) { m_seam = seam; }
  void markImprint() { m_imprint = true; }
  void markRefine() { m_refine = true; }
  // What lies between two samples on a pole or a seam is on it too.
  void combineFlags(const BoundaryUVPoint& a, const BoundaryUVPoint& b) {
    m_pole |= a.m_pole && b.m_pole;
    m_seam |= a.m_seam && b.m_seam;
  }

 private:
  void link(BoundaryUVPoint* BoundaryUVPoint::*member, BoundaryUVPoint* other);

  ShellEdgeTesselation* m_owner;
  BoundaryUVPoint *m_twin = nullptr, *m_partner = nullptr;
  kr::Reference<tessMeshVertex> m_vertex;
  kr::Reference<tessMeshVertexUV> m_vertexUV;
  kr::Reference<tessMeshVertexNormal> m_vertexNormal;
  double m_parameter = kNoParameter;
  int m_index = -1;
  bool m_edge = false, m_pole = false, m_seam = false, m_imprint = false, m_refine = false;
};

using BoundarySample = kr::Reference<BoundaryUVPoint>;

}  // namespace krTess
