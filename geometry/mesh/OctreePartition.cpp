/*
 * Finds the triangles or lines that meet each leaf of an octree. Both functions hand a shared
 * template two callbacks: one gives an element's bounding box for the search, the other tests the
 * element itself against a leaf. Pairs of leaf and element are gathered block by block, joined and
 * turned into sets by voxel number. Without voxels the result stays as it was.
 */
#include "geometry/mesh/OctreePartition.h"

#include <numeric>

#include "geometry/mesh/MeshTriangles.h"
#include "geometry/space/OctreeIterators.h"
#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

// Elements are visited in order, and neighbours in the mesh are mostly neighbours in space: one
// that fits into the leaf of the one before needs no search.
template <class GetBox, class Meets>
void partition(const char* message, int numElements, const Octree& octree, ArrayOfSets& sets,
               const GetBox& getBox, const Meets& meets) {
  constexpr int kBlock = 20000;
  krOS::StopWatch watch;
  watch.start();
  const int numBlocks = krUtil::numBlocks(numElements, kBlock);
  kr::vector<Array<int>> pairs(numBlocks);  // leaf and element, one after the other
  kr::vector<int> coherent(numBlocks);
  // A block writes only to its own entry of pairs and coherent and has its own iterators, so
  // blocks share nothing that changes.
  krUtil::forEachBlock(numElements, kBlock, [&](int block, int begin, int end) {
    Array<int> found;
    const auto add = [&](const OctreeIterator& leaf, int element) {
      found.append(leaf.voxel());
      found.append(element);
    };
    OctreeBBoxIntersectIt it(octree);
    OctreeIterator current;
    for (int i = begin; i < end; ++i) {
      const BoundingBox box = getBox(i);
      if (current.contains(box)) {
        add(current, i);
        ++coherent[block];
        continue;
      }
      for (it.reset(box); it.valid(); it.next()) {
        // Remembered even if the element misses this leaf, for the next element to try first.
        current = it.get();
        // The box may reach leaves that the element misses: a line from (0, 0, 0) to (4, 4, 0) has
        // a box that touches the leaf from (3, 0, 0) to (4, 1, 1). A box inside the leaf needs no
        // such test.
        if (current.contains(box) || meets(current, i)) add(current, i);
      }
    }
    pairs[block].swap(found);
  });

  const auto size = [](int n, const Array<int>& part) { return n + part.size(); };
  Array<int> all(std::accumulate(pairs.begin(), pairs.end(), 0, size));
  int* out = all.data();
  for (const Array<int>& part : pairs) out = std::copy(part.begin(), part.end(), out);
  // Each pair takes two numbers, so six numbers are three pairs.
  const int numPairs = all.size() / 2;
  sets.assignFromPairs(octree.numVoxels(), numPairs, all.data());
  const double seconds = watch.stop(), n = numElements;
  // Coherence is the share of elements that needed no search: 80 of 100 print as 0.80.
  debugChannel().print(message, numElements, octree.numVoxels(), seconds,
                       std::accumulate(coherent.begin(), coherent.end(), 0) / n, numPairs / n,
                       n / seconds);
}

}  // namespace

void computeOctreeTris(const CompactMesh& mesh, const Octree& octree, OctreeTris& result) {
  if (octree.numVoxels() < 1) return;
  const MeshVertex* vertices = mesh.getVertices();
  const MeshTriangle* triangles = mesh.getTriangles();
  ArrayOfSets sets;
  partition(
      "OctreeTris:  Partitioned %d triangles into %d voxels in %.3f seconds.\n"
      "             (%.2f coherence, %.2f voxels/tri, %.0f tri/sec)\n",
      mesh.getNumTriangles(), octree, sets,
      [=](int t) {
        BoundingBox box;
        meshTriBoundingBox(vertices, triangles[t], box);
        return box;
      },
      [=](const BoundingBox& leaf, int t) {
        const auto [a, b, c] = triangles[t].vertices;
        // Each corner is passed as the address of its x, so y and z have to follow it directly in
        // MeshVertex.
        return intersects(leaf, &vertices[a].x, &vertices[b].x, &vertices[c].x);
      });
  OctreeTris(sets).swap(result);
}

void meshOctreeLines(const CompactMesh& mesh, const Octree& octree, OctreeLines& lines) {
  if (octree.numVoxels() < 1) return;
  const MeshVertex* vertices = mesh.getVertices();
  const MeshLine* all = mesh.getLines();
  ArrayOfSets sets;
  partition(
      "OctreeLines:  Partitioned %d lines into %d voxels in %.3f seconds.\n"
      "             (%.2f coherence, %.2f duplication, %.0f tri/sec)\n",
      mesh.getNumLines(), octree, sets,
      [=](int i) {
        BoundingBox box{krLinear::PointFlt(vertices[all[i][0]])};
        box.extend(krLinear::PointFlt(vertices[all[i][1]]));
        return box;
      },
      [=](const BoundingBox& leaf, int i) {
        return intersects(leaf, &vertices[all[i][0]].x, &vertices[all[i][1]].x);
      });
  OctreeLines(sets).swap(lines);
}

}  // namespace krGeom
