/*
 * Works out which point, curve and surface style and which visibility hold at each step of a walk.
 * useStyleSet() sorts styled items by entity into a plain one and overrides. visitItem() copies
 * the current state, applies the entity's plain item and then its overrides; unVisitItem() takes
 * all that back, so the two must pair up like a stack. Overrides in force wait in m_inForce under
 * the item they replace, where resolve() finds them.
 */
#include "modeldefn/presentation/style_traversal.h"

#include <algorithm>

#include "krOS/AppOutput.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/representation_relationship.h"

namespace krModelDefn {

namespace {

// A mapped item also fits a context that names its target or its source's origin, and a
// relationship one that names either of its two items.
bool standsFor(const entity* step, const entity* context) {
  if (step == context) return true;
  if (const auto* instance = dynamic_cast<const mapped_item*>(step)) {
    const representation_map* const source = instance->getMappingSource();
    return instance->getMappingTarget() == context ||
           (source && source->getMappingOrigin() == context);
  }
  const auto* related = dynamic_cast<const representation_relationship_with_transform*>(step);
  return related && (related->getOriginItem() == context || related->getTargetItem() == context);
}

}  // namespace

void traversal_of_style::useStyleSet(const style_set* set) {
  for (int i = 0; set && i < set->getNumStyledItems(); ++i) registerItem(*set->getItem(i));
}

void traversal_of_style::registerItem(const styled_item& styled) {
  // An item without an entity is left out together with its overrides.
  if (!styled.getItem()) return;
  item_styles& record = m_records[styled.getItem()];
  if (styled.isOverride())
    record.overrides.push_back(&styled);
  else if (!record.base)
    record.base = &styled;
  // An override names an entity of its own and goes into the record of that one, so it takes
  // effect when the walk gets there.
  for (int i = 0; i < styled.getNumOverrides(); ++i) registerItem(*styled.getOverride(i));
}

const entity* traversal_of_style::findOnPath(const entity* context) const {
  for (const traversal_path* step = getOwner()->getPath(); step; step = step->getPrevious())
    if (standsFor(step->getItem(), context)) return step->getItem();
  return nullptr;
}

// The first assignment by context that fits, else the plain one.
traversal_of_style::Choice traversal_of_style::findAssignment(const styled_item& styled) const {
  Choice plain;
  for (int i = 0; i < styled.getNumStyles(); ++i) {
    const presentation_style_assignment* const assignment = styled.getStyle(i);
    if (!assignment->isByContext()) {
      // addStyle() keeps the plain assignment in front, so returning here would hide those by
      // context behind it.
      plain = {assignment, styled.getItem()};
      continue;
    }
    const auto* const byContext = dynamic_cast<const presentation_style_by_context*>(assignment);
    for (presentation_style_by_context_iterator at(byContext); at.valid(); at.next())
      if (const entity* const step = findOnPath(at.getItem())) return {assignment, step};
  }
  return plain;
}

// The last link of the chain of overrides that are in force and fit.
const styled_item* traversal_of_style::resolve(const styled_item* base) const {
  // With B in force over A and C in force over B, resolve(A) goes through B and gives C, if both
  // fit.
  const auto inForce = m_inForce.find(base);
  if (inForce == m_inForce.end()) return base;
  for (const styled_item* candidate : inForce.value())
    if (findAssignment(*candidate).assignment) return resolve(candidate);
  return base;
}

bool traversal_of_style::isActiveBase(const styled_item* styled) const {
  const auto found = m_records.find(styled->getItem());
  return found != m_records.end() && found.value().base == styled && found.value().timesEntered > 0;
}

void traversal_of_style::apply(const styled_item& styled) {
  style_state& now = m_states.back();
  // Done before the styles are looked up, so an item without a fitting style can still hide
  // things. Nothing here makes them visible again.
  if (!styled.getVisible()) now.visible = false;
  const presentation_style_assignment* const styles = findAssignment(styled).assignment;
  if (!styles) return;

  // Point, curve and surface are settled separately. If only a surface is set so far, a plain item
  // with a curve and a surface still gives its curve, while its surface is ignored with a warning.
  const bool replaces = styled.isOverride();
  if (styles->getPointStyle() && (replaces || !now.point))
    now.pointItem = &styled, now.point = styles->getPointStyle();
  if (styles->getCurveStyle() && (replaces || !now.curve))
    now.curveItem = &styled, now.curve = styles->getCurveStyle();
  if (!styles->getSurfaceStyle(true) && !styles->getSurfaceStyle(false)) return;
  if (!replaces && (now.front || now.back))
    return krOS::AppOutput::getInstance().channel(1)(
        1,
        "Style warning: ignoring style assignment as its not an override and the style\n"
        "   is already set.\n");
  // Both sides are taken from one item: an override that has only a front style clears the back.
  now.surfaceItem = &styled;
  now.front = styles->getSurfaceStyle(true);
  now.back = styles->getSurfaceStyle(false);
}

bool traversal_of_style::visitItem(const entity* visited) {
  auto found = m_records.find(visited);
  if (found == m_records.end()) return false;
  item_styles& record = found.value();
  // The copy is how styles are inherited, and dropping it brings the outer ones back.
  m_states.push_back(state());
  m_states.back().record = &record;
  // Counted, so that an entity that occurs twice on a path stays active when the inner one is
  // left.
  ++record.timesEntered;

  if (record.base) apply(*resolve(record.base));
  for (const styled_item* replacement : record.overrides) {
    const styled_item* root = replacement->getOverRiddenStyle();
    m_inForce[root].push_back(replacement);
    while (root->isOverride()) root = root->getOverRiddenStyle();
    // If the base's entity is not entered yet, the override just waits in m_inForce, and the visit
    // to that entity resolves it.
    if (!isActiveBase(root)) continue;
    if (const styled_item* const winner = resolve(root); winner != root) apply(*winner);
  }
  getOwner()->callback.style().send(true);
  return true;
}

void traversal_of_style::unVisitItem() {
  item_styles& record = *state().record;
  --record.timesEntered;
  // Each list loses as many as visitItem() gave it, and as the walk leaves in reverse order, these
  // are the last ones.
  for (const styled_item* replacement : record.overrides)
    m_inForce[replacement->getOverRiddenStyle()].pop_back();
  m_states.pop_back();
  getOwner()->callback.style().send(false);
}

const styled_item* traversal_of_style::getInvisibleStyledItem() const {
  if (getVisible()) return nullptr;
  for (const styled_item* link : {state().surfaceItem, state().curveItem, state().pointItem})
    for (; link; link = link->getOverRiddenStyle())
      if (!link->getVisible()) return link;
  return nullptr;
}

}  // namespace krModelDefn
