// First it is found which triangles bound the same body or sheet (MeshPieces). What is there twice
// shows as a piece that repeats others, and goes; the others get vertices of their own, and so are
// surfaces (MeshBodies). Then neighbours are wound alike (MeshOrient), and bodies that cross or
// touch become one (MeshUnite). Each step makes the mesh fit for the next one; after each, all
// tests run again.

#include "geometry/mesh/repair/MeshRepair.h"

#include <algorithm>
#include <span>
#include <utility>

#include "geometry/mesh/connectivity/MeshComponents.h"
#include "geometry/mesh/connectivity/MeshPlaces.h"
#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/editing/MeshSplit.h"
#include "geometry/mesh/elements/TriangleEdges.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/repair/FloatLengths.h"
#include "geometry/mesh/repair/FoundBodies.h"
#include "geometry/mesh/repair/MeshBodies.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "geometry/mesh/repair/MeshFolds.h"
#include "geometry/mesh/repair/MeshOrient.h"
#include "geometry/mesh/repair/MeshSlits.h"
#include "geometry/mesh/repair/MeshUnite.h"
#include "krLinear/operations.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

// Whether hardly anything would be missing without the triangles.
bool isScrap(const CompactMesh& mesh, const BitVector& triangles) {
  constexpr double kMostArea = 1e-3;
  double area = 0, all = 0;
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto at = [&](int i) { return mesh.getVertices()[mesh.getTriangles()[t][i]].asPoint(); };
    const double own = cross(at(1) - at(0), at(2) - at(0)).length();
    all += own;
    if (triangles.isBitSet(t)) area += own;
  }
  return area <= kMostArea * all;
}

// Whether the mesh has no border, also if faces of its bodies are drawn on both sides: then each
// triangle has another one beside it, and not just its own copies.
bool isAllClosed(const CompactMesh& mesh) {
  if (meshIsClosed(mesh, MeshSeams::kSeamsAndCuts)) return true;
  const MeshPlaces places(mesh);
  const MeshPieces pieces(mesh);
  const auto topOf = [&](int side) {
    return places(mesh.getTriangles()[side / 3][previousCorner(side % 3)]);
  };
  for (int edge = 0; edge < pieces.numEdges(); ++edge) {
    const std::span<const int> sides = pieces.sidesAt(edge);
    const int top = topOf(sides[0]);
    if (std::ranges::all_of(sides, [&](int side) { return topOf(side) == top; })) return false;
  }
  return true;
}

}  // namespace

void MeshRepair::checkGoodAngles(bool check) {
  m_checksGoodAngles = check;
  m_keepsFolds = false;
  if (!check) m_characteristics->reset(MeshCharacteristics::kGoodAngles);
}

void MeshRepair::checkSelfIntersection(bool check) {
  m_checksSelfIntersection = check;
  if (!check) m_characteristics->reset(MeshCharacteristics::kNonIntersecting);
}

kr::Reference<MeshAdjTris> MeshRepair::adjacency() const {
  return m_characteristics->getCache().getAdjTris(*m_mesh);
}

int MeshRepair::findFault() const {
  MeshCharacteristics& mesh = *m_characteristics;
  if (!mesh.checkGoodTriangles()) return MeshCharacteristics::kGoodTriangles;
  if (!mesh.checkManifold()) return MeshCharacteristics::kManifold;
  if (!mesh.checkOriented()) return MeshCharacteristics::kOriented;
  // What was united may still touch itself, and rounding makes triangles cross a little there.
  if (m_checksSelfIntersection &&
      (!mesh.checkNonIntersecting(lengths::kTouching) || hasTouchingBodies()))
    return MeshCharacteristics::kNonIntersecting;
  if (m_checksGoodAngles && !mesh.checkGoodAngles(m_minGoodAngle))
    return MeshCharacteristics::kGoodAngles;
  return 0;
}

bool MeshRepair::hasTouchingBodies() const {
  return !m_triedUniting && meshComponents(*m_mesh, *adjacency(), nullptr) > 1 &&
         meshHasTouchingBodies(*m_mesh);
}

// Bodies are united only once, or a few times by repairAll: what still touches would be cut into
// slivers.
int MeshRepair::findNextFault() const {
  const int fault = findFault();
  if (fault != MeshCharacteristics::kNonIntersecting || !m_triedUniting) return fault;
  const bool isFolded = m_checksGoodAngles && !m_characteristics->checkGoodAngles(m_minGoodAngle);
  return isFolded ? MeshCharacteristics::kGoodAngles : 0;
}

bool MeshRepair::canRepair(int fault) const {
  if (fault == MeshCharacteristics::kOriented && m_triedOrientation)
    return isMobiusStripRemovable();
  if (fault == MeshCharacteristics::kGoodAngles) return !m_keepsFolds;
  return fault != 0;
}

bool MeshRepair::hasMobiusStrip() const {
  return m_triedOrientation && !m_characteristics->checkOriented();
}

bool MeshRepair::isMobiusStripRemovable() const {
  const int n = m_mobiusTriangles.numSet();
  return n > 0 && n < m_mesh->getNumTriangles();
}

void MeshRepair::selectMobiusStrip() {
  m_mesh->getSelectedTriangles() = m_mobiusTriangles;
  MeshSelect(*m_mesh, *adjacency()).selectVerticesFromTriangles();
}

bool MeshRepair::repair(int fault) {
  switch (fault) {
    case MeshCharacteristics::kGoodTriangles:
      repairTriangles();
      break;
    case MeshCharacteristics::kManifold:
      if (m_characteristics->getNumNonManifoldEdges() > 0) {
        if (separateBodies()) break;
        m_wasClosed = m_wasClosed || meshIsClosed(*m_mesh, MeshSeams::kSeamsAndCuts);
      }
      meshMakeManifold(*m_mesh, *adjacency(), m_characteristics->getManifoldResult());
      break;
    case MeshCharacteristics::kOriented:
      if (m_triedOrientation && !isMobiusStripRemovable()) return false;
      if (!m_triedOrientation && (joinCorners() || separateBodies())) break;
      repairOrientation();
      break;
    case MeshCharacteristics::kNonIntersecting:
      if (!joinCorners()) unite();
      break;
    case MeshCharacteristics::kGoodAngles:
      m_wasClosed = m_wasClosed || meshIsClosed(*m_mesh, MeshSeams::kSeamsAndCuts);
      m_keepsFolds = !meshRemoveFolds(*m_mesh, m_minGoodAngle);
      if (m_keepsFolds) return false;
      break;
    default:
      return false;
  }
  m_characteristics->reset(MeshCharacteristics::kAllTests);
  return true;
}

bool MeshRepair::separateBodies() {
  constexpr int kMostClosings = 8;  // lest the same is cut and closed without end
  return meshSeparateBodies(*m_mesh, m_numSeparations++ < kMostClosings);
}

void MeshRepair::repairTriangles() {
  MeshDuplicateTrisResult bad = m_characteristics->getDuplicateTrisResult();
  const bool isAnyDouble = !bad.duplicates.isEmpty();
  bad.duplicates.clear();
  const kr::Reference<MeshAdjTris> tris = adjacency();
  meshRemoveDuplicateTris(*m_mesh, *tris, bad);
  if (isAnyDouble && !separateBodies()) meshRemoveDuplicateTris(*m_mesh, *tris);
}

// Only then it shows what is there twice, or from both sides. Once before bodies are united is
// enough: they may have several where they touch.
bool MeshRepair::joinCorners() {
  if (std::exchange(m_triedJoining, true) || !meshJoinCorners(*m_mesh)) return false;
  m_triedOrientation = false;  // neighbours are found that may be wound differently
  return true;
}

void MeshRepair::unite() {
  if (m_checksGoodAngles) meshRemoveFolds(*m_mesh, m_minGoodAngle);  // spikes are no bodies
  const bool isToStayClosed = meshIsClosed(*m_mesh, MeshSeams::kSeams);
  m_triedUniting = true;
  m_triedOrientation = m_triedJoining = false;
  m_wasClosed = m_wasClosed || isToStayClosed;
  if (!meshUniteFoundBodies(*m_mesh)) m_hasLostParts = true;
  if (!isToStayClosed || meshIsClosed(*m_mesh, MeshSeams::kSeams)) return;
  // Bodies whose edges touch, each with a picture of its own: what belongs to whom is found next.
  krUtil::Progress progress;
  meshCompact(*m_mesh, progress);
}

void MeshRepair::repairOrientation() {
  if (m_triedOrientation) {
    deleteTriangles(m_mobiusTriangles);
    m_triedOrientation = false;
    m_mobiusTriangles = {};
    return;
  }
  const kr::Reference<MeshAdjTris> tris = adjacency();
  MeshOrient orientation(*m_mesh, *tris);
  orientation.orientByArea();
  m_triedOrientation = true;
  m_mobiusTriangles = {};
  if (orientation.isOrientable()) return;
  m_mobiusTriangles = orientation.getAffectedTriangles();
  if (!isMobiusStripRemovable() || (m_triedUniting && !isScrap(*m_mesh, m_mobiusTriangles)))
    m_mobiusTriangles = {};
}

// Takes away the triangles and the vertices that only they use. The mesh's selections stay.
void MeshRepair::deleteTriangles(const BitVector& triangles) {
  kr::vector<int> listed;
  for (int t = 0; t < triangles.size(); ++t) {
    if (triangles.isBitSet(t)) listed.append(t);
  }
  MeshDeleteSelected{*m_mesh}(*adjacency(), listed);
}

bool MeshRepair::repairOnce() {
  const int fault = findNextFault();
  return canRepair(fault) && repair(fault);
}

// Whether bodies touch that didn't before others were united, as where a new corner was rounded
// onto the next one.
bool MeshRepair::touchAfterUniting() {
  m_triedUniting = false;
  m_triedUniting = !hasTouchingBodies();
  return !m_triedUniting;
}

// So what is a body but for them is united, too. Where a sheet hangs on one, they stay: the hull of
// a car would become solid, and its seats would go. If all closes, there is no sheet.
bool MeshRepair::closeSlits() {
  const MeshPieces pieces(*m_mesh);
  CompactMesh closed = *m_mesh;
  if (!meshCloseSlits(closed, pieces)) return false;
  if (isAllClosed(closed))
    meshSwap(*m_mesh, closed);
  else if (!meshCloseSlits(*m_mesh, pieces, SlitsOf::kBodiesWithoutSheets))
    return false;
  m_characteristics->reset(MeshCharacteristics::kAllTests);
  return true;
}

bool MeshRepair::repairAll(bool* isRepaired) {
  constexpr int kMostRounds = 3;  // each cuts what touches into finer slivers
  bool isChanged = m_checksSelfIntersection && closeSlits(), isSound = false;
  for (int round = 0; round < kMostRounds && !isSound; ++round) {
    int fault = findNextFault();
    for (; canRepair(fault) && repair(fault); fault = findNextFault()) isChanged = true;
    if (fault != 0 || (m_triedUniting && needsRepair())) break;
    isSound = !m_triedUniting || !touchAfterUniting();
  }
  if (m_checksSelfIntersection && meshSortBodies(*m_mesh, true)) {  // as meshUniteBodies needs them
    m_characteristics->reset(MeshCharacteristics::kAllTests);
    isChanged = true;
  }
  if (isRepaired)
    *isRepaired = isSound && !m_hasLostParts &&
                  (!m_wasClosed || meshIsClosed(*m_mesh, MeshSeams::kSeamsAndCuts));
  return isChanged;
}

}  // namespace krGeom
