#pragma once

#include "krLinear/Range.h"
#include "modelbase/lod/mesh_detail.h"
#include "modelbase/model/persistent_entity.h"

// Making levels of detail from NURBS geometry.
namespace krModelDefn {

class model;
using HandleSet = kr::unordered_set<kr::Reference<const persistent_entity>>;

// The work of model_lod::createLevel.
bool createLevelOfDetail(model& owner, tessellation_settings& settings);
// The same for some entities of the model itself, whose graph and fits are up to date.
void createDetails(model& owner, tessellation_settings& settings, const HandleSet& entities);

// ---- Shared with the stitched shells

// The settings in the model's unit, completed for geometry in that box which is shown `scale` times
// as large.
kr::Reference<krTess::TessellationProperties> prepareProperties(
    const model& owner, const tessellation_settings& settings, const krLinear::Range3d& box,
    double scale);

bool hasDetail(const persistent_entity& handle, const tessellation_settings* settings);
// Makes the meshes the entity's detail with these settings, in place of one that it had. They are
// unloaded at once while the model's unload file is open.
kr::Reference<const mesh_detail> storeDetail(model& owner, persistent_entity& handle,
                                             const kr::Reference<mesh_data>& meshes,
                                             tessellation_settings* settings);

}  // namespace krModelDefn
