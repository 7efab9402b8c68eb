#pragma once

#include <vector>

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Nodes that show the geometries of many, one for each key, in the space of the first of them.
// Those of the list that need not be drawn any more are marked as merged, the others as not.
std::vector<AutoPtr<ARenderNode>> mergeNodes(const std::vector<AutoPtr<ARenderNode>>& nodes,
                                             BaseBucketKey* prototype);

// Whether the parts of each such node, which must still live, would be merged again as they are.
bool arePartsAlike(const std::vector<AutoPtr<ARenderNode>>& merged);

// Whether any of them or of the nodes that weren't merged would now be merged with another.
bool couldMergeMore(const std::vector<AutoPtr<ARenderNode>>& merged,
                    const std::vector<ARenderNode*>& apart, BaseBucketKey& prototype);

// Moves such a node to where the first of its parts is by now, and lets it look like that.
void followParts(ARenderNode& merged, bool looksNew);

const mat4<float>& placeOf(ARenderNode& node);

// What is pressed flat has no space in which others could lie.
bool isFlat(const mat4<float>& place);

}  // namespace QVR::Graphics
