#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krOS/Filename.h"

// A plain text format for points and polygons: the numbers of both, then three coordinates for each
// point, then for each polygon the number of its corners and these, counted from 0. Writing keeps
// nothing else of a mesh. All return false when the file cannot be written whole or not be read; a
// broken file leaves the mesh as it was.
namespace krGeom {

bool meshWrite(const CompactMesh& mesh, const krOS::Filename& file);
bool meshRead(CompactMesh& mesh, const krOS::Filename& file);  // polygons become triangles

bool meshWrite(TopoMesh& mesh, const krOS::Filename& file);
bool meshRead(TopoMesh& mesh, const krOS::Filename& file);  // adds to the mesh

}  // namespace krGeom
