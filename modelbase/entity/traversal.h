#pragma once

#include <map>
#include <typeindex>

#include "kr/vector.h"
#include "modelbase/entity/entity.h"
#include "modelbase/entity/transformation_matrix.h"

namespace krModelDefn {

class applied_group_assignment;
class presentation_category_assignment;
class presentation_layer_assignment;

// Something that a traversal does or keeps track of, once it is enabled.
class traversal_of_property {
 public:
  virtual ~traversal_of_property() = default;

  void enable() { m_enabled = true; }
  void disable() { m_enabled = false; }
  bool isEnabled() const { return m_enabled; }

 protected:
  traversal_of_property() = default;
  traversal_base* getOwner() const { return m_owner; }
  void setOwner(traversal_base* owner) { m_owner = owner; }

 private:
  friend traversal_base;

  traversal_base* m_owner = nullptr;
  bool m_enabled = false;
};

class traversal_of_internal : public traversal_of_property {};

class traversal_of_container : public traversal_of_property {
 public:
  void handleReplicaAsInstance(bool asInstance) { m_replicasAreInstances = asInstance; }
  bool areReplicasInstances() const { return m_replicasAreInstances; }

 private:
  bool m_replicasAreInstances = false;
};

class traversal_of_assembly : public traversal_of_property {
 public:
  void enableExternalModels(bool enable) { m_externalModels = enable; }
  bool isExternalModelsEnabled() const { return m_externalModels; }

 private:
  bool m_externalModels = false;
};

class traversal_of_brep : public traversal_of_property {
 public:
  void setClosedShellOuter() { m_outer = true; }
  void setClosedShellInner() { m_outer = false; }
  bool isClosedShellOuter() const { return m_outer; }

 private:
  bool m_outer = true;
};

// The transforms along the path. Index 0 is the outermost, -1 the innermost; on an empty stack a
// negative index gives the identity and no entity. A push ends the life of what was handed out.
class traversal_of_xform : public traversal_of_property {
 public:
  traversal_of_xform();

  void pushTransform(entity* source, const transformation_matrix& local);
  void popTransform(entity* source);

  int getNumTransforms() const { return m_stack.size(); }
  const transformation_matrix& getTransform(int i) const { return at(i).accumulated; }
  const transformation_matrix& getLocalTransform(int i) const { return at(i).local; }
  entity* getEntity(int i) const { return at(i).source; }

 private:
  struct element {
    entity* source = nullptr;
    transformation_matrix local, accumulated;
  };

  const element& at(int i) const;

  kr::vector<element> m_stack;
  element m_identity;
};

// The signals of a traversal. Asking for one enables them. The bool tells entering from leaving.
class traversal_callback : public traversal_of_property {
 public:
  using visit_signal = krRTB::SignalArg<entity*>;
  template <class T>
  using scope_signal = krRTB::Signal2Args<T*, bool>;

  visit_signal& every() { return enabled(m_every.pre); }
  visit_signal& post_every() { return enabled(m_every.post); }
  // For exactly that class, not for those derived from it.
  visit_signal& type(const std::type_info& type) { return enabled(m_byClass[type].pre); }
  visit_signal& post_type(const std::type_info& type) { return enabled(m_byClass[type].post); }
  // For all other classes, as soon as one class has signals.
  visit_signal& unHandledType() { return enabled(m_unhandled.pre); }
  visit_signal& post_unHandledType() { return enabled(m_unhandled.post); }

  scope_signal<entity>& xform() { return enabled(m_xform); }
  scope_signal<applied_group_assignment>& group() { return enabled(m_group); }
  scope_signal<presentation_category_assignment>& category() { return enabled(m_category); }
  scope_signal<presentation_layer_assignment>& layer() { return enabled(m_layer); }
  krRTB::SignalArg<bool>& style() { return enabled(m_style); }
  krRTB::SignalArg<bool>& texture() { return enabled(m_texture); }

 private:
  friend traversal_base;

  struct visit_signals {
    visit_signal pre, post;
  };

  template <class Signal>
  Signal& enabled(Signal& signal) {
    enable();
    return signal;
  }
  visit_signal* enter(entity* visited);  // returns the signal for leaving its class, if any
  void leave(entity* visited, visit_signal* classSignal);

  std::map<std::type_index, visit_signals> m_byClass;
  visit_signals m_every, m_unhandled;
  scope_signal<entity> m_xform;
  scope_signal<applied_group_assignment> m_group;
  scope_signal<presentation_category_assignment> m_category;
  scope_signal<presentation_layer_assignment> m_layer;
  krRTB::SignalArg<bool> m_style, m_texture;
};

// One step of the way from the first entity; it lives as long as that visit.
class traversal_path {
 public:
  traversal_path(const entity* item, const traversal_path* previous)
      : m_item(item), m_previous(previous) {}

  const entity* getItem() const { return m_item; }
  const traversal_path* getPrevious() const { return m_previous; }

 private:
  const entity* m_item;
  const traversal_path* m_previous;
};

// Walks entities depth first and without allocating; the enabled properties say into what. An
// entity that is reached on several ways is visited on each. Entities must not be added or removed
// meanwhile.
//
// A visit is: transform pushed, properties pushed, `every`, class signal, internal parts, members,
// assembly, `post_every`, class signal, transform popped, properties popped.
class traversal_base {
 public:
  traversal_base();
  virtual ~traversal_base() = default;
  traversal_base(const traversal_base&) = delete;
  traversal_base& operator=(const traversal_base&) = delete;

  void traverse(entity* visited);  // nothing for null
  void traverse(const entity* visited) { traverse(const_cast<entity*>(visited)); }

  void prune() { m_pruned = true; }  // leaves out what lies below the entity being entered
  // Nothing more is entered until reset(); the visits in progress end as usual.
  void invalidate() { m_valid = false; }
  bool isValid() const { return m_valid; }
  virtual void reset() { m_valid = true; }

  const traversal_path* getPath() const { return m_path; }
  int getDepth() const { return m_depth; }  // 1 at the first entity

  virtual bool preTraverseProperties(entity*) { return false; }
  virtual void postTraverseProperties(entity*) {}  // only if the above said true
  virtual void postTraverseSanityTest() {}         // when the first entity has been left

  traversal_callback callback;
  traversal_of_xform xform;
  traversal_of_container container;
  traversal_of_assembly assembly;
  traversal_of_brep brep;
  traversal_of_internal internal;
  krRTB::SignalClient signalClient;

 private:
  void descend(entity& visited);

  const traversal_path* m_path = nullptr;
  int m_depth = 0;
  bool m_pruned = false;
  bool m_valid = true;
};

}  // namespace krModelDefn
