#pragma once

#include <memory>

#include "kr/map.h"
#include "kr/vector.h"
#include "krGeom/TopoMesh.h"
#include "krString/CString.h"

namespace krGeom {

// The two ends of an edge, the older one first.
class OrderedEdge {
 public:
  OrderedEdge() = default;
  OrderedEdge(TopoMeshVertex a, TopoMeshVertex b)
      : m_first(b < a ? b : a), m_second(b < a ? a : b) {}
  explicit OrderedEdge(TopoMeshEdge e) : OrderedEdge(e.firstVertex(), e.secondVertex()) {}

  TopoMeshVertex firstVertex() const { return m_first; }
  TopoMeshVertex secondVertex() const { return m_second; }

  friend bool operator==(const OrderedEdge&, const OrderedEdge&) = default;
  friend bool operator<(const OrderedEdge& a, const OrderedEdge& b) {
    return a.m_first == b.m_first ? a.m_second < b.m_second : a.m_first < b.m_first;
  }

 private:
  TopoMeshVertex m_first, m_second;
};

// What triangulateConstrainedDelaunay is asked for, and what it gives. The maps name elements of
// the mesh. That belongs to the report until it is taken.
class CDTReport {
 public:
  using EdgeConstraintMap = kr::map<OrderedEdge, kr::vector<int>>;

  CDTReport() = default;
  CDTReport(const CDTReport&) = delete;

  void clear() {  // the results only
    m_mesh.reset();
    m_diagnostic = "";
    m_vertexMap.clear();
    m_edgeConstraintMap.clear();
  }

  // Points no farther apart become one vertex.
  void setTolerance(double tolerance) { m_tolerance = tolerance; }
  double getTolerance() const { return m_tolerance; }

  const TopoMesh* getMesh() const { return m_mesh.get(); }
  TopoMesh* takeMesh() { return m_mesh.release(); }
  void attachMesh(TopoMesh* mesh) {
    if (mesh != m_mesh.get()) m_mesh.reset(mesh);
  }

  // Why there is no mesh.
  const krString::CString& getDiagnostic() const { return m_diagnostic; }
  void setDiagnostic(const krString::CString& diagnostic) { m_diagnostic = diagnostic; }

  // The vertex of each point; null for one that lies outside.
  const kr::vector<TopoMeshVertex>& getVertexMap() const { return m_vertexMap; }
  kr::vector<TopoMeshVertex>& getVertexMapRef() { return m_vertexMap; }
  void setWantVertexMap(bool want) { m_wantVertexMap = want; }
  bool wantVertexMap() const { return m_wantVertexMap; }

  // The runs along each constrained edge, by their number, outer loops before holes before neutral
  // lines. These are left out unless asked for.
  const EdgeConstraintMap& getEdgeConstraintMap() const { return m_edgeConstraintMap; }
  EdgeConstraintMap& getEdgeConstraintMapRef() { return m_edgeConstraintMap; }
  void setWantEdgeConstraintMap(bool want) { m_wantEdgeConstraintMap = want; }
  bool wantEdgeConstraintMap() const { return m_wantEdgeConstraintMap; }
  void setWantNeutralsInEdgeConstraintMap(bool want) { m_wantNeutrals = want; }
  bool wantNeutralsInEdgeConstraintMap() const { return m_wantNeutrals; }

 private:
  std::unique_ptr<TopoMesh> m_mesh;
  krString::CString m_diagnostic;
  kr::vector<TopoMeshVertex> m_vertexMap;
  EdgeConstraintMap m_edgeConstraintMap;
  double m_tolerance = 0;
  bool m_wantVertexMap = false;
  bool m_wantEdgeConstraintMap = false;
  bool m_wantNeutrals = false;
};

}  // namespace krGeom
