#pragma once

#include "krGeom/CompactMesh.h"
#include "scene/node/Node.h"

namespace krViewing {

// A copy, in world coordinates, of the triangles of the finest level that the renderer holds of a
// level-of-detail group. Null for other nodes, without such a level, or without memory for it.
kr::Reference<krGeom::CompactMesh> getWorldTris(const krScene::Node& node);

}  // namespace krViewing
