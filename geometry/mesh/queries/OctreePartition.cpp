// All triangles go down the tree together, each with a bit for every child that its box meets, so
// that no cell is visited twice. Blocks of triangles are handed to the threads, and their results
// joined in order.

#include "geometry/mesh/queries/OctreePartition.h"

#include <array>
#include <bit>
#include <numeric>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/space/OctreeIterators.h"
#include "krOS/StopWatch.h"
#include "krUtil/blocks.h"

namespace krGeom {
namespace {

// Without jumps, unlike BoundingBox::contains.
bool holds(const BoundingBox& leaf, const BoundingBox& box) {
  return (leaf.min[0] <= box.min[0]) & (leaf.min[1] <= box.min[1]) & (leaf.min[2] <= box.min[2]) &
         (leaf.max[0] >= box.max[0]) & (leaf.max[1] >= box.max[1]) & (leaf.max[2] >= box.max[2]);
}

// What was found for some of the elements: those of each leaf, leaf after leaf.
struct Part {
  struct Run {
    int leaf, begin, end;
  };
  Array<Run> runs;
  Array<int> elements;
  int numFitting = 0;  // elements that lie in one leaf
};

// Brings elements down through the cells to all leaves that they meet.
template <class Meets>
class Distributor {
 public:
  // The boxes are those of the elements from `first` on.
  Distributor(const Array<BoundingBox>& boxes, int first, const Meets& meets, Part& out)
      : m_boxes(boxes.data()),
        m_first(first),
        m_meets(meets),
        m_out(out),
        m_elements(boxes.size()),
        m_children(boxes.size()) {
    std::iota(m_elements.begin(), m_elements.end(), first);
  }

  void run(const Octree& octree) { visit(octree.getRoot(), 0, m_elements.size()); }

 private:
  const BoundingBox& boxOf(int element) const { return m_boxes[element - m_first]; }

  // A child's list stands behind that of the cell while the child is visited.
  void visit(const OctreeIterator& cell, int begin, int end) {
    if (begin == end) return;
    if (cell.isLeaf()) return visitLeaf(cell, begin, end);
    OctreeIterator lowest = cell;
    lowest.descend(0);
    int used = 0;
    for (int i = begin; i < end; ++i) {
      const int element = m_elements[i], children = childrenBeside(lowest.max, boxOf(element));
      // Long ones are often nowhere near, though their boxes are.
      const bool isAway = std::popcount(unsigned(children)) >= 4 && !m_meets(cell, element);
      used |= m_children[i] = isAway ? 0 : children;
    }
    if (m_elements.size() < 2 * end - begin) {
      m_elements.resize(2 * end - begin);
      m_children.resize(2 * end - begin);
    }
    for (int child = 0; child < 8; ++child) {
      OctreeIterator part = cell;
      if (!(used >> child & 1) || !part.descend(child)) continue;
      int* last = m_elements.data() + end;
      for (int i = begin; i < end; ++i) {  // without a jump that nobody could predict
        *last = m_elements[i];
        last += m_children[i] >> child & 1;
      }
      visit(part, end, int(last - m_elements.data()));
    }
  }

  void visitLeaf(const OctreeIterator& leaf, int begin, int end) {
    const int first = m_out.elements.size();
    for (int i = begin; i < end; ++i) {
      const int element = m_elements[i];
      const bool fits = holds(leaf, boxOf(element));
      if (!fits && !m_meets(leaf, element)) continue;
      m_out.numFitting += fits;
      m_out.elements.append(element);
    }
    if (m_out.elements.size() > first) {
      m_out.runs.append({leaf.voxel(), first, m_out.elements.size()});
    }
  }

  // A bit for each child of a cell, cut at the planes, that the box meets.
  static unsigned char childrenBeside(const float* planes, const BoundingBox& box) {
    static constexpr auto kChildren = [] {
      std::array<unsigned char, 64> children{};
      for (int sides = 0; sides < 64; ++sides) {  // three bits for lower halves, three for upper
        for (int child = 0; child < 8; ++child) {
          const bool meets = ((~child & 7 & ~sides) | (child & ~(sides >> 3))) == 0;
          children[sides] |= meets << child;
        }
      }
      return children;
    }();
    const auto sidesOf = [&](int axis) {
      return (box.min[axis] <= planes[axis]) << axis | (box.max[axis] >= planes[axis])
                                                           << (axis + 3);
    };
    return kChildren[sidesOf(0) | sidesOf(1) | sidesOf(2)];
  }

  const BoundingBox* m_boxes;
  int m_first;
  const Meets& m_meets;
  Part& m_out;
  Array<int> m_elements;
  Array<unsigned char> m_children;  // of the cell that the element was brought to
};

// The elements of each leaf, ascending.
ArrayOfSets join(const kr::vector<Part>& parts, int numLeaves) {
  int size = 0;
  for (const Part& part : parts) size += part.elements.size();
  ArrayOfSets sets(numLeaves, size);
  Array<int> next(numLeaves + 1);
  for (const Part& part : parts) {
    for (const Part::Run& run : part.runs) next[run.leaf + 1] += run.end - run.begin;
  }
  for (int leaf = 0; leaf < numLeaves; ++leaf) {
    sets.starts()[leaf + 1] = next[leaf + 1] += next[leaf];
  }
  for (const Part& part : parts) {
    for (const Part::Run& run : part.runs) {
      std::copy(part.elements.begin() + run.begin, part.elements.begin() + run.end,
                sets.data() + next[run.leaf]);
      next[run.leaf] += run.end - run.begin;
    }
  }
  return sets;
}

template <class GetBox, class Meets>
ArrayOfSets partition(const char* message, int numElements, const Octree& octree,
                      const GetBox& getBox, const Meets& meets) {
  constexpr int kBlock = 200000;
  krOS::StopWatch watch;
  watch.start();
  kr::vector<Part> parts(krUtil::numBlocks(numElements, kBlock));
  krUtil::forEachBlock(numElements, kBlock, [&](int block, int begin, int end) {
    Array<BoundingBox> boxes(end - begin);
    for (int i = begin; i < end; ++i) boxes[i - begin] = getBox(i);
    Distributor(boxes, begin, meets, parts[block]).run(octree);
  });
  ArrayOfSets sets = join(parts, octree.numVoxels());

  const double seconds = watch.stop(), n = numElements;
  int numFitting = 0;
  for (const Part& part : parts) numFitting += part.numFitting;
  debugChannel().print(message, numElements, octree.numVoxels(), seconds, numFitting / n,
                       sets.starts()[sets.size()] / n, n / seconds);
  return sets;
}

}  // namespace

void computeOctreeTris(const CompactMesh& mesh, const Octree& octree, OctreeTris& result) {
  if (octree.numVoxels() < 1) return;
  const MeshVertex* vertices = mesh.getVertices();
  const MeshTriangle* triangles = mesh.getTriangles();
  ArrayOfSets sets = partition(
      "OctreeTris:  Partitioned %d triangles into %d voxels in %.3f seconds.\n"
      "             (%.2f coherence, %.2f voxels/tri, %.0f tri/sec)\n",
      mesh.getNumTriangles(), octree,
      [&](int t) {
        BoundingBox box{krLinear::PointFlt(NAN, NAN, NAN)};  // meets no leaf and fits into none
        if (hasCorners(mesh, triangles[t])) meshTriBoundingBox(vertices, triangles[t], box);
        return box;
      },
      [&](const BoundingBox& leaf, int t) {
        const auto [a, b, c] = triangles[t].vertices;
        return hasCorners(mesh, triangles[t]) &&
               intersects(leaf, &vertices[a].x, &vertices[b].x, &vertices[c].x);
      });
  OctreeTris(sets).swap(result);
}

void meshOctreeLines(const CompactMesh& mesh, const Octree& octree, OctreeLines& lines) {
  if (octree.numVoxels() < 1) return;
  const MeshVertex* vertices = mesh.getVertices();
  const MeshLine* all = mesh.getLines();
  ArrayOfSets sets = partition(
      "OctreeLines:  Partitioned %d lines into %d voxels in %.3f seconds.\n"
      "             (%.2f coherence, %.2f duplication, %.0f tri/sec)\n",
      mesh.getNumLines(), octree,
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
