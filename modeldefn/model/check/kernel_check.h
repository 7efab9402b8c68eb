#pragma once

#include "kr/ReferenceCount.h"
#include "modeldefn/model/check/obj_type_select.h"

// The kernel's own checks of a model's NURBS. They print what they find on standard output, repair
// nothing, and give the number of nodes or items that fail; 0 for null.

namespace krModelDefn {

class model;
class model_definition;

// Checks the fits behind the scene graph, and makes both if need be. Option 0 passes by the faces
// of shells; 1, like any unknown option, stops at a shell's first bad face and takes boundaries in
// either direction; 2 checks every face strictly, and judges by the shell as a whole.
int debug_check_scene_graph(const kr::Reference<model>& checked, int option);

// Checks what a debug_traversal meets.
int debug_check_model(const kr::Reference<model_definition>& definition,
                      const obj_type_select& selection);

}  // namespace krModelDefn
