#pragma once

#include <map>
#include <vector>

#include "kr/unordered_map.h"

namespace krModelDefn {

class scene_graph;
class scene_node;

// Tells what the nodes of a scene graph are by themselves from what they inherit.
//
// A graph that was made from a definition marks every node below a hidden instance as hidden, and
// every node below a layer with that layer. What an entity is by itself shows only where nothing
// above covers it, and that need not be its first instance. Takes time linear in the nodes.
class scene_survey {
 public:
  explicit scene_survey(const scene_graph* graph);

  // Its entity is hidden wherever it could be seen.
  bool isAlwaysHidden(const scene_node* node) const;
  // The node is hidden, but its entity is seen elsewhere.
  bool isHiddenHereOnly(const scene_node* node) const;
  // The first node of a leaf's entity that is seen, if any is: neither it nor what is above it is
  // hidden, by itself or by its layer.
  const scene_node* seenNodeOf(const scene_node* leaf) const;
  int getOwnLayer(const scene_node* node) const;  // of its entity; -1 for none

  // What the nodes of one entity have in common; a node without entity stands for itself.
  static const void* keyOf(const scene_node* node);
  // The same for nodes below which the same is to be seen: instances of one entity differ where
  // some hide here only what others show.
  const void* variantOf(const scene_node* node) const;

 private:
  using Content = std::vector<const void*>;

  std::vector<const scene_node*> childrenOf(const scene_node* node) const;

  kr::unordered_set<const scene_node*> m_hiddenNodes;    // those below visible ones
  kr::unordered_map<const void*, bool> m_seenElsewhere;  // for their entities
  kr::unordered_map<const void*, const scene_node*> m_seenLeaves;
  kr::unordered_map<const void*, int> m_layers;
  bool m_anyHiddenHereOnly = false;
  mutable kr::unordered_map<const scene_node*, const void*> m_variants;
  mutable std::map<Content, const scene_node*> m_contents;  // each with the first node that has it
};

}  // namespace krModelDefn
