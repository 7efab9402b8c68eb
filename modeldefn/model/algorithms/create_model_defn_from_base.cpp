// One walk through the scene graph, with a stack of the open nodes. A leaf becomes an item, and a
// node that closes makes a group of the items below it. Parts rise further, up to the part around
// them, and gather the transforms on their way. A node that comes again is looked up, unless parts
// have risen out of it.

#include "modeldefn/model/algorithms/create_model_defn_from_base.h"

#include <cmath>
#include <deque>
#include <set>

#include "krOS/AppOutput.h"
#include "krUtil/Finally.h"
#include "modelbase/measure/measure_with_unit.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/product/mapped_item.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/representation_context.h"
#include "modelbase/product/top_shape.h"
#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/substitution.h"
#include "modelbase/texture/bitmap_texture.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/items/affine_transformation_operator.h"
#include "modeldefn/items/placement.h"
#include "modeldefn/model/algorithms/node_geometry.h"
#include "modeldefn/model/algorithms/node_styles.h"

namespace krModelDefn {

using krLinear::AffineMatrix;
using krLinear::Vector;

namespace {

// A matrix in the form in which instances hold it: a scale along the axes, then a frame.
struct ScaledFrame {
  explicit ScaledFrame(const AffineMatrix& matrix) {
    krLinear::Point origin;
    Vector x, y, z;
    matrix.getFrame(origin, x, y, z);
    const Vector lengths(x.length(), y.length(), z.length());
    constexpr double kSmallest =
        1e-6;  // of an instance's factors, and the noise of single precision
    const auto isSquare = [](const Vector& a, const Vector& b) {
      return a.length() > kSmallest && std::abs(a * b) <= kSmallest * a.length() * b.length();
    };
    if (!isSquare(x, y) || !isSquare(y, z) || !isSquare(z, x)) {
      frame = new affine_transformation_operator_3d(matrix);
      return;
    }
    x /= lengths.x;
    z /= lengths.z;
    frame = create_axis2_placement_3d(origin.x, origin.y, origin.z, z.x, z.y, z.z, x.x, x.y, x.z);
    const Vector factors(lengths.x, std::copysign(lengths.y, matrix.det3x3()), lengths.z);
    constexpr double kRounding = 1e-12;
    if ((factors - scale).length() > kRounding) scale = factors;
  }

  kr::Reference<geometric_representation_item> frame;
  Vector scale{1, 1, 1};
};

// Any table fits a unit that is not known.
bool hasLengthUnit(const tolerance_table& table, double metres) {
  constexpr double kRounding = 1e-12;
  return !(metres > 0) || std::abs(table.getLengthUnit()->evalMagnitude() / metres - 1) < kRounding;
}

// A part's node may have no table, or one that tells another unit than its own.
void setLengthUnit(tolerance_table& table, double metres) {
  if (hasLengthUnit(table, metres)) return;
  kr::Reference<length_unit> unit = create_length_unit(name_of_length_unit(metres, false));
  if (!unit)
    unit = new length_conversion_unit(
        new label("unit"),
        new length_measure_with_unit(new length_measure(metres), new length_si_unit(si_no_prefix)));
  table.setLengthUnit(unit);
}

tolerance_table& tableOf(const representation& shape) {
  return *static_cast<geometric_representation_context*>(shape.getContextOfItems())
              ->getToleranceTable();
}

kr::Reference<presentation_layer_assignment> createLayer(const scene_graph_layer& from) {
  const kr::Reference layer = new presentation_layer_assignment(
      const_cast<label*>(from.getName()), const_cast<text*>(from.getDescription()),
      from.hasNumber() ? from.getNumber() : -1);
  layer->setVisible(from.getIsVisible());
  layer->setUUID(from.getUUID().get());
  layer->setSymmetricInfo(from.getSymmetricPoint(), from.getSymmetricDirection());
  layer->setSymmetric(from.isSymmetric());
  if (from.hasColour()) {
    float rgba[4];
    from.getColour(rgba);
    layer->setColour(rgba);
  }
  return layer;
}

void copyName(const label* name, representation_item& item) {
  if (name) item.setName(const_cast<label*>(name));
}

// Of a shell whose levels are loaded. Face i is mesh i of each.
template <class IsWanted>
kr::Reference<geometric_mesh> facesOf(const geometric_mesh& shell, IsWanted isWanted) {
  kr::Reference<geometric_mesh> part;
  for (int level = 0; level < shell.getNumMeshDetails(); ++level) {
    mesh_detail& whole = *shell.getMeshDetail(level);
    const kr::Reference meshes = new mesh_data;
    for (int i = 0; i < whole.getNumMeshes(); ++i)
      if (isWanted(i)) meshes->appendMesh(whole.getMeshData()->getMesh(i));
    const kr::Reference detail = new mesh_detail(
        meshes, const_cast<tessellation_settings*>(whole.getTessellationSettings()));
    if (part)
      part->addMeshDetail(detail);
    else
      part = new geometric_mesh(detail);
  }
  return part;
}

}  // namespace

create_model_defn_from_base::create_model_defn_from_base(const char* systemName, model* source,
                                                         const scene_graph* graph)
    : scene_graph_traversal(graph), m_systemName(systemName), m_source(source) {}

create_model_defn_from_base::~create_model_defn_from_base() = default;

kr::Reference<model> create_model_defn_from_base::perform() {
  if (!m_source || !getSceneGraph()) return nullptr;
  scene_graph* const graph = m_source->sceneGraph.getGraph();
  if (graph) graph->dropGuestLooks();
  // What rules do to external models can't become a style, as these are shared with the source. So
  // the rules go along there, and the styles have to be those that they started from.
  const bool keepsRules =
      graph && graph->hasExternalModels() && m_source->style.getNumSubstitutions() > 0;
  if (keepsRules) m_source->style.dropAppearance(*graph);
  const krUtil::Finally end([&] {
    if (keepsRules) m_source->style.setOwnAppearance(*graph);
  });
  m_survey.emplace(getSceneGraph());
  m_model = new model;
  m_presentation = (new model_definition(m_model.get()))->styleLayer.createPresentation();
  copyModelSettings();
  for (int i = 0; keepsRules && i < m_source->style.getNumSubstitutions(); ++i)
    m_model->style.addSubstitution(m_source->style.getSubstitution(i));
  createLayersAndCategories();

  enableAllChoices(true);
  m_items.rehash(m_survey->getNumLinks());
  m_groups.emplace_back();
  traverse();
  assembleTops();
  fillShapes();
  assignStyles();
  if (m_model->product.getNumProducts() == 0) m_model.reset();
  return m_model;
}

void create_model_defn_from_base::createLayersAndCategories() {
  const scene_graph& graph = *getSceneGraph();
  layer_set& layers = *m_presentation->getLayerSet();
  for (int i = 0; i < graph.getNumLayers(); ++i) layers.addLayer(createLayer(*graph.getLayer(i)));
  for (int i = 0; i < graph.getNumCategories(); ++i) {
    const scene_graph_category& from = *graph.getCategory(i);
    const kr::Reference category = new presentation_category_assignment(
        const_cast<label*>(from.getName()), const_cast<text*>(from.getDescription()));
    for (int k = 0; k < from.getNumLayers(); ++k)
      if (graph.getLayer(from.getLayer(k))) category->addLayer(layers.getLayer(from.getLayer(k)));
    m_presentation->getCategorySet()->addCategory(category);
  }
}

void create_model_defn_from_base::copyModelSettings() {
  if (m_source->unload.opened() || m_source->unload.areAnyEntitiesUnloaded())
    m_model->unload.open();
  m_model->stitch.copyFrom(m_source->stitch);
  if (tpf_read_model* const reader = m_source->file.getTPFReader())
    m_model->file.setTPFReader(reader, reader == m_source->file.getOwnTPFReader());
  m_model->file.addSearchPathsOf(m_source->getRootModel()->file);
  const krString::IString location = m_source->file.getModelLocation();
  if (!location.isEmpty()) m_model->file.setFilename(location);
}

// ---- Presentation

void create_model_defn_from_base::present(entity* made, int layer, bool hidden,
                                          const node_looks& looks) {
  if (getSceneGraph()->getLayer(layer))
    m_presentation->getLayerSet()->getLayer(layer)->addItem(made);
  const bool hasLooks = looks.node && (looks.kinds & node_styles::kindsOf(*looks.node));
  if (hasLooks || hidden) m_styleTargets.push_back({made, looks, hidden});
}

void create_model_defn_from_base::associateNodeAndEntity(const scene_node* node, entity* made,
                                                         const node_looks& looks) {
  present(made, m_survey->getOwnLayer(node), m_survey->isAlwaysHidden(node), looks);
}

// A picture of the entity's own, such as its baked occlusion.
void create_model_defn_from_base::copyTexture(const scene_node& node, const entity& made) {
  entity_bitmap_texture* const record =
      node.getEntity() ? node.getEntity()->getEntityTexture() : nullptr;
  if (!record) return;
  const temporary_load load(*record);
  if (load.failed())
    return krOS::AppOutput::getInstance().error(
        "Error: The picture of \"%s\" could not be loaded.\n",
        node.getName() ? node.getName()->asMultibyte() : "");
  if (!record->getBitmaptextures()) return;
  const kr::Reference textured = new textured_item(&made);
  textured->addTexture(record->getBitmaptextures());
  if (!m_presentation->getTextureSet()) m_presentation->setTextureSet(new textured_set);
  m_presentation->getTextureSet()->addItem(textured);
}

void create_model_defn_from_base::assignStyles() {
  m_model->style.importMaterials(m_source, true);
  m_model->style.importShaders(m_source, true);
  node_styles converter(m_model->style);
  for (hierarchical_shell* const shell : m_shells) converter.adoptFaceStyles(*shell);
  for (const StyleTarget& target : std::exchange(m_styleTargets, {})) {
    const auto styles = converter.createAssignment(target.looks);
    if (!styles && !target.hidden) continue;
    const kr::Reference styled = new styled_item(target.styled.get());
    styled->setVisible(!target.hidden);
    styled->addStyle(styles);
    m_presentation->getStyleSet()->addItem(styled);
  }
}

// ---- Leaves

hierarchical_item* create_model_defn_from_base::findHierarchicalItem(const scene_node* node) const {
  const auto found = m_items.find(m_survey->variantOf(m_survey->plainOf(placeOf(node))));
  return found == m_items.end() ? nullptr : found.value();
}

// Where only a style of the whole sets a node apart from the plain place of the same thing, it
// shows the item made there, which may not have been met yet.
bool create_model_defn_from_base::addPainted(const scene_node* node) {
  const scene_survey::Place place = placeOf(node), plain = m_survey->plainOf(place);
  const scene_node* const above = m_groups.back().node;
  if (m_survey->makeSame(plain, place) || isOpen(plain.node) ||
      (above && scene_survey::keyOf(above) == scene_survey::keyOf(node)))
    return false;
  hierarchical_item*& made = m_items[m_survey->variantOf(plain)];
  Item item = made;
  if (!made) {
    const std::size_t firstItem = m_openItems.size();
    m_groups.push_back({.unit = m_groups.back().unit, .firstItem = firstItem});
    makePlain(plain);
    m_groups.pop_back();
    item = made;
    m_openItems.resize(firstItem);
  }
  if (item) addGeometry(node, item, m_survey->paintOf(place));
  return true;
}

void create_model_defn_from_base::makePlain(const scene_survey::Place& plain) {
  const unsigned before = std::exchange(m_covered, plain.covered);
  const_cast<scene_node*>(plain.node)->traverse(*this);
  m_covered = before;
}

void create_model_defn_from_base::addGeometry(const scene_node* node, const Item& item,
                                              const node_looks& paint) {
  m_openItems.push_back({item, paint, m_survey->isHiddenHereOnly(node)});
}

// The item, in a group that tells what holds at this place only.
create_model_defn_from_base::Item create_model_defn_from_base::placed(const OpenItem& open) {
  if (open.paint.kinds == 0 && !open.hidden) return open.item;
  const kr::Reference cover = new hierarchical_group;
  cover->appendItem(open.item);
  present(cover.get(), -1, open.hidden, open.paint);
  return cover;
}

template <class Create>
void create_model_defn_from_base::visitLeaf(scene_node* node, Create create) {
  if (addPainted(node)) return;
  hierarchical_item*& made = m_items[m_survey->variantOf(placeOf(node))];
  if (made) return addGeometry(node, made);
  const kr::Reference item = create();
  if (!item) return;
  made = item.get();
  copyName(node->getName(), *item);
  const bool hasLooks = dynamic_cast<hierarchical_geometry*>(item.get()) ||
                        dynamic_cast<hierarchical_external_model*>(item.get());
  associateNodeAndEntity(node, item.get(), {node, hasLooks ? kAllStyles & ~m_covered : 0});
  copyTexture(*node, *item);
  addGeometry(node, item);
}

void create_model_defn_from_base::visitLight(scene_light* node) {
  if (const kr::Reference lamp = node->get())
    visitLeaf(node, [&] { return new hierarchical_light(lamp); });
}

void create_model_defn_from_base::visitPoint(scene_point* node) {
  visitLeaf(node, [&] { return new hierarchical_point(new cartesian_point(node->getPoint())); });
}

void create_model_defn_from_base::visitCurve(scene_curve* node) {
  visitLeaf(node, [&] { return create_item_from_fit(*node); });
}

void create_model_defn_from_base::visitSurface(scene_surface* node) {
  visitLeaf(node, [&] { return create_item_from_fit(*node); });
}

void create_model_defn_from_base::visitShell(scene_shell* node) {
  visitLeaf(node, [&] {
    const Item item = create_item_from_fit(*node);
    if (auto* const shell = dynamic_cast<hierarchical_shell*>(item.get()))
      m_shells.push_back(shell);
    auto* const meshes = dynamic_cast<hierarchical_geometric_mesh*>(item.get());
    return meshes && node->numFaceStyles(true) > 0 ? divideByStyle(meshes, *node) : item;
  });
}

// A mesh has one style, so the faces of each style make an item of their own.
create_model_defn_from_base::Item create_model_defn_from_base::divideByStyle(
    const kr::Reference<hierarchical_geometric_mesh>& item, const scene_shell& shell) {
  const geometric_mesh& whole = *item->getMesh();
  const auto styleOf = [&](int i) { return m_survey->firstLike(shell.getFaceStyle(i, true)); };
  std::vector<const surface_side_style*> styles;
  std::deque<temporary_load> loads;
  for (int level = 0; level < whole.getNumMeshDetails(); ++level) {
    if (loads.emplace_back(*whole.getMeshDetail(level)).failed()) return item;
    for (int i = 0; i < whole.getMeshDetail(level)->getNumMeshes(); ++i)
      if (std::ranges::find(styles, styleOf(i)) == styles.end()) styles.push_back(styleOf(i));
  }
  const kr::Reference group = new hierarchical_group;
  for (const surface_side_style* const style : styles) {
    const kr::Reference part =
        new hierarchical_geometric_mesh(facesOf(whole, [&](int i) { return styleOf(i) == style; }));
    group->appendItem(part);
    const scene_node* looks = &shell;
    if (style) {
      scene_null& painted = m_paintedFaces.emplace_back();
      painted.setSurfaceStyle(true, style);
      painted.setSurfaceStyle(false, shell.getSurfaceStyle(false));
      looks = &painted;
    }
    present(part.get(), -1, false, {looks, kAllStyles & ~m_covered});
  }
  return group;
}

void create_model_defn_from_base::visitMesh(scene_mesh* node) {
  visitLeaf(node, [&] { return create_item_from_meshes(*node); });
}

void create_model_defn_from_base::visitNull(scene_null* node) {
  visitLeaf(node, [&] { return createGroup(node); });
}

bool create_model_defn_from_base::preExternalModel(scene_external_model* node) {
  visitExternalShape(node, node->getExternalShape());
  return false;
}

void create_model_defn_from_base::visitExternalShape(scene_node* node, external_shape* original) {
  if (!original) return;
  visitLeaf(node, [&] {
    external_shape*& known = m_externalShapes[original];
    const kr::Reference copy = known ? kr::Reference(known) : original->copyFor(m_model.get());
    known = copy.get();
    return new hierarchical_external_model(copy);
  });
}

bool create_model_defn_from_base::visitBrep(scene_brep* node) {
  if (!openGroup(node)) return false;
  for (int i = 0; i < node->numShells(); ++i) visitShell(node->getShell(i));
  closeGroup();
  return false;
}

// ---- Groups

bool create_model_defn_from_base::preNodeGroup(scene_node_group* node) { return openGroup(node); }
bool create_model_defn_from_base::preNodeSwitch(scene_node_switch* node) { return openGroup(node); }
bool create_model_defn_from_base::preNodeReference(scene_node_reference* node) {
  scene_node* const item = node->getItem();
  if (!item || typeid(*item) != typeid(scene_external_model) || !repeats(*item, *node) ||
      !m_survey->lookAlike(item, node))
    return openGroup(node);
  visitExternalShape(node, static_cast<scene_external_model*>(item)->getExternalShape());
  return false;
}

bool create_model_defn_from_base::preNodeTransform(scene_node_transform* node) {
  if (!openGroup(node)) return false;
  m_groups.back().matrix = &node->getTransform().getMatrix();
  return true;
}

// In a damaged file a thing may stand in itself.
bool create_model_defn_from_base::isOpen(const scene_node* node) const {
  return std::ranges::any_of(m_groups, [=](const Group& group) { return group.node == node; });
}

bool create_model_defn_from_base::openGroup(scene_node* node) {
  if (addPainted(node)) return false;
  hierarchical_item*& made = m_items[m_survey->variantOf(placeOf(node))];
  if (made) {
    addGeometry(node, made);
    return false;
  }
  pushGroup({.node = node,
             .unit = m_groups.back().unit,
             .made = &made,
             .firstItem = m_openItems.size(),
             .firstInstance = m_openInstances.size()});
  return true;
}

void create_model_defn_from_base::pushGroup(Group group) {
  group.paint = m_survey->ownPaintOf(placeOf(group.node));
  m_covered |= group.paint.kinds;
  m_groups.push_back(std::move(group));
}

create_model_defn_from_base::Group create_model_defn_from_base::popGroup() {
  Group child = std::move(m_groups.back());
  m_groups.pop_back();
  m_covered &= ~child.paint.kinds;
  return child;
}

std::span<const create_model_defn_from_base::OpenItem> create_model_defn_from_base::itemsOf(
    const Group& closed) const {
  return std::span(m_openItems).subspan(closed.firstItem);
}

std::span<create_model_defn_from_base::Instance> create_model_defn_from_base::instancesOf(
    const Group& closed) {
  return std::span(m_openInstances).subspan(closed.firstInstance);
}

void create_model_defn_from_base::closeGroup() {
  const Group child = popGroup();
  liftInstances(child);
  if (itemsOf(child).empty() || isOwnGroupOfPart(child)) return;
  if (!child.isMatrixApplied) return groupItems(child);
  const Item item = placed(itemsOf(child).front());
  m_openItems.resize(child.firstItem);
  addGeometry(child.node, item);
}

// A shape holds no item twice.
bool create_model_defn_from_base::isOwnGroupOfPart(const Group& child) const {
  const scene_node_part* const part = m_groups.back().part;
  const scene_node& node = *child.node;
  if (!part || child.paint.kinds != 0 ||
      (typeid(node) != typeid(scene_node_group) && typeid(node) != typeid(scene_node_reference)) ||
      !repeats(node, *part))
    return false;
  std::set<const hierarchical_item*> held;
  return std::ranges::all_of(itemsOf(child), [&](const OpenItem& open) {
    return open.paint.kinds != 0 || open.hidden || held.insert(open.item.get()).second;
  });
}

// A graph has two nodes, one in the other, for a part and for an item that shows an external model:
// the inner one is that of the shape. If it says no more than the outer one, both become one thing
// again, or each way there and back would add a level.
bool create_model_defn_from_base::repeats(const scene_node& inner, const scene_node& outer) const {
  return m_survey->getOwnLayer(&inner) < 0 && !m_survey->isAlwaysHidden(&inner) &&
         !m_survey->isHiddenHereOnly(&inner) &&
         (!inner.getName() ||
          (outer.getName() && *inner.getName() == outer.getName()->asIString()));
}

// A definition has no choice of parts, so those of disabled choices are hidden.
void create_model_defn_from_base::postSwitchChoice(scene_node_switch* node, int i) {
  Group& choices = m_groups.back();
  if (itemsOf(choices).size() > choices.itemChoices.size()) choices.itemChoices.push_back(i);
  for (Instance& instance : instancesOf(choices).subspan(choices.numInstancesPassed))
    instance.hidden |= !node->isEnabled(i);
  choices.numInstancesPassed = instancesOf(choices).size();
}

// A transform node and the group in it that show one entity become one group.
kr::Reference<hierarchical_group> create_model_defn_from_base::createGroup(const scene_node* node) {
  const bool isSwitch = typeid(*node) == typeid(scene_node_switch);
  const kr::Reference<hierarchical_group> group =
      isSwitch ? new hierarchical_switch : new hierarchical_group;
  Group& above = m_groups.back();
  if (above.matrix && scene_survey::keyOf(above.node) == scene_survey::keyOf(node) &&
      !dynamic_cast<const scene_node_transform*>(node)) {
    group->setLocalTransform(new hierarchical_transform_matrix(*above.matrix));
    above.isMatrixApplied = true;
  }
  return group;
}

void create_model_defn_from_base::groupItems(const Group& child) {
  const kr::Reference<hierarchical_group> group = createGroup(child.node);
  // Before the members come, which would all be told of it.
  if (child.matrix) group->setLocalTransform(new hierarchical_transform_matrix(*child.matrix));
  copyName(child.node->getName(), *group);
  for (const OpenItem& open : itemsOf(child)) group->appendItem(placed(open));
  if (auto* const choices = dynamic_cast<hierarchical_switch*>(group.get()))
    copyChoices(child, *choices);
  m_openItems.resize(child.firstItem);
  associateNodeAndEntity(child.node, group.get(), child.paint);
  // Instances are not in the group, so a node with any must be walked each time.
  if (instancesOf(child).empty()) *child.made = group.get();
  addGeometry(child.node, group);
}

// Copies the choices of a switch, of which some may have no item.
void create_model_defn_from_base::copyChoices(const Group& from, hierarchical_switch& to) const {
  const auto& node = static_cast<const scene_node_switch&>(*from.node);
  for (int i = 0; i < to.getNumItems(); ++i) {
    to.setEnabled(i, node.isEnabled(from.itemChoices[i]));
    to.setValue(i, node.getValue(from.itemChoices[i]));
  }
}

void create_model_defn_from_base::liftInstances(const Group& child) {
  if (instancesOf(child).empty()) return;
  const int layer = m_survey->getOwnLayer(child.node);
  const bool hidden =
      m_survey->isAlwaysHidden(child.node) || m_survey->isHiddenHereOnly(child.node);
  for (Instance& instance : instancesOf(child)) {
    if (child.matrix) instance.matrix *= *child.matrix;
    if (child.matrix && !instance.name) instance.name = child.node->getName();
    if (layer >= 0) instance.layer = layer;
    instance.hidden |= hidden;
    if (!instance.paint.node) instance.paint.node = child.paint.node;
    instance.paint.kinds |= child.paint.kinds;
  }
}

// ---- Parts

geometric_shape_representation* create_model_defn_from_base::findPart(
    const scene_node* node) const {
  const auto* const part = dynamic_cast<const scene_node_part*>(node);
  const auto found = m_parts.find(m_survey->variantOf(m_survey->plainOf(placeOf(part))));
  return found == m_parts.end() ? nullptr : found.value();
}

void create_model_defn_from_base::addPart(const scene_node_part* node,
                                          geometric_shape_representation* shape) {
  m_openInstances.push_back({.shape = shape,
                             .matrix = {},
                             .hidden = m_survey->isHiddenHereOnly(node),
                             .paint = m_survey->paintOf(placeOf(node))});
}

bool create_model_defn_from_base::preNodePart(scene_node_part* node) {
  // A part without a unit has that of its place, and is made anew where that is another.
  const double unit =
      node->getUnitMagnitude() > 0 ? node->getUnitMagnitude() : m_groups.back().unit;
  geometric_shape_representation* known = findPart(node);
  if (known && !hasLengthUnit(tableOf(*known), unit)) known = nullptr;
  if (const scene_survey::Place plain = m_survey->plainOf(placeOf(node));
      plain != placeOf(node) && !known && !isOpen(plain.node)) {
    makePlain(plain);
    known = m_openInstances.back().shape;
    m_openInstances.pop_back();
  }
  if (known) {
    addPart(node, known);
    return false;
  }
  pushGroup({.node = node,
             .part = node,
             .unit = unit,
             .firstItem = m_openItems.size(),
             .firstInstance = m_openInstances.size()});
  return true;
}

void create_model_defn_from_base::visitNodePart(scene_node_part* node) {
  const Group content = popGroup();
  const kr::Reference shape = new geometric_shape_representation(
      const_cast<label*>(node->getName()),
      new geometric_representation_context(new identifier(" "), new text(" "), 3));
  if (node->getToleranceTable()) tableOf(*shape) = *node->getToleranceTable();
  setLengthUnit(tableOf(*shape), content.unit);

  for (const OpenItem& open : itemsOf(content)) m_contents.emplace_back(shape.get(), placed(open));
  const kr::Reference origin = createOrigin(node->getProductDefinition());
  if (dynamic_cast<const product_origin_top*>(origin.get()))
    placeTopParts(instancesOf(content), *shape);
  else
    for (const Instance& instance : instancesOf(content)) createMappedItem(instance, *shape);
  m_openInstances.resize(content.firstInstance);
  m_openItems.resize(content.firstItem);
  createProduct(*node, origin, shape.get());
  associateNodeAndEntity(node, shape.get(), content.paint);
  m_parts[m_survey->variantOf(placeOf(node))] = shape.get();
  addPart(node, shape.get());
}

void create_model_defn_from_base::createProduct(const scene_node_part& node,
                                                const kr::Reference<product_origin>& origin,
                                                geometric_shape_representation* shape) {
  const product_definition* const before = node.getProductDefinition();
  const kr::Reference product = new product_definition(origin, const_cast<label*>(node.getName()));
  krString::IString description;
  if (before && before->getDescription()) description = before->getDescription()->asIString();
  constexpr char16_t kModified[] = u"Modified from original by: ";
  if (description.isEmpty() || description.find(kModified) == 0)
    description.format("%S%s", kModified, m_systemName);
  product->setDescription(new text(description));
  m_model->product.addProductShape(
      kr::Reference(new shape_definition_representation(product, shape)));
}

// The product above loose parts stays what it is, so that these can still come and go.
kr::Reference<product_origin> create_model_defn_from_base::createOrigin(
    const product_definition* before) const {
  product_origin* const original = before ? before->getProductOrigin() : nullptr;
  const kr::Reference system = new identifier(m_systemName);
  kr::Reference<product_origin> origin;
  if (!original)
    origin = new product_origin_system(system);
  else if (dynamic_cast<product_origin_top*>(original) && m_groups.size() == 1)
    origin = new product_origin_top;
  else
    origin = new product_origin_modification(system, original);
  if (original) origin->setCoordinateSystem(original->getCoordinateSystem());
  return origin;
}

void create_model_defn_from_base::createMappedItem(const Instance& instance,
                                                   geometric_shape_representation& assembly) {
  kr::Reference<representation_map>& source = m_sources[instance.shape];
  if (!source) {
    const kr::Reference origin = create_axis2_placement_3d_at_origin();
    source = new representation_map(origin, instance.shape);
    m_contents.emplace_back(instance.shape, origin);
  }
  const ScaledFrame target(instance.matrix);
  const kr::Reference item = new mapped_item(source, target.frame);
  item->setScale(target.scale.x, target.scale.y, target.scale.z);
  copyName(instance.name, *item);
  assembly.addItem(target.frame.get());
  assembly.addItem(item.get());
  present(item.get(), instance.layer, instance.hidden, instance.paint);
}

// After the instances are made, as each searches the items of its part for a ring, but before parts
// stand under a top product, as all there hear of each item.
void create_model_defn_from_base::fillShapes() {
  for (const auto& [shape, item] : std::exchange(m_contents, {})) shape->addItem(item.get());
}

// What the nodes above all parts say is kept by a top product, in the unit of the first part.
void create_model_defn_from_base::assembleTops() {
  const std::span<const Instance> tops = m_openInstances;
  if (tops.empty()) return;
  const Instance& first = tops.front();
  if (tops.size() == 1 && first.matrix == AffineMatrix::Identity && first.layer < 0 &&
      !first.hidden && first.paint.kinds == 0)
    return;

  shape_representation& top =
      *special_top_above(*m_model, *first.shape->getShapeDefinitionRepr())->getRepresentation();
  tableOf(top).setLengthUnit(tableOf(*first.shape).getLengthUnit());
  placeTopParts(tops, top);
}

// A part that is shown in its own place and nowhere else is a loose one, which leaves the top when
// it joins an assembly.
void create_model_defn_from_base::placeTopParts(std::span<const Instance> parts,
                                                shape_representation& top) {
  fillShapes();
  kr::vector<kr::Reference<shape_representation::placed_relationship>> places;
  kr::unordered_map<const shape_representation*, int> numPlaces;
  for (const Instance& instance : parts) ++numPlaces[instance.shape];
  for (const Instance& instance : parts) {
    const bool isLoose = instance.matrix == AffineMatrix::Identity &&
                         numPlaces[instance.shape] == 1 && !m_sources.contains(instance.shape);
    const auto related =
        isLoose ? create_loose_relationship(*instance.shape, top) : placeTopPart(instance, top);
    if (instance.name) related->setName(const_cast<label*>(instance.name));
    present(related.get(), instance.layer, instance.hidden, instance.paint);
    places.append(related);
  }
  top.relateShapeRepresentations(places);
}

kr::Reference<shape_representation::placed_relationship> create_model_defn_from_base::placeTopPart(
    const Instance& instance, shape_representation& top) const {
  const ScaledFrame target(instance.matrix);
  auto* const name = const_cast<label*>(instance.name);
  const kr::Reference related = new shape_representation::placed_relationship(
      name, nullptr, instance.shape, &top,
      new item_defined_transformation(name, nullptr, create_axis2_placement_3d_at_origin(),
                                      target.frame));
  related->setScale(target.scale.x, target.scale.y, target.scale.z);
  return related;
}

}  // namespace krModelDefn
