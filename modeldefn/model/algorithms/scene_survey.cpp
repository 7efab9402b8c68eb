#include "modeldefn/model/algorithms/scene_survey.h"

#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"

namespace krModelDefn {

namespace {

using Path = scene_graph_traversal_path;

// Calls visit(node, path to its parent) for every link of the graph, and goes below a node once if
// that says true. It keeps to the enabled choices and to the graph's own model.
template <class Visit>
class LinkWalk : public scene_graph_traversal {
 public:
  LinkWalk(const scene_graph* graph, Visit visit) : scene_graph_traversal(graph), m_visit(visit) {}

  bool preNode(scene_node* node) override { return m_visit(*node, getPath()); }
  bool preNodeGroup(scene_node_group* node) override { return m_entered.insert(node).second; }
  bool preNodeSwitch(scene_node_switch* node) override { return m_entered.insert(node).second; }
  bool preNodePart(scene_node_part* node) override { return m_entered.insert(node).second; }
  bool preExternalModel(scene_external_model*) override { return false; }

 private:
  Visit m_visit;
  kr::unordered_set<const scene_node*> m_entered;
};

}  // namespace

scene_survey::scene_survey(const scene_graph* graph) {
  bool anyHidden = false;
  const auto isHidden = [&](const scene_node& node, const Path* above) {
    const bool hasLayer = above && above->getLayer();  // which decides for all below it
    const scene_graph_layer* const layer =
        hasLayer ? nullptr : graph->getLayer(node.getLayerIndex());
    return !node.getVisible() || (layer && !layer->getIsVisible());
  };
  LinkWalk(graph, [&](const scene_node& node, const Path* above) {
    const int layer = node.getLayerIndex();
    if (layer >= 0 && (!above || above->getNode()->getLayerIndex() != layer))
      m_layers.insert(keyOf(&node), layer);
    anyHidden |= isHidden(node, above);
    return true;
  }).traverse();
  if (!anyHidden) return;

  LinkWalk(graph, [&](const scene_node& node, const Path* above) {
    if (isHidden(node, above)) return false;
    if (dynamic_cast<const scene_leaf*>(&node)) m_seenLeaves.insert(keyOf(&node), &node);
    return true;
  }).traverse();
  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible() && m_hiddenNodes.insert(&node).second)
      m_seenElsewhere.insert(keyOf(&node), false);
    return node.getVisible();
  }).traverse();
  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible()) return false;
    const auto found = m_seenElsewhere.find(keyOf(&node));
    if (found != m_seenElsewhere.end() && !found.value()) {
      found.value() = true;
      m_anyHiddenHereOnly = true;
    }
    return true;
  }).traverse();
}

const void* scene_survey::keyOf(const scene_node* node) {
  if (node->getEntity()) return node->getEntity();
  return node;
}

std::vector<const scene_node*> scene_survey::childrenOf(const scene_node* node) const {
  if (const auto* group = dynamic_cast<const scene_node_group*>(node)) {
    std::vector<const scene_node*> items(group->getNumItems());
    for (int i = 0; i < group->getNumItems(); ++i) items[i] = group->getItem(i);
    return items;
  }
  if (const auto* reference = dynamic_cast<const scene_node_reference*>(node))
    return {reference->getItem()};
  if (const auto* solid = dynamic_cast<const scene_brep*>(node)) {
    std::vector<const scene_node*> shells(solid->numShells());
    for (int i = 0; i < solid->numShells(); ++i) shells[i] = solid->getShell(i);
    return shells;
  }
  return {};
}

const void* scene_survey::variantOf(const scene_node* node) const {
  if (!m_anyHiddenHereOnly || !node) return node ? keyOf(node) : nullptr;
  // A transform node and the group in it that show one entity become one item.
  const auto* const reference = dynamic_cast<const scene_node_reference*>(node);
  if (const scene_node* const item = reference ? reference->getItem() : nullptr;
      item && keyOf(item) == keyOf(node) && !isHiddenHereOnly(item))
    return variantOf(item);
  if (const auto known = m_variants.find(node); known != m_variants.end()) return known.value();
  Content content{keyOf(node)};
  bool isUsual = true;
  for (const scene_node* child : childrenOf(node)) {
    content.push_back(child && isHiddenHereOnly(child) ? nullptr : variantOf(child));
    isUsual &= !child || content.back() == keyOf(child);
  }
  const void* const variant =
      isUsual ? content.front() : m_contents.emplace(std::move(content), node).first->second;
  m_variants.insert(node, variant);
  return variant;
}

bool scene_survey::isAlwaysHidden(const scene_node* node) const {
  const auto found = m_seenElsewhere.find(keyOf(node));
  return found != m_seenElsewhere.end() && !found.value();
}

bool scene_survey::isHiddenHereOnly(const scene_node* node) const {
  return m_hiddenNodes.contains(node) && !isAlwaysHidden(node);
}

const scene_node* scene_survey::seenNodeOf(const scene_node* leaf) const {
  const auto found = m_seenLeaves.find(keyOf(leaf));
  return found == m_seenLeaves.end() ? leaf : found.value();
}

int scene_survey::getOwnLayer(const scene_node* node) const {
  const auto found = m_layers.find(keyOf(node));
  return found == m_layers.end() ? -1 : found.value();
}

}  // namespace krModelDefn
