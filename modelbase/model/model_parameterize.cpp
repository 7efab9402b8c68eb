#include "modelbase/model/model_parameterize.h"

#include <algorithm>
#include <cstdio>

#include "geometry/mesh/flattening/MeshReparameterize.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_data.h"
#include "modelbase/model/model.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/scene/traverse_mesh_data.h"

namespace krModelDefn {

namespace {

class mesh_collector : public traverse_mesh_data {
 public:
  explicit mesh_collector(model& owner)
      : traverse_mesh_data(&owner, owner.sceneGraph.getGraph(), last_detail, true, true) {
    enableVisitOnce(true);
  }

  void processMeshData(entity_spline_fit* fit, mesh_data* data, int, int) override {
    if (!data) {
      std::printf("Skipping entity without mesh.\n");
    } else if (fit && !fit->isSurface() && !fit->isShell()) {
      std::printf("Skipping fit with neither surf nor shell.\n");
    } else {
      const int count =
          fit && fit->isSurface() ? std::min(1, data->getNumMesh()) : data->getNumMesh();
      for (int i = 0; i < count; ++i) flatten(*data->getMesh(i)->getMesh());
    }
  }

 private:
  static void flatten(krGeom::CompactMesh& mesh) {
    if (mesh.getNumVertices() > 0)
      krGeom::reparameterizeMesh(mesh).flatten();
    else
      std::printf("Ignoring an empty mesh.\n");
  }
};

}  // namespace

void model_parameterize::do_it() {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  if (!m_owner) return output("There is no model present to create parameterize.\n");
  if (!m_owner->sceneGraph.required(true)) return output("There is no scene graph present. \n");
  mesh_collector(*m_owner).traverse();
}

void model_parameterize::dump(dump_file& out, int level) const {
  out.printf("%s  There is nothing associated with a parameterization.\n", out.spaces(level + 1));
}

}  // namespace krModelDefn
