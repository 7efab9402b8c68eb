#pragma once

#include "kr/unordered_map.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/scene/scene_graph_builder.h"

namespace krModelDefn {

// Makes a model's scene graph from the top product of its definition, as the first presentation and
// the model's filter say. Every instance gets nodes of its own, and every node carries the styles,
// layer and visibility that hold at its place. Any change has the whole tree made anew.
class scene_graph_top_product_builder : public scene_graph_builder {
 public:
  using scene_graph_builder::scene_graph_builder;

  bool refresh(scene_node*) override { return false; }
  scene_node* create() override;  // also renews the graph's layers and categories

 private:
  kr::unordered_set<kr::Reference<persistent_entity>> m_textured;  // by the definition, last time
};

}  // namespace krModelDefn
