/*
 * Walks a scene graph depth first. Every kind of node passes through enter, which decides whether
 * the node is taken, pushes a path step and then runs what is particular to the kind: its hooks,
 * its children and further steps for transforms and parts. Steps are local objects linked to the
 * one before, so the tops held by the traversal describe the way from the root to the node at
 * hand. An external model's graph is walked inside the same stacks, and a transform on a symmetric
 * layer is walked a second time as its mirror image.
 */
#include "modelbase/scene/scene_graph_traversal.h"

#include <algorithm>
#include <cmath>

#include "krLinear/Line.h"
#include "krLinear/tolerances.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/fetch_next.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/style/appearance_rules.h"

// The traversal, its steps, and how each kind of node passes it. They share one file so that the
// compiler can inline the steps, which are made for every node.

namespace krModelDefn {

// ---- The traversal

scene_graph_traversal::scene_graph_traversal(const scene_graph* graph) : m_graphs{graph} {
  m_baseTransform.setDim(3);
  m_baseTransform.setIsPlacement();
  m_baseTransform.setIdentity();
}

// Drops the tops of the stacks without destroying any step. A step still alive then finds that it
// is no longer the top, and its destructor leaves the stacks alone.
void scene_graph_traversal::reset() {
  m_options = {};
  m_running = true;
  m_symmetry = nullptr;
  m_onReflection = false;
  m_path = nullptr;
  m_transform = nullptr;
  m_part = nullptr;
  m_pathDepth = m_transformDepth = m_partDepth = 0;
}

void scene_graph_traversal::setTargetUnitMagnitude(double magnitude) {
  m_options.targetUnit = magnitude;
  m_options.hasTargetUnit = true;
}

// Only the outermost walk clears m_visited. traverseExternal goes through traverseRoot instead, so
// nodes met in outer graphs stay known while a nested one is walked.
void scene_graph_traversal::traverse() {
  m_visited.clear();
  traverseRoot();
}

void scene_graph_traversal::traverseRoot() {
  const scene_graph* graph = getSceneGraph();
  if (graph && graph->m_root) graph->m_root->traverse(*this);
}

// Goes from the current node out to the root, and each external model with a fitting style
// replaces what was found before, so the outermost wins. With styled models A and, inside it, B
// around a mesh, found is the mesh, then B, then A. If none has a style the current node itself is
// returned, styled or not; without a path the result is null.
template <class HasStyle>
const scene_node* scene_graph_traversal::findLooks(HasStyle hasStyle) const {
  const scene_node* found = m_path ? m_path->getNode() : nullptr;
  for (const scene_graph_traversal_path* step = m_path; step; step = step->getPrev()) {
    const scene_node* const node = step->getNode();
    // Styles on groups, parts and other kinds along the way are passed over.
    if (dynamic_cast<const scene_external_model*>(node) && hasStyle(*node)) found = node;
  }
  return found;
}

const scene_node* scene_graph_traversal::getSurfaceLooks(bool front) const {
  return findLooks([&](const scene_node& node) {
    return node.getSurfaceStyle(front) || node.getLayeredShader(front);
  });
}

const scene_node* scene_graph_traversal::getCurveLooks() const {
  return findLooks([](const scene_node& node) { return node.getCurveStyle(); });
}

const scene_node* scene_graph_traversal::getPointLooks() const {
  return findLooks([](const scene_node& node) { return node.getPointStyle(); });
}

// ---- Steps

scene_graph_traversal_path::scene_graph_traversal_path(scene_graph_traversal& traversal,
                                                       scene_node* node)
    : m_traversal(&traversal), m_prev(traversal.m_path), m_node(node) {
  // m_startsLayer is not inherited, so it marks just the node where the layer was entered. The
  // layer itself also carries on into an external model's graph.
  if (m_prev) {
    m_layer = m_prev->m_layer;
    m_layerIndex = m_prev->m_layerIndex;
    m_visit = m_prev->m_visit;
    m_symmetric = m_prev->m_symmetric;
  }
  // With the root on layer 2 and a child on layer 5, the child's step has index 2. If the graph
  // has no layer for an index, m_layer stays null and a node further down may still enter one.
  if (!m_layer && node->getLayerIndex() >= 0) enterLayer(node->getLayerIndex());
  // Must follow enterLayer, which overwrites m_visit: under culling both the layer and the node
  // have to be visible.
  if (m_visit && traversal.isInvisibleCullingEnabled()) m_visit = node->getVisible();
  traversal.m_path = this;
  ++traversal.m_pathDepth;
}

scene_graph_traversal_path::~scene_graph_traversal_path() {
  // A copy is never the top, so its end pops nothing.
  if (m_traversal->m_path != this) return;
  m_traversal->m_path = m_prev;
  --m_traversal->m_pathDepth;
}

void scene_graph_traversal_path::enterLayer(int index) {
  const scene_graph* graph = m_traversal->getSceneGraph();
  // The index counts in the table of the graph being walked, which for nested models is not the
  // outermost one.
  m_layer = graph ? graph->getLayer(index) : nullptr;
  if (!m_layer) return;
  m_layerIndex = index;
  m_startsLayer = true;
  if (m_traversal->isInvisibleCullingEnabled()) m_visit = m_layer->getIsVisible();
  if (m_traversal->isLayerSymmetryEnabled()) m_symmetric = m_layer->isSymmetric();
}

scene_graph_traversal_layer_symmetry::scene_graph_traversal_layer_symmetry(
    scene_graph_traversal& traversal)
    : m_traversal(&traversal) {
  // One pointer is enough, not a stack: scene_node_transform::traverse starts no second mirroring
  // while one is active.
  traversal.m_symmetry = this;
}

scene_graph_traversal_layer_symmetry::~scene_graph_traversal_layer_symmetry() {
  if (m_traversal->m_symmetry != this) return;
  m_traversal->m_symmetry = nullptr;
  m_traversal->m_onReflection = false;
}

void scene_graph_traversal_layer_symmetry::applySymmetry() { m_traversal->m_onReflection = true; }

scene_graph_traversal_transform::scene_graph_traversal_transform(scene_graph_traversal& traversal,
                                                                 const scene_node_transform* node)
    : m_traversal(&traversal),
      m_node(node),
      m_prev(traversal.m_transform),
      m_symmetric(m_prev ? m_prev->m_symmetric : nullptr) {
  // A part's step has no node and its matrix is not filled in yet; the part's constructor calls
  // accumulate itself later.
  if (node) accumulate(node->getTransform());
  traversal.m_transform = this;
  ++traversal.m_transformDepth;
}

scene_graph_traversal_transform::~scene_graph_traversal_transform() {
  if (m_traversal->m_transform != this) return;
  m_traversal->m_transform = m_prev;
  --m_traversal->m_transformDepth;
}

// The local matrix stands on the left and acts first. A shift by 5 below a part scaled by 1000
// moves the origin to 5000 in the root's space. With transforms disabled m_local stays null, which
// getAccumulated checks.
void scene_graph_traversal_transform::accumulate(const transformation_matrix& local) {
  if (!m_traversal->isTransformEnabled()) return;
  m_local = &local;
  m_accumulated = local;
  if (m_prev) m_accumulated.postMult(m_prev->m_accumulated);
}

const scene_graph_traversal_transform* scene_graph_traversal_transform::findSymmetricTransform()
    const {
  const scene_graph_traversal_transform* step = this;
  while (step && !step->m_symmetric) step = step->m_prev;
  return step;
}

// Changes the step in place between the two passes. Steps made below it afterwards take over both
// the mirror and the mirrored matrix. Without transforms or a layer nothing changes.
void scene_graph_traversal_transform::applySymmetry(
    scene_graph_traversal_layer_symmetry& symmetry) {
  const scene_graph_layer* layer = m_traversal->m_path ? m_traversal->m_path->getLayer() : nullptr;
  if (!m_traversal->isTransformEnabled() || !layer) return;
  krLinear::AffineMatrix mirror;
  mirror.mirror({layer->getSymmetricPoint(), layer->getSymmetricDirection()});
  symmetry.m_mirror.reset();
  symmetry.m_mirror.setDim(3);
  symmetry.m_mirror.setIsGeneralTransform();
  symmetry.m_mirror.setTransform(mirror);
  // Points into the symmetry object, which must therefore outlive this step.
  m_symmetric = &symmetry.m_mirror;

  // Back into the part's space, through the mirror, and out again.
  const scene_graph_traversal_part* part = m_traversal->m_part;
  if (part && part->getParentTransform()) {
    const transformation_matrix& toRoot = part->getParentTransform()->m_accumulated;
    // For a part scaled by 1000 and a plane at x = 1 facing along x, a point at 3000 in the root's
    // space goes back to 3, is mirrored to -1 and comes out at -1000. Outside a part the plane is
    // taken in the root's space.
    mirror = toRoot.getInverse() * mirror * toRoot.getMatrix();
  }
  m_accumulated.postMult(mirror);
}

void scene_graph_traversal_transform::getAccumulated(krLinear::AffineMatrix& above,
                                                     const transformation_matrix*& symmetric,
                                                     const transformation_matrix*& part) const {
  symmetric = part = nullptr;
  // Outside a mirrored pass what follows the local matrix is simply the previous step's
  // accumulated one.
  if (!m_traversal->m_onReflection || !m_local || !m_symmetric) {
    above = m_prev ? m_prev->m_accumulated.getMatrix() : krLinear::AffineMatrix();
    return;
  }
  // The accumulated matrix is local * above * symmetric * part. The local one is taken off on the
  // left, then part and symmetric on the right, the last factor first; what remains is above.
  above = m_local->getInverse() * m_accumulated.getMatrix();
  if (m_traversal->m_part && m_traversal->m_part->getParentTransform()) {
    part = &m_traversal->m_part->getParentTransform()->m_accumulated;
    above *= part->getInverse();
  }
  symmetric = m_symmetric;
  above *= symmetric->getInverse();
}

scene_graph_traversal_part::scene_graph_traversal_part(scene_graph_traversal& traversal,
                                                       const scene_node_part* part)
    : m_traversal(&traversal),
      m_prev(traversal.m_part),
      m_part(part),
      m_transform(traversal, nullptr) {
  const double own = part->getUnitMagnitude();
  const double enclosing = m_prev ? m_prev->m_unitMagnitude : traversal.getTargetUnitMagnitude();
  // A part without a unit of its own passes the enclosing one on: with 0 inside 25.4, the parts
  // below it are scaled against 25.4. The outermost part is measured against the target unit.
  m_unitMagnitude = own > 0 ? own : enclosing;

  const double scale = scene_node_part::unitScale(own, enclosing);
  m_unitTransform.setDim(3);
  // A scale within tolerance of 1 becomes an exact identity, so no rounding factor enters the
  // matrices below.
  if (std::abs(scale - 1) < krLinear::epsilonTol) {
    m_unitTransform.setIsPlacement();
    m_unitTransform.setIdentity();
  } else {
    m_unitTransform.setIsCartesianTransformation();
    m_unitTransform.setTransform(krLinear::AffineMatrix(scale));
    m_unitTransform.setScale(scale);
  }
  // Copies m_unitTransform, so it has to come after the matrix is filled in.
  m_transform.accumulate(m_unitTransform);
  if (traversal.isTransformEnabled()) m_parentTransform = &m_transform;
  traversal.m_part = this;
  ++traversal.m_partDepth;
}

// The member m_transform is destroyed after this body and pops its own step, the reverse of the
// order in which they were pushed.
scene_graph_traversal_part::~scene_graph_traversal_part() {
  if (m_traversal->m_part != this) return;
  m_traversal->m_part = m_prev;
  --m_traversal->m_partDepth;
}

// ---- How the kinds pass

template <class Inside>
void scene_graph_traversal::enter(scene_node* node, Inside inside) {
  // The order matters: a node is noted as visited before preNode is asked, so a refusal counts as
  // its visit. During preNode the top of the path is still the parent.
  if (!m_running || (m_options.visitOnce && !isFirstVisit(node)) || !preNode(node)) return;
  const scene_graph_traversal_path step(*this, node);
  if (step.shouldVisitNode()) inside(step);
}

// Mirror images have a tree walked twice.
bool scene_graph_traversal::isFirstVisit(const scene_node* node) {
  // Without symmetry, nodes that cannot recur stay out of the set. With it every node goes in, so
  // under visitOnce the mirrored pass finds the children already visited and skips them.
  return (!node->mayRecur() && !m_options.symmetry) || m_visited.insert(node).second;
}

// From here to scene_null the kinds have no children: their hook is all that happens while the
// path step stands.
void scene_light::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitLight(this); });
}

void scene_point::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitPoint(this); });
}

void scene_curve::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitCurve(this); });
}

void scene_mesh::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitMesh(this); });
}

void scene_surface::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitSurface(this); });
}

void scene_shell::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitShell(this); });
}

void scene_null::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) { traversal.visitNull(this); });
}

void scene_brep::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) {
    // The hook comes before the shells and decides on them, unlike the other visit hooks, which
    // follow the children. Once the walk has stopped, enter turns each remaining shell away.
    if (!traversal.visitBrep(this)) return;
    for (scene_shell* shell : m_shells) shell->traverse(traversal);
  });
}

bool scene_graph_traversal::traverseExternal(const scene_graph* graph) {
  // m_graphs holds just the graphs now being walked, so using one model twice side by side is
  // fine. If A holds B and B holds A, the list is A, B when A comes up again, and the walk turns
  // back.
  if (std::ranges::find(m_graphs, graph) != m_graphs.end()) {
    krOS::AppOutput::getInstance()(
        "Error: There is a cycle among the external model references in the\n"
        "  scene graph.  The traversal is not recursing on the model.\n");
    return false;
  }
  // A file's own tree has at most 1000 levels, but those of nested models add up on the stack.
  constexpr int kMostLevelsAbove = 1000;
  // A model entered at depth 1000, the last allowed, can take the path to about 2000 levels.
  if (m_pathDepth > kMostLevelsAbove) {
    krOS::AppOutput::getInstance()("Error: An external model lies too deep to be traversed.\n");
    return false;
  }
  // Called before the append, while m_graphs lists only the graphs above this one.
  followRulesOf(m_graphs, *graph->m_model);
  m_graphs.append(graph);
  traverseRoot();
  m_graphs.eraseBack();
  return true;
}

void scene_external_model::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) {
    if (!traversal.preExternalModel(this)) return;
    const scene_graph* graph = getExternalGraph();
    // A graph turned away for a cycle or its depth skips the visit hook, but a model that has no
    // graph still gets it.
    if (graph && !traversal.traverseExternal(graph)) return;
    if (traversal.isValid()) traversal.visitExternalModel(this);
  });
}

void scene_node_group::traverse(scene_graph_traversal& traversal) {
  fetch_next(m_items, -1);
  traversal.enter(this, [&](auto&) {
    if (!traversal.preNodeGroup(this)) return;
    for (int i = 0; i < getNumItems(); ++i) {
      if (!traversal.isValid()) return;
      fetch_next(m_items, i);
      getItem(i)->traverse(traversal);
    }
    if (traversal.isValid()) traversal.visitNodeGroup(this);
  });
}

void scene_node_switch::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) {
    if (!traversal.preNodeSwitch(this)) return;
    for (int i = 0; i < getNumItems() && traversal.isValid(); ++i) {
      if (!isEnabled(i) && !traversal.areAllChoicesEnabled()) continue;
      traversal.preSwitchChoice(this, i);
      getItem(i)->traverse(traversal);
      // Called even if the walk stopped inside the choice, so each preSwitchChoice has its
      // counterpart.
      traversal.postSwitchChoice(this, i);
    }
    if (traversal.isValid()) traversal.visitNodeSwitch(this);
  });
}

void scene_node_reference::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) {
    if (!traversal.preNodeReference(this)) return;
    if (m_item) m_item->traverse(traversal);
    if (traversal.isValid()) traversal.visitNodeReference(this);
  });
}

void scene_node_part::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](auto&) {
    // Made before the hook, so preNodePart already sees the part and its unit on the stacks.
    const scene_graph_traversal_part step(traversal, this);
    if (!traversal.preNodePart(this)) return;
    if (getItem()) getItem()->traverse(traversal);
    if (traversal.isValid()) traversal.visitNodePart(this);
  });
}

void scene_node_transform::traverse(scene_graph_traversal& traversal) {
  traversal.enter(this, [&](const scene_graph_traversal_path& path) {
    // Only the first transform met on the layer starts a mirror image. Those below it take the
    // ordinary way in both passes and inherit the mirror, so nothing is mirrored twice.
    if (path.isNodeLayerSymmetric() && !traversal.isLayerSymmetryActive())
      return traverseWithMirrorImage(traversal);
    const scene_graph_traversal_transform step(traversal, this);
    traverseNode(traversal);
  });
}

void scene_node_transform::traverseWithMirrorImage(scene_graph_traversal& traversal) {
  // Declared before the step so that it is destroyed after it, since the step points to the mirror
  // held here.
  scene_graph_traversal_layer_symmetry symmetry(traversal);
  scene_graph_traversal_transform step(traversal, this);
  traverseNode(traversal);
  if (!traversal.isValid()) return;
  symmetry.applySymmetry();
  step.applySymmetry(symmetry);
  // The transform's own hooks run again for the image, even if preNodeTransform refused the first
  // pass.
  traverseNode(traversal);
}

void scene_node_transform::traverseNode(scene_graph_traversal& traversal) {
  if (!traversal.preNodeTransform(this)) return;
  if (getItem()) getItem()->traverse(traversal);
  if (traversal.isValid()) traversal.visitNodeTransform(this);
}

}  // namespace krModelDefn
