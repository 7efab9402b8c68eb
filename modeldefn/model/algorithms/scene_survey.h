#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

#include "kr/unordered_map.h"
#include "modelbase/model/hash_by_place.h"
#include "modeldefn/model/algorithms/node_looks.h"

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

  // Where a thing stands: its node there, and the kinds of styles that something around it has,
  // which win over its own.
  struct Place {
    const scene_node* node;
    unsigned covered = 0;
    bool operator==(const Place&) const = default;
  };
  // A key that nodes have in common when the same is to be seen below them: instances of one entity
  // differ where some have other colours, choose otherwise, or hide here only what others show.
  const void* variantOf(const Place& place) const;
  // The place of the same thing that a style of the whole turns into this one, so that both can
  // show one part or item. Most often the place itself.
  Place plainOf(const Place& place) const;
  bool makeSame(const Place& a, const Place& b) const;  // the same part or item, if made there
  node_looks paintOf(const Place& place) const;  // which does that; without kinds if none is needed
  // The styles that a thing around others needs itself, as shapes in it look otherwise elsewhere.
  // They win over those of all in it.
  node_looks ownPaintOf(const Place& place) const;
  bool lookAlike(const scene_node* a, const scene_node* b) const {
    return kindsAlike(a, b) == kAllStyles;
  }
  // Equal styles count as one, since a file may have one for each instance. Null for null.
  const surface_side_style* firstLike(const surface_side_style* style) const;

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
    std::set<Content> contents;  // to which the keys point
  };

  using PlainPlaces = kr::unordered_map<const void*, std::vector<Place>>;  // of each form

  struct Shape {
    const scene_node* first;
    bool isShared = false;
    // The kinds of styles that a painted thing around it has for it, as it looks otherwise
    // elsewhere.
    unsigned given = 0;
  };

  // Of the shapes below a node.
  struct Looks {
    const scene_node* first = nullptr;
    unsigned kinds = 0;      // of styles that any of them has
    unsigned mixed = 0;      // those in which they differ
    unsigned own = 0;        // that any of them has where nothing around it has one
    unsigned given = 0;      // to any of them by painted things around it
    bool areShared = false;  // one of them also stands elsewhere
    bool hasParts = false;
    unsigned common() const { return kinds & ~mixed; }
    unsigned ownKinds() const { return kinds & own; }
  };

  // Where only those kinds of styles count; without any, the class of the node's form.
  const void* classOf(const scene_node* node, unsigned kinds) const;
  Content contentOf(const scene_node& node, unsigned kinds) const;
  Looks looksBelow(const scene_node& node) const;
  Content looksOf(const node_looks& shape) const;
  unsigned kindsAlike(const scene_node* a, const scene_node* b) const;
  Content faceStylesOf(const scene_node& shape) const;
  void findHidden(const scene_graph* graph);
  template <class Visit>
  void forEachPlace(const scene_node* root, Visit visit) const;
  void findGivenKinds(const scene_node* root);
  void findOwnKinds(const scene_node* root);
  void findPlainPlaces(const scene_node* root);
  void addPlace(const Place& place, std::vector<Place>& plain) const;
  bool servesFor(const Place& plain, const Place& painted) const;
  bool canBecome(const Place& plain, const Place& painted) const;
  unsigned hiddenKinds(const Place& place) const;
  bool canBePainted(const scene_node& node) const;

  kr::unordered_set<const scene_node*> m_hiddenNodes;    // those below visible ones
  kr::unordered_map<const void*, bool> m_seenElsewhere;  // for their entities
  kr::unordered_map<const void*, Shape, hash_by_place> m_shapes;
  kr::unordered_map<const void*, unsigned> m_ownKinds;  // of styles that shapes have by themselves
  kr::unordered_map<const void*, const scene_node_switch*> m_firstSwitches;
  kr::unordered_map<const void*, int> m_layers;
  int m_numLinks = 0;
  bool m_looksDiffer = false, m_formsDiffer = false;      // of what has one key
  mutable std::array<Classes, kAllStyles + 1> m_classes;  // by the kinds of styles that count
  mutable kr::unordered_map<const scene_node*, Looks> m_looks;
  PlainPlaces m_plainPlaces;
  mutable kr::unordered_map<const surface_side_style*, const surface_side_style*> m_styles;
  mutable std::map<SideValues, const surface_side_style*> m_firstStyles;
};

}  // namespace krModelDefn
