#pragma once

#include "modeldefn/brepfit/brep_fitter.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

// A fitter that has been given a face, a shell or a curve-bounded surface; null for anything else.
// `outer` says which way a closed shell faces, whatever an orientation around it says. The fitter
// keeps the table, which must not live on the stack.
kr::Reference<brep_fitter> create_fitter_for_faces(const entity* faces,
                                                   const tolerance_table& table, bool outer);

}  // namespace krModelDefn
