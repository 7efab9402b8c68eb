#include "scene/node/NodeVisitor.h"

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

void NodeVisitor::apply(Node& node) { node.traverse(*this); }

void NodeVisitor::apply(Group& group) { apply(static_cast<Node&>(group)); }
void NodeVisitor::apply(Import& import) { apply(static_cast<Group&>(import)); }
void NodeVisitor::apply(LodGroup& group) { apply(static_cast<Group&>(group)); }
void NodeVisitor::apply(LodCollapse& node) { apply(static_cast<LodGroup&>(node)); }

void NodeVisitor::apply(Geometry& geometry) { apply(static_cast<Node&>(geometry)); }
void NodeVisitor::apply(MeshGeometry& mesh) { apply(static_cast<Geometry&>(mesh)); }
void NodeVisitor::apply(LineGeometry& lines) { apply(static_cast<Geometry&>(lines)); }
void NodeVisitor::apply(PointGeometry& point) { apply(static_cast<Geometry&>(point)); }
void NodeVisitor::apply(CircleGeometry& circle) { apply(static_cast<Geometry&>(circle)); }
void NodeVisitor::apply(ImageGeometry& image) { apply(static_cast<Geometry&>(image)); }
void NodeVisitor::apply(TextGeometry& text) { apply(static_cast<Geometry&>(text)); }
void NodeVisitor::apply(RpcGeometry& rpc) { apply(static_cast<Geometry&>(rpc)); }

void NodeVisitor::apply(Locator& locator) { apply(static_cast<Node&>(locator)); }
void NodeVisitor::apply(DecalLocator& decal) { apply(static_cast<Locator&>(decal)); }
void NodeVisitor::apply(Light& light) { apply(static_cast<Locator&>(light)); }

}  // namespace krScene
