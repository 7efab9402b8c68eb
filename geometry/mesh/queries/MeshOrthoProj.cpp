#include "geometry/mesh/queries/MeshOrthoProj.h"

#include <memory>

#include "krOS/StopWatch.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {
namespace {

class MeshOrthoProj : public krUtil::ThreadedAlg {
 public:
  MeshOrthoProj(const CompactMesh& mesh, const krLinear::AffineMatrixFlt& matrix, float* out)
      : m_mesh(mesh), m_matrix(matrix), m_out(out) {}

  void execute(int thread, int numThreads) override {
    const krLinear::AffineMatrixFlt& m = m_matrix;
    const int end = getEndIndex(thread, numThreads, m_mesh.getNumVertices());
    for (int v = getBeginIndex(thread, numThreads, m_mesh.getNumVertices()); v < end; ++v) {
      const auto [x, y, z] = m_mesh.getVertices()[v];
      m_out[2L * v] = x * m(0, 0) + y * m(1, 0) + z * m(2, 0) + m(3, 0);
      m_out[2L * v + 1] = x * m(0, 1) + y * m(1, 1) + z * m(2, 1) + m(3, 1);
    }
  }

 private:
  const CompactMesh& m_mesh;
  const krLinear::AffineMatrixFlt& m_matrix;
  float* m_out;
};

}  // namespace

float* meshOrthoProj(const CompactMesh& mesh, const krLinear::AffineMatrixFlt& matrix) {
  krOS::StopWatch watch;
  watch.start();
  auto out = std::make_unique_for_overwrite<float[]>(2L * mesh.getNumVertices());
  MeshOrthoProj projection(mesh, matrix, out.get());
  krUtil::ThreadPool::get()->execute(projection);
  debugChannel().print("meshOrthoProj: vertices %d: %f s\n", mesh.getNumVertices(), watch.stop());
  return out.release();
}

}  // namespace krGeom
