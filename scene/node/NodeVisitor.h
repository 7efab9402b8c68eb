#pragma once

#include "support/objects/Thing.h"

namespace krScene {

class CircleGeometry;
class DecalLocator;
class Geometry;
class Group;
class ImageGeometry;
class Import;
class Light;
class LineGeometry;
class Locator;
class LodCollapse;
class LodGroup;
class MeshGeometry;
class Node;
class PointGeometry;
class RpcGeometry;
class TextGeometry;

// Walks a graph, beginning with root->accept(visitor). Each overload falls back to that of the
// node's base class, and the one for Node goes on into the children; so the walk is depth first,
// and reaches a node once for each path to it.
class NodeVisitor : public kr::Thing {
 public:
  virtual void apply(Node& node);

  virtual void apply(Group& group);
  virtual void apply(Import& import);
  virtual void apply(LodGroup& group);
  virtual void apply(LodCollapse& node);

  virtual void apply(Geometry& geometry);
  virtual void apply(MeshGeometry& mesh);
  virtual void apply(LineGeometry& lines);  // falls back to Geometry, not to MeshGeometry
  virtual void apply(PointGeometry& point);
  virtual void apply(CircleGeometry& circle);
  virtual void apply(ImageGeometry& image);
  virtual void apply(TextGeometry& text);
  virtual void apply(RpcGeometry& rpc);

  virtual void apply(Locator& locator);
  virtual void apply(DecalLocator& decal);
  virtual void apply(Light& light);

  // Nodes don't look at this: a visitor that can stop tests it and no longer traverses.
  void abort() { m_aborted = true; }
  bool aborted() const { return m_aborted; }

 private:
  bool m_aborted = false;
};

}  // namespace krScene
