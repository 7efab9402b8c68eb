#pragma once

#include <vector>

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Nodes that show the geometries of many, one for each key, in the space of the first of them.
// Those of the list that need not be drawn any more are marked as merged, the others as not.
std::vector<AutoPtr<ARenderNode>> mergeNodes(const RenderNodeList& nodes, BaseBucketKey* prototype);

// Moves such a node to where the first of its parts is by now, which must still live.
void followParts(ARenderNode& merged);

const mat4<float>& placeOf(ARenderNode& node);

}  // namespace QVR::Graphics
