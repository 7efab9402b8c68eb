#pragma once

namespace krModelDefn {

class geometric_shape_representation;
class representation_item;

// Whether an item is made only of what a bounded surface and wireframe shape may hold: points,
// directions, placements, bounded curves and surfaces that are not known to cross themselves, sets
// of these, and instances of such shapes that hold a set. An item of another kind is reported on
// standard output. False for null.
bool gbsf_check(const representation_item* item);

// All its items pass, and at least one is a set or an instance.
bool gbsf_check(const geometric_shape_representation* shape);

}  // namespace krModelDefn
