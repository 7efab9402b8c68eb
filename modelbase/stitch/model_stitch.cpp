/*
 * Decides which faces may be joined, has them joined, and keeps the results until a member
 * changes. A run clears the old results, walks the scene graph to sort entities with fits into
 * partitions, splits those whose members lie apart, builds the topology and drops partitions in
 * which nothing was joined; each step works on the m_partitions that the one before left.
 * Tessellation is a separate call, createLevel. Every partition added is listened to, and a signal
 * from one empties the whole list.
 */
#include "modelbase/stitch/model_stitch.h"

#include <map>
#include <tuple>
#include <utility>

#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/measure/unit.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/stitch/box_clusters.h"
#include "modelbase/stitch/stitched_level.h"
#include "modelbase/style/surface_side_style.h"
#include "tessellation/PhaseTimer.h"

namespace krModelDefn {

namespace {

using krTess::PhaseTimer;

krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

// Sorts the surfaces and shells of a model's own graph into partitions.
class autostitch_partition : public scene_graph_traversal {
 public:
  explicit autostitch_partition(model& owner)
      : scene_graph_traversal(owner.sceneGraph.getGraph()), m_stitch(owner.stitch) {
    enableTransform(true);
    enableVisitOnce(true);
  }

 private:
  // The arguments of stitch_partition's constructor.
  using Key = std::tuple<int, int, const layered_shader*, const scene_node_part*, bool>;

  // performAutoStitch stitches loaded external models one by one with their own settings, so their
  // contents must not land in this model's partitions.
  bool preExternalModel(scene_external_model*) override { return false; }
  // Each choice gets a fresh number, nested ones too: the choices of a first switch get 1 and 2,
  // and what follows the switch is in group 0 again.
  void preSwitchChoice(scene_node_switch*, int) override { m_groupStack.append(++m_lastGroupId); }
  void postSwitchChoice(scene_node_switch*, int) override { m_groupStack.eraseBack(); }
  void visitSurface(scene_surface* node) override { place(*node); }
  void visitShell(scene_shell* node) override { place(*node); }

  void place(scene_node& node) {
    persistent_entity* const handle = node.getEntity();
    // The first path to an entity decides its partition and placement; later instances are passed
    // by.
    if (!handle || !m_seen.insert(handle).second) return;
    stitch_partition& partition = partitionOf(keyOf(node));
    const entity_spline_fit* const fit = handle->getEntitySplineFit();
    // The partition may exist by now without a member; removeUnnecessaryInitialPartitions drops it
    // then.
    if (!fit) return;
    partition.addEntity(
        new stitch_entity(handle, getTransform().getMatrix(), fit->getOrientation()));
  }

  Key keyOf(const scene_node& node) const {
    // With layers not kept apart, every node gets -1 and the layer no longer tells keys apart.
    const int layerIndex = m_stitch.getSeparateLayers() ? node.getLayerIndex() : -1;
    const scene_graph_layer* const layer = getSceneGraph()->getLayer(layerIndex);
    // Only the front side counts, and keyOf goes by its layered shader: two styles that share one
    // also share a partition.
    const surface_side_style* const style =
        m_stitch.getSeparateStyles() ? node.getSurfaceStyle(true) : nullptr;
    // A node without a layer counts as being on a visible one.
    return {m_groupStack.back(), layerIndex, style ? style->getLayeredShader() : nullptr, getPart(),
            node.getVisible() && (!layer || layer->getIsVisible())};
  }

  stitch_partition& partitionOf(const Key& key) {
    // A new key starts out as null, and the reference lets the new partition be stored in the map.
    // The map only borrows it: addPartition puts it into the list that holds the reference.
    stitch_partition*& partition = m_partitions[key];
    if (partition) return *partition;
    partition = new stitch_partition(std::make_from_tuple<stitch_partition>(key));
    partition->setTolerance(m_stitch.getTolerance(), m_stitch.getLinearUnit());
    partition->setPreserveSurfaceNormals(m_stitch.getPreserveNormalAssignments());
    m_stitch.addPartition(partition);
    return *partition;
  }

  model_stitch& m_stitch;
  // The 0 at the bottom stands for everything outside switches, so back() is valid throughout the
  // walk.
  kr::vector<int> m_groupStack{0};  // a number for each enclosing switch choice
  int m_lastGroupId = 0;
  kr::unordered_set<const persistent_entity*> m_seen;
  std::map<Key, stitch_partition*> m_partitions;
};

}  // namespace

// Defined here because the header only declares stitch_partition and length_unit, while releasing
// the references to them needs the complete types.
model_stitch::model_stitch() = default;
model_stitch::~model_stitch() = default;

void model_stitch::setLinearUnit(const kr::Reference<length_unit>& unit) {
  m_linearUnit = unit;
  m_settingsChanged = true;
}

void model_stitch::copyFrom(const model_stitch& other) {
  // change() marks the settings as changed even if they are equal; partitions that exist already
  // stay as they are.
  change() = other.m_settings;
  m_linearUnit = other.m_linearUnit;
}

// ---- Stitching

void model_stitch::performAutoStitch() {
  if (!m_owner->sceneGraph.required(false)) return;
  forEachLoadedModel(*m_owner, [](model& m) { m.stitch.performLocalAutoStitch(); });
}

void model_stitch::performLocalAutoStitch() {
  output()(1, "Performing Auto-stitch:\n");
  const krOS::AppOutputStatusTab indent(1);
  PhaseTimer timer(0);
  // Comes before the check for a scene graph, so that a run which ends there leaves no old
  // results, and hasBeenPerformed() answers false.
  clear();
  if (!m_owner->sceneGraph.required(false)) return;
  // Has to precede partitionModel, which leaves out entities without a fit.
  m_owner->splineFit.required(false);
  partitionModel();
  splitDistinctPartitions();
  stitchPartitions();
  removeEmptyPartitions();
  m_performed = true;
  timer.report("Elapsed time to create auto-stitch for model: %s\n");
}

void model_stitch::partitionModel() {
  PhaseTimer timer(1);
  autostitch_partition(*m_owner).traverse();
  const int count = getNumPartitions();
  timer.report("model split into %d partition%s: %s\n", count, output().plural(count));
  for (int i = 0; i < count; ++i)
    output()(2, "    partition %d: %d items\n", i + 1, m_partitions[i]->getNumEntities());
}

void model_stitch::splitDistinctPartitions() {
  PhaseTimer timer(1);
  // Taken before the loop, as splitPartition appends its pieces to the same list; they are
  // finished clusters and need no second look.
  const int count = getNumPartitions();
  for (int i = 0; i < count; ++i) splitPartition(*m_partitions[i]);
  removeUnnecessaryInitialPartitions();
  timer.report("processed %d partition%s into %d: %s\n", count, output().plural(count),
               getNumPartitions());
}

// Members that lie far apart go into new partitions; this one is then left empty.
void model_stitch::splitPartition(stitch_partition& partition) {
  std::vector<krLinear::Range3d> boxes;
  for (int i = 0; i < partition.getNumEntities(); ++i) {
    const stitch_entity& member = *partition.getEntity(i);
    boxes.push_back(member.getEntity()->getEntitySplineFit()->getBoundingBox() *
                    member.getPlacement());
  }
  // Groups reach farther as they grow: with a negative tolerance, unit squares at x = 0, 1 and
  // 2.15 form one cluster, since the first two make a box 2 long, which reaches 0.2. An empty
  // partition gives no cluster, and like a single cluster that leaves it as it is.
  const auto clusters = clusterBoxes(std::move(boxes), partition.getTolerance());
  if (clusters.size() < 2) return;
  for (const std::vector<int>& cluster : clusters) {
    auto* const piece =
        new stitch_partition(partition.getGroupId(), partition.getLayerIndex(),
                             partition.getStyle(), partition.getPart(), partition.getVisible());
    addPartition(piece);
    // The tolerance is read back from the partition, not from the settings, so the linear unit
    // isn't passed along again.
    piece->setTolerance(partition.getTolerance(), nullptr);
    piece->setPreserveSurfaceNormals(partition.getPreserveSurfaceNormals());
    for (const int i : cluster) piece->addEntity(partition.getEntity(i));
  }
  // Only after the loop, which fetches the members from here by index. Being empty is also what
  // gets this partition removed afterwards.
  partition.clear();
}

void model_stitch::removeUnnecessaryInitialPartitions() {
  keepPartitions([](const stitch_partition& p) { return p.getNumEntities() > 0; });
}

void model_stitch::stitchPartitions() {
  PhaseTimer timer(1);
  for (int i = 0; i < getNumPartitions(); ++i)
    m_partitions[i]->createTopology(m_owner, i, getNumPartitions());
  timer.report("stitch of all model partitions: %s\n");
}

// A shell without twin edges has no joined edge: a square that lies alone gives such a partition,
// and its own fit serves as well.
void model_stitch::removeEmptyPartitions() {
  keepPartitions(
      [](const stitch_partition& p) { return p.getNumShells() > 0 && p.getNumTwinEdges() != 0; });
}

bool model_stitch::createLevel(tessellation_settings* settings, int& meshCount,
                               int& triangleCount) {
  PhaseTimer timer(1);
  // A copy: whoever hears of a new detail may change an entity, which drops the results.
  const auto held = m_partitions;
  // createStitchedLevel gets plain pointers; `held` keeps the partitions alive until it returns,
  // even if the results are cleared meanwhile.
  kr::vector<stitch_partition*> partitions;
  for (const auto& partition : held) partitions.append(partition.get());
  createStitchedLevel(partitions, *m_owner, *settings, meshCount, triangleCount);
  if (triangleCount > 0) {
    output()(1, "tessellation of autostitch results: %d meshes and %d triangles\n", meshCount,
             triangleCount);
  }
  timer.report("tessellation of all autostitch partitions: %s\n");
  return true;
}

// ---- Results

void model_stitch::addPartition(stitch_partition* partition) {
  m_partitions.append(partition);
  const auto listen = [this]<class Change>(krRTB::SignalArg<Change&>& signal) {
    // partitionModified is overloaded, and the type of `slot` picks the one for this signal's
    // argument.
    void (model_stitch::*const slot)(Change&) = &model_stitch::partitionModified;
    signal.addCallback(new krRTB::MemberFunction(this, slot), m_client);
  };
  listen(partition->valueSignal);
  listen(partition->appearanceSignal);
}

void model_stitch::keepPartitions(bool (*keep)(const stitch_partition&)) {
  // The exchange empties the member and hands the old list to the loop, which holds every
  // partition until it ends. Those that are kept go back in their old order.
  for (const auto& partition : std::exchange(m_partitions, {})) {
    if (keep(*partition)) {
      m_partitions.append(partition);
    } else {
      // Somebody else may still hold a dropped partition, as createLevel does. If it stayed
      // connected, a later change to it would clear results it has no part in.
      partition->valueSignal.disconnectInstance(this);
      partition->appearanceSignal.disconnectInstance(this);
    }
  }
}

void model_stitch::clear() {
  keepPartitions([](const stitch_partition&) { return false; });
  m_performed = m_settingsChanged = false;
}

void model_stitch::clearResults() {
  // Further signals after the first find the list empty, so the message comes once. A run that
  // joined nothing also keeps its m_performed flag here.
  if (m_partitions.isEmpty()) return;
  output()(1, "Scene graph has been modified.  Clearing the auto stitch results.\n");
  clear();
}

int model_stitch::findPartition(const stitch_partition* partition) const {
  for (int i = 0; i < getNumPartitions(); ++i)
    if (getPartition(i) == partition) return i;
  return -1;
}

// `partition` and `member` are written only if the entity is found.
bool model_stitch::lookupEntity(const persistent_entity* handle, int& partition,
                                int& member) const {
  for (int i = 0; i < getNumPartitions(); ++i) {
    const int found = m_partitions[i]->findEntity(handle);
    if (found < 0) continue;
    partition = i;
    member = found;
    return true;
  }
  return false;
}

void model_stitch::fastDestruction() {
  for (const auto& partition : m_partitions) partition->fastDestruction();
}

void model_stitch::dump(dump_file& out, int level) const {
  out.printf("%s  Auto-Stitch:\n", out.spaces(level + 1));
  const char* const indent = out.spaces(level + 2);
  out.printf("%s  separate layers: %s\n", indent, out.dump_bool(getSeparateLayers()));
  out.printf("%s  separate styles: %s\n", indent, out.dump_bool(getSeparateStyles()));
  out.printf("%s  preserve normals: %s\n", indent, out.dump_bool(getPreserveNormalAssignments()));
  if (m_linearUnit) {
    out.printf("%s  linear unit = %s, magnitude = %f\n", out.spaces(level + 1),
               name_of_length_unit(getLinearUnit(), false), m_linearUnit->evalMagnitude());
  }
  out.printf("%s  tolerance: %f\n", indent, getTolerance());
  out.printf("%s  %d partitions created.\n", indent, getNumPartitions());
  for (const auto& partition : m_partitions) out.dumpPart(partition.get(), level + 2);
}

}  // namespace krModelDefn
