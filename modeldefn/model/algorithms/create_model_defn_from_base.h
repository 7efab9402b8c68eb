#pragma once

#include <list>
#include <optional>
#include <span>
#include <vector>

#include "modelbase/model/model.h"
#include "modelbase/product/shape_representation.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/model/algorithms/scene_survey.h"
#include "modeldefn/presentation/model_definition.h"

namespace krModelDefn {

class hierarchical_geometric_mesh;
class hierarchical_shell;
class product_origin;
class representation_map;

// Makes a new model with a definition from a model's scene graph: a product for each part, a mapped
// item for each part within another, a tree of hierarchical items for the rest, and one
// presentation with the layers and styles. Nodes of one entity become one entity.
//
// Geometry is copied from the fits, and so are styles with pictures; meshes, lights, other styles
// and loaded models are shared with the source. What is painted as a whole at some of its places
// stays one there, too: the instance of a part has a style, and an item stands in a group with one,
// which wins over those of the shapes below. That holds for colours, widths of curves and sizes of
// points, each for itself. Where only some of the shapes look otherwise than at the other places,
// are hidden or are chosen otherwise, it is built anew, so a part may become several products.
// Rules that override looks become part of the styles; in a model that shows external ones they go
// along as rules. Switches come back with all their choices, but parts in disabled ones are plain
// hidden parts.
//
// A file that was saved without its fits gives polylines and meshes: for a shell with painted faces
// a group with a mesh for each of their styles. A style of a whole then covers these, too.
//
// What lies outside all parts is left out. So is what a graph can't tell, as its nodes have what
// comes out of all levels: that something is hidden by itself in a hidden instance or group, or
// lies on a layer of its own within another one.
//
// Shapes have their styles themselves, so that each can be painted anew. Where one looks otherwise
// elsewhere, as in design variants, the outermost painted thing around it has the style: it wins
// over those of all within, and what joins later is painted, too. Variants that share no shape have
// no such style, so what joins them brings its own.
//
// A model that is made editable and saved again and again keeps its tree; only the first time may
// add groups. An object serves one run, during which nothing else may use the source.
class create_model_defn_from_base : public scene_graph_traversal {
 public:
  // All three are borrowed. The system's name goes into the origins of the products.
  create_model_defn_from_base(const char* systemName, model* source, const scene_graph* graph);
  ~create_model_defn_from_base() override;

  // Null for a graph without parts. Tessellation settings and UUIDs stay behind. To hand them on,
  // assign() the settings to new ones of their names, and call setUUID() for the handles of
  // findHierarchicalItem(node) and findPart(node)->getShapeDefinitionRepr() before they are used.
  virtual kr::Reference<model> perform();
  virtual void assignStyles();

  bool preNodeGroup(scene_node_group* node) override;
  bool preNodeReference(scene_node_reference* node) override;
  bool preNodeSwitch(scene_node_switch* node) override;
  bool preNodeTransform(scene_node_transform* node) override;
  bool preNodePart(scene_node_part* node) override;
  bool preExternalModel(scene_external_model* node) override;
  void visitLight(scene_light* node) override;
  void visitPoint(scene_point* node) override;
  void visitCurve(scene_curve* node) override;
  void visitMesh(scene_mesh* node) override;
  void visitSurface(scene_surface* node) override;
  void visitShell(scene_shell* node) override;
  bool visitBrep(scene_brep* node) override;
  void postSwitchChoice(scene_node_switch* node, int i) override;
  void visitNull(scene_null* node) override;
  void visitNodeGroup(scene_node_group*) override { closeGroup(); }
  void visitNodeReference(scene_node_reference*) override { closeGroup(); }
  void visitNodeSwitch(scene_node_switch*) override { closeGroup(); }
  void visitNodeTransform(scene_node_transform*) override { closeGroup(); }
  void visitNodePart(scene_node_part* node) override;

  // What the node's entity has become so far, or null.
  hierarchical_item* findHierarchicalItem(const scene_node* node) const;
  geometric_shape_representation* findPart(const scene_node* node) const;

 private:
  using Item = kr::Reference<hierarchical_item>;

  struct OpenItem {
    Item item;
    node_looks paint = {};  // at this place only
    bool hidden = false;    // at this place only
  };
  // A part on its way up to the part around it, with what the nodes between say of it.
  struct Instance {
    geometric_shape_representation* shape;
    krLinear::AffineMatrix matrix;
    const label* name = nullptr;
    int layer = -1;
    bool hidden = false;
    node_looks paint = {};  // of the whole
  };
  // An open node. What has been found below it ends the lists of open items and instances.
  struct Group {
    scene_node* node = nullptr;
    const scene_node_part* part = nullptr;           // the node, if it is one
    node_looks paint = {};                           // of its own, for all in it
    const krLinear::AffineMatrix* matrix = nullptr;  // of a transform node
    bool isMatrixApplied = false;                    // its item has it already
    double unit = 0;                                 // in metres; 0 if not known
    hierarchical_item** made = nullptr;              // in m_items, for what it becomes
    std::size_t firstItem = 0, firstInstance = 0;
    // Of a switch: the choice of each item, and how many instances belong to the choices so far.
    std::vector<int> itemChoices = {};
    std::size_t numInstancesPassed = 0;
  };
  struct StyleTarget {
    kr::Reference<entity> styled;
    node_looks looks;
    bool hidden;
  };

  void createLayersAndCategories();
  void copyModelSettings();

  bool isOpen(const scene_node* node) const;
  bool openGroup(scene_node* node);
  void closeGroup();
  bool isOwnGroupOfPart(const Group& child) const;
  bool repeats(const scene_node& inner, const scene_node& outer) const;
  void pushGroup(Group group);
  Group popGroup();
  std::span<const OpenItem> itemsOf(const Group& closed) const;
  std::span<Instance> instancesOf(const Group& closed);
  void groupItems(const Group& child);
  void copyChoices(const Group& from, hierarchical_switch& to) const;
  void liftInstances(const Group& child);
  kr::Reference<hierarchical_group> createGroup(const scene_node* node);

  template <class Create>
  void visitLeaf(scene_node* node, Create create);
  Item divideByStyle(const kr::Reference<hierarchical_geometric_mesh>& item,
                     const scene_shell& shell);
  void visitExternalShape(scene_node* node, external_shape* original);
  scene_survey::Place placeOf(const scene_node* node) const { return {node, m_covered}; }
  bool addPainted(const scene_node* node);
  void makePlain(const scene_survey::Place& plain);
  void addGeometry(const scene_node* node, const Item& item, const node_looks& paint = {});
  Item placed(const OpenItem& open);
  void associateNodeAndEntity(const scene_node* node, entity* made, const node_looks& looks);
  void present(entity* made, int layer, bool hidden, const node_looks& looks);
  void copyTexture(const scene_node& node, const entity& made);

  void addPart(const scene_node_part* node, geometric_shape_representation* shape);
  void createProduct(const scene_node_part& node, const kr::Reference<product_origin>& origin,
                     geometric_shape_representation* shape);
  kr::Reference<product_origin> createOrigin(const product_definition* before) const;
  void createMappedItem(const Instance& instance, geometric_shape_representation& assembly);
  void fillShapes();
  void assembleTops();
  void placeTopParts(std::span<const Instance> parts, shape_representation& top);
  kr::Reference<shape_representation::placed_relationship> placeTopPart(
      const Instance& instance, shape_representation& top) const;

  const char* const m_systemName;
  model* const m_source;
  std::optional<scene_survey> m_survey;
  kr::Reference<model> m_model;
  kr::Reference<model_presentation> m_presentation;
  std::vector<Group> m_groups;
  unsigned m_covered = 0;  // the kinds of styles that something around what is being made has
  std::vector<OpenItem> m_openItems;
  std::vector<Instance> m_openInstances;
  std::vector<StyleTarget> m_styleTargets;
  std::vector<
      std::pair<geometric_shape_representation*, kr::Reference<geometric_representation_item>>>
      m_contents;  // of the shapes
  // By scene_survey::keyOf. The groups hold the items, and the products the shapes.
  kr::unordered_map<const void*, hierarchical_item*, hash_by_place>
      m_items;  // null for what is still open
  kr::unordered_map<const void*, geometric_shape_representation*> m_parts;
  std::vector<hierarchical_shell*> m_shells;
  std::list<scene_null> m_paintedFaces;  // with the looks of single faces
  kr::unordered_map<const external_shape*, external_shape*> m_externalShapes;  // copies in items
  kr::unordered_map<const geometric_shape_representation*, kr::Reference<representation_map>>
      m_sources;  // of the instances of each shape
};

}  // namespace krModelDefn
