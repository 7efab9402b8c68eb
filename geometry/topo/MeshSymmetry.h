#pragma once

#include <memory>

#include "kr/unordered_map.h"
#include "krGeom/TopoMesh.h"
#include "krLinear/Line.h"

// Makes meshes the same on both sides of a plane. What lies below it goes first, with all faces
// that reach there. Quads then join every boundary to its image; along edges in the plane they have
// no area. The mesh gets one notice.
namespace krGeom {

// mirrorMap gets the image of every vertex and face that stays.
void makeSymmetric(TopoMesh& mesh, const krLinear::Plane& plane,
                   kr::unordered_map<TopoMeshEntity, TopoMeshEntity>& mirrorMap);
void makeSymmetric(TopoMesh& mesh, const krLinear::Plane& plane);

// Mirrors only the faces along the boundary and those next to them, and leaves the new half-edges
// without twins. removedVertices gets those that went; they serve for comparing only.
void makeSymmetricable(TopoMesh& mesh, const krLinear::Plane& plane,
                       kr::unordered_set<TopoMeshVertex>& removedVertices);
void makeSymmetricable(TopoMesh& mesh, const krLinear::Plane& plane);

// A copy made symmetric, to which mirrorMap belongs. Null when the plane is not valid.
std::unique_ptr<TopoMesh> computeSymmetricCopy(
    const TopoMesh& mesh, const krLinear::Plane& plane,
    kr::unordered_map<TopoMeshEntity, TopoMeshEntity>& mirrorMap);

}  // namespace krGeom
