/*
 * Builds shapes out of items and other shapes without letting one come to contain itself through
 * relationships or instances. For either, a ring_search first goes down from the newcomer and
 * looks for the receiving shape. A relationship that passes is listed, the signals of its part are
 * connected, and it then gives up its hold on the receiver. Changes of parts so rise through the
 * signals, while traversals go down through the lists. Geometric shapes also listen to their own
 * changes, to hand their context to items that join.
 */
#include "modelbase/product/shape_representation.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"

namespace krModelDefn {
namespace {

const shape_representation* asShape(const representation* any) {
  return dynamic_cast<const shape_representation*>(any);
}

// Null for a null item, for one without a mapping source and for one that maps something other
// than a shape; the search skips null.
const shape_representation* instancedBy(const mapped_item* item) {
  const representation_map* const source = item ? item->getMappingSource() : nullptr;
  return source ? asShape(source->getMappedRepresentation()) : nullptr;
}

// The part if `from` is the assembly, else the assembly. The second case can arise when
// setRepresentation2 has given another assembly to a relationship that is already listed.
const shape_representation* otherEnd(const representation_relationship& relationship,
                                     const shape_representation* from) {
  const representation* const assembly = relationship.getRepresentation2();
  return asShape(assembly == from ? relationship.getRepresentation1() : assembly);
}

template <class List>
void dumpList(dump_file& file, int level, const char* heading, const List& list, const char* role) {
  if (!list.isEmpty()) file.printf("%s  %s = %d\n", file.spaces(level), heading, list.size());
  for (const auto& element : list) file.dumpPart(element.get(), level, role);
}

}  // namespace

// Depth-first searches for one shape, which look at each other one once, however often it is
// shared.
class ring_search {
 public:
  explicit ring_search(const shape_representation* target) : m_target(target) {}

  // Whether the target is the shape, or found anywhere below it.
  bool meetsTarget(const shape_representation* shape);

 private:
  const shape_representation* const m_target;
  std::unordered_set<const shape_representation*> m_seen;  // the target is not below them
};

shape_representation::shape_representation(const kr::Reference<label>& name,
                                           const kr::Reference<representation_context>& context)
    : representation(name, context) {}
shape_representation::~shape_representation() = default;

template <class Relationship>
void shape_representation::relate(const kr::Reference<Relationship>& related,
                                  kr::vector<kr::Reference<Relationship>>& list) {
  const representation* const child = related->getRepresentation1();
  ring_search rings(this);
  // On refusal nothing has changed yet: the relationship is not listed and goes on holding its
  // assembly.
  if (!mayHold(child, rings)) return;
  list.append(related);
  connectSignals(child);
  sendMembership(related.get(), true);
  related->avoidCycle2(true);  // last, since that may have been all that held this shape
}

bool shape_representation::mayHold(const representation* part, ring_search& rings) const {
  return !isRepresentationTheTop(part) && !rings.meetsTarget(asShape(part));
}

void shape_representation::relateShapeRepresentation(const kr::Reference<relationship>& related) {
  relate(related, m_relationships);
}

void shape_representation::relateShapeRepresentation(
    const kr::Reference<placed_relationship>& related) {
  relate(related, m_placedRelationships);
}

void shape_representation::relateShapeRepresentations(
    const kr::vector<kr::Reference<placed_relationship>>& related) {
  const kr::Reference held = this;  // as they may be all that does
  const int numBefore = m_placedRelationships.size();
  // One search serves the whole loop, so what several parts share is walked once. Its memory stays
  // valid although the loop adds relationships: those hang below this shape, and no shape that it
  // remembers leads here.
  ring_search rings(this);
  for (const kr::Reference<placed_relationship>& each : related) {
    const representation* const child = each->getRepresentation1();
    if (!mayHold(child, rings)) continue;
    m_placedRelationships.append(each);
    connectSignals(child);
    each->avoidCycle2(true);
  }
  if (m_placedRelationships.size() > numBefore) sendChange(value_changed);
}

void shape_representation::relateExternalShape(
    const kr::Reference<external_shape_with_transform>& shape) {
  m_externalShapes.append(*this, shape);
  sendMembership(shape.get(), true);
}

void shape_representation::removeRelationships(
    const kr::vector<kr::Reference<placed_relationship>>& related) {
  std::unordered_set<const placed_relationship*> leaving;
  for (const auto& each : related) leaving.insert(each.get());
  const auto rest = std::remove_if(m_placedRelationships.begin(), m_placedRelationships.end(),
                                   [&](const auto& each) { return leaving.contains(each.get()); });
  // None of them was listed, so no connection is touched and no change is sent.
  if (rest == m_placedRelationships.end()) return;
  m_placedRelationships.erase(rest, m_placedRelationships.end());

  // A part may be placed several times, or be related without a transform as well. If a wheel is
  // placed twice and one placement goes, the shape must still hear of the wheel, so signals are
  // cut only for parts that no remaining relationship has.
  std::unordered_set<const representation*> held;
  for (const auto& each : m_relationships) held.insert(each->getRepresentation1());
  for (const auto& each : m_placedRelationships) held.insert(each->getRepresentation1());
  // The erased relationships can still be read, since `related` refers to them.
  for (const auto& each : related)
    if (!held.contains(each->getRepresentation1())) disconnectSignals(each->getRepresentation1());
  sendChange(value_changed);
}

model* shape_representation::getModel() const { return m_owner ? m_owner->getModel() : nullptr; }

bool shape_representation::isRepresentationTheTop(const representation* shape) {
  const shape_representation* const asked = asShape(shape);
  // A shape without an owner is not the top, nor is one whose product origin is null or of another
  // type.
  const shape_definition_representation* const owner = asked ? asked->m_owner : nullptr;
  return owner &&
         dynamic_cast<const product_origin_top*>(owner->getProductDefinition()->getProductOrigin());
}

bool shape_representation::dump(dump_file& file, int level, const char* name) const {
  if (!representation::dump(file, level, name)) return false;
  file.printf("%s  owned by shape_definition_representation = 0x%p\n", file.spaces(level + 1),
              m_owner);
  dumpList(file, level + 1, "relationships (without transform)", m_relationships,
           "related without transform");
  dumpList(file, level + 1, "relationships (with transform)", m_placedRelationships,
           "related with transform");
  dumpList(file, level + 1, "external shapes", m_externalShapes, nullptr);
  return true;
}

void shape_representation::traverse_container(traversal_base& traversal) {
  representation::traverse_container(traversal);
  for (const auto& related : m_relationships) traversal.traverse(related.get());
}

void shape_representation::traverse_assembly(traversal_base& traversal) {
  for (const auto& related : m_placedRelationships) traversal.traverse(related.get());
  for (const auto& external : m_externalShapes) traversal.traverse(external.get());
}

geometric_shape_representation::geometric_shape_representation(
    const kr::Reference<label>& name, const kr::Reference<representation_context>& context)
    : shape_representation(name, context) {
  // Connected in the constructor, so that this is older than the connections of assemblies that
  // take the shape in later; the order that gsrModified needs rests on that.
  listenTo(valueSignal, &geometric_shape_representation::gsrModified);
}

void geometric_shape_representation::addItem(mapped_item* item) {
  if (item && acyclic_mapped_item_use(item, this)) representation::addItem(item);
}

void geometric_shape_representation::addItem(geometric_representation_item* item) {
  if (item) representation::addItem(item);
}

// An assembly hears of what joins its parts, too. But this oldest connection is called last, so the
// shape that an item joined has the last word.
void geometric_shape_representation::gsrModified(value_modification& change) {
  // Looks at the change that set off the one received. A removal, or a change of another kind,
  // leaves `joined` null and has no effect here.
  const value_modification* const root = change.getRoot();
  const entity* joined = nullptr;
  if (auto* const membership = dynamic_cast<const membership_modification*>(root))
    joined = membership->isAdd() ? membership->getItem() : nullptr;
  else if (auto* const assignment = dynamic_cast<const entity_attribute_assignment*>(root))
    joined = assignment->getNewEntity();
  const auto* const item = joined ? const_cast<entity*>(joined)->asGeometricItem() : nullptr;
  if (item)
    setGRIContext(item, dynamic_cast<geometric_representation_context*>(getContextOfItems()));
}

bool ring_search::meetsTarget(const shape_representation* shape) {
  // A stack of its own instead of recursion keeps deep assemblies from using up the call stack.
  std::vector<const shape_representation*> open{shape};
  while (!open.empty()) {
    const shape_representation* const next = open.back();
    open.pop_back();
    // Marked before its children are read, so a shape that is reached in several ways is expanded
    // once. With 41 levels that each hold the next one twice, this makes 41 expansions instead of
    // 2^40 ways.
    if (!next || !m_seen.insert(next).second) continue;
    if (next == m_target) {
      // The search ends early here, with shapes marked whose children were not looked at yet, and
      // with the target marked too. If the marks stayed, a later search with the same object could
      // pass over the target.
      m_seen.clear();
      return true;
    }
    for (representation_iterator items(next); items.valid(); items.next())
      if (auto* const instance = dynamic_cast<const mapped_item*>(items.getItem()))
        open.push_back(instancedBy(instance));
    for (int i = 0; i < next->getNumRelationships(); ++i)
      open.push_back(otherEnd(*next->getRelationship(i), next));
    for (int i = 0; i < next->getNumRelationshipsWithTransform(); ++i)
      open.push_back(otherEnd(*next->getRelationshipWithTransform(i), next));
  }
  return false;
}

// True if either argument is null, because null shapes are skipped before the comparison with the
// target. So casts that fail in setRepresentation1 don't count as a cycle.
bool acyclic_representation(const shape_representation* shape, const shape_representation* target) {
  return !ring_search(target).meetsTarget(shape);
}

bool acyclic_mapped_item_use(const mapped_item* item, const shape_representation* target) {
  return acyclic_representation(instancedBy(item), target);
}

}  // namespace krModelDefn
