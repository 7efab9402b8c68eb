#pragma once

#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Copies of parts of a mesh, which stays as it is.
namespace krGeom {

// Makes `out` the vertices of the subset, in its order and with all channels, and those of its
// triangles whose corners are among them.
void meshExtract(CompactMesh& out, const CompactMesh& mesh, const MeshSubset& subset);
// For many pieces of one mesh: `places` has to map all its vertices to -1, and does so again after
// the call, whose cost is that of the piece.
void meshExtract(CompactMesh& out, const CompactMesh& mesh, const MeshSubset& subset,
                 Remap& places);
void meshExtract(CompactMesh& out, const CompactMesh& mesh);  // the mesh's own selections

// Line strips as a mesh of their own, as strips and as lines; a closed one gets a line from its
// last vertex to the first. Numbers of strips or vertices that do not exist are passed over.
kr::Reference<CompactMesh> meshExtractLine(const CompactMesh& mesh, const MeshSequence& strips,
                                           int strip, bool closed);
kr::Reference<CompactMesh> meshExtractLines(const CompactMesh& mesh, const MeshSequence& strips,
                                            bool closed);
kr::Reference<CompactMesh> meshExtractLine(const CompactMesh& mesh, const MeshCurve& curve);

// The strip as a closed curve on the triangles. Vertices without triangles are left out.
kr::Reference<MeshCurve> meshConvertLine(const CompactMesh& mesh, const MeshAdjTris& adjacency,
                                         const MeshSequence& strips, int strip);

}  // namespace krGeom
