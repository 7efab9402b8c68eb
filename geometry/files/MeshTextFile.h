#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/TopoMesh.h"
#include "krOS/Filename.h"

// A plain text format for points and polygons: the numbers of both, then three coordinates for each
// point, then for each polygon the number of its corners and these, counted from 0. Writing keeps
// nothing else of a mesh. A file that cannot be read, or is broken, leaves the mesh as it was.
namespace krGeom {

void meshWrite(const CompactMesh& mesh, const krOS::Filename& file);
void meshRead(CompactMesh& mesh, const krOS::Filename& file);  // polygons become triangles

void meshWrite(TopoMesh& mesh, const krOS::Filename& file);
void meshRead(TopoMesh& mesh, const krOS::Filename& file);  // adds to the mesh

}  // namespace krGeom
