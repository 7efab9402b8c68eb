#pragma once

#include "kr/list.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krGeom/adjacency.h"
#include "krOS/Filename.h"
#include "krUtil/Error.h"
#include "krUtil/values.h"

// Wavefront OBJ files. Numbers have the fewest digits that read back as the same number.
namespace krGeom {

// Positions, normals, texture coordinates and triangles. False when the file cannot be written
// whole, and for a mesh that has polygons but no triangles: call meshTriangulate first.
bool meshWriteObj(const CompactMesh& mesh, const krOS::Filename& file);
// Positions and faces. Also false when a face has a vertex of another mesh.
bool meshWriteObj(const TopoMesh& mesh, const krOS::Filename& file);
// Each subset's triangles with a material of the colour at the same place in the list. The
// materials go into a file beside the other one, with the ending "mtl".
bool meshWriteObj(const CompactMesh& mesh, const kr::list<kr::Reference<MeshSubset>>& subsets,
                  const kr::list<krUtil::Color>& colors, const krOS::Filename& file);

// Reads positions and faces; a face that names a missing position is left out. A file that cannot
// be read, or is no such file, leaves the mesh as it was, and `reason` says what is wrong.
//
// A CompactMesh holds floats: scans in national coordinates (5,400,000 m) come in steps of half a
// metre. Read them into a TopoMesh, which holds doubles, and move it to the origin before
// meshConvertRep.
//
// Replaces the mesh by triangles or, if there is any larger face, by polygons only. Call
// meshTriangulate next: most functions on meshes see triangles alone.
bool meshReadObj(CompactMesh& mesh, const krOS::Filename& file, krUtil::Error* reason = nullptr);
// Adds to the mesh.
bool meshReadObj(TopoMesh& mesh, const krOS::Filename& file, krUtil::Error* reason = nullptr);

}  // namespace krGeom
