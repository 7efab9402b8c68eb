#pragma once

#include "krGeom/CompactMesh.h"
#include "krNQ/nqCompactSurface.h"

// Points and normals at given parameters, such as one for each texel of a baked texture. They are
// written to the vertices of the target. The mask may be null; it gets one bit for each vertex, set
// where the parameters lie on the geometry.
namespace krTess {

// The parameters are in the target's channel of that name; without it nothing is sampled. With a
// mask, vertices off the trimmed face get the origin and the normal (0, 0, -1). Returns the number
// of vertices evaluated. Normals are the surface's, whichever way the face looks.
int sampleFace(const nq_face* face, krGeom::PointMesh& target, const krString::CString& uvChannel,
               bool normals, bool flipNormals, krGeom::BitVector* mask);

// Evaluates all vertices, also those outside the domain.
void sampleSurface(const krNQ::nqCompactSurface& surface, krGeom::PointMesh& target,
                   const krString::CString& uvChannel, bool normals, bool flipNormals,
                   krGeom::BitVector* mask);
void sampleSurface(const nq_surface* surface, krGeom::PointMesh& target,
                   const krString::CString& uvChannel, bool normals, bool flipNormals,
                   krGeom::BitVector* mask);

// Lays the grid, with its vertices at the centres of cells, over the range of the source's uvs and
// interpolates. Where triangles overlap the largest one counts; vertices that none covers stay as
// they are. Returns the number of vertices filled. The channel name is not used.
int sampleMesh(const krGeom::CompactMesh* source, krGeom::GridMesh& grid,
               const krString::CString& channel, bool normals, bool flipNormals,
               krGeom::BitVector* mask);

}  // namespace krTess
