#include "support/paging/GeometryData.h"

#include <algorithm>
#include <numeric>

#include "support/paging/AttributeFile.h"
#include "support/paging/MeshPreparation.h"

namespace krSupport {

using krGeom::CompactMesh;
using krString::CString;
using krString::IString;

namespace {

krGeom::MeshVertex vertexAt(const double* xyz) {
  return {float(xyz[0]), float(xyz[1]), float(xyz[2])};
}

void appendRun(krGeom::MeshSequence& runs, int start, int count, bool closed) {
  const int first = runs.numIndices(), length = count + closed;
  runs.resize(first + length, runs.size() + 1);
  std::iota(runs.indices() + first, runs.indices() + first + count, start);
  if (closed) runs.indices()[first + count] = start;
  runs.lengths()[runs.size() - 1] = length;
}

}  // namespace

std::atomic<std::uint64_t> GeometryData::sLastSerial = 0;

GeometryData& GeometryData::operator=(const GeometryData& other) {
  if (&other == this) return *this;
  keepInMemory();
  m_meshes = other.m_meshes;
  m_attributeFiles.reset();
  if (other.m_attributeFiles)
    m_attributeFiles = std::make_unique<AttributeFiles>(*other.m_attributeFiles);
  m_persistId = other.m_persistId;
  const std::scoped_lock lock(m_stateMutex, other.m_stateMutex);
  m_totals = other.m_totals;
  m_loadState = other.getLoadState();
  m_serial = ++sLastSerial;
  return *this;
}

const IString& GeometryData::getOwnedObjectType() const {
  static const IString type = u"GeometryData";
  return type;
}

void GeometryData::setLoadState(LoadState state) {
  if (state != kLoaded) {
    keepInMemory();
    m_loadState = state;
    return;
  }
  const Totals totals = measure();
  const std::lock_guard lock(m_stateMutex);
  m_totals = totals;
  if (m_loadState.exchange(kLoaded) == kLoaded) m_serial = ++sLastSerial;
}

bool GeometryData::isLoadedForGood() const {
  const std::lock_guard lock(m_stateMutex);
  return m_loadState == kLoaded && m_loaderSerial == kNoLoader;
}

GeometryData::Totals GeometryData::measure() const {
  Totals totals;
  totals.meshes = m_meshes.size();
  for (const auto& mesh : m_meshes) {
    if (!mesh) continue;
    krLinear::Range3d box;
    mesh->getBoundingBox(box);
    totals.box.unite(box);
    totals.vertices += mesh->getNumVertices();
    totals.polygons += mesh->getNumPolys() + mesh->getNumTriangles();
  }
  return totals;
}

GeometryData::Totals GeometryData::currentTotals() const {
  const std::lock_guard lock(m_stateMutex);
  return m_loadState == kLoadRequested ? Totals() : m_totals;
}

void GeometryData::getBoundingBox(BoundingBox& box) const {
  const std::lock_guard lock(m_stateMutex);
  box = m_totals.box;
}

bool GeometryData::unloadUnlessGuarded() {
  Meshes released;  // they tell their listeners of their end, so they outlast the lock
  const std::lock_guard lock(m_stateMutex);
  if (m_loadState != kLoaded || !mayUnload()) return false;
  released.swap(m_meshes);
  m_loaderSerial = kNoLoader;
  m_loadState = kUnloaded;
  return true;
}

int GeometryData::addCompactMesh(kr::Reference<CompactMesh> mesh) {
  if (std::ranges::find(m_meshes, mesh) != m_meshes.end()) return -1;
  keepInMemory();
  m_meshes.reserve(3);  // most have one, and growing begins with eight
  m_meshes.append(std::move(mesh));
  return m_meshes.size() - 1;
}

int GeometryData::removeCompactMesh(kr::Reference<CompactMesh> mesh) {
  const auto found = std::ranges::find(m_meshes, mesh);
  if (found == m_meshes.end()) return -1;
  keepInMemory();
  const int index = int(found - m_meshes.begin());
  m_meshes.erase(found);
  return index;
}

CompactMesh& GeometryData::lastMeshForEditing() {
  keepInMemory();
  if (m_meshes.isEmpty()) m_meshes.append(new CompactMesh);
  return *m_meshes.back();
}

void GeometryData::createMesh(const double* xyz, int numVertices) {
  m_meshes.reserve(3);
  m_meshes.append(new CompactMesh);
  m_meshes.back()->resizeVertexArray(numVertices);
  updateMesh(xyz, numVertices);
}

void GeometryData::updateMesh(const double* xyz, int numVertices) {
  CompactMesh& mesh = lastMeshForEditing();
  KR_CHECK(numVertices <= mesh.getNumVertices());
  krGeom::MeshVertex* vertices = mesh.getVertices();
  for (int i = 0; i < numVertices; ++i, xyz += 3) vertices[i] = vertexAt(xyz);
}

void GeometryData::addVertex(const double* xyz) {
  CompactMesh& mesh = lastMeshForEditing();
  const int index = mesh.getNumVertices();
  mesh.resizeVertexArray(index + 1);
  mesh.getVertices()[index] = vertexAt(xyz);
}

void GeometryData::addStripInfo(StripInfo::StripType type, int start, int count) {
  if (count < 0) return;
  switch (type) {
    case StripInfo::kLineStrip:
      return appendRun(lastMeshForEditing().getLineStrips(), start, count, false);
    case StripInfo::kClosedLineStrip:
      return appendRun(lastMeshForEditing().getLineStrips(), start, count, true);
    case StripInfo::kTriangleStrip:
      return appendRun(lastMeshForEditing().getTriStrips(), start, count, false);
    case StripInfo::kTriangleFan:
      return appendRun(lastMeshForEditing().getTriFans(), start, count, false);
    case StripInfo::kPolygon:
      return appendRun(lastMeshForEditing().getPolys(), start, count, false);
    case StripInfo::kNoPrimitive:
      return;
  }
}

void GeometryData::createTriStrips() {
  for (const auto& mesh : m_meshes)
    if (mesh) stripify(*mesh);
}

void GeometryData::setAttributeFile(const CString& name, const IString& path) {
  if (!m_attributeFiles) m_attributeFiles = std::make_unique<AttributeFiles>();
  (*m_attributeFiles)[name] = path;
}

bool GeometryData::saveAttribute(const CString& name, const IString& path) {
  if (!saveAttributeToFile(m_meshes, name, path)) return false;
  setAttributeFile(name, path);
  return true;
}

bool GeometryData::reloadAttribute(const CString& name) {
  if (!m_attributeFiles) return false;
  const auto found = m_attributeFiles->find(name);
  return found != m_attributeFiles->end() && readAttributeFromFile(m_meshes, name, found.value());
}

bool GeometryData::reloadSavedAttributes() {
  bool all = true;
  if (!m_attributeFiles) return all;
  for (const auto& [name, path] : *m_attributeFiles)
    all &= readAttributeFromFile(m_meshes, name, path);
  return all;
}

}  // namespace krSupport
