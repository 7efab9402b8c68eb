#include "modeldefn/model/algorithms/node_geometry.h"

#include "krOS/AppOutput.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_data.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/scene/scene_leaves.h"
#include "modeldefn/curves/b_spline_curve.h"
#include "modeldefn/curves/polyline.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/hierarchy/hierarchical_group.h"
#include "modeldefn/surfaces/b_spline_surface.h"
#include "nq/nq_curve.h"

namespace krModelDefn {

namespace {

hierarchical_shell* newShell(const entity_spline_fit& fit, const scene_node& node) {
  auto* const leaf = new hierarchical_shell(nq_copy(fit.getShell().get()), fit.getOrientation());
  const auto* const faces = dynamic_cast<const scene_shell*>(&node);
  if (faces && faces->numFaceStyles(true) > 0) {
    kr::vector<const surface_side_style*> styles;
    for (int i = 0, n = nq_count(leaf->getShell().get()); i < n; ++i)
      styles.append(i < faces->numFaceStyles(true) ? faces->getFaceStyle(i, true) : nullptr);
    leaf->setFaceStyles(styles);
  }
  return leaf;
}

kr::Reference<hierarchical_item> failedToLoad(const scene_node& node) {
  krOS::AppOutput::getInstance().error("Error: The geometry of \"%s\" could not be loaded.\n",
                                       node.getName() ? node.getName()->asMultibyte() : "");
  return nullptr;
}

// Of the strip of lines that was drawn for a curve.
kr::Reference<hierarchical_item> newPolyline(const scene_node& node, mesh_detail& level) {
  const temporary_load load(level);
  if (load.failed()) return failedToLoad(node);
  if (level.getNumVertices() < 2) return new hierarchical_group;
  const krGeom::CompactMesh& strip = *level.getMeshData()->getMesh(0)->getMesh();
  kr::vector<krLinear::Point> points;
  for (int i = 0; i < strip.getNumVertices(); ++i) points.append(strip.getVertices()[i].asPoint());
  return new hierarchical_curve(kr::Reference(new polyline(points, 3)));
}

}  // namespace

// The item is chosen by what the record holds: the surface node of a single face has a shell.
kr::Reference<hierarchical_item> create_item_from_fit(scene_node& node) {
  entity_spline_fit* const fit =
      node.getEntity() ? node.getEntity()->getEntitySplineFit() : nullptr;
  if (!fit || fit->getNumFaces() == 0) return create_item_from_meshes(node);
  const temporary_load load(*fit);
  if (load.failed()) return failedToLoad(node);
  if (fit->getShell()) return newShell(*fit, node);
  if (fit->getSurface())
    return new hierarchical_surface(
        create_b_spline_surface(*fit->getSurface(), UnspecifiedSurfaceForm, false),
        fit->getOrientation());
  if (fit->getSpline())
    return new hierarchical_curve(
        create_b_spline_curve(*fit->getSpline(), UnspecifiedSplineForm, false));
  return nullptr;
}

kr::Reference<hierarchical_item> create_item_from_meshes(scene_node& node) {
  entity_lod* const record = node.getEntity() ? node.getEntity()->getEntityLOD() : nullptr;
  mesh_levels* const levels = record ? record->getMeshLevels() : nullptr;
  if (!levels || levels->getNumDetails() == 0) return new hierarchical_group;
  if (typeid(node) == typeid(scene_curve))
    return newPolyline(node, *levels->getDetail(levels->getNumDetails() - 1));
  const kr::Reference mesh = new geometric_mesh(levels->getDetail(0));
  for (int i = 1; i < levels->getNumDetails(); ++i) mesh->addMeshDetail(levels->getDetail(i));
  return new hierarchical_geometric_mesh(mesh);
}

}  // namespace krModelDefn
