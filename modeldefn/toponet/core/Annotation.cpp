/*
 * Keeps a record of changes to a topology's entities as a tree of annotations. An Annotator is the
 * topology's current one while it lives; what is added to a nested one also goes to the one around
 * it as children, and only the outermost sends its list at the end. Modification reduces
 * annotations to the strongest change of each entity, while AnnotationVisitor finds those that
 * touch chosen entities.
 */
#include "modeldefn/toponet/core/Annotation.h"

#include "modeldefn/toponet/core/Topology.h"

namespace krModeling::CNetTopo {

void Annotation::getModifications(kr::vector<EntityMod>& out) const {
  for (const auto& sub : m_subAnnotations) sub->getModifications(out);
  onGetModifications(out);
}

void Annotation::visit(Visitor& visitor) const {
  // Children go first, because AnnotationVisitor builds a parent's bits from the results stored
  // for them.
  for (const auto& sub : m_subAnnotations) sub->visit(visitor);
  kr::vector<EntityMod> own;
  onGetModifications(own);
  visitor.visit(this, own);
}

Annotator::Annotator(Topology& topology)
    : m_topology(topology), m_previous(topology.getAnnotator()) {
  topology.setAnnotator(this);
}

Annotator::~Annotator() {
  // Annotators must end in the reverse order of their making, or this would bring back the wrong
  // one.
  m_topology.setAnnotator(m_previous);
  if (!m_previous) m_topology.annotationSignal.send(m_topology, m_annotations);
}

void Annotator::add(kr::Reference<Annotation> annotation) {
  if (!annotation) return;
  if (m_previous) m_previous->addSubAnnotation(annotation);
  for (const auto& sub : m_pending) annotation->addSubAnnotation(sub);
  m_pending.clear();
  m_annotations.append(std::move(annotation));
}

// Children that come before the first annotation wait for it: if A and B arrive and then C is
// added, both end up under C.
void Annotator::addSubAnnotation(const kr::Reference<Annotation>& sub) {
  if (m_annotations.isEmpty())
    m_pending.append(sub);
  else
    m_annotations.back()->addSubAnnotation(sub);
}

krUtil::BitField AnnotationVisitor::operator[](const Annotation* annotation) const {
  const auto place = m_results.find(annotation);
  return place == m_results.end() ? krUtil::BitField(m_entities.size()) : place.value();
}

void AnnotationVisitor::visit(const Annotation* annotation,
                              kr::vector<Annotation::EntityMod>& mods) {
  krUtil::BitField bits(m_entities.size());
  for (const auto& sub : annotation->getSubAnnotations())
    if (const auto place = m_results.find(sub.get()); place != m_results.end())
      bits |= place.value();
  for (const Annotation::EntityMod& mod : mods)
    for (int i = 0; i < m_entities.size(); ++i)
      if (mod.entity == m_entities[i]) bits.setBit(i, true);
  if (!bits.anySet()) return;
  m_results.eraseMatching(annotation);
  m_results.insert(annotation, bits);
}

Modification::Modification(Topology* topology) {
  using Slot = krRTB::Function2ArgsMember<Topology&, Annotations&, Modification>;
  if (topology)
    topology->annotationSignal.addCallback(new Slot(this, &Modification::onAnnotated), *this);
}

ModType Modification::find(Entity entity) const {
  const auto place = getEntities().find(entity);
  return place == m_entities.end() ? kModNone : place.value();
}

void Modification::rebuildEntityMap() const {
  kr::vector<Annotation::EntityMod> mods;
  while (m_numSummed < m_annotations.size()) m_annotations[m_numSummed++]->getModifications(mods);
  for (const auto& [entity, type] : mods) {
    // An existing entry survives the insert, so the larger type wins in whatever order they come.
    // Annotations below m_numSummed are already in the map: at 2 of 5, only the last three are
    // read.
    ModType& strongest = m_entities.insert(entity, type).first.value();
    strongest = std::max(strongest, type);
  }
}

}  // namespace krModeling::CNetTopo
