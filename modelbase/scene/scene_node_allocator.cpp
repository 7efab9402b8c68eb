#include "modelbase/scene/scene_node_allocator.h"

#include <algorithm>
#include <tuple>
#include <vector>

#include "modelbase/measure/tolerance_table.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/product_shape.h"

namespace krModelDefn {

void scene_node_allocator::copyEntityInfo(scene_node* node, entity* shown) {
  if (!shown) return;
  if (m_model) node->setEntity(m_model->persistent.createPersistent(shown));
  node->setName(shown->getName());
}

scene_external_model* scene_node_allocator::newExternalModel(entity* shown, external_shape* shape) {
  scene_external_model* node = showing(newExternalModel(), shown);
  node->m_shape = shape;
  return node;
}

scene_node_reference* scene_node_allocator::newNodeReference(entity* shown, scene_node* item) {
  scene_node_reference* node = showing(newNodeReference(), shown);
  node->setReference(item);
  return node;
}

scene_node_transform* scene_node_allocator::newNodeTransform(entity* shown, scene_node* item) {
  scene_node_transform* node = showing(newNodeTransform(), shown);
  node->setReference(item);
  return node;
}

scene_node_part* scene_node_allocator::newNodePart(shape_definition_representation* shape,
                                                   scene_node* item, double unitMagnitude,
                                                   const tolerance_table* tolerances) {
  scene_node_part* node = showing(newNodePart(), shape);
  node->setReference(item);
  node->m_unitMagnitude = unitMagnitude;
  node->m_tolerances = tolerances;
  const product_definition* product = shape ? shape->getProductDefinition() : nullptr;
  node->m_product = product;
  if (product && !nameIsEmpty(product->getName())) node->setName(product->getName());
  return node;
}

namespace {

// Nodes of one kind in blocks that never move. Blocks double in size up to a limit, so that a small
// model takes little memory and a large one wastes little.
template <class Kind>
class Pool {
 public:
  Kind* make() {
    while (m_current < m_blocks.size() && isFull(m_blocks[m_current])) ++m_current;
    if (m_current == m_blocks.size()) addBlock();
    Kind* node = &m_blocks[m_current].emplace_back();
    ++m_size;
    return node;
  }

  void clear() {
    for (std::vector<Kind>& block : m_blocks) block.clear();
    m_current = 0;
    m_size = 0;
  }

  int size() const { return m_size; }

 private:
  static constexpr int kSmallestBlock = 4, kLargestBlock = 4096;

  static bool isFull(const std::vector<Kind>& block) { return block.size() == block.capacity(); }

  void addBlock() {
    std::vector<Kind> block;
    block.reserve(std::clamp(m_size, kSmallestBlock, kLargestBlock));
    m_blocks.push_back(std::move(block));
  }

  std::vector<std::vector<Kind>> m_blocks;
  std::size_t m_current = 0;  // the blocks before it are full
  int m_size = 0;
};

template <class... Kinds>
class PoolsOf {
 public:
  template <class Kind>
  Kind* make() {
    return std::get<Pool<Kind>>(m_pools).make();
  }
  void clear() { (std::get<Pool<Kinds>>(m_pools).clear(), ...); }
  int size() const { return (std::get<Pool<Kinds>>(m_pools).size() + ...); }

 private:
  std::tuple<Pool<Kinds>...> m_pools;
};

}  // namespace

struct scene_node_simple_allocator::Pools
    : PoolsOf<scene_light, scene_point, scene_curve, scene_mesh, scene_surface, scene_shell,
              scene_brep, scene_null, scene_external_model, scene_node_group, scene_node_reference,
              scene_node_switch, scene_node_transform, scene_node_part> {};

scene_node_simple_allocator::scene_node_simple_allocator(model* owner)
    : scene_node_allocator(owner), m_pools(std::make_unique<Pools>()) {}

scene_node_simple_allocator::~scene_node_simple_allocator() = default;

void scene_node_simple_allocator::freeAll() { m_pools->clear(); }

int scene_node_simple_allocator::numNodesAllocated() const { return m_pools->size(); }

scene_light* scene_node_simple_allocator::newLight() { return m_pools->make<scene_light>(); }
scene_point* scene_node_simple_allocator::newPoint() { return m_pools->make<scene_point>(); }
scene_curve* scene_node_simple_allocator::newCurve() { return m_pools->make<scene_curve>(); }
scene_mesh* scene_node_simple_allocator::newMesh() { return m_pools->make<scene_mesh>(); }
scene_surface* scene_node_simple_allocator::newSurface() { return m_pools->make<scene_surface>(); }
scene_shell* scene_node_simple_allocator::newShell() { return m_pools->make<scene_shell>(); }
scene_brep* scene_node_simple_allocator::newBrep() { return m_pools->make<scene_brep>(); }
scene_null* scene_node_simple_allocator::newNull() { return m_pools->make<scene_null>(); }
scene_external_model* scene_node_simple_allocator::newExternalModel() {
  return m_pools->make<scene_external_model>();
}
scene_node_group* scene_node_simple_allocator::newNodeGroup() {
  return m_pools->make<scene_node_group>();
}
scene_node_reference* scene_node_simple_allocator::newNodeReference() {
  return m_pools->make<scene_node_reference>();
}
scene_node_switch* scene_node_simple_allocator::newNodeSwitch() {
  return m_pools->make<scene_node_switch>();
}
scene_node_transform* scene_node_simple_allocator::newNodeTransform() {
  return m_pools->make<scene_node_transform>();
}
scene_node_part* scene_node_simple_allocator::newNodePart() {
  return m_pools->make<scene_node_part>();
}

}  // namespace krModelDefn
