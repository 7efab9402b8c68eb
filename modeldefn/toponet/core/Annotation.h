#pragma once

#include "krRTB/Signal.h"
#include "krUtil/BitField.h"
#include "modeldefn/toponet/core/Entities.h"

// Annotations tell what operations did. Those of inner operations hang below that of the outer one,
// so that one action of the user gives one tree. They are no part of the history or of files.
namespace krModeling::CNetTopo {

class Annotation;
class Topology;
using Annotations = kr::vector<kr::Reference<Annotation>>;

class Annotation : public kr::ReferenceCount {
 public:
  struct EntityMod {
    Entity entity;
    ModType type;
  };

  class Visitor {
   public:
    virtual ~Visitor() = default;
    virtual void visit(const Annotation* annotation, kr::vector<EntityMod>& ownModifications) = 0;
  };

  explicit Annotation(const krString::CString& name) : m_name(name) {}

  const krString::CString& name() const { return m_name; }
  const Annotations& getSubAnnotations() const { return m_subAnnotations; }
  // Both go through the whole tree, children before their parent.
  void getModifications(kr::vector<EntityMod>& out) const;
  void visit(Visitor& visitor) const;

 protected:
  virtual void onGetModifications(kr::vector<EntityMod>& /*out*/) const {}

 private:
  friend class Annotator;
  void addSubAnnotation(const kr::Reference<Annotation>& sub) { m_subAnnotations.append(sub); }

  krString::CString m_name;
  Annotations m_subAnnotations;
};

// Lives on the stack of one operation. At its end the outermost one sends the topology's
// annotationSignal.
class Annotator {
 public:
  explicit Annotator(Topology& topology);
  ~Annotator();
  Annotator(const Annotator&) = delete;
  Annotator& operator=(const Annotator&) = delete;

  // Takes the pending annotations below it, and those of the operations that follow.
  void add(kr::Reference<Annotation> annotation);
  // The annotations of inner operations that came before the first add().
  const Annotations& pendingSubAnnotations() const { return m_pending; }

 private:
  void addSubAnnotation(const kr::Reference<Annotation>& sub);

  Topology& m_topology;
  Annotator* m_previous;
  Annotations m_annotations, m_pending;
};

// Tells for each annotation of a tree which of some chosen entities it, or one below it, modified.
class AnnotationVisitor : public Annotation::Visitor {
 public:
  void addEntity(Entity entity) { m_entities.append(entity), clearMap(); }
  void setEntities(const kr::vector<Entity>& entities) { m_entities = entities, clearMap(); }
  void clearMap() { m_results.clear(); }

  krUtil::BitField operator[](const Annotation* annotation) const;  // a bit for each entity
  void visit(const Annotation* annotation, kr::vector<Annotation::EntityMod>& mods) override;

 private:
  kr::vector<Entity> m_entities;
  kr::map<const Annotation*, krUtil::BitField> m_results;
};

// Collects what a topology announces, and knows the strongest change of each entity.
class Modification : public krRTB::SignalClient {
 public:
  explicit Modification(Topology* topology);  // may be null

  bool empty() const { return m_annotations.isEmpty(); }
  const Annotations& getAnnotations() const { return m_annotations; }
  const kr::map<Entity, ModType>& getEntities() const { return rebuildEntityMap(), m_entities; }
  ModType find(Entity entity) const;

 private:
  void onAnnotated(Topology&, Annotations& annotations) { m_annotations.append(annotations); }
  void rebuildEntityMap() const;

  Annotations m_annotations;
  mutable kr::map<Entity, ModType> m_entities;
  mutable int m_numSummed = 0;  // annotations that the map knows of
};

}  // namespace krModeling::CNetTopo
