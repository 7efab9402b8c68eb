#include "modeldefn/model/algorithms/md_scene_graph_top_product_builder.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <optional>

#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/surface_material.h"
#include "modelbase/model/model.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/representation_context.h"
#include "modelbase/product/shape_representation.h"
#include "modelbase/product/top_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/style/fill_area_style.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/items/item_transform.h"
#include "modeldefn/model/algorithms/node_kind.h"
#include "modeldefn/presentation/model_definition.h"
#include "modeldefn/presentation/traversal.h"
#include "modeldefn/topology/shell.h"

// One walk, with a frame for each entity on the path. When an entity is left, the nodes of its
// members are ready, and its own goes to the frame above. Linear in the number of nodes.

namespace krModelDefn {

namespace {

enum FilterKind { kLayerNames, kAppearanceNames, kEntityNames };

void copyLayer(const presentation_layer_assignment& from, scene_graph_layer& to) {
  to.initialize(const_cast<label*>(from.getName()), const_cast<text*>(from.getDescription()),
                from.getVisible(), from.hasNumber() ? from.getNumber() : -1);
  to.setSymmetricInfo(from.getSymmetricPoint(), from.getSymmetricDirection());
  to.setSymmetric(from.isSymmetric());
  if (from.hasColour()) {
    float rgba[4];
    from.getColour(rgba);
    to.setColour(rgba);
  }
  if (from.validUUID()) to.setUUID(from.getUUID());
}

// The faces that the fit of a shell has numbered, or null.
const connected_face_set* faceSetOf(const entity* shown) {
  if (const auto* leaf = dynamic_cast<const hierarchical_brep*>(shown)) shown = leaf->getContent();
  return dynamic_cast<const connected_face_set*>(shown);
}

// Whether others hold the meshes, too, as a host does that goes on editing one. Unloaded, such a
// mesh would have a copy that stays as it is.
bool isHeldByOthers(mesh_detail& detail) {
  const mesh_data* const data = detail.getMeshData();
  bool isHeld = data && data->refs() > 1;
  for (int i = 0; data && i < data->getNumMesh() && !isHeld; ++i)
    isHeld = data->getMesh(i)->refs() > 1 || data->getMesh(i)->getMesh()->refs() > 1;
  return isHeld;
}

class top_product_builder : public traversal {
 public:
  top_product_builder(model_definition& definition, scene_node_allocator& allocator);

  scene_node* build(shape_definition_representation* top);

  kr::unordered_set<kr::Reference<persistent_entity>> textured;

 private:
  struct Child {
    scene_node* node;
    int place;  // among the members of its entity, of which some have no node
  };
  using Children = std::span<const Child>;
  // What is known of a class of entities, since casts from an entity are slow.
  struct ClassFacts {
    node_kind kind;
    bool isSameKind, isShape, isSwitch, isHierarchical;
  };
  // What all instances of a shape have in common.
  struct ShownShape {
    const shape_representation* shape = nullptr;
    std::vector<kr::Reference<representation_item>> items;
    kr::Reference<tolerance_table> tolerances;  // null for a context without any
    double unit = 0;                            // in metres; 0 for that of the shape around it
  };
  struct builder_frame {
    size_t firstChild;
    const ClassFacts* facts = nullptr;
    const ShownShape* shape = nullptr;  // if the entity is one
    int numEntered = 0;
  };

  void rebuildLayers(scene_graph& graph);
  void rebuildCategories(scene_graph& graph) const;
  bool excludes(FilterKind kind, const entity* named) const;
  bool excludesStyle(const surface_style_usage* usage) const;
  bool isFilteredOut(const entity* visited) const;

  const ClassFacts& factsOf(const entity& e);
  node_kind kindOf(const entity& e);
  void enter(entity* visited);
  void leave(entity* visited);
  void follow(const entity* e);
  void followShape(const ShownShape& shown);
  void traverseShape(const ShownShape& shown);
  const ShownShape& shownShape(const entity* visited);

  scene_node* makeNode(entity* shown, node_kind kind, Children children);
  scene_node* makePoint(entity* shown);
  scene_node* makeMesh(entity* shown);
  void recordLevels(persistent_entity& handle, const geometric_mesh& mesh);
  scene_node* makeShell(entity* shown);
  scene_node* makeBrep(entity* shown, Children children);
  scene_node* makeLight(entity* shown);
  scene_node* makeSwitch(hierarchical_switch& shown, Children children);
  scene_node* makeStructure(entity* shown, bool placed, Children children);
  scene_node* asPart(const ShownShape& shown, scene_node* content);
  double unitAround(bool ofPart) const;
  scene_node* inUnitAround(const ShownShape& shown, scene_node* node);
  krLinear::Vector shiftOfFrame(const entity& placed);
  scene_node* wrap(entity* shown, scene_node* content);
  scene_node* styled(scene_node* node) const;
  void copyTexture(entity* shown);
  void copyFaceStyles(const entity* shown, scene_shell& node);
  const surface_side_style* styleOfFace(const face* asked);

  model& m_model;
  scene_node_allocator& m_nodes;
  const model_presentation* m_presentation = nullptr;
  std::vector<int> m_sceneLayers;  // for each layer of the set; -1 if the filter excludes it
  std::vector<builder_frame> m_frames;
  std::vector<Child> m_children;  // of all frames
  bool m_filteredOut = false;     // the entity that was just entered
  kr::unordered_map<const entity*, ShownShape> m_shapes;
  kr::unordered_map<const std::type_info*, ClassFacts> m_facts;
  std::optional<style_index> m_faceStyles;
  kr::vector<int> m_faceMapping;  // of the shell at hand
};

top_product_builder::top_product_builder(model_definition& definition,
                                         scene_node_allocator& allocator)
    : m_model(definition.base()), m_nodes(allocator) {
  for (traversal_of_property* property : std::initializer_list<traversal_of_property*>{
           &xform, &container, &assembly, &categoryTraversal, &layerTraversal, &styleTraversal,
           &textureTraversal, &groupTraversal})
    property->enable();
  container.handleReplicaAsInstance(true);
  if (definition.styleLayer.getNumPresentations() > 0)
    m_presentation = definition.styleLayer.getPresentation(0);
  usePresentation(m_presentation);
  useGroups(&definition);
  connect(callback.every(), &top_product_builder::enter);
  connect(callback.post_every(), &top_product_builder::leave);
}

scene_node* top_product_builder::build(shape_definition_representation* top) {
  scene_graph& graph = *m_model.sceneGraph.createGraph();
  rebuildLayers(graph);
  rebuildCategories(graph);
  m_frames.push_back({0});
  traverse(top);
  return m_children.size() == 1 ? m_children[0].node : nullptr;
}

// ---- Layers and the filter

void top_product_builder::rebuildLayers(scene_graph& graph) {
  const layer_set* const layers = layerTraversal.getLayerSet();
  int count = 0;
  for (int i = 0; layers && i < layers->getNumLayers(); ++i) {
    const label* const name = layers->getLayer(i)->getName();
    const bool included =
        m_model.filter.includes(kLayerNames, name ? name->asIString() : krString::IString());
    m_sceneLayers.push_back(included ? count++ : -1);
  }
  graph.deleteLayers();
  scene_graph_layer* const table = graph.createLayers(count);
  for (int i = 0; i < std::ssize(m_sceneLayers); ++i)
    if (m_sceneLayers[i] >= 0) copyLayer(*layers->getLayer(i), table[m_sceneLayers[i]]);
}

void top_product_builder::rebuildCategories(scene_graph& graph) const {
  const category_set* const categories = categoryTraversal.getCategorySet();
  const layer_set* const layers = layerTraversal.getLayerSet();
  const int count = categories ? categories->getNumCategories() : 0;
  graph.deleteCategories();
  scene_graph_category* const table = graph.createCategories(count);
  for (int i = 0; layers && i < count; ++i) {
    const presentation_category_assignment& category = *categories->getCategory(i);
    kr::vector<int> members;
    for (int k = 0; k < layers->getNumLayers(); ++k)
      if (m_sceneLayers[k] >= 0 && category.isLayerPresent(layers->getLayer(k)))
        members.append(m_sceneLayers[k]);
    table[i].initialize(const_cast<label*>(category.getName()),
                        const_cast<text*>(category.getDescription()), members);
  }
}

bool top_product_builder::excludes(FilterKind kind, const entity* named) const {
  const label* const name = named ? named->getName() : nullptr;
  return name && m_model.filter.excludes(kind, name->asIString());
}

bool top_product_builder::excludesStyle(const surface_style_usage* usage) const {
  const surface_side_style* const style = usage ? usage->getStyle() : nullptr;
  if (!style) return false;
  const fill_area_style* const fill = style->getFillAreaStyle();
  const layered_shader* const shader = style->getLayeredShader();
  for (const entity* named : std::initializer_list<const entity*>{
           style, fill, fill ? fill->getColour() : nullptr, shader})
    if (excludes(kAppearanceNames, named)) return true;
  for (int i = 0; shader && i < shader->getNumShaders(); ++i)
    if (excludes(kAppearanceNames, shader->getShader(i))) return true;
  return false;
}

bool top_product_builder::isFilteredOut(const entity* visited) const {
  for (int i = 0; i < layerTraversal.getNumLayers(); ++i)
    if (m_sceneLayers[layerTraversal.getLayerID(i)] < 0) return true;
  return excludesStyle(styleTraversal.getSurfaceStyle(true)) ||
         excludesStyle(styleTraversal.getSurfaceStyle(false)) || excludes(kEntityNames, visited);
}

// ---- The walk

const top_product_builder::ClassFacts& top_product_builder::factsOf(const entity& e) {
  auto [place, isNew] = m_facts.insert(&typeid(e));
  if (isNew)
    place.value() = {.kind = classify(e),
                     .isSameKind = isSameForClass(e),
                     .isShape = bool(dynamic_cast<const shape_representation*>(&e)),
                     .isSwitch = bool(dynamic_cast<const hierarchical_switch*>(&e)),
                     .isHierarchical = bool(dynamic_cast<const hierarchical_item*>(&e))};
  return place.value();
}

node_kind top_product_builder::kindOf(const entity& e) {
  const ClassFacts& facts = factsOf(e);
  return facts.isSameKind ? facts.kind : classify(e);
}

void top_product_builder::enter(entity* visited) {
  ++m_frames.back().numEntered;
  m_filteredOut = isFilteredOut(visited);
  if (m_filteredOut) return prune();
  const ClassFacts& facts = factsOf(*visited);
  const ShownShape* const shape = facts.isShape ? &shownShape(visited) : nullptr;
  m_frames.push_back({m_children.size(), &facts, shape});
  if (!shape) return;
  traverseShape(*shape);
  prune();
}

// Visits what a shape holds, in place of its own way down, which passes its placements too. A part
// has one for each of its instances, so that would take quadratic time.
void top_product_builder::traverseShape(const ShownShape& shown) {
  const shape_representation& shape = *shown.shape;
  for (const kr::Reference<representation_item>& item : shown.items) traverse(item.get());
  for (int i = 0; i < shape.getNumRelationships(); ++i) traverse(shape.getRelationship(i));
  for (int i = 0; i < shape.getNumRelationshipsWithTransform(); ++i)
    traverse(shape.getRelationshipWithTransform(i));
  for (int i = 0; i < shape.getNumExternalShapes(); ++i) traverse(shape.getExternalShape(i));
}

const top_product_builder::ShownShape& top_product_builder::shownShape(const entity* visited) {
  auto [place, isNew] = m_shapes.insert(visited);
  ShownShape& shown = place.value();
  if (!isNew) return shown;
  shown.shape = dynamic_cast<const shape_representation*>(visited);
  for (representation_iterator at(shown.shape); at.valid(); at.next()) {
    representation_item* const item = at.getItem();
    if (kindOf(*item) == node_kind::kNone) continue;
    shown.items.push_back(item);
    follow(item);
  }
  if (auto* const context =
          dynamic_cast<geometric_representation_context*>(shown.shape->getContextOfItems()))
    shown.tolerances = context->getToleranceTable();
  const bool isOwnUnit =
      shown.shape->hasBeenPart() || (shown.tolerances && shown.tolerances->isLengthUnitSet());
  if (isOwnUnit) {
    const kr::Reference table = shown.tolerances ? shown.tolerances : new tolerance_table;
    shown.unit = table->getLengthUnit()->evalMagnitude();
  }
  followShape(shown);
  return shown;
}

// From now on the model passes its changes on, which put the graph out of date.
void top_product_builder::follow(const entity* e) {
  m_model.stopListening(e);
  m_model.listenToValueModifications(e);
  m_model.listenToAppearanceModifications(e);
}

// A shape passes on neither the changes of its unit nor those of the relationships in it, and its
// own reach the model only if it is a product's.
void top_product_builder::followShape(const ShownShape& shown) {
  const shape_representation& shape = *shown.shape;
  if (shown.tolerances) follow(shown.tolerances.get());
  for (int i = 0; i < shape.getNumRelationships(); ++i) follow(shape.getRelationship(i));
  for (int i = 0; i < shape.getNumRelationshipsWithTransform(); ++i)
    follow(shape.getRelationshipWithTransform(i));
  if (!shape.getModel()) follow(&shape);
}

void top_product_builder::leave(entity* visited) {
  if (std::exchange(m_filteredOut, false)) return;
  const auto [firstChild, facts, shape, numEntered] = m_frames.back();
  const Children children = Children(m_children).subspan(firstChild);
  const node_kind kind = facts->isSameKind ? facts->kind : classify(*visited);
  const bool placed = xform.getEntity(-1) == visited;
  scene_node* node = kind == node_kind::kGroup ? makeStructure(visited, placed, children)
                                               : styled(makeNode(visited, kind, children));
  if (shape) node = asPart(*shape, node);
  if (node && placed) node = wrap(visited, node);

  m_frames.pop_back();
  m_children.resize(firstChild);
  if (node) m_children.push_back({node, m_frames.back().numEntered - 1});
}

// ---- Nodes

scene_node* top_product_builder::styled(scene_node* node) const {
  if (!node) return nullptr;
  node->setPointStyle(styleTraversal.getPointStyle());
  node->setCurveStyle(styleTraversal.getCurveStyle());
  for (const bool front : {true, false})
    if (const surface_style_usage* const usage = styleTraversal.getSurfaceStyle(front))
      node->setSurfaceStyle(front, usage->getStyle());
  node->setVisible(styleTraversal.getVisible());
  if (layerTraversal.getNumLayers() > 0)
    node->setLayerIndex(m_sceneLayers[layerTraversal.getLayerID(0)]);
  return node;
}

scene_node* top_product_builder::wrap(entity* shown, scene_node* content) {
  scene_node_transform* const node = m_nodes.newNodeTransform(shown, content);
  transformation_matrix place = xform.getLocalTransform(-1);
  if (const krLinear::Vector shift = shiftOfFrame(*shown); shift.length2() > 0) {
    krLinear::AffineMatrix matrix = place.getMatrix();
    place.setTransform(matrix.translate(shift));
  }
  node->setTransform(place);
  return styled(node);
}

scene_node* top_product_builder::makeNode(entity* shown, node_kind kind, Children children) {
  switch (kind) {
    case node_kind::kPoint:
      return makePoint(shown);
    case node_kind::kCurve:
      return m_nodes.newCurve(shown);
    case node_kind::kMesh:
      copyTexture(shown);
      return makeMesh(shown);
    case node_kind::kSurface:
      copyTexture(shown);
      return m_nodes.newSurface(shown);
    case node_kind::kFaceSurface:
      return m_nodes.newSurface(shown);
    case node_kind::kShell:
      return makeShell(shown);
    case node_kind::kBrep:
      return makeBrep(shown, children);
    case node_kind::kLight:
      return makeLight(shown);
    case node_kind::kExternalModel: {
      auto* const external = static_cast<external_shape*>(shown);
      external->belongsToModel(&m_model);
      return m_nodes.newExternalModel(shown, external);
    }
    case node_kind::kUnknown:
      std::fprintf(stderr, "Implementation error: %s line %d: %s\n",
                   "ModelDefn/model/algorithms/md_scene_graph_top_product_builder", 786,
                   shown->getTypeName().asChar());
      return nullptr;
    default:
      return nullptr;
  }
}

scene_node* top_product_builder::makePoint(entity* shown) {
  geometric_representation_item* const item = shown->asGeometricItem();
  const point* const place = m_frames.back().facts->isHierarchical
                                 ? static_cast<hierarchical_point*>(item)->getPoint()
                                 : static_cast<point*>(item);
  scene_point* const node = m_nodes.newPoint(shown);
  node->setPoint(place->evalPoint());
  return node;
}

scene_node* top_product_builder::makeLight(entity* shown) {
  const auto* const leaf = dynamic_cast<hierarchical_light*>(shown);
  scene_light* const node = m_nodes.newLight(shown);
  node->set(leaf ? leaf->getLight() : dynamic_cast<light*>(shown));
  return node;
}

scene_node* top_product_builder::makeMesh(entity* shown) {
  scene_mesh* const node = m_nodes.newMesh(shown);
  if (node->getEntity()->getEntityLOD()) return node;
  const auto* const leaf = dynamic_cast<hierarchical_geometric_mesh*>(shown);
  const geometric_mesh& mesh = leaf ? *leaf->getMesh() : dynamic_cast<geometric_mesh&>(*shown);
  try {
    recordLevels(*node->getEntity(), mesh);
  } catch (...) {  // as of a listener: half a record would pass for the whole
    m_model.lod.deleteDetails(node->getEntity());
    throw;
  }
  return node;
}

void top_product_builder::recordLevels(persistent_entity& handle, const geometric_mesh& mesh) {
  entity_lod* const record = handle.createEntityLOD();
  mesh_levels* const levels = record->createMeshLevels();
  record->followEntity();  // first, since a listener may change the mesh
  for (int i = 0; i < mesh.getNumMeshDetails(); ++i) {
    mesh_detail* const detail = mesh.getMeshDetail(i);
    if (m_model.unload.opened() && !isHeldByOthers(*detail)) m_model.unload.unload(detail);
    if (levels->findDetail(detail) < 0) levels->addDetail(detail);
  }
}

scene_node* top_product_builder::makeShell(entity* shown) {
  copyTexture(shown);
  scene_shell* const node = m_nodes.newShell(shown);
  node->setOuter(brep.isClosedShellOuter());
  copyFaceStyles(shown, *node);
  return node;
}

scene_node* top_product_builder::makeBrep(entity* shown, Children children) {
  scene_brep* const node = m_nodes.newBrep(shown);
  for (const Child& child : children)
    if (auto* const shell = dynamic_cast<scene_shell*>(child.node)) node->addShell(shell);
  return node;
}

scene_node* top_product_builder::makeSwitch(hierarchical_switch& shown, Children children) {
  scene_node_switch* const node = m_nodes.newNodeSwitch(&shown);
  for (const Child& child : children) {
    const int i = node->addItem(child.node);
    node->setEnabled(i, shown.isEnabled(child.place));
    node->setValue(i, shown.getValue(child.place));
  }
  return node;
}

scene_node* top_product_builder::makeStructure(entity* shown, bool placed, Children children) {
  if (children.empty()) return styled(m_nodes.newNull(shown));
  if (m_frames.back().facts->isSwitch)
    return styled(makeSwitch(dynamic_cast<hierarchical_switch&>(*shown), children));
  if (children.size() == 1) {
    scene_node* const only = children[0].node;
    if (placed || typeid(*only) == typeid(scene_node_part)) return only;
    return styled(m_nodes.newNodeReference(shown, only));
  }
  scene_node_group* const node = m_nodes.newNodeGroup(shown);
  for (const Child& child : children) node->addItem(child.node);
  return styled(node);
}

// The content itself, unless the shape is that of a product.
scene_node* top_product_builder::asPart(const ShownShape& shown, scene_node* content) {
  shape_definition_representation* const product = shown.shape->getShapeDefinitionRepr();
  if (!product) return inUnitAround(shown, content);
  const kr::Reference table = shown.tolerances ? shown.tolerances : new tolerance_table;
  return inUnitAround(shown,
                      styled(m_nodes.newNodePart(product, content, shown.unit, table.get())));
}

// The unit of the nearest shape around the entity at hand that has one, or of the nearest part.
double top_product_builder::unitAround(bool ofPart) const {
  for (size_t i = m_frames.size() - 1; i-- > 0;) {
    const ShownShape* const around = m_frames[i].shape;
    if (around && (ofPart ? bool(around->shape->getShapeDefinitionRepr()) : around->unit != 0))
      return around->unit;
  }
  return 0;
}

// The frame by which a shape is placed lies in that shape, and is measured in its unit. But the
// shape comes to its place in the unit around it, so the frame is looked for in a wrong one.
krLinear::Vector top_product_builder::shiftOfFrame(const entity& placed) {
  const representation* shape = nullptr;
  const representation_item* frame = nullptr;
  krLinear::Vector scale(1, 1, 1);
  if (const auto* const instance = dynamic_cast<const mapped_item*>(&placed)) {
    const representation_map* const source = instance->getMappingSource();
    if (!source || !instance->getMappingTarget()) return {};
    shape = source->getMappedRepresentation();
    frame = source->getMappingOrigin();
    instance->getScale(scale.x, scale.y, scale.z);
  } else if (const auto* const related =
                 dynamic_cast<const shape_representation::placed_relationship*>(&placed)) {
    if (!related->getTransform()->getTransformItem2()) return {};
    shape = related->getRepresentation1();
    frame = related->getTransform()->getTransformItem1();
    related->getScale(scale.x, scale.y, scale.z);
  }
  const transformation_matrix* const own = matrix_of_frame(frame);
  if (!own) return {};
  krLinear::Vector at;
  own->getMatrix().getTranslate(at);
  if (at.length2() == 0) return {};
  const double rest = 1 - scene_node_part::unitScale(shownShape(shape).unit, unitAround(false));
  return {at.x * rest / scale.x, at.y * rest / scale.y, at.z * rest / scale.z};
}

// The graph itself scales parts, each to the unit of the part around it. But a shape that is no
// product any more, and so no part, keeps its unit. Its scale belongs to its place, like the matrix
// there, as it may also stand in shapes with other units.
scene_node* top_product_builder::inUnitAround(const ShownShape& shown, scene_node* node) {
  const bool isPart = shown.shape->getShapeDefinitionRepr();
  const double scale =
      scene_node_part::unitScale(isPart ? unitAround(true) : shown.unit, unitAround(false));
  constexpr double kRounding = 1e-12;
  if (!node || std::abs(scale - 1) < kRounding) return node;
  scene_node_transform* const scaled = m_nodes.newNodeTransform(xform.getEntity(-1), node);
  transformation_matrix matrix;
  matrix.setDim(3);
  matrix.setIsCartesianTransformation();
  matrix.setTransform(krLinear::AffineMatrix(scale));
  matrix.setScale(scale);
  scaled->setTransform(matrix);
  return styled(scaled);
}

void top_product_builder::copyTexture(entity* shown) {
  const textured_item* const item = textureTraversal.getTexturedItem();
  if (!item) return;
  persistent_entity* const handle = m_model.persistent.createPersistent(shown);
  handle->createEntityTexture()->setBitmapTexture(item->getTexture());
  textured.insert(handle);
}

const surface_side_style* top_product_builder::styleOfFace(const face* asked) {
  if (!m_faceStyles) m_faceStyles.emplace(m_presentation ? m_presentation->getStyleSet() : nullptr);
  const presentation_style_assignment* styles = m_faceStyles->firstStyle(asked);
  if (const auto* oriented = dynamic_cast<const oriented_face*>(asked); oriented && !styles)
    styles = m_faceStyles->firstStyle(oriented->getFaceElement());
  const surface_style_usage* const usage = styles ? styles->getSurfaceStyle(true) : nullptr;
  return usage ? usage->getStyle() : nullptr;
}

void top_product_builder::copyFaceStyles(const entity* shown, scene_shell& node) {
  const entity_spline_fit* const fit = node.getEntity()->getEntitySplineFit();
  if (!fit) return m_model.splineFit.noteMissing();
  const int numFaces = fit->getNumFaces();
  node.setNumFaces(numFaces);
  const auto setStyle = [&](int i, const surface_side_style* style) {
    if (style) node.setFaceStyle(i, true, style);
  };
  if (const connected_face_set* const faces = faceSetOf(shown)) {
    kr::vector<int>& mapping = m_faceMapping;  // faces may have gone since it was made
    fit->getFaceMapping(mapping);
    for (int i = 0; i < std::min(mapping.size(), numFaces); ++i)
      if (mapping[i] >= 0 && mapping[i] < faces->getNumFaces())
        setStyle(i, styleOfFace(faces->getFace(mapping[i])));
  } else if (const auto* const leaf = dynamic_cast<const hierarchical_shell*>(shown)) {
    if (leaf->getFaceStyles().size() != numFaces) return;
    for (int i = 0; i < numFaces; ++i) setStyle(i, leaf->getFaceStyles()[i].get());
  }
}

// Several products without one above them get one, which is no edit. But a listener that hears of
// it may add more of them, or change what the builder has read by then; hence before it is made.
kr::Reference<shape_definition_representation> completeProducts(model& m) {
  const kr::Reference top = find_top_shape_definition_representation(&m);
  const bool isChanged = m.sceneGraph.createGraph()->noteCompletion();
  return isChanged ? find_top_shape_definition_representation(&m) : top;
}

}  // namespace

scene_node* scene_graph_top_product_builder::create() {
  model_definition* const definition = getModel()->getModelDefn();
  if (!definition || getModel()->product.getNumProducts() < 1) return nullptr;
  const kr::Reference top = completeProducts(*getModel());
  top_product_builder builder(*definition, *getAllocator());
  scene_node* const root = builder.build(top.get());
  for (const auto& before : std::exchange(m_textured, std::move(builder.textured)))
    if (!m_textured.contains(before) && before->getEntityTexture())
      before->getEntityTexture()->setBitmapTexture(nullptr);
  return root;
}

}  // namespace krModelDefn
