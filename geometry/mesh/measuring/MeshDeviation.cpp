/*
 * Computes signed distances from a target's vertices to the nearest points of a reference mesh,
 * with the vertices shared out among the pool's threads. The constructor decides which reference
 * is searched: the caller's own mesh and octree, or a reshaped copy if the matrix would change
 * which point is nearest. Each calculation then bundles the matrices and meshes into a constant
 * measurement that all threads read. A thread maps its vertices into the reference's frame,
 * searches there, and maps the offset back to get length and sign.
 */
#include "geometry/mesh/measuring/MeshDeviation.h"

#include <cfloat>
#include <cmath>

#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/queries/MeshClosestPoint.h"
#include "krOS/StopWatch.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {
namespace {

using krLinear::AffineMatrix;
using krLinear::Point;
using krLinear::Vector;

// Read by all threads at once and changed by none. It holds references, so the meshes, the octree
// and the matrix must outlive it. It is filled by position, so the order of the members matters.
struct Measurement {
  const CompactMesh& reference;
  const AffineMatrix& referenceMatrix;
  const Octree& octree;
  const OctreeTris& octreeTris;
  const CompactMesh& target;
  AffineMatrix toReference;   // from the target
  AffineMatrix normalMatrix;  // of the target
  bool negate;  // also where a mirrored target's normals, which go with its triangles, point in

  // The nearest point is looked for in the reference's own frame, where it is the same one.
  float measure(MeshClosestPoint& closest, int vertex) const {
    const Point p = target.getVertices()[vertex].asPoint() * toReference;
    MeshCoord coord;
    const double distance = closest.compute(p, &coord);
    // Without a nearest point there is no offset to measure or to give a sign, so the search's own
    // distance is passed on.
    if (!coord.valid()) return float(distance);
    const Point foot = coord.evaluate(reference.getVertices(), reference.getTriangles());
    // The offset has to go back through the matrix because the search ran in the unscaled frame:
    // with a scale of 2, an offset of length 1 there counts as 2.
    const Vector away = (p - foot) * referenceMatrix;
    bool negative = false;
    if (const MeshNormal* normals = target.getNormals()) {
      const Vector normal = Vector(krLinear::VectorFlt(normals[vertex])) * normalMatrix;
      // A negative product means the normal points from the vertex towards the foot. The
      // comparison with `negate` works as an exclusive or, so two reasons to flip cancel.
      negative = (normal * away < 0) != negate;
    }
    return float(negative ? -away.length() : away.length());
  }
};

class MeshDeviationAlg : public krUtil::ThreadedAlg {
 public:
  MeshDeviationAlg(const Measurement& measurement, const BitVector* selection, float* out)
      : m_measurement(measurement), m_selection(selection), m_out(out) {}

  void execute(int thread, int numThreads) override {
    krOS::StopWatch watch;
    watch.start();
    const int n = m_measurement.target.getNumVertices();
    const int begin = getBeginIndex(thread, numThreads, n);
    const int end = getEndIndex(thread, numThreads, n);
    // One search object for each thread, since compute() is called on a non-const object; the mesh
    // and the octree behind it are shared.
    MeshClosestPoint closest(m_measurement.reference, m_measurement.octree,
                             m_measurement.octreeTris);
    for (int v = begin; v < end; ++v) {
      // The test also holds for the first vertex, so a calculation cancelled beforehand writes
      // nothing. Later a thread may finish up to 200 vertices before it notices.
      if ((v - begin) % 200 == 0) {
        if (cancelled(thread)) break;
        updateProgress(thread, double(v - begin) / (end - begin));
      }
      const bool wanted = !m_selection || m_selection->isBitSet(v);
      // Each thread writes only the elements of its own range, so the output needs no lock.
      m_out[v] = wanted ? m_measurement.measure(closest, v) : FLT_MAX;
    }
    debugChannel().print("   meshDeviation thread time: %d %f \n", thread, watch.clear());
  }

 private:
  const Measurement& m_measurement;
  const BitVector* m_selection;
  float* m_out;
};

// Whether a matrix makes all lengths longer or shorter by the same factor, so that the nearest
// point stays the nearest.
bool keepsShape(const AffineMatrix& matrix) {
  // Relative to the squared length of the first axis, so the size of the scale has no influence.
  // Scale (2, 2, 2) gives 4, 4, 4 and passes; (1, 1, 4) gives 1, 1, 16 and fails. Mirroring
  // passes, as no determinant is looked at.
  constexpr double kExact = 1e-6;  // matrices that were stored as floats are off by less
  Point origin;
  Vector axes[3];
  matrix.getFrame(origin, axes[0], axes[1], axes[2]);
  const double size2 = axes[0].length2();
  for (int i = 0; i < 3; ++i) {
    const Vector& next = axes[(i + 1) % 3];
    if (std::abs(next.length2() - size2) > kExact * size2) return false;
    if (std::abs(next * axes[i]) > kExact * size2) return false;
  }
  return true;
}

}  // namespace

// The reference in the shape that its matrix gives it, but without the way to its place: that would
// cost floats their last digits.
struct MeshDeviation::Stretched {
  Stretched(const CompactMesh& reference, const AffineMatrix& matrix)
      : mesh(reference.getNumVertices(), reference.getVertices(), nullptr, nullptr, nullptr) {
    mesh.copyTriangles(reference.getNumTriangles(), reference.getTriangles());
    for (int v = 0; v < mesh.getNumVertices(); ++v) {
      // Multiplying as a vector applies rotation and stretch but leaves out the translation.
      const Vector place = mesh.getVertices()[v].asPoint().asVector() * matrix;
      mesh.getVertices()[v].set(place.x, place.y, place.z);
    }
    // The octree must be built after the vertices have moved, or its boxes would not fit them.
    SimpleMeshCache cache;
    octree = cache.getOctree(mesh, 0);
    tris = cache.getOctreeTris(mesh);
  }

  CompactMesh mesh;
  kr::Reference<Octree> octree;
  kr::Reference<OctreeTris> tris;
};

MeshDeviation::MeshDeviation(const CompactMesh& reference, const AffineMatrix& referenceMatrix,
                             const Octree& octree, const OctreeTris& octreeTris,
                             krUtil::Progress* progress)
    : m_reference(&reference),
      m_referenceMatrix(referenceMatrix),
      m_octree(&octree),
      m_octreeTris(&octreeTris),
      m_progress(progress) {
  if (keepsShape(referenceMatrix)) return;
  // Shared, so that a copied MeshDeviation keeps alive what the raw pointers below point to.
  m_stretched = std::make_shared<const Stretched>(reference, referenceMatrix);
  m_reference = &m_stretched->mesh;
  m_octree = m_stretched->octree.get();
  m_octreeTris = m_stretched->tris.get();
  Vector origin;
  referenceMatrix.getTranslate(origin);
  // Rotation and stretch are already in the copy's vertices; only the translation remains to be
  // applied.
  m_referenceMatrix = AffineMatrix().translate(origin);
}

void MeshDeviation::calculate(const CompactMesh* target, AffineMatrix& targetMatrix, float* out,
                              bool selectedOnly, bool negate) {
  krOS::StopWatch watch;
  watch.start();
  bool ok;
  const Measurement measurement{*m_reference,
                                m_referenceMatrix,
                                *m_octree,
                                *m_octreeTris,
                                *target,
                                targetMatrix * m_referenceMatrix.inverse(),
                                targetMatrix.normalMatrix(ok),
                                negate != (targetMatrix.det3x3() < 0)};
  const BitVector& selection = target->getSelectedVertices();
  // A null selection makes the threads measure every vertex. That happens without selectedOnly,
  // and also when the bit set has no size yet.
  MeshDeviationAlg alg(measurement, selectedOnly && selection.size() ? &selection : nullptr, out);
  alg.setProgress(m_progress);
  krUtil::ThreadPool::get()->execute(alg);
  debugChannel().print("   meshDeviation: %f s\n", watch.clear());
}

}  // namespace krGeom
