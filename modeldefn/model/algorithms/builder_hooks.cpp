#include "modeldefn/model/algorithms/builder_hooks.h"

#include "modelbase/model/model.h"
#include "modeldefn/model/algorithms/md_scene_graph_top_product_builder.h"
#include "modeldefn/model/algorithms/spline_fit_update.h"

namespace krModelDefn {

void install_builder_hooks(model& owner) {
  owner.sceneGraph.setBuilder([](model* m, scene_node_allocator* nodes) -> scene_graph_builder* {
    return new scene_graph_top_product_builder(m, nodes);
  });
  owner.splineFit.setBuilder([](model* m, bool rational, bool periodic, bool shrink, bool own) {
    spline_fit_update(m).perform(rational, periodic, shrink, own);
  });
}

}  // namespace krModelDefn
