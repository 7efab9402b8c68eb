#pragma once

#include "kr/list.h"
#include "kr/map.h"
#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

namespace krGeom {

// Makes `result` one mesh out of all placed ones, one after the other: their triangles, and their
// strips and fans if each mesh has some. It carries the named channels, or those that all have.
// Positions are a channel, too, and are all (0, 0, 0) unless PointMesh::VerticesName is named.
// The triangles and normals of a mesh with its flip set are turned over. Normals aren't made unit
// length again: those of a mesh that is placed at twice its size are half as long. An empty list
// changes nothing. Placements without a mesh are passed over, and a mesh without vertices takes no
// channel, strip or fan from the others.
void meshConcatenate(CompactMesh& result, const kr::list<MeshPlacement>& placements,
                     const kr::set<krString::CString>* channels, const kr::vector<bool>* flips);

// Which placements mirror their mesh.
void testDeterminants(const kr::list<MeshPlacement>& placements, kr::vector<bool>& flips);

}  // namespace krGeom
