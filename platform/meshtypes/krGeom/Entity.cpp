/*
 * Creates the signals of an entity when they are first asked for, announces its deletion, and
 * turns attribute names into marks on a modification.
 */
#include "krGeom/Entity.h"

#include "krGeom/PointMesh.h"
#include "krGeom/TopoMesh.h"

namespace krGeom {

Entity::~Entity() {
  if (Signals* signals = m_signals) {
    // The derived parts are already destroyed here, so a listener can use the pointer only as an
    // address.
    signals->deleted.send(this);
    delete signals;
  }
}

Entity::Signals& Entity::signals() const {
  if (Signals* signals = m_signals.load(std::memory_order_acquire)) return *signals;
  auto* fresh = new Signals;
  Signals* other = nullptr;
  // If two threads get here, one pointer is stored; the exchange fails for the other thread and
  // puts the stored pointer into other.
  if (m_signals.compare_exchange_strong(other, fresh)) return *fresh;
  delete fresh;  // another thread was first
  return *other;
}

MeshModification::MeshModification(const PointMesh* mesh, Type type, const MeshRemap* remap)
    : EntityModification(mesh), m_type(type), m_remap(remap) {}

void MeshModification::vertexAttribsModified(const krString::CString& name) {
  if (name == PointMesh::NormalsName) normalsModified();
  if (name == PointMesh::UVsName) uvsModified();
  if (name == PointMesh::STsName) stsModified();
  if (name == PointMesh::ColoursName) coloursModified();
  // Standard channels are listed by name too, besides their mark.
  m_attribs.append(name);
}

TopoMeshModification::TopoMeshModification(const TopoMesh* mesh, Type type)
    : EntityModification(mesh), m_type(type) {}

krOS::DebugChannel& debugChannel() {
  static auto* channel = new krOS::DebugChannel;  // outlives everything that prints at exit
  return *channel;
}

}  // namespace krGeom
