#include "modelbase/product/top_shape.h"

#include <unordered_set>

#include "modelbase/entity/traversal.h"
#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_shape.h"

namespace krModelDefn {
namespace {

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

 private:
  // Instances first, of which there are the most.
  void visit(entity* visited) {
    if (const auto* const instance = dynamic_cast<mapped_item*>(visited)) {
      const representation_map* const source = instance->getMappingSource();
      if (!source || !m_used.insert(source->getMappedRepresentation()).second) prune();
    } else if (dynamic_cast<geometric_representation_item*>(visited)) {
      prune();
    } else if (const auto* const related = dynamic_cast<representation_relationship*>(visited)) {
      m_used.insert(related->getRepresentation1());
    } else if (const auto* const shape = dynamic_cast<representation*>(visited);
               shape && !m_entered.insert(shape).second) {
      prune();
    }
  }

  std::unordered_set<const representation*> m_used, m_entered;
};

void assemble(shape_representation* part, shape_representation* assembly) {
  krString::IString relatedName;
  relatedName.format("related %S", part->getName() ? part->getName()->asWChar() : u"");
  const kr::Reference name(new label(relatedName));
  const kr::Reference description(new text("added to TOP product by tovra"));
  const kr::Reference inPlace(new item_defined_transformation(name, description, nullptr, nullptr));
  assembly->relateShapeRepresentation(
      kr::Reference(new shape_representation_relationship_with_transform(name, description, part,
                                                                         assembly, inPlace)));
}

}  // namespace

void find_top_shape_definition_representations(
    const model* owner, kr::vector<kr::Reference<shape_definition_representation>>& tops) {
  tops.clear();
  if (!owner) return;
  topShape search;
  search.traverse(owner);
  for (int i = 0; i < owner->product.getNumProducts(); ++i) {
    shape_definition_representation* shape = owner->product.getProductShape(i)->getShape();
    if (shape && !search.isUsed(shape->getRepresentation())) tops.append(shape);
  }
}

kr::Reference<shape_definition_representation> find_top_shape_definition_representation(
    model* owner) {
  kr::vector<kr::Reference<shape_definition_representation>> tops;
  find_top_shape_definition_representations(owner, tops);
  if (tops.size() < 2) return tops.isEmpty() ? nullptr : tops.front();

  const int index = owner->product.createSpecialTopProduct();
  shape_definition_representation* special = owner->product.getProductShape(index)->getShape();
  for (const auto& top : tops)
    if (top != special) assemble(top->getRepresentation(), special->getRepresentation());
  return special;
}

}  // namespace krModelDefn
