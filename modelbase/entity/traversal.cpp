/*
 * Visits an entity and what lies below it by recursion, and undoes on leaving what was pushed on
 * entering. The path is a chain of objects on the call stack; transforms have a stack of their
 * own, each already multiplied with those outside it. A listener may call prune() or invalidate()
 * during a visit, which still ends in full.
 */
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

traversal_of_xform::traversal_of_xform() {
  m_identity.local.setDim(3);
  m_identity.local.setIsPlacement();
  m_identity.local.setIdentity();
  m_identity.accumulated = m_identity.local;
}

const traversal_of_xform::element& traversal_of_xform::at(int i) const {
  if (i >= 0) return m_stack[i];
  // With three elements, -1 gives index 2.
  return m_stack.isEmpty() ? m_identity : m_stack[m_stack.size() + i];
}

void traversal_of_xform::pushTransform(entity* source, const transformation_matrix& local) {
  element top{source, local, local};
  // The local transform acts first, then all that encloses it. The signal goes out after the
  // append, so its listeners find the new transform at -1.
  if (!m_stack.isEmpty()) top.accumulated.postMult(m_stack.back().accumulated);
  m_stack.append(top);
  getOwner()->callback.xform().send(source, true);
}

void traversal_of_xform::popTransform(entity* source) {
  m_stack.eraseBack();
  getOwner()->callback.xform().send(source, false);
}

traversal_callback::visit_signal* traversal_callback::enter(entity* visited) {
  m_every.pre.send(visited);
  if (m_byClass.empty()) return nullptr;
  const auto found = m_byClass.find(typeid(*visited));
  visit_signals& signals = found == m_byClass.end() ? m_unhandled : found->second;
  signals.pre.send(visited);
  // Points to m_unhandled or into a map node; neither moves when a listener asks for signals of
  // further classes during the visit.
  return &signals.post;
}

void traversal_callback::leave(entity* visited, visit_signal* classSignal) {
  m_every.post.send(visited);
  if (classSignal) classSignal->send(visited);
}

traversal_base::traversal_base() {
  for (traversal_of_property* property : std::initializer_list<traversal_of_property*>{
           &callback, &xform, &container, &assembly, &brep, &internal})
    property->setOwner(this);
}

void traversal_base::traverse(entity* visited) {
  if (!visited || !m_valid) return;
  ++m_depth;
  const traversal_path step(visited, m_path);
  m_path = &step;

  // The answer is kept, so the pop matches the push even if a listener disables xform meanwhile.
  const bool transformPushed = xform.isEnabled() && visited->traverse_xform(*this, true);
  const bool propertiesPushed = preTraverseProperties(visited);
  auto* const classSignal = callback.isEnabled() ? callback.enter(visited) : nullptr;
  if (!m_pruned && m_valid) descend(*visited);
  if (callback.isEnabled()) callback.leave(visited, classSignal);
  if (transformPushed) visited->traverse_xform(*this, false);
  if (propertiesPushed) postTraverseProperties(visited);

  m_path = step.getPrevious();
  // Ends the effect of prune() with this visit, so that the next sibling is entered in full.
  m_pruned = false;
  if (--m_depth == 0) postTraverseSanityTest();
}

void traversal_base::descend(entity& visited) {
  if (internal.isEnabled()) visited.traverse_internal(*this);
  if (container.isEnabled()) visited.traverse_container(*this);
  if (assembly.isEnabled()) visited.traverse_assembly(*this);
}

}  // namespace krModelDefn
