/*
 * Declares a visitor that writes a readable dump of a scene graph to a C stream. A node's accept
 * leads to the apply overload for its kind, and the private helpers divide a block into its head,
 * properties, matrix, bounding box and children. The stream in m_file is the state that is kept
 * between calls, so it has to be set before the traversal starts.
 */
#pragma once

#include <cstdio>

#include "krString/CString.h"
#include "scene/node/NodeVisitor.h"

namespace krScene {

// Prints a graph, a block of lines for each node and path, indented by depth.
class NodeVisitorDebug : public NodeVisitor {
 public:
  // The file must stay open until the traversal is over; closing it is up to the caller.
  void setOutputFile(std::FILE* file) { m_file = file; }  // borrowed; at first the standard output

  using NodeVisitor::apply;
  void apply(Node& node) override;
  void apply(Group& group) override;
  void apply(Import& import) override;
  void apply(LodGroup& group) override;
  void apply(LodCollapse& node) override;
  void apply(Geometry& geometry) override;
  void apply(MeshGeometry& mesh) override;
  void apply(LineGeometry& lines) override;
  void apply(PointGeometry& point) override;
  void apply(CircleGeometry& circle) override;
  void apply(ImageGeometry& image) override;
  void apply(TextGeometry& text) override;
  void apply(RpcGeometry& rpc) override;
  void apply(DecalLocator& decal) override;
  void apply(Light& light) override;

 protected:
  // Selects which line of a block is meant: "Select Property", "Visible Property" or "World Type".
  enum PropertyType { kSelectionProperties, kVisibilityProperties, kWorldTypeProperties };

  // The flags as text, each name followed by a comma and a space, as in "kDirtyMatrix, ".
  static krString::CString getDirt(const Node& node);
  static krString::CString getProperty(const Node& node, PropertyType type);

  void printLevelIndent(const Node& node);
  void printDirt(const Node& node);
  void printProperty(const Node& node, PropertyType type);
  void printMatrix(const Node& node);
  void printBoundingBox(const Node& node);

 private:
  // These templates have no body here, so they can be used only where their definition is visible.
  template <class... Arguments>
  void print(const char* format, const Arguments&... arguments);
  template <class... Arguments>
  void printIndented(const Node& node, const char* format, const Arguments&... arguments);

  void printName(const char* kind, const Node& node);
  void printHead(const char* kind, const Node& node);
  void printParentList(const Node& node);
  void printLodHead(const char* kind, const LodGroup& group);
  void printMesh(const char* kind, MeshGeometry& mesh);
  void printQuoting(const char* kind, Node& node, const char* text);
  void printProperties(const Node& node);
  void printPlaceAndChildren(Node& node);
  void printRest(Node& node);

  std::FILE* m_file = stdout;
};

}  // namespace krScene
