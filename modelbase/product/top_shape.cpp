/*
 * Finds the shapes of a model that no other shape uses and, where there are several, joins them
 * under one special top product. A traversal first collects which representations are used and
 * which stand under that product only loosely; a product's shape in neither set is a top. The same
 * sets then decide which loose parts must leave the special top, and this happens before new ones
 * are added to it. The description of a relationship marks it as loose, so the code that makes
 * such relationships and the code that looks for them depend on the same text.
 */
#include "modelbase/product/top_shape.h"

#include <cmath>
#include <unordered_set>

#include "modelbase/entity/traversal.h"
#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"

namespace krModelDefn {
namespace {

// Stored in the model with each loose relationship, as the mark by which it is known again. A
// relationship with any other text counts as real use of its part.
constexpr char kLooseProduct[] = "added to TOP product by tovra";

// Whether a model has put the part under its top product only for want of another place.
bool isOfLooseProduct(const representation_relationship& related) {
  // The text alone is not enough: between two other shapes, the same description still counts as
  // use.
  return related.getDescription() && *related.getDescription() == kLooseProduct &&
         shape_representation::isRepresentationTheTop(related.getRepresentation2());
}

// Collects the representations that are part of another. Each is entered once, however often it is
// used, so the cost is linear in the number of parts and instances. Geometry holds neither.
class topShape : public traversal_base {
 public:
  topShape() {
    container.enable();
    assembly.enable();
    callback.every().addCallback(
        new krRTB::FunctionArgMember<entity*, topShape>(this, &topShape::visit), signalClient);
  }

  bool isUsed(const representation* shape) const { return m_used.contains(shape); }
  bool isUnderTop(const representation* shape) const { return m_underTop.contains(shape); }

 private:
  // In the order of their number: placements, instances, the rest.
  void visit(entity* visited) {
    if (visited->asGeometricItem()) {
      prune();
    } else if (const auto* const instance = dynamic_cast<mapped_item*>(visited)) {
      const representation_map* const source = instance->getMappingSource();
      // The insertion tells whether the source is new here. Of ten instances of one screw, the
      // first lets the traversal go on into it and the other nine are pruned. An instance without
      // a source enters nothing.
      if (!source || !m_used.insert(source->getMappedRepresentation()).second) prune();
    } else if (const auto* const related = dynamic_cast<representation_relationship*>(visited)) {
      // A loose part must stay out of m_used, or takeFromTop would take it for assembled and
      // remove it again.
      const bool isLoose = isOfLooseProduct(*related);
      if (isLoose) prune();  // the part is met as a product, if it still is one
      (isLoose ? m_underTop : m_used).insert(related->getRepresentation1());
    } else if (const auto* const shape = dynamic_cast<representation*>(visited);
               shape && !m_entered.insert(shape).second) {
      prune();
    }
  }

  // A part can be in m_used and m_underTop at once: it was loose and has joined an assembly since.
  // m_entered is separate because a representation can be met as a product without being used by
  // anything.
  std::unordered_set<const representation*> m_used, m_underTop, m_entered;
};

// Parts that have joined an assembly since, and those that are no products of the model any more.
void takeFromTop(const model& owner, const topShape& search) {
  const int position = owner.product.getSpecialTopProduct();
  if (position < 0) return;
  shape_representation& top =
      *owner.product.getProductShape(position)->getShape()->getRepresentation();
  // Gathered first and removed together after the loop, because removing inside it would shift the
  // indexes still to come.
  kr::vector<kr::Reference<shape_representation::placed_relationship>> outdated;
  for (int i = 0; i < top.getNumRelationshipsWithTransform(); ++i) {
    auto* const related = top.getRelationshipWithTransform(i);
    const auto* const part = dynamic_cast<shape_representation*>(related->getRepresentation1());
    if (isOfLooseProduct(*related) && (search.isUsed(part) || part->getModel() != &owner))
      outdated.append(related);
  }
  top.removeRelationships(outdated);
}

tolerance_table* tableOf(const representation& shape) {
  // Null for a context that is not geometric, so callers have to test the result.
  auto* const context = dynamic_cast<geometric_representation_context*>(shape.getContextOfItems());
  return context ? context->getToleranceTable() : nullptr;
}

bool isSameUnit(const length_unit& a, const length_unit& b) {
  constexpr double kRounding = 1e-12;
  // The ratio makes the tolerance relative to the size of the unit. An inch against a millimetre
  // gives 0.0254 / 0.001 - 1 = 24.4, so they differ.
  return std::abs(a.evalMagnitude() / b.evalMagnitude() - 1) < kRounding;
}

// Lengths without a unit, such as the deviation of meshes, count in that of the top. So do places,
// which is why it stays once there are any.
void takeUnitOfParts(const shape_representation& top) {
  tolerance_table* const own = tableOf(top);
  if (!own || own->isLengthUnitSet() || top.getNumItems() + top.getNumExternalShapes() > 0) return;
  length_unit* common = nullptr;
  for (int i = 0; i < top.getNumRelationshipsWithTransform(); ++i) {
    const auto& related = *top.getRelationshipWithTransform(i);
    // A relationship that is not loose may carry a place, which counts in the present unit, so
    // that has to stay.
    if (!isOfLooseProduct(related)) return;
    const tolerance_table* const table = tableOf(*related.getRepresentation1());
    length_unit* const unit = table ? table->getLengthUnit() : nullptr;
    // One part without a unit, or with a different one, leaves the top as it is: metre and inch
    // have nothing in common to take over.
    if (!unit || (common && !isSameUnit(*unit, *common))) return;
    common = unit;
  }
  // With no parts under the top, common is still null and nothing changes.
  if (common && !isSameUnit(*common, *own->getLengthUnit())) own->setLengthUnit(common);
}

}  // namespace

kr::Reference<shape_definition_representation> special_top_above(
    model& owner, const shape_definition_representation& part) {
  // Asked before the creation, since afterwards there is a special top in either case. One that
  // existed before keeps its coordinate system.
  const bool isNew = owner.product.getSpecialTopProduct() < 0;
  const int position = owner.product.createSpecialTopProduct();
  const kr::Reference top = owner.product.getProductShape(position)->getShape();
  const product_origin* const origin = part.getProductDefinition()->getProductOrigin();
  if (isNew && origin)
    top->getProductDefinition()->getProductOrigin()->setCoordinateSystem(
        origin->getCoordinateSystem());
  return top;
}

kr::Reference<shape_representation_relationship_with_transform> create_loose_relationship(
    shape_representation& part, shape_representation& top) {
  krString::IString relatedName;
  relatedName.format("related %S", part.getName() ? part.getName()->asWChar() : u"");
  const kr::Reference name(new label(relatedName));
  const kr::Reference description(new text(kLooseProduct));
  const kr::Reference inPlace(new item_defined_transformation(name, description, nullptr, nullptr));
  // The order matters: visit takes the first representation for the part, and isOfLooseProduct
  // expects the top in the second.
  return new shape_representation_relationship_with_transform(name, description, &part, &top,
                                                              inPlace);
}

void find_top_shape_definition_representations(
    const model* owner, kr::vector<kr::Reference<shape_definition_representation>>& tops) {
  tops.clear();
  if (!owner) return;
  topShape search;
  search.traverse(owner);
  for (int i = 0; i < owner->product.getNumProducts(); ++i) {
    shape_definition_representation* shape = owner->product.getProductShape(i)->getShape();
    const representation* const part = shape ? shape->getRepresentation() : nullptr;
    if (part && !search.isUsed(part) && !search.isUnderTop(part)) tops.append(shape);
  }
  // Runs after the tops are listed, with the sets of the same traversal. Asking for the tops can
  // therefore change what stands under the special top.
  takeFromTop(*owner, search);
}

kr::Reference<shape_definition_representation> find_top_shape_definition_representation(
    model* owner) {
  kr::vector<kr::Reference<shape_definition_representation>> tops;
  find_top_shape_definition_representations(owner, tops);
  if (tops.isEmpty()) return nullptr;
  if (tops.size() > 1) {
    const kr::Reference special = special_top_above(*owner, *tops.front());
    shape_representation& assembly = *special->getRepresentation();
    kr::vector<kr::Reference<shape_representation::placed_relationship>> loose;
    // An existing special top is used by nothing and so is among the tops itself; it must not be
    // put under itself. With a to d already loose and a new e, the tops are the special one and e,
    // and just e is added.
    for (const auto& top : tops)
      if (top != special)
        loose.append(create_loose_relationship(*top->getRepresentation(), assembly));
    assembly.relateShapeRepresentations(loose);
    tops = {special};
  }
  const kr::Reference top = tops.front();
  // A single ordinary product that is the top keeps its unit untouched.
  if (shape_representation::isRepresentationTheTop(top->getRepresentation()))
    takeUnitOfParts(*top->getRepresentation());
  return top;
}

}  // namespace krModelDefn
