/*
 * Decides which materials and layers override the looks of scene nodes and shell faces, by trying
 * a model's substitutions on them in order. A graph first gets its own model's looks, and then the
 * rules of the graphs that show it are laid over them. Each such layer is noted on the graph, and
 * the walks ask for these notes to find graphs that still lack rules.
 */
#include "modelbase/style/appearance_rules.h"

#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modelbase/style/substitution.h"

namespace krModelDefn {
namespace {

// The type must match exactly: a node of a class derived from scene_shell gives null, so its faces
// are left alone.
scene_shell* asShell(scene_node& node) {
  return typeid(node) == typeid(scene_shell) ? static_cast<scene_shell*>(&node) : nullptr;
}

// At each face the first rule that fits wins, as at a node.
class FaceRules {
 public:
  explicit FaceRules(scene_node& node) : m_shell(asShell(node)) {}

  void apply(const surface_material_substitution& rule) {
    // Without a shell the inner loop ends at once, and hasPainted() stays false.
    for (const bool front : {true, false})
      for (int face = 0; m_shell && face < m_shell->numFaceStyles(front); ++face)
        if (const int side = 2 * face + front;
            !m_done.contains(side) && rule.performOnFace(*m_shell, face, front))
          m_done.insert(side);
  }
  bool hasPainted() const { return !m_done.isEmpty(); }

 private:
  scene_shell* const m_shell;
  // Holds a key for each painted side, twice the face index plus 1 for the front: face 3 has 7 in
  // front and 6 behind. A side found here is not offered to later rules.
  kr::unordered_set<int> m_done;
};

// Answers whether faces were painted.
bool applyRules(const model_style& rules, scene_node& node) {
  // The flags work through the operators: || skips perform() once something has fitted, while |=
  // still runs it. With two ordinary layer rules that fit and then a layer_substitute_all, the
  // first and the last are performed and the second is not.
  bool materialDone = false, layerDone = false;
  FaceRules faces(node);
  for (int i = 0; i < rules.getNumSubstitutions(); ++i) {
    const appearance_substitution* const rule = rules.getSubstitution(i);
    if (const auto* paint = dynamic_cast<const surface_material_substitution*>(rule)) {
      materialDone = materialDone || rule->perform(&node);
      // Faces see the rule even when the node already has its material, since they keep their own
      // record of what is done.
      faces.apply(*paint);
    } else if (dynamic_cast<const layer_substitute_all*>(rule))
      layerDone |= rule->perform(&node);
    else if (dynamic_cast<const layer_substitution*>(rule))
      layerDone = layerDone || rule->perform(&node);
  }
  return faces.hasPainted();
}

void applyRulesOfGuest(const scene_graph& guest, scene_graph& shown) {
  applyRules(*guest.getModel(), shown);
  // A guest without substitutions is noted too, with false, although applyRules returned early for
  // it.
  shown.noteRulesOf(guest, guest.getModel()->style.getNumSubstitutions() > 0);
}

// Calls visit(guest, shown) for each graph that shows external models, a guest of theirs, and each
// graph below it that has not got its present rules.
template <class Visit>
void forEachMissingGuest(scene_graph& top, Visit visit) {
  for (scene_graph* const guest : top.getShownGraphs()) {
    if (!guest->hasExternalModels()) continue;
    // The guest itself is passed over, because its rules are not foreign to it.
    for (scene_graph* const shown : guest->getShownGraphs())
      if (shown != guest && !shown->hasRulesOf(*guest)) visit(*guest, *shown);
  }
}

}  // namespace

void dropOverrides(scene_node& node) {
  node.setLayeredShader(true, nullptr);
  node.setLayeredShader(false, nullptr);
  node.setLayerOverrideIndex(-1);
  if (scene_shell* const shell = asShell(node)) shell->dropFaceOverrides();
}

bool applyRules(const model& owner, scene_graph& graph) {
  const model_style& rules = owner.style;
  if (rules.getNumSubstitutions() == 0) return false;
  for (int i = 0; i < rules.getNumSubstitutions(); ++i) {
    // Each rule is prepared for the owner first and then, in a graph of another model, for that
    // model too. This is finished for the whole list before any node is visited.
    rules.getSubstitution(i)->initialize(&owner);
    if (graph.getModel() != &owner)
      rules.getSubstitution(i)->initializeForExternal(*graph.getModel());
  }
  // Joined with |= so that the remaining nodes are still handled after one has reported painted
  // faces.
  bool hasPaintedFaces = false;
  forEachNode(&graph, node_range::kOwn,
              [&](scene_node& node) { hasPaintedFaces |= applyRules(rules, node); });
  return hasPaintedFaces;
}

void renewAppearance(scene_graph& top) {
  for (scene_graph* const shown : top.getShownGraphs())
    shown->getModel()->style.setOwnAppearance(*shown);
  // A second pass, because the guests' rules go over looks that the first loop must have given to
  // each graph.
  forEachMissingGuest(top, applyRulesOfGuest);
}

void updateExternalAppearance(scene_graph& top) {
  // A set, as one graph may lack the rules of several guests: if two are missing, it still gets
  // its own looks only once before rules are applied again.
  kr::unordered_set<scene_graph*> incomplete;
  forEachMissingGuest(top, [&](scene_graph&, scene_graph& shown) { incomplete.insert(&shown); });
  for (scene_graph* const shown : incomplete) shown->getModel()->style.setOwnAppearance(*shown);
  if (!incomplete.isEmpty()) forEachMissingGuest(top, applyRulesOfGuest);
}

void followRulesOf(const kr::vector<const scene_graph*>& above, model& shown) {
  scene_graph& graph = *shown.sceneGraph.getGraph();
  // Repeated visits by the same path end here; only a change of the graphs above costs a new
  // application. The model must have a graph, as the pointer is used unchecked.
  if (graph.isRuledBy(above)) return;
  shown.style.setOwnAppearance(graph);
  // Runs from the innermost to the outermost, so that the outermost has the last word: for {top,
  // sub} the rules of sub are applied and then those of top.
  for (int i = above.size() - 1; i >= 0; --i) applyRulesOfGuest(*above[i], graph);
}

}  // namespace krModelDefn
