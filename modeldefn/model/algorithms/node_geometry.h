#pragma once

#include "modeldefn/hierarchy/hierarchical_item.h"

namespace krModelDefn {

class scene_node;

// New leaves of a definition for the leaves of a scene graph. A node without a record gives an
// empty group. Records are left loaded or unloaded as they were.

// Makes an item with a copy of the curve, surface or shell that was fitted to the node's entity.
// Null if the record holds none, or, with an error line, can't be loaded. A file may have been
// saved without its fits, and then the item is made from the meshes.
kr::Reference<hierarchical_item> create_item_from_fit(scene_node& node);

// An item that shares the node's levels of detail. For a curve a polyline, or null, with an error
// line, if its lines can't be loaded.
kr::Reference<hierarchical_item> create_item_from_meshes(scene_node& node);

}  // namespace krModelDefn
