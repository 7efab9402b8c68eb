/*
 * Builds small models for tests, with hidden external models, square meshes or textured materials,
 * and saves and reads them as tpf files. A scene graph comes from a FixedTree: its maker function
 * gets the tree itself, allocates nodes through operator-> and takes their entities from thing().
 * The helpers that add a mesh or a material work on a model that exists already and return the new
 * object, so that a test can go on to check or change it.
 */
#pragma once

#include <functional>
#include <string>

#include "krOS/TestFolder.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/material/file_texture_channel.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_builder.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/tpf/TestPackets.h"
#include "modelbase/tpf/tpf_read_model.h"
#include "modelbase/tpf/tpf_write_model.h"

// For tests: small models, and ways to save them.
namespace krModelDefn {

// Makes a tree once, by a function, and keeps the entities that its nodes show.
class FixedTree : public scene_graph_builder {
 public:
  using Maker = std::function<scene_node*(FixedTree&)>;

  // The lambda for setBuilder captures nothing, so the maker can't travel in it. It is put into
  // the tree once createGraph() has made the builder, and before required() asks for the graph,
  // since create() calls m_maker. The cast relies on the builder being the one from that lambda.
  static void giveTo(model& owner, Maker maker) {
    owner.sceneGraph.setBuilder([](model* m, scene_node_allocator* a) -> scene_graph_builder* {
      return new FixedTree(m, a);
    });
    static_cast<FixedTree*>(owner.sceneGraph.createGraph()->getGraphBuilder())->m_maker = maker;
    owner.sceneGraph.required(false);
  }

  scene_node_allocator* operator->() const { return getAllocator(); }
  // The tree holds a reference to each text, so the bare pointer stays good as long as the tree
  // does.
  entity* thing() {
    m_things.append(new text("thing"));
    return m_things.back().get();
  }

 private:
  using scene_graph_builder::scene_graph_builder;

  bool refresh(scene_node*) override { return true; }
  scene_node* create() override { return m_maker(*this); }

  Maker m_maker;
  kr::vector<kr::Reference<entity>> m_things;
};

// The external models lie under disabled choices, which ordinary walks pass by.
inline scene_node* hiddenExternalModels(FixedTree& tree,
                                        std::initializer_list<const char16_t*> names) {
  scene_node_switch* const choice = tree->newNodeSwitch(tree.thing());
  for (const char16_t* const name : names) {
    choice->addItem(tree->newExternalModel(
        tree.thing(), new external_shape(tree.getModel(), new label(krString::IString(name)))));
  }
  // After the loop, so that it meets all the items.
  choice->disableAll();
  return choice;
}

inline kr::Reference<model> modelShowing(std::initializer_list<const char16_t*> externalModels) {
  const kr::Reference<model> m = new model;
  FixedTree::giveTo(*m,
                    [&](FixedTree& tree) { return hiddenExternalModels(tree, externalModels); });
  return m;
}

// A square of two triangles.
inline kr::Reference<mesh_data> squareMesh(float side) {
  const krGeom::MeshVertex corners[] = {{0, 0, 0}, {side, 0, 0}, {side, side, 0}, {0, side, 0}};
  // The two triangles share the diagonal from corner 0 to corner 2. With side 2 the square has an
  // area of 4 and each triangle one of 2.
  const int triangles[] = {0, 1, 2, 0, 2, 3};
  auto* const mesh = new krGeom::CompactMesh(4, corners, nullptr, nullptr, nullptr);
  // The 2 counts triangles, not indices, of which there are 2 * 3 = 6.
  mesh->copyTriangles(2, triangles);
  const kr::Reference<mesh_data> data = new mesh_data;
  data->appendMesh(new tovra_mesh(mesh));
  return data;
}

// As a level of detail of the node's entity.
inline mesh_detail* addSquare(scene_node* node, const char* level, float side) {
  // The node needs an entity that belongs to a model already, as the tessellation settings come
  // from that model.
  model& owner = *node->getEntity()->getModel();
  auto* const detail = new mesh_detail(
      squareMesh(side), owner.tessellationSettings.createTessellationSettings(new label(level)));
  node->getEntity()->createEntityLOD()->createMeshLevels()->addDetail(detail);
  return detail;
}

inline file_texture* newFileTexture(const std::string& bytes) {
  char* const copy = new char[bytes.size()];
  // Copies no terminating zero; the size goes along with the pointer instead.
  bytes.copy(copy, bytes.size());
  return new file_texture(static_cast<int>(bytes.size()), copy, 1);
}

inline file_texture_colour_channel* addTexturedMaterial(model& owner, const char16_t* picture) {
  auto* const channel = new file_texture_colour_channel(picture);
  // The number of materials so far goes into the name, so that calls in a row give different ones:
  // 0 in an empty model, then 1.
  const krString::IString name = label::append_("material", owner.style.getNumMaterials());
  owner.style.createSurfaceMaterial(new label(name))->setBumpMap(channel);
  return channel;
}

template <class Channel>
std::string pictureOf(const model& owner, const Channel& channel) {
  kr::vector<char> bytes;
  // A failed read gives a word, so that a test can tell it from a picture without bytes.
  return channel.readTextureData(&owner, bytes) ? std::string(bytes.begin(), bytes.end())
                                                : "missing";
}

// With external models and textures, unless it is in place.
inline bool save(model& m, const krString::IString& path, tpf_location strategy = kInPlace) {
  tpf_write_model writer(&m, path);
  writer.setLocationStrategy(strategy);
  writer.setSaveExternalModels(strategy != kInPlace);
  writer.setCopyTextures(strategy != kInPlace);
  return writer.perform();
}

inline kr::Reference<model> readModel(const krString::IString& path) {
  // The temporary reference holds the reader until the result is made, then lets it go.
  return kr::Reference(new tpf_read_model(path))->readModel();
}

}  // namespace krModelDefn
