#pragma once

#include <memory>
#include <utility>

#include "kr/ReferenceCount.h"
#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "krRTB/Signal.h"
#include "modelbase/scene/scene_graph_layer.h"

namespace krModelDefn {

class external_shape;
class model;
class scene_graph_builder;
class scene_node;
class scene_node_allocator;

// What a model shows, as a tree of scene nodes with tables of layers and categories. It is saved
// with the model. The graph notes changes of the model and of the external models that it shows,
// and catches up with them in refresh(). Walk it with a scene_graph_traversal.
//
// The model's scene-graph aspect owns the graph. One thread at a time may use it.
class scene_graph : public kr::ReferenceCount {
 public:
  // Owns builder and allocator. For null ones it asks the model, which may have no builder.
  scene_graph(model* owner, scene_graph_builder* builder, scene_node_allocator* allocator);
  ~scene_graph() override;

  // Sent after refresh(): true when the tree was kept, false when all nodes are new.
  krRTB::SignalArg<bool> graphModified;

  model* getModel() { return m_model; }
  const model* getModel() const { return m_model; }
  scene_node* getRootNode() { return m_root; }  // null while the graph is empty
  const scene_node* getRootNode() const { return m_root; }
  scene_graph_builder* getGraphBuilder() { return m_builder.get(); }
  const scene_graph_builder* getGraphBuilder() const { return m_builder.get(); }
  scene_node_allocator* getNodeAllocator() { return m_allocator.get(); }
  const scene_node_allocator* getNodeAllocator() const { return m_allocator.get(); }

  double getUnitMagnitude() const;  // of the root when that is a part, else -1

  // Rebuilds the tree, its boxes and its substitutions as far as they are out of date. Does nothing
  // without a builder, nor for whoever hears of a change that it makes itself. What listeners edit
  // meanwhile puts the graph out of date again.
  void refresh();
  bool isRefreshing() const { return m_isRefreshing; }
  // For a builder that has completed the model before it makes the tree: that was no such edit.
  // True if there was something to complete. Listeners may have edited the model then, too.
  bool noteCompletion() { return m_isRefreshing && std::exchange(m_valueModified, false); }
  bool isOutOfDate() const { return !m_root || m_valueModified; }  // the tree, as far as it knows
  // Files can't tell that rules have painted faces, so whoever reads one applies them again.
  void notePaintedFaces(bool any) { m_hasPaintedFaces = any; }

  // Pointers into the two tables hold until their sizes change.
  int getNumLayers() const { return m_layers.size(); }
  const scene_graph_layer* getLayer(int i) const;          // null outside the table
  int getLayerIndex(const krString::IString& name) const;  // -1 for none
  scene_graph_layer* createLayers(int count);              // sizes the table; its first entry
  // The index of the layer of that name. One that exists stays as it is.
  int createLayer(const kr::Reference<label>& name, const kr::Reference<text>& description,
                  bool visible, int number);
  // The same for the rules of a model that shows this one: the layer goes with their looks.
  int createGuestLayer(const scene_graph_layer& source);
  void deleteLayers() { createLayers(0); }

  int getNumCategories() const { return m_categories.size(); }
  const scene_graph_category* getCategory(int i) const;
  int getCategoryIndex(const krString::IString& name) const;
  scene_graph_category* createCategories(int count);
  void deleteCategories() { m_categories.clear(); }

  // Searching the external models loads them.
  bool hasLayerSymmetry(bool searchExternal) const;

  // Has changes of the shape and its model noted, until the tree is rebuilt.
  void externalModel(external_shape* shape);
  bool hasExternalModels() const { return !m_externalShapes.isEmpty(); }
  // This graph and those of the loaded external models, at any depth: each once, and after those
  // that it shows itself.
  kr::vector<scene_graph*> getShownGraphs();

  // The rules of a model that shows this one change its looks too. No file of this model may hold
  // that, so it goes before the model is written; the other one's next refresh() brings it back.
  bool hasRulesOf(const scene_graph& guest) const;
  void noteRulesOf(const scene_graph& guest, bool changedLooks);
  // Whether those with rules that have been applied are these, the outermost first.
  bool isRuledBy(const kr::vector<const scene_graph*>& above) const;
  void dropGuests();  // forgets them, with their layers; the nodes are the caller's business
  void dropGuestLooks();

  void dump(dump_file& file, int level) const;
  virtual void writeTPF(tpf_write_interface& out) const;
  virtual void writeDataToTPF(tpf_write_interface& out) const;
  virtual bool readDataFromTPF(tpf_read_interface& in);
  static void readTPF(tpf_read_interface& in);

 private:
  friend scene_graph_category;
  friend scene_graph_layer;
  friend class scene_graph_traversal;

  // A file's numbers of layers and categories can't be checked when they are read, so the tables
  // grow as the packets arrive. Null for an entry that is out of turn or was not announced.
  scene_graph_layer* layerBeingRead(int index);
  scene_graph_category* categoryBeingRead(int index);

  bool bringUpToDate();  // false when all nodes are new
  void addShownGraphs(kr::vector<scene_graph*>& all, kr::unordered_set<const scene_graph*>& met);
  void valueModified(value_modification& change);
  void appearanceModified(appearance_modification& change);
  void externalValueModified(value_modification& change);
  void externalLoadUnload(bool) { m_externalModified = true; }
  void externalGraphUpdated(bool) { m_externalModified = true; }
  void externalDestroyed(entity* shape);

  model* m_model;
  scene_node* m_root = nullptr;
  std::unique_ptr<scene_node_allocator> m_allocator;
  std::unique_ptr<scene_graph_builder> m_builder;
  bool m_valueModified = false;
  bool m_appearanceModified = false;
  bool m_hasPaintedFaces = false;
  bool m_externalModified = false;
  bool m_isRefreshing = false;
  kr::vector<scene_graph_layer> m_layers;
  kr::vector<scene_graph_category> m_categories;
  int m_number;              // stands for the rules of this model, as they are now
  kr::vector<int> m_guests;  // the numbers of the rules of others that have been applied here
  kr::vector<int> m_rulers;  // those of them that have rules
  int m_numGuestLayers = 0;  // the last ones
  int m_layersAnnounced = 0;
  int m_categoriesAnnounced = 0;

  kr::unordered_map<const entity*, external_shape*> m_externalShapes;
  std::unique_ptr<krRTB::SignalClient> m_externalConnections;
  krRTB::SignalClient m_modelConnections;
};

}  // namespace krModelDefn
