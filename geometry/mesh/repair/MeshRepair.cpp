#include "geometry/mesh/repair/MeshRepair.h"

#include "geometry/mesh/editing/MeshDelete.h"
#include "geometry/mesh/queries/MeshSelect.h"
#include "geometry/mesh/repair/MeshOrient.h"

namespace krGeom {

void MeshRepair::checkGoodAngles(bool check) {
  m_checksGoodAngles = check;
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
  if (m_checksSelfIntersection && !mesh.checkNonIntersecting())
    return MeshCharacteristics::kNonIntersecting;
  if (m_checksGoodAngles && !mesh.checkGoodAngles(m_minGoodAngle))
    return MeshCharacteristics::kGoodAngles;
  return 0;
}

bool MeshRepair::canRepair() const {
  const int fault = findFault();
  if (fault == MeshCharacteristics::kOriented && m_triedOrientation)
    return isMobiusStripRemovable();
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

bool MeshRepair::repair() {
  switch (findFault()) {
    case MeshCharacteristics::kGoodTriangles:
      meshRemoveDuplicateTris(*m_mesh, *adjacency(), m_characteristics->getDuplicateTrisResult());
      break;
    case MeshCharacteristics::kManifold:
      meshMakeManifold(*m_mesh, *adjacency(), m_characteristics->getManifoldResult());
      break;
    case MeshCharacteristics::kOriented:
      if (m_triedOrientation && !isMobiusStripRemovable()) return false;
      repairOrientation();
      break;
    case MeshCharacteristics::kNonIntersecting:
      deleteTriangles(m_characteristics->getIntersectingTriangles());
      break;
    case MeshCharacteristics::kGoodAngles: {
      kr::vector<int> folded;
      m_characteristics->getGoodAnglesResult().getAdjacentTriangles(*m_mesh, *adjacency(), folded);
      MeshDeleteSelected{*m_mesh}(*adjacency(), folded);
      break;
    }
    default:
      return false;
  }
  m_characteristics->reset(MeshCharacteristics::kAllTests);
  return true;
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
  orientation.orient();
  m_triedOrientation = true;
  m_mobiusTriangles = {};
  if (orientation.isOrientable()) return;
  m_mobiusTriangles = orientation.getAffectedTriangles();
  if (!isMobiusStripRemovable()) m_mobiusTriangles = {};
}

// And the vertices that only they use. The mesh's selections stay.
void MeshRepair::deleteTriangles(const BitVector& triangles) {
  kr::vector<int> listed;
  for (int t = 0; t < triangles.size(); ++t) {
    if (triangles.isBitSet(t)) listed.append(t);
  }
  MeshDeleteSelected{*m_mesh}(*adjacency(), listed);
}

bool MeshRepair::repairAll(bool* isRepaired) {
  bool isChanged = false;
  while (repairOnce()) isChanged = true;
  if (isRepaired) *isRepaired = !needsRepair();
  return isChanged;
}

}  // namespace krGeom
