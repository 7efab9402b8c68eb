#pragma once

#include "krGeom/CompactMesh.h"

namespace krGeom {

double meshLongestEdge(const CompactMesh& mesh);  // of the triangles; 0 without any

}  // namespace krGeom
