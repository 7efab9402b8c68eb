#pragma once

#include <complex>
#include <optional>

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/adjacency.h"

// Lays a surface in the plane with as little change of its angles as possible: first the scale at
// each place, then the places. The surface hangs together by edges, has a boundary and no handles,
// its triangles are wound alike, and none names a vertex twice.
namespace krGeom {

// The boundary that goes around the picture, and its extreme vertices along its longest axis.
struct SurfaceOutline {
  int loop = -1;  // -1 without any that has an extent
  int low = -1, high = -1;
};
SurfaceOutline findOutline(const CompactMesh& mesh, const MeshBoundaries& loops);

struct SurfaceScales {
  Array<double> logs;  // of each vertex, as natural logarithms; 0 along the outline
  double stretch = 0;  // their standard deviation over the area
};
// Nothing where rounding or coordinates that are no numbers leave no solution.
std::optional<SurfaceScales> findScales(const CompactMesh& mesh, const MeshBoundaries& loops,
                                        const SurfaceOutline& outline);

// Vertices without triangles come to lie on one of a boundary. Empty without a solution.
kr::vector<std::complex<double>> findPlaces(const CompactMesh& mesh,
                                            const MeshTriAdjTris& neighbours,
                                            const MeshBoundaries& loops, const Array<double>& logs);

}  // namespace krGeom
