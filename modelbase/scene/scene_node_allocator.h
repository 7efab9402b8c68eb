#pragma once

#include <memory>

#include "modelbase/scene/scene_node_kinds.h"

namespace krModelDefn {

class entity;
class model;
class shape_definition_representation;

// Makes and owns the nodes of one scene graph. They live until freeAll() or the allocator's end.
// Without memory the makers throw std::bad_alloc.
class scene_node_allocator {
 public:
  explicit scene_node_allocator(model* owner) : m_model(owner) {}
  scene_node_allocator(const scene_node_allocator&) = delete;
  scene_node_allocator& operator=(const scene_node_allocator&) = delete;
  virtual ~scene_node_allocator() = default;

  virtual void freeAll() = 0;
  virtual int numNodesAllocated() const = 0;

  // Empty nodes, as the readers of model files want them.
  virtual scene_light* newLight() = 0;
  virtual scene_point* newPoint() = 0;
  virtual scene_curve* newCurve() = 0;
  virtual scene_mesh* newMesh() = 0;
  virtual scene_surface* newSurface() = 0;
  virtual scene_shell* newShell() = 0;
  virtual scene_brep* newBrep() = 0;
  virtual scene_null* newNull() = 0;
  virtual scene_external_model* newExternalModel() = 0;
  virtual scene_node_group* newNodeGroup() = 0;
  virtual scene_node_reference* newNodeReference() = 0;
  virtual scene_node_switch* newNodeSwitch() = 0;
  virtual scene_node_transform* newNodeTransform() = 0;
  virtual scene_node_part* newNodePart() = 0;

  // Nodes that show an entity: they take its name and its persistent record in the model.
  scene_light* newLight(entity* shown) { return showing(newLight(), shown); }
  scene_point* newPoint(entity* shown) { return showing(newPoint(), shown); }
  scene_curve* newCurve(entity* shown) { return showing(newCurve(), shown); }
  scene_mesh* newMesh(entity* shown) { return showing(newMesh(), shown); }
  scene_surface* newSurface(entity* shown) { return showing(newSurface(), shown); }
  scene_shell* newShell(entity* shown) { return showing(newShell(), shown); }
  scene_brep* newBrep(entity* shown) { return showing(newBrep(), shown); }
  scene_null* newNull(entity* shown) { return showing(newNull(), shown); }
  scene_node_group* newNodeGroup(entity* shown) { return showing(newNodeGroup(), shown); }
  scene_node_switch* newNodeSwitch(entity* shown) { return showing(newNodeSwitch(), shown); }
  scene_external_model* newExternalModel(entity* shown, external_shape* shape);
  scene_node_reference* newNodeReference(entity* shown, scene_node* item);
  scene_node_transform* newNodeTransform(entity* shown, scene_node* item);
  // The name of the shape's product, when it has one, wins over the shape's.
  scene_node_part* newNodePart(shape_definition_representation* shape, scene_node* item,
                               double unitMagnitude, const tolerance_table* tolerances);

 private:
  template <class Kind>
  Kind* showing(Kind* node, entity* shown) {
    copyEntityInfo(node, shown);
    return node;
  }
  void copyEntityInfo(scene_node* node, entity* shown);

  model* m_model;
};

// Keeps the nodes of each kind side by side in memory that it uses again after freeAll(), so that
// rebuilding a tree allocates nothing.
class scene_node_simple_allocator : public scene_node_allocator {
 public:
  explicit scene_node_simple_allocator(model* owner);
  ~scene_node_simple_allocator() override;

  void freeAll() override;
  int numNodesAllocated() const override;

  scene_light* newLight() override;
  scene_point* newPoint() override;
  scene_curve* newCurve() override;
  scene_mesh* newMesh() override;
  scene_surface* newSurface() override;
  scene_shell* newShell() override;
  scene_brep* newBrep() override;
  scene_null* newNull() override;
  scene_external_model* newExternalModel() override;
  scene_node_group* newNodeGroup() override;
  scene_node_reference* newNodeReference() override;
  scene_node_switch* newNodeSwitch() override;
  scene_node_transform* newNodeTransform() override;
  scene_node_part* newNodePart() override;

  using scene_node_allocator::newBrep;
  using scene_node_allocator::newCurve;
  using scene_node_allocator::newExternalModel;
  using scene_node_allocator::newLight;
  using scene_node_allocator::newMesh;
  using scene_node_allocator::newNodeGroup;
  using scene_node_allocator::newNodePart;
  using scene_node_allocator::newNodeReference;
  using scene_node_allocator::newNodeSwitch;
  using scene_node_allocator::newNodeTransform;
  using scene_node_allocator::newNull;
  using scene_node_allocator::newPoint;
  using scene_node_allocator::newShell;
  using scene_node_allocator::newSurface;

 private:
  struct Pools;

  std::unique_ptr<Pools> m_pools;
};

}  // namespace krModelDefn
