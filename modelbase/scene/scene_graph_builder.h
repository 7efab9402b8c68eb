#pragma once

namespace krModelDefn {

class model;
class scene_node;
class scene_node_allocator;

// Makes the tree of a scene graph from a model's content. The graph owns its builder; model and
// allocator are borrowed.
class scene_graph_builder {
 public:
  scene_graph_builder(model* owner, scene_node_allocator* allocator)
      : m_model(owner), m_allocator(allocator) {}
  virtual ~scene_graph_builder() = default;

  // Brings a tree up to date after the model has changed. False has it freed and made anew.
  virtual bool refresh(scene_node* root) = 0;
  virtual scene_node* create() = 0;  // the root; null for a model that shows nothing

  model* getModel() { return m_model; }
  const model* getModel() const { return m_model; }
  scene_node_allocator* getAllocator() const { return m_allocator; }

 private:
  model* m_model;
  scene_node_allocator* m_allocator;
};

// The builder of a graph that was read from a file: it keeps the tree that was read.
class scene_graph_tpf_builder : public scene_graph_builder {
 public:
  using scene_graph_builder::scene_graph_builder;

  bool refresh(scene_node*) override { return true; }
  scene_node* create() override;
};

}  // namespace krModelDefn
