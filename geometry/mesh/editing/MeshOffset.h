#pragma once

#include <memory>

#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

namespace krGeom {

// Thickens a surface: makes a copy at a distance against its normals, turned over, and walls along
// the boundaries, but not along the seams of pictures. Also at sharp edges the copy keeps the
// distance, and where an edge is rounded by less than that, the copy has a sharp one. Grooves and
// walls that are narrower than twice the distance become solid, and a closed body that is so all
// over gets no copy at all. Between thick parts the copy leads through thin walls in their middle,
// with hardly a gap. A sheet before the back of another, or of its own next turn, is thickened up
// to there at most. The copy of a bowl whose radius is less than the distance may stand above its
// rim like a dome. Outwards, places between fins of different heights, or whose sides lean by more
// than 18 degrees, may be enclosed twice, and count so in the volume. Over the teeth of racks a
// layer that is thicker than they are high can be a third too thin. Edges and corners sharper than
// 10 degrees are cut off there, and the sides beside them are too thin. Along rims that are rough,
// as where a scan was cut, and where the part is narrower than about two layers, as in a boat's
// bow, the result may cross itself: before it is cut, MeshRepair mends that, turned outward and
// with checkSelfIntersection(true). Where each triangle has corners of its own, as in many files,
// meshCompact comes before. The mesh and what was derived from it are referred to.
//
// A corner has one copy, or two where its sides face away from each other, as where a beam lies
// across another. Where a rounded edge ends in it, as at the feet of a duct that goes over from
// square to round, that lies up to 1.4 distances away, and long triangles are too thick over their
// whole length. A maximum chord in the tessellation keeps this near the corner.
//
// Where a hole is closer to a side than two distances, that side can be too thin over its whole
// length. So hollow a part before such holes are drilled, and give these walls of their own.
//
// Between two posts that are closer to each other than two distances the layer may leave gaps. So
// thicken the parts of a machine one by one, before they are united.
//
// Where a thin edge ends in a thick body, the inner side can come out of the body beside it: more
// sections near there help. Outwards, each sharp ridge gets a sharp edge of its own, so the layer
// round a coarsely divided corrugated hose is too thick: thicken a smooth tube instead.
class MeshOffset {
 public:
  // The octree isn't looked at, and may be any. A negative distance thickens outwards, and the
  // result is inside out: turn it over by meshReverseWinding.
  MeshOffset(const CompactMesh& mesh, const Octree&, const MeshBoundaries& boundaries,
             const MeshAdjTris& adjacency, double distance);

  // Everything together, or the copy alone, which is an empty mesh for a solid body. Vertices have
  // normals, and their copies the same other channels. If the mesh has normals, its rims are sharp:
  // the walls have vertices of their own there, which come last. The triangles come body by body,
  // each before its cavity: so list a housing before what stands in it if they are to be united
  // afterwards. The caller deletes the result.
  CompactMesh* calculate(bool closedShell);
  // Everything. Tells where the vertices of the mesh are in it, and where their copies are: the
  // first one where a corner has two, and -1 for one that was taken out, went into another or was
  // kept in the middle of a wall.
  CompactMesh* calculate(Array<int>& vertexMap, Array<int>& offsetIndex);

 private:
  struct PartedMesh;

  std::unique_ptr<CompactMesh> thicken(const MeshPlaces& places, Array<int>& offsetIndex,
                                       Array<int>& sources) const;

  const int m_numVertices;                           // that the caller knows
  const std::shared_ptr<const PartedMesh> m_parted;  // taken instead of the caller's; mostly null
  const CompactMesh& m_mesh;
  const MeshBoundaries& m_boundaries;
  const MeshAdjTris& m_adjacency;
  const double m_distance;
};

}  // namespace krGeom
