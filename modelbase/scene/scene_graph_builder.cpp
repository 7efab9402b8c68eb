/*
 * Gives back the root the model's graph already holds, or null without a model or graph.
 */
#include "modelbase/scene/scene_graph_builder.h"

#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"

namespace krModelDefn {

scene_node* scene_graph_tpf_builder::create() {
  scene_graph* graph = getModel() ? getModel()->sceneGraph.getGraph() : nullptr;
  return graph ? graph->getRootNode() : nullptr;
}

}  // namespace krModelDefn
