#pragma once

#include "support/objects/Thing.h"

namespace krScene {

class Node;

// The size of one level of detail and whether the renderer has built it, whatever kind of node the
// level is.
class DetailInfo : public kr::Thing {
 public:
  virtual int getPolygonCount() const = 0;
  virtual int getVertexCount() const = 0;
  virtual bool isCompiled() const = 0;
  virtual void dump() const {}  // to the standard output
};

// Good while the level lives. Anything but a mesh geometry counts as empty and never as compiled.
kr::Reference<DetailInfo> makeDetailInfo(const Node& level);

}  // namespace krScene
