#pragma once

#include <atomic>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krGeom/Remap.h"
#include "krOS/DebugChannel.h"
#include "krRTB/Signal.h"
#include "krString/CString.h"

namespace krGeom {

class Entity;
class PointMesh;
class TopoMesh;

// Tells listeners what happened to an entity. Valid only while the signal is sent.
class EntityModification {
 public:
  explicit EntityModification(const Entity* entity) : m_entity(entity) {}
  virtual ~EntityModification() = default;
  const Entity* getEntity() const { return m_entity; }

 private:
  const Entity* m_entity;
};

// Base of all meshes. It says when it changes, through the derived class's `modified`, and when it
// goes. An entity that nobody listens to pays one pointer for that.
class Entity : public kr::ReferenceCount {
 public:
  Entity() = default;
  Entity(const Entity&) : Entity() {}  // listeners stay with their object
  Entity& operator=(const Entity&) { return *this; }
  ~Entity() override;

  // By then only the address means anything.
  krRTB::SignalArg<Entity*>& getDeletedSignal() const { return signals().deleted; }
  krRTB::SignalArg<EntityModification&>& getModifiedSignal() const { return signals().modified; }

 protected:
  void sendModified(EntityModification& modification) const {
    if (const Signals* signals = m_signals.load(std::memory_order_acquire)) {
      const_cast<Signals*>(signals)->modified.send(modification);
    }
  }

 private:
  struct Signals {
    krRTB::SignalArg<Entity*> deleted;
    krRTB::SignalArg<EntityModification&> modified;
  };
  Signals& signals() const;

  mutable std::atomic<Signals*> m_signals = nullptr;
};

// How an editor renumbered vertices and triangles; null where it did not.
struct MeshRemap {
  MeshRemap(const Remap* vertices, const Remap* triangles)
      : vertices(vertices), triangles(triangles) {}

  const Remap* vertices;
  const Remap* triangles;
};

// What changed in a PointMesh or one of its kinds. All marks only inform the listeners.
class MeshModification : public EntityModification {
 public:
  enum Type {
    kVerticesMoved,      // positions only
    kContentChanged,     // content or topology
    kAttributesChanged,  // attributes, strips and fans only
  };
  enum Part {
    kNormals = 1,
    kUVs = 2,
    kSTs = 4,
    kColours = 8,
    kTriangleNormals = 16,
    kStripsAndFans = 32,
    kPolys = 64,
    kLines = 128,
    kLineStrips = 256,
  };

  MeshModification(const PointMesh* mesh, Type type, const MeshRemap* remap);

  Type getType() const { return m_type; }
  const MeshRemap* getRemap() const { return m_remap; }  // may be null

  void normalsModified() { m_modified |= kNormals; }
  void uvsModified() { m_modified |= kUVs; }
  void stsModified() { m_modified |= kSTs; }
  void coloursModified() { m_modified |= kColours; }
  void triangleNormalsModified() { m_modified |= kTriangleNormals; }
  void stripsAndFansModified() { m_modified |= kStripsAndFans; }
  void polysModified() { m_modified |= kPolys; }
  void linesModified() { m_modified |= kLines; }
  void lineStripsModified() { m_modified |= kLineStrips; }
  void vertexAttribsModified(const krString::CString& name);  // also marks a standard channel
  bool isModified(Part part) const { return m_modified & part; }
  const kr::vector<krString::CString>& getModifiedAttribs() const { return m_attribs; }

  // The part was brought up to date with what else changed.
  void normalsValid() { m_valid |= kNormals; }
  void uvsValid() { m_valid |= kUVs; }
  void stsValid() { m_valid |= kSTs; }
  void coloursValid() { m_valid |= kColours; }
  void triangleNormalsValid() { m_valid |= kTriangleNormals; }
  bool isValid(Part part) const { return m_valid & part; }

 private:
  Type m_type;
  int m_modified = 0;
  int m_valid = 0;
  const MeshRemap* m_remap;
  kr::vector<krString::CString> m_attribs;
};

class TopoMeshModification : public EntityModification {
 public:
  enum Type { kVerticesMoved, kContentChanged, kAttributesChanged };

  TopoMeshModification(const TopoMesh* mesh, Type type);
  Type getType() const { return m_type; }

 private:
  Type m_type;
};

// For the timing and count lines of mesh algorithms; off at first.
krOS::DebugChannel& debugChannel();

}  // namespace krGeom
