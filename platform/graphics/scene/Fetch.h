#pragma once

#include <vector>

#include "QVR/Scene.h"
#include "kr/fetch.h"

namespace QVR::Graphics {

// Who goes over the nodes of a large scene mostly waits for their memory. Asked for so many nodes
// ahead, it is there in time.
constexpr int kNodesAhead = 4;

// The node at a place, for who asks for all in turn.
inline ARenderNode* meet(const std::vector<AutoPtr<ARenderNode>>& nodes, int i) {
  kr::fetch(i + kNodesAhead < int(nodes.size()) ? nodes[i + kNodesAhead].Get() : nullptr);
  return nodes[i];
}

}  // namespace QVR::Graphics
