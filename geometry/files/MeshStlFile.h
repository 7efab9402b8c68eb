#pragma once

#include "krGeom/CompactMesh.h"
#include "krOS/Filename.h"
#include "krUtil/Error.h"

namespace krGeom {

// Replaces the mesh by the triangles of an STL file, text or binary, of all its solids. Corners at
// the same place become one vertex. In national coordinates these are all within half a metre, as
// meshes hold floats, so have scans moved to the origin before they are written. A broken file
// leaves the mesh as it was, and `reason` says what is wrong.
bool meshReadSTL(CompactMesh& mesh, const krOS::Filename& file, krUtil::Error* reason = nullptr);

// False when the file cannot be written whole, and for a mesh that has polygons but no triangles:
// call meshTriangulate first.
bool meshWriteAsciiSTL(const CompactMesh& mesh, const krOS::Filename& file);
// Binary files are not written: always false.
bool meshWriteBinarySTL(const CompactMesh& mesh, const krOS::Filename& file);

}  // namespace krGeom
