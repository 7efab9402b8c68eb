#pragma once

#include "Navo/Generator.h"
#include "krLinear/Matrix.h"
#include "scene/node/NodeVisitor.h"
#include "support/paging/GeometryDataRequester.h"

namespace krScene {

// Hands the triangles of all displayed meshes to the generator of navigation meshes, of a
// level-of-detail group those of the first level. They stand where they are drawn, wherever the
// walk began. Paged meshes are loaded one at a time, but those that several nodes share stay until
// the visitor ends, so that they are read only once.
class NavoraVisitor : public NodeVisitor, public krSupport::GeometryDataRequester {
 public:
  explicit NavoraVisitor(Navo::ClientInputConsumer& consumer) : m_consumer(consumer) {}

  using NodeVisitor::apply;
  void apply(Node& node) override;
  void apply(LodGroup& group) override;
  void apply(LodCollapse& node) override;
  void apply(MeshGeometry& mesh) override;

  int counter() const { return m_counter; }  // of triangles
  void resetCounter() { m_counter = 0; }

 protected:
  void processChildren(Node& node, int count);  // the first ones

 private:
  void feed(const krGeom::CompactMesh& mesh, const krLinear::AffineMatrix& world);

  Navo::ClientInputConsumer& m_consumer;
  int m_counter = 0;
};

}  // namespace krScene
