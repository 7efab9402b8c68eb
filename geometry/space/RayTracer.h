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

// The octree as tracers want it. Of each cell only the box around its share of the triangles is
// kept, the eight of one parent side by side. Leaves hold copies of their triangles, eight side by
// side: tracers would otherwise mostly wait for corners from all over the mesh. Some 50 bytes for
// each triangle in each leaf.
class TriangleCells {
 public:
  using Floats = float __attribute__((vector_size(32)));
  struct Block {  // places left over are not a number, which nothing hits
    krLinear::BasicVector<Floats> a, e1, e2;  // the first corner and the edges to the others
  };
  struct Pending {  // a cell that a walk has still to visit
    int cell;
    float near;
  };

  TriangleCells(const Octree& octree, const OctreeTris& tris, const CompactMesh& mesh);

  std::span<const Block> blocks(int leaf) const {
    return {m_blocks.data() + m_starts[leaf], m_blocks.data() + m_starts[leaf + 1]};
  }

  // Calls visit(leaf) for those that the ray meets within its reach, about from front to back. It
  // returns the reach from then on, a negative one to end the walk.
  template <class Visit>
  void walk(const krLinear::PointFlt& origin, const krLinear::VectorFlt& inverse, float reach,
            Pending* stack, const Visit& visit) const;

 private:
  struct Node {
    Floats planes[6];  // the three lower ones first
    int cells[8];      // the number of a node, or the complement of that of a leaf
  };
  struct Cell {
    int number;
    BoundingBox box;  // invalid without triangles
  };

  void copyTriangles(const OctreeTris& tris, const CompactMesh& mesh);
  Cell addCell(const OctreeIterator& cell, const OctreeTris& tris, const CompactMesh& mesh);

  Array<int> m_starts;
  kr::vector<Block> m_blocks;
  kr::vector<Node> m_nodes;
  Cell m_root;
};

// What tracers have in common.
class OctreeTracer {
 public:
  OctreeTracer(const Octree& octree, const OctreeTris& tris, const CompactMesh* mesh)
      : m_tris(tris),
        m_vertices(mesh->getVertices()),
        m_triangles(mesh->getTriangles()),
        m_cells(std::make_shared<TriangleCells>(octree, tris, *mesh)),
        m_stack(8 * octree.numLevels() + 1) {}

 protected:
  const OctreeTris& m_tris;
  const MeshVertex* m_vertices;
  const MeshTriangle* m_triangles;
  std::shared_ptr<const TriangleCells> m_cells;
  kr::vector<TriangleCells::Pending> m_stack;
};

class QuadRayTracer : private OctreeTracer {
 public:
  using OctreeTracer::OctreeTracer;

  void intersect(QuadRay& rays);  // which keep the results

 private:
  void intersectLeaf(int voxel, int ray, QuadRay& rays);
};

class RayTracer : private OctreeTracer {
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

  double m_distance = FLT_MAX;
  bool m_findNearestHit = false;
};

}  // namespace krGeom
