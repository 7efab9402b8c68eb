/*
 * Works out the transform between two items by taking a frame from each, inverting the first and
 * multiplying by the second. frameOf() decides which items give a frame; the evaluator then labels
 * the result by the kinds of its inputs and records its scale. The matrices it reads stay with the
 * items.
 */
#include "modeldefn/items/item_transform.h"

#include "modelbase/product/item_defined_transformation.h"
#include "modelbase/product/transformation_operator.h"
#include "modeldefn/items/placement.h"

namespace krModelDefn {

namespace {

// Runs while static objects are initialised: the comma expression installs the hook, then yields
// true as the value to store.
[[maybe_unused]] const bool kInstalled =
    (set_item_defined_transform_hook(eval_item_defined_transform_defn), true);

struct Frame {
  const transformation_matrix* matrix = nullptr;  // null for an item that is no frame
  int dim = 0;
  bool isPlacement = false;
};

Frame frameOf(const representation_item* item) {
  if (const auto* frame = dynamic_cast<const axis2_placement*>(item))
    return {&frame->evalMatrix(), frame->dim(), true};
  const auto* mapping = dynamic_cast<const transformation_operator*>(item);
  // A 2-D operator falls through and counts as an item without a frame.
  if (mapping && mapping->dim() == 3) return {&mapping->evalMatrix(), 3, false};
  return {};
}

}  // namespace

const transformation_matrix* matrix_of_frame(const representation_item* item) {
  return frameOf(item).matrix;
}

void eval_item_defined_transform_defn(const representation_item* item1,
                                      const representation_item* item2,
                                      transformation_matrix& result) {
  result.reset();
  if (!item1 && !item2) {
    result.setDim(3);
    result.setIsPlacement();
    return result.setIdentity();
  }
  const auto [from, dim, isFromPlacement] = frameOf(item1);
  const auto [to, dimTo, isToPlacement] = frameOf(item2);
  if (!from || !to || dim != dimTo) return;

  result.setDim(dim);
  // Row vectors meet the left factor first: into the coordinates of item 1, then out through item
  // 2. With unturned frames at (1, 0, 0) and (5, 0, 0), the point (1, 0, 0) goes to the origin and
  // on to (5, 0, 0).
  result.setTransform(from->getInverse() * to->getMatrix());
  if (isFromPlacement && isToPlacement) return result.setIsPlacement();
  if (from->isGeneralTransform() || to->isGeneralTransform())
    result.setIsGeneralTransform();
  else
    result.setIsCartesianTransformation();
  // Item 1 is undone, so its scale divides: from 2 to 6 makes 3.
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
