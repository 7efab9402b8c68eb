#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Lists the triangles of a mesh once more, as strips. The mesh and its adjacency are referred to.
class MeshTriStrip {
 public:
  MeshTriStrip(CompactMesh& mesh, const MeshAdjTris& adjacency)
      : m_mesh(mesh), m_adjacency(adjacency) {}

  // Replaces the strips and fans. No strip gets more points than this, at least 3. Joined, they
  // make one strip with triangles without area in between.
  void computeStrips(int maxPoints, bool joinStrips);

 private:
  CompactMesh& m_mesh;
  const MeshAdjTris& m_adjacency;
};

}  // namespace krGeom
