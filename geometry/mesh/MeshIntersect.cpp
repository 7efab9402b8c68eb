/*
 * Finds the segments along which triangles cross, within one mesh or between two. Octree leaves
 * give the candidates, bounding boxes thin them out, and a test of two triangles yields the
 * segment, stored as a MeshIntersectPair for each side. Both searches are lambdas that run()
 * spreads over threads in chunks of triangles. What the threads share is made before they start;
 * each writes to its own marks and its chunk's results, so these need no lock.
 */
#include "geometry/mesh/MeshIntersect.h"

#include "geometry/mesh/MeshTriangles.h"
#include "geometry/mesh/TriangleEdges.h"
#include "geometry/mesh/VisitMarks.h"
#include "geometry/space/OctreeIterators.h"
#include "geometry/space/TriangleTests.h"
#include "krOS/StopWatch.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {

using krLinear::AffineMatrix;
using krLinear::Point;

// Holds references: mesh, octree and tris must outlive it. Boxes and leaves are computed once, so
// the mesh must not change either.
struct MeshIntersect::MeshIntersectImpl {
  const CompactMesh& mesh;
  const Octree& octree;
  const OctreeTris& tris;
  Array<BoundingBox> boxes;      // of the triangles
  ArrayOfSets leavesOfTriangle;  // made at the first search

  MeshIntersectImpl(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris)
      : mesh(mesh), octree(octree), tris(tris), boxes(mesh.getNumTriangles()) {
    meshTriBoundingBoxes(mesh.getVertices(), mesh.getTriangles(), boxes.size(), boxes.data());
  }
  void findLeaves() {
    // Fills shared data without a lock, so it has to run before the threads start.
    if (leavesOfTriangle.size() > 0) return;
    Array<int> pairs;
    for (int leaf = 0; leaf < tris.numVoxels(); ++leaf) {
      for (int i = 0; i < tris.numTris(leaf); ++i) {
        pairs.append(tris.firstTri(leaf)[i]);
        pairs.append(leaf);
      }
    }
    // The pairs lie flat as triangle, leaf, hence the half. Triangle 7 in leaves 2 and 5 gives 7 2
    // 7 5, and getSet(7) lists 2 and 5.
    leavesOfTriangle.assignFromPairs(mesh.getNumTriangles(), pairs.size() / 2, pairs.data());
  }
};

namespace {

struct Corners {
  Point p[3];

  Corners(const CompactMesh& mesh, int triangle) {
    for (int i = 0; i < 3; ++i) {
      p[i] = mesh.getVertices()[mesh.getTriangles()[triangle][i]].asPoint();
    }
  }
};

// start and end must lie on the triangle, in the mesh's own space, as they are turned into
// coordinates on it.
MeshIntersectPair makePair(const CompactMesh& mesh, int triangle, const Point& start,
                           const Point& end) {
  const float* vertices = mesh.getVerticesRaw();
  const int* triangles = mesh.getTrianglesRaw();
  MeshIntersectPair pair;
  pair.start.setFromPoint(triangle, vertices, triangles, start);
  pair.end.setFromPoint(triangle, vertices, triangles, end);
  return pair;
}

// Looks for crossings of each of n triangles with others, which are numbered up to numOthers. The
// results come in the order of the triangles, whichever thread has found them.
template <class Search>
class IntersectAlg : public krUtil::ThreadedChunkAlg {
 public:
  IntersectAlg(int n, int numOthers, const Search& search)
      : m_n(n), m_numOthers(numOthers), m_search(search), m_results(getNumChunks()) {}

  void initialize(int numThreads) override { m_seen.setSize(numThreads); }
  void executeChunk(int chunk, int thread, int) override {
    // Chunks reached after a cancellation stay empty, so the result is then incomplete.
    if (cancelled(thread)) return;
    VisitMarks& seen = m_seen[thread];
    // Made by the thread's first chunk; a thread without work allocates no marks.
    if (!seen.size()) seen = VisitMarks(m_numOthers);
    const int end = getEndIndex(chunk, getNumChunks(), m_n);
    for (int i = getBeginIndex(chunk, getNumChunks(), m_n); i < end; ++i) {
      // The marks belong to one triangle i; left over, they would hide partners from the next.
      seen.clear();
      m_search(i, seen, m_results[chunk]);
    }
    updateProgress(thread, double(chunk) / getNumChunks());
  }

  std::deque<MeshIntersectPair> takeResult() {  // both sides of each crossing, one after the other
    std::deque<MeshIntersectPair> all;
    for (const auto& part : m_results) all.insert(all.end(), part.begin(), part.end());
    return all;
  }

 private:
  int m_n, m_numOthers;
  const Search& m_search;
  kr::vector<VisitMarks> m_seen;  // of each thread
  kr::vector<std::deque<MeshIntersectPair>> m_results;
};

template <class Search>
std::deque<MeshIntersectPair> run(int n, int numOthers, krUtil::Progress& progress,
                                  const Search& search) {
  // alg keeps a reference to search, which must live until execute() is done.
  IntersectAlg alg(n, numOthers, search);
  alg.setProgress(&progress);
  krUtil::ThreadPool::get()->execute(alg);
  return alg.takeResult();
}

// The leaves of `b` that each leaf of `a` may meet.
ArrayOfSets findLeafPairs(const Octree& a, const Octree& b, const AffineMatrix& matrix) {
  Array<int> pairs;
  OctreeBBoxIntersectIt other(b);
  for (OctreeLeafIterator leaf(a); leaf.valid(); leaf.next()) {
    BoundingBox box = leaf.get();
    // From here on the box is in the space of `b`, where the leaves of `b` can be looked up with
    // it.
    box.transform(matrix);
    for (other.reset(box); other.valid(); other.next()) {
      pairs.append(leaf.get().voxel());
      pairs.append(other.get().voxel());
    }
  }
  ArrayOfSets sets;
  sets.assignFromPairs(a.numVoxels(), pairs.size() / 2, pairs.data());
  return sets;
}

}  // namespace

MeshIntersect::MeshIntersect(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris)
    : m_impl(std::make_shared<MeshIntersectImpl>(mesh, octree, tris)) {}

void MeshIntersect::selfIntersect(krUtil::Progress& progress,
                                  std::deque<MeshIntersectPair>& result) {
  krOS::StopWatch watch;
  watch.start();
  m_impl->findLeaves();
  const CompactMesh& mesh = m_impl->mesh;
  const MeshTriangle* triangles = mesh.getTriangles();
  const BoundingBox* boxes = m_impl->boxes.data();
  const auto search = [&](int i, VisitMarks& seen, std::deque<MeshIntersectPair>& out) {
    const int* leaves = m_impl->leavesOfTriangle.getSet(i);
    for (int k = 0; k < m_impl->leavesOfTriangle.getSetSize(i); ++k) {
      const int* tris = m_impl->tris.firstTri(leaves[k]);
      for (int m = 0; m < m_impl->tris.numTris(leaves[k]); ++m) {
        const int j = tris[m];
        // j < i finds each pair once, from its larger number, and keeps a triangle from meeting
        // itself. The mark comes last, after the cheaper tests; it stops two triangles that share
        // several leaves from being reported more than once.
        if (j >= i || !boxes[i].intersects(boxes[j]) || !seen.mark(j)) continue;
        // Neighbours meet at their common corner anyway, which is no crossing to report. Pairs
        // that share a vertex number are therefore left out altogether.
        const bool touch = std::any_of(triangles[j].vertices, triangles[j].vertices + 3,
                                       [&](int v) { return cornerOf(triangles[i], v) >= 0; });
        if (touch) continue;
        const Corners a(mesh, i), b(mesh, j);
        Point start, end;
        if (!krGeom::intersect(a.p[0], a.p[1], a.p[2], b.p[0], b.p[1], b.p[2], start, end)) {
          continue;
        }
        // Two entries per crossing, so that entries 2k and 2k + 1 of the result belong together.
        out.push_back(makePair(mesh, i, start, end));
        out.push_back(makePair(mesh, j, start, end));
      }
    }
  };
  result = run(mesh.getNumTriangles(), mesh.getNumTriangles(), progress, search);
  debugChannel().print(
      "krGeom::meshSelfIntersect: %d triangles\n    %d tri/tri intersections\n    %f s\n",
      mesh.getNumTriangles(), int(result.size()), watch.stop());
}

void MeshIntersect::intersect(const CompactMesh& other, const Octree& otherOctree,
                              const OctreeTris& otherTris, const AffineMatrix& matrix,
                              krUtil::Progress& progress, std::deque<MeshIntersectPair>& result,
                              std::deque<MeshIntersectPair>& otherResult) {
  BoundingBox root = m_impl->octree.getRoot();
  // All comparing is done in the space of `other`, into which matrix leads. The root boxes are a
  // cheap first test before leaves and boxes are prepared.
  root.transform(matrix);
  if (!root.intersects(otherOctree.getRoot())) {
    debugChannel().print("krGeom::meshIntersect: bboxes don't overlap\n");
    return;
  }
  krOS::StopWatch watch;
  watch.start();
  m_impl->findLeaves();
  const CompactMesh& mesh = m_impl->mesh;
  // Leads the found points back to the mesh's own space, so matrix must be invertible.
  const AffineMatrix inverse = matrix.inverse();
  const ArrayOfSets leafPairs = findLeafPairs(m_impl->octree, otherOctree, matrix);
  Array<BoundingBox> otherBoxes(other.getNumTriangles());
  meshTriBoundingBoxes(other.getVertices(), other.getTriangles(), otherBoxes.size(),
                       otherBoxes.data());

  const auto search = [&](int i, VisitMarks& seen, std::deque<MeshIntersectPair>& out) {
    Corners a(mesh, i);
    for (Point& p : a.p) p = p * matrix;
    // Made from the moved corners, as the stored boxes are in the mesh's own space.
    BoundingBox box(a.p[0]);
    for (const Point& p : a.p) box.extend(BoundingBox(p));
    const int* leaves = m_impl->leavesOfTriangle.getSet(i);
    for (int k = 0; k < m_impl->leavesOfTriangle.getSetSize(i); ++k) {
      const int* otherLeaves = leafPairs.getSet(leaves[k]);
      for (int l = 0; l < leafPairs.getSetSize(leaves[k]); ++l) {
        const int* tris = otherTris.firstTri(otherLeaves[l]);
        for (int m = 0; m < otherTris.numTris(otherLeaves[l]); ++m) {
          const int j = tris[m];
          // If i lies in 2 leaves and j in 3, and all of these may meet, j comes up 6 times but is
          // tested once.
          if (!box.intersects(otherBoxes[j]) || !seen.mark(j)) continue;
          const Corners b(other, j);
          Point start, end;
          if (!krGeom::intersect(a.p[0], a.p[1], a.p[2], b.p[0], b.p[1], b.p[2], start, end)) {
            continue;
          }
          // The order matters: the loop after the run sends even entries to result and odd ones to
          // otherResult.
          out.push_back(makePair(mesh, i, start * inverse, end * inverse));
          out.push_back(makePair(other, j, start, end));
        }
      }
    }
  };
  const std::deque<MeshIntersectPair> both =
      run(mesh.getNumTriangles(), other.getNumTriangles(), progress, search);
  result.clear();
  otherResult.clear();
  // Afterwards result[n] and otherResult[n] are the two sides of the same crossing.
  for (std::size_t k = 0; k < both.size(); k += 2) {
    result.push_back(both[k]);
    otherResult.push_back(both[k + 1]);
  }
  debugChannel().print("meshIntersect: triangles1(%d) triangles2(%d)\n    %d intersections, %f s\n",
                       mesh.getNumTriangles(), other.getNumTriangles(), int(result.size()),
                       watch.stop());
}

}  // namespace krGeom
