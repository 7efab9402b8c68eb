#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"

// The tops of a model's product structure: the shapes that no other shape uses.
namespace krModelDefn {

class model;
class shape_definition_representation;

// Replaces `tops`, in the order of the products.
void find_top_shape_definition_representations(
    const model* owner, kr::vector<kr::Reference<shape_definition_representation>>& tops);

// The one top, or null. Several are first assembled under the model's special top product.
kr::Reference<shape_definition_representation> find_top_shape_definition_representation(
    model* owner);

}  // namespace krModelDefn
