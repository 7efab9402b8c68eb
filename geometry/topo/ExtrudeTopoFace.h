#pragma once

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/Matrix.h"

namespace krGeom {

// Moves a copy of the face by the matrix, joins its outline to the old one with quads and returns
// it. The old face goes if it had neighbours; if not it closes the solid from below, and the new
// one is turned over. Sends one notice.
TopoMeshFace extrudeFace(TopoMesh& mesh, TopoMeshFace face, const krLinear::AffineMatrix& matrix);

// Finds the part of a region that hangs together with its first face, and adds the edges around
// that part in the order in which they follow each other: the loop that the search meets first, and
// none for a closed surface. Whether the part is the whole region.
bool expandRegion(TopoMesh& mesh, const kr::unordered_set<TopoMeshFace>& region,
                  kr::unordered_set<TopoMeshFace>& part, kr::vector<TopoMeshEdge>& boundary);

// Extrudes several faces at once, with quads only around the whole region. The mesh must outlive
// this.
class ExtrudeTopoFace {
 public:
  explicit ExtrudeTopoFace(TopoMesh& mesh) : m_mesh(mesh) {}

  // The region is emptied when its faces had neighbours and so are deleted. A region without a
  // boundary stays as it is, and there are no new faces.
  void operator()(kr::unordered_set<TopoMeshFace>& region,
                  kr::unordered_set<TopoMeshFace>& newFaces, const krLinear::AffineMatrix& matrix);

 private:
  TopoMesh& m_mesh;
};

}  // namespace krGeom
