#pragma once

#include "krGeom/Polyline.h"
#include "krLinear/Matrix.h"

namespace krGeom {

// Removes vertices, always the one whose loss shows least, as long as each removed one stays closer
// than tol to the segment in its place. The ends stay, and so do the parameters.
void decimate(Polyline& polyline, double tol);

void polylineTransform(Polyline& polyline, const krLinear::AffineMatrix& matrix);

}  // namespace krGeom
