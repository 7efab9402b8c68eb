#pragma once

#include "kr/pair.h"
#include "krGeom/CompactMesh.h"
#include "krUtil/BitField.h"

// Reshapes the many meshes of a geometry into few of bounded size, for drawing. A mesh that stays
// alone is passed on, not copied, and the inputs may gain triangles, strips and an ST channel.
namespace krSupport {

using CompactMeshes = kr::vector<kr::Reference<krGeom::CompactMesh>>;
// Where the parts of a merged mesh came from: (first primitive, id of the input), in order.
using PrimitiveMap = kr::vector<kr::pair<int, int>>;

// Lists the triangles once more, as strips. A mesh with strips or fans stays as it is.
void stripify(krGeom::CompactMesh& mesh);

// Appends merged meshes, each with its map: first the inputs without strips and fans, as triangles,
// then the others, as strips and fans only. Inputs merge only with those that have normals, texture
// coordinates and colours where they do. `ids` names the inputs.
void meshConcatenate(const kr::vector<int>& ids, const CompactMeshes& meshes,
                     CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps);

// Merges small meshes, in order, and splits large ones, so that none has more than `maxVertices`.
// The ids are the indices of the inputs. Those that are marked as deleted or have no surface are
// left out. False, with empty outputs, if nothing is left, or if a single input is small enough.
bool optimizeForRender(const CompactMeshes& meshes, const krUtil::BitFieldAuto& deleted,
                       int maxVertices, CompactMeshes& outMeshes, kr::vector<PrimitiveMap>& outMaps,
                       bool makeStrips);

}  // namespace krSupport
