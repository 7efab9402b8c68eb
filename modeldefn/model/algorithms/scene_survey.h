#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <optional>
#include <vector>

#include "kr/unordered_map.h"
#include "modelbase/model/hash_by_place.h"

namespace krModelDefn {

class scene_graph;
class scene_node;
class scene_node_switch;
class surface_side_style;

// Tells what the nodes of a scene graph are by themselves from what they inherit.
//
// A graph that was made from a definition marks every node below a hidden instance as hidden, and
// every node below a layer with that layer. What an entity is by itself shows only where nothing
// above covers it, and that need not be its first instance. Takes time linear in the nodes.
class scene_survey {
 public:
  explicit scene_survey(const scene_graph* graph);

  int getNumLinks() const { return m_numLinks; }  // from a parent to a node

  // The node's entity is hidden wherever it could be seen.
  bool isAlwaysHidden(const scene_node* node) const;
  // The node is hidden, but its entity is seen elsewhere.
  bool isHiddenHereOnly(const scene_node* node) const;
  int getOwnLayer(const scene_node* node) const;  // of its entity; -1 for none

  // What the nodes of one entity have in common; a node without entity stands for itself.
  static const void* keyOf(const scene_node* node);
  // A key that nodes have in common when the same is to be seen below them: instances of one entity
  // differ where some have other colours, choose otherwise, or hide here only what others show.
  const void* variantOf(const scene_node* node) const;
  // The node of the same thing that a style of the whole turns into this one, so that both can show
  // one part or item. Most often the node itself.
  const scene_node* plainOf(const scene_node* node) const;
  // One of the shapes below the node if all of these look alike; else null.
  const scene_node* commonLookOf(const scene_node* node) const { return looksBelow(*node).common; }
  bool lookAlike(const scene_node& a, const scene_node& b) const {
    return looksOf(a) == looksOf(b);
  }

 private:
  using Content = std::vector<const void*>;

  struct SideValues {
    std::array<const void*, 8> parts;
    std::array<std::uint64_t, 3> rgb;  // the bits, as a file may hold what is no number
    int u, v;
    bool isFullSurface;
    auto operator<=>(const SideValues&) const = default;
  };

  // Nodes that are the same in some regard have the same key.
  struct Classes {
    kr::unordered_map<const scene_node*, const void*> keys;
    std::map<Content, const scene_node*> firsts;  // each with the first node that has it
  };

  // For each form, by the kinds of styles.
  using PlainNodes = kr::unordered_map<const void*, std::array<const scene_node*, 8>>;

  struct Looks {
    const scene_node* common = nullptr;
    bool areAlike = true;
    bool hasParts = false;
    unsigned kinds = 0;  // a bit for each kind of style that any of them has
  };

  const void* classOf(const scene_node* node, bool withLooks) const;  // else of its form
  Content contentOf(const scene_node& node, bool withLooks) const;
  Looks looksBelow(const scene_node& node) const;
  Content looksOf(const scene_node& shape) const;
  Content faceStylesOf(const scene_node& shape) const;
  const surface_side_style* firstLike(const surface_side_style* style) const;
  void findHidden(const scene_graph* graph);
  void findPlainNodes(const scene_graph* graph);
  bool canBePainted(const scene_node& node) const;

  kr::unordered_set<const scene_node*> m_hiddenNodes;    // those below visible ones
  kr::unordered_map<const void*, bool> m_seenElsewhere;  // for their entities
  kr::unordered_map<const void*, const scene_node*, hash_by_place> m_firstShapes;
  kr::unordered_map<const void*, const scene_node_switch*> m_firstSwitches;
  kr::unordered_map<const void*, int> m_layers;
  int m_numLinks = 0;
  bool m_looksDiffer = false, m_formsDiffer = false;  // of what has one key
  mutable Classes m_variants, m_forms;
  mutable kr::unordered_map<const scene_node*, Looks> m_looks;
  PlainNodes m_plainNodes;
  mutable kr::unordered_map<const surface_side_style*, const surface_side_style*> m_styles;
  mutable std::map<SideValues, const surface_side_style*> m_firstStyles;
};

}  // namespace krModelDefn
