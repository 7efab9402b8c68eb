#pragma once

#include <memory>

#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// Measures how far the vertices of meshes lie from a reference mesh. The octree and the triangles
// of its leaves are the reference's; all are referred to and must not change. A matrix that
// stretches the reference unevenly costs a copy of it with an octree of its own, once for each
// object.
class MeshDeviation {
 public:
  // The progress, which may be null, can cancel a calculation; values not reached then stay.
  MeshDeviation(const CompactMesh& reference, const krLinear::AffineMatrix& referenceMatrix,
                const Octree& octree, const OctreeTris& octreeTris, krUtil::Progress* progress);

  // Writes a value for each vertex, measured where both matrices place the meshes. It is negative
  // if the vertex's normal points to the reference or, with `negate`, away from it; without normals
  // it never is. With selectedOnly, vertices that are not selected get the largest float, unless
  // nothing was ever selected.
  void calculate(const CompactMesh* target, krLinear::AffineMatrix& targetMatrix, float* out,
                 bool selectedOnly, bool negate);

 private:
  struct Stretched;

  std::shared_ptr<const Stretched> m_stretched;  // taken instead of the caller's; mostly null
  const CompactMesh* m_reference;
  krLinear::AffineMatrix m_referenceMatrix;
  const Octree* m_octree;
  const OctreeTris* m_octreeTris;
  krUtil::Progress* m_progress;
};

}  // namespace krGeom
