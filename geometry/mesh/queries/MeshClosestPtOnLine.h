#pragma once

#include <memory>

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// The point nearest to others on a line that runs along the edges of a mesh: one or more runs of
// vertices, each closed only if it ends with its first vertex. Two vertices in a row that no edge
// joins leave a gap. Queries may run on several threads.
class MeshClosestPtOnLine {
 public:
  MeshClosestPtOnLine(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                      const MeshSequence& line);

  // Lies on an edge. Not valid when the line has none.
  MeshCoord operator()(const krLinear::Point& p) const;

 private:
  struct MeshClosestPtOnLineImpl;
  std::shared_ptr<const MeshClosestPtOnLineImpl> m_impl;
};

}  // namespace krGeom
