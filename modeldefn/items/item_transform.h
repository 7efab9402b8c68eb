#pragma once

#include "krLinear/Matrix.h"

namespace krModelDefn {

class point;
class representation_item;
class transformation_matrix;

// The transform that carries the frame of item 1 onto that of item 2. Both are 3-D placements or
// operators, or both 2-D placements, or both null; any other pair leaves the result reset. Loading
// this library makes it the evaluator of all item-defined transforms.
void eval_item_defined_transform_defn(const representation_item* item1,
                                      const representation_item* item2,
                                      transformation_matrix& result);

// The frame of a placement or an operator, null for an item that gives no frame.
const transformation_matrix* matrix_of_frame(const representation_item* item);

// A new cartesian point of the same dimension, for the caller to hold.
point* transform(const point* original, const krLinear::AffineMatrix& matrix);

}  // namespace krModelDefn
