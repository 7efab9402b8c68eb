#pragma once

#include "kr/vector.h"
#include "krLinear/Range.h"
#include "krNQ/NQShared.h"
#include "modeldefn/toponet/core/Records.h"

// Handles name the entities of a Topology: one pointer each, null by default, compared and ordered
// by address. They own nothing, and stay good while the entity is part of the topology or of a
// state that is held. Links must not be read through a null handle; the functions that compute
// geometry answer it, like missing geometry, with null, false or nothing.
namespace krModeling::CNetTopo {

class Edge;
class Coedge;
class Loop;
class Face;

template <class T>
class EntityHandle {
 public:
  EntityHandle(T* record = nullptr) : m_data(record) {}
  operator T*() const { return m_data; }
  T* data() const { return m_data; }

 protected:
  T* m_data;
};

class Vertex : public EntityHandle<VertexData> {
 public:
  using EntityHandle::EntityHandle;

  krLinear::Point position() const { return m_data->position; }  // valid or not
  bool positionValid() const { return m_data->positionValid; }
  Edge firstEdge() const;
  int degree() const;  // a closed edge counts once
};

class Edge : public EntityHandle<EdgeData> {
 public:
  using EntityHandle::EntityHandle;

  Vertex v1() const { return m_data->v1; }
  Vertex v2() const { return m_data->v2; }
  Vertex oppositeEnd(Vertex v) const { return v == v1() ? v2() : v1(); }
  bool periodic() const { return m_data->v1 == m_data->v2; }
  Coedge firstCoedge() const;
  int numCoedges() const;

  // The edge is the part of its curve from t0 to t1, a closed edge the whole curve. When it is
  // reversed, t0 lies at v2.
  SplineRef curve() const { return m_data->curve; }
  double t0() const { return m_data->t0; }
  double t1() const { return m_data->t1; }
  bool reversed() const { return m_data->reversed; }

  SplineRef computeTrimmedCurve() const;               // new, in the curve's direction
  SplineRef computeTrimmedCurveWithEdgeSense() const;  // new, from v1 to v2
  // The points at t0 and t1; false when they are not in the curve's domain.
  bool computeEndPoints(krLinear::Point& p0, krLinear::Point& p1) const;
  krLinear::Point evaluate(double t) const;
};

// One use of an edge. An edge that no loop uses keeps one coedge without a loop.
class Coedge : public EntityHandle<CoedgeData> {
 public:
  using EntityHandle::EntityHandle;

  Edge edge() const { return m_data->edge; }
  Loop loop() const;
  bool reversed() const { return m_data->reversed; }
  bool curveReversed() const { return reversed() != edge().reversed(); }
  bool periodic() const { return edge().periodic(); }
  Vertex v1() const { return reversed() ? edge().v2() : edge().v1(); }
  Vertex v2() const { return reversed() ? edge().v1() : edge().v2(); }
  Coedge nextAroundV1() const { return m_data->nextAt(v1()); }
  Coedge prevAroundV1() const { return m_data->prevAt(v1()); }
  Coedge nextAroundV2() const { return m_data->nextAt(v2()); }
  Coedge prevAroundV2() const { return m_data->prevAt(v2()); }
  Coedge nextLoopCoedge() const { return m_data->nextInLoop; }
  Coedge prevLoopCoedge() const { return m_data->prevInLoop; }

  // All three run the way of the coedge.
  SplineRef paramCurve() const { return m_data->paramCurve; }
  SplineRef computeTrimmedCurve() const;
  bool computeEndPoints(krLinear::Point& p0, krLinear::Point& p1) const;
};

class Loop : public EntityHandle<LoopData> {
 public:
  using EntityHandle::EntityHandle;

  Coedge firstCoedge() const { return m_data->firstCoedge; }
  Face face() const;
  Loop next() const { return m_data->nextInFace; }
  Loop prev() const { return m_data->prevInFace; }
  int size() const;
};

// Seen against the face's normal its outer loop runs counter-clockwise; so in the parameter plane
// of a reversed face it runs clockwise. The loops of holes run against it.
class Face : public EntityHandle<FaceData> {
 public:
  using EntityHandle::EntityHandle;

  Loop firstLoop() const { return m_data->firstLoop; }
  bool hasSingleLoop() const { return firstLoop() && firstLoop().next() == firstLoop(); }
  SurfaceRef surface() const { return m_data->surface; }
  bool reversed() const { return m_data->reversed; }

  krNQ::NQSharedHandle<nq_face> computeTrimmedSurface() const;
  bool isPlanar(double tolerance) const;
  // Around the control points of its parameter curves; without loops the surface's domain.
  krLinear::Range2d paramBBox() const;
  void evaluate(const krLinear::Point2& uv, krLinear::Point& p, krLinear::Normal& n) const;
};

inline Edge Vertex::firstEdge() const { return m_data->firstEdge; }
inline Coedge Edge::firstCoedge() const { return m_data->firstCoedge; }
inline Loop Coedge::loop() const { return m_data->loop; }
inline Face Loop::face() const { return m_data->face; }

// Around the control points of the parameter curve; unbounded without one.
krLinear::Range2d paramBBoxOf(Coedge coedge);

// A handle of any kind. Only the address counts in comparisons.
class Entity {
 public:
  Entity() = default;
  Entity(void* record, EntityType type) : m_type(type), m_data(record) {}
  template <class T>
  Entity(EntityHandle<T> handle) : Entity(handle.data(), T::kType) {}

  EntityType getType() const { return m_type; }
  const char* getTypeName() const;
  operator const void*() const { return m_data; }

  // Null for another kind.
  Vertex asVertex() const { return as<VertexData>(); }
  Edge asEdge() const { return as<EdgeData>(); }
  Coedge asCoedge() const { return as<CoedgeData>(); }
  Loop asLoop() const { return as<LoopData>(); }
  Face asFace() const { return as<FaceData>(); }
  template <class T>
  T* as() const {
    return m_type == T::kType ? static_cast<T*>(m_data) : nullptr;
  }

  Attributes* getAttributes() const { return static_cast<Attributes*>(m_data); }  // the first base
  bool hasAttribute(const krString::CString& name) const { return findAttribute(name).valid(); }
  krOS::Uuid findAttribute(const krString::CString& name) const {
    return m_data ? getAttributes()->findAttribute(name) : krOS::Uuid();
  }

 private:
  EntityType m_type = kVertexType;
  void* m_data = nullptr;
};

}  // namespace krModeling::CNetTopo
