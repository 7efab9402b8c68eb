#pragma once

#include "krGeom/CompactMesh.h"
#include "modeldefn/toponet/core/Topology.h"
#include "tessellation/TessellationProperties.h"

// Quick meshes for showing a face while it is edited.
namespace krModeling::CNetTopo {

// Triangles between the points of its edges, whatever its surface; in time cubic in their number.
// Edges without a curve add no points. Never null.
kr::Reference<krGeom::CompactMesh> fillFace(Face face,
                                            const krTess::TessellationProperties& properties);

// A line strip along an iso curve of the face's surface, from its first crossing of the boundary to
// its last. Its channel "T" runs from 0 to 1 across the face's parameter box, in v for direction 0
// and else in u. Null when the curve doesn't lie across the face.
kr::Reference<krGeom::CompactMesh> tessellateFaceIsoparm(Face face, const nq_spline* curve,
                                                         int direction, double chordalDeviation,
                                                         double normalToleranceDegrees);

}  // namespace krModeling::CNetTopo
