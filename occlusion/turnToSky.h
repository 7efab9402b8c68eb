#pragma once

#include <span>

#include "occlusion/Octree.h"
#include "occlusion/Options.h"

namespace krOcclusion {

// A part, or a piece of one, as a thing that may stand in a room or be one.
struct Body {
  krGeom::BoundingBox box;
  double volume = 0;    // below 0 if it is wound inwards; 0 for a flat sheet
  double gap = 1;       // what is missing to close it, as a share of its area
  bool isWide = false;  // within its surface, as the solid walls around a hollow aren't
};

Body bodyOf(const krGeom::CompactMesh& mesh, std::span<const krGeom::MeshTriangle> triangles);

// Whether most closed bodies are wound inwards, as in files that came out mirrored.
bool areInsideOut(std::span<const Body> bodies);

// For the patches of one part whose normals may point to either side of its surface, in the space
// of the octree. A viewer that lights both sides shows the one that faces the eye, but a bake has
// only one value for a place. So this turns the normals of each piece to the side that eyes see.
// The result tells of which patches that turned most normals.
//
// Patches need normals, unless they are empty. `bodies` are all that cast in the scene, this part
// too if it does, and `areInwards` is what areInsideOut says of them. It doesn't count if
// there is only one.
std::vector<bool> turnToSky(const Options& options, const Octree& octree,
                            const kr::vector<kr::Reference<krGeom::CompactMesh>>& patches,
                            std::span<const Body> bodies, bool areInwards);

}  // namespace krOcclusion
