// Decimation by independent sets. Each iteration sorts the vertices by what the shape loses without
// them, and takes out a share of them that are no neighbours of each other (ReduceStar). So there
// are few iterations, of n log n each. What stays keeps its order, as large meshes take twice the
// time when neighbours lie apart in memory. With a tolerance, the places that went are kept at the
// triangle closest to them (ReduceTolerance); when that triangle goes too, each costs a new search
// in the octree. Where a picture has a seam, its two sides go together (ReduceSeams).

#include "geometry/mesh/editing/MeshReduce.h"

#include <algorithm>
#include <cfloat>
#include <cmath>
#include <optional>

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/ReduceSeams.h"
#include "geometry/mesh/editing/ReduceStar.h"
#include "geometry/mesh/editing/ReduceTolerance.h"
#include "geometry/mesh/elements/MeshCache.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "krOS/StopWatch.h"
#include "krUtil/Ordering.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

using krLinear::Point;

class MeshReduction {
 public:
  // Down to a fraction of the vertices. With a tolerance as far as that allows, instead.
  MeshReduction(CompactMesh& mesh, double fraction, std::optional<double> tolerance = {})
      : m_mesh(mesh),
        m_initialSize(mesh.getNumVertices()),
        m_mostLoss(tolerance.value_or(HUGE_VAL)),
        m_seams(mesh),
        m_star(m_seams, m_mostLoss),
        m_target(int(m_initialSize * fraction)),
        m_leastFree(int((m_initialSize - m_seams.numHeld()) * fraction)) {
    if (tolerance) m_tolerance.emplace(mesh, m_cache, *tolerance, m_removed);
  }

  void reduce(krUtil::Progress& progress);
  void getRemoved(kr::vector<Point>& out) const {
    out.reserve(out.size() + m_removed.size());
    for (const Point& p : m_removed) out.append(p);
  }
  int getNumIterations() const { return m_numIterations; }
  double getDeviation() const { return m_tolerance->getDeviation(); }

 private:
  bool isTooLarge(int numVertices) const;
  void computeLosses();
  Array<int> findCandidates(bool isForAll);
  int removeVertices(const Array<int>& candidates, krUtil::Progress& progress);
  void replaceTriangles();
  void setCorners(int triangle, BitVector& vertices) const;
  void change(const BitVector& removed);
  void writeTriangles();

  CompactMesh& m_mesh;
  SimpleMeshCache m_cache;
  const int m_initialSize;  // in vertices
  const double m_mostLoss;
  ReduceSeams m_seams;
  ReduceStar m_star;
  const int m_target, m_leastFree;  // vertices to be left, of all and of those that aren't held
  std::optional<ReduceTolerance> m_tolerance;
  Array<Point> m_removed;  // places
  int m_numRemoved = 0;    // vertices
  int m_numIterations = 0;

  // By loss. It keeps its memory, as do the lists below: fresh pages cost a large mesh much time.
  struct Place {
    double loss;
    int vertex;
    auto operator<=>(const Place&) const = default;
  };
  kr::vector<Place> m_order;

  // Of this iteration. The mesh stays as it was until its end.
  struct NewTriangle {
    int place;
    MeshTriangle corners;
  };
  kr::Reference<MeshAdjTris> m_adjacency;
  Array<double> m_losses;
  kr::vector<NewTriangle> m_newTriangles;
  BitVector m_unusedTriangles;
};

void MeshReduction::reduce(krUtil::Progress& progress) {
  krOS::StopWatch watch;
  watch.start();
  bool isForAll = m_tolerance.has_value();
  while (isTooLarge(m_mesh.getNumVertices())) {
    computeLosses();
    const Array<int> candidates = findCandidates(isForAll);
    if (candidates.size() == 0 && isForAll) break;
    ++m_numIterations;
    if (m_tolerance) m_tolerance->beginIteration(candidates.size(), progress);
    const int numRemoved = removeVertices(candidates, progress);
    if (m_tolerance) m_tolerance->endIteration();
    if (progress.cancelled()) break;
    constexpr double kLeastShare = 0.01;  // at 0.05 some of a bent surface stays that could go
    const bool isStuck = numRemoved < kLeastShare * m_mesh.getNumVertices();
    if (isStuck && isForAll) break;
    isForAll = isStuck || m_tolerance;
  }
  debugChannel().print("MeshReduce: reduced from %d vertices to %d vertices: %f s\n", m_initialSize,
                       m_mesh.getNumVertices(), watch.stop());
}

// The fraction is that of the vertices which can go, if some are held: else all around these would
// have to go for them.
bool MeshReduction::isTooLarge(int numVertices) const {
  return m_tolerance || numVertices > std::max(m_target, m_seams.numHeld() + m_leastFree);
}

void MeshReduction::computeLosses() {
  krOS::StopWatch watch;
  watch.start();
  m_adjacency = m_cache.getAdjTris(m_seams.surface());
  m_star.begin(m_adjacency);
  m_losses.resize(m_mesh.getNumVertices());
  for (int v = 0; v < m_losses.size(); ++v) m_losses[v] = m_star.findLoss(v);
  debugChannel().print("MeshReduce: losses computed in %f s\n", watch.stop());
}

// Vertices inside the surface, none next to another, those first that are missed least. Unless it
// is for all, they are the first of all, as many as are to go or a fifth: else sharp corners would
// go before flat places whose neighbours go now. Equal ones are treated alike: else one end of a
// tube would be thinned out before the other. They come in the order of the mesh, but for the last
// ones, which are spare.
Array<int> MeshReduction::findCandidates(bool isForAll) {
  int numVertices = m_mesh.getNumVertices();
  m_order.clear();
  for (int v = 0; v < m_losses.size(); ++v) m_order.append({m_losses[v], v});
  krUtil::smpSort(m_order.begin(), m_order.end(), std::less<>());
  Array<int> candidates;
  constexpr int kSpare = 8;  // as some can't go, and the last round would miss the number
  BitVector isBlocked(m_losses.size());
  for (int i = 0; i < m_order.size(); ++i) {
    const auto [loss, v] = m_order[i];
    const bool isEnough = i > m_order.size() / 5 && !isTooLarge(m_mesh.getNumVertices() - i);
    if (!isForAll && isEnough && loss > m_order[i - 1].loss) break;
    if (isBlocked.isBitSet(v) || loss == DBL_MAX || !(loss < m_mostLoss)) continue;
    candidates.append(v);
    for (int j = 0; j < m_adjacency->numTris(v); ++j) {
      const int t = m_adjacency->triIndices(v)[j];
      for (const int corner : m_seams.surface().getTriangles()[t].vertices) {
        isBlocked.setBit(corner);
      }
    }
    numVertices -= m_seams.isShared(v) ? 2 : 1;
    if (!isTooLarge(numVertices + kSpare)) break;
  }
  std::sort(candidates.begin(), candidates.begin() + std::max(0, candidates.size() - kSpare));
  return candidates;
}

// Returns the number of those removed.
int MeshReduction::removeVertices(const Array<int>& candidates, krUtil::Progress& progress) {
  const int numBefore = m_numRemoved;
  m_newTriangles.clear();
  m_unusedTriangles = m_seams.collapsed();
  m_unusedTriangles.resize(m_mesh.getNumTriangles());
  BitVector removed(m_mesh.getNumVertices());  // but for those that are still in use
  for (int t = 0; t < m_unusedTriangles.size(); ++t) {
    if (m_unusedTriangles.isBitSet(t)) setCorners(t, removed);
  }
  for (int i = 0; i < candidates.size(); ++i) {
    if (i % 100 == 0 && progress.cancelled()) break;
    const int v = candidates[i];
    if (!m_star.removeVertex(v) || (m_tolerance && !m_tolerance->accept(m_star))) continue;
    replaceTriangles();
    m_numRemoved += m_star.numVertices();
    removed.setBit(v);
    if (m_seams.areThere()) {
      for (const int t : m_star.triangles()) setCorners(t, removed);
    }
    m_removed.append(m_mesh.getVertices()[v].asPoint());
    if (m_tolerance) continue;
    if (!isTooLarge(m_initialSize - m_numRemoved)) break;
    const double done = m_numRemoved / double(m_initialSize - m_target);
    if (m_numRemoved % 100 == 0 && done <= 1) progress.set(done);
  }
  if (m_numRemoved > numBefore) change(removed);
  return m_numRemoved - numBefore;
}

void MeshReduction::setCorners(int triangle, BitVector& vertices) const {
  for (const int v : m_mesh.getTriangles()[triangle].vertices) vertices.setBit(v);
}

// The star's faces take the places of the triangles that were there.
void MeshReduction::replaceTriangles() {
  const std::span<const int> old = m_star.triangles();
  int i = 0;
  for (TopoMeshFace face = m_star.filling().firstFace(); face; face = face.next()) {
    m_newTriangles.append({old[i++], m_star.verticesOf(face)});
  }
  for (const int t : old.subspan(i)) m_unusedTriangles.setBit(t);
  m_star.keepEdges();
}

void MeshReduction::change(const BitVector& removed) {
  if (m_tolerance) m_tolerance->beforeChange();
  writeTriangles();
  m_seams.uniteAcrossCollapsed();
  MeshDeleteSelected deleteRest(m_mesh);
  deleteRest(m_unusedTriangles, removed);
  m_seams.renew(*deleteRest.getVertexMap());
  m_numRemoved = m_initialSize - m_mesh.getNumVertices();
  if (m_tolerance) m_tolerance->afterChange(*deleteRest.getVertexMap());
}

void MeshReduction::writeTriangles() {
  for (const auto& [place, corners] : m_newTriangles) {
    m_mesh.getTriangles()[place] = corners;
    m_mesh.getSelectedTriangles().clearBit(place);
    if (MeshNormal* normals = m_mesh.getTriangleNormals()) {
      const krLinear::Normal n = meshTriNormal(m_mesh.getVerticesRaw(), corners.vertices);
      normals[place].set(n.x, n.y, n.z);
    }
  }
}

}  // namespace

void meshReduceToFraction(CompactMesh& mesh, double fraction, krUtil::Progress& progress,
                          kr::vector<Point>& removed) {
  MeshReduction reduction(mesh, std::clamp(fraction, 0.0, 1.0));
  reduction.reduce(progress);
  reduction.getRemoved(removed);
}

double meshReduceWithTolerance(CompactMesh& mesh, double tolerance, krUtil::Progress& progress,
                               kr::vector<Point>& removed) {
  krOS::StopWatch watch;
  watch.start();
  MeshReduction reduction(mesh, 0, tolerance);
  reduction.reduce(progress);
  reduction.getRemoved(removed);
  debugChannel().print("meshReduce: iterations(%d): %f s\n", reduction.getNumIterations(),
                       watch.stop());
  return reduction.getDeviation();
}

}  // namespace krGeom
