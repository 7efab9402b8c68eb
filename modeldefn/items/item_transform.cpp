#include "modeldefn/items/item_transform.h"

#include "modelbase/product/item_defined_transformation.h"
#include "modelbase/product/transformation_operator.h"
#include "modeldefn/items/placement.h"

namespace krModelDefn {

namespace {

[[maybe_unused]] const bool kInstalled =
    (set_item_defined_transform_hook(eval_item_defined_transform_defn), true);

// Null for an item that is no frame of that dimension.
const transformation_matrix* frameOf(const representation_item* item, int dim) {
  if (const auto* frame = dynamic_cast<const axis2_placement*>(item))
    return frame->dim() == dim ? &frame->evalMatrix() : nullptr;
  const auto* mapping = dynamic_cast<const transformation_operator*>(item);
  return mapping && dim == 3 && mapping->dim() == 3 ? &mapping->evalMatrix() : nullptr;
}

bool isPlacement(const representation_item* item) { return dynamic_cast<const placement*>(item); }

}  // namespace

void eval_item_defined_transform_defn(const representation_item* item1,
                                      const representation_item* item2,
                                      transformation_matrix& result) {
  result.reset();
  if (!item1 && !item2) {
    result.setDim(3);
    result.setIsPlacement();
    return result.setIdentity();
  }
  const transformation_matrix* from = frameOf(item1, 3);
  const int dim = from ? 3 : 2;
  if (!from) from = frameOf(item1, dim);
  const transformation_matrix* const to = frameOf(item2, dim);
  if (!from || !to) return;

  result.setDim(dim);
  result.setTransform(from->getInverse() * to->getMatrix());
  if (isPlacement(item1) && isPlacement(item2)) return result.setIsPlacement();
  if (from->isGeneralTransform() || to->isGeneralTransform())
    result.setIsGeneralTransform();
  else
    result.setIsCartesianTransformation();
  if (from->isUniformScale() && to->isUniformScale())
    result.setScale(to->getUniformScale() / from->getUniformScale());
  else
    result.setNonUniformScale();
}

point* transform(const point* original, const krLinear::AffineMatrix& matrix) {
  const krLinear::Point p = original->evalPoint() * matrix;
  return original->dim() == 2 ? new cartesian_point(p.x, p.y) : new cartesian_point(p);
}

}  // namespace krModelDefn
