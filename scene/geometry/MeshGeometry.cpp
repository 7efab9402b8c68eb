#include "scene/geometry/MeshGeometry.h"

#include <algorithm>

#include "geometry/mesh/elements/MeshTriangles.h"
#include "krLinear/operations.h"
#include "scene/node/Group.h"

namespace krScene {

using krSupport::GeometryData;

namespace {

bool hasArea(const kr::Reference<krGeom::CompactMesh>& mesh) {
  if (!mesh) return false;
  const auto isFlat = [&](const krGeom::MeshTriangle& triangle) {
    if (!hasCorners(*mesh, triangle)) return false;  // it goes on to whoever reports it
    const auto corner = [&](int i) { return mesh->getVertices()[triangle[i]].asPoint(); };
    return krLinear::areCollinear(corner(0), corner(1), corner(2), krLinear::epsilonTol);
  };
  return !std::all_of(mesh->getTriangles(), mesh->getTriangles() + mesh->getNumTriangles(), isFlat);
}

}  // namespace

MeshGeometry::MeshGeometry(const MeshGeometry& other)
    : Geometry(other), Guard(), m_patchMap(other.m_patchMap), m_doubleSided(other.m_doubleSided) {}

MeshGeometry& MeshGeometry::operator=(const MeshGeometry& other) {
  if (this == &other) return *this;
  leaveGeometryData();
  m_patchMap = other.m_patchMap;
  m_doubleSided = other.m_doubleSided;
  m_state = kUncompiled;
  Geometry::operator=(other);
  return *this;
}

MeshGeometry::~MeshGeometry() { leaveGeometryData(); }

void MeshGeometry::leaveGeometryData() {
  if (heldData()) heldData()->removeOwner(this);
  m_data.reset();
}

kr::Reference<GeometryData> MeshGeometry::getGeometryData() const {
  if (!m_data) m_data.emplace(new GeometryData)->addOwner(const_cast<MeshGeometry*>(this));
  return *m_data;
}

void MeshGeometry::setGeometryData(const kr::Reference<GeometryData>& data) {
  leaveGeometryData();
  m_data = data;
  if (data) data->addOwner(this);
  dirtyBoundingBox(true, false);
}

void MeshGeometry::setState(State state) {
  if (m_state.exchange(state) == state) return;
  if (state != kCompiled) dirtyBoundingBox(true, true);
  // A level-of-detail group takes its box from the levels that are compiled.
  for (Group* parent : getParents()) {
    if (!parent->isLeafNode()) continue;
    if (state == kCompiled)
      parent->dirtyBoundingBox(true, false);
    else if (parent->getBridge())
      parent->getBridge()->onStaleChild();
  }
}

void MeshGeometry::requestRecompile() {
  if (getState() != kUncompiled) setState(kNeedsRecompile);
  dirtyBoundingBox(true, false);  // also if the state was the same before
  setAllDirty(true);
}

void MeshGeometry::setDoubleSided(bool on) {
  if (std::exchange(m_doubleSided, on) != on) setState(kUncompiled);
}

int MeshGeometry::convertOptimizedPatchIndex(int patch, int element) const {
  const bool withoutData = m_data && !*m_data;
  if (withoutData || patch < 0 || patch >= m_patchMap.size()) return patch;
  const auto& ranges = m_patchMap[patch];
  if (ranges.isEmpty()) return patch;
  const auto behind = std::partition_point(
      ranges.begin() + 1, ranges.end(), [&](const auto& range) { return range.first <= element; });
  return (behind - 1)->second;
}

bool MeshGeometry::isDegenerate() const {
  GeometryData* data = heldData();
  if (!data) return false;
  Guard* guard = const_cast<MeshGeometry*>(this);
  const bool guardedHere = data->addGuard(guard);  // against an unload during the scan
  const bool degenerate = data->getLoadState() == GeometryData::kLoaded &&
                          std::ranges::none_of(data->compactMeshes(), hasArea);
  if (guardedHere) data->removeGuard(guard);
  return degenerate;
}

const krString::IString& MeshGeometry::getGuardType() const {
  static const krString::IString kType = u"MeshGeometry";
  return kType;
}

void MeshGeometry::onOwnedObjectDirty(krSupport::OwnedObject* object) {
  auto* data = dynamic_cast<GeometryData*>(object);
  if (!data) return Node::onOwnedObjectDirty(object);
  if (deferPagedData(*data)) return;
  dirtyBoundingBox(true, false);
  setDirty(kDirtyStructure);
}

krSupport::BoundingBox MeshGeometry::calculateBoundingBox(bool) const {
  krSupport::BoundingBox box;
  if (heldData()) heldData()->getBoundingBox(box);
  if (box.isUnbounded()) return box;
  krLinear::AffineMatrix world;
  getWorldTransform(world, false);
  return box *= world;
}

}  // namespace krScene
