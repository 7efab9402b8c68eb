#include "scene/outlines/OutlineGeometryGenerator.h"

#include <array>
#include <optional>
#include <vector>

#include "geometry/space/BoxTests.h"
#include "scene/lod/LodCollapse.h"
#include "scene/node/appearanceOwner.h"
#include "scene/outlines/SectionLines.h"
#include "support/application/TimeManager.h"

namespace krScene {

using krGeom::CompactMesh;
using krLinear::AffineMatrix;
using krLinear::Plane;
using krString::IString;
using krSupport::GeometryData;

namespace {

using Color = std::array<double, 4>;

constexpr int kGeneratedParameterProperty = 1;

// Keeps paging from marking the nodes that own the data, which would have them built again.
class Silence {
 public:
  explicit Silence(GeometryData& data) : m_data(data) { m_data.setDirtyOwners(false); }
  Silence(const Silence&) = delete;
  ~Silence() { m_data.setDirtyOwners(true); }

 private:
  GeometryData& m_data;
};

kr::Reference<Light> getLightById(const IString& id) {
  return dynamic_cast<Light*>(Node::getNodeById(id).get());
}

void setColor(krSupport::ParameterGroup& group, const IString& name, const Color& color) {
  if (!group.getParameterByName(name))
    group.createParameter(name, krSupport::Parameter::kDouble4, u"")
        ->setProperty(kGeneratedParameterProperty, true);
  for (int i = 0; i < 4; ++i) group.getParameterByName(name)->setValueAsDouble(i, color[i]);
}

// The lines take the light's "outlineColor", and its own grip a see-through tint of it.
void updateDrawAppearance(Light& light, MeshGeometry& outlineMesh) {
  const auto parameter = light.getParameterByName(u"outlineColor");
  const auto material = outlineMesh.getBaseMaterial();
  if (!parameter || !material) return;
  Color color;
  for (int i = 0; i < 4; ++i) color[i] = parameter->getValueAsDoubleWithDefault(i, 0);
  setColor(*material, u"color", color);
  material->dirtyOwners();

  const auto grip =
      light.getAppearance()->createObjectProperties(u"Draw", ObjectProperties::getDrawType());
  setColor(*grip, u"diffuseColor", color);
  for (int i = 0; i < 3; ++i) color[i] = (color[i] * 0.15 + 0.85) * 0.9;
  setColor(*grip, u"transparencyColor", color);
}

bool wantsOutline(const Light& light) {
  const auto enable = light.getParameterByName(u"outlineEnable");
  return light.isWorking() && light.isDisplayed() &&
         (!enable || enable->getValueAsDoubleWithDefault(0, 0) > 0.5);
}

// Nodes keep their links when the host takes them out of the scene, or a collapse sets them aside.
bool isBelowAny(std::span<const kr::Reference<Node>> roots, const Node& node) {
  if (std::ranges::any_of(roots, [&](const auto& root) { return root.get() == &node; }))
    return true;
  for (int i = 0; i < node.parentCount(); ++i)
    if (isBelowAny(roots, *node.getParent(i))) return true;
  return roots.empty();
}

bool isOutlined(std::span<const kr::Reference<Node>> roots, const Node& node) {
  const auto* collapse = dynamic_cast<const LodCollapse*>(&node);
  return node.isWorldVisible() && isBelowAny(roots, node) && (!collapse || collapse->isCollapsed());
}

// Of a group the finest level; null for what has no faces.
const MeshGeometry* cutMesh(const Node& node) {
  const auto* group = dynamic_cast<const LodGroup*>(&node);
  return dynamic_cast<const MeshGeometry*>(group ? group->getChild(group->childCount() - 1).get()
                                                 : &node);
}

std::uint64_t serialOfData(const Node& node) {
  const MeshGeometry* const mesh = cutMesh(node);
  const auto data = mesh ? mesh->getGeometryData() : nullptr;
  return data ? data->getSerial() : 0;
}

struct CutLeaf {
  kr::Reference<Node> node;
  kr::Reference<Appearance> look;  // that it is drawn with
  bool isLookNew;                  // others may clip it than before
};

// What a group looks like, all below it does that has no material of its own.
void collectLeaves(const kr::Reference<Node>& node, const kr::Reference<Appearance>& look,
                   bool isLookNew, std::vector<CutLeaf>& leaves) {
  isLookNew |= node->isDirty(Node::kDirtyAppearance);
  if (node->isLeafNode()) return void(leaves.push_back({node, look, isLookNew}));
  for (const kr::Reference<Node>& child : node->getChildren())
    if (!child->hasMaterial() && child->getParent(0) == node)
      collectLeaves(child, look, isLookNew, leaves);
}

std::vector<CutLeaf> leavesCutBy(const Light& light) {
  kr::list<kr::Reference<Node>> linked;
  getLinkedNodes(light, linked);
  std::vector<CutLeaf> leaves;
  for (const kr::Reference<Node>& node : linked) {
    const Node* const owner = appearanceOwner(*node);
    if (owner ? owner == node.get() : node->isLeafNode())
      collectLeaves(node, node->getAppearance(), false, leaves);
  }
  return leaves;
}

// A mesh that was edited in its data has the flag for its structure.
bool needsNewCut(const Node& node) {
  const MeshGeometry* const mesh = cutMesh(node);
  return node.isDirty(Node::kDirtyMatrix) || (mesh && mesh->isDirty(Node::kDirtyStructure)) ||
         (dynamic_cast<const LodGroup*>(&node) && node.isDirty(LodGroup::kDirtyLodPatches));
}

// The corner that a light clips from a box, in the box's space and without the planes that all of
// the box is above; nothing if it doesn't reach the box. Normals come from the light's coordinates
// as functions of a point, so mirrors keep the sides.
std::optional<Corner> clippedCorner(const Light& light, const krGeom::BoundingBox& box,
                                    const AffineMatrix& boxToWorld, double margin = 0) {
  AffineMatrix worldToLight;
  light.getWorldTransform(worldToLight, true);
  if (!box.isValid() || !boxToWorld.isInvertible() || !worldToLight.invert()) return {};
  const AffineMatrix toLight = boxToWorld * worldToLight;
  const krLinear::Point origin = krLinear::Point::origin * toLight.inverse();
  const int lastAxis = light.getLightType() == Light::kClipPlaneLight ? 2 : 0;
  Corner corner;
  for (int axis = 2; axis >= lastAxis; --axis) {
    const krLinear::Normal rise(
        krLinear::Vector(toLight(0, axis), toLight(1, axis), toLight(2, axis)));
    const Plane plane(origin + rise * margin, rise);
    const int side = intersects(box, plane);
    if (side < 0) return {};
    if (side == 0) corner.push_back(plane);
  }
  return corner;
}

// What the other lights clip from a node. Lines that lie in one of their planes stay.
std::vector<Corner> clippedByOthers(const Light& light, const Appearance& look,
                                    const krGeom::BoundingBox& box, const AffineMatrix& world) {
  constexpr double kRounding = 1e-6;  // of the box's size, as much as its points may be off
  std::vector<Corner> corners;
  for (const auto& [id, attributes] : look.getClipLightMap()) {
    const kr::Reference<Light> other = getLightById(id);
    if (!other || other.get() == &light || !other->isWorking()) continue;
    if (auto corner = clippedCorner(*other, box, world, kRounding * box.halfDiagonal().length()))
      corners.push_back(std::move(*corner));
  }
  return corners;
}

double now() { return krSupport::TimeManager::instance().getCurrentTime(); }

}  // namespace

OutlineGeometryGenerator::OutlineGeometryGenerator() {
  m_outlineRoot->setUniqueId(u"__Outline_Geometry_Root");
  m_outlineRoot->setProperty(Node::kSelectable, false);
  m_outlineRoot->setProperty(Node::kNodeFlag9, true);
  m_outlineRoot->setProperty(Node::kCrossSectionOutline, true);
}

OutlineGeometryGenerator::~OutlineGeometryGenerator() { cleanup(); }

void OutlineGeometryGenerator::clear() {
  if (exists()) instance().cleanup();
}

void OutlineGeometryGenerator::cleanup() {
  m_outlineRoot->removeAllChildren();
  m_clipLights.clear();
  unloadGeometry(true);
}

bool OutlineGeometryGenerator::addClipLight(const IString& id) {
  const kr::Reference<Light> light = getLightById(id);
  if (!light || m_clipLights.contains(id)) return false;
  const kr::Reference mesh = new MeshGeometry;
  mesh->setIsVisible(false);
  mesh->setProperty(Node::kCrossSectionOutline, true);
  krSupport::Id meshId(u"outlineGeometry");
  meshId.setStageId(light->getId().getStageId());
  mesh->setId(Node::generateUniqueId(meshId));
  mesh->setMaterial(new krSupport::ValueParameterGroup(u"Stipple", u"LineStipple", u"material"));
  updateDrawAppearance(*light, *mesh);
  mesh->getGeometryData()->setLoadState(GeometryData::kLoaded);
  m_clipLights[id].outlineMesh = mesh;
  return true;
}

bool OutlineGeometryGenerator::removeClipLight(const IString& id) {
  if (!m_clipLights.contains(id)) return false;
  const kr::Reference<MeshGeometry> mesh = m_clipLights[id].outlineMesh;
  m_clipLights.eraseMatching(id);
  hide(*mesh);
  return true;
}

// A change within a frame may come after this, and its marks go with the frame. So the first frame
// at rest still looks at all nodes.
bool OutlineGeometryGenerator::isAtRest(std::span<const kr::Reference<Node>> roots) {
  constexpr auto addressOf = &kr::Reference<Node>::get;
  const bool hasSameRoots = std::ranges::equal(roots, m_lastRoots, {}, addressOf);
  if (!hasSameRoots) {
    m_lastRoots.clear();
    for (const kr::Reference<Node>& root : roots) m_lastRoots.push_back(root.get());
  }
  const bool isClean =
      !roots.empty() && hasSameRoots &&
      std::ranges::none_of(roots, [](const auto& root) { return root && root->isDirty(); });
  return std::exchange(m_wasClean, isClean) && isClean;
}

bool OutlineGeometryGenerator::update(std::span<const kr::Reference<Node>> roots) {
  const bool atRest = isAtRest(roots);
  for (auto&& [id, outline] : m_clipLights) {
    const kr::Reference<Light> light = getLightById(id);
    const bool isWanted = light && wantsOutline(*light);  // a host may set the bare value
    const bool isAsBefore = std::exchange(outline.isWanted, isWanted) == isWanted;
    if (atRest && isAsBefore && light && !light->isDirty()) continue;
    MeshGeometry& mesh = *outline.outlineMesh;
    if (light && light->isDirty(Node::kDirtyAppearance)) updateDrawAppearance(*light, mesh);
    if (isWanted) {
      updateLines(*light, roots, outline);
    } else {
      outline.nodeOutlines.clear();
      mesh.getGeometryData()->compactMeshes().clear();
      hide(mesh);
    }
  }
  unloadGeometry(false);
  return true;
}

// A new node at the address of a former one is dirty, and has other data.
void OutlineGeometryGenerator::updateLines(const Light& light,
                                           std::span<const kr::Reference<Node>> roots,
                                           ClipLightOutline& outline) {
  const auto before = std::exchange(outline.nodeOutlines, {});
  GeometryData::Meshes meshes;
  bool anyLines = false, changed = false;
  for (const auto& [node, look, isLookNew] : leavesCutBy(light)) {
    if (!isOutlined(roots, *node) || outline.nodeOutlines.contains(node.get())) continue;
    const std::uint64_t data = serialOfData(*node);
    const auto known = before.find(node.get());
    const bool isNew = known == before.end() || known->second.cutData != data;
    const kr::Reference<CompactMesh> lines = isNew ? new CompactMesh : known->second.lines;
    if (isNew || isLookNew || light.isDirty(Node::kDirtyMatrix) || needsNewCut(*node)) {
      changed |= lines->getNumVertices() > 0;
      calculateOutlineForNode(light, *look, *node, *lines);
      changed |= lines->getNumVertices() > 0;
    }
    anyLines |= lines->getNumVertices() > 0;
    outline.nodeOutlines[node.get()] = {data, lines};
    meshes.append(lines);
  }

  const kr::Reference<GeometryData> data = outline.outlineMesh->getGeometryData();
  changed |= !std::ranges::equal(meshes, data->compactMeshes());
  if (changed) {
    data->compactMeshes() = std::move(meshes);
    data->setLoadState(GeometryData::kLoaded);
  }
  if (anyLines)
    show(*outline.outlineMesh, light, changed);
  else
    hide(*outline.outlineMesh);
}

// The lines stay as they are when there is nothing to cut.
void OutlineGeometryGenerator::calculateOutlineForNode(const Light& light, const Appearance& look,
                                                       const Node& node, CompactMesh& lines) {
  const MeshGeometry* const mesh = cutMesh(node);
  const kr::Reference<GeometryData> data = mesh ? mesh->getGeometryData() : nullptr;
  if (!requestGeometryData(data)) return;
  lines.resizeVertexArray(0);
  lines.deleteLineStrips();
  AffineMatrix world;
  mesh->getWorldTransform(world, true);
  krSupport::BoundingBox box;
  data->getBoundingBox(box);
  const auto own = clippedCorner(light, box, world);
  if (!own) return;
  const std::vector<Corner> others = clippedByOthers(light, look, box, world);
  const auto* group = dynamic_cast<const LodGroup*>(&node);
  const krUtil::BitFieldAuto deleted = group ? group->getPatchesDeleted() : krUtil::BitFieldAuto();
  for (int i = 0; i < data->compactMeshes().size(); ++i)
    if (const auto& patch = data->compactMeshes()[i]; patch && !deleted.testBit(i))
      calculateOutlineForCompactMesh(*own, *patch, world, lines, others);
}

void OutlineGeometryGenerator::show(MeshGeometry& outlineMesh, const Light& light, bool changed) {
  outlineMesh.setVisibilityMask(light.getVisibilityMask());
  if (!outlineMesh.getIsVisible()) {
    outlineMesh.setIsVisible(true);
    m_outlineRoot->insertChild(&outlineMesh);
  }
  if (!changed) return;
  outlineMesh.setState(MeshGeometry::kNeedsRecompile);
  outlineMesh.dirtyBoundingBox(true, false);
  outlineMesh.setDirty(Node::kDirtyAppearance);
}

void OutlineGeometryGenerator::hide(MeshGeometry& outlineMesh) {
  if (!outlineMesh.getIsVisible()) return;
  outlineMesh.setBridge(nullptr);
  outlineMesh.setIsVisible(false);
  m_outlineRoot->removeChild(&outlineMesh);
}

bool OutlineGeometryGenerator::requestGeometryData(const kr::Reference<GeometryData>& data) {
  if (!data) return false;
  if (!m_lastUse.contains(data)) {
    const Silence silence(*data);
    requestLoad(data, nullptr, true);
    if (data->getLoadState() != GeometryData::kLoaded) {
      requestUnload(data, nullptr, true);
      return false;
    }
  }
  m_lastUse[data] = now();
  return true;
}

void OutlineGeometryGenerator::unloadGeometry(bool all) {
  const double oldest = now() - DURATION_BEFORE_UNLOAD;
  for (auto entry = m_lastUse.begin(); entry != m_lastUse.end();) {
    if (!all && entry->second >= oldest) {
      ++entry;
      continue;
    }
    const kr::Reference<GeometryData> data = entry->first;
    entry = m_lastUse.erase(entry);
    const Silence silence(*data);
    requestUnload(data, nullptr, true);
  }
}

}  // namespace krScene
