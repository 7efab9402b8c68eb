#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"

// The tops of a model's product structure: the shapes that no other shape uses.
namespace krModelDefn {

class model;
class shape_definition_representation;
class shape_representation;
class shape_representation_relationship_with_transform;

// Replaces `tops`, in the order of the products.
void find_top_shape_definition_representations(
    const model* owner, kr::vector<kr::Reference<shape_definition_representation>>& tops);

// The one top, or null. Several are first assembled under the model's special top product, as loose
// ones. If that has no unit of length, it takes the one that all its parts have.
kr::Reference<shape_definition_representation> find_top_shape_definition_representation(
    model* owner);

// The model's special top product. A new one stands upright as the part does.
kr::Reference<shape_definition_representation> special_top_above(
    model& owner, const shape_definition_representation& part);

// Once related, puts a part under the special top product only for want of another place. It leaves
// this when it joins an assembly, or is no product of the model any more.
kr::Reference<shape_representation_relationship_with_transform> create_loose_relationship(
    shape_representation& part, shape_representation& top);

}  // namespace krModelDefn
