#include "scene/visitors/NodeVisitorDebug.h"

#include <utility>

#include "scene/geometry/CircleGeometry.h"
#include "scene/geometry/DecalLocator.h"
#include "scene/geometry/ImageGeometry.h"
#include "scene/geometry/LineGeometry.h"
#include "scene/geometry/PointGeometry.h"
#include "scene/geometry/RpcGeometry.h"
#include "scene/geometry/TextGeometry.h"
#include "scene/light/Light.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/Import.h"

namespace krScene {

using krString::CString;

namespace {

constexpr std::pair<int, const char*> kDirtyFlagNames[] = {
    {Node::kDirtyChildren, "kDirtyChildren"},
    {Node::kDirtyMatrix, "kDirtyMatrix"},
    {Node::kDirtyAppearance, "kDirtyAppearance"},
    {Node::kDirtyIsVisible, "kDirtyIsVisible"},
    {Node::kDirtyStructure, "kDirtyStructure"},
    {Node::kDirtySomething, "kDirtySomething"},
    {Node::kDirtyQuietSomething, "kDirtyQuietSomething"},
    {Node::kDirtyImage, "kDirtyImage"}};

constexpr std::pair<int, const char*> kWorldTypeNames[] = {
    {Node::kUnderlay, "kUnderlay"},         {Node::kEnvironment, "kEnvironment"},
    {Node::kOverlay, "kOverlay"},           {Node::kOffscreen, "kOffscreen"},
    {Node::kCrossSection, "kCrossSection"}, {Node::kCrossSectionOutline, "kCrossSectionOutline"},
    {Node::kManipulator, "kManipulator"},   {Node::kLocator, "kLocator"},
    {Node::kSceneWidget, "kSceneWidget"},   {Node::kDefault, "kDefault"}};

const void* originalOf(const Node& node) { return node.getOriginalNode().get(); }
const void* parentOf(const Node& node) {
  return node.hasParents() ? node.getParents()[0] : nullptr;
}
int visibleOf(const Node& node) { return node.isDisplayed(); }
const char* selectableOf(const Node& node) {
  return node.hasProperty(Node::kSelectable) ? "yes" : "no";
}
CString labelOf(const Node& node) { return node.getLabel().asUTF8(); }

}  // namespace

template <class... Arguments>
void NodeVisitorDebug::print(const char* format, const Arguments&... arguments) {
  CString text;
  text.format(format, arguments...);
  std::fputs(text.asChar(), m_file);
}

template <class... Arguments>
void NodeVisitorDebug::printIndented(const Node& node, const char* format,
                                     const Arguments&... arguments) {
  printLevelIndent(node);
  print(format, arguments...);
}

// Lines

CString NodeVisitorDebug::getDirt(const Node& node) {
  if (!node.isDirty()) return "Clean";
  CString text = "Dirty: ";
  for (const auto& [flag, name] : kDirtyFlagNames)
    if (node.isDirty(flag)) text.append(name).append(", ");
  return text;
}

CString NodeVisitorDebug::getProperty(const Node& node, PropertyType type) {
  const auto word = [](bool is, const char* name) {
    return CString(is ? "is" : "not") + name + ",  ";
  };
  switch (type) {
    case kSelectionProperties:
      return CString("Select Property: ") +
             word(node.hasProperty(Node::kSelectable), "Selectable") +
             word(node.hasProperty(Node::kSelected), "Selected") +
             word(!node.hasProperty(Node::kViewUnselectable), "ViewSelectable");
    case kVisibilityProperties:
      return CString("Visible Property: ") + word(node.getIsVisible(), "Visible") +
             word(node.getIsAlternateVisible(), "AlternateVisible") +
             word(node.hasProperty(Node::kDeleted), "Deleted") +
             word(node.getIsRemoved(), "Removed");
    case kWorldTypeProperties:
      for (const auto& [world, name] : kWorldTypeNames)
        if (node.hasProperty(world)) return CString("World Type: ") + name + ", ";
      return "World Type: Not Set World Type, ";
  }
  return {};
}

void NodeVisitorDebug::printLevelIndent(const Node& node) {
  if (node.hasParents()) print("  ");
  for (const Group* parent : node.getParents()) printLevelIndent(*parent);
}

void NodeVisitorDebug::printDirt(const Node& node) {
  printIndented(node, "%s\n", getDirt(node).asChar());
}

void NodeVisitorDebug::printProperty(const Node& node, PropertyType type) {
  printIndented(node, "%s\n", getProperty(node, type).asChar());
}

void NodeVisitorDebug::printMatrix(const Node& node) {
  krLinear::AffineMatrix m;
  node.getMatrix(m);
  for (int row = 0; row < 4; ++row)
    printIndented(node, "\t\t %f %f %f \n", m(row, 0), m(row, 1), m(row, 2));
}

void NodeVisitorDebug::printBoundingBox(const Node& node) {
  krSupport::BoundingBox box;
  node.getBoundingBox(box);
  if (box.isUnbounded()) return printIndented(node, "\t Boounding Box - NOT BOUNDED\n");
  printIndented(node, "\t Boounding Box\n");
  for (const krLinear::Point& p : {box.min, box.max})
    printIndented(node, "\t\t %f %f %f\n", p.x, p.y, p.z);
}

// Pieces of blocks

void NodeVisitorDebug::printName(const char* kind, const Node& node) {
  printIndented(node, "%s [%s : 0x%p], ", kind,
                node.hasUniqueId() ? node.getId().asUTF8() : "NO NAME", &node);
}

void NodeVisitorDebug::printHead(const char* kind, const Node& node) {
  printName(kind, node);
  print("label=%s, orig=0x%p, vis=%d, msh=%c, ", labelOf(node).asChar(), originalOf(node),
        visibleOf(node), node.getMaintainSceneHierarchy() ? 'Y' : 'N');
}

void NodeVisitorDebug::printParentList(const Node& node) {
  for (const Group* parent : node.getParents()) print("0x%p, ", parent);
  print(") %s\n", getDirt(node).asChar());
}

void NodeVisitorDebug::printLodHead(const char* kind, const LodGroup& group) {
  printHead(kind, group);
  print("parents: %d (Appearance", group.parentCount());
  if (const auto properties = group.getAppearance()->getObjectProperties()) {
    print(" : Object properties");
    if (const auto normal = properties->getParameterByName(u"normal"))
      print(" : normal = %s", normal->getValueAsString().asUTF8());
  }
  print("\n");
  printParentList(group);
}

void NodeVisitorDebug::printMesh(const char* kind, MeshGeometry& mesh) {
  const auto data = mesh.getGeometryData();
  printHead(kind, mesh);
  print("%d vertices, %d primitives, parent=0x%p (GeometryData 0x%p) %s, selectable=%s\n",
        data ? data->getVertexCount() : 0, data ? data->getPolygonCount() : 0, parentOf(mesh),
        data.get(), getDirt(mesh).asChar(), selectableOf(mesh));
  printRest(mesh);
}

void NodeVisitorDebug::printQuoting(const char* kind, Node& node, const char* text) {
  printHead(kind, node);
  print("parents: %d 0x%p \"%s\", %s\n", node.parentCount(), parentOf(node), text,
        getDirt(node).asChar());
  printProperties(node);
}

void NodeVisitorDebug::printProperties(const Node& node) {
  for (PropertyType type : {kWorldTypeProperties, kSelectionProperties, kVisibilityProperties})
    printProperty(node, type);
}

void NodeVisitorDebug::printPlaceAndChildren(Node& node) {
  printMatrix(node);
  printBoundingBox(node);
  node.traverse(*this);
}

void NodeVisitorDebug::printRest(Node& node) {
  printProperties(node);
  printPlaceAndChildren(node);
}

// Blocks

void NodeVisitorDebug::apply(Node& node) {
  printHead("Node", node);
  print("mask=%d, parents: %d (", static_cast<int>(node.getVisibilityMask()), node.parentCount());
  printParentList(node);
  printRest(node);
}

void NodeVisitorDebug::apply(Group& group) {
  printHead("Group", group);
  print("parents: %d (", group.parentCount());
  printParentList(group);
  printRest(group);
}

void NodeVisitorDebug::apply(Import& import) {
  printName("Import", import);
  print("label=%s, orig=%p, vis=%d, msh=%c, parents: %d 0x%p (%s) %s\n", labelOf(import).asChar(),
        originalOf(import), visibleOf(import), import.getMaintainSceneHierarchy() ? 'Y' : 'N',
        import.parentCount(), parentOf(import), import.getFilename().asUTF8(),
        getDirt(import).asChar());
  printRest(import);
}

void NodeVisitorDebug::apply(LodGroup& group) {
  printLodHead("LodGroup", group);
  printProperties(group);
  printIndented(group, " \t Number of levels: = %d", group.childCount());
  for (int i = 0; i < group.childCount(); ++i) {
    if (const auto info = group.getDetailInfo(i))
      print(" (%d: %d vertices, %d primitives)", i, info->getVertexCount(),
            info->getPolygonCount());
    else
      print(" (%d: no detail info)", i);
  }
  print("\n");
  printPlaceAndChildren(group);
}

void NodeVisitorDebug::apply(LodCollapse& node) {
  printLodHead("LodCollapse", node);
  printRest(node);
}

void NodeVisitorDebug::apply(Geometry& geometry) {
  printHead("Geometry", geometry);
  print("parents: %d 0x%p, %s\n", geometry.parentCount(), parentOf(geometry),
        getDirt(geometry).asChar());
  printPlaceAndChildren(geometry);
}

void NodeVisitorDebug::apply(MeshGeometry& mesh) { printMesh("MeshGeometry", mesh); }
void NodeVisitorDebug::apply(LineGeometry& lines) { printMesh("LineGeometry", lines); }

void NodeVisitorDebug::apply(PointGeometry& point) {
  const krLinear::Point p = point.getPosition();
  float r, g, b;
  point.getColor(r, g, b);
  printName("PointGeometry", point);
  print("position=(%f,%f,%f), size=%f, color=(%f,%f,%f), %s, selectable=%s\n", p.x, p.y, p.z,
        point.getSize(), r, g, b, getDirt(point).asChar(), selectableOf(point));
  printRest(point);
}

void NodeVisitorDebug::apply(CircleGeometry& circle) {
  krLinear::Point p[3];
  circle.getControlPoints(p[0], p[1], p[2]);
  printName("CircleGeometry", circle);
  for (int i = 0; i < 3; ++i) print("p%d(%f, %f, %f), ", i, p[i].x, p[i].y, p[i].z);
  print("%s, selectable=%s\n", getDirt(circle).asChar(), selectableOf(circle));
  printRest(circle);
}

void NodeVisitorDebug::apply(ImageGeometry& image) {
  printName("ImageGeometry", image);
  print("label=%s, orig=0x%p, vis=%d parents: %d 0x%p \"%s\", %s\n", labelOf(image).asChar(),
        originalOf(image), visibleOf(image), image.parentCount(), parentOf(image),
        image.getImagePath().asUTF8(), getDirt(image).asChar());
  printProperties(image);
}

void NodeVisitorDebug::apply(TextGeometry& text) {
  printQuoting("TextGeometry", text, text.getText().asUTF8());
}

void NodeVisitorDebug::apply(RpcGeometry& rpc) {
  printQuoting("RpcGeometry", rpc, rpc.getURL().asUTF8());
}

void NodeVisitorDebug::apply(DecalLocator& decal) {
  printName("DecalLocator", decal);
  print("label=%s, vis=%d, parents: %d 0x%p, %s\n", labelOf(decal).asChar(), visibleOf(decal),
        decal.parentCount(), parentOf(decal), getDirt(decal).asChar());
  printRest(decal);
}

void NodeVisitorDebug::apply(Light& light) {
  printName("Light", light);
  print("label=%s, orig=0x%p, parents: %d 0x%p, %s\n", labelOf(light).asChar(), originalOf(light),
        light.parentCount(), parentOf(light), getDirt(light).asChar());
  printRest(light);
}

}  // namespace krScene
