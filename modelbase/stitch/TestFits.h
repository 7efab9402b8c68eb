/*
 * Builds small scenes for the stitching tests and measures the meshes that come out. squareAt and
 * shellNode make leaves with fits, which placed and groupOf wrap into a tree; once a level has
 * been created, detailOf and areaFacingUp look at the result through the same leaf nodes.
 */
#pragma once

#include "krLinear/operations.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "tessellation/stitch/TestFaces.h"

// For tests: scene nodes with fits, and their meshes.
namespace krModelDefn {

// The node needs its entity already, since the fit is made for that.
inline entity_spline_fit& fitOf(FixedTree& tree, scene_node* node) {
  return *tree.getModel()->splineFit.createEntitySplineFit(node->getEntity()->getEntity());
}

// A unit square in the plane z = 0; with `orientation` it faces up.
inline scene_surface* squareAt(FixedTree& tree, double x, bool orientation = true) {
  scene_surface* const node = tree->newSurface(tree.thing());
  const krNQ::NQSharedHandle face = krTess::test::rectangle(x, 0);
  fitOf(tree, node).update(0.01, new krNQ::nqCompactSurface(face->srf), orientation);
  return node;
}

inline scene_shell* shellNode(FixedTree& tree, const std::vector<nq_face*>& faces,
                              bool orientation = true) {
  scene_shell* const node = tree->newShell(tree.thing());
  fitOf(tree, node).update(0.01, krTess::test::shellOf(faces), {}, true, orientation);
  return node;
}

// The answer is the new transform node, which goes into the tree in place of `node`; the leaf
// itself still serves to look up its entity and meshes.
inline scene_node* placed(FixedTree& tree, scene_node* node, const krLinear::AffineMatrix& matrix) {
  scene_node_transform* const placement = tree->newNodeTransform(tree.thing(), node);
  transformation_matrix transform;
  transform.setTransform(matrix);
  transform.setNonUniformScale();
  placement->setTransform(transform);
  return placement;
}

// Items are added in the order of `nodes`, and tests that ask for a member's number rely on it.
inline scene_node* groupOf(FixedTree& tree, const std::vector<scene_node*>& nodes) {
  scene_node_group* const group = tree->newNodeGroup(tree.thing());
  for (scene_node* const node : nodes) group->addItem(node);
  return group;
}

inline tessellation_settings* levelNamed(model& owner, const char* name) {
  return owner.tessellationSettings.createTessellationSettings(new label(name));
}

// The node's only one.
inline mesh_detail& detailOf(scene_node* node) {
  // Neither pointer is checked, so a level must have been created for the entity first.
  mesh_levels& levels = *node->getEntity()->getEntityLOD()->getMeshLevels();
  EXPECT_EQ(levels.getNumDetails(), 1);
  return *levels.getDetail(0);
}

// The area of flat meshes by their winding: negative when they face down. Normals must agree.
inline double areaFacingUp(scene_node* node) {
  mesh_detail& detail = detailOf(node);
  // Creating a level may leave the detail unloaded; it stays loaded after this.
  EXPECT_TRUE(detail.load());
  double area = 0;
  for (int i = 0; i < detail.getNumMeshes(); ++i) {
    const krGeom::CompactMesh& mesh = *detail.getMeshData()->getMesh(i)->getMesh();
    for (int t = 0; t < mesh.getNumTriangles(); ++t) {
      const krGeom::MeshTriangle& corners = mesh.getTriangles()[t];
      const auto at = [&](int k) { return mesh.getVertices()[corners[k]].asPoint(); };
      // The z of the cross product is twice the signed area: corners (0,0), (1,0), (0,1) give 1,
      // so 0.5 is added; in the opposite order they give -1.
      const double twice = cross(at(1) - at(0), at(2) - at(0)).z;
      // Positive only if the winding and the first corner's normal point to the same side, up or
      // down. A triangle without area fails, too.
      EXPECT_GT(twice * mesh.getNormals()[corners[0]].z, 0);
      area += twice / 2;
    }
  }
  return area;
}

}  // namespace krModelDefn
