#pragma once

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "modelbase/scene/scene_graph_steps.h"
#include "modelbase/scene/scene_node_kinds.h"

namespace krModelDefn {

// Walks a scene graph depth first. Derive from it, override the hooks that matter, switch on what
// they need and call traverse(). A node is met once for each path that leads to it.
//
// Inside a hook, getPath(), getTransform() and getPart() describe the node at hand. The steps of
// these stacks live on the call stack, so a walk allocates nothing. Hooks may change nodes, but not
// the shape of the tree.
class scene_graph_traversal {
 public:
  scene_graph_traversal(const scene_graph_traversal&) = delete;
  scene_graph_traversal& operator=(const scene_graph_traversal&) = delete;

  void traverse();
  virtual void reset();  // running again, with all options off
  // Stops the walk: no node is entered any more, and the visits after the children are left out.
  void invalidate() { m_running = false; }
  bool isValid() const { return m_running; }

  // Before a node; false passes by the node and all below it.
  virtual bool preNode(scene_node*) { return true; }
  virtual bool preNodeGroup(scene_node_group*) { return true; }
  virtual bool preNodeReference(scene_node_reference*) { return true; }
  virtual bool preNodeSwitch(scene_node_switch*) { return true; }
  virtual bool preNodeTransform(scene_node_transform*) { return true; }
  virtual bool preNodePart(scene_node_part*) { return true; }
  virtual bool preExternalModel(scene_external_model*) { return true; }
  virtual void preSwitchChoice(scene_node_switch*, int) {}
  virtual void postSwitchChoice(scene_node_switch*, int) {}

  virtual void visitLight(scene_light*) {}
  virtual void visitPoint(scene_point*) {}
  virtual void visitCurve(scene_curve*) {}
  virtual void visitMesh(scene_mesh*) {}
  virtual void visitSurface(scene_surface*) {}
  virtual void visitShell(scene_shell*) {}
  virtual bool visitBrep(scene_brep*) { return true; }  // whether to go on to its shells
  virtual void visitNull(scene_null*) {}

  // After the children.
  virtual void visitExternalModel(scene_external_model*) {}
  virtual void visitNodeGroup(scene_node_group*) {}
  virtual void visitNodeReference(scene_node_reference*) {}
  virtual void visitNodeSwitch(scene_node_switch*) {}
  virtual void visitNodeTransform(scene_node_transform*) {}
  virtual void visitNodePart(scene_node_part*) {}

  // Accumulates transforms and the scales between the units of nested parts.
  void enableTransform(bool on) { m_options.transform = on; }
  bool isTransformEnabled() const { return m_options.transform; }
  // The unit that the outermost part is scaled to.
  void setTargetUnitMagnitude(double magnitude);
  bool isTargetUnitMagnitudeSet() const { return m_options.hasTargetUnit; }
  double getTargetUnitMagnitude() const { return m_options.targetUnit; }
  // Passes by invisible nodes and those on invisible layers.
  void enableInvisibleCulling(bool on) { m_options.culling = on; }
  bool isInvisibleCullingEnabled() const { return m_options.culling; }
  // Walks a transform node on a symmetric layer twice, the second time as its mirror image.
  void enableLayerSymmetry(bool on) { m_options.symmetry = on; }
  bool isLayerSymmetryEnabled() const { return m_options.symmetry; }
  bool isLayerSymmetryActive() const { return m_symmetry; }  // in either pass
  bool isLayerSymmetryOnReflection() const { return m_onReflection; }
  // Also enters the disabled choices of switches: for work on all that a model holds.
  void enableAllChoices(bool on) { m_options.allChoices = on; }
  bool areAllChoicesEnabled() const { return m_options.allChoices; }
  // Meets a shared node on its first path only: for work that depends on the node alone. The
  // number of paths can grow exponentially with the depth. Allocates for shared nodes.
  void enableVisitOnce(bool on) { m_options.visitOnce = on; }

  // The innermost steps, null outside any.
  const scene_graph_traversal_path* getPath() const { return m_path; }
  const scene_graph_traversal_transform* getTransformPath() const { return m_transform; }
  const scene_graph_traversal_part* getPartPath() const { return m_part; }
  int getPathDepth() const { return m_pathDepth; }
  int getTransformDepth() const { return m_transformDepth; }
  int getPartDepth() const { return m_partDepth; }

  const transformation_matrix& getTransform() const {
    return m_transform ? m_transform->getTransform() : m_baseTransform;
  }
  const scene_node_part* getPart() const { return m_part ? m_part->getPart() : nullptr; }
  // Inside an external model, that model's graph.
  const scene_graph* getSceneGraph() const { return m_graphs.back(); }

  // The node to ask for the looks of the one at hand: itself, or the outermost external model
  // around it that has such a style. An external model's nodes are the same for all its instances,
  // so they can't tell that one of these is painted red.
  const scene_node* getSurfaceLooks(bool front) const;
  const scene_node* getCurveLooks() const;
  const scene_node* getPointLooks() const;

 protected:
  explicit scene_graph_traversal(const scene_graph* graph);  // null is an empty graph
  virtual ~scene_graph_traversal() = default;

 private:
  friend scene_brep;
  friend scene_curve;
  friend scene_external_model;
  friend scene_light;
  friend scene_mesh;
  friend scene_node_group;
  friend scene_node_part;
  friend scene_node_reference;
  friend scene_node_switch;
  friend scene_node_transform;
  friend scene_null;
  friend scene_point;
  friend scene_shell;
  friend scene_surface;
  friend scene_graph_traversal_layer_symmetry;
  friend scene_graph_traversal_part;
  friend scene_graph_traversal_path;
  friend scene_graph_traversal_transform;

  struct Options {
    bool transform = false;
    bool culling = false;
    bool symmetry = false;
    bool allChoices = false;
    bool visitOnce = false;
    bool hasTargetUnit = false;
    double targetUnit = 0;
  };

  // What all kinds of node begin with. Calls `inside` with the path step unless the node is
  // skipped.
  template <class Inside>
  void enter(scene_node* node, Inside inside);
  bool isFirstVisit(const scene_node* node);
  template <class HasStyle>
  const scene_node* findLooks(HasStyle hasStyle) const;
  void traverseRoot();
  bool traverseExternal(const scene_graph* graph);  // false for one that is being walked already

  Options m_options;
  bool m_running = true;
  bool m_onReflection = false;
  const scene_graph_traversal_layer_symmetry* m_symmetry = nullptr;
  scene_graph_traversal_path* m_path = nullptr;
  scene_graph_traversal_transform* m_transform = nullptr;
  scene_graph_traversal_part* m_part = nullptr;
  int m_pathDepth = 0;
  int m_transformDepth = 0;
  int m_partDepth = 0;
  kr::vector<const scene_graph*> m_graphs;
  kr::unordered_set<const scene_node*> m_visited;  // of those that may recur
  transformation_matrix m_baseTransform;
};

}  // namespace krModelDefn
