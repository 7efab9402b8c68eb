/*
 * Joins the open surfaces and shells of a model along their edges and sorts the result into
 * stitched shells. createTopology copies the members' faces into one shell in model space, lets
 * krTess::AutoStitch twin the edges and number the connected sets, then moves the faces into one
 * shell for each set, after merging sets that share a member. The steps find a member's faces by
 * counting in the order of m_entities, so neither members nor faces may be reordered between them.
 */
#include "modelbase/stitch/stitch_partition.h"

#include <algorithm>
#include <utility>

#include "krNQ/shells.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/create_level.h"
#include "modelbase/model/model.h"
#include "modelbase/nurbs/transform.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "modelbase/stitch/joined_sets.h"
#include "modelbase/stitch/stitched_level.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/stitch/AutoStitch.h"

namespace krModelDefn {

namespace {

using ShellHandle = spline_fit_data::ShellHandle;

krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

nq_shell* newShell() { return nq_bld_sh(nullptr, nullptr, nullptr, 0, nullptr); }

template <class List, class Test>
int indexWhere(const List& list, Test test) {
  const auto found = std::ranges::find_if(list, test);
  return found == list.end() ? -1 : static_cast<int>(found - list.begin());
}

// A direction counts as open if its form is 0 and its poles are not at both ends, so formU 0 with
// poleU 3 and a nonzero formV gives false. The singularities are determined first because the test
// reads the poles.
bool hasOpenBorder(const krNQ::nqCompactSurface& surface) {
  constexpr int kPolesAtBothEnds = 3;
  surface.determineSingularities();
  return (surface.formU == 0 && surface.poleU != kPolesAtBothEnds) ||
         (surface.formV == 0 && surface.poleV != kPolesAtBothEnds);
}

// Null for what has no open edge.
ShellHandle copyIfOpen(const entity_spline_fit& fit) {
  // The result is a copy because the caller places and flips it, while the fit must stay as it is.
  // A lone surface becomes a shell of one face, so both kinds go the same way from here.
  if (fit.isShell()) {
    const nq_shell* const shell = fit.getShell().get();
    return nq_n_sh_null_twin(shell, 0) > 0 ? nq_copy(shell) : nullptr;
  }
  const krNQ::nqCompactSurface* const surface = fit.getSurface();
  nq_face* const face = surface && hasOpenBorder(*surface) ? nq_face_srf(surface->toNQ()) : nullptr;
  return face ? nq_bld_sh(nullptr, nullptr, nullptr, 0, face) : nullptr;
}

// The number of faces added.
int addPlacedFaces(const stitch_entity& member, nq_shell& shell) {
  const entity_spline_fit* const fit = member.getEntity()->getEntitySplineFit();
  // The meshes later return to the member's own space through the inverse placement, so a member
  // whose placement has none cannot take part.
  if (!fit || !member.getPlacement().isInvertible()) return 0;
  const ShellHandle copy = copyIfOpen(*fit);
  if (!copy) return 0;
  transform(copy.get(), member.getPlacement());
  // A false orientation and a mirror each call for a flip, and together they cancel out: true with
  // a mirror flips, false without one flips, false with one does not.
  if (member.getOrientation() == member.isMirrored()) nq_sh_flipnrm(copy.get());
  // Emptying the copy keeps its handle from freeing the faces, which now belong to the shell.
  return appendFaces(shell, std::exchange(copy->face, nullptr));
}

void forgetMates(const nq_shell& shell) {
  for (const nq_face* const face : nqi::Ring(shell.face))
    for (const nq_boundary* const loop : nqi::Ring(face->bnd))
      for (nq_tedge* const edge : nqi::Ring(loop->te)) edge->mate = -1;
}

// Needs a shell with at least one face. The head moves on before the unlinking, while next still
// leads into the ring; a face that is its own next was the last and leaves the shell empty.
nq_face* takeFirstFace(nq_shell& shell) {
  nq_face* const face = shell.face;
  shell.face = face->next == face ? nullptr : face->next;
  nqi::unlink(face);
  return face;
}

}  // namespace

stitch_partition::stitch_partition(int groupId, int layerIndex, const layered_shader* style,
                                   const scene_node_part* part, bool visible)
    : m_groupId(groupId),
      m_layerIndex(layerIndex),
      m_style(style),
      m_part(part),
      m_visible(visible) {}

void stitch_partition::setTolerance(double value, const length_unit* unit) {
  if (value >= 0) m_tolerance = unit ? toLocalUnits(value, unit->evalMagnitude()) : value;
}

// A value of 5 with magnitude 0.001 becomes 0.5 in a part of magnitude 0.01. Without a part, or if
// the part's magnitude is not positive, the value stays as it is.
double stitch_partition::toLocalUnits(double value, double magnitude) const {
  const double local = m_part ? m_part->getUnitMagnitude() : 0;
  return local > 0 ? value * magnitude / local : value;
}

// ---- Members

int stitch_partition::getNumFaces() const {
  int count = 0;
  for (const auto& member : m_entities) count += member->getNumFaces();
  return count;
}

// Members with 2 and 3 faces in shell 0 and one with 1 face in shell 1 need shells of 5 and 1
// faces. A member without a valid shell number, such as -1, gives false before it can index the
// counts.
bool stitch_partition::verifyFaceCount() const {
  kr::vector<int> counts(m_shells.size(), 0);
  for (int i = 0; i < m_entities.size(); ++i) {
    if (i >= m_sets.size() || m_sets[i] < 0 || m_sets[i] >= counts.size()) return false;
    counts[m_sets[i]] += m_entities[i]->getNumFaces();
  }
  return std::ranges::equal(counts, m_shells, {}, {},
                            [](const auto& shell) { return shell->getNumFaces(); });
}

int stitch_partition::findEntity(const stitch_entity* member) const {
  return indexWhere(m_entities, [&](const auto& held) { return held.get() == member; });
}

int stitch_partition::findEntity(const persistent_entity* handle) const {
  return indexWhere(m_entities, [&](const auto& held) { return held->getEntity() == handle; });
}

int stitch_partition::findShell(const stitch_shell* shell) const {
  return indexWhere(m_shells, [&](const auto& held) { return held.get() == shell; });
}

int stitch_partition::addEntity(const kr::Reference<stitch_entity>& member) {
  m_entities.append(member);
  connectSignals(member.get());
  return m_entities.size() - 1;
}

// m_sets and m_entities grow together here, so the new entry is the member's own only if each
// earlier member has one too.
int stitch_partition::addEntity(const kr::Reference<stitch_entity>& member,
                                const kr::Reference<stitch_shell>& shell) {
  if (findShell(shell.get()) < 0) m_shells.append(shell);
  m_sets.append(findShell(shell.get()));
  return addEntity(member);
}

void stitch_partition::clear() {
  for (const auto& member : m_entities) disconnectSignals(member.get());
  m_entities.clear();
  m_shells.clear();
}

// ---- Stitching

void stitch_partition::createTopology(model* owner, int index, int count) {
  const krOS::AppOutputStatusTab indent(1);
  krTess::PhaseTimer timer(2);
  const ShellHandle shell = createInitialShell();
  const int numSets = stitchShell(shell.get(), m_tolerance, m_preserveSurfaceNormals, index);
  postProcessShell(owner, shell.get(), numSets, index);
  timer.report("stitch of partition %d of %d: %s\n", index + 1, count);
}

nq_shell* stitch_partition::createInitialShell() {
  const krOS::AppOutputStatusTab indent(0);
  krTess::PhaseTimer timer(2);
  ShellHandle shell = newShell();
  // The list is refilled in its old order with just the members that gave faces. Each is loaded
  // only for its own copy, so the fits need not all be in memory at once.
  const auto candidates = std::exchange(m_entities, {});
  for (const auto& member : candidates) {
    member->load();
    member->setNumFaces(addPlacedFaces(*member, *shell.get()));
    member->unload();
    if (member->getNumFaces() > 0) m_entities.append(member);
  }
  if (m_entities.isEmpty()) {
    output()(2, "partition empty: out of %d items %d can be stitched.  Ignoring it.\n",
             candidates.size(), 0);
    shell = nullptr;
  } else {
    krNQ::nqCleanupShell(shell.get());  // fits the intervals of the (u, v) curves to their edges
    forgetMates(*shell.get());
  }
  timer.report("creation of initial shell: %s\n");
  return shell.release();
}

int stitch_partition::stitchShell(nq_shell* shell, double tolerance, bool preserveNormals,
                                  int index) {
  if (!shell) return 0;
  const krOS::AppOutputStatusTab indent(1);
  krTess::PhaseTimer timer(2);
  krTess::AutoStitch stitcher(shell, tolerance);
  stitcher.setPreserveSurfaceNormal(preserveNormals);
  stitcher.perform();
  timer.report("autostitch algorithm total: %s\n");

  m_numTwinEdges = stitcher.getNumTwinnedEdges();
  output()(1, "autostitch partition %d: of %d open edges, %d were twinned.\n", index,
           stitcher.getNumOpenEdges(), m_numTwinEdges);
  output()(2, "autostitch partition %d: %d distinct connected sets\n", index,
           stitcher.getNumConnectedSets());
  m_sets.clear();
  for (int face = 0; face < stitcher.getNumFaces(); ++face) m_sets.append(stitcher.getSetNum(face));
  return stitcher.getNumConnectedSets();
}

// Sets that share a member become one. Those that are left are numbered in their order.
kr::vector<int> stitch_partition::shellsOfMembers(int numSets) const {
  // Say the first member has two faces, in sets 0 and 2, and the second has one, in set 1. Joining
  // 0 with 2 leaves two groups, and the members get shells 0 and 1. Each member needs at least one
  // face, which createInitialShell sees to, or m_sets[face] would belong to the next.
  joined_sets sets(numSets);
  kr::vector<int> shells;
  int face = 0;
  for (const auto& member : m_entities) {
    shells.append(m_sets[face]);
    for (int i = 0; i < member->getNumFaces(); ++i) sets.join(shells.back(), m_sets[face++]);
  }
  const kr::vector<int> numbers = sets.renumber();
  for (int& shell : shells) shell = numbers[shell];
  return shells;
}

void stitch_partition::postProcessShell(model* owner, nq_shell* shell, int numSets, int index) {
  if (!shell) {
    m_sets = kr::vector<int>(m_entities.size(), -1);
    return;
  }
  const krOS::AppOutputStatusTab indent(1);
  krTess::PhaseTimer timer(2);
  m_sets = shellsOfMembers(numSets);
  m_shells.clear();
  // The faces come off the front in the order in which they were appended, so the next getNumFaces
  // of them are this member's.
  for (int i = 0; i < m_entities.size(); ++i) {
    while (m_shells.size() <= m_sets[i]) m_shells.append(new stitch_shell(newShell()));
    for (int face = 0; face < m_entities[i]->getNumFaces(); ++face)
      m_shells[m_sets[i]]->addFace(takeFirstFace(*shell), i);
  }
  // This waits until all faces are moved, since a later member may still add to an early shell and
  // addFace needs it loaded.
  if (owner->unload.opened())
    for (const auto& stitched : m_shells) owner->unload.unload(stitched.get());
  if (m_shells.size() < numSets) {
    output()(2, "    post processing of partition merged %d shells into %d.\n", numSets,
             m_shells.size());
  }
  timer.report("post processing of partition %d split into %d shells: %s\n", index,
               m_shells.size());
}

// ---- Levels of detail

bool stitch_partition::shouldTessellate(stitch_shell* shell,
                                        tessellation_settings* settings) const {
  for (int face = 0; face < shell->getNumFaces(); ++face)
    if (!hasDetail(*m_entities[shell->getEntityIndex(face)]->getEntity(), settings)) return true;
  return false;
}

bool stitch_partition::createLevel(model* owner, tessellation_settings* settings, int& meshCount,
                                   int& triangleCount) {
  return createStitchedLevel({this}, *owner, *settings, meshCount, triangleCount);
}

void stitch_partition::fastDestruction() {
  for (const auto& shell : m_shells) shell->fastDestruction();
}

bool stitch_partition::dump(dump_file& out, int level, const char* name) const {
  if (!entity::dump(out, level, name)) return false;
  out.printf("%s  stitch_partition with %d entities and %d shells\n", out.spaces(level + 1),
             m_entities.size(), m_shells.size());
  out.printf("%s  layerIndex: %d style: 0x%p part: 0x%p\n", out.spaces(level + 2), m_layerIndex,
             m_style, m_part);
  for (const auto& member : m_entities) out.dumpPart(member.get(), level + 2);
  for (const auto& shell : m_shells) out.dumpPart(shell.get(), level + 2);
  return true;
}

}  // namespace krModelDefn
