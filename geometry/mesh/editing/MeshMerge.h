#pragma once

#include "kr/list.h"
#include "krGeom/CompactMesh.h"

namespace krUtil {
class Progress;
}

namespace krGeom {

// Adds placed meshes to another one and joins vertices that differ by the tolerance or less in each
// coordinate, those of the other mesh among themselves too. A joined vertex has the place and the
// channels of the first. Vertices of one mesh that differ in a channel, as on the seams of a
// picture, come to one place and stay several. The faces of a solid, one mesh each, would lose
// their sharp edges and pictures: join these by meshConcatenate() and meshCompact(). Everything
// given must stay until `merge` has run, once.
class MeshMerge {
 public:
  MeshMerge(CompactMesh& destination, const kr::list<MeshPlacement>& sources, float tolerance)
      : m_destination(destination), m_sources(sources), m_tolerance(tolerance) {}

  // Keeps the destination's channels or, when it has no vertices, those that all sources have. Of
  // the sources only the triangles are added.
  void merge(krUtil::Progress& progress);

 private:
  CompactMesh& m_destination;
  const kr::list<MeshPlacement>& m_sources;
  float m_tolerance;
};

}  // namespace krGeom
