#pragma once

#include "krGeom/CompactMesh.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// Decides which vertices are at the same place.
class IMeshVertexEqualityChecker {
 public:
  virtual ~IMeshVertexEqualityChecker() = default;
  // Three floats each. Asked only for vertices that follow each other in order of their x, then y,
  // then z; `a` is the first of those that have been found equal.
  virtual bool equal(const float* a, const float* b) = 0;
};

// Merges vertices at the same place that also agree in all channels; normals that were computed
// don't count. If there are any, the vertices come out in ascending order. Triangles that lose
// their area remain. The remap leads from old vertices to new ones.
void meshCompact(CompactMesh& mesh, krUtil::Progress& progress, Remap& remap,
                 IMeshVertexEqualityChecker& checker);
void meshCompact(CompactMesh& mesh, krUtil::Progress& progress, Remap& remap);
void meshCompact(CompactMesh& mesh, krUtil::Progress& progress);

}  // namespace krGeom
