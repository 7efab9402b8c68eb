/*
 * Takes each mesh, surface and shell leaf of the walk to its levels of detail and hands the
 * selected ones to processMeshData. processEntity counts the leaf and picks the range of details;
 * processDetail loads what is needed, makes the call and unloads again what it loaded itself.
 */
#include "modelbase/scene/traverse_mesh_data.h"

#include "krOS/AppOutput.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"

namespace krModelDefn {

traverse_mesh_data::traverse_mesh_data(model* owner, const scene_graph* graph,
                                       detail_selection selection, bool loadUnloaded,
                                       bool unloadAfter)
    : scene_graph_traversal(graph),
      m_model(owner),
      m_selection(selection),
      m_loadUnloaded(loadUnloaded),
      m_unloadAfter(unloadAfter) {
  enableTransform(true);
}

void traverse_mesh_data::processEntity(persistent_entity* record) {
  constexpr int kMostLeaves = 10'000'000;
  // Counted before the checks below, so leaves without meshes use up the limit as well.
  if (++m_numLeaves > kMostLeaves) {
    krOS::AppOutput::getInstance()("Error: The model shows more than %d parts.\n", kMostLeaves);
    return invalidate();
  }
  entity_lod* lod = record ? record->getEntityLOD() : nullptr;
  mesh_levels* levels = lod ? lod->getMeshLevels() : nullptr;
  if (!levels || levels->getNumDetails() == 0) return;

  // What belongs to an external model goes back into that model's unload file.
  model* owner = record->getModel() ? record->getModel() : m_model;
  entity_spline_fit* fit = record->getEntitySplineFit();
  const int count = levels->getNumDetails();
  // Of three details, first_detail takes 0 to 0, last_detail 2 to 2 and all_details 0 to 2.
  const int first = m_selection == last_detail ? count - 1 : 0;
  const int last = m_selection == first_detail ? 0 : count - 1;
  for (int i = first; i <= last; ++i) processDetail(owner, fit, levels->getDetail(i), i, count);
}

void traverse_mesh_data::processDetail(model* owner, entity_spline_fit* fit, mesh_detail* detail,
                                       int index, int numDetails) {
  // Noted before load(), so that a detail which was in memory already is not unloaded below.
  const bool loadsDetail = !detail->isLoaded();
  if (loadsDetail && !(m_loadUnloaded && detail->load())) return;
  // A fit that fails to load doesn't stop the call; only the detail decides that.
  const bool loadsFit = fit && m_loadUnloaded && !fit->isLoaded() && fit->load();

  processMeshData(fit, detail->getMeshData(), index, numDetails);

  if (!m_unloadAfter || !owner) return;
  if (loadsDetail) owner->unload.unload(detail);
  if (loadsFit) owner->unload.unload(fit);
}

}  // namespace krModelDefn
