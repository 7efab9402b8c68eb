#pragma once

#include <functional>

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

class external_shape;
class scene_graph;
class scene_graph_builder;
class scene_node;
class scene_node_allocator;

// Owns the model's saved scene graph, and knows how to make its allocator and builder.
class model_scene_graph : public model_aspect {
 public:
  using allocator_factory = scene_node_allocator* (*)();
  using builder_factory = scene_graph_builder* (*)(model*, scene_node_allocator*);

  model_scene_graph();
  ~model_scene_graph();

  void setAllocator(allocator_factory factory) { m_allocatorFactory = factory; }
  void setBuilder(builder_factory factory) { m_builderFactory = factory; }
  // The caller owns both. There is no builder without a factory.
  scene_node_allocator* newAllocator() const;
  scene_graph_builder* newBuilder(scene_node_allocator* allocator) const;

  scene_graph* getGraph() { return m_graph.get(); }
  const scene_graph* getGraph() const { return m_graph.get(); }
  scene_graph* createGraph();  // unless there is one; null without a builder factory
  bool required(bool report);  // creates and refreshes it; false when it has no root
  bool isOutOfDate() const;    // required() would build the tree anew

  // The external shapes of the graph as it stands, each once, also those under disabled choices.
  kr::vector<kr::Reference<external_shape>> getExternalShapes() const;

  void dump(dump_file& out, int level) const;

  void writeTPF(tpf_write_interface& writer) const;
  void writeDataToTPF(tpf_write_interface& writer) const;
  bool readDataFromTPF(tpf_read_interface& reader);
  void finalizeReadTPF(const scene_graph& graph, tpf_read_interface& reader);

 private:
  kr::Reference<scene_graph> m_graph;
  allocator_factory m_allocatorFactory = nullptr;
  builder_factory m_builderFactory = nullptr;
};

// Visits every node once, before its children, also under disabled switch choices. Nothing for
// null.
enum class node_range { kOwn, kWithExternalModels };
void forEachNode(const scene_graph* graph, node_range range,
                 const std::function<void(scene_node&)>& visit);

// Visits a model and, at any depth, the external ones that are loaded when their parent's visit
// ends. Each once.
void forEachLoadedModel(model& top, const std::function<void(model&)>& visit);

}  // namespace krModelDefn
