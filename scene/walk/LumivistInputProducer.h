#pragma once

#include "scene/node/Node.h"
#include "scene/walk/NavoraVisitor.h"

namespace krScene {

// The nodes from which a navigation mesh is generated.
class LumivistInputProducer : public Navo::PdgInputProducer {
 public:
  void addNode(kr::Reference<Node> node) { m_nodes.append(std::move(node)); }

  int produce(Navo::ClientInputConsumer& consumer) override {
    const kr::Reference<NavoraVisitor> visitor = new NavoraVisitor(consumer);
    for (const kr::Reference<Node>& node : m_nodes) node->accept(*visitor);
    m_triangleCount = visitor->counter();
    return 0;
  }

  int triangleCount() const { return m_triangleCount; }  // of the last run

 private:
  kr::vector<kr::Reference<Node>> m_nodes;
  int m_triangleCount = 0;
};

}  // namespace krScene
