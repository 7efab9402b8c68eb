#include "modeldefn/model/algorithms/scene_survey.h"

#include <algorithm>
#include <bit>

#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/surface_side_style.h"
#include "modeldefn/model/algorithms/node_styles.h"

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
        auto& [first, isShared, given] = m_shapes.insert(keyOf(&shape), {&shape}).first.value();
        if (first == &shape) return;
        isShared = true;
        given |= kAllStyles & ~kindsAlike(first, &shape);
        m_looksDiffer = m_looksDiffer || given != 0;
        m_formsDiffer = m_formsDiffer || faceStylesOf(*first) != faceStylesOf(shape);
      })
      .traverse();
  if (anyHidden) findHidden(graph);
  if (!m_looksDiffer) return;
  findGivenKinds(graph->getRootNode());
  findOwnKinds(graph->getRootNode());
  findPlainPlaces(graph->getRootNode());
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

const void* scene_survey::variantOf(const Place& place) const {
  if (!place.node) return nullptr;
  return classOf(place.node, m_looksDiffer ? looksBelow(*place.node).ownKinds() : 0);
}

const void* scene_survey::classOf(const scene_node* node, unsigned kinds) const {
  if (kinds == 0 && !m_formsDiffer) return keyOf(node);
  // A transform node and the group in it that show one entity become one item.
  const auto* const reference = dynamic_cast<const scene_node_reference*>(node);
  if (const scene_node* const item = reference ? reference->getItem() : nullptr;
      item && keyOf(item) == keyOf(node) && !isHiddenHereOnly(item))
    return classOf(item, kinds);
  Classes& classes = m_classes[kinds];
  if (const auto known = classes.keys.find(node); known != classes.keys.end()) return known.value();
  const void* const found = &*classes.contents.insert(contentOf(*node, kinds)).first;
  classes.keys.insert(node, found);
  return found;
}

scene_survey::Content scene_survey::contentOf(const scene_node& node, unsigned kinds) const {
  Content content{keyOf(&node)};
  const void *const isHidden = &m_hiddenNodes, *const isOff = &m_firstSwitches;  // no nodes
  const auto* const choices = dynamic_cast<const scene_node_switch*>(&node);
  const std::vector<const scene_node*> children = childrenOf(node);
  for (int i = 0; i < std::ssize(children); ++i) {
    if (choices && !choices->isEnabled(i)) content.push_back(isOff);
    if (children[i] && isHiddenHereOnly(children[i])) content.push_back(isHidden);
    content.push_back(children[i] ? classOf(children[i], kinds) : nullptr);
  }
  if (!children.empty() || !m_shapes.contains(keyOf(&node))) return content;
  const auto append = [&](const Content& more) {
    content.insert(content.end(), more.begin(), more.end());
  };
  append(faceStylesOf(node));
  if (kinds != 0) append(looksOf({&node, kinds}));
  return content;
}

// Calls visit(place, node above) from the top, level by level, and goes below it if that says true.
template <class Visit>
void scene_survey::forEachPlace(const scene_node* root, Visit visit) const {
  std::array<kr::unordered_set<const scene_node*>, kAllStyles + 1> entered;
  std::vector<std::pair<Place, const scene_node*>> open{{{root}, nullptr}};
  for (std::size_t next = 0; next < open.size(); ++next) {
    const auto [place, above] = open[next];
    if (!place.node || !entered[place.covered].insert(place.node).second || !visit(place, above))
      continue;
    const unsigned covered = place.covered | ownPaintOf(place).kinds;
    for (const scene_node* const child : childrenOf(*place.node))
      open.push_back({{child, covered}, place.node});
  }
}

// What is given a style at one place gets it from around at the others as well, though it looks
// alike there. Else what joins a group around it would be painted at some places only. The things
// that are painted for this reason cover more in turn, but that takes a chain of equal colours.
void scene_survey::findGivenKinds(const scene_node* root) {
  forEachPlace(root, [&](const Place& place, const scene_node*) {
    if (!looksBelow(*place.node).areShared) return false;
    const auto shape = m_shapes.find(keyOf(place.node));
    if (shape != m_shapes.end()) shape.value().given |= place.covered;
    return true;
  });
  m_looks.clear();  // which didn't know them
}

// What a node has, unless something around it has given it that. It can't tell of what is in one
// place only, which nothing asks for.
void scene_survey::findOwnKinds(const scene_node* root) {
  forEachPlace(root, [&](const Place& place, const scene_node*) {
    if (!looksBelow(*place.node).areShared) return false;
    const void* const key = keyOf(place.node);
    const unsigned own = m_shapes.contains(key) ? node_styles::kindsOf(*place.node) & ~place.covered
                                                : ownPaintOf(place).kinds;
    if (own != 0) m_ownKinds[key] |= own;
    return true;
  });
  m_looks.clear();  // which didn't know them
}

// A style of a whole covers those of the shapes in it, each kind by itself, but can't take away
// what it lacks. So a thing is made as it is where nothing around it has a style, or else where it
// has the fewest kinds. What stands in a painted thing is not made there.
void scene_survey::findPlainPlaces(const scene_node* root) {
  forEachPlace(root, [&](const Place& place, const scene_node* above) {
    if (!looksBelow(*place.node).areShared) return false;
    if (!canBePainted(*place.node) || (above && keyOf(above) == keyOf(place.node))) return true;
    addPlace(place, m_plainPlaces[classOf(place.node, 0)]);
    return plainOf(place) == place;
  });
}

// Keeps only those that can't be painted on another one.
void scene_survey::addPlace(const Place& place, std::vector<Place>& plain) const {
  constexpr std::size_t kMostPlain = 8;  // more would take long where all shapes differ anyhow
  if (std::ranges::any_of(plain, [&](const Place& known) { return servesFor(known, place); }))
    return;
  std::erase_if(plain, [&](const Place& known) { return servesFor(place, known); });
  if (plain.size() < kMostPlain) plain.push_back(place);
}

// Of two that can be painted on each other, that is the one with more styles of its own.
bool scene_survey::servesFor(const Place& plain, const Place& painted) const {
  return canBecome(plain, painted) &&
         (std::popcount(hiddenKinds(plain)) <= std::popcount(hiddenKinds(painted)) ||
          !canBecome(painted, plain));
}

// The kinds of styles that the thing has by itself, but not there.
unsigned scene_survey::hiddenKinds(const Place& place) const {
  return looksBelow(*place.node).own & place.covered;
}

bool scene_survey::makeSame(const Place& a, const Place& b) const {
  return a == b || (variantOf(a) == variantOf(b) && hiddenKinds(a) == hiddenKinds(b));
}

// Whether a style of the whole turns the plain place into the painted one.
bool scene_survey::canBecome(const Place& plain, const Place& painted) const {
  const Looks before = looksBelow(*plain.node), after = looksBelow(*painted.node);
  return !(before.ownKinds() & ~after.kinds) &&
         classOf(plain.node, after.mixed) == classOf(painted.node, after.mixed);
}

// Parts rise out of the groups around them, and are painted by themselves.
bool scene_survey::canBePainted(const scene_node& node) const {
  return typeid(node) == typeid(scene_node_part) || !looksBelow(node).hasParts;
}

scene_survey::Place scene_survey::plainOf(const Place& place) const {
  if (!m_looksDiffer || !place.node || !canBePainted(*place.node)) return place;
  const auto found = m_plainPlaces.find(classOf(place.node, 0));
  if (found == m_plainPlaces.end()) return place;
  for (const Place& plain : found.value())
    if (canBecome(plain, place)) return plain;
  return place;
}

node_looks scene_survey::paintOf(const Place& place) const {
  if (!m_looksDiffer) return {};
  const Place plain = plainOf(place);
  const Looks before = looksBelow(*plain.node), after = looksBelow(*place.node);
  if (!before.first || !after.first) return {};
  const unsigned shown = before.common() & ~plain.covered & kindsAlike(before.first, after.first);
  return {after.first, after.common() & ~shown & ~place.covered};
}

// In a graph that was made from a definition, the nodes of a painted thing and of all in it have
// the style. The shapes hold it where they can, so that each can be painted anew by itself. Of a
// transform node and the group in it that show one entity, the group counts.
node_looks scene_survey::ownPaintOf(const Place& place) const {
  const scene_node& node = *place.node;
  const unsigned kinds = m_looksDiffer ? node_styles::kindsOf(node) & ~place.covered : 0;
  if (kinds == 0) return {};
  const std::vector<const scene_node*> children = childrenOf(node);
  if (children.empty() ||
      (children.size() == 1 && children[0] && keyOf(children[0]) == keyOf(&node)))
    return {};
  const Looks looks = looksBelow(node);
  if (!looks.first) return {};
  return {looks.first, kinds & looks.given & looks.common() & kindsAlike(&node, looks.first)};
}

scene_survey::Looks scene_survey::looksBelow(const scene_node& node) const {
  if (const auto known = m_looks.find(&node); known != m_looks.end()) return known.value();
  Looks looks;
  const std::vector<const scene_node*> children = childrenOf(node);
  const auto shape = children.empty() ? m_shapes.find(keyOf(&node)) : m_shapes.end();
  if (shape != m_shapes.end())
    looks = {.first = &node,
             .kinds = node_styles::kindsOf(node),
             .given = shape.value().given,
             .areShared = shape.value().isShared};
  if (const auto own = m_ownKinds.find(keyOf(&node)); own != m_ownKinds.end())
    looks.own = own.value();
  if (children.empty()) return looks;
  for (const scene_node* const child : children) {
    if (!child) continue;
    const Looks more = looksBelow(*child);
    looks.hasParts |= more.hasParts || typeid(*child) == typeid(scene_node_part);
    if (!more.first) continue;
    if (!looks.first) looks.first = more.first;
    looks.kinds |= more.kinds;
    looks.own |= more.own;
    looks.given |= more.given;
    looks.areShared |= more.areShared;
    looks.mixed |= more.mixed | (kAllStyles & ~kindsAlike(looks.first, more.first));
  }
  m_looks.insert(&node, looks);
  return looks;
}

scene_survey::Content scene_survey::looksOf(const node_looks& shape) const {
  const scene_node& node = *shape.node;
  Content looks(6);
  if (shape.kinds & kPointStyles) looks[0] = node.getPointStyle();
  if (shape.kinds & kCurveStyles) looks[1] = node.getCurveStyle();
  if (!(shape.kinds & kSurfaceStyles)) return looks;
  looks[2] = node.getLayeredShader(true);
  looks[3] = node.getLayeredShader(false);
  looks[4] = firstLike(node.getSurfaceStyle(true));
  looks[5] = firstLike(node.getSurfaceStyle(false));
  return looks;
}

unsigned scene_survey::kindsAlike(const scene_node* a, const scene_node* b) const {
  const Content looksOfA = looksOf({a, kAllStyles}), looksOfB = looksOf({b, kAllStyles});
  const auto isAlike = [&](int from, int to) {
    return std::equal(&looksOfA[from], &looksOfA[to], &looksOfB[from]);
  };
  return (isAlike(0, 1) ? kPointStyles : 0) | (isAlike(1, 2) ? kCurveStyles : 0) |
         (isAlike(2, 6) ? kSurfaceStyles : 0);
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
