#pragma once

#include <memory>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Thickens a surface: makes a copy at a distance against its normals, turned over, and walls along
// the boundaries, but not along the seams of pictures. Also at sharp edges the copy keeps the
// distance, and where an edge is rounded by less than that, the copy has a sharp one. Outwards it
// closes the grooves of open surfaces that are narrower than twice the distance, unless they are
// many times as deep. Within walls thinner than twice the distance it is taken out, as far as the
// rest can still follow the surface: some of it stays, in their middle. Along rims that are rough,
// as where a scan was cut, the result may cross itself. The mesh and what was derived from it are
// referred to.
class MeshOffset {
 public:
  // The octree is one over the vertices. A negative distance thickens outwards, and the result is
  // inside out: turn it over by meshReverseWinding.
  MeshOffset(const CompactMesh& mesh, const Octree& octree, const MeshBoundaries& boundaries,
             const MeshAdjTris& adjacency, double distance)
      : m_mesh(mesh),
        m_octree(octree),
        m_boundaries(boundaries),
        m_adjacency(adjacency),
        m_distance(distance) {}

  // Everything together, or the copy alone. Vertices have normals, and their copies the same other
  // channels. If the mesh has normals, its rims are sharp: the walls have vertices of their own
  // there and come last. The caller deletes the result.
  CompactMesh* calculate(bool closedShell);
  // Everything. Tells where the vertices of the mesh are in it, and where their copies are, -1 for
  // one that was taken out, went into another or was kept in the middle of a wall.
  CompactMesh* calculate(Array<int>& vertexMap, Array<int>& offsetIndex);

 private:
  std::unique_ptr<CompactMesh> thicken(const MeshPlaces& places, Array<int>& offsetIndex) const;

  const CompactMesh& m_mesh;
  const Octree& m_octree;
  const MeshBoundaries& m_boundaries;
  const MeshAdjTris& m_adjacency;
  const double m_distance;
};

}  // namespace krGeom
