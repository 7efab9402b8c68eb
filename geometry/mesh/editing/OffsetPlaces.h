#pragma once

#include "geometry/mesh/editing/OffsetCorners.h"

namespace krGeom {

// Where the copy of a vertex may stay when a surface is thickened.
struct OffsetPlace {
  enum State : char {
    kUnused,  // the vertex has no triangles
    kApart,   // on the shortest way that keeps the distance from the triangles around the vertex
    kMoved,   // farther along, as something else would be too close there
    kInWall,  // in the middle of a wall that is too thin for any such place
  };
  State state = kUnused;
  krLinear::Normal normal;  // of the surface that the copy follows there
  krLinear::Vector way;     // from the copy to the vertex, in distances
};

// One for each vertex, and then the second ones of the corners that have two.
Array<OffsetPlace> findOffsetPlaces(const OffsetSurface& surface,
                                    const kr::vector<OffsetCorner>& corners);

}  // namespace krGeom
