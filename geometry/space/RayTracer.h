#pragma once

#include <memory>
#include <span>

#include "geometry/space/OctreeIterators.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Rays through the triangles of a mesh, sorted into the leaves of an octree. Mesh, octree and lists
// must stay as they are. A tracer serves one thread. Making one copies the triangles, so make
// copies of the first for other threads: they share what it holds.
namespace krGeom {

template <>
struct OctreeShape<QuadRay> {
  static bool meets(const BoundingBox& box, const QuadRay& rays) { return rays.crossing(box); }
  static krLinear::Vector direction(const QuadRay&) { return krLinear::Vector::xAxis; }
};

// The leaves that a ray of the packet crosses before its nearest hit. Boxes are tested when the
// walk comes to their parent, against what the packet has hit by then.
class OctreeQuadRayIntersectIt : public OctreeShapeIterator<QuadRay> {
 public:
  explicit OctreeQuadRayIntersectIt(const Octree& octree) : OctreeShapeIterator(octree) {}
  OctreeQuadRayIntersectIt(const Octree& octree, QuadRay& rays) : OctreeShapeIterator(octree) {
    reset(rays, false);
  }
  // From front to back by the mean direction, or always in the same order.
  void reset(QuadRay& rays, bool byDirection) {
    OctreeShapeIterator::reset(
        rays, byDirection ? krLinear::Vector(rays.meanDirection()) : krLinear::Vector::xAxis);
  }
};

// Copies of the triangles in each leaf, side by side: tracers would otherwise mostly wait for
// corners from all over the mesh. Some 40 bytes for each triangle in each leaf.
class LeafTriangles {
 public:
  using Floats = float __attribute__((vector_size(32)));
  struct Block {  // eight triangles; places left over are not a number, which nothing hits
    krLinear::BasicVector<Floats> a, e1, e2;  // the first corner and the edges to the others
  };

  LeafTriangles(const OctreeTris& tris, const CompactMesh& mesh);

  std::span<const Block> blocks(int leaf) const {
    return {m_blocks.data() + m_starts[leaf], m_blocks.data() + m_starts[leaf + 1]};
  }

 private:
  Array<int> m_starts;
  kr::vector<Block> m_blocks;
};

// What tracers have in common.
template <class Cell>
class OctreeTracer {
 public:
  OctreeTracer(const Octree& octree, const OctreeTris& tris, const CompactMesh* mesh)
      : m_octree(octree),
        m_tris(tris),
        m_vertices(mesh->getVertices()),
        m_triangles(mesh->getTriangles()),
        m_leaves(std::make_shared<LeafTriangles>(tris, *mesh)),
        m_stack(8 * octree.numLevels() + 1) {}

 protected:
  bool isEmptyLeaf(const OctreeIterator& cell) const {
    return cell.isLeaf() && m_leaves->blocks(cell.voxel()).empty();
  }

  const Octree& m_octree;
  const OctreeTris& m_tris;
  const MeshVertex* m_vertices;
  const MeshTriangle* m_triangles;
  std::shared_ptr<const LeafTriangles> m_leaves;
  kr::vector<Cell> m_stack;
  int m_size = 0;
};

struct QuadRayCell {
  __m128 near, far;  // between which each ray is in the cell
  OctreeIterator cell;
};

class QuadRayTracer : private OctreeTracer<QuadRayCell> {
 public:
  using OctreeTracer::OctreeTracer;

  void intersect(QuadRay& rays);  // which keep the results

 private:
  void intersectLeaf(int voxel, int crossing, QuadRay& rays);
  void pushChildren(const QuadRayCell& parent, const QuadRay& rays, int nearest);
};

struct RayCell {
  OctreeIterator cell;
  float near, far;  // between which the ray is in the cell
};

class RayTracer : private OctreeTracer<RayCell> {
 public:
  using OctreeTracer::OctreeTracer;

  // Otherwise any hit will do, which is faster.
  void setFindNearestHit(bool nearest) { m_findNearestHit = nearest; }

  // Whether the ray hits a triangle beyond krLinear::epsilonTolFlt.
  bool intersect(const krLinear::PointFlt& origin, const krLinear::Vector& direction);
  // Of the nearest hit, in units of the direction's length; the largest float when none was found
  // or looked for.
  double intersectionDist() const { return m_distance; }

 private:
  bool intersectLeaf(int voxel, const Ray& ray);
  void pushChildren(const RayCell& parent, const Ray& ray, int nearest);

  double m_distance = FLT_MAX;
  bool m_findNearestHit = false;
};

}  // namespace krGeom
