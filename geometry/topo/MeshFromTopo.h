#pragma once

#include "geometry/topo/ArrayMap.h"
#include "kr/map.h"
#include "kr/unordered_map.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"

// New flat meshes made of a TopoMesh. Faces of more than three corners are split around their first
// one unless that folds, and the triangles of a face follow each other.
namespace krGeom {

// All vertices and faces, in their order. vertexIndex tells the new numbers.
kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh);
kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh,
                                          ArrayMap<TopoMeshVertex, int>& vertexIndex);

// Some faces with their vertices. They get normals when any are given, (0, 0, 1) where one is
// missing.
kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh,
                                          const kr::unordered_set<TopoMeshFace>& faces);
kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh,
                                          const kr::map<TopoMeshVertex, krLinear::Normal>& normals,
                                          const kr::unordered_set<TopoMeshFace>& faces);

// A line for each edge, with their vertices.
kr::Reference<CompactMesh> meshConvertRep(const TopoMesh& mesh,
                                          const kr::unordered_set<TopoMeshEdge>& edges);

// All faces as polygons, whose numbers faceOfPoly maps back. Null, and nothing changed, when one
// does not have four corners.
kr::Reference<CompactMesh> meshConvertRepQuad(const TopoMesh& mesh,
                                              kr::unordered_map<int, TopoMeshFace>& faceOfPoly,
                                              ArrayMap<TopoMeshVertex, int>& vertexIndex);

}  // namespace krGeom
