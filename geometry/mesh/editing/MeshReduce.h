#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"

namespace krUtil {
class Progress;
}

// To decimate a mesh: takes out vertices, those first that change its shape least: flat places and
// straight edges before corners. Where a picture has a seam, those on both sides go together. Those
// on a boundary stay, and so does everything else that the mesh has, in its order. The places that
// are no longer there are added to `removed`, in the order they went. Both can be cancelled, which
// leaves the mesh as far as it is. Where each triangle has corners of its own, as in many files,
// meshCompact comes before.
namespace krGeom {

// Goes on until this fraction of the vertices is left or next to none can go any more, whatever
// that does to the shape. Those on a boundary count, but stay: a mesh with many of them loses its
// middle. So do vertices without triangles: take them out before. meshReduceWithTolerance is the
// safe one. Poles and corners where seams meet stay, too, but take nothing from the rest: of that
// the same fraction is left, so more vertices may be.
void meshReduceToFraction(CompactMesh& mesh, double fraction, krUtil::Progress& progress,
                          kr::vector<krLinear::Point>& removed);

// Keeps every place that goes within the tolerance of the triangles that close the gap, and these
// as close to the planes of those that were there; beside sharp edges also to the surface itself,
// so that openings in thin plates stay open. Between these places small steps can add up, where few
// vertices go most of all: there the surfaces may lie one and a half tolerances apart. Pictures
// slide by up to three tolerances, at a few places by four, and once by seven. Only texture
// coordinates count as such: vertices go whatever their colours and normals are. Returns the
// largest distance from such a place to the mesh, not that from the mesh to the old surface.
double meshReduceWithTolerance(CompactMesh& mesh, double tolerance, krUtil::Progress& progress,
                               kr::vector<krLinear::Point>& removed);

}  // namespace krGeom
