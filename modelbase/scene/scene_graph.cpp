/*
 * Keeps a model's node tree, layers and categories in step with the model, and passes them to and
 * from model files. The signals of the model and of its external shapes rebuild nothing: they note
 * what has changed, and refresh() catches up later through bringUpToDate(), which asks the
 * builder, runs the initializer and applies the appearances as far as those notes call for it.
 * Rules that other models have applied here are tracked by number, and the layers they added sit
 * at the end of the layer table. In a file the nodes come first, then the graph with its counts,
 * then the layers and categories by index.
 */
#include "modelbase/scene/scene_graph.h"

#include "krOS/AppOutput.h"
#include "krUtil/Finally.h"
#include "modelbase/entity/record_modification.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph_builder.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_node_allocator.h"
#include "modelbase/scene/scene_node_initializer.h"
#include "modelbase/style/appearance_rules.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

// Stops at the first external model, at any depth, that has a symmetric layer.
class SearchExternalModels : public scene_graph_traversal {
 public:
  explicit SearchExternalModels(const scene_graph* graph) : scene_graph_traversal(graph) {
    enableVisitOnce(true);
  }
  bool preExternalModel(scene_external_model* node) override {
    external_shape* shape = node->getExternalShape();
    if (shape && !shape->getModel()) shape->loadExternalModel();
    const model* external = shape ? shape->getModel() : nullptr;
    const scene_graph* graph = external ? external->sceneGraph.getGraph() : nullptr;
    // Passing false asks only that graph's own table, so no second search starts inside this one.
    // Invalidating ends the walk, and found() reads the same state back as the result.
    if (graph && graph->hasLayerSymmetry(false)) invalidate();
    return isValid();
  }
  bool found() const { return !isValid(); }
};

template <class... Arguments>
void connect(krRTB::Signal<Arguments...>& signal, scene_graph* graph,
             void (scene_graph::*slot)(Arguments...), krRTB::SignalClient& client) {
  signal.addCallback(new krRTB::MemberFunction<scene_graph, Arguments...>(graph, slot), client);
}

// Made for the nodes, not by somebody who edits the model.
bool isAboutRecords(const value_modification& change) {
  // The whole chain of causes is searched, since the change of an entity_lod may have set off the
  // one that is reported. Failing that, the root of the change decides.
  for (const value_modification* step = &change; step; step = step->causedBy())
    if (dynamic_cast<const entity_lod*>(step->getEntity())) return true;
  return dynamic_cast<const record_modification*>(change.getRoot());
}

int newNumber() {
  // Shared by all graphs, hence the atomic step: each graph is bound to one thread at a time, but
  // two graphs may be in different threads.
  static int sLast = 0;
  return kr::atomic_increment(&sLast);
}

// Such a tree is neither saved nor read: a part of it would pass for the whole.
bool refusesSizeOf(const scene_node* root) {
  if (!root || !root->isTooLarge()) return false;
  krOS::AppOutput::getInstance().error(
      "Error: the scene graph has more levels or leaves than a model file can hold.\n");
  return true;
}

template <class Entry>
const Entry* entryAt(const kr::vector<Entry>& table, int i) {
  return i >= 0 && i < table.size() ? &table[i] : nullptr;
}

template <class Entry>
int indexOfName(const kr::vector<Entry>& table, const krString::IString& name) {
  for (int i = 0; i < table.size(); ++i)
    if (table[i].getName() && table[i].getName()->asIString() == name) return i;
  return -1;
}

template <class Entry>
Entry* entryBeingRead(kr::vector<Entry>& table, int index, int announced) {
  // Entries must arrive in order and within the announced count. With 2 announced and 1 in the
  // table, index 1 is appended, while 0 (a repeat) and 2 (out of range) give null.
  return index == table.size() && index < announced ? table.appendAndReturnPtr() : nullptr;
}

}  // namespace

scene_graph::scene_graph(model* owner, scene_graph_builder* builder,
                         scene_node_allocator* allocator)
    : m_model(owner), m_allocator(allocator), m_builder(builder), m_number(newNumber()) {
  KR_CHECK(owner);
  // An allocator that is passed in comes first, then the builder's, then a new one from the model.
  // Builder and graph have to share it, because bringUpToDate() frees the nodes through
  // m_allocator before m_builder creates others. A builder from the model is made last, as it
  // needs the allocator.
  if (!m_allocator && builder) m_allocator.reset(builder->getAllocator());
  if (!m_allocator) m_allocator.reset(owner->sceneGraph.newAllocator());
  if (!m_builder) m_builder.reset(owner->sceneGraph.newBuilder(m_allocator.get()));
  connect(owner->appearanceSignal, this, &scene_graph::appearanceModified, m_modelConnections);
  connect(owner->valueSignal, this, &scene_graph::valueModified, m_modelConnections);
}

// Defined here because the header only declares the builder and the allocator, and their
// unique_ptrs need the complete types to delete them.
scene_graph::~scene_graph() = default;

double scene_graph::getUnitMagnitude() const {
  const auto* part = dynamic_cast<const scene_node_part*>(m_root);
  return part ? part->getUnitMagnitude() : -1;
}

void scene_graph::refresh() {
  // The builder is tested first, so that a graph without one never leaves m_isRefreshing set. The
  // exchange turns away a nested call from a listener.
  if (!m_builder || std::exchange(m_isRefreshing, true)) return;
  bool isDone = false, kept;
  {
    const krUtil::Finally end([&] {
      m_isRefreshing = false;
      m_valueModified |= !isDone;  // an exception, as of a listener, may have left half a tree
    });
    kept = bringUpToDate();
    isDone = true;
  }
  // Sent after m_isRefreshing is down again, so a listener may call refresh() itself, and any
  // value change it makes marks the graph as out of date.
  graphModified.send(kept);
}

bool scene_graph::bringUpToDate() {
  // Cleared before the work starts, so that an edit made during it sets the flag again and is
  // handled by the next refresh().
  const bool wasModified = std::exchange(m_valueModified, false);
  // The builder is asked only if there is a tree and the model has changed. Without a root the
  // tree is built at once; without a change it is kept unasked.
  const bool kept = m_root && (!wasModified || m_builder->refresh(m_root));
  if (!kept) {
    // The root goes before its memory does: if create() throws, the graph is empty instead of
    // pointing to a freed node.
    m_root = nullptr;
    m_allocator->freeAll();
    m_root = m_builder->create();
    m_externalConnections.reset();
    m_externalShapes.clear();
  }
  // A tree that the builder has kept after a change of values still counts as new here, because
  // its boxes and looks may no longer fit.
  const bool isNew = wasModified || !kept;
  if (m_root && (isNew || m_externalModified)) {
    scene_node_initializer run;
    run.update(*m_root);
    // After a rebuild this fills the emptied table again; otherwise externalModel() passes over
    // the shapes it already knows.
    for (external_shape* const shape : run.getExternalShapes()) externalModel(shape);
  }
  if (isNew || m_appearanceModified)
    m_model->style.setGraphAppearance(this);
  else if (hasExternalModels())
    updateExternalAppearance(*this);
  m_appearanceModified = m_externalModified = false;
  return kept;
}

void scene_graph::valueModified(value_modification& change) {
  // Changes to records during a refresh come from making the nodes. If they counted, each
  // refresh() would put the graph out of date again.
  if (!m_isRefreshing || !isAboutRecords(change)) m_valueModified = true;
}

void scene_graph::appearanceModified(appearance_modification& change) {
  m_appearanceModified = change.isAppearance();
  // This model's rules may be others now, here and in the external models.
  m_guests.clear();
  // Graphs that have noted the old number no longer find this one in hasRulesOf(), so they count
  // these rules as not yet applied. m_rulers stays, so dropGuestLooks() still knows that there are
  // foreign looks to remove.
  m_number = newNumber();
}

// ---- Guests

bool scene_graph::hasRulesOf(const scene_graph& guest) const {
  return std::ranges::find(m_guests, guest.m_number) != m_guests.end();
}

void scene_graph::noteRulesOf(const scene_graph& guest, bool changedLooks) {
  m_guests.append(guest.m_number);
  if (changedLooks) m_rulers.append(guest.m_number);
}

bool scene_graph::isRuledBy(const kr::vector<const scene_graph*>& above) const {
  // Rules are noted as they are applied, the outermost last, so m_rulers is read backwards while
  // `above` runs forwards. With m_rulers {5, 9}, `above` must yield 9 and then 5, not counting
  // models without substitutions. Then i goes 2, 1, 0 and the result is true; if only 9 came, i
  // would stop at 1 and the result would be false.
  int i = m_rulers.size();
  for (const scene_graph* const guest : above)
    if (guest->m_model->style.getNumSubstitutions() > 0 &&
        (--i < 0 || m_rulers[i] != guest->m_number))
      return false;
  return i == 0;
}

void scene_graph::dropGuests() {
  // Guest layers are the last ones, so cutting the end of the table suffices: of 5 layers with 2
  // guests, 3 remain. The count drops to 0, so a second call removes nothing.
  m_layers.setSize(getNumLayers() - std::exchange(m_numGuestLayers, 0));
  m_guests.clear();
  m_rulers.clear();
}

void scene_graph::dropGuestLooks() {
  if (!m_rulers.isEmpty()) m_model->style.setOwnAppearance(*this);
}

// ---- Layers and categories

const scene_graph_layer* scene_graph::getLayer(int i) const { return entryAt(m_layers, i); }

int scene_graph::getLayerIndex(const krString::IString& name) const {
  return indexOfName(m_layers, name);
}

scene_graph_layer* scene_graph::createLayers(int count) {
  // The table is the caller's from now on. An old count would make dropGuests() cut off that many
  // of these layers.
  m_numGuestLayers = 0;
  m_layers.setSize(count);
  return m_layers.data();
}

// A null name matches nothing and always adds a layer. Take 4 layers, the last 2 of them guests:
// asking for index 1 changes nothing, but asking for index 3, or adding a layer, sets the guest
// count to 0, and both guests become permanent. Otherwise dropGuests() would remove a layer whose
// index has been handed out here.
int scene_graph::createLayer(const kr::Reference<label>& name,
                             const kr::Reference<text>& description, bool visible, int number) {
  const int existing = name ? getLayerIndex(name->asIString()) : -1;
  // Guests that are asked for, or would no longer be the last ones, stay.
  if (existing < 0 || existing >= getNumLayers() - m_numGuestLayers) m_numGuestLayers = 0;
  if (existing >= 0) return existing;
  m_layers.appendAndReturnPtr()->initialize(name, description, visible, number);
  return m_layers.size() - 1;
}

int scene_graph::createGuestLayer(const scene_graph_layer& source) {
  // The source must have a name. A layer that is already here under that name is shared and not
  // counted as a guest, so dropGuests() leaves it in place.
  const int existing = getLayerIndex(source.getName()->asIString());
  if (existing >= 0) return existing;
  m_layers.append(source);
  m_layers.back().setSymmetric(false);  // the plane lies in the space of the other model
  ++m_numGuestLayers;
  return m_layers.size() - 1;
}

const scene_graph_category* scene_graph::getCategory(int i) const {
  return entryAt(m_categories, i);
}

int scene_graph::getCategoryIndex(const krString::IString& name) const {
  return indexOfName(m_categories, name);
}

scene_graph_category* scene_graph::createCategories(int count) {
  m_categories.setSize(count);
  return m_categories.data();
}

scene_graph_layer* scene_graph::layerBeingRead(int index) {
  return entryBeingRead(m_layers, index, m_layersAnnounced);
}

scene_graph_category* scene_graph::categoryBeingRead(int index) {
  return entryBeingRead(m_categories, index, m_categoriesAnnounced);
}

bool scene_graph::hasLayerSymmetry(bool searchExternal) const {
  for (const scene_graph_layer& layer : m_layers)
    if (layer.isSymmetric()) return true;
  if (!searchExternal) return false;
  SearchExternalModels search(this);
  search.traverse();
  return search.found();
}

// ---- External models

void scene_graph::externalModel(external_shape* shape) {
  // A shape may turn up many times in a tree and again at every initialization. Only the first
  // insertion connects it, or each signal would arrive several times.
  if (!shape || !m_externalShapes.insert(shape, shape).second) return;
  if (!m_externalConnections) m_externalConnections = std::make_unique<krRTB::SignalClient>();
  krRTB::SignalClient& client = *m_externalConnections;
  connect(shape->destroySignal, this, &scene_graph::externalDestroyed, client);
  connect(shape->valueSignal, this, &scene_graph::externalValueModified, client);
  connect(shape->loadUnloadSignal, this, &scene_graph::externalLoadUnload, client);
  connect(shape->graphUpdatedSignal, this, &scene_graph::externalGraphUpdated, client);
}

kr::vector<scene_graph*> scene_graph::getShownGraphs() {
  kr::vector<scene_graph*> all;
  kr::unordered_set<const scene_graph*> met;
  addShownGraphs(all, met);
  return all;
}

void scene_graph::addShownGraphs(kr::vector<scene_graph*>& all,
                                 kr::unordered_set<const scene_graph*>& met) {
  // Noted before going deeper, so models that show each other don't recurse forever. Appending
  // comes after the loop, which puts each graph behind those it shows: for a car with a wheel,
  // first the wheel, then the car.
  if (!met.insert(this).second) return;
  for (const auto& entry : m_externalShapes) {
    model* const external = entry.second->getModel();
    scene_graph* const graph = external ? external->sceneGraph.getGraph() : nullptr;
    if (graph) graph->addShownGraphs(all, met);
  }
  all.append(this);
}

void scene_graph::externalValueModified(value_modification& change) {
  m_externalModified = change.isValue();
}

// The entry must go with the shape, since addShownGraphs() follows the stored pointers.
void scene_graph::externalDestroyed(entity* shape) { m_externalShapes.eraseMatching(shape); }

// ---- Packets

void scene_graph::writeTPF(tpf_write_interface& out) const {
  if (m_root) m_root->writeTPF(this, out);
  if (refusesSizeOf(m_root)) out.getTPF()->fail(tpfFailed);
  out.startPacket(typeid(scene_graph), nullptr);  // the model's packet has defined the graph
  {
    const sub_packet group(out);
    out.writeReference(m_model);
  }
  writeDataToTPF(out);
  out.endPacket();
  // These follow the graph's packet because a reader accepts an entry only once its count has been
  // announced, and only in the order of the indexes.
  for (int i = 0; i < getNumLayers(); ++i) m_layers[i].writeTPF(out, this, i);
  for (int i = 0; i < getNumCategories(); ++i) m_categories[i].writeTPF(out, this, i);
}

// The order of the values and chunks has to match readDataFromTPF() exactly.
void scene_graph::writeDataToTPF(tpf_write_interface& out) const {
  const sub_packet group(out);
  ioWriteContext& context = out.context();
  context.writeReference(m_root, false);
  context.writeInt(getNumLayers());
  context.writeInt(0);  // a place that the format keeps free
  out.writePassing(m_valueModified);
  out.writePassing(m_appearanceModified || m_hasPaintedFaces);
  context.startChunk();
  out.writePassing(m_externalModified);
  context.startChunk();
  context.writeInt(getNumCategories());
}

bool scene_graph::readDataFromTPF(tpf_read_interface& in) {
  const sub_packet group(in);
  ioReadContext& context = in.context();
  m_root = in.readReference<scene_node>();
  if (refusesSizeOf(m_root)) {
    // Only the tree is given up; the remaining values are still read.
    m_root = nullptr;
    context.invalidPacket();
  }
  m_layersAnnounced = context.readInt();
  context.readInt();
  m_valueModified = context.readBool();
  m_appearanceModified = context.readBool();
  // The chunks are entered in the order they were written. Where one is absent, its value falls
  // back to false or 0.
  m_externalModified = enterChunk(in) && context.readBool();
  m_categoriesAnnounced = enterChunk(in) ? context.readInt() : 0;
  // The tables must be empty before the entries arrive: layerBeingRead() and categoryBeingRead()
  // expect index 0 first and would refuse it in a filled table.
  deleteLayers();
  deleteCategories();
  return true;
}

void scene_graph::readTPF(tpf_read_interface& in) {
  // The lambda closes the sub-packet around the model reference before the graph's own data is
  // read, just as the inner block in writeTPF() does.
  model* owner = [&] {
    const sub_packet group(in);
    return in.readReference<model>();
  }();
  scene_graph* graph = owner ? owner->sceneGraph.getGraph() : nullptr;
  if (!graph) return in.context().invalidPacket();
  graph->readDataFromTPF(in);
  owner->sceneGraph.finalizeReadTPF(*graph, in);
}

}  // namespace krModelDefn
