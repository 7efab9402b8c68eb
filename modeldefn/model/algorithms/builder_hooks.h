#pragma once

namespace krModelDefn {

class model;

// From now on the model makes its scene graph and its spline fits from its definition.
void install_builder_hooks(model& owner);

}  // namespace krModelDefn
