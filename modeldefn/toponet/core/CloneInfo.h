#pragma once

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

// What Topology::clone made of each thing in topology A in its copy B. It holds neither of them.
class CloneInfo {
 public:
  void initialize(Topology* a, Topology* b) { m_a = a, m_b = b; }
  Topology& getA() const { return *m_a; }
  Topology& getB() const { return *m_b; }
  kr::map<SplineRef, SplineRef>& splineMap() { return m_splines; }
  kr::map<SurfaceRef, SurfaceRef>& surfaceMap() { return m_surfaces; }
  kr::map<Entity, Entity>& entityMap() { return m_entities; }
  kr::map<krOS::Uuid, krOS::Uuid>& attrMap() { return m_identifiers; }

  void add(Entity source, Entity copy);  // the copy gets the source's attributes

  // Null for what was never added.
  Entity clone(Entity source) const;
  Vertex clone(Vertex source) const { return clone(source.data()); }
  Edge clone(Edge source) const { return clone(source.data()); }
  Coedge clone(Coedge source) const { return clone(source.data()); }
  Loop clone(Loop source) const { return clone(source.data()); }
  Face clone(Face source) const { return clone(source.data()); }
  template <std::derived_from<Attributes> T>
  T* clone(T* source) const {
    return clone(Entity(source, T::kType)).template as<T>();
  }

  // Curves, surfaces and ids are copied when their copy is first asked for.
  SplineRef clone(const SplineRef& source);
  SurfaceRef clone(const SurfaceRef& source);
  const krOS::Uuid& clone(const krOS::Uuid& source);

 private:
  void cloneAttrs(Entity source, Entity copy);

  Topology *m_a = nullptr, *m_b = nullptr;
  kr::map<SplineRef, SplineRef> m_splines;
  kr::map<SurfaceRef, SurfaceRef> m_surfaces;
  kr::map<Entity, Entity> m_entities;
  kr::map<krOS::Uuid, krOS::Uuid> m_identifiers;
};

}  // namespace krModeling::CNetTopo
