#pragma once

#include <vector>

#include "QVR/Scene.h"

namespace QVR::Graphics {

// Who goes over the nodes of a large scene mostly waits for their memory. Asked for so many nodes
// ahead, it is there in time.
constexpr int kNodesAhead = 4;

inline void fetch(const ARenderNode* node) {
  constexpr std::size_t kLine = 64;
  for (std::size_t i = 0; node && i <= sizeof(ARenderNode); i += kLine)
    __builtin_prefetch(reinterpret_cast<const char*>(node) + i);
}

// The node at a place, for who asks for all in turn.
inline ARenderNode* meet(const std::vector<AutoPtr<ARenderNode>>& nodes, int i) {
  fetch(i + kNodesAhead < int(nodes.size()) ? nodes[i + kNodesAhead].Get() : nullptr);
  return nodes[i];
}

}  // namespace QVR::Graphics
