#pragma once

#include <vector>

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Nodes that show the geometries of many, in the world's space, one for each key. Those of the
// list that need not be drawn any more are marked as merged, the others as not.
std::vector<AutoPtr<ARenderNode>> mergeNodes(const RenderNodeList& nodes, BaseBucketKey* prototype);

}  // namespace QVR::Graphics
