#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

// x and y of every vertex as the matrix places it. The caller frees them with delete[].
float* meshOrthoProj(const CompactMesh& mesh, const krLinear::AffineMatrixFlt& matrix);

}  // namespace krGeom
