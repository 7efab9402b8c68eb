/*
 * Applies an affine matrix to the vertices block by block and keeps two of the three resulting
 * coordinates.
 */
#include "geometry/mesh/queries/MeshOrthoProj.h"

#include <memory>

#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {

float* meshOrthoProj(const CompactMesh& mesh, const krLinear::AffineMatrixFlt& m) {
  krOS::StopWatch watch;
  watch.start();
  auto out = std::make_unique_for_overwrite<float[]>(2L * mesh.getNumVertices());
  krUtil::forEachBlock(mesh.getNumVertices(), 10000, [&](int, int begin, int end) {
    for (int v = begin; v < end; ++v) {
      const auto [x, y, z] = mesh.getVertices()[v];
      // Points are row vectors, so row 3 of the matrix holds the translation; column 2, the depth,
      // isn't computed.
      out[2L * v] = x * m(0, 0) + y * m(1, 0) + z * m(2, 0) + m(3, 0);
      out[2L * v + 1] = x * m(0, 1) + y * m(1, 1) + z * m(2, 1) + m(3, 1);
    }
  });
  debugChannel().print("meshOrthoProj: vertices %d: %f s\n", mesh.getNumVertices(), watch.stop());
  return out.release();
}

}  // namespace krGeom
