#pragma once

// The private records of Node, for the source files that make up that class.

#include <memory>

#include "kr/map.h"
#include "scene/node/Node.h"

namespace krScene {

// Stands between a collapse root and the nodes that name it, which may outlive it.
struct Node::CollapseRoot : kr::ReferenceCount {
  explicit CollapseRoot(Group* root) : group(root) {}
  Group* group;  // null after its end
};

// What few nodes have.
struct Node::Extras {
  struct Pivot {
    krLinear::Point point;
    krLinear::Normal x = krLinear::Normal::xAxis;
    krLinear::Normal y = krLinear::Normal::yAxis;
    krLinear::Normal z = krLinear::Normal::zAxis;

    bool operator==(const Pivot&) const = default;
  };

  kr::map<krString::IString, krLinear::AffineMatrix> namedMatrices;
  std::unique_ptr<krLinear::AffineMatrix> rtoMatrix;
  std::unique_ptr<krLinear::AffineMatrix> originalMatrix;
  std::unique_ptr<krLinear::AffineMatrix> originalWorldMatrix;
  Pivot pivot;
  kr::Reference<MetaData> metaData;
  kr::Reference<CollapseRoot> asCollapseRoot;

  kr::Reference<NodeSignal> dirtySignal;
  kr::Reference<NodeSignal> boundingBoxSignal;
  kr::Reference<NodeSignal> deletionSignal;
  kr::Reference<NodeSignal> bridgeChangedSignal;
  kr::Reference<NodeSignal> triggerSignal;
};

}  // namespace krScene
