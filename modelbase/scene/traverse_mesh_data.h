#pragma once

#include "modelbase/scene/scene_graph_traversal.h"

namespace krModelDefn {

class entity_spline_fit;
class mesh_data;
class mesh_detail;
class model;

// Hands the levels of detail of every mesh, surface and shell node to a subclass, with transforms
// accumulated, and getSurfaceLooks() at hand for their materials. Curves have such meshes, too, of
// lines: for them override visitCurve. A leaf counts for each path to it, and a file of 3 kB may
// hold 10^12 paths: after ten million leaves, those of external models included, the walk stops
// with an error and isn't valid.
class traverse_mesh_data : public scene_graph_traversal {
 public:
  enum detail_selection : int {
    first_detail = 0,
    last_detail = 1,
    all_details = 2
  };  // coarse to fine

  // Unloaded details are passed by unless `loadUnloaded` is set. With `unloadAfter`, what had to be
  // loaded is unloaded again.
  traverse_mesh_data(model* owner, const scene_graph* graph, detail_selection selection,
                     bool loadUnloaded, bool unloadAfter);

  void traverse() {
    m_numLeaves = 0;
    scene_graph_traversal::traverse();
  }

  // The fit is null for an entity without one; the data for a detail that has none.
  virtual void processMeshData(entity_spline_fit* fit, mesh_data* data, int index,
                               int numDetails) = 0;

  void visitMesh(scene_mesh* node) override { processEntity(node->getEntity()); }
  void visitSurface(scene_surface* node) override { processEntity(node->getEntity()); }
  void visitShell(scene_shell* node) override { processEntity(node->getEntity()); }

 private:
  void processEntity(persistent_entity* record);
  void processDetail(model* owner, entity_spline_fit* fit, mesh_detail* detail, int index,
                     int numDetails);

  model* m_model;
  detail_selection m_selection;
  bool m_loadUnloaded;
  bool m_unloadAfter;
  int m_numLeaves = 0;  // met in this walk
};

}  // namespace krModelDefn
