/*
 * Gives tests a scene graph whose nodes they make and connect themselves. The constructor installs
 * a builder that merely hands out a stored root, and setRoot stores the finished tree there and
 * refreshes the graph. Nodes come from an allocator of the scene's own, and the entities they
 * stand for are kept in a list here. A test therefore builds its tree first, calls setRoot, and
 * keeps the scene as long as it uses the nodes.
 */
#pragma once

#include "modelbase/model/TestModels.h"

namespace krModelDefn {

// For tests: a model whose tree is put together by hand.
class TestScene {
 public:
  TestScene() {
    owner->sceneGraph.setBuilder([](model* m, scene_node_allocator* a) -> scene_graph_builder* {
      return new Builder(m, a);
    });
    owner->sceneGraph.createGraph();
  }

  scene_graph* graph() const { return owner->sceneGraph.getGraph(); }
  scene_node_allocator* operator->() const { return m_nodes.get(); }
  void setRoot(scene_node* root) {
    // The cast relies on the builder installed by the constructor, so a test must not set another
    // one. The root has to be stored before the refresh that asks for it.
    static_cast<Builder*>(graph()->getGraphBuilder())->root = root;
    graph()->refresh();
  }

  entity* thing() {
    // The list keeps a reference, so the plain pointer given to a node stays valid while the scene
    // lives.
    m_things.append(new text("thing"));
    return m_things.back().get();
  }
  scene_point* point(const krLinear::Point& place = {}) {
    scene_point* node = m_nodes->newPoint(thing());
    node->setPoint(place);
    return node;
  }
  scene_mesh* square(float side) {
    scene_mesh* node = m_nodes->newMesh(thing());
    addSquare(node, "coarse", side);
    return node;
  }
  scene_node_group* group(std::initializer_list<scene_node*> items) {
    return filled(m_nodes->newNodeGroup(thing()), items);
  }
  scene_node_switch* choice(std::initializer_list<scene_node*> items) {
    return filled(m_nodes->newNodeSwitch(thing()), items);
  }
  scene_node_transform* moved(const krLinear::Vector& by, scene_node* item) {
    scene_node_transform* node = m_nodes->newNodeTransform(thing(), item);
    // Starts from the placement the node already has, so that its other settings are kept and just
    // the matrix is replaced.
    transformation_matrix placement = node->getTransform();
    placement.setTransform(krLinear::AffineMatrix().translate(by));
    node->setTransform(placement);
    return node;
  }
  scene_node* part(double unitMagnitude, scene_node* item) {
    return m_nodes->newNodePart(nullptr, item, unitMagnitude, nullptr);
  }
  scene_external_model* external(const TestScene& shown) {
    auto* shape = new external_shape(owner.get(), new label("other.tpf"));
    scene_external_model* node = m_nodes->newExternalModel(thing(), shape);
    shape->associateNewModel(shown.owner.get());
    return node;
  }

  // The model after saving and reading; null after a failure.
  kr::Reference<model> reread() const {
    const krOS::TestFolder folder;
    const krString::IString path = folder.path(u"scene.tpf");
    // The result is made before the folder goes out of scope, so the file is still there to be
    // read.
    return save(*owner, path) ? readModel(path) : nullptr;
  }

  // Declared before m_nodes, whose allocator is constructed with this model; members are
  // constructed in this order and destroyed in reverse.
  const kr::Reference<model> owner = new model;

 private:
  struct Builder : scene_graph_builder {
    using scene_graph_builder::scene_graph_builder;
    bool refresh(scene_node*) override { return true; }
    scene_node* create() override { return root; }
    scene_node* root = nullptr;
  };

  template <class Group>
  static Group* filled(Group* node, std::initializer_list<scene_node*> items) {
    // The group is passed by its own type, so a switch also gets a choice for each item.
    for (scene_node* item : items) node->addItem(item);
    return node;
  }

  kr::vector<kr::Reference<entity>> m_things;
  // Not the graph's allocator, which frees all nodes before a tree is built.
  const std::unique_ptr<scene_node_allocator> m_nodes{new scene_node_simple_allocator(owner.get())};
};

}  // namespace krModelDefn
