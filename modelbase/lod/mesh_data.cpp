/*
 * Keeps a list of meshes together with their totals, which are computed late and saved with them.
 * A change to the list or to a mesh marks the totals as stale and is announced only if they were
 * not stale before; totals() computes them again and so lets the next change through. Reading
 * takes the meshes from references or, in a level-of-detail partition, from what the unload object
 * has collected.
 */
#include "modelbase/lod/mesh_data.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

int mesh_data::appendMesh(const kr::Reference<tovra_mesh>& mesh) {
  if (!mesh) return -1;
  const int index = getNumMesh();
  m_meshes.append(*this, mesh, &mesh_data::isModified);
  noteMeshChange();
  return index;
}

void mesh_data::removeMesh(int i) {
  m_meshes.erase(i);
  noteMeshChange();
}

// Three appends in a row send one message, and a new object sends none until its totals have been
// asked for. The flag is set before sending, so a listener that asks for the totals at once will
// hear of the next change too.
void mesh_data::noteMeshChange() {
  if (std::exchange(m_stale, true)) return;
  mesh_modification change(this);
  sendMessage(change);
}

// Uses the same flag as noteMeshChange(), but passes on the mesh's own message.
void mesh_data::isModified(value_modification& change) {
  if (!std::exchange(m_stale, true)) resendMessage(change);
}

const mesh_data::Totals& mesh_data::totals() const {
  if (m_stale) m_totals = computeTotals();
  m_stale = false;
  return m_totals;
}

// Counts start from 0 here, as the default of -1 means unknown. Two meshes of 4 vertices and 2
// triangles give 8 and 4.
mesh_data::Totals mesh_data::computeTotals() const {
  Totals sum{.box = {}, .numVertices = 0, .numTriangles = 0};
  for (const auto& held : m_meshes) {
    const krGeom::CompactMesh& mesh = *held->getMesh();
    sum.numVertices += mesh.getNumVertices();
    sum.numTriangles += mesh.getNumTriangles();
    sum.hasCurves |= mesh.hasCurveData();
    sum.hasSurfaces |= mesh.hasSurfaceData();
    krLinear::Range3d box;
    mesh.getBoundingBox(box);
    sum.box.unite(box);
  }
  if (sum.box.isUnbounded()) sum.box.set(0, 0, 0);
  return sum;
}

// Printing asks for the totals, so it also makes the next change be announced again.
bool mesh_data::dump(dump_file& file, int level, const char* role) const {
  if (!entity::dump(file, level, role)) return false;
  const char* indent = file.spaces(level + 1);
  file.printf("%s  number of vertices = %d\n", indent, getNumVertices());
  file.printf("%s  number of triangles = %d\n", indent, getNumTriangles());
  getBoundingBox().dump(file, level + 1, "bounding box");
  file.printf("%s  has curve data = %s\n", indent, file.dump_bool(hasCurveData()));
  file.printf("%s  has surface data = %s\n", indent, file.dump_bool(hasSurfaceData()));
  file.printf("%s  number of meshes = %d\n", indent, getNumMesh());
  for (const auto& mesh : m_meshes) file.dumpPart(mesh.get(), level + 1);
  return true;
}

// In a partition of their own the meshes have no reference numbers, but are found by their order.
void mesh_data::writeDataToTPF(tpf_write_interface& out) const {
  entity::writeDataToTPF(out);
  const sub_packet group(out);
  ioWriteContext& context = out.context();
  context.writeInt(getNumMesh());
  for (const auto& mesh : m_meshes) {
    mesh->writeTPF(out, !out.isLevelOfDetailPartition());
    out.writeReference(mesh.get());
  }
  // Stale totals are written as they are; the flag makes the reader compute them anew.
  context.writeBool(m_stale);
  m_totals.box.writeDataToTPF(out);
  context.writeInt(m_totals.numVertices);
  context.writeBool(m_totals.hasCurves);
  context.writeBool(m_totals.hasSurfaces);
  context.startChunk();
  context.writeInt(m_totals.numTriangles);
}

void mesh_data::readMeshes(tpf_read_interface& in) {
  const int count = in.readCount();
  if (!in.isLevelOfDetailPartition()) {
    for (int i = 0; i < count; ++i) appendMesh(in.readReference<tovra_mesh>());
  } else {
    tpf_unload& arrived = in.getTPF()->getUnload();
    for (int i = 0; i < arrived.getNumMesh(); ++i) {
      // A reference was written for each mesh, so it has to be read past although the mesh is
      // found by its position.
      in.context().readReference();
      appendMesh(arrived.getMesh(i));
    }
    // Otherwise the next data read would get these meshes as well.
    arrived.clearMeshArray();
  }
  // With one missing, the others would stand for the wrong faces.
  if (getNumMesh() != count) in.context().invalidPacket();
}

bool mesh_data::readDataFromTPF(tpf_read_interface& in) {
  if (!entity::readDataFromTPF(in)) return false;
  const sub_packet group(in);
  ioReadContext& context = in.context();
  readMeshes(in);
  // Must come after readMeshes(), whose appends set the flag.
  m_stale = context.readBool();
  m_totals.box.readDataFromTPF(in);
  m_totals.numVertices = context.readInt();
  m_totals.hasCurves = context.readBool();
  m_totals.hasSurfaces = context.readBool();
  m_totals.numTriangles = enterChunk(in) ? context.readInt() : -1;

  if (!m_stale && m_totals.numTriangles < 0 && m_totals.hasSurfaces) {  // older files don't count
    // A copy, as the next line overwrites the totals; the box from the file is kept.
    const bounding_box stored = m_totals.box;
    m_totals = computeTotals();
    m_totals.box = stored;
  }
  return true;
}

void mesh_data::readTPF(tpf_read_interface& in) {
  const kr::Reference data(new mesh_data);
  data->readDataFromTPF(in);
  if (in.isLevelOfDetailPartition())
    in.getTPF()->getUnload().setPartitionEntity(data);
  else
    in.defineEntity(data.get());
}

}  // namespace krModelDefn
