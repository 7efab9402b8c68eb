#pragma once

#include <deque>
#include <memory>

#include "krGeom/CompactMesh.h"
#include "krGeom/MeshCoord.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// The segment in which a triangle meets another one.
struct MeshIntersectPair {
  MeshCoord start, end;
};

// Finds where triangles cross: those of one mesh, or of two. Whatever is given is referred to and
// must not change. A search that is cancelled leaves what it has found.
//
// Sides that only touch count, too. To find only parts that reach into each other, as among the
// boards of a cupboard, search meshes that are a little smaller.
class MeshIntersect {
 public:
  MeshIntersect(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris);

  // For each crossing the segment on the triangle with the higher number, then the one on the
  // other. Triangles with a corner at the same place are not looked at.
  void selfIntersect(krUtil::Progress& progress, std::deque<MeshIntersectPair>& result);

  // The matrix places this object's mesh in the frame of the other one. Entry k of both results
  // describes the same crossing. They stay as they are when not even the meshes' boxes meet.
  void intersect(const CompactMesh& other, const Octree& otherOctree, const OctreeTris& otherTris,
                 const krLinear::AffineMatrix& matrix, krUtil::Progress& progress,
                 std::deque<MeshIntersectPair>& result, std::deque<MeshIntersectPair>& otherResult);

 private:
  struct MeshIntersectImpl;
  std::shared_ptr<MeshIntersectImpl> m_impl;
};

}  // namespace krGeom
