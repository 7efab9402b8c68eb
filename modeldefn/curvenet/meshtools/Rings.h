#pragma once

#include <span>

#include "geometry/topo/MeshTwin.h"

// For the tools that build of rings of vertices.

namespace krModeling::TopoMesh {

// A closed band of quads whose half-edges run along `from` and against `to`.
inline void joinRings(krGeom::TopoMesh& mesh, std::span<const krGeom::TopoMeshVertex> from,
                      std::span<const krGeom::TopoMeshVertex> to) {
  for (size_t j = 0; j < from.size(); ++j) {
    const size_t next = (j + 1) % from.size();
    mesh.allocQuad(from[j], from[next], to[next], to[j]);
  }
}

inline void linkAndAnnounce(krGeom::TopoMesh& mesh) {
  krGeom::linkTwins(mesh);
  krGeom::TopoMeshModification change(&mesh, krGeom::TopoMeshModification::kContentChanged);
  mesh.modified(change);
}

}  // namespace krModeling::TopoMesh
