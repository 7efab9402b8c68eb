#include "modeldefn/model/algorithms/scene_survey.h"

#include <bit>

#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {

namespace {

using Path = scene_graph_traversal_path;

constexpr auto kPassBy = [](const scene_node&) {};

// Calls visit(node, path to its parent) for every link of the graph, and goes below a node once if
// that says true. Then it calls visitShape(node) for what has a look of its own. It enters all
// choices, but keeps to the graph's own model.
template <class Visit, class VisitShape = decltype(kPassBy)>
class LinkWalk : public scene_graph_traversal {
 public:
  LinkWalk(const scene_graph* graph, Visit visit, VisitShape visitShape = kPassBy)
      : scene_graph_traversal(graph), m_visit(visit), m_visitShape(visitShape) {
    enableAllChoices(true);
  }

  bool preNode(scene_node* node) override { return m_visit(*node, getPath()); }
  bool preNodeGroup(scene_node_group* node) override { return isNew(node); }
  bool preNodeSwitch(scene_node_switch* node) override { return isNew(node); }
  bool preNodeReference(scene_node_reference* node) override { return isNew(node); }
  bool preNodeTransform(scene_node_transform* node) override { return isNew(node); }
  bool preNodePart(scene_node_part* node) override { return isNew(node); }
  bool preExternalModel(scene_external_model* node) override {
    m_visitShape(*node);
    return false;
  }
  void visitPoint(scene_point* node) override { m_visitShape(*node); }
  void visitCurve(scene_curve* node) override { m_visitShape(*node); }
  void visitMesh(scene_mesh* node) override { m_visitShape(*node); }
  void visitSurface(scene_surface* node) override { m_visitShape(*node); }
  void visitShell(scene_shell* node) override { m_visitShape(*node); }

 private:
  bool isNew(const scene_node* node) { return !node->mayRecur() || m_entered.insert(node).second; }

  Visit m_visit;
  VisitShape m_visitShape;
  kr::unordered_set<const scene_node*> m_entered;
};

std::vector<const scene_node*> childrenOf(const scene_node& node) {
  if (const auto* const reference = dynamic_cast<const scene_node_reference*>(&node))
    return {reference->getItem()};
  std::vector<const scene_node*> children;
  if (const auto* const group = dynamic_cast<const scene_node_group*>(&node))
    for (int i = 0; i < group->getNumItems(); ++i) children.push_back(group->getItem(i));
  if (const auto* const solid = dynamic_cast<const scene_brep*>(&node))
    for (int i = 0; i < solid->numShells(); ++i) children.push_back(solid->getShell(i));
  return children;
}

int numAbove(const Path* path) {
  int count = 0;
  for (; path; path = path->getPrev()) ++count;
  return count;
}

bool choosesAlike(const scene_node_switch& a, const scene_node_switch& b) {
  bool alike = a.getNumItems() == b.getNumItems();
  for (int i = 0; alike && i < a.getNumItems(); ++i) alike = a.isEnabled(i) == b.isEnabled(i);
  return alike;
}

}  // namespace

scene_survey::scene_survey(const scene_graph* graph) {
  bool anyHidden = false;
  LinkWalk(
      graph,
      [&](const scene_node& node, const Path* above) {
        ++m_numLinks;
        const int layer = node.getLayerIndex();
        if (layer >= 0 && (!above || above->getNode()->getLayerIndex() != layer))
          m_layers.insert(keyOf(&node), layer);
        anyHidden |= !node.getVisible();
        if (typeid(node) == typeid(scene_node_switch)) {
          const auto& choices = static_cast<const scene_node_switch&>(node);
          const auto* const first = m_firstSwitches.insert(keyOf(&node), &choices).first.value();
          m_formsDiffer = m_formsDiffer || !choosesAlike(*first, choices);
        }
        return true;
      },
      [&](const scene_node& shape) {
        const scene_node* const first = m_firstShapes.insert(keyOf(&shape), &shape).first.value();
        if (first == &shape) return;
        m_looksDiffer = m_looksDiffer || looksOf(*first) != looksOf(shape);
        m_formsDiffer = m_formsDiffer || faceStylesOf(*first) != faceStylesOf(shape);
      })
      .traverse();
  if (anyHidden) findHidden(graph);
  if (m_looksDiffer) findPlainNodes(graph);
}

void scene_survey::findHidden(const scene_graph* graph) {
  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible() && m_hiddenNodes.insert(&node).second)
      m_seenElsewhere.insert(keyOf(&node), false);
    return node.getVisible();
  }).traverse();
  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible()) return false;
    const auto found = m_seenElsewhere.find(keyOf(&node));
    if (found != m_seenElsewhere.end() && !found.value()) found.value() = m_formsDiffer = true;
    return true;
  }).traverse();
}

const void* scene_survey::keyOf(const scene_node* node) {
  if (node->getEntity()) return node->getEntity();
  return node;
}

const void* scene_survey::variantOf(const scene_node* node) const {
  return node ? classOf(node, true) : nullptr;
}

const void* scene_survey::classOf(const scene_node* node, bool withLooks) const {
  withLooks = withLooks && m_looksDiffer;
  if (!withLooks && !m_formsDiffer) return keyOf(node);
  // A transform node and the group in it that show one entity become one item.
  const auto* const reference = dynamic_cast<const scene_node_reference*>(node);
  if (const scene_node* const item = reference ? reference->getItem() : nullptr;
      item && keyOf(item) == keyOf(node) && !isHiddenHereOnly(item))
    return classOf(item, withLooks);
  Classes& classes = withLooks ? m_variants : m_forms;
  if (const auto known = classes.keys.find(node); known != classes.keys.end()) return known.value();
  const void* const found = classes.firsts.emplace(contentOf(*node, withLooks), node).first->second;
  classes.keys.insert(node, found);
  return found;
}

scene_survey::Content scene_survey::contentOf(const scene_node& node, bool withLooks) const {
  Content content{keyOf(&node)};
  const void *const isHidden = &m_hiddenNodes, *const isOff = &m_firstSwitches;  // no nodes
  const auto* const choices = dynamic_cast<const scene_node_switch*>(&node);
  const std::vector<const scene_node*> children = childrenOf(node);
  for (int i = 0; i < std::ssize(children); ++i) {
    if (choices && !choices->isEnabled(i)) content.push_back(isOff);
    if (children[i] && isHiddenHereOnly(children[i])) content.push_back(isHidden);
    content.push_back(children[i] ? classOf(children[i], withLooks) : nullptr);
  }
  if (!children.empty() || !m_firstShapes.contains(keyOf(&node))) return content;
  const auto append = [&](const Content& more) {
    content.insert(content.end(), more.begin(), more.end());
  };
  append(faceStylesOf(node));
  if (withLooks) append(looksOf(node));
  return content;
}

// A style of a whole covers those of the shapes in it, but can't take away what it lacks itself. So
// a thing is made as it is where it isn't painted, or has the fewest kinds of styles; among several
// such places the outermost, which stays so on each way there and back. What stands in a painted
// thing has that paint, too, and doesn't count. So each walk settles one more level, from the top.
void scene_survey::findPlainNodes(const scene_graph* graph) {
  constexpr int kMostWalks = 100;  // what stands in itself, in a damaged file, may never settle
  bool isChanged = true;
  for (int i = 0; i < kMostWalks && isChanged; ++i) {
    PlainNodes found;
    kr::unordered_map<const scene_node*, int> depths;
    LinkWalk(graph, [&](const scene_node& node, const Path* above) {
      if (!canBePainted(node) || (above && keyOf(above->getNode()) == keyOf(&node))) return true;
      const Looks looks = looksBelow(node);
      const int depth = numAbove(above);
      const scene_node*& plain = found[classOf(&node, false)][looks.kinds];
      if (!plain || std::pair(looks.areAlike, depth) <
                        std::pair(looksBelow(*plain).areAlike, depths[plain])) {
        plain = &node;
        depths[plain] = depth;
      }
      return variantOf(plainOf(&node)) == variantOf(&node);
    }).traverse();
    isChanged = false;
    for (const auto& [form, nodes] : found) {
      const auto before = m_plainNodes.find(form);
      isChanged = isChanged || before == m_plainNodes.end() || before.value() != nodes;
    }
    m_plainNodes = std::move(found);
  }
}

// Parts rise out of the groups around them, and are painted by themselves.
bool scene_survey::canBePainted(const scene_node& node) const {
  return typeid(node) == typeid(scene_node_part) || !looksBelow(node).hasParts;
}

const scene_node* scene_survey::plainOf(const scene_node* node) const {
  if (!m_looksDiffer || !canBePainted(*node)) return node;
  const Looks looks = looksBelow(*node);
  const auto found = m_plainNodes.find(classOf(node, false));
  if (!looks.areAlike || found == m_plainNodes.end()) return node;
  const scene_node* plain = node;
  int fewest = std::popcount(looks.kinds) + 1;
  for (unsigned kinds = 0; kinds <= looks.kinds; ++kinds) {
    const scene_node* const other = found.value()[kinds];
    if (!other || (kinds & ~looks.kinds) || std::popcount(kinds) >= fewest) continue;
    plain = other;
    fewest = std::popcount(kinds);
  }
  return plain;
}

scene_survey::Looks scene_survey::looksBelow(const scene_node& node) const {
  if (const auto known = m_looks.find(&node); known != m_looks.end()) return known.value();
  Looks looks;
  const std::vector<const scene_node*> children = childrenOf(node);
  if (children.empty() && m_firstShapes.contains(keyOf(&node))) {
    looks.common = &node;
    const bool hasSurface = node.getSurfaceStyle(true) || node.getSurfaceStyle(false) ||
                            node.getLayeredShader(true) || node.getLayeredShader(false);
    looks.kinds =
        (node.getPointStyle() ? 1 : 0) | (node.getCurveStyle() ? 2 : 0) | (hasSurface ? 4 : 0);
  }
  for (const scene_node* const child : children) {
    if (!child) continue;
    const Looks more = looksBelow(*child);
    looks.kinds |= more.kinds;
    looks.hasParts |= more.hasParts || typeid(*child) == typeid(scene_node_part);
    looks.areAlike = looks.areAlike && more.areAlike &&
                     (!looks.common || !more.common || lookAlike(*looks.common, *more.common));
    if (!looks.common) looks.common = more.common;
  }
  if (!looks.areAlike) looks.common = nullptr;
  m_looks.insert(&node, looks);
  return looks;
}

scene_survey::Content scene_survey::looksOf(const scene_node& shape) const {
  return {shape.getPointStyle(),
          shape.getCurveStyle(),
          shape.getLayeredShader(true),
          shape.getLayeredShader(false),
          firstLike(shape.getSurfaceStyle(true)),
          firstLike(shape.getSurfaceStyle(false))};
}

// Styles of single faces win over a style of the whole, so instances can't differ in them.
scene_survey::Content scene_survey::faceStylesOf(const scene_node& shape) const {
  Content styles;
  const auto* const shell = dynamic_cast<const scene_shell*>(&shape);
  for (const bool front : {true, false})
    for (int face = 0; shell && face < shell->numFaceStyles(front); ++face)
      styles.push_back(firstLike(shell->getFaceStyle(face, front)));
  return styles;
}

// Equal styles count as one, since a file may have one for each instance.
const surface_side_style* scene_survey::firstLike(const surface_side_style* style) const {
  if (!style) return nullptr;
  const surface_side_style*& known = m_styles[style];
  if (known) return known;
  std::array<double, 3> rgb{-1, -1, -1};
  style->getRGB(rgb[0], rgb[1], rgb[2]);
  SideValues values{};
  values.rgb = std::bit_cast<decltype(values.rgb)>(rgb);
  style->getDirectionCount(values.u, values.v);
  values.isFullSurface = style->isDirectionCountSurface();
  values.parts = {style->getName(),
                  style->getLayeredShader(),
                  style->getTextureMapping(),
                  style->getBoundaryStyle(),
                  style->getSilhouetteStyle(),
                  style->getSegmentationCurveStyle(),
                  style->getControlGridStyle(),
                  style->getParameterLineStyle()};
  return known = m_firstStyles.emplace(values, style).first->second;
}

bool scene_survey::isAlwaysHidden(const scene_node* node) const {
  const auto found = m_seenElsewhere.find(keyOf(node));
  return found != m_seenElsewhere.end() && !found.value();
}

bool scene_survey::isHiddenHereOnly(const scene_node* node) const {
  return m_hiddenNodes.contains(node) && !isAlwaysHidden(node);
}

int scene_survey::getOwnLayer(const scene_node* node) const {
  const auto found = m_layers.find(keyOf(node));
  return found == m_layers.end() ? -1 : found.value();
}

}  // namespace krModelDefn
