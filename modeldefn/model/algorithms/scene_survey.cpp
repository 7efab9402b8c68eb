#include "modeldefn/model/algorithms/scene_survey.h"

#include <bit>

#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/side_styles.h"
#include "modelbase/style/surface_side_style.h"

namespace krModelDefn {

namespace {

using Path = scene_graph_traversal_path;

constexpr auto kPassBy = [](const scene_node&) {};

// Calls visit(node, path to its parent) for every link of the graph, and goes below a node once if
// that says true. Then it calls visitShape(node) for what has a look of its own. It keeps to the
// enabled choices and to the graph's own model.
template <class Visit, class VisitShape = decltype(kPassBy)>
class LinkWalk : public scene_graph_traversal {
 public:
  LinkWalk(const scene_graph* graph, Visit visit, VisitShape visitShape = kPassBy)
      : scene_graph_traversal(graph), m_visit(visit), m_visitShape(visitShape) {}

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
        return true;
      },
      [&](const scene_node& shape) {
        const scene_node* const first = m_firstShapes.insert(keyOf(&shape), &shape).first.value();
        m_anyVariants = m_anyVariants || (first != &shape && looksOf(*first) != looksOf(shape));
      })
      .traverse();
  if (!anyHidden) return;

  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible() && m_hiddenNodes.insert(&node).second)
      m_seenElsewhere.insert(keyOf(&node), false);
    return node.getVisible();
  }).traverse();
  LinkWalk(graph, [&](const scene_node& node, const Path*) {
    if (!node.getVisible()) return false;
    const auto found = m_seenElsewhere.find(keyOf(&node));
    if (found != m_seenElsewhere.end() && !found.value()) found.value() = m_anyVariants = true;
    return true;
  }).traverse();
}

const void* scene_survey::keyOf(const scene_node* node) {
  if (node->getEntity()) return node->getEntity();
  return node;
}

const void* scene_survey::variantOf(const scene_node* node) const {
  if (!m_anyVariants || !node) return node ? keyOf(node) : nullptr;
  // A transform node and the group in it that show one entity become one item.
  const auto* const reference = dynamic_cast<const scene_node_reference*>(node);
  if (const scene_node* const item = reference ? reference->getItem() : nullptr;
      item && keyOf(item) == keyOf(node) && !isHiddenHereOnly(item))
    return variantOf(item);
  if (const auto known = m_variants.find(node); known != m_variants.end()) return known.value();
  Content content = contentOf(*node);
  const void* const variant =
      content.empty() ? keyOf(node) : m_contents.emplace(std::move(content), node).first->second;
  m_variants.insert(node, variant);
  return variant;
}

// What sets the node apart from others of its entity; empty for the usual ones.
scene_survey::Content scene_survey::contentOf(const scene_node& node) const {
  Content content{keyOf(&node)};
  bool isUsual = true;
  const std::vector<const scene_node*> children = childrenOf(node);
  for (const scene_node* const child : children) {
    const bool isHidden = child && isHiddenHereOnly(child);
    if (isHidden) content.push_back(this);  // which stands for no node
    content.push_back(variantOf(child));
    isUsual &= !isHidden && (!child || content.back() == keyOf(child));
  }
  if (const auto first = m_firstShapes.find(keyOf(&node));
      children.empty() && first != m_firstShapes.end()) {
    const Content looks = looksOf(node);
    content.insert(content.end(), looks.begin(), looks.end());
    isUsual = first.value() == &node || looks == looksOf(*first.value());
  }
  return isUsual ? Content() : content;
}

// One shape for all, so that a part stays one. A style of an instance covers those below, but can't
// take away what it lacks itself.
const void* scene_survey::variantOfPart(const scene_node* node) const {
  const scene_node* const look = commonLookOf(node);
  if (!look) return variantOf(node);
  const auto mark = [&](bool has) -> const void* { return has ? this : nullptr; };
  const bool hasSurface = look->getSurfaceStyle(true) || look->getSurfaceStyle(false) ||
                          look->getLayeredShader(true) || look->getLayeredShader(false);
  const Content content{keyOf(node), mark(look->getPointStyle()), mark(look->getCurveStyle()),
                        mark(hasSurface)};
  return m_contents.emplace(content, node).first->second;
}

const scene_node* scene_survey::commonLookOf(const scene_node* node) const {
  return m_anyVariants ? findCommonLook(*node).value_or(nullptr) : nullptr;
}

// What is hidden here only, faces with styles of their own and external models count as different.
scene_survey::Look scene_survey::findCommonLook(const scene_node& node) const {
  if (const auto known = m_commonLooks.find(&node); known != m_commonLooks.end())
    return known.value();
  const std::vector<const scene_node*> children = childrenOf(node);
  const auto* const shell = dynamic_cast<const scene_shell*>(&node);
  const bool isAlone = (shell && shell->numFaceStyles(true) + shell->numFaceStyles(false) > 0) ||
                       dynamic_cast<const scene_external_model*>(&node);
  Look common = children.empty() && m_firstShapes.contains(keyOf(&node)) ? &node : nullptr;
  if (isAlone) common.reset();
  for (const scene_node* const child : children) {
    if (!child || !common) continue;
    const Look look = isHiddenHereOnly(child) ? Look() : findCommonLook(*child);
    if (!look || !*common)
      common = look;
    else if (*look && !lookAlike(**look, **common))
      common.reset();
  }
  m_commonLooks.insert(&node, common);
  return common;
}

scene_survey::Content scene_survey::looksOf(const scene_node& shape) const {
  Content looks{shape.getPointStyle(), shape.getCurveStyle(), shape.getLayeredShader(true),
                shape.getLayeredShader(false)};
  forEachSideStyle(shape,
                   [&](const surface_side_style* style) { looks.push_back(firstLike(style)); });
  return looks;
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
