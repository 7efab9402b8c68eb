// Only triangles in a common leaf of the octrees are compared, first by their boxes, eight numbers
// at a time. So the time is about that of the pairs whose boxes meet, and all threads share the
// leaves.

#include "geometry/mesh/queries/MeshIntersect.h"

#include <immintrin.h>

#include <algorithm>
#include <array>
#include <vector>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/elements/VisitMarks.h"
#include "geometry/space/OctreeIterators.h"
#include "geometry/space/TriangleTests.h"
#include "krOS/StopWatch.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {

using krLinear::AffineMatrix;
using krLinear::Point;

struct MeshIntersect::MeshIntersectImpl {
  const CompactMesh& mesh;
  const Octree& octree;
  const OctreeTris& tris;
  Array<BoundingBox> boxes;      // of the triangles; invalid for those without area
  ArrayOfSets leavesOfTriangle;  // made at the first search

  MeshIntersectImpl(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris)
      : mesh(mesh), octree(octree), tris(tris), boxes(mesh.getNumTriangles()) {
    meshTriBoundingBoxes(mesh.getVertices(), mesh.getTriangles(), boxes.size(), boxes.data());
    for (int t = 0; t < boxes.size(); ++t) {  // thousands of them may lie in one leaf
      if (!trueTriNormal(mesh.getVerticesRaw(), mesh.getTriangles()[t]).isValid()) {
        boxes[t].setInvalid();
      }
    }
  }
  void findLeaves() {
    if (leavesOfTriangle.size() > 0) return;
    Array<int> pairs;
    for (int leaf = 0; leaf < tris.numVoxels(); ++leaf) {
      for (int i = 0; i < tris.numTris(leaf); ++i) {
        pairs.append(tris.firstTri(leaf)[i]);
        pairs.append(leaf);
      }
    }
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

MeshIntersectPair makePair(const CompactMesh& mesh, int triangle, const Point& start,
                           const Point& end) {
  const float* vertices = mesh.getVerticesRaw();
  const int* triangles = mesh.getTrianglesRaw();
  MeshIntersectPair pair;
  pair.start.triangle = pair.end.triangle = triangle;  // known even if the weights are not
  pair.start.setFromPoint(triangle, vertices, triangles, start);
  pair.end.setFromPoint(triangle, vertices, triangles, end);
  return pair;
}

// A triangle of a leaf, laid out so that few instructions compare two of them.
struct Item {
  float box[8];    // the lowest corner, then the highest one negated, then zeros
  int corners[4];  // and the triangle's own number

  Item(const BoundingBox& b, const MeshTriangle& t, int triangle)
      : box{b.min[0], b.min[1], b.min[2], -b.max[0], -b.max[1], -b.max[2]},
        corners{t[0], t[1], t[2], triangle} {}
  int triangle() const { return corners[3]; }
};

// Tells which triangles one may cross: their boxes meet, and they have no corner in common. Without
// jumps, since both happen again and again in a leaf.
class MayCross {
 public:
  explicit MayCross(const Item& a)
      : m_box(_mm256_setr_ps(-a.box[3], -a.box[4], -a.box[5], -a.box[0], -a.box[1], -a.box[2], 0,
                             0)) {
    for (int i = 0; i < 3; ++i) {
      m_corners[i] = _mm_setr_epi32(a.corners[i], a.corners[(i + 1) % 3], a.corners[(i + 2) % 3],
                                    a.triangle());
    }
  }
  bool operator()(const Item& b) const {
    const __m256 apart = _mm256_cmp_ps(_mm256_loadu_ps(b.box), m_box, _CMP_NLE_UQ);
    const __m128i corners = _mm_loadu_si128(reinterpret_cast<const __m128i*>(b.corners));
    const __m128i common = _mm_cmpeq_epi32(corners, m_corners[0]) |
                           _mm_cmpeq_epi32(corners, m_corners[1]) |
                           _mm_cmpeq_epi32(corners, m_corners[2]);
    return (_mm256_movemask_ps(apart) | _mm_movemask_epi8(common)) == 0;
  }

 private:
  __m256 m_box;
  __m128i m_corners[3];  // turned, so that each corner meets each
};

// The lowest element that both sets hold; there must be one. They ascend.
int firstCommon(const ArrayOfSets& sets, int a, int b) {
  const int *p = sets.getSet(a), *q = sets.getSet(b);
  while (*p != *q) ++(*p < *q ? p : q);
  return *p;
}

// By the first triangle of each crossing, then by the second.
void sortPairs(std::deque<MeshIntersectPair>& pairs) {
  using Crossing = std::array<MeshIntersectPair, 2>;
  std::vector<Crossing> crossings;
  for (std::size_t k = 0; k < pairs.size(); k += 2) crossings.push_back({pairs[k], pairs[k + 1]});
  std::sort(crossings.begin(), crossings.end(), [](const Crossing& a, const Crossing& b) {
    const int difference = a[0].start.triangle - b[0].start.triangle;
    return difference ? difference < 0 : a[1].start.triangle < b[1].start.triangle;
  });
  for (std::size_t k = 0; k < pairs.size(); ++k) pairs[k] = crossings[k / 2][k % 2];
}

// Calls search(i, seen, results) for n triangles or leaves. `seen` has marks for numOthers things,
// none of them set. The results come in the order of the n, whichever thread has found them.
template <class Search>
class IntersectAlg : public krUtil::ThreadedChunkAlg {
 public:
  IntersectAlg(int n, int numOthers, const Search& search)
      : m_n(n), m_numOthers(numOthers), m_search(search), m_results(getNumChunks()) {}

  void initialize(int numThreads) override { m_seen.setSize(numThreads); }
  void executeChunk(int chunk, int thread, int) override {
    if (cancelled(thread)) return;
    VisitMarks& seen = m_seen[thread];
    if (seen.size() != m_numOthers) seen = VisitMarks(m_numOthers);
    const int end = getEndIndex(chunk, getNumChunks(), m_n);
    for (int i = getBeginIndex(chunk, getNumChunks(), m_n); i < end; ++i) {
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

// Compares all triangles of each leaf. Those that lie in several leaves together are looked at in
// the first one only.
void MeshIntersect::selfIntersect(krUtil::Progress& progress,
                                  std::deque<MeshIntersectPair>& result) {
  krOS::StopWatch watch;
  watch.start();
  m_impl->findLeaves();
  const CompactMesh& mesh = m_impl->mesh;
  const MeshPlaces places(mesh);
  const auto search = [&](int leaf, VisitMarks&, std::deque<MeshIntersectPair>& out) {
    const int* tris = m_impl->tris.firstTri(leaf);
    std::vector<Item> items;  // side by side, which makes up for the copying
    items.reserve(m_impl->tris.numTris(leaf));
    for (int k = 0; k < m_impl->tris.numTris(leaf); ++k) {
      const BoundingBox& box = m_impl->boxes[tris[k]];
      if (box.isValid()) items.push_back({box, places(mesh.getTriangles()[tris[k]]), tris[k]});
    }
    for (std::size_t k = 1; k < items.size(); ++k) {
      const MayCross mayCross(items[k]);
      for (std::size_t l = 0; l < k; ++l) {
        if (!mayCross(items[l])) continue;
        const int i = items[k].triangle(), j = items[l].triangle();
        if (firstCommon(m_impl->leavesOfTriangle, i, j) != leaf) continue;
        const Corners a(mesh, i), b(mesh, j);
        Point start, end;
        if (!krGeom::intersect(a.p[0], a.p[1], a.p[2], b.p[0], b.p[1], b.p[2], start, end)) {
          continue;
        }
        out.push_back(makePair(mesh, i, start, end));
        out.push_back(makePair(mesh, j, start, end));
      }
    }
  };
  std::deque<MeshIntersectPair> found = run(m_impl->tris.numVoxels(), 0, progress, search);
  sortPairs(found);
  result.swap(found);
  debugChannel().print(
      "krGeom::meshSelfIntersect: %d triangles\n    %d tri/tri intersections\n    %f s\n",
      mesh.getNumTriangles(), int(result.size()), watch.stop());
}

void MeshIntersect::intersect(const CompactMesh& other, const Octree& otherOctree,
                              const OctreeTris& otherTris, const AffineMatrix& matrix,
                              krUtil::Progress& progress, std::deque<MeshIntersectPair>& result,
                              std::deque<MeshIntersectPair>& otherResult) {
  BoundingBox root = m_impl->octree.getRoot();
  root.transform(matrix);
  if (!root.intersects(otherOctree.getRoot())) {
    debugChannel().print("krGeom::meshIntersect: bboxes don't overlap\n");
    return;
  }
  krOS::StopWatch watch;
  watch.start();
  m_impl->findLeaves();
  const CompactMesh& mesh = m_impl->mesh;
  const AffineMatrix inverse = matrix.inverse();
  const ArrayOfSets leafPairs = findLeafPairs(m_impl->octree, otherOctree, matrix);
  Array<BoundingBox> otherBoxes(other.getNumTriangles());
  meshTriBoundingBoxes(other.getVertices(), other.getTriangles(), otherBoxes.size(),
                       otherBoxes.data());

  const auto search = [&](int i, VisitMarks& seen, std::deque<MeshIntersectPair>& out) {
    if (!m_impl->boxes[i].isValid()) return;
    Corners a(mesh, i);
    for (Point& p : a.p) p = p * matrix;
    BoundingBox box(a.p[0]);
    for (const Point& p : a.p) box.extend(BoundingBox(p));
    const int* leaves = m_impl->leavesOfTriangle.getSet(i);
    for (int k = 0; k < m_impl->leavesOfTriangle.getSetSize(i); ++k) {
      const int* otherLeaves = leafPairs.getSet(leaves[k]);
      for (int l = 0; l < leafPairs.getSetSize(leaves[k]); ++l) {
        const int* tris = otherTris.firstTri(otherLeaves[l]);
        for (int m = 0; m < otherTris.numTris(otherLeaves[l]); ++m) {
          const int j = tris[m];
          if (!box.intersects(otherBoxes[j]) || !seen.mark(j)) continue;
          const Corners b(other, j);
          Point start, end;
          if (!krGeom::intersect(a.p[0], a.p[1], a.p[2], b.p[0], b.p[1], b.p[2], start, end)) {
            continue;
          }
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
  for (std::size_t k = 0; k < both.size(); k += 2) {
    result.push_back(both[k]);
    otherResult.push_back(both[k + 1]);
  }
  debugChannel().print("meshIntersect: triangles1(%d) triangles2(%d)\n    %d intersections, %f s\n",
                       mesh.getNumTriangles(), other.getNumTriangles(), int(result.size()),
                       watch.stop());
}

}  // namespace krGeom
