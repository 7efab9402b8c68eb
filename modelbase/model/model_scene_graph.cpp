/*
 * Holds a model's scene graph, creates it on demand once a builder factory is set, and saves and
 * restores it. On reading, the data packet tells whether there is a graph and defines it under its
 * number, and finalizeReadTPF() completes its nodes later. The free functions walk the nodes of a
 * graph, or the models that are loaded below another one.
 */
#include "modelbase/model/model_scene_graph.h"

#include "krOS/AppOutput.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_builder.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

namespace {

// Keeps only a reference to the visiting function, which is enough as forEachNode() creates and
// runs the visitor in one statement.
class NodeVisitor : public scene_graph_traversal {
 public:
  NodeVisitor(const scene_graph* graph, node_range range,
              const std::function<void(scene_node&)>& visit)
      : scene_graph_traversal(graph), m_range(range), m_visit(visit) {
    enableAllChoices(true);
    enableVisitOnce(true);
  }

  bool preNode(scene_node* node) override {
    m_visit(*node);
    return true;
  }
  // Keeps the walk out of the other model's nodes. The node that shows it still gets its
  // preNode(), on which getExternalShapes() relies.
  bool preExternalModel(scene_external_model*) override { return m_range != node_range::kOwn; }

 private:
  const node_range m_range;
  const std::function<void(scene_node&)>& m_visit;
};

}  // namespace

void forEachNode(const scene_graph* graph, node_range range,
                 const std::function<void(scene_node&)>& visit) {
  NodeVisitor(graph, range, visit).traverse();
}

void forEachLoadedModel(model& top, const std::function<void(model&)>& visit) {
  // A queue of models still to visit. Its references keep them alive even if a visit unloads the
  // shape that led to them.
  kr::vector<kr::Reference<model>> externals;
  kr::unordered_set<const model*> known;
  known.insert(&top);
  const auto visitAndLookBelow = [&](model& m) {
    visit(m);
    // Comes after the visit, so that the shapes are those of the graph as the visit left it.
    m.sceneGraph.required(true);
    for (const kr::Reference<external_shape>& shape : m.sceneGraph.getExternalShapes()) {
      if (!shape->getModel() || known.contains(shape->getModel())) continue;
      // Marked when queued, not when visited, so that two shapes with one model, or models that
      // show each other, don't queue it twice.
      known.insert(shape->getModel());
      externals.append(shape->getModel());
    }
  };
  visitAndLookBelow(top);
  // By index, as the queue grows during the loop. With A showing B, and B showing C, C is appended
  // while B is visited.
  for (int i = 0; i < externals.size(); ++i) visitAndLookBelow(*externals[i]);
}

model_scene_graph::model_scene_graph() = default;
model_scene_graph::~model_scene_graph() = default;

scene_node_allocator* model_scene_graph::newAllocator() const {
  return m_allocatorFactory ? m_allocatorFactory() : new scene_node_simple_allocator(m_owner);
}

scene_graph_builder* model_scene_graph::newBuilder(scene_node_allocator* allocator) const {
  return m_builderFactory ? m_builderFactory(m_owner, allocator) : nullptr;
}

scene_graph* model_scene_graph::createGraph() {
  // The factory is needed only for the creation. A graph that exists is returned without one, too.
  if (!m_graph && m_builderFactory) m_graph = new scene_graph(m_owner, nullptr, nullptr);
  return m_graph.get();
}

bool model_scene_graph::required(bool report) {
  if (!createGraph()) return false;
  m_graph->refresh();
  if (m_graph->getRootNode()) return true;
  if (report) krOS::AppOutput::getInstance()(1, "The scene graph is empty.\n");
  return false;
}

bool model_scene_graph::isOutOfDate() const { return !m_graph || m_graph->isOutOfDate(); }

kr::vector<kr::Reference<external_shape>> model_scene_graph::getExternalShapes() const {
  kr::vector<kr::Reference<external_shape>> shapes;
  if (!m_graph || !m_graph->hasExternalModels()) return shapes;
  kr::unordered_set<const external_shape*> known;
  forEachNode(m_graph.get(), node_range::kOwn, [&](scene_node& node) {
    auto* const external = dynamic_cast<scene_external_model*>(&node);
    external_shape* const shape = external ? external->getExternalShape() : nullptr;
    if (!shape || known.contains(shape)) return;
    // Several nodes may show the same shape, and the first one met decides its place in the list.
    known.insert(shape);
    shapes.append(shape);
  });
  return shapes;
}

void model_scene_graph::dump(dump_file& out, int level) const {
  if (m_graph) m_graph->dump(out, level);
}

void model_scene_graph::writeTPF(tpf_write_interface& writer) const {
  if (m_graph) m_graph->writeTPF(writer);
}

// The graph gets its number here, so that its nodes, which come before its own packet, can name it.
void model_scene_graph::writeDataToTPF(tpf_write_interface& writer) const {
  const sub_packet group(writer);
  writer.context().writeInt(m_graph ? 1 : 0);
  if (m_graph) writer.context().writeReference(m_graph.get(), true);
}

bool model_scene_graph::readDataFromTPF(tpf_read_interface& reader) {
  const sub_packet group(reader);
  // No graph in the file is no failure, and no reference follows then.
  if (reader.context().readInt() <= 0) return true;
  // Set just for the next step, since createGraph() would give null without a factory.
  setBuilder([](model* owner, scene_node_allocator* allocator) -> scene_graph_builder* {
    return new scene_graph_tpf_builder(owner, allocator);
  });
  reader.define<scene_graph>(reader.context().readReference(), createGraph());
  // Any factory that was set before the reading is gone now, too. newBuilder() gives null until
  // another one is set.
  setBuilder(nullptr);
  return true;
}

void model_scene_graph::finalizeReadTPF(const scene_graph& graph, tpf_read_interface&) {
  // Other graphs can be read with the model, and they are left alone here.
  if (m_graph == &graph)
    forEachNode(&graph, node_range::kOwn, [&](scene_node& node) {
      node.setLODPtr();
      if (auto* const external = dynamic_cast<scene_external_model*>(&node))
        m_graph->externalModel(external->getExternalShape());
    });
}

}  // namespace krModelDefn
